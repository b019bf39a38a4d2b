#include "beatmatch/TrackWatcherImpl.h"

#include "beatmatch/BeatMatchSink.h"
#include "beatmatch/BeatMatchUtl.h"
#include "beatmatch/DrumTrackWatcherImpl.h"
#include "beatmatch/GuitarTrackWatcherImpl.h"
#include "beatmatch/JoypadTrackWatcherImpl.h"
#include "beatmatch/Playback.h"
#include "beatmatch/SongData.h"
#include "beatmatch/TrackWatcherParent.h"
#include "core/Config.h"
#include "core/DataArray.h"
#include "core/DataUtl.h"
#include "core/Rand.h"
#include "core/TempoMap.h"
#include "system/UserMgr.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr int kFillLookAhead = 120;            // ticks before a fill in which a swing belongs to it
constexpr float kCheatCodaSwingFrequency = 80; // milliseconds
constexpr float kWhammyRestLimit = -0.35f;     // from here up, the bar counts as let go
constexpr float kWhammyDecay = 150;            // milliseconds
constexpr int kLastDrumPad = 4;                // ends a fill

} // namespace

Symbol ControllerTypeToTrackWatcherType(Symbol controllerType) {
    const DataArray* mapping = SystemConfig("beatmatcher", "controllers", "beatmatch_controller_mapping");
    const DataArray* entry = mapping ? mapping->FindArray(controllerType) : nullptr;
    const Symbol type = entry ? entry->Sym(1) : Symbol();
    return type == "joypad_guitar" ? Symbol("guitar") : type;
}

std::unique_ptr<TrackWatcherImpl> NewTrackWatcherImpl(const TrackWatcherSetup& setup, bool drumStyle,
                                                      Symbol controllerType) {
    const Symbol type = ControllerTypeToTrackWatcherType(controllerType);
    if (!setup.mSongData->GetGemInfoList(setup.mUser, setup.mTrack))
        return nullptr; // nobody who plays in this song
    if (type == "guitar") return std::make_unique<GuitarTrackWatcherImpl>(setup);
    if (type != "joypad") return nullptr;
    if (drumStyle) return std::make_unique<DrumFillTrackWatcherImpl>(setup);
    return std::make_unique<JoypadTrackWatcherImpl>(setup);
}

TrackWatcherImpl::TrackWatcherImpl(const TrackWatcherSetup& setup)
    : mPlayerSlot(setup.mPlayerSlot), mParent(setup.mParent), mSongData(setup.mSongData), mUser(setup.mUser),
      mGems(setup.mSongData->GetGemList(setup.mTrack)),
      mGemInfos(setup.mSongData->GetGemInfoList(setup.mUser, setup.mTrack)) {
    const User* user = TheUserMgr ? TheUserMgr->TryGetUser(setup.mUser) : nullptr;
    mIsLocalUser = user && user->GetLocalUser();
    mState.mTrack = setup.mTrack;
    if (const DataArray* config = setup.mConfig) {
        config->FindData("slop", mSlop);
        config->FindData("cheat_error", mState.mCheatError);
        config->FindData("pitch_bend_range", mState.mPitchBendRange);
        config->FindData("ms_to_full_pitch_bend", mState.mMsToFullPitchBend);
        config->FindData("can_switch_tracks", mState.mCanSwitchTracks);
        if (config->FindData("autoplay_accuracy", mAutoplayAccuracy)) mAutoplayAccuracy /= 100;
    }
    mState.mRandomError = RandomError();
}

int TrackWatcherImpl::RandomError() const {
    return mState.mCheatError == 0 ? 0 : RandomInt(-mState.mCheatError, mState.mCheatError);
}

int TrackWatcherImpl::TickAt(float ms) const { return WholeTick(mSongData->GetTempoMap()->TimeToTick(ms)); }

bool TrackWatcherImpl::InSlopWindow(float gemTime, float now) const {
    return std::abs(now + mState.mSyncOffset - gemTime) <= mSlop;
}

int TrackWatcherImpl::ClosestUnplayedGem(float now) const {
    const int gem = ClosestGem(now);
    return CanBeHit(gem) ? gem : std::min(gem + 1, LastGem());
}

int TrackWatcherImpl::NextGemAfter(int gem, bool) const { return gem < LastGem() ? gem + 1 : -1; }

// ---- Time

void TrackWatcherImpl::Poll(float now) {
    if (!mState.mIsCurrentTrack && !mState.mCanSwitchTracks) return;
    CheckForSustainTimeout(now);
    CheckForAutoplay(now);
    CheckForPasses(now);
    CheckForSeenGems(now);
    CheckForPitchBend(now);
    CheckForCodaLanes(TickAt(now));
    PollHook(now);
}

void TrackWatcherImpl::Jump(float now) {
    mGemInfos->Reset();
    EndSustainedNote();
    int next = mGems->ClosestMarkerIdxAtOrAfter(now + mState.mSyncOffset);
    if (next == -1) next = mGems->NumGems();
    mState.mLastPassedGem = mState.mLastSeenGem = next - 1;
    mState.mLastHitGem = -1;
    mState.mNextCheatGem = next;
    mLastCodaCheat = 0;
    JumpHook(now);
}

void TrackWatcherImpl::SetGemsPlayedUntil(int gem) {
    for (int i = mState.mLastPassedGem + 1; i < gem; ++i) mGemInfos->GetGemInfo(i) = 1;
}

// A gem can be hit until the window closes, but never past halfway to the next one. A gem for another player
// is over at its own time.
float TrackWatcherImpl::PassDeadline(int gem) const {
    const float time = mGems->TimeAt(gem);
    if (!Playable(gem)) return time;
    const float deadline = time + Slop(gem);
    const int next = NextGemAfter(gem, false);
    if (next == -1) return deadline;
    return std::min(deadline, (time + mGems->TimeAt(next)) / 2 - mState.mSyncOffset);
}

void TrackWatcherImpl::CheckForPasses(float now) {
    while (mState.mLastPassedGem < LastGem()) {
        const int gem = mState.mLastPassedGem + 1;
        if (!GemCanBePassed(gem) || now <= PassDeadline(gem)) return;
        mState.mLastPassedGem = gem;
        if (IsHit(gem)) continue;
        if (!Playable(gem)) {
            if (mState.mIsCurrentTrack) SendIgnore(now, gem);
        } else if (mState.mEnabled) {
            OnPass(now, gem);
        } else {
            SendIgnore(now, gem);
        }
    }
}

void TrackWatcherImpl::CheckForSeenGems(float now) {
    while (mState.mLastSeenGem < LastGem() && mGems->TimeAt(mState.mLastSeenGem + 1) < now) {
        const int gem = ++mState.mLastSeenGem;
        if (Playable(gem) && !mInCodaFreestyle) SendSeen(now, gem);
    }
}

void TrackWatcherImpl::CheckForCodaLanes(int tick) {
    const bool freestyle = mParent->InCodaFreestyle(tick, true);
    if (freestyle == mInCodaFreestyle) return;
    mInCodaFreestyle = freestyle;
    mParent->SetButtonMashingMode(freestyle);
}

// ---- Autoplay

void TrackWatcherImpl::CheckForAutoplay(float now) {
    if (!mState.mIsCurrentTrack) return;
    const int tick = TickAt(now);
    if (mParent->InCodaFreestyle(tick, true)) {
        if (!mState.mCheating || !mState.mAutoplayCoda || now - mLastCodaCheat <= kCheatCodaSwingFrequency)
            return;
        CodaSwing(tick, 0);
        mLastCodaCheat = now;
        return;
    }
    while (mState.mNextCheatGem <= LastGem() &&
           mState.mRandomError + now + mState.mSyncOffset > mGems->TimeAt(mState.mNextCheatGem)) {
        const int gem = mState.mNextCheatGem++;
        if (mState.mCheating) CheatGem(now, gem);
    }
}

// What autoplay leaves out by its inaccuracy passes like any other gem.
void TrackWatcherImpl::CheatGem(float now, int gem) {
    static const DataNode& sAutoHopos = DataVariable("auto_hopos");
    if (!mState.mEnabled || !Playable(gem) || (mIsLocalUser && mParent->InFill(Gem(gem).mTick, true)))
        return SendIgnore(now, gem);
    if (RandomFloat() >= mAutoplayAccuracy) return;
    const bool hammerOn = Gem(gem).mNoStrum && sAutoHopos.Int() != 0;
    HitGem(now, gem, hammerOn, false);
    if (hammerOn) SendHopo(now, gem);
}

// ---- The way of a judgement

void TrackWatcherImpl::OnHit(float now, int slot, int gem, bool hammerOn, bool noStrum) {
    const int tick = Gem(gem).mTick;
    if (mParent->InCodaFreestyle(tick, true)) return CodaSwing(tick, slot);
    int completionTick = 0;
    const bool completion = IsFillCompletion(now, tick, completionTick);
    if (slot == kLastDrumPad && completion) {
        FillSwing(tick, slot, gem, true);
        RegisterFill(completionTick);
    } else if (mParent->InFill(tick, true)) {
        FillSwing(tick, slot, gem, completion);
    } else {
        FillStop();
        HitGem(now, gem, hammerOn, noStrum);
    }
}

void TrackWatcherImpl::OnMiss(float now, int slot, int gem) {
    const int tick = TickAt(now + mState.mSyncOffset);
    int completionTick = 0;
    if (mParent->InCodaFreestyle(tick, true)) {
        CodaSwing(tick, slot);
    } else if (mParent->InCoda(tick)) {
        SendMiss(now, slot, gem);
    } else if (IsFillCompletion(now, tick, completionTick)) {
        FillSwing(tick, slot, -1, true);
        if (slot == kLastDrumPad) RegisterFill(completionTick);
    } else if (mParent->InFill(tick, true)) {
        FillSwing(tick, slot, -1, false);
    } else if (mParent->InFill(tick + kFillLookAhead, true)) {
        FillSwing(tick + kFillLookAhead, slot, -1, false);
    } else {
        SendMiss(now, slot, gem);
        ResetFill();
    }
}

void TrackWatcherImpl::OnPass(float now, int gem) {
    if (mParent->InFill(Gem(gem).mTick, true)) return SendIgnore(now, gem);
    SendPass(now, gem);
    ResetFill();
}

// A swing around a fill's last tick completes it.
bool TrackWatcherImpl::IsFillCompletion(float now, int tick, int& completionTick) const {
    FillExtent fill;
    if (!mParent->FillsEnabled(tick) ||
        !mSongData->GetFillInfo(mState.mTrack)->FillExtentAtOrBefore(tick, fill))
        return false;
    const float end = mSongData->GetTempoMap()->TickToTime(static_cast<float>(fill.mEnd));
    if (!InSlopWindow(end, now)) return false;
    completionTick = TickAt(end);
    return true;
}

void TrackWatcherImpl::CodaSwing(int tick, int slot) {
    const bool onLane = HasSlot(mSongData->GetDrumFillInfo(mState.mTrack)->LanesAt(tick), slot);
    Send([&](BeatMatchSink* sink) { sink->FillSwing(mState.mTrack, 0, slot, tick, onLane, false); });
}

void TrackWatcherImpl::HitGem(float now, int gem, bool hammerOn, bool noStrum) {
    mGemInfos->GetGemInfo(gem) = 1;
    SendHit(now, gem, hammerOn, noStrum);
    mState.mLastHitGem = gem;
    if (mState.mCheating) mState.mRandomError = RandomError();
    EndSustainedNote();
    if (!Gem(gem).mIgnoreDuration) {
        mState.mSustainedGem = gem;
        mState.mSustainStart = now;
        mState.mSustainEnd = mGems->TimeAt(gem) + Gem(gem).mDurationMs;
    }
    HitGemHook(now, gem, hammerOn);
}

// ---- Sustains

void TrackWatcherImpl::EndSustainedNote() {
    mParent->ResetPitchBend(mState.mTrack);
    mState.mWhammyTouched = false;
    mState.mSustainedGem = -1;
    mState.mSustainEnd = 0;
    mState.mDecayingWhammy = 0;
    mState.mDecayTime = 0;
}

void TrackWatcherImpl::CheckForSustainTimeout(float now) {
    if (mState.mSustainedGem == -1 || mState.mSustainEnd <= 0 || now < mState.mSustainEnd) return;
    mState.mSustainEnd = 0;
    mState.mDecayingWhammy = mParent->GetWhammyBar();
    mState.mDecayTime = now;
    mState.mWhammyRest = 0;
}

void TrackWatcherImpl::KillSustain(int gem) {
    const float now = mParent->GetNow();
    SendReleaseGem(now, gem, mGems->TimeAt(gem) + Gem(gem).mDurationMs - now);
    EndSustainedNote();
}

// A higher fret ends a single note, and any fret ends a chord.
int TrackWatcherImpl::SustainedGemToKill(int slot) const {
    const int gem = mState.mSustainedGem;
    if (gem == -1) return -1;
    const GameGem& sustained = Gem(gem);
    return sustained.NumSlots() > 1 || sustained.GetSlot() < slot ? gem : -1;
}

float TrackWatcherImpl::WhammyValue(float now) {
    constexpr float kOver = -0.001f;
    if (mState.mSustainedGem == -1 || mState.mSustainEnd > 0) return mParent->GetWhammyBar();
    const float elapsed = now - mState.mDecayTime;
    mState.mDecayTime = now;
    if (elapsed >= 1) mState.mDecayingWhammy -= mState.mDecayingWhammy * elapsed / kWhammyDecay;
    if (mState.mDecayingWhammy > kOver) mState.mDecayingWhammy = 0;
    return mState.mDecayingWhammy;
}

// Bars rest at different heights: the highest value seen during a sustain counts as rest.
void TrackWatcherImpl::CheckForPitchBend(float now) {
    const float whammy = WhammyValue(now);
    if (whammy >= kWhammyRestLimit) {
        mState.mWhammyTouched = true;
        mState.mWhammyRest = std::max(mState.mWhammyRest, whammy);
    }
    if (mState.mSustainedGem == -1) {
        SendWhammy(0);
        mParent->SetPitchBend(mState.mTrack, 0, false);
        mState.mWhammyRest = -1;
        return;
    }
    if (!mState.mWhammyTouched) return SendWhammy(0);
    const float range = 1 + mState.mWhammyRest;
    if (range <= 0.000001f) return;
    const float value = (whammy - mState.mWhammyRest) / range;
    SendWhammy(value);
    const float ramp = (now - mState.mSustainStart) / std::max(1, mState.mMsToFullPitchBend);
    mParent->SetPitchBend(mState.mTrack, mState.mPitchBendRange * value * std::clamp(ramp, 0.0f, 1.0f),
                          false);
}

// ---- To the sinks: the player first, then the mixer

template <class Call> void TrackWatcherImpl::Send(Call call) {
    for (BeatMatchSink* sink : mSinks) call(sink);
}

void TrackWatcherImpl::SendSeen(float now, int gem) {
    if (mState.mIsCurrentTrack) RecordBeatMatch(0, now, "GEM\t%d %d", gem, Gem(gem).mSlots);
    Send([&](BeatMatchSink* sink) { sink->SeeGem(mState.mTrack, now, gem); });
}

void TrackWatcherImpl::SendHit(float now, int gem, bool hammerOn, bool noStrum) {
    mState.mLastWasHit = true;
    if (mState.mIsCurrentTrack) RecordBeatMatch(0, now, "HIT\t%d %d", gem, hammerOn);
    Send([&](BeatMatchSink* sink) { sink->Hit(mState.mTrack, now, gem, hammerOn, noStrum); });
}

// A miss at a gem that has just passed is shown at the next one.
void TrackWatcherImpl::SendMiss(float now, int slot, int gem) {
    mState.mLastWasHit = false;
    if (mState.mIsCurrentTrack) RecordBeatMatch(0, now, "MISS\t%d", gem);
    EndSustainedNote();
    if (gem != -1 && gem == mState.mLastPassedGem) gem = NextGemAfter(gem, true);
    if (gem == -1) gem = LastGem();
    Send([&](BeatMatchSink* sink) { sink->Miss(mState.mTrack, slot, now, gem); });
}

void TrackWatcherImpl::SendPass(float now, int gem) {
    mState.mLastWasHit = false;
    if (mState.mIsCurrentTrack) RecordBeatMatch(0, now, "PASS\t%d", gem);
    EndSustainedNote();
    Send([&](BeatMatchSink* sink) { sink->Pass(mState.mTrack, now, gem, mState.mIsCurrentTrack); });
}

void TrackWatcherImpl::SendIgnore(float now, int gem) {
    Send([&](BeatMatchSink* sink) { sink->Ignore(mState.mTrack, now, gem, mUser); });
}

void TrackWatcherImpl::SendReleaseGem(float now, int gem, float remaining) {
    Send([&](BeatMatchSink* sink) { sink->ReleaseGem(mState.mTrack, now, gem, remaining); });
}

void TrackWatcherImpl::SendWhammy(float value) {
    if (!mState.mIsCurrentTrack) return;
    Send([&](BeatMatchSink* sink) { sink->FilteredWhammyBar(value); });
}

void TrackWatcherImpl::SendSwingAtHopo(float now, int gem) {
    Send([&](BeatMatchSink* sink) { sink->SwingAtHopo(mState.mTrack, now, gem); });
}

void TrackWatcherImpl::SendHopo(float now, int gem) {
    Send([&](BeatMatchSink* sink) { sink->Hopo(mState.mTrack, now, gem); });
}
