#pragma once
// Drives a camera's field of view by keys.

#include "render/Cam.h"
#include "render/KeyedAnim.h"

class RndCamAnim : public KeyedAnim<RndCamAnim, RndCam> {
    OBJECT_CLASS(RndCamAnim, "CamAnim", RndAnimatable);

public:
    Keys<float, float>& FovKeys() { return KeysOwner()->mFovKeys; } // vertical, in radians

    void SetFrame(float frame, float blend) override;
    void SetKey(float frame) override;
    float EndFrame() override { return FovKeys().LastFrame(); }

    static constexpr int kRevision = 2, kObjectSince = 1;
    void SyncFields(Record& record, int revision);
    void Print() override;

private:
    Keys<float, float> mFovKeys;
};
