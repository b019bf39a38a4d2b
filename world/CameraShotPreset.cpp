#include "world/CameraShotPreset.h"

#include "world/RecordLists.h"

const Messages<CamShotKeyframePreset> CamShotKeyframePreset::kMessages = {};
const Properties<CamShotKeyframePreset> CamShotKeyframePreset::kProperties = {};

void CamShotKeyframePreset::Preset::SyncRecord(Record& record) {
    record(mName, mTarget, mSubpart, mValues[0], mValues[1], mValues[2], mValues[3]);
}

// Read past, and then forgotten.
void CamShotKeyframePreset::SyncFields(Record& record, int) {
    SyncElements(record, mPresets);
    if (record.Loading() && !record.Copying()) mPresets.clear();
}
