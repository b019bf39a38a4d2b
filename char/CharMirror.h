#pragma once
// Blends a mirrored pose into a figure: channels of one servo, read from those of the other side in another.
// Which stand for which, and how they are mirrored, says the type: (mappings (to from operation) ...).

#include "char/CharServoBone.h"
#include "char/CharWeightable.h"

class CharMirror : public CharWeightable, public CharPollable {
    OBJECT_CLASS(CharMirror, "CharMirror", CharWeightable);
    OBJECT_RECORD(CharMirror, 1, Yrn::Object, CharWeightable);

public:
    CharServoBone* Servo() const { return mServo; }
    CharServoBone* MirrorServo() const { return mMirrorServo; }
    void SetServo(CharServoBone* servo);       // the one that is written
    void SetMirrorServo(CharServoBone* servo); // the one that is read

    void Poll() override;
    void PollDeps(std::list<Yrn::Object*>& changedBy, std::list<Yrn::Object*>& change) override;

private:
    struct MirrorOp {
        Symbol source;    // a channel
        Symbol operation; // empty for a plain copy
    };
    void SyncBones();

    ObjPtr<CharServoBone> mServo{this}, mMirrorServo{this};
    CharBonesAlloc mMirrorBones;
    std::vector<MirrorOp> mOps; // one for each of the mirrored channels
    int mNumSources = 0;        // how many channels the other servo had then
};
