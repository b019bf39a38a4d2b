#pragma once

// A sound effect: one or more samples played at once, each with its own level, place and pitch. Two of them,
// panned apart, make a stereo sound.

#include "synth/FxSend.h"
#include "synth/Sequence.h"
#include "synth/SynthSample.h"

struct SfxMap {
    ObjPtr<SynthSample> mSample;
    float mVolume = 0;    // dB
    float mPan = 0;       // -1 left to 1 right
    float mTranspose = 0; // semitones

    explicit SfxMap(Yrn::Object* owner) : mSample(owner) {}
};

BinStream& operator<<(BinStream& stream, const SfxMap& map);
BinStream& operator>>(BinStream& stream, SfxMap& map);
bool PropSync(SfxMap& map, DataNode& value, DataArray* path, int index, PropOp op);

class Sfx : public Sequence {
    OBJECT_CLASS(Sfx, "Sfx", Sequence);

public:
    Sfx() : mMaps(this), mSend(this) {}

    // One more sample to play.
    void AddSample(SynthSample* sample, float volume = 0, float pan = 0);

    void SyncRecord(Record& record) override;
    void Copy(const Yrn::Object* from, CopyType type) override;

protected:
    std::unique_ptr<SeqInst> MakeInst(const SeqInst* parent, const SeqOffsets& offsets) override;

private:
    class Inst;

    ObjVector<SfxMap> mMaps;
    ObjPtr<FxSend> mSend;
    int mPriority = 10; // among all voices; streams have 100
};
