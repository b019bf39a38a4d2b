#include "char/CharDriverMidi.h"

#include "beatmatch/TimeConversion.h"
#include "char/CharClipGroup.h"
#include "core/Task.h"

const Messages<CharDriverMidi> CharDriverMidi::kMessages = {
    {"midi_parser",
     [](CharDriverMidi& self, Args args) {
         if (!self.mIgnoreParser) self.TriggerClip(args.Value(0), args.Float(1), false);
     }},
    {"midi_parser_group",
     [](CharDriverMidi& self, Args args) {
         if (!self.mIgnoreParser) self.TriggerGroup(args.Str(0), args.Float(1));
     }},
    {"midi_parser_flags", [](CharDriverMidi& self, Args args) { self.mGroupFlags = args.Int(0); }},
    {"set_inactive_clip_name", &CharDriverMidi::SetInactiveClip},
};

const Properties<CharDriverMidi> CharDriverMidi::kProperties = {
    {"inactive_clip", &CharDriverMidi::mInactiveClip},
    {"parser", &CharDriverMidi::Parser, &CharDriverMidi::SetParser},
    {"flag_parser", &CharDriverMidi::mFlagParser},
    {"blend_override_pct", &CharDriverMidi::mBlendOverridePct},
    {"minimum_blend_width", &CharDriverMidi::mMinimumBlendWidth},
};

// ---- Triggers

void CharDriverMidi::TriggerClip(CharClip* clip, float leadIn, bool force) {
    if (clip && (force || !mIgnoreTriggers)) Start(clip, leadIn);
}

void CharDriverMidi::TriggerClip(const DataNode& what, float leadIn, bool force) {
    CharClip* const inactive = InactiveClip();
    TriggerClip(inactive ? inactive : TryFindClip(what), leadIn, force);
}

void CharDriverMidi::TriggerGroup(const char* name, float leadIn) {
    CharClipSet* const clips = GetClips();
    auto* const group = clips ? clips->Find<CharClipGroup>(name) : nullptr;
    if (!group) return;
    CharClip* const inactive = InactiveClip();
    if (CharClip* const clip = inactive ? inactive : group->GetClip(mGroupFlags)) Start(clip, leadIn);
}

void CharDriverMidi::Start(CharClip* clip, float leadIn) {
    leadIn = std::max(leadIn, mMinimumBlendWidth);
    if (clip->GetPlayFlags() & CharClip::kRealTime) // from the song's beats into the clip's
        leadIn = (BeatToSeconds(TheTaskMgr.Beat() + leadIn) - TheTaskMgr.Seconds(TaskMgr::kSet)) *
                 clip->BeatsPerSec();
    leadIn = std::max(leadIn, 0.0f);
    if (CharClipDriver* const entry = Play(clip, 0, -leadIn, 0))
        entry->mBlendWidth = leadIn * mBlendOverridePct;
}

bool CharDriverMidi::SetInactiveClip(Args args) {
    CharClipSet* const clips = GetClips();
    if (clips) mInactiveClip = clips->FindClip(args.Value(0));
    return clips;
}

// ---- Parsers

MsgSource* CharDriverMidi::FindParser(Symbol name) {
    ObjectDir* const dir = Dir() ? Dir() : ObjectDir::sMainDir;
    return dynamic_cast<MsgSource*>(dir->FindObjectUpwards(name.Str()));
}

void CharDriverMidi::Listen(Symbol parser) {
    if (MsgSource* const source = FindParser(parser)) source->AddSink(this);
}

void CharDriverMidi::SetParser(Symbol name) {
    if (name == mParser) return;
    if (MsgSource* const old = FindParser(mParser)) {
        old->RemoveSink(this);
        Listen(name);
    }
    mParser = name;
}

void CharDriverMidi::Enter() {
    mEntered = true;
    CharDriver::Enter();
    if (mInactiveClip) Play(mInactiveClip, CharClip::kBlendNow);
    Listen(mParser);
    Listen(mFlagParser);
    mLastWeight = Weight();
}

void CharDriverMidi::Exit() {
    for (const Symbol parser : {mParser, mFlagParser})
        if (MsgSource* const source = FindParser(parser)) source->RemoveSink(this);
}

void CharDriverMidi::Poll() {
    const ObjectId self(this); // a clip's event may delete it
    CharDriver::Poll();
    if (!self || Weight() == mLastWeight) return;
    mLastWeight = Weight();
    if (FirstClip()) Play(FirstClip(), CharClip::kBlendNow);
}

// ---- Records and copies

void CharDriverMidi::SyncRecord(Record& record) {
    const int revision = record.Revision(kRevision);
    CharDriver::SyncRecord(record);
    SyncFields(record, revision);
}

void CharDriverMidi::PreLoad(BinStream& stream) {
    Record record(stream, Record::kLoad);
    const int revision = record.Revision(kRevision);
    CharDriver::PreLoad(stream);
    PushRev(revision);
}

void CharDriverMidi::PostLoad(BinStream& stream) {
    const int revision = PopRev();
    CharDriver::PostLoad(stream);
    Record record(stream, Record::kLoad);
    SyncFields(record, revision);
}

void CharDriverMidi::SyncFields(Record& record, int revision) {
    if (record.Saving() || record.Copying()) {
        record(mInactiveClip);
    } else {
        mInactiveClip.Load(record.Stream(), true, GetClips());
        if (!GetClips()) mInactiveClip = nullptr;
    }
    if (revision == 2) record.Skip<String>();
    if (revision > 3) record(mParser);
    if (revision > 4) record(mFlagParser);
    if (revision > 5) record(mBlendOverridePct);
    if (record.Copying()) record(mEntered, mMinimumBlendWidth);
}
