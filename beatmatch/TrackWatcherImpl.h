#pragma once
// What all instruments share in judging a track: the window in which a gem can be hit, gems that pass,
// autoplay, sustains with their whammy and pitch bend, and the way of every hit and miss through drum fills
// and the song's ending. The subclasses decide which gem a swing means.
//
// A gem at time t can be hit while |now + sync offset - t| <= slop.

#include "beatmatch/GameGemInfo.h"
#include "beatmatch/GameGemList.h"
#include "core/Symbol.h"
#include "system/UserGuid.h"

#include <memory>
#include <vector>

class BeatMatchSink;
class DataArray;
class SongData;
class TrackWatcherParent;

// What a watcher knows of the song so far; it outlives a change of controller.
struct TrackWatcherState {
    int mTrack = 0;
    bool mEnabled = true;
    bool mIsCurrentTrack = false;
    bool mCanSwitchTracks = false;
    float mSyncOffset = 0;

    int mLastHitGem = -1;
    bool mLastWasHit = false; // of the latest hit, miss or pass
    int mLastPassedGem = -1;  // gems up to here are judged
    int mLastSeenGem = -1;    // gems up to here have been announced

    // Autoplay
    bool mCheating = false;
    bool mAutoplayCoda = true;
    int mCheatError = 0;  // milliseconds either way
    int mRandomError = 0; // of the next gem
    int mNextCheatGem = 0;

    // Sustain: after its end, the gem is still held while the whammy dies away
    int mSustainedGem = -1;
    float mSustainStart = 0;
    float mSustainEnd = 0; // 0 once it is over
    bool mWhammyTouched = false;
    float mWhammyRest = -1; // the highest value seen
    float mDecayingWhammy = 0;
    float mDecayTime = 0;
    int mPitchBendRange = 1; // semitones
    int mMsToFullPitchBend = 1000;
};

struct TrackWatcherSetup {
    int mTrack;
    UserGuid mUser;
    int mPlayerSlot;
    SongData* mSongData;
    TrackWatcherParent* mParent;
    const DataArray* mConfig;
    const DataArray* mSongAudio;
};

class TrackWatcherImpl {
public:
    explicit TrackWatcherImpl(const TrackWatcherSetup& setup);
    virtual ~TrackWatcherImpl() = default;

    virtual void SetIsCurrentTrack(bool current) { mState.mIsCurrentTrack = current; }
    virtual void AddSink(BeatMatchSink* sink) { mSinks.push_back(sink); }
    virtual void Jump(float now);
    virtual void Poll(float now);

    // The player's input; a swing answers whether it was used.
    virtual bool Swing(int slot, bool strum, bool doubleHit) = 0;
    virtual void NonStrumSwing(int slot, bool down) = 0;
    virtual void FretButtonDown(int slot) = 0;
    virtual void FretButtonUp(int slot) = 0;

    virtual void SetGemsPlayedUntil(int gem); // the gems not judged yet, up to this one, count as hit
    virtual void Enable(bool enable) { mState.mEnabled = enable; }
    virtual bool IsCheating() const { return mState.mCheating; }
    virtual void SetCheating(bool cheating) { mState.mCheating = cheating; }
    virtual void SetAutoplayError(int ms) { mState.mCheatError = ms; }
    virtual void SetSyncOffset(float ms) { mState.mSyncOffset = ms; }
    void SetAutoplayCoda(bool autoplay) { mState.mAutoplayCoda = autoplay; }
    void SaveState(TrackWatcherState& state) const { state = mState; }
    void LoadState(const TrackWatcherState& state) { mState = state; }

protected:
    // The way of every judgement: to a fill, to the ending, or to the gem.
    virtual void OnHit(float now, int slot, int gem, bool hammerOn, bool noStrum);
    virtual void OnMiss(float now, int slot, int gem);
    virtual void OnPass(float now, int gem);
    virtual void FakeHitGem(float now, int gem, bool hammerOn) { HitGem(now, gem, hammerOn, false); }

    // Drum fills: only drums have them.
    virtual void RegisterFill(int /*tick*/) {}
    virtual void ResetFill() {}
    virtual void FillSwing(int /*tick*/, int /*slot*/, int /*gem*/, bool /*completion*/) {}
    virtual void CodaSwing(int tick, int slot);
    virtual void FillStop() {}

    // For the instruments
    virtual void PollHook(float /*now*/) {}
    virtual void JumpHook(float /*now*/) {}
    virtual void HitGemHook(float /*now*/, int /*gem*/, bool /*hammerOn*/) {}
    virtual bool GemCanBePassed(int /*gem*/) const { return true; }
    virtual int NextGemAfter(int gem, bool limited) const; // -1 after the last
    virtual float Slop(int /*gem*/) const { return mSlop - mState.mSyncOffset; }

    // Gems
    int LastGem() const { return mGems->NumGems() - 1; }
    const GameGem& Gem(int gem) const { return mGems->GetGem(gem); }
    bool IsHit(int gem) const { return mGemInfos->GetGemInfo(gem) != 0; }
    bool Playable(int gem) const { return Gem(gem).PlayableBy(mPlayerSlot); }
    bool CanBeHit(int gem) const { return !IsHit(gem) && Playable(gem); }
    bool InSlopWindow(float gemTime, float now) const;
    int ClosestGem(float now) const { return mGems->ClosestMarkerIdx(now + mState.mSyncOffset); }
    int ClosestUnplayedGem(float now) const;
    int TickAt(float ms) const;
    void HitGem(float now, int gem, bool hammerOn, bool noStrum);

    // Sustains
    void KillSustain(int gem);
    int SustainedGemToKill(int slot) const; // the gem that pressing this fret ends, or -1
    void EndSustainedNote();

    // To the sinks
    void SendSeen(float now, int gem);
    void SendHit(float now, int gem, bool hammerOn, bool noStrum);
    void SendMiss(float now, int slot, int gem);
    void SendPass(float now, int gem);
    void SendIgnore(float now, int gem);
    void SendReleaseGem(float now, int gem, float remaining);
    void SendWhammy(float value);
    void SendSwingAtHopo(float now, int gem);
    void SendHopo(float now, int gem);

    TrackWatcherState mState;
    float mSlop = 100;
    int mPlayerSlot;
    TrackWatcherParent* mParent;
    SongData* mSongData;
    std::vector<BeatMatchSink*> mSinks;

private:
    bool IsFillCompletion(float now, int tick, int& completionTick) const;
    void CheckForSustainTimeout(float now);
    void CheckForAutoplay(float now);
    void CheatGem(float now, int gem);
    void CheckForPasses(float now);
    float PassDeadline(int gem) const;
    void CheckForSeenGems(float now);
    void CheckForPitchBend(float now);
    float WhammyValue(float now);
    void CheckForCodaLanes(int tick);
    int RandomError() const;
    template <class Call> void Send(Call call);

    UserGuid mUser;
    bool mIsLocalUser;
    GameGemList* mGems;
    GameGemInfoList* mGemInfos;
    bool mInCodaFreestyle = false;
    float mLastCodaCheat = 0;
    float mAutoplayAccuracy = 1;
};

// Chosen by the controller type and the track's style; null for controllers that play no gems.
std::unique_ptr<TrackWatcherImpl> NewTrackWatcherImpl(const TrackWatcherSetup& setup, bool drumStyle,
                                                      Symbol controllerType);
Symbol ControllerTypeToTrackWatcherType(Symbol controllerType);
