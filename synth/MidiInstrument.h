#pragma once

// An instrument made of samples, played by note numbers as on a keyboard. The guide pitch of the vocals is
// one.

#include "core/ObjDirPtr.h"
#include "synth/FxSend.h"
#include "synth/Pollable.h"
#include "synth/Sequence.h"
#include "synth/SynthSample.h"

#include <memory>
#include <vector>

// The notes and velocities that one sample serves.
struct SampleZone {
    ObjPtr<SynthSample> mSample;
    int mCenterNote = 60; // that the sample itself sounds
    int mMinNote = 0, mMaxNote = 127;
    int mMinVelocity = 0, mMaxVelocity = 127;
    float mVolume = 0; // dB
    float mPan = 0;
    AXEnvelope mEnvelope{2, 0, 1, 50};

    explicit SampleZone(Yrn::Object* owner) : mSample(owner) {}
    bool Serves(int note, int velocity) const;
};

BinStream& operator<<(BinStream& stream, const SampleZone& zone);
BinStream& operator>>(BinStream& stream, SampleZone& zone);
bool PropSync(SampleZone& zone, DataNode& value, DataArray* path, int index, PropOp op);

class MidiInstrument : public virtual Yrn::Object, public SynthPollable {
    OBJECT_CLASS(MidiInstrument, "MidiInstrument");

public:
    static constexpr int kNoGroup = -1;

    MidiInstrument();
    ~MidiInstrument() override;

    // Voices of one group are one singer: while one sounds, it glides to the new note in `glide` frames of
    // 1/60 s (below 1: quickly) and no new voice starts.
    void PressNote(int note, int velocity, int group = kNoGroup, int glide = -1);
    void ReleaseNote(int note);
    void ReleaseAll();
    void SetFineTune(float cents) { mFineTune = cents; }
    void Pause(bool pause);
    FaderGroup& Faders() { return mFaders; }

    void SynthPoll() override;
    void SyncRecord(Record& record) override;
    void Copy(const Yrn::Object* from, CopyType type) override;

private:
    struct Note;
    void PollNote(Note& note);
    const SampleZone* FindZone(int note, int velocity) const;

    ObjVector<SampleZone> mZones;
    ObjPtr<FxSend> mSend;
    FaderGroup mFaders;
    std::vector<std::unique_ptr<Note>> mNotes;
    float mFineTune = 0;
    bool mPaused = false;
};

// Keeps the instrument that guides the singers loaded.
class MidiInstrumentMgr {
public:
    // By its entry in the configuration's `sound` `instruments`, which names the file. Null when there is
    // none.
    MidiInstrument* LoadInstrument(const char* name);
    void UnloadInstrument();
    MidiInstrument* Instrument() const { return mInstrument; }

private:
    ObjDirPtr<ObjectDir> mDir;
    ObjPtr<MidiInstrument> mInstrument{nullptr};
};
