#include "synth/MidiInstrument.h"

#include "core/Config.h"
#include "core/Dir.h"
#include "core/Loader.h"
#include "core/Record.h"
#include "synth/SampleVoice.h"
#include "synth/Synth.h"

#include <algorithm>
#include <cmath>

static constexpr int kNotePriority = 20;
static constexpr float kQuickGlide = 3; // frames

// ---- Zones

bool SampleZone::Serves(int note, int velocity) const {
    return mSample && note >= mMinNote && note <= mMaxNote && velocity >= mMinVelocity &&
           velocity <= mMaxVelocity;
}

BinStream& operator<<(BinStream& stream, const SampleZone& zone) {
    const AXEnvelope& envelope = zone.mEnvelope;
    return stream << zone.mSample << zone.mCenterNote << zone.mMinNote << zone.mMaxNote << zone.mMinVelocity
                  << zone.mMaxVelocity << zone.mVolume << zone.mPan << envelope.mAttack << envelope.mDecay
                  << envelope.mSustain << envelope.mRelease;
}

BinStream& operator>>(BinStream& stream, SampleZone& zone) {
    AXEnvelope& envelope = zone.mEnvelope;
    return stream >> zone.mSample >> zone.mCenterNote >> zone.mMinNote >> zone.mMaxNote >>
           zone.mMinVelocity >> zone.mMaxVelocity >> zone.mVolume >> zone.mPan >> envelope.mAttack >>
           envelope.mDecay >> envelope.mSustain >> envelope.mRelease;
}

bool PropSync(SampleZone& zone, DataNode& value, DataArray* path, int index, PropOp op) {
    static const Properties<SampleZone> sProperties = {
        {"sample", &SampleZone::mSample},
        {"center_note", &SampleZone::mCenterNote},
        {"min_note", &SampleZone::mMinNote},
        {"max_note", &SampleZone::mMaxNote},
        {"min_velocity", &SampleZone::mMinVelocity},
        {"max_velocity", &SampleZone::mMaxVelocity},
        {"volume", &SampleZone::mVolume},
        {"pan", &SampleZone::mPan},
        {"attack_ms", [](SampleZone& z) { return z.mEnvelope.mAttack; },
         [](SampleZone& z, const DataNode& v) { z.mEnvelope.mAttack = v.Float(); }},
        {"decay_ms", [](SampleZone& z) { return z.mEnvelope.mDecay; },
         [](SampleZone& z, const DataNode& v) { z.mEnvelope.mDecay = v.Float(); }},
        {"sustain", [](SampleZone& z) { return z.mEnvelope.mSustain; },
         [](SampleZone& z, const DataNode& v) { z.mEnvelope.mSustain = v.Float(); }},
        {"release_ms", [](SampleZone& z) { return z.mEnvelope.mRelease; },
         [](SampleZone& z, const DataNode& v) { z.mEnvelope.mRelease = v.Float(); }},
    };
    return sProperties.Sync(zone, value, path, index, op);
}

// ---- One sounding note

struct MidiInstrument::Note {
    SampleVoice mVoice;
    int mNote; // that it sounds or glides to
    int mGroup;
    int mCenter;
    float mPitch;    // now, as a note number
    float mStep = 0; // a frame
    float mVolume, mPan;
    bool mReleased = false;

    Note(const SampleZone& zone, int note, int velocity, int group)
        : mVoice(*zone.mSample, kNotePriority, zone.mEnvelope), mNote(note), mGroup(group),
          mCenter(zone.mCenterNote), mPitch(float(note)),
          mVolume(zone.mVolume + RatioToDb(float(velocity) / 127)), mPan(zone.mPan) {}

    void GlideTo(int note, int frames) {
        mNote = note;
        mStep = (float(note) - mPitch) / std::max(frames < 1 ? kQuickGlide : float(frames), 1.0f);
    }

    void Poll(float volume, float fineTune, AXBus* bus) {
        const float left = float(mNote) - mPitch;
        mPitch = std::abs(left) <= std::abs(mStep) ? float(mNote) : mPitch + mStep;
        mVoice.SetTranspose(mPitch - float(mCenter) + fineTune / 100);
        mVoice.SetLevel(volume + mVolume, mPan, bus);
    }
};

// ---- The instrument

const Messages<MidiInstrument> MidiInstrument::kMessages = {
    {"press_note",
     [](MidiInstrument& instrument, Args args) {
         instrument.PressNote(args.Int(0), args.Int(1, 127), args.Int(2, kNoGroup), args.Int(3, -1));
     }},
    {"release_note", &MidiInstrument::ReleaseNote},
    {"release_all", &MidiInstrument::ReleaseAll},
};

const Properties<MidiInstrument> MidiInstrument::kProperties = {
    {"zones", &MidiInstrument::mZones},
    {"send", &MidiInstrument::mSend},
    {"fine_tune", &MidiInstrument::mFineTune},
};

MidiInstrument::MidiInstrument() : mZones(this), mSend(this), mFaders(this) {}
MidiInstrument::~MidiInstrument() = default;

const SampleZone* MidiInstrument::FindZone(int note, int velocity) const {
    const auto zone = std::find_if(mZones.begin(), mZones.end(),
                                   [&](const SampleZone& z) { return z.Serves(note, velocity); });
    return zone == mZones.end() ? nullptr : &*zone;
}

void MidiInstrument::PressNote(int note, int velocity, int group, int glide) {
    const auto sounding = std::find_if(mNotes.begin(), mNotes.end(), [&](const auto& other) {
        return group != kNoGroup && other->mGroup == group && !other->mReleased;
    });
    if (sounding != mNotes.end()) return (*sounding)->GlideTo(note, glide);
    const SampleZone* zone = FindZone(note, velocity);
    if (!zone) return;
    mNotes.push_back(std::make_unique<Note>(*zone, note, velocity, group));
    PollNote(*mNotes.back());
    if (!mPaused) mNotes.back()->mVoice.Start();
}

void MidiInstrument::ReleaseNote(int number) {
    for (const auto& note : mNotes) {
        if (note->mNote != number) continue;
        note->mReleased = true;
        note->mVoice.Release();
    }
}

void MidiInstrument::ReleaseAll() {
    for (const auto& note : mNotes) {
        note->mReleased = true;
        note->mVoice.Release();
    }
}

void MidiInstrument::Pause(bool pause) {
    mPaused = pause;
    for (const auto& note : mNotes) pause ? note->mVoice.Pause() : note->mVoice.Start();
}

void MidiInstrument::PollNote(Note& note) {
    note.Poll(mFaders.GetVal() + TheSynth->GuidePitchFader()->GetVal(), mFineTune, SendBus(mSend));
}

void MidiInstrument::SynthPoll() {
    if (mPaused) return;
    std::erase_if(mNotes, [](const auto& note) { return !note->mVoice.IsPlaying(); });
    for (const auto& note : mNotes) PollNote(*note);
}

void MidiInstrument::SyncRecord(Record& record) {
    record.Revision(1);
    Yrn::Object::SyncRecord(record);
    record(mZones, mSend, mFaders.Shared());
}

void MidiInstrument::Copy(const Yrn::Object* from, CopyType type) {
    Yrn::Object::Copy(from, type);
    const MidiInstrument* instrument = dynamic_cast<const MidiInstrument*>(from);
    if (!instrument) return;
    mZones = instrument->mZones;
    mSend = instrument->mSend;
    mFaders.AddAll(instrument->mFaders);
}

// ---- The manager

MidiInstrument* MidiInstrumentMgr::LoadInstrument(const char* name) {
    UnloadInstrument();
    const DataArray* instruments = SystemConfig("sound", "instruments");
    const char* file = "";
    if (!instruments || !instruments->FindData(name, file)) return nullptr;
    mDir.LoadFile(FilePath(".", file), false, true, kLoadFront);
    if (!mDir) return nullptr;
    ObjDirItr<MidiInstrument> first(mDir, true);
    mInstrument = first;
    return mInstrument;
}

void MidiInstrumentMgr::UnloadInstrument() {
    mInstrument = nullptr;
    mDir = nullptr;
}
