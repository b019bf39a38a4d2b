#include "meta/profile/GlobalOptions.h"

#include "game/GameHost.h"
#include "game/TrackType.h"

#include <cmath>

constexpr int kGlobalOptionsRevision = 13; // the record's own

void GlobalOptionsRecord::Save(BinStream& stream) const {
    const GlobalOptions& o = mOptions;
    stream << kGlobalOptionsRevision << o.mMono << o.mSyncOffset << o.mSongToTaskMgrMs << o.mMusicVolume
           << o.mFxVolume << o.mBassBoost << o.mCrowdVolume << o.mDolby << o.mSyncPreset;
    stream << o.mPlayedBefore[kControllerGuitar] << o.mPlayedBefore[kControllerDrum]
           << o.mPlayedBefore[kControllerMic];
    stream << o.mOverscan << o.mSubtitles << o.mDefaultLeaderboardType << o.mHyperspeed << o.mVoiceChatVolume
           << o.mBonusPhotosUnlocked << o.mKaraokeMode;
    for (const GameplayOptions& set : mSets) stream << set;
    stream << mUsername << mNetworkingDisabled;
}

// A volume indexes the tables of decibels, and the kind of leaderboard its titles.
static void KeepInRange(GlobalOptions& options) {
    const GlobalOptions usual;
    const int steps = TheProfiles->GetSliderStepCount();
    for (int GlobalOptions::*volume : {&GlobalOptions::mMusicVolume, &GlobalOptions::mFxVolume,
                                       &GlobalOptions::mCrowdVolume, &GlobalOptions::mVoiceChatVolume})
        if (options.*volume < 0 || options.*volume >= steps) options.*volume = usual.*volume;
    constexpr int kLeaderboardTypes = 3;
    if (options.mDefaultLeaderboardType < 0 || options.mDefaultLeaderboardType >= kLeaderboardTypes)
        options.mDefaultLeaderboardType = usual.mDefaultLeaderboardType;
    if (!std::isfinite(options.mSyncOffset)) options.mSyncOffset = usual.mSyncOffset;
    if (!std::isfinite(options.mSongToTaskMgrMs)) options.mSongToTaskMgrMs = usual.mSongToTaskMgrMs;
}

void GlobalOptionsRecord::Load(BinStream& stream) {
    GlobalOptions& o = mOptions;
    int revision;
    stream >> revision;
    if (revision < 0 || revision > kGlobalOptionsRevision) return stream.SetFail();

    stream >> o.mMono >> o.mSyncOffset >> o.mSongToTaskMgrMs >> o.mMusicVolume;
    if (revision < 9) stream.Skip(4);
    stream >> o.mFxVolume;
    if (revision < 9) stream.Skip(4);
    stream >> o.mBassBoost >> o.mCrowdVolume >> o.mDolby >> o.mSyncPreset;
    stream >> o.mPlayedBefore[kControllerGuitar] >> o.mPlayedBefore[kControllerDrum] >>
        o.mPlayedBefore[kControllerMic];
    stream >> o.mOverscan;
    if (revision > 9) stream >> o.mSubtitles;
    if (revision > 3) stream >> o.mDefaultLeaderboardType;
    if (revision > 5) stream >> o.mHyperspeed;
    if (revision > 6) stream >> o.mVoiceChatVolume;
    if (revision >= 8) stream >> o.mBonusPhotosUnlocked;
    if (revision > 8) stream >> o.mKaraokeMode;
    if (revision == 9 || revision == 10) stream.Skip(1); // a mode that is no longer kept
    if (revision >= 2 && revision <= 4) {
        stream.Skip(4);
        stream.Skip(stream.ReadCount());
    }
    if (revision > 0)
        for (GameplayOptions& set : mSets) set.Load(stream, FixedSizeSaveable::kVersion);
    if (revision > 11) stream >> mUsername;
    if (revision > 12) stream >> mNetworkingDisabled;
    KeepInRange(o);
}
