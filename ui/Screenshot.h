#pragma once
// Remembers the picture of a panel for its author. The game draws nothing for it.

#include "core/FilePath.h"
#include "render/Draw.h"

class Screenshot : public RndDrawable {
    OBJECT_CLASS(Screenshot, "Screenshot", RndDrawable);

public:
    void SyncRecord(Record& record) override;
    void Copy(const Yrn::Object* from, CopyType type) override;

private:
    FilePath mTexPath;
};
