#include "beatmatch/BeatMatcher.h"

#include "beatmatch/BeatMaster.h"
#include "beatmatch/BeatMatchController.h"
#include "beatmatch/BeatMatchSink.h"
#include "beatmatch/MasterAudio.h"
#include "beatmatch/Playback.h"
#include "beatmatch/SongData.h"
#include "core/DataArray.h"
#include "core/TempoMap.h"

#include <cmath>

namespace {

// Milliseconds. A strum bar that swings back after its release makes a second strum in the same direction; a
// pad that trembles after a soft hit reports the hardest one.
constexpr float kStrumDebounce = 52;
constexpr float kStrumBounce = 150;
constexpr float kStrumBounceAfterRelease = 50;
constexpr float kPadBounce = 25;
constexpr int kHardestHit = 1;

} // namespace

BeatMatcher::BeatMatcher(const UserGuid& user, int playerSlot, int /*participants*/, Symbol controllerType,
                         SongData* songData, DataArray* songAudio, DataArray* config, BeatMaster* master)
    : mUser(user), mPlayerSlot(playerSlot), mControllerType(controllerType), mSongData(songData),
      mSongAudio(songAudio), mConfig(config), mAudio(master->GetAudio()), mDrumPlayer(songAudio) {
    mSongData->SetBeatMatcher(this);
    if (const DataArray* filter = config->FindArray("mercury_switch_filter"))
        mTiltFilter = NewMercurySwitchFilter(filter->Array(1));
    TheBeatMatchPlayback.AddSink(this);
}

BeatMatcher::~BeatMatcher() { TheBeatMatchPlayback.RemoveSink(this); }

int BeatMatcher::RecordNumber() const { return TheBeatMatchPlayback.GetPlaybackNum(this); }

// ---- Setting up

void BeatMatcher::AddTrack(int track, Symbol, Symbol instrument, bool drumStyle) {
    mTrackTypes.push_back(InstrumentToTrackType(instrument));
    auto watcher = std::make_unique<TrackWatcher>(track, drumStyle, mUser, mPlayerSlot, mControllerType,
                                                  mSongData, this, mConfig->FindArray("watcher"), mSongAudio);
    watcher->AddSink(mSink);
    watcher->AddSink(mAudio);
    watcher->SetIsCurrentTrack(track == mCurrentTrack);
    watcher->SetSyncOffset(mSyncOffset);
    mWatchers.push_back(std::move(watcher));
}

void BeatMatcher::SetControllerType(Symbol type) {
    if (type == mControllerType) return;
    mControllerType = type;
    for (auto& watcher : mWatchers) watcher->ReplaceImpl(type);
}

void BeatMatcher::Start() { RecordBeatMatch(RecordNumber(), mNow, "TRACK\t%d", mCurrentTrack); }

// ---- Time

bool BeatMatcher::IsReady() {
    if (mWaitingForAudio && (mAudio->Fail() || mAudio->IsReady())) mWaitingForAudio = false;
    return !mWaitingForAudio;
}

void BeatMatcher::SetNow(float now) {
    mNow = now;
    mTick = WholeTick(mSongData->CalcSongPos(now).mTotalTick);
}

void BeatMatcher::Poll(float now) {
    SetNow(now);
    if (mController) mController->Poll();
    UpdateMercurySwitch();
    for (auto& watcher : mWatchers) watcher->Poll(now);
}

void BeatMatcher::UpdateMercurySwitch() {
    if (!mTiltFilter) return;
    const bool on = mTiltFilter->Poll(mNow, mTilt) || mForcedTilt;
    if (on == mTiltSwitch) return;
    mTiltSwitch = on;
    mSink->MercurySwitch(on, mNow);
}

void BeatMatcher::Jump(float now) {
    if (now == mNow) return;
    SetNow(now);
    mLastSwing = mLastStrumRelease = 0;
    mLastVelocityBucket = 0;
    mLastStrumDirection = false;
    mFillsEnabledFrom = kNever;
    mFillKeptUntil = -1;
    ResetGemStates(now);
    if (mTiltFilter) mTiltFilter->Reset();
    mWaitingForAudio = true;
}

void BeatMatcher::ResetGemStates(float now) {
    for (auto& watcher : mWatchers) watcher->Jump(now);
}

// ---- The controller's events

bool BeatMatcher::HasGems() const {
    return HasTrack() && mSongData->GetGemList(mCurrentTrack)->NumGems() > 0;
}

bool BeatMatcher::IsBounce(int bucket, bool strum, bool second) const {
    const float sinceSwing = mNow - mLastSwing;
    const bool pad = sinceSwing <= kPadBounce && mLastVelocityBucket > kHardestHit && bucket == kHardestHit;
    const bool bar = sinceSwing <= kStrumBounce && second == mLastStrumDirection &&
                     mNow - mLastStrumRelease <= kStrumBounceAfterRelease;
    return pad || (strum && bar);
}

bool BeatMatcher::Swing(int slot, bool strum, bool second, bool solo) {
    if (mAutoplay || !HasGems()) return false;
    if (strum && mNow - mLastSwing <= kStrumDebounce) return false;
    const int bucket = GetVelocityBucket(slot);
    const bool doubleHit = IsBounce(bucket, strum, second);
    if (strum) mLastStrumDirection = second;

    mSink->Swing(mCurrentTrack, slot, mNow, second, solo);
    RecordBeatMatch(RecordNumber(), mNow, "SWING\t%d %d", slot, strum);
    if (!CurrentWatcher().Swing(slot, strum, doubleHit)) {
        RecordBeatMatch(RecordNumber(), mNow, "NOSWING\t%d %d", slot, strum);
        return false;
    }
    mLastSwing = mNow;
    if (bucket != 0) mLastVelocityBucket = bucket;
    return true;
}

void BeatMatcher::NonStrumSwing(int slot, bool down) {
    if (mAutoplay || !HasGems()) return;
    CurrentWatcher().NonStrumSwing(slot, down);
    RecordBeatMatch(RecordNumber(), mNow, "HOPO\t%d %d", slot, down);
}

void BeatMatcher::FretButtonDown(int slot) {
    if (mAutoplay) return;
    mSink->FretButtonDown(slot, mNow);
    RecordBeatMatch(RecordNumber(), mNow, "DOWN\t%d", slot);
    if (HasTrack()) CurrentWatcher().FretButtonDown(slot);
}

void BeatMatcher::FretButtonUp(int slot) {
    if (mAutoplay) return;
    mSink->FretButtonUp(slot, mNow);
    RecordBeatMatch(RecordNumber(), mNow, "UP\t%d", slot);
    if (HasTrack()) CurrentWatcher().FretButtonUp(slot);
}

void BeatMatcher::MercurySwitch(float tilt) {
    if (mAutoplay) return;
    if (tilt != mTilt) RecordBeatMatch(RecordNumber(), mNow, "FLIP\t%4.2f", tilt);
    mTilt = tilt;
}

void BeatMatcher::ForceMercurySwitch(bool on) {
    if (mAutoplay) return;
    mForcedTilt = mTiltSwitch = on;
    mSink->MercurySwitch(on, mNow);
    RecordBeatMatch(RecordNumber(), mNow, "FFLIP\t%d", on);
}

void BeatMatcher::ChangeTrack(int direction) {
    if (!mAutoplay) SetTrack(mSink->GetNewTrack(mCurrentTrack, direction));
}

void BeatMatcher::SetTrack(int track) {
    if (track < 0 || track >= static_cast<int>(mWatchers.size())) return;
    const int old = mCurrentTrack;
    CurrentWatcher().SetIsCurrentTrack(false);
    mCurrentTrack = track;
    CurrentWatcher().SetIsCurrentTrack(true);
    mSink->ChangeTrack(mUser, old, track);
    mAudio->ChangeTrack(mUser, old, track);
    RecordBeatMatch(RecordNumber(), mNow, "TRACK\t%d", track);
}

// ---- Settings

bool BeatMatcher::UsingAlternateButtons() const { return mController && mController->IsShifted(); }

void BeatMatcher::Enable(bool enable) {
    for (auto& watcher : mWatchers) watcher->Enable(enable);
    EnableController(enable);
    if (!enable) mAudio->MuteTrack(mCurrentTrack);
}

void BeatMatcher::EnableController(bool enable) {
    if (mController) mController->Disable(!enable);
}

void BeatMatcher::SetSyncOffset(float ms) {
    mSyncOffset = ms;
    for (auto& watcher : mWatchers) watcher->SetSyncOffset(ms);
}

void BeatMatcher::SetAutoplay(bool autoplay) {
    mAutoplay = autoplay;
    for (auto& watcher : mWatchers) watcher->SetCheating(autoplay);
}

void BeatMatcher::AutoplayCoda(bool autoplay) {
    for (auto& watcher : mWatchers) watcher->SetAutoplayCoda(autoplay);
}

void BeatMatcher::SetAutoplayError(int ms) {
    for (auto& watcher : mWatchers) watcher->SetAutoplayError(ms);
}

void BeatMatcher::SetAutoOn(bool on) { mAudio->SetAutoOn(mCurrentTrack, on); }

// ---- Drum fills

// A fill that runs already is left out, whole.
void BeatMatcher::SetFillsEnabled(int fromTick) {
    mFillsEnabledFrom = 0;
    FillExtent next;
    if (fromTick != kNever && InFill(fromTick, true) &&
        mSongData->GetFillInfo(mCurrentTrack)->NextFillExtents(fromTick, next))
        fromTick = next.mStart;
    mFillsEnabledFrom = fromTick;
}

// One that runs when they are switched off can be played to its end.
void BeatMatcher::SetFillsEnabled(bool enable) {
    if (enable) return SetFillsEnabled(mTick);
    const bool wereEnabled = mFillsEnabledFrom != kNever;
    SetFillsEnabled(kNever);
    FillExtent fill;
    if (wereEnabled && HasTrack() && mSongData->GetFillInfo(mCurrentTrack)->FillExtentAtOrBefore(mTick, fill))
        mFillKeptUntil = fill.mEnd;
}

bool BeatMatcher::FillsEnabled(int tick) const {
    if (mForceFill || mNoFills) return mForceFill;
    return tick >= mFillsEnabledFrom || tick <= mFillKeptUntil;
}

bool BeatMatcher::InFill(int tick, bool includeEnd) const {
    if (mForceFill) return true;
    return HasTrack() && FillsEnabled(tick) && mTrackTypes[mCurrentTrack] != kBeatmatchVocals &&
           mSongData->GetFillInfo(mCurrentTrack)->FillAt(tick, includeEnd);
}

bool BeatMatcher::IsFillCompletion(int tick) const {
    FillExtent fill;
    return FillsEnabled(tick) && HasTrack() &&
           mSongData->GetFillInfo(mCurrentTrack)->FillAt(tick, fill, true) && fill.mEnd == tick;
}

bool BeatMatcher::InCodaFreestyle(int tick, bool includeEnd) const {
    return InCoda(tick) && HasTrack() && mSongData->GetDrumFillInfo(mCurrentTrack)->FillAt(tick, includeEnd);
}

bool BeatMatcher::InSolo(int tick) const {
    return HasTrack() && mSongData->GetPhraseList(mCurrentTrack, kSoloPhrase).IsTickInPhrase(tick);
}

// ---- Sound

float BeatMatcher::GetWhammyBar() { return mWhammyEnabled && mController ? mController->GetWhammyBar() : 0; }

void BeatMatcher::SetPitchBend(int track, float semitones, bool external) {
    constexpr float kSemitone = 1.0594631f;
    if (mTrackTypes[track] == kBeatmatchDrum || external != mPitchBendExternal) return;
    mAudio->SetSpeed(track, mUser, semitones == 0 ? 1 : std::pow(kSemitone, semitones));
}

void BeatMatcher::ResetPitchBend(int track) {
    if (mTrackTypes[track] != kBeatmatchDrum && track == mCurrentTrack) mAudio->ResetSlipTrack(track, false);
}

void BeatMatcher::SetButtonMashingMode(bool on) {
    if (mTrackTypes[mCurrentTrack] == kBeatmatchGuitar) mAudio->SetButtonMashingMode(mCurrentTrack, on);
}

int BeatMatcher::GetVelocityBucket(int slot) {
    return mController ? mController->GetVelocityBucket(slot) : 0;
}
int BeatMatcher::GetVirtualSlot(int slot) { return mController ? mController->GetVirtualSlot(slot) : slot; }

void BeatMatcher::PlayDrum(int virtualSlot, bool fillSound, float db, Symbol kind) {
    if (!fillSound || mFillAudio) mDrumPlayer.Play(virtualSlot, db, kind);
}
