#pragma once
// Views that an editor keeps in stock for keyframes of camera shots. The game passes them over.

#include "core/ObjPtrList.h"
#include "render/Trans.h"

class CamShotKeyframePreset : public virtual Yrn::Object {
    OBJECT_CLASS(CamShotKeyframePreset, "CamShotKeyframePreset");
    OBJECT_RECORD(CamShotKeyframePreset, 1, Yrn::Object);

public:
    struct Preset {
        explicit Preset(Yrn::Object* owner) : mTarget(owner) {}
        void SyncRecord(Record& record);
        String mName;
        ObjPtr<RndTransformable> mTarget;
        Symbol mSubpart;
        float mValues[4] = {};
    };
    ObjList<Preset>& Presets() { return mPresets; }

private:
    ObjList<Preset> mPresets{this};
};
