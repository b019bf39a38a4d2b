#pragma once
// The hub between an instrument player's controller and the judging of the song's gems. It takes the
// controller's events, filters strums and pad hits that bounce, tells the player of each, and hands them to
// the watcher of the current track; it answers what the watchers ask about the song; and it owns the tilt
// switch and the drum sounds.
//
// To use one: RegisterSink right after making it, lend it a controller, SetTrack once the song is loaded, and
// Poll it every frame. A song that failed to load leaves it without tracks, and then it does nothing.

#include "beatmatch/BeatMatchControllerSink.h"
#include "beatmatch/BeatMatchUtl.h"
#include "beatmatch/DrumPlayer.h"
#include "beatmatch/MercurySwitchFilter.h"
#include "beatmatch/TrackWatcher.h"
#include "beatmatch/TrackWatcherParent.h"
#include "core/Task.h"

#include <climits>
#include <memory>
#include <vector>

class BeatMaster;
class BeatMatchSink;
class MasterAudio;

class BeatMatcher : public TrackWatcherParent, public BeatMatchControllerSink {
public:
    BeatMatcher(const UserGuid& user, int playerSlot, int participants, Symbol controllerType,
                SongData* songData, DataArray* songAudio, DataArray* config, BeatMaster* master);
    ~BeatMatcher() override;

    // Setting up
    void RegisterSink(BeatMatchSink& sink) { mSink = &sink; } // hears everything first
    // Lent; null allowed.
    void SetController(BeatMatchController* controller) override { mController = controller; }
    void SetControllerType(Symbol type);
    void AddTrack(int track, Symbol name, Symbol instrument, bool drumStyle); // by the song data, in order
    void PostLoad() {}
    void Start();

    // Time
    bool IsReady(); // after loading and after every jump: whether the song's audio can go on
    void Poll(float now);
    void Jump(float now);
    void ResetGemStates(float now); // of all tracks, for that time
    float GetNow() const override { return mNow; }
    int GetTick() const override { return mTick; }

    // The controller's events
    bool Swing(int slot, bool strum, bool second, bool solo) override;
    void ReleaseSwing() override { mLastStrumRelease = mNow; }
    void NonStrumSwing(int slot, bool down) override;
    void FretButtonDown(int slot) override;
    void FretButtonUp(int slot) override;
    void MercurySwitch(float tilt) override;
    void ForceMercurySwitch(bool on) override;
    void ChangeTrack(int direction) override;
    void SetTrack(int track) override;

    // Settings
    bool UsingAlternateButtons() const;
    void Enable(bool enable);           // judging, controller and sound
    void EnableController(bool enable); // the controller only
    void SetSyncOffset(float ms);
    void EnableWhammy(bool enable) { mWhammyEnabled = enable; }
    void DrivePitchBendExternally(bool external) { mPitchBendExternal = external; }
    void SetAutoplay(bool autoplay);
    bool IsAutoplay() const { return mAutoplay; }
    void AutoplayCoda(bool autoplay);
    void SetAutoplayError(int ms);
    void SetAutoOn(bool on); // the player's sound plays whatever he does
    void OverrideDrumSamples(DataArray* samples) { mDrumPlayer.OverrideDrumSamples(samples); }
    void ResetDrumSamples() { mDrumPlayer.ResetDrumSamples(); }

    // Drum fills count only while they are enabled; one that runs is never cut in two.
    void SetFillsEnabled(bool enable);
    void SetFillsEnabled(int fromTick);
    void ForceFill(bool force) { mForceFill = force; } // everywhere is a fill
    void SetNoFills(bool noFills) { mNoFills = noFills; }
    bool NoFills() const { return mNoFills; }
    void SetFillAudio(bool on) { mFillAudio = on; }
    bool IsFillCompletion(int tick) const;
    void SetCodaStartTick(int tick) { mCodaStartTick = tick; } // -1 for none
    void EnterCoda() { SetFillsEnabled(mTick); }

    // What the watchers ask
    float GetWhammyBar() override;
    void SetPitchBend(int track, float semitones, bool external) override;
    void ResetPitchBend(int track) override;
    bool InFill(int tick, bool includeEnd) const override;
    bool FillsEnabled(int tick) const override;
    bool InSolo(int tick) const override;
    bool InCoda(int tick) const override { return mCodaStartTick != -1 && tick >= mCodaStartTick; }
    bool InCodaFreestyle(int tick, bool includeEnd) const override;
    void SetButtonMashingMode(bool on) override;
    int GetVelocityBucket(int slot) override;
    int GetVirtualSlot(int slot) override;
    void PlayDrum(int virtualSlot, bool fillSound, float db, Symbol kind) override;

private:
    static constexpr int kNever = INT_MAX;

    void SetNow(float now);
    void UpdateMercurySwitch();
    bool HasGems() const; // in the current track
    bool IsBounce(int bucket, bool strum, bool second) const;
    TrackWatcher& CurrentWatcher() const { return *mWatchers[mCurrentTrack]; }
    bool HasTrack() const { return !mWatchers.empty(); }
    int RecordNumber() const;

    UserGuid mUser;
    int mPlayerSlot;
    Symbol mControllerType;
    SongData* mSongData;
    DataArray* mSongAudio; // the song's audio block in the catalogue
    DataArray* mConfig;
    BeatMatchSink* mSink = nullptr;
    MasterAudio* mAudio;
    BeatMatchController* mController = nullptr;
    DrumPlayer mDrumPlayer;

    // By track
    std::vector<std::unique_ptr<TrackWatcher>> mWatchers;
    std::vector<BeatmatchTrackType> mTrackTypes;
    int mCurrentTrack = 0;

    bool mWaitingForAudio = true;
    int mTick = 0;
    float mNow = 0;
    float mSyncOffset = 0;

    // The latest swing that was used, and the strum bar
    float mLastSwing = 0;
    int mLastVelocityBucket = 0;
    float mLastStrumRelease = 0;
    bool mLastStrumDirection = false;

    std::unique_ptr<MercurySwitchFilter> mTiltFilter;
    float mTilt = 0;
    bool mTiltSwitch = false;
    bool mForcedTilt = false;

    int mFillsEnabledFrom = kNever;
    int mFillKeptUntil = -1; // the end of the fill that ran when fills were switched off
    int mCodaStartTick = -1;
    bool mForceFill = false;
    bool mNoFills = false;
    bool mFillAudio = true;

    bool mPitchBendExternal = false;
    bool mWhammyEnabled = true;
    bool mAutoplay = false;
};
