#include "meta/profile/GlobalOptions.h"

#include "game/GameHost.h"
#include "game/TrackType.h"

#include <cmath>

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

// The order of the file
void GlobalOptionsRecord::SyncFields(Record& record) {
    constexpr int kRevision = 13; // the record's own
    int revision = kRevision;
    record(revision);
    if (revision < 0 || revision > kRevision) return record.Stream().SetFail();

    GlobalOptions& o = mOptions;
    record(o.mMono, o.mSyncOffset, o.mSongToTaskMgrMs, o.mMusicVolume);
    if (revision < 9) record.Skip<int>();
    record(o.mFxVolume);
    if (revision < 9) record.Skip<int>();
    record(o.mBassBoost, o.mCrowdVolume, o.mDolby, o.mSyncPreset);
    for (const int controller : {kControllerGuitar, kControllerDrum, kControllerMic})
        record(o.mPlayedBefore[controller]);
    record(o.mOverscan);
    if (revision > 9) record(o.mSubtitles);
    if (revision > 3) record(o.mDefaultLeaderboardType);
    if (revision > 5) record(o.mHyperspeed);
    if (revision > 6) record(o.mVoiceChatVolume);
    if (revision > 7) record(o.mBonusPhotosUnlocked);
    if (revision > 8) record(o.mKaraokeMode);
    if (revision == 9 || revision == 10) record.Skip<bool>(); // a mode that is no longer kept
    if (revision >= 2 && revision <= 4) {
        record.Skip<int>();
        record.Skip<String>();
    }
    if (revision > 0)
        for (GameplayOptions& set : mSets) record(set);
    if (revision > 11) record(mUsername);
    if (revision > 12) record(mNetworkingDisabled);
}

void GlobalOptionsRecord::Save(BinStream& stream) {
    Record record(stream, Record::kSave);
    SyncFields(record);
}

void GlobalOptionsRecord::Load(BinStream& stream) {
    Record record(stream, Record::kLoad);
    SyncFields(record);
    KeepInRange(mOptions);
}
