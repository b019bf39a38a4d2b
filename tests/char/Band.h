#pragma once
// Clips and buffers for tests of what plays them.
#include "char/CharBonesMeshes.h"
#include "char/CharClipSamples.h"
#include "tests/render/AnimScene.h"

class Band : public AnimScene {
protected:
    // Moves x of bone_hip from one place to another, evenly over the clip.
    CharClipSamples* AddClip(const char* name, float beats, float from, float to) {
        auto* const clip = Add<CharClipSamples>(name);
        clip->SetEnd(beats);
        clip->Full().Set({{"bone_hip.pos"}}, 2, CharBones::kCompressionOff);
        Place(clip->Full(), "bone_hip.pos", 0, {from, 0, 0});
        Place(clip->Full(), "bone_hip.pos", 1, {to, 0, 0});
        clip->SyncFacing();
        return clip;
    }
    static void Place(CharBonesSamples& samples, const char* channel, int sample, const Vector3& value) {
        samples.SetChannel(&value, samples.FindOffset(channel), sample);
    }
    static void Turn(CharBonesSamples& samples, const char* channel, int sample, float value) {
        samples.SetChannel(&value, samples.FindOffset(channel), sample);
    }
    template <class T> static T& Value(const CharBones& bones, const char* channel) {
        return *static_cast<T*>(bones.FindPtr(channel));
    }
    static float HipX(const CharBones& bones) { return Value<Vector3>(bones, "bone_hip.pos").x; }

    // The same turn, from either side.
    static void ExpectTurn(const Yrn::Quat& got, const Yrn::Quat& wanted) {
        EXPECT_NEAR(std::fabs(got * wanted), 1, 1e-4f);
    }

    // The song goes on by so many beats, at two a second.
    void Pass(float beats) {
        mBeat += beats;
        TheTaskMgr.SetSecondsAndBeat(mBeat / 2, mBeat, false);
    }
    float mBeat = 0;
};
