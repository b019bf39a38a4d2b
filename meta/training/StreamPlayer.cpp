#include "meta/training/StreamPlayer.h"

#include "synth/Stream.h"
#include "synth/Synth.h"

const Messages<StreamPlayer> StreamPlayer::kMessages = {{"set_volume", &StreamPlayer::SetMasterVolume}};
const Properties<StreamPlayer> StreamPlayer::kProperties = {};

StreamPlayer::StreamPlayer() = default;
StreamPlayer::~StreamPlayer() = default;

void StreamPlayer::PlayFile(const char* path, float volume, bool loop) {
    StopPlaying(); // first: its voices may be the ones that the next stream needs
    mStream.reset(TheSynth->NewStream(path, 0, 0, false, false));
    mStarted = false;
    mLoop = loop;
    mFileVolume = volume;
}

void StreamPlayer::StopPlaying() { mStream.reset(); }
bool StreamPlayer::IsPlaying() const { return mStream && mStream->IsPlaying(); }

void StreamPlayer::Poll() {
    if (!mStream) return;
    if (mStream->IsFinished() || mStream->Fail()) return StopPlaying(); // whoever waits for the line goes on
    if (mPaused || mStream->IsPlaying() || !mStream->IsReady()) return;
    if (!mStarted) {
        mStream->SetVolume(mFileVolume * mMasterVolume);
        if (mLoop) mStream->SetJump(Stream::kStreamEnd, 0, nullptr);
        mStarted = true;
    }
    mStream->Play();
}

void StreamPlayer::SetPaused(bool paused) {
    mPaused = paused;
    if (paused && IsPlaying()) mStream->Stop();
}

void StreamPlayer::SetMasterVolume(float volume) {
    mMasterVolume = volume;
    if (mStream) mStream->SetVolume(mFileVolume * volume);
}
