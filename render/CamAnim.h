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

    void SyncRecord(Record& record) override;
    void Print() override;

private:
    void CopyKeys(const RndCamAnim& from) override { mFovKeys = from.mFovKeys; }

    Keys<float, float> mFovKeys;
};
