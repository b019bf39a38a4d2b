#pragma once
// Where a clip will bring a figure: its root, along the clip's own way, and its bones.

#include "char/CharBonesMeshes.h"

class CharBoneDir;
class CharClip;

// Follows a clip's way from a place and a heading.
class ClipPredict {
public:
    ClipPredict(CharClip* clip, const Vector3& position, float heading)
        : mPosition(position), mHeading(heading) {
        SetClip(clip);
    }
    void SetClip(CharClip* clip);
    void Predict(float fromBeat, float toBeat); // a clip without a way stays where it is

    const Vector3& Position() const { return mPosition; }
    float Heading() const { return mHeading; }

private:
    struct Facing {
        Vector3 position;
        float heading = 0;
    };
    Facing FacingAt(float beat) const;

    CharClip* mClip = nullptr;
    int mPosChannel = 0, mRotZChannel = 0;
    Vector3 mPosition;
    float mHeading;
};

// Poses a skeleton, which all figures share, as a clip has it. Its bones can be asked until the next time.
class ClipBonePredict {
public:
    ClipBonePredict(CharBoneDir* skeleton, int context);
    void Predict(CharClip& clip, float beat);

    const Transform& Root() const { return mRoot; } // how far the root has come on the clip's way
    Transform BoneXfm(const char* bone);            // seen from the root

private:
    CharBoneDir* mSkeleton;
    CharBonesMeshes mBones;
    Transform mRoot;
};
