// How the song's audio answers play.
#include "beatmatch/ChartReport.h"
#include "beatmatch/MasterAudio.h"
#include "beatmatch/SongData.h"
#include "beatmatch/TimeConversion.h"

#include <algorithm>

namespace {

constexpr float kMashingMs = 500; // how long a part sounds after the last swing, and then takes to go
constexpr float kMashingUnmuteMs = 10;
constexpr float kFading = 1e30f; // for the time of the last swing: the part is on its way out
constexpr float kDrumsOutMs = 1000;
constexpr float kDrumsBackMs = 125;

} // namespace

// ---- Tracks and their channels

TrackData& MasterAudio::Track(int track) const {
    return track >= 0 && track < static_cast<int>(mTracks.size()) ? *mTracks[track] : *mNoTrack;
}

const std::vector<int>& MasterAudio::Channels(int track, int slot) {
    mChannelList.clear();
    Track(track).FillChannelList(mChannelList, slot);
    return mChannelList;
}

int MasterAudio::GemSlot(int track, int gem) const {
    return gem == -1 ? -1 : mSongData->GetGemList(track)->GetGem(gem).GetSlot();
}

void MasterAudio::SetTrackFader(int track, int slot, Symbol fader, float db, float fadeMs) {
    if (!mAddFaders) return;
    Channels(track, slot);
    if (slot != -1 && fader == mMuteFader)
        Track(track).FillChannelListWithInactiveSlots(mChannelList, GetTime(), db == 0);
    for (int channel : mChannelList) {
        Fader* local = mChannels[channel]->Faders().FindLocal(fader);
        if (!local) continue;
        if (fadeMs > 0)
            local->DoFade(db, fadeMs);
        else
            local->SetVal(db);
    }
}

void MasterAudio::SetFX(int track, FXCore core, bool on) {
    for (int channel : Channels(track, -1)) mChannels[channel]->SetFX(core, on);
}

void MasterAudio::SetRemoteTrack(int track) {
    if (!mAddFaders) return;
    Set(kRemote, mRemoteLevel);
    SetTrackFader(track, -1, mRemoteFader, mRemoteLevel, 0);
}

// A mix that the song has too few channels for is left out.
void MasterAudio::HandleSubmix(int track, const char* submix) {
    const int copy = Track(track).mCopyTrack;
    if (!Track(track).SetMapping(submix) || (copy != -1 && !Track(copy).SetMapping(submix)))
        ReportChart("the mix \"%s\" does not fit the song's channels", submix);
}

// ---- Muting

void MasterAudio::MuteTrack(int track, int slot, DontPlayReason reason, float fadeMs) {
    const TrackData& data = Track(track);
    if (data.mNonmutable || data.mAutoOn) return;
    const float level = data.mUser.IsNull() ? mUnplayedLevel : reason == kMiss ? mMuteVolume : mPassVolume;
    SetTrackFader(track, slot, mMuteFader, level, fadeMs);
}

void MasterAudio::DontPlay(int track, int slot, DontPlayReason reason) {
    if (Track(track).mStyle == AudioStyle::unmute) MuteTrack(track, slot, reason, kMuteMs);
}

void MasterAudio::UnmuteAllTracks() {
    for (size_t track = 0; track < mTracks.size(); ++track)
        SetTrackFader(static_cast<int>(track), -1, mMuteFader, 0, 0);
}

void MasterAudio::MuteAllTracks(DontPlayReason reason, float fadeMs) {
    for (size_t track = 0; track < mTracks.size(); ++track) {
        mTracks[track]->SetSucceeding(false, -1, GetTime());
        MuteTrack(static_cast<int>(track), -1, reason, fadeMs);
    }
}

void MasterAudio::SetNonmutable(int track) {
    Track(track).mNonmutable = true;
    SetTrackFader(track, -1, mMuteFader, 0, 0);
}

void MasterAudio::SetAutoOn(int track, int on) {
    Track(track).mAutoOn = on != 0;
    if (on == 0) return;
    for (const Symbol fader : {mMuteFader, mDrumFillFader}) SetTrackFader(track, -1, fader, 0, 0);
}

void MasterAudio::SetButtonMashingMode(int track, bool on) {
    Track(track).mButtonMashing = on;
    Track(track).mButtonMashingStart = GetTime();
}

// Drums that were recorded with the band go on beside the fill: the band would fall silent with them.
void MasterAudio::FadeOutDrums(int track) {
    TrackData& data = Track(track);
    data.mDrumsFaded = true;
    if (data.mIsAlone && !data.mAutoOn) SetTrackFader(track, -1, mDrumFillFader, kSilent, kDrumsOutMs);
}

void MasterAudio::RestoreDrums(int track) {
    Track(track).mDrumsFaded = false;
    SetTrackFader(track, -1, mDrumFillFader, 0, kDrumsBackMs);
}

// ---- Judgements

void MasterAudio::SeeGem(int track, float, int gem) {
    const TrackData& data = Track(track);
    if (data.mButtonMashing || data.mStyle == AudioStyle::slip) return;
    const int slot = GemSlot(track, gem);
    if (data.GetSucceeding(slot))
        SetTrackFader(track, slot, mMuteFader, 0, 0);
    else
        MuteTrack(track, slot, kPass, kMuteMs);
}

void MasterAudio::Hit(int track, float now, int gem, bool, bool) {
    TrackData& data = Track(track);
    const int slot = GemSlot(track, gem);
    data.SetSucceeding(true, slot, now);
    data.mLastHitGem = gem;
    SetTrackFader(track, slot, mMuteFader, 0, 0);
    if (data.mStyle != AudioStyle::slip || gem == -1) return;
    const GameGemList& gems = *mSongData->GetGemList(track);
    for (int channel : Channels(track, -1))
        mChannels[channel]->PlayChunk(gems.TimeAt(gem), gems.TimeAtNext(gem));
}

// A stray strum well before the first gem does not mute.
void MasterAudio::Miss(int track, int, float now, int gem) {
    constexpr int kWellBefore = 240;
    if (gem == 0 && MsToTick(now) <= mSongData->GetGemList(track)->GetGem(0).mTick - kWellBefore) return;
    const int slot = GemSlot(track, gem);
    Track(track).SetSucceeding(false, slot, now);
    DontPlay(track, slot, kMiss);
}

void MasterAudio::Pass(int track, float now, int gem, bool currentTrack) {
    TrackData& data = Track(track);
    if (!currentTrack || data.mAutoOn || data.mButtonMashing || data.mDrumsFaded) return;
    const int slot = GemSlot(track, gem);
    data.SetSucceeding(false, slot, now);
    DontPlay(track, slot, kPass);
}

void MasterAudio::Ignore(int track, float now, int gem, const UserGuid& user) {
    if (user == Track(track).mUser) Pass(track, now, gem, true);
}

void MasterAudio::ReleaseGem(int track, float now, int gem, float remaining) {
    TrackData& data = Track(track);
    if (gem != data.mLastHitGem || remaining <= 0 ||
        mSongData->GetGemList(track)->GetGem(gem).mIgnoreDuration)
        return;
    const int slot = GemSlot(track, gem);
    MuteTrack(track, slot, kPass, kMuteMs);
    data.SetSucceeding(false, slot, now);
    DontPlay(track, slot, kMiss);
}

void MasterAudio::FillSwing(int track, int, int, int, bool onGem, bool) {
    TrackData& data = Track(track);
    if (!data.SoundsWhileMashed()) return;
    if (onGem) {
        data.mButtonMashingStart = GetTime();
        SetTrackFader(track, -1, mMuteFader, 0, kMashingUnmuteMs);
    } else {
        SetTrackFader(track, -1, mMuteFader, kSilent, kMashingMs);
    }
}

void MasterAudio::ActivePlayersChanged(float, int players) {
    constexpr int kBothPlayers = 3;
    if (mHeadToHead) Set(kCommon, players == 0 || players == kBothPlayers ? mCommonLevel : 0);
}

// ---- Pitch

void MasterAudio::SetSpeed(int track, const UserGuid& user, float speed) {
    if (!mReady || !mWhammyEnabled || user != Track(track).mUser) return;
    for (int channel : Channels(track, -1)) mChannels[channel]->SetSlipTrackSpeed(speed);
}

void MasterAudio::ResetSlipTrack(int track, bool force) {
    if (!mStream || !mStream->IsPlaying()) return;
    for (int channel : Channels(track, -1)) mChannels[channel]->Reset(force);
}

// ---- Who plays which track

void MasterAudio::SetLevels(DataArray* levels) {
    for (int i = 1; levels && i < levels->Size(); ++i) mLevels.push_back(levels->Float(i));
}

void MasterAudio::Capturing(int track, bool on) {
    Track(track).mCaptured = on;
    UpdateFocusVolumes();
    if (on) return;
    Track(track).SetSucceeding(true, -1, TrackData::kLongAgo);
    Track(track).mDrumsFaded = false;
}

void MasterAudio::ChangeTrack(const UserGuid& user, int oldTrack, int newTrack) {
    if (Track(oldTrack).mUser == user) Track(oldTrack).mUser.Clear();
    mFocusTrack = newTrack;
    Track(newTrack).mUser = user;
    UpdateFocusVolumes();
}

// The more tracks play on without a player, the quieter each of them.
void MasterAudio::UpdateFocusVolumes() {
    size_t captured = 0;
    for (size_t track = 0; track < mTracks.size(); ++track)
        if (mTracks[track]->mCaptured && static_cast<int>(track) != mFocusTrack) ++captured;
    const float level = mLevels[std::min(captured, mLevels.size() - 1)];
    for (size_t track = 0; track < mTracks.size(); ++track) {
        const TrackData& data = *mTracks[track];
        const float alone = data.mCaptured ? level : kSilent;
        SetTrackFader(static_cast<int>(track), -1, mFocusFader, data.mUser.IsNull() ? alone : 0, 0);
    }
    Set(kBackgroundAtten, level);
}

// ---- Time

void MasterAudio::Jump(float ms) {
    if (!mStream) return;
    mStream->Stop();
    mReady = false;
    mStream->Resync(ms);
    Set(kCommon, 0); // until the conductor says who plays from here on
    UnmuteAllTracks();
    for (size_t track = 0; track < mTracks.size(); ++track) {
        mTracks[track]->SetSucceeding(true, -1, TrackData::kLongAgo);
        mTracks[track]->mDrumsFaded = false;
        ResetSlipTrack(static_cast<int>(track), true);
    }
}

void MasterAudio::Poll() {
    Wobble();
    if (!IsReady()) return;
    for (auto& channel : mChannels) channel->Poll();
    for (size_t track = 0; track < mTracks.size(); ++track) {
        TrackData& data = *mTracks[track];
        if (!data.SoundsWhileMashed() || data.mButtonMashingStart + kMashingMs >= GetTime()) continue;
        SetTrackFader(static_cast<int>(track), -1, mMuteFader, kSilent, kMashingMs);
        data.mButtonMashingStart = kFading;
    }
}

// Once a second, unless the song is slowed down.
void MasterAudio::Wobble() {
    constexpr int kPeriod = 60;
    constexpr float kFast = 1.001f, kSlow = 0.999001f, kLowest = 0.998003f, kHighest = 1.002001f;
    if (!mPracticeMode || !mStream || !mStream->IsPlaying() || mWobbleCount++ < kPeriod) return;
    const float speed = mStream->GetSpeed();
    if (speed >= kLowest && speed < kHighest) mStream->SetSpeed(mWobbleUp ? kFast : kSlow);
    mWobbleUp = !mWobbleUp;
    mWobbleCount = 0;
}
