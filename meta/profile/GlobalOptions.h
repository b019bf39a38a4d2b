#pragma once
// The options that belong to the console and not to a player, as values, and how the save file keeps them.

#include "core/Record.h"
#include "core/Str.h"
#include "game/GameplayOptions.h"

#include <array>

struct GlobalOptions {
    // Steps of the volume sliders
    int mMusicVolume = 11;
    int mFxVolume = 11;
    int mCrowdVolume = 11;
    int mVoiceChatVolume = 11;

    // The sound
    bool mMono = false;
    bool mBassBoost = false;
    bool mDolby = false;
    bool mKaraokeMode = false; // the singer's guide track is silent

    // The picture
    bool mOverscan = false;
    bool mSubtitles = false;

    // Milliseconds, from calibration: ProfileMgr says what they mean
    float mSyncOffset = 0;
    float mSongToTaskMgrMs = -14;
    int mSyncPreset = 0;

    bool mHyperspeed = false;
    int mDefaultLeaderboardType = 1; // a LeaderboardsMgr::Filter
    bool mBonusPhotosUnlocked = false;
    std::array<bool, 3> mPlayedBefore{}; // by controller type
};

// One set of gameplay options for each place and kind of instrument.
using GameplayOptionSets = std::array<GameplayOptions, 6>;

// What a save file says. What an old one lacks stays as it is now.
struct GlobalOptionsRecord {
    GlobalOptions mOptions;
    GameplayOptionSets mSets;
    String mUsername;
    bool mNetworkingDisabled = false;

    void Load(BinStream& stream);
    void Save(BinStream& stream);
    static int SaveSize(const String& username) { return 106 + username.length(); }

private:
    void SyncFields(Record& record);
};
