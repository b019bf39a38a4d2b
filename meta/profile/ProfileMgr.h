#pragma once
// Owns the console's profile and its global options, applies these to the sound, the picture and the game,
// and says how far the players' hands, the speakers and the screen lag behind. It is the object
// "profile_mgr"; its listeners hear "profile_changed_msg".
//
// The lag, in milliseconds: the speakers and the screen have a latency of the platform's; calibration adds
// what the players' television has in excess of the usual one. From these follow the two offsets that are
// saved: the sync offset moves what the players do against the song, the other one moves the picture.

#include "core/Msg.h"
#include "game/GameHost.h"
#include "meta/profile/GlobalOptions.h"
#include "meta/profile/Profile.h"
#include "synth/MicClientMapper.h"
#include "system/Joypad.h"

class ProfileMgr : public MsgSource, private ProfileHost {
    OBJECT_MIXIN(ProfileMgr, "ProfileMgr", MsgSource);

public:
    ProfileMgr();
    void Init(); // once the users and the catalogue are there
    void Terminate();

    // ---- The profile, which all users of this console share. Null before Init.

    Profile* GetProfile() const { return mProfile.get(); }
    Profile* GetSaveData(const LocalRovuUser* user, bool asGuestToo) const; // null for who cannot save
    Profile* GetNewlySignedIn() const;                                      // null once it was loaded
    bool GetShouldAutosave() const;
    void UnlockSong(Symbol song);
    bool CanAnyProfileOwnANewRovu() const;
    int GetMaxBands() const { return mMaxBands; }
    bool NeedsUpload() const;
    void PurgeOldData();
    void HandleProfileLoadComplete(); // sends what waited for the online service

    // For testing: every song can be played, and nothing is saved.
    bool AreAllSongsUnlocked() const override { return mAllUnlocked; }

    // ---- The lag

    float GetSyncOffset(int pad) const override;
    float GetSongToTaskMgrMs(int context) const override;
    void SetSyncOffsetRaw(float ms);
    float GetSongToTaskMgrMsRaw() const { return mOptions.mSongToTaskMgrMs; }
    void SetSongToTaskMgrMsRaw(float ms);
    float GetExcessAudioLag() const;
    void SetExcessAudioLag(float ms);
    float GetExcessVideoLag() const;
    void SetExcessVideoLag(float ms);
    float GetExcessAudioLagNeutral(int pad, bool calibrating) const;
    float GetExcessVideoLagNeutral(int pad, bool calibrating) const;
    float GetPlatformAudioLatency() const { return mAudioLatency; }
    float GetPlatformVideoLatency() const { return mVideoLatency; }
    // Of a kind of controller, in one of six situations: 0 is play, 1 and 2 are the calibration of picture
    // and sound, the others slow practice.
    static constexpr int kNumLagContexts = 6;
    float GetJoypadExtraLag(JoypadType type, int context) const;
    void SetJoypadExtraLag(JoypadType type, int context, float ms);
    float GetPadExtraLag(int pad, int context) const;

    // ---- Volumes and other options

    const GlobalOptions& GetOptions() const { return mOptions; }
    void SetMusicVolume(int step);
    float GetMusicVolumeDb() const;
    float SliderIxToDb(int step) const;
    float SliderIxToSmallRangeDb(int step) const;
    int GetSliderStepCount() const override;
    int GetSliderSmallRangeStepCount() const;
    int GetDefaultLeaderboardType() const { return mOptions.mDefaultLeaderboardType; }
    void SetOverscan(bool on);
    bool GetPlayedBefore(int controller) const; // index 3: whether options were ever loaded
    void SetPlayedBefore(int controller);
    void SetUsername(const String& name);
    GameplayOptions* GetGameplayOptionsFromUser(const LocalRovuUser* user); // null without a slot
    void PushAllOptions();

    // ---- Microphones, by the singers' places

    void SetMicGain(int client, int step);
    int GetMicGain(int client) const;
    void UpdateMicGain(int client);
    void UpdateAllMicGains();
    void ForceMicGain(int client, float gain); // below 0: no longer
    void ForceMicOutputGain(int client, float db);
    void UpdateVocalVolume(LocalRovuUser* user);

    // ---- The save file

    void SetGlobalOptionsSaveState(ProfileSaveState state);
    bool GlobalOptionsNeedsSave() const;
    bool AreGlobalOptionsDirty() const;
    void MakeGlobalOptionsDirty() { mDirty = true; }
    int GetGlobalOptionsSize() const;
    void SaveGlobalOptions(BinStream& stream);
    GlobalOptionsRecord& FillRecord(GlobalOptionsRecord& record) const;
    void AssignGlobalOptions(const GlobalOptionsRecord& record);

private:
    struct MicSetting {
        int mStep = 4;
        float mForcedGain = -1;
    };

    // ProfileHost
    int GetHardcoreIconLevel(const RovuUser& user) const override;
    int GetCareerScore(const RovuUser& user) const override;
    bool IsSongUnlocked(Symbol song) const override;
    GameplayOptions* GetGameplayOptions(const RovuUser& user) override;
    void OnGameChanged() override { PushAllOptions(); }

    bool IsRealisticVenue() const;
    void PushToGame(float musicDb);
    void UpdateVocalVolumes();
    void PushToSynth(float musicDb, float fxDb);
    void PushToPicture();
    template <auto Option> static void Set(ProfileMgr& self, Args args);
    template <auto Option> static void SetAndPush(ProfileMgr& self, Args args);
    template <auto Volume> static void SetVolume(ProfileMgr& self, Args args);

    std::unique_ptr<Profile> mProfile;
    int mMaxBands = 0;
    bool mAllUnlocked = false;

    GlobalOptions mOptions;
    GameplayOptionSets mSets;
    bool mRealisticMode = false;
    bool mPerformanceMode = false;
    ProfileSaveState mSaveState = kSaveStateNone;
    bool mDirty = false;
    bool mLoaded = false;

    float mAudioLatency = 14;
    float mVideoLatency = 83;
    float mInGameExtraVideoLatency = 22;
    float mInGameSyncAdjustment = 17;
    std::array<std::array<float, kNumLagContexts>, kNumJoypadTypes> mJoypadExtraLags;
    std::array<MicSetting, MicClientMapper::kClients> mMics;
};

extern ProfileMgr& TheProfileMgr;
