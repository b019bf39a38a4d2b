#include "render/console/TexRenderer.h"

#include "core/Record.h"

void WiiTexRenderer::SyncRecord(Record& record) {
    RndTexRenderer::SyncRecord(record);
    if (record.Saving() || !mOutputTexture) return;
    mDrawPreClear = mDrawWorldOnly = true;
    UpdatePreClearState();
}
