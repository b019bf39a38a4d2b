#include "synth/StreamClip.h"

#include "core/FileUtil.h"
#include "core/Loader.h"
#include "core/MemMgr.h"
#include "core/Record.h"
#include "synth/Stream.h"
#include "synth/Synth.h"
#include "system/MemFile.h"

const Messages<StreamClip> StreamClip::kMessages = {
    {"play", &StreamClip::Play},
    {"stop", &StreamClip::Stop},
    {"pause", &StreamClip::Pause},
    {"is_playing", &StreamClip::IsPlaying},
    {"is_ready_to_play", &StreamClip::IsReadyToPlay},
    {"set_file", &StreamClip::SetFile},
    {"set_volume", &StreamClip::SetVolume},
    {"set_pan", &StreamClip::SetPan},
    {"fade_out", &StreamClip::FadeOut},
    {"add_fader", &StreamClip::AddFader},
    {"remove_fader", &StreamClip::RemoveFader},
};

const Properties<StreamClip> StreamClip::kProperties = {
    {"file", [](StreamClip& clip) { return clip.mFile.c_str(); },
     [](StreamClip& clip, const DataNode& value) { clip.SetFile(value.Str()); }},
    {"preload", &StreamClip::mPreload, &StreamClip::LoadIfPreloaded},
    {"loop", &StreamClip::mLoop},
    {"volume", &StreamClip::mVolume},
};

const Messages<MoggClip> MoggClip::kMessages = {};
const Properties<MoggClip> MoggClip::kProperties = {};
const Messages<BinkClip> BinkClip::kMessages = {};
const Properties<BinkClip> BinkClip::kProperties = {};
const Messages<WavClip> WavClip::kMessages = {};
const Properties<WavClip> WavClip::kProperties = {};

StreamClip::StreamClip() : mFaders(this) {}
StreamClip::~StreamClip() = default;

// ---- The file

void StreamClip::SetFile(const char* file) {
    Stop();
    Unload();
    mFile = FilePath(file);
    LoadIfPreloaded();
}

void StreamClip::Unload() {
    mLoader.reset();
    mData.reset();
}

void StreamClip::LoadIfPreloaded() {
    if (mPreload && !mFile.empty() && !mData && !mLoader)
        mLoader = std::make_unique<FileLoader>(mFile, mFile.c_str(), kLoadBack);
}

// A missing file leaves nothing, and the clip will play nothing.
void StreamClip::TakeLoaded() {
    if (!mLoader || !mLoader->IsLoaded()) return;
    int size = 0;
    char* bytes = mLoader->GetBuffer(&size);
    mData = std::make_shared<const std::vector<char>>(bytes, bytes + size);
    MemFree(bytes);
    mLoader.reset();
}

bool StreamClip::IsReadyToPlay() const { return !mPreload || mData || (mLoader && mLoader->IsLoaded()); }

// ---- Playing

void StreamClip::Play() {
    Stop();
    if (mFile.empty()) return;
    if (mPreload && !mData) {
        LoadIfPreloaded();
        TheLoadMgr.PollUntilLoaded(mLoader.get());
        TakeLoaded();
    }
    std::unique_ptr<File> file(mData ? new MemFile(mData) : NewFile(mFile.c_str(), File::kRead));
    mStream = TheSynth->OpenStream(std::move(file), FileGetExt(mFile.c_str()), 0, 0);
    if (mLoop) mStream->SetJump(Stream::kStreamEnd, 0, nullptr);
    mFadeOut.SetVal(0);
    mPaused = false;
}

void StreamClip::Stop() { mStream.reset(); }

void StreamClip::Pause(bool pause) {
    mPaused = pause;
    if (mStream && pause) mStream->Stop();
}

bool StreamClip::IsStreaming() const { return mStream && mStream->IsPlaying(); }

void StreamClip::FadeOut(float ms) { mFadeOut.DoFade(kDbSilence, ms); }

void StreamClip::SetPan(int channel, float pan) { mPans[channel] = pan; }

void StreamClip::SynthPoll() {
    TakeLoaded();
    if (!mStream) return;
    if (mStream->Fail() || mStream->IsFinished()) {
        Stop();
        if (mUnloadWhenFinished) Unload();
        return;
    }
    mStream->SetVolume(mVolume + mFaders.GetVal() + mFadeOut.GetVal());
    for (const auto& [channel, pan] : mPans) mStream->SetPan(channel, pan);
    if (!mPaused && !mStream->IsPlaying() && mStream->IsReady()) mStream->Play();
}

void StreamClip::SyncRecord(Record& record) {
    record.Revision(1);
    Yrn::Object::SyncRecord(record);
    record(mFile, mPreload, mLoop, mVolume, mPans, mFaders.Shared());
    if (record.Loading()) LoadIfPreloaded();
}

void StreamClip::Copy(const Yrn::Object* from, CopyType type) {
    Yrn::Object::Copy(from, type);
    const StreamClip* clip = dynamic_cast<const StreamClip*>(from);
    if (!clip) return;
    mPreload = clip->mPreload;
    mLoop = clip->mLoop;
    mVolume = clip->mVolume;
    mPans = clip->mPans;
    mFaders.AddAll(clip->mFaders);
    SetFile(clip->mFile.c_str());
}
