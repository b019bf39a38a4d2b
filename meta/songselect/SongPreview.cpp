#include "meta/songselect/SongPreview.h"

#include "beatmatch/SlotChannelMapping.h"
#include "core/Config.h"
#include "core/DataArray.h"
#include "core/DataFunc.h"
#include "core/File.h"
#include "core/MakeString.h"
#include "core/Task.h"
#include "game/SongMgr.h"
#include "synth/Synth.h"

#include <algorithm>

SongPreview TheSongPreview;

static constexpr float kRestSeconds = 1.5f; // that a highlight must last
static constexpr float kClipMs = 15000;
static constexpr float kFaintDb = -48; // where fades begin and end

// ---- Start-up, and the script's functions

static DataNode OnPreview(DataArray* command) {
    if (command->Size() > 3)
        TheSongPreview.Start(command->Sym(1), command->Float(2), command->Float(3));
    else
        TheSongPreview.Start(command->Sym(1));
    return 0;
}
static DataNode OnPreviewMusic(DataArray* command) {
    TheSongPreview.FadeMusic(command->Float(1));
    return 0;
}
static DataNode OnPreviewCrowd(DataArray* command) {
    TheSongPreview.FadeCrowd(command->Float(1));
    return 0;
}

void SongPreview::Init() {
    const DataArray* const config = SystemConfig("sound", "song_select");
    float fadeSeconds = 0;
    config->FindData("loop_forever", mLoopForever);
    config->FindData("fade_time", fadeSeconds);
    config->FindData("attenuation", mAttenuation);
    mFadeMs = fadeSeconds * 1000;
    DataRegisterFuncs({{"song_preview", OnPreview},
                       {"song_preview_music", OnPreviewMusic},
                       {"song_preview_crowd", OnPreviewCrowd}});
    mLevels = std::make_unique<Levels>();
    mLevels->mMute.SetVal(kDbSilence);
    TheContentMgr->RegisterCallback(this);
}

void SongPreview::Terminate() {
    if (!mLevels) return;
    if (TheContentMgr) TheContentMgr->UnregisterCallback(this);
    mStream.reset();
    mLevels.reset();
    mState = kIdle;
    mSong = mPack = Symbol();
}

// ---- What is asked for

void SongPreview::Start(Symbol song) {
    const bool plays = mState != kIdle && mState != kFadingOut && song == mSong && !mWindow;
    if (!mLevels || plays || (!song.Null() && !TheSongMgr->HasSong(song))) return;
    mSong = TheSongMgr->CheckVersion(song) ? song : Symbol();
    mWanted = !mSong.Null();
    mWindow.reset();
    if (!mWanted) mGateTime = 0;
    LeaveOld();
}

void SongPreview::Start(Symbol song, float startMs, float endMs) {
    if (!TheSongMgr->HasSong(song)) return;
    mSong = Symbol();
    Start(song);
    mWindow = Window{startMs, endMs};
}

void SongPreview::RestartGate() { mGateTime = TheTaskMgr.UISeconds(); }

static constexpr float kLevelFadeMs = 250;
void SongPreview::FadeMusic(float db) {
    if (mLevels) mLevels->mMusic.DoFade(db, kLevelFadeMs);
}
void SongPreview::FadeCrowd(float db) {
    if (mLevels) mLevels->mCrowd.DoFade(db, kLevelFadeMs);
}

// What is heard fades out; what is not heard yet never will be.
void SongPreview::LeaveOld() {
    if (mState == kPlaying) return FadeOut();
    if (mState == kFadingOut) return;
    mStream.reset();
    mPack = Symbol();
    mState = kIdle;
}

// ---- Frame by frame

void SongPreview::Poll() {
    if (!mLevels) return;
    switch (mState) {
    case kIdle:
        if (mWanted) Mount();
        break;
    case kMounting: {
        constexpr int kPatience = 20;
        if (mPack.Null() || ++mMountPolls > kPatience) Prepare();
        break;
    }
    case kPreparing:
        if (!mStream->IsReady()) break;
        mLevels->mFade.SetVal(kFaintDb);
        mLevels->mFade.DoFade(0, mFadeMs);
        mStream->Play();
        mState = kPlaying;
        break;
    case kPlaying:
        if (mStream->GetTime() >= mEndMs || mStream->IsFinished()) FadeOut();
        break;
    case kFadingOut:
        if (mLevels->mFade.IsFading()) break;
        mStream.reset();
        mState = kIdle;
        break;
    }
}

// The interface's clock may begin anew: a gate in the future has long been passed.
void SongPreview::Mount() {
    const float now = TheTaskMgr.UISeconds();
    if (mGateTime <= now && now < mGateTime + kRestSeconds) return;
    mMountPolls = 0;
    const char* const pack = TheSongMgr->ContentName(mSong);
    mPack = pack && !TheContentMgr->MountContent(pack) ? pack : "";
    mState = kMounting;
}

void SongPreview::ContentMounted(const char* pack, const char*) {
    if (!mPack.Null() && mPack == pack) mPack = Symbol();
}

void SongPreview::ContentFailed(const char* pack) {
    if (mPack.Null() || mPack != pack) return;
    mPack = mSong = Symbol();
    mWanted = false;
    mState = kIdle;
}

void SongPreview::FadeOut() {
    mLevels->mFade.DoFade(kFaintDb, mFadeMs);
    mState = kFadingOut;
}

// ---- The sound

// Packs may hold plain recordings.
static std::unique_ptr<Stream> Open(const char* name, float startMs) {
    const bool exists = FileExists(MakeString("%s.mogg", name)) || FileExists(MakeString("%s.wav", name));
    std::unique_ptr<Stream> stream(exists ? TheSynth->NewStream(name, startMs, 0, true, false) : nullptr);
    return stream && !stream->Fail() ? std::move(stream) : nullptr;
}

void SongPreview::Prepare() {
    mWanted = mLoopForever;
    mLevels->mMusic.SetVal(0);
    mLevels->mCrowd.SetVal(0);
    if (const DataArray* audio = TheSongMgr->SongAudioData(mSong)) OpenSong(audio);
    if (mStream) mStream->Faders().Add(&mLevels->mFade);
    Fader* const volume = TheSynth->TryFind<Fader>("background_music_level.fade");
    if (mStream && volume) mStream->Faders().Add(volume);
    mState = mStream ? kPreparing : kIdle;
    if (!mStream) mWanted = false;
}

// A clip begins with what is worth hearing. Without one, the song itself is played from there.
void SongPreview::OpenSong(const DataArray* audio) {
    Window window{0, kClipMs};
    TheSongMgr->SongPreviewTimes(mSong, window.mStartMs, window.mEndMs);
    if (mWindow) window = *mWindow;
    for (const char* key : {"name_alt", "name"}) {
        const char* name = nullptr;
        if (!audio->FindData(key, name)) continue;
        mEndMs = kClipMs;
        mStream = Open(MakeString("%s_prev", name), 0);
        if (mStream) return;
        mEndMs = window.mEndMs;
        mStream = Open(name, window.mStartMs);
        if (mStream) return SetUpChannels(audio);
    }
}

// Each channel has the volume and place that it has in the song.
void SongPreview::SetUpChannels(const DataArray* audio) {
    const auto list = [audio](const char* key) -> const DataArray* {
        const DataArray* const entry = audio->FindArray(key);
        return entry && entry->Type(1) == kDataArray ? entry->Array(1) : nullptr;
    };
    const auto channels = [](const DataArray* entry) {
        std::vector<int> numbers;
        for (int i = 1; entry && i < entry->Size(); ++i) CollectIntegers(entry->Node(i), numbers);
        return numbers;
    };
    const DataArray* const pans = list("pans");
    const DataArray* const vols = list("vols");
    const DataArray* const tracks = list("tracks");
    const std::vector<int> crowd = channels(tracks ? tracks->FindArray("crowd") : nullptr);
    const std::vector<int> muted = channels(audio->FindArray("crowd_channels"));
    for (int i = 0; pans && vols && i < std::min(pans->Size(), vols->Size()); ++i) {
        mStream->SetVolume(i, vols->Float(i));
        mStream->SetPan(i, pans->Float(i));
        Fader* const level = std::count(crowd.begin(), crowd.end(), i)   ? &mLevels->mCrowd
                             : std::count(muted.begin(), muted.end(), i) ? &mLevels->mMute
                                                                         : &mLevels->mMusic;
        mStream->ChannelFaders(i).Add(level);
    }
    mStream->SetVolume(-mAttenuation);
}
