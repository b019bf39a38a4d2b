#include "beatmatch/TrackWatcher.h"

#include "beatmatch/TrackWatcherImpl.h"

TrackWatcher::TrackWatcher(int track, bool drumStyle, const UserGuid& user, int playerSlot,
                           Symbol controllerType, SongData* songData, TrackWatcherParent* parent,
                           const DataArray* config, const DataArray* songAudio)
    : mTrack(track), mDrumStyle(drumStyle), mUser(user), mPlayerSlot(playerSlot),
      mControllerType(controllerType), mSongData(songData), mParent(parent), mConfig(config),
      mSongAudio(songAudio) {
    SetImpl();
}

TrackWatcher::~TrackWatcher() = default;

void TrackWatcher::SetImpl() {
    const std::unique_ptr<TrackWatcherImpl> old = std::move(mImpl);
    mImpl = NewTrackWatcherImpl({mTrack, mUser, mPlayerSlot, mSongData, mParent, mConfig, mSongAudio},
                                mDrumStyle, mControllerType);
    if (!mImpl) return;
    for (BeatMatchSink* sink : mSinks) mImpl->AddSink(sink);
    if (!old) return;
    TrackWatcherState state;
    old->SaveState(state);
    mImpl->LoadState(state);
}

void TrackWatcher::ReplaceImpl(Symbol controllerType) {
    mControllerType = controllerType;
    SetImpl();
}

void TrackWatcher::AddSink(BeatMatchSink* sink) {
    mSinks.push_back(sink);
    if (mImpl) mImpl->AddSink(sink);
}

void TrackWatcher::SetIsCurrentTrack(bool current) {
    if (mImpl) mImpl->SetIsCurrentTrack(current);
}
void TrackWatcher::Poll(float now) {
    if (mImpl) mImpl->Poll(now);
}
void TrackWatcher::Jump(float now) {
    if (mImpl) mImpl->Jump(now);
}
void TrackWatcher::Enable(bool enable) {
    if (mImpl) mImpl->Enable(enable);
}
void TrackWatcher::SetSyncOffset(float ms) {
    if (mImpl) mImpl->SetSyncOffset(ms);
}
bool TrackWatcher::Swing(int slot, bool strum, bool doubleHit) {
    return mImpl && mImpl->Swing(slot, strum, doubleHit);
}
void TrackWatcher::NonStrumSwing(int slot, bool down) {
    if (mImpl) mImpl->NonStrumSwing(slot, down);
}
void TrackWatcher::FretButtonDown(int slot) {
    if (mImpl) mImpl->FretButtonDown(slot);
}
void TrackWatcher::FretButtonUp(int slot) {
    if (mImpl) mImpl->FretButtonUp(slot);
}
void TrackWatcher::SetCheating(bool cheating) {
    if (mImpl) mImpl->SetCheating(cheating);
}
void TrackWatcher::SetAutoplayError(int ms) {
    if (mImpl) mImpl->SetAutoplayError(ms);
}
void TrackWatcher::SetAutoplayCoda(bool autoplay) {
    if (mImpl) mImpl->SetAutoplayCoda(autoplay);
}
