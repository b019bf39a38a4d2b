#pragma once
// Plays the song's multitrack audio and makes it answer the players. Every channel hangs on a chain of
// faders; the channels are grouped into the chart's tracks, and a track is muted when its player misses,
// comes back with the next hit, bends with the whammy bar and makes room in drum fills.
//
// It is the engine object "audio". The conductor makes it, loads it once the chart is known, and polls it
// last.

#include "beatmatch/BeatMasterSink.h"
#include "beatmatch/BeatMatchSink.h"
#include "beatmatch/ChannelData.h"
#include "beatmatch/TrackData.h"
#include "core/Object.h"

#include <array>
#include <map>
#include <memory>
#include <vector>

class BeatMaster;
class PlayerTrackConfigList;
class SongData;

class MasterAudio : public BeatMasterSink, public BeatMatchSink, public virtual Yrn::Object {
    OBJECT_MIXIN(MasterAudio, "MasterAudio");

public:
    // Why a part falls silent: a miss and a gem that was let pass have levels of their own.
    enum DontPlayReason { kMiss = 0, kPass = 1 };

    MasterAudio(DataArray* config, int participants, BeatMaster* master, SongData* songData);
    ~MasterAudio() override;

    // Before Load
    void SetPracticeMode(bool practice) { mPracticeMode = practice; }
    void AddFaders(bool add) { mAddFaders = add; }
    void SetLoadStreamSecure(bool secure) { mLoadStreamSecure = secure; }
    void SetHeadToHead(bool headToHead);
    void SetLevels(DataArray* levels); // (tag level ...) for tracks that play on without a player
    // False, and the mixer stays silent, when the song's catalogue entry does not fit together.
    bool Load(DataArray* song, PlayerTrackConfigList* config);

    // The stream; times are milliseconds
    bool IsReady();
    bool Fail() const { return mStream && mStream->Fail(); }
    bool IsFinished() const { return mStream && mStream->IsFinished(); }
    void Play();
    void SetPaused(bool paused);
    float GetTime() const { return mStream ? mStream->GetTime() : 0; }
    void Jump(float ms);
    void Poll();
    Stream* GetStream() const { return mStream.get(); }

    // Volumes of the whole, in decibels
    void SetMasterVolume(float db);
    void ToggleMuteMaster() { SetMuteMaster(!mMasterMuted); }
    void SetMuteMaster(bool mute);
    void SetForegroundVolume(float db) { Set(kForeground, db); }
    void SetBackgroundVolume(float db) { Set(kBackground, db); }
    void SetStereo(bool stereo);
    void SetCrowdFader(float db); // takes some seconds
    void SetBaseCrowdFader(float db) { Set(kBaseCrowd, db); }
    void SetVocalDuckFader(float fraction); // 0 none, 1 full
    void SetVocalCueFader(float db) { Set(kVocalCue, db); }
    void SetVocalFailFader(float db) { Set(kVocalFail, db); }
    void SetVocalState(bool ok) { SetVocalFailFader(ok ? 0 : mVocalMuteVolume); }
    void PrintFaders() const;

    // Tracks
    void SetRemoteTrack(int track);
    void SetFX(int track, FXCore core, bool on);
    void SetTrackFader(int track, int slot, Symbol fader, float db, float fadeMs);
    void FillChannelList(std::vector<int>& out, int track) const { Track(track).FillChannelList(out, -1); }
    void SetSpeed(int track, const UserGuid& user, float speed); // bends the player's own track
    void ResetSlipTrack(int track, bool force);
    void SetButtonMashingMode(int track, bool on); // the part sounds only while it is mashed
    void SetAutoOn(int track, int on);             // it sounds whatever the player does
    void SetNonmutable(int track);
    void FadeOutDrums(int track);
    void RestoreDrums(int track);
    void MuteTrack(int track) { MuteTrack(track, -1, kPass, kMuteMs); }
    void MuteTrack(int track, int slot, DontPlayReason reason, float fadeMs);
    void UnmuteAllTracks();
    void MuteAllTracks() { MuteAllTracks(kPass, 0); }
    void MuteAllTracks(DontPlayReason reason, float fadeMs);
    int GemSlot(int track, int gem) const; // -1 for no gem

    // From the conductor
    void Beat(int, int) override {}
    void UpdateSongPos(const SongPos&) override {}
    void ActivePlayersChanged(float ms, int players) override;
    void HandleSubmix(int track, const char* submix) override;

    // From the judging
    void SeeGem(int track, float now, int gem) override;
    void Hit(int track, float now, int gem, bool hammerOn, bool noStrum) override;
    void Miss(int track, int slot, float now, int gem) override;
    void Pass(int track, float now, int gem, bool currentTrack) override;
    void Ignore(int track, float now, int gem, const UserGuid& user) override;
    void PlayGem(int track, float now, int gem) override { Hit(track, now, gem, false, false); }
    void ReleaseGem(int track, float now, int gem, float remaining) override;
    void FillSwing(int track, int fillHits, int slot, int tick, bool onGem, bool completion) override;
    void Capturing(int track, bool on) override;
    void ChangeTrack(const UserGuid& user, int oldTrack, int newTrack) override;
    void Swing(int, int, float, bool, bool) override {}
    void ImplicitGem(int, float, int, const UserGuid&) override {}
    void Capture(int, const PhraseInfo&, bool) override {}
    void FretButtonDown(int, float) override {}
    void FretButtonUp(int, float) override {}
    void MercurySwitch(bool, float) override {}
    void FilteredWhammyBar(float) override {}
    void SwingAtHopo(int, float, int) override {}
    void Hopo(int, float, int) override {}
    void SetCurrentPhrase(int, const PhraseInfo&) override {}
    void NoCurrentPhrase(int) override {}
    void FillReset() override {}
    void FillComplete(int, int) override {}
    virtual void WhammyBar(float) {}

protected:
    virtual std::unique_ptr<Stream> OpenStream(const char* name); // null for a song without sound

private:
    // The shared faders, which scripts know by name; see kFaderNames.
    enum SharedFader {
        kMaster,          // the whole stream
        kForeground,      // parts that are played
        kMultiplayer,     // the same, in head-to-head games
        kCommon,          // the same, while both play the same gems
        kBackground,      // everything that nobody plays
        kBackgroundAtten, // the same, by how many tracks play on without a player
        kRemote,          // parts that nobody plays here
        kPractice,        // everything that nobody plays
        kVocalDuck,       // a singer at another machine
        kVocalCue,        // the recorded voice that leads the singer
        kVocalFail,       // the same, while the singer has failed
        kCrowd,
        kBaseCrowd,
        kNumSharedFaders
    };
    static const char* const kFaderNames[kNumSharedFaders];
    static constexpr float kMuteMs = 50;
    static constexpr float kSilent = -96;

    // What the players' configuration says about a track.
    struct ExtraTrackInfo {
        bool mPlayed = false;
        float mLevelOffset = 0;
        bool mDuck = false;
        bool mCue = false;
        bool mVocals = false;
    };

    struct ChannelOwner {
        Symbol mPart;         // that the channel is set up for
        bool mIsAlone = true; // no other part is heard on it
    };
    using ChannelOwners = std::map<int, ChannelOwner>; // of all channels of the song's tracks

    void ReadConfig(const DataArray* config, int participants);
    bool FitsTogether(const DataArray* song) const;
    void SetupChannels(const DataArray* song);
    void SetupTracks(const DataArray* song, const PlayerTrackConfigList* config);
    ChannelOwners FindOwners(const DataArray& entries, const PlayerTrackConfigList* config) const;
    bool IsPlayedOnInstrument(Symbol part, const PlayerTrackConfigList* config) const;
    void SetupTrack(int track, DataArray* entry, const DataArray* methods,
                    const PlayerTrackConfigList* config, const ChannelOwners& owners);
    void SetupTrackChannel(int channel, int playerSlot, const ExtraTrackInfo& info);
    void SetupBackgroundChannel(int channel, const ExtraTrackInfo& info);
    void AddVocalFaders(FaderGroup& faders, const ExtraTrackInfo& info);
    void CopyTrack(int source, int playerSlot);
    ExtraTrackInfo GetExtraTrackInfo(const PlayerTrackConfigList* config, Symbol instrument) const;

    void Set(SharedFader fader, float db) { mFaders[fader].SetVal(db); }
    void Add(FaderGroup& group, SharedFader fader) { group.Add(&mFaders[fader]); }
    TrackData& Track(int track) const;
    const std::vector<int>& Channels(int track, int slot);
    void DontPlay(int track, int slot, DontPlayReason reason);
    void UpdateFocusVolumes();
    void Wobble();

    SongData* mSongData;
    int mParticipants;
    std::array<Fader, kNumSharedFaders> mFaders;
    std::unique_ptr<SubmixCollection> mSubmixes;

    std::unique_ptr<Stream> mStream;                     // null until loaded
    std::vector<std::unique_ptr<ChannelData>> mChannels; // the song's, then copies for further players
    std::vector<std::unique_ptr<TrackData>> mTracks;     // numbered like the chart's
    const std::unique_ptr<TrackData> mNoTrack; // takes what is meant for a track that does not exist
    std::vector<int> mChannelList;             // of the track and slot in question

    // The faders that each channel of a played track has of its own
    const Symbol mFocusFader{"focus"};
    const Symbol mMuteFader{"mute"};
    const Symbol mRemoteFader{"remote"};
    const Symbol mDrumFillFader{"drum_fill"};

    // Configuration; levels in decibels
    AudioStyle mDefaultStyle = AudioStyle::unmute;
    float mMultiplayerScale = 0; // how much of the stereo field each of several players gets
    float mMultiplayerLevel = 0;
    float mCommonLevel = 0;
    float mBackgroundLevel = 0;
    float mUnplayedLevel = kSilent;
    float mCueLevel = -12;
    float mRemoteLevel = 0;
    float mMuteVolume = kSilent;
    float mVocalMuteVolume = kSilent;
    float mPassVolume = kSilent;
    bool mWhammyEnabled = true;
    std::vector<float> mLevels = {0}; // by the number of tracks that play on without a player

    bool mAddFaders = true;
    bool mLoadStreamSecure = true;
    bool mPracticeMode = false;
    bool mHeadToHead = false;
    float mMasterVolume = 0;
    bool mMasterMuted = false;
    bool mReady = false;
    int mFocusTrack = -1;

    // In practice the song's speed wavers, too little to hear.
    bool mWobbleUp = false;
    int mWobbleCount = 0;
};
