#pragma once

// Sounds that scripts and game code play by name. A Sequence is a recipe; every Play starts an instance of
// it, with chance variations within its spreads. Sfx plays samples (synth/Sfx.h), GroupSeq plays other
// sequences.

#include "core/ObjPtrList.h"
#include "synth/Faders.h"
#include "synth/Pollable.h"

#include <memory>
#include <vector>

class Sequence;

// What one instance differs in from its recipe.
struct SeqOffsets {
    float mVolume = 0;    // dB
    float mPan = 0;       // -1 left to 1 right
    float mTranspose = 0; // semitones
};

class SeqInst {
public:
    SeqInst(Sequence* sequence, const SeqInst* parent, const SeqOffsets& offsets);
    virtual ~SeqInst() = default;

    virtual void Poll() = 0;
    virtual void Stop() = 0;
    virtual void Pause(bool pause) = 0;
    virtual bool IsPlaying() const = 0; // also while it fades out after Stop

protected:
    // With all that it is part of; silence when the recipe is gone.
    float Volume() const;
    const SeqOffsets& Offsets() const { return mOffsets; }
    int Depth() const { return mParent ? mParent->Depth() + 1 : 0; } // of groups around it

private:
    ObjPtr<Sequence> mSequence;
    const SeqInst* mParent; // the instance of the group that plays it
    SeqOffsets mOffsets;
};

class Sequence : public virtual Yrn::Object, public SynthPollable {
    OBJECT_MIXIN(Sequence, "Sequence");

public:
    Sequence() : mFaders(this) {}

    void Play(float volume, float pan, float transpose);
    // Only sequences that may be stopped do, unless it is forced.
    void Stop(bool force);
    void Pause(bool pause);
    bool IsPlaying() const { return !mInsts.empty(); }
    FaderGroup& Faders() { return mFaders; }

    // An instance with its share of chance, playing already.
    std::unique_ptr<SeqInst> Start(const SeqInst* parent, const SeqOffsets& offsets);

    void SynthPoll() override;
    void SyncRecord(Record& record) override;
    void Copy(const Yrn::Object* from, CopyType type) override;

protected:
    virtual std::unique_ptr<SeqInst> MakeInst(const SeqInst* parent, const SeqOffsets& offsets) = 0;

private:
    struct Range {
        float mMiddle = 0;
        float mSpread = 0; // either way

        float Pick() const;
    };

    void AddFader(Fader* fader) { mFaders.Add(fader); }
    void RemoveFader(Fader* fader) { mFaders.Remove(fader); }

    Range mVolume, mPan, mTranspose;
    bool mCanStop = true;
    FaderGroup mFaders;
    std::vector<std::unique_ptr<SeqInst>> mInsts;
    std::vector<std::unique_ptr<SeqInst>> mStopping; // fading out
};

class GroupSeq : public Sequence {
    OBJECT_CLASS(GroupSeq, "GroupSeq", Sequence);

public:
    enum Order : int {
        kTogether,
        kInTurn, // one after the other
        kOneOf,  // any one, but not the same twice running
    };

    GroupSeq() : mChildren(this) {}

    void SyncRecord(Record& record) override;
    void Copy(const Yrn::Object* from, CopyType type) override;

protected:
    std::unique_ptr<SeqInst> MakeInst(const SeqInst* parent, const SeqOffsets& offsets) override;

private:
    class Inst;
    std::vector<Sequence*> PickChildren();

    Order mOrder = kTogether;
    ObjPtrList<Sequence> mChildren;
    Sequence* mLast = nullptr; // only compared
};
