#pragma once
// Moves, turns and scales an object by keys, on straight lines or splines. Code that needs a transform along
// the way without driving anything asks MakeTransform: camera shots, lists, launchers, arrays of objects.

#include "core/Rot.h"
#include "render/KeyedAnim.h"
#include "render/Trans.h"

class RndTransAnim : public KeyedAnim<RndTransAnim, RndTransformable> {
    OBJECT_CLASS(RndTransAnim, "TransAnim", RndAnimatable);

public:
    // How the keys are played.
    struct Style {
        bool mTransSpline = false, mScaleSpline = false;
        bool mRotSlerp = false, mRotSpline = false;
        bool mRepeatTrans = false; // the way is travelled again and again, each time from where it ended
        bool mFollowPath = false;  // y points along the way
    };

    Keys<Yrn::Quat, Yrn::Quat>& RotKeys() { return KeysOwner()->mRotKeys; }
    Keys<Vector3, Vector3>& TransKeys() { return KeysOwner()->mTransKeys; }
    Keys<Vector3, Vector3>& ScaleKeys() { return KeysOwner()->mScaleKeys; }
    Style& GetStyle() { return KeysOwner()->mStyle; }

    // Changes a transform to what the keys say, by `blend`. What has no keys stays, or goes with `reset`.
    void MakeTransform(float frame, Transform& xfm, bool reset, float blend);

    void SetFrame(float frame, float blend) override;
    void SetKey(float frame) override;
    float StartFrame() override;
    float EndFrame() override;

    static constexpr int kRevision = 7, kObjectSince = 5;
    void SyncFields(Record& record, int revision);
    void Print() override;

private:
    float Travel(float frame, float blend, Vector3& position, Vector3* direction) const;
    void Turn(float frame, float blend, Yrn::Matrix3& m) const;
    void LoadOldMoves(Record& record, int revision);
    void LoadOldScales(Record& record, int revision);

    Keys<Yrn::Quat, Yrn::Quat> mRotKeys;
    Keys<Vector3, Vector3> mTransKeys, mScaleKeys;
    Style mStyle;
};

// Scales a matrix that only turns. A scale of 0 leaves a trace too small to see: the matrix is the only place
// that keeps the rotation.
void ScaleRotation(const Vector3& scale, Yrn::Matrix3& m);
