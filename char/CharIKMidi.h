#pragma once
// Moves a bone from spot to spot in time with the song, and keeps it on the last one: a hand along a guitar's
// neck. Each move is a message with the spot's name and a length in beats.

#include "char/CharPollable.h"
#include "char/CharWeightable.h"
#include "render/Draw.h"
#include "render/Trans.h"

class CharIKMidi : public RndHighlightable, public CharPollable {
    OBJECT_CLASS(CharIKMidi, "CharIKMidi");
    OBJECT_RECORD(CharIKMidi, 5, Yrn::Object);

public:
    CharIKMidi() { Forget(); }

    // Null lets go of the bone.
    void NewSpot(RndTransformable* spot, float beats);

    void Poll() override;
    void Enter() override;
    void PollDeps(std::list<Yrn::Object*>& changedBy, std::list<Yrn::Object*>& change) override;
    void Highlight() override {}

private:
    void Forget();
    void StartMove();
    void BlendAnim(float beats);
    RndTransformable* Spot() const { return mSpot; }
    void JumpToSpot(RndTransformable* spot) { NewSpot(spot, 0); }

    ObjPtr<RndTransformable> mBone{this};
    ObjPtr<RndTransformable> mSpot{this}, mNewSpot{this}; // where it is or goes, and what was asked for
    Transform mStart, mNow;         // the bone's place from the spot: at the move's start, and in this frame
    float mProgress = 0, mRate = 0; // of the move, 0 to 1, and what a beat adds
    bool mChanged = false;

    // Rises for half of a move and falls again.
    ObjPtr<CharWeightable> mAnimBlend{this};
    float mAnimBlendMax = 1;
    float mAnimBlendRate = 0, mAnimBlendWeight = 0;
};
