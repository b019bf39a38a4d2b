#include "stage/V6CrowdAudio.h"

#include "beatmatch/TimeConversion.h"
#include "core/DataUtl.h"
#include "core/Dir.h"
#include "core/Msg.h"
#include "core/Record.h"
#include "core/Task.h"
#include "stage/V6Director.h"
#include "synth/Sequence.h"
#include "synth/Synth.h"

#include <cmath>

V6CrowdAudio* TheV6CrowdAudio = nullptr;

namespace {

constexpr float kSilence = -96, kNever = 1e30f;

struct Cues {
    const char *mUp, *mDown;
};
constexpr Cues kCues[V6CrowdAudio::kNumLevels] = {
    {"crowd_upto_poor", "crowd_dnto_danger"}, {"crowd_upto_poor", "crowd_dnto_poor"},
    {"crowd_upto_norm", "crowd_dnto_norm"},   {"crowd_upto_good", "crowd_dnto_good"},
    {"crowd_upto_peak", "crowd_dnto_good"},
};

float SongSeconds() { return TheTaskMgr.Seconds(TaskMgr::kSet); }

} // namespace

// ---- Script face

const Messages<V6CrowdAudio> V6CrowdAudio::kMessages = {
    {"play_intro", &V6CrowdAudio::OnPlayIntro},
    {"play_sequence",
     [](V6CrowdAudio& self, Args args) { self.PlaySequence(args.Str(0), args.Bool(1, true)); }},
    {"play_crowd_closeup", &V6CrowdAudio::PlayCloseup},
    {"stop_crowd_closeup",
     [](V6CrowdAudio& self) { self.mCloseupFader.DoFade(kSilence, self.mSettings.mCloseupFadeMs); }},
    {"excitement", &V6CrowdAudio::SetExcitement},
    {"set_paused", &V6CrowdAudio::SetPaused},
    {"world_pause", [](V6CrowdAudio& self) { self.SetPaused(true); }},
    {"world_unpause", [](V6CrowdAudio& self) { self.SetPaused(false); }},
    {"music_start", &V6CrowdAudio::OnMusicStart},
    {"on_win", &V6CrowdAudio::OnWin},
    {"on_lose", &V6CrowdAudio::OnLose},
    {"on_end", &V6CrowdAudio::OnEnd},
    {"game_outro", &V6CrowdAudio::OnOutro},
    {"crowd_clap", [](V6CrowdAudio& self) { self.mClapping = true; }},
    {"crowd_noclap", [](V6CrowdAudio& self) { self.mClapping = false; }},
    {"done", [](V6CrowdAudio& self) { return self.mState == kWon || self.mState == kEnded; }},
};

const Properties<V6CrowdAudio> V6CrowdAudio::kProperties = {
    {"enabled", [](V6CrowdAudio& self) { return self.mEnabled; },
     [](V6CrowdAudio& self, const DataNode& value) { self.SetEnabled(value.Int() != 0); }},
    {"crowd_reacts", &V6CrowdAudio::mCrowdReacts},
    {"should_play_venue_intro", &V6CrowdAudio::mPlayVenueIntro},
    {"should_play_venue_outro", &V6CrowdAudio::mPlayVenueOutro},
    {"realistic_mode_volume", [](V6CrowdAudio& self) { return self.mRealisticFader.GetVal(); },
     [](V6CrowdAudio& self, const DataNode& value) { self.mRealisticFader.SetVal(value.Float()); }},
};

V6CrowdAudio::V6CrowdAudio() : mNextLoopTime(kNever) {
    mLoadingFader.SetMode(Fader::kInverseExponential);
    if (TheV6CrowdAudio) return;
    TheV6CrowdAudio = this;
    DataVariable("v6crowdaudio") = DataNode(static_cast<Yrn::Object*>(this));
}

V6CrowdAudio::~V6CrowdAudio() {
    mLoops.StopAll();
    mVideoLoops.StopAll();
    if (TheV6CrowdAudio != this) return;
    TheV6CrowdAudio = nullptr;
    DataVariable("v6crowdaudio") = 0;
}

void V6CrowdAudio::SetTypeDef(DataArray* def) {
    RndPollable::SetTypeDef(def);
    mSettings = Settings();
    if (!def) return;
    Settings& set = mSettings;
    def->FindData("clap_early_amount_ms", set.mClapEarlyMs);
    def->FindData("crowd_volume", set.mCrowdVolume);
    if (const DataArray* const streams = def->FindArray("streams")) {
        set.mIntro = streams->FindArray("intro");
        set.mLevels = streams->FindArray("levels");
        set.mVenueIntro = streams->FindArray("venue_intro");
        set.mVenueOutro = streams->FindArray("venue_outro");
    }
    def->FindData("results_duck", set.mResultsDuck);
    def->FindData("results_fade_ms", set.mResultsFadeMs);
    def->FindData("venue_change_fade_ms", set.mVenueChangeFadeMs);
    def->FindData("closeup_fade_ms", set.mCloseupFadeMs);
    def->FindData("crossfade_ms", set.mCrossfadeMs);
    def->FindData("fade_in_from_loading_ms", set.mFadeInFromLoadingMs);
    UpdateVolume();
}

// ---- With the stage

void V6CrowdAudio::Enter() {
    RndPollable::Enter();
    mState = kIdle;
    mWon = false;
    mNextLoopTime = kNever;
    mLastClapBeat = 0;
    mDeployCount = 0;
    mLastBoostMs = -1;
    mTimer.Restart();
    const DataNode duck = HandleType(Message("want_outro_duck"));
    mWantOutroDuck = duck.Type() == kDataInt && duck.Int() != 0;
    SetEnabled(true);
    SetPaused(false);
    UpdateVolume(); // players may have changed it since the last song
}

void V6CrowdAudio::Exit() {
    RndPollable::Exit();
    SetEnabled(false);
    mLoops.StopAll();
    mVideoLoops.StopAll();
    if (TheSynth) TheSynth->StopAllSfx(true);
    mFirstIntro = true;
}

void V6CrowdAudio::SetEnabled(bool on) {
    auto* const source = dynamic_cast<MsgSource*>(Dir());
    if (source) source->RemoveSink(this);
    mEnabled = on;
    if (!on) return;
    if (source) source->AddSink(this);
    SetExcitement(mLevel);
}

void V6CrowdAudio::Poll() {
    if (!mEnabled) return;
    if (SongSeconds() > mNextLoopTime) PlayExcitementLoop();
    for (Loops* const loops : {&mLoops, &mVideoLoops}) {
        if (loops->current && loops->current->IsStreaming()) StopAndClear(loops->previous);
        if (loops->fading && (!mOutFader || mOutFader->GetVal() <= kSilence)) StopAndClear(loops->fading);
    }
    MaybeClap(TheTaskMgr.Seconds(TaskMgr::kHeard) * 1000);
}

void V6CrowdAudio::SetPaused(bool paused) {
    if (paused == mPaused || mState == kEnded) return;
    mPaused = paused;
    bool fading = false;
    for (Loops* const loops : {&mLoops, &mVideoLoops}) {
        if (paused) StopAndClear(loops->previous);
        if (loops->current) loops->current->Pause(paused);
        if (loops->fading) loops->fading->Pause(paused);
        fading = fading || loops->fading;
    }
    if (fading && paused) {
        mInFader->CancelFade();
        mOutFader->CancelFade();
    } else if (fading) {
        Crossfade();
    }
    if (paused) return mDeployFader.CancelFade();
    PerformDeployFade(mDeployCount > 0);
    UpdateVolume();
}

// ---- The course of a song

void V6CrowdAudio::SetExcitement(int level) {
    const auto next = ExcitementLevel(Clamp(kDanger, kPeak, level));
    if (mState == kMusic) {
        PlaySequence(next > mLevel ? kCues[next].mUp : kCues[next].mDown);
        mNextLoopTime = SongSeconds() + 1;
    }
    mLevel = next;
}

void V6CrowdAudio::OnPlayIntro() {
    if (mPlayVenueIntro)
        PlayLoopBink(*mSettings.mVenueIntro, true);
    else if (mFirstIntro)
        PlayLoop(*mSettings.mIntro, false);
    mPlayVenueIntro = mFirstIntro = false;
    mState = kIntro;
    mOutroFader.DoFade(0, 1000);
    mDeployFader.DoFade(0, 1000);
}

// The crowd greets the song as if it had just come up to its level.
void V6CrowdAudio::OnMusicStart() {
    if (mState == kEnded) return;
    mLoops.StopAll();
    mVideoLoops.StopAll();
    mState = kMusic;
    PlaySequence(kCues[mLevel].mUp);
    mNextLoopTime = SongSeconds() + 1;
}

void V6CrowdAudio::OnWin() {
    const bool farewell =
        std::exchange(mPlayVenueOutro, false) && PlayLoopBink(*mSettings.mVenueOutro, false);
    if (!farewell && mLevel < kNormal) SetExcitement(kNormal);
    mState = kWon;
    mWon = true;
}

void V6CrowdAudio::OnLose() {
    mState = kEnded;
    mWantOutroDuck = true;
}

void V6CrowdAudio::OnOutro() {
    const DataNode change = mWon ? HandleType(Message("venue_change_imminent")) : DataNode(0);
    if (change.Type() != kDataInt || !change.Int()) {
        if (mWantOutroDuck) mOutroFader.DoFade(mSettings.mResultsDuck, mSettings.mResultsFadeMs);
        return;
    }
    mOutroFader.DoFade(kSilence, mSettings.mVenueChangeFadeMs);
    Sequence* const sequence = mSequenceName.empty() ? nullptr : FindSequence(mSequenceName.c_str());
    if (!sequence || !TheV6Director || !TheV6Director->IsHistorical()) return;
    if (mState == kMusic) {
        sequence->Stop(true);
        mSequenceName = "";
    }
    for (Fader* const fader : {&mVolumeFader, &mLoadingFader, &mRealisticFader, mInFader.get()})
        if (fader) sequence->Faders().Remove(fader);
}

// ---- Loops

void V6CrowdAudio::StopAndClear(ObjPtr<StreamClip>& clip) {
    if (clip) clip->Stop();
    clip = nullptr;
}

void V6CrowdAudio::Loops::StopAll() {
    for (ObjPtr<StreamClip>* const clip : {&current, &previous, &fading}) StopAndClear(*clip);
}

void V6CrowdAudio::PlayExcitementLoop() {
    mNextLoopTime = kNever;
    if (mLevel + 1 < mSettings.mLevels->Size()) PlayLoop(*mSettings.mLevels->Array(mLevel + 1), false);
}

// An entry is (TAG NAME (pan LEFT RIGHT)).
static const char* NameOf(const DataArray& entry) { return entry.Size() > 1 ? entry.Str(1) : ""; }

// Whether there is a clip of that name. A sequence of that name plays in its place.
bool V6CrowdAudio::PlayLoop(const DataArray& entry, bool force) {
    auto* const clip = mBank ? mBank->TryFind<WavClip>(NameOf(entry)) : nullptr;
    if (clip) return StartLoop(mLoops, *clip, entry, force);
    PlayInPlaceOfLoop(NameOf(entry));
    return false;
}

void V6CrowdAudio::PlayInPlaceOfLoop(const char* name) {
    Sequence* const former = mSequenceName.empty() ? nullptr : FindSequence(mSequenceName.c_str());
    if (former && mState == kMusic) former->Stop(true);
    mSequenceName = name;
    PlaySequence(name);
}

bool V6CrowdAudio::PlayLoopBink(const DataArray& entry, bool force) {
    auto* const clip = mBank ? mBank->TryFind<BinkClip>(NameOf(entry)) : nullptr;
    if (!clip) return false;
    UpdateVolume();
    return StartLoop(mVideoLoops, *clip, entry, force);
}

bool V6CrowdAudio::StartLoop(Loops& loops, StreamClip& clip, const DataArray& entry, bool force) {
    const bool playing = loops.current == &clip || loops.previous == &clip;
    if (loops.previous == &clip) { // back to what has not ended yet
        StopAndClear(loops.current);
        loops.current = std::exchange(loops.previous, nullptr).Ptr();
    }
    if (playing && !force) return true;
    if (loops.previous)
        StopAndClear(loops.current);
    else if (loops.current != &clip)
        loops.previous = loops.current;
    loops.current = &clip;
    if (const DataArray* const pan = entry.Size() > 2 ? entry.Array(2) : nullptr) {
        clip.SetPan(0, pan->Float(1));
        clip.SetPan(1, pan->Float(2));
    }
    AddFaders(clip, &loops == &mVideoLoops);
    clip.Play();
    return true;
}

void V6CrowdAudio::AddFaders(StreamClip& clip, bool video) {
    for (Fader* const fader : {&mVolumeFader, &mOutroFader, &mDeployFader}) clip.AddFader(fader);
    if (mInFader) clip.AddFader(mInFader.get());
    if (mOutFader) clip.RemoveFader(mOutFader.get()); // that of the venue before, where the clip was heard, too
    if (video) return;
    for (Fader* const fader : {&mLoadingFader, &mRealisticFader}) clip.AddFader(fader);
}

// ---- Cues

Sequence* V6CrowdAudio::FindSequence(const char* name) const {
    return mBank ? mBank->TryFind<Sequence>(name) : nullptr;
}

void V6CrowdAudio::AddFaders(Sequence& sequence, bool boosted) {
    FaderGroup& faders = sequence.Faders();
    for (Fader* const fader : {&mVolumeFader, &mLoadingFader, &mOutroFader, &mRealisticFader})
        faders.Add(fader);
    if (boosted) faders.Add(&mDeployFader);
    if (mInFader) faders.Add(mInFader.get());
    if (mOutFader) faders.Remove(mOutFader.get());
}

// `boosted`: louder while somebody spends energy.
void V6CrowdAudio::PlaySequence(const char* name, bool boosted) {
    Sequence* const sequence = FindSequence(name);
    if (!sequence) return;
    AddFaders(*sequence, boosted);
    sequence->Play(0, 0, 0);
}

void V6CrowdAudio::PlayCloseup() {
    constexpr const char* kCue = "crowd_closeup.cue";
    if (Sequence* const sequence = FindSequence(kCue)) {
        sequence->Stop(true);
        sequence->Faders().Add(&mCloseupFader);
    }
    mCloseupFader.SetVal(0);
    PlaySequence(kCue);
}

// The cue takes a moment to swell.
void V6CrowdAudio::MaybeClap(float ms) {
    if (mState == kEnded) return;
    const int beat = Truncate(MsToBeat(ms + mSettings.mClapEarlyMs));
    if (beat == std::exchange(mLastClapBeat, beat) || !mCrowdReacts || !mClapping || mLevel != kPeak) return;
    auto* const claps = TheSynth ? TheSynth->TryFind<Sequence>("claps") : nullptr;
    if (!claps) return;
    AddFaders(*claps, false);
    claps->Play(0, 0, 0);
}

// ---- Volumes

bool V6CrowdAudio::IsCrowdBank() const {
    static const Symbol kType("crowd_audio_bank");
    return mBank && mBank->Type() == kType;
}

float V6CrowdAudio::BankNumber(const char* property) const {
    const DataNode* const value = IsCrowdBank() ? mBank->TryProperty(property) : nullptr;
    return value ? value->Float() : 0;
}

void V6CrowdAudio::UpdateVolume() {
    mVolumeFader.SetVal(mSettings.mCrowdVolume + mShotVolume + DataVariable("crowd_audio.volume").Float());
}

void V6CrowdAudio::SetCamShotVolume(float db) {
    mShotVolume = db;
    UpdateVolume();
}

void V6CrowdAudio::FadeInFromLoading() {
    mLoadingFader.SetVal(kSilence);
    mLoadingFader.DoFade(0, mSettings.mFadeInFromLoadingMs);
}

void V6CrowdAudio::OnDeploy(bool deploying) {
    if (!deploying) {
        if (mDeployCount > 0 && --mDeployCount == 0) PerformDeployFade(false);
        return;
    }
    if (++mDeployCount == 1) PerformDeployFade(true);
    const float now = mTimer.SplitMs();
    if (mLastBoostMs != -1 && now < mLastBoostMs + BankNumber("deploy_boost_timeout")) return;
    PlaySequence("crowd_boost", false);
    mLastBoostMs = now;
}

// As fast as if it came all the way.
void V6CrowdAudio::PerformDeployFade(bool up) {
    const float boost = BankNumber("deploy_volume_modifier"), target = up ? boost : 0;
    if (boost == 0 || mDeployFader.GetTargetDb() == target) return;
    const float whole = BankNumber(up ? "deploy_ramp_up_time" : "deploy_ramp_down_time");
    const float ms = whole * std::abs((target - mDeployFader.GetVal()) / boost);
    if (ms > 0)
        mDeployFader.DoFade(target, ms);
    else
        mDeployFader.SetVal(target);
}

void V6CrowdAudio::SetRealisticMode(bool on) {
    mRealisticMode = on;
    if (!on || !mBank)
        mRealisticFader.SetVal(0);
    else if (IsCrowdBank())
        mRealisticFader.SetVal(BankNumber("realistic_mode_boost"));
}

// ---- Banks

void V6CrowdAudio::Crossfade() {
    mInFader->SetMode(Fader::kInverseExponential);
    mInFader->DoFade(0, mSettings.mCrossfadeMs);
    if (!mOutFader) return;
    mOutFader->SetMode(Fader::kExponential);
    mOutFader->DoFade(kSilence, mSettings.mCrossfadeMs);
}

void V6CrowdAudio::SetBank(const char* name) {
    ObjectDir* const bank = TheSynth && name ? TheSynth->FindBank(name) : nullptr;
    if (bank == mBank) return;
    mBank = bank;
    SetRealisticMode(mRealisticMode);
    const bool first = !mInFader;
    mInFader.swap(mOutFader);
    if (!mInFader) {
        mInFader = std::make_unique<Fader>();
        mInFader->SetVal(first ? 0 : kSilence);
    }
    Crossfade();
    if (mState != kMusic) return;

    StopAndClear(mLoops.fading);
    const ObjPtr<StreamClip> former(nullptr, mLoops.current);
    PlayExcitementLoop();
    if (mLoops.current != former) { // a clip of the new bank
        mLoops.fading = mLoops.previous;
    } else {
        if (mLoops.previous) StopAndClear(mLoops.current);
        mLoops.fading = mLoops.previous ? mLoops.previous : mLoops.current;
        mLoops.current = nullptr;
    }
    mLoops.previous = nullptr;
}

// ---- The record: the object's own, twice

void V6CrowdAudio::SyncRecord(Record& record) {
    const int revision = record.Revision(5);
    Yrn::Object::SyncRecord(record);
    Yrn::Object::SyncRecord(record);
    if (revision == 4)
        for (int i = 0; i < 3; ++i) record.Skip<int>();
    if (revision == 3) record.Skip<int>();
    if (revision == 2) record.Skip<String>();
}
