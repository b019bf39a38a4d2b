#include "synth/MetaMusic.h"

#include "core/Config.h"
#include "core/DataArray.h"
#include "synth/Stream.h"
#include "synth/Synth.h"

#include <utility>

const Messages<MetaMusic> MetaMusic::kMessages = {
    {"start", &MetaMusic::Start},        {"stop", &MetaMusic::Stop},
    {"mute", &MetaMusic::Mute},          {"unmute", &MetaMusic::UnMute},
    {"loaded", &MetaMusic::Loaded},      {"is_playing", &MetaMusic::IsPlaying},
    {"add_fader", &MetaMusic::AddFader},
};

const Properties<MetaMusic> MetaMusic::kProperties = {};

MetaMusic::MetaMusic() : mFaders(this) {}
MetaMusic::~MetaMusic() = default;

void MetaMusic::Load(const char* path, bool loop) {
    if (const DataArray* config = SystemConfig("synth", "metamusic")) {
        config->FindData("volume", mVolume);
        config->FindData("fade_ms", mFadeMs);
        config->FindData("mute_ms", mMuteMs);
    }
    mStream.reset(TheSynth->NewStream(path, 0, 0, false, false));
    if (mStream && loop) mStream->SetJump(Stream::kStreamEnd, 0, nullptr);
    Start();
}

bool MetaMusic::Loaded() const { return !mStream || mStream->IsReady(); }
bool MetaMusic::IsPlaying() const { return mStream && mStream->IsPlaying(); }

void MetaMusic::Start() {
    if (std::exchange(mWanted, true)) return;
    if (IsPlaying())
        mFade.DoFade(0, mFadeMs); // it was about to end
    else
        mFade.SetVal(kDbSilence);
}

void MetaMusic::Stop() {
    if (mWanted) mFade.DoFade(kDbSilence, mFadeMs);
    mWanted = false;
}

void MetaMusic::Mute() { mMute.DoFade(kDbSilence, mMuteMs); }
void MetaMusic::UnMute() { mMute.DoFade(0, mMuteMs); }

void MetaMusic::Poll() {
    if (!mStream) return;
    mStream->SetVolume(mVolume + mFaders.GetVal() + mFade.GetVal() + mMute.GetVal());
    if (mWanted && !mStream->IsPlaying() && mStream->IsReady() && !mStream->IsFinished()) {
        mStream->Play();
        mFade.DoFade(0, mFadeMs);
    }
    if (!mWanted && mStream->IsPlaying() && !mFade.IsFading()) mStream->Stop();
}
