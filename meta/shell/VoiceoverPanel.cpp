#include "meta/shell/VoiceoverPanel.h"

#include "core/Config.h"
#include "core/FileUtil.h"
#include "game/SongMgr.h"
#include "meta/shell/ContextChecker.h"

#include <string>

const Messages<VoiceoverPanel> VoiceoverPanel::kMessages = {
    {"set_voiceover_symbol", &VoiceoverPanel::SetVoiceoverSymbol},
    {"set_preload", &VoiceoverPanel::SetPreload},
    {"play_voiceover", &VoiceoverPanel::PlayVoiceover},
    {"set_volume_offset_symbol", &VoiceoverPanel::SetVolumeOffsetSymbol},
};
const Properties<VoiceoverPanel> VoiceoverPanel::kProperties = {};

VoiceoverPanel::VoiceoverPanel() {
    TheContentMgr->RegisterCallback(this);
    SetPreload(true);
    mClip.UnloadWhenFinishedPlaying(true);
    mClip.AddFader(&mFader);
}

VoiceoverPanel::~VoiceoverPanel() {
    if (TheContentMgr) TheContentMgr->UnregisterCallback(this);
}

static float VoiceoverSetting(Symbol key) {
    const DataArray* const setting = SystemConfig(key);
    return setting ? setting->Float(1) : 0;
}

void VoiceoverPanel::SetPreload(bool preload) { mClip.SetProperty("preload", DataNode(preload)); }

void VoiceoverPanel::SetVolumeOffsetSymbol(Symbol key) {
    if (!key.Null()) mFader.SetVal(VoiceoverSetting(key));
}

// ---- Choosing the line

void VoiceoverPanel::SetVoiceoverSymbol(Symbol line) {
    if (const DataArray* const own = SystemConfig("voiceovers", line))
        return SetVoiceoverFile(own->Str(1), {});
    if (const auto entry = GetSongSpecificEntry(line)) {
        const String file = TheSongMgr->GetSoundCategoryEntry(entry->mSong, entry->mCategory, entry->mIndex);
        SetVoiceoverFile(file.c_str(), entry->mSong);
    }
}

// Lines are named like songs' sound but kept in a smaller form beside it.
static std::string ClipFile(const std::string& file) {
    const size_t dot = file.rfind('.');
    return dot != std::string::npos && file.substr(dot) == ".mogg" ? file.substr(0, dot) + ".bik" : file;
}

void VoiceoverPanel::SetVoiceoverFile(const char* file, Symbol song) {
    mPending = true;
    mContentFailed = false;
    mAwaitedContent = Symbol();
    const std::string clip = ClipFile(file);
    const char* const pack = song.Null() ? nullptr : TheSongMgr->ContentName(song);
    if (pack && !TheContentMgr->MountContent(pack)) {
        mAwaitedContent = pack;
        mPendingFile = clip.c_str();
        if (!TheContentMgr->HasContent(pack)) ContentFailed(pack);
        return;
    }
    mClip.SetFile(clip.c_str());
}

void VoiceoverPanel::ContentMounted(const char* pack, const char*) {
    if (mAwaitedContent.Null() || mAwaitedContent != pack || TheContentMgr->RefreshInProgress()) return;
    mAwaitedContent = Symbol();
    mClip.SetFile(mPendingFile.c_str());
}

void VoiceoverPanel::ContentFailed(const char* pack) {
    if (mAwaitedContent.Null() || mAwaitedContent != pack) return;
    mAwaitedContent = Symbol();
    mContentFailed = true;
}

// ---- Speaking

void VoiceoverPanel::PlayVoiceover() {
    mPending = !mClip.IsReadyToPlay() || IsPlaying();
    if (!mPending) mClip.Play();
}

void VoiceoverPanel::UpdateVoiceoverState() {
    if (mAwaitedContent.Null() && mClip.IsReadyToPlay() && !IsPlaying()) mPending = false;
}

void VoiceoverPanel::FadeOutVoiceover() {
    if (std::exchange(mPending, false))
        mClip.SetFile("");
    else
        mClip.FadeOut(VoiceoverSetting("voiceover_fade_duration"));
}

// ---- As a panel

bool VoiceoverPanel::IsLoaded() {
    UpdateVoiceoverState();
    return UIPanel::IsLoaded();
}

void VoiceoverPanel::Poll() {
    UIPanel::Poll();
    UpdateVoiceoverState();
}

void VoiceoverPanel::Exit() {
    UIPanel::Exit();
    if (ShouldFade() && ShouldHandleFadeOutOnExit()) FadeOutVoiceover();
}

void VoiceoverPanel::Unload() {
    UIPanel::Unload();
    if (!ShouldFade()) return;
    if (ShouldHandleFadeOutOnExit())
        mClip.SetFile("");
    else
        FadeOutVoiceover();
}

// ---- Between two tries

const Messages<RetryAudioPanel> RetryAudioPanel::kMessages = {};
const Properties<RetryAudioPanel> RetryAudioPanel::kProperties = {{"line", &RetryAudioPanel::mLine}};

void RetryAudioPanel::Load() {
    UIPanel::Load();
    mFinishedSent = false;
    mLine = RandomContextSensitiveItem(SystemConfig("vo_retry_context"));
    if (mLine.Null()) return;
    SetVoiceoverSymbol(mLine);
    SetPreload(false);
    PlayVoiceover();
}

bool RetryAudioPanel::IsLoaded() {
    UpdateVoiceoverState();
    if (IsSettled() && !std::exchange(mFinishedSent, true)) Offer(Message("handle_audio_finished"));
    return UIPanel::IsLoaded() && mFinishedSent;
}
