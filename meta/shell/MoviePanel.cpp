#include "meta/shell/MoviePanel.h"

#include "core/Config.h"
#include "core/File.h"
#include "core/FileUtil.h"
#include "core/MakeString.h"
#include "core/Rand.h"
#include "core/Task.h"
#include "meta/profile/ProfileMgr.h"
#include "meta/shell/V6Label.h"
#include "system/PlatformMgr.h"
#include "ui/UI.h"

#include <algorithm>

const Messages<MoviePanel> MoviePanel::kMessages = {
    {"set_paused", &MoviePanel::SetPaused},
    {"set_menu_shown", &MoviePanel::SetMenuShown},
    {"is_menu_shown", &MoviePanel::MenuShown},
    {"show_hint", [](MoviePanel& panel) { panel.ShowHint(true); }},
};
const Properties<MoviePanel> MoviePanel::kProperties = {
    {"show_menu", &MoviePanel::MenuShown, &MoviePanel::SetMenuShown}};

MoviePanel::~MoviePanel() = default;

void MoviePanel::SetTypeDef(DataArray* def) {
    UIPanel::SetTypeDef(def);
    if (!def) return;
    def->FindData("preload", mPreload);
    def->FindData("audio", mAudio);
    def->FindData("loop", mLoop);
    def->FindData("song_background", mSongBackground);
}

// ---- Choosing a film

void MoviePanel::ListCandidates() {
    mCandidates.clear();
    mFillWidth = false;
    const DataNode* const videos = TryProperty("videos");
    if (!videos) return;
    if (mSongBackground) {
        if (DataArray* const entry = videos->Array())
            mCandidates.emplace_back(DataArrayPtr(entry->Clone(false, true)));
        return;
    }
    const DataArray* const set = SystemConfig("videos", videos->ForceSym());
    const DataArray* const files = set ? set->FindArray("files") : nullptr;
    for (int i = 1; files && i < files->Size(); ++i)
        if (DataArray* const entry = files->Array(i)) (mCandidates.emplace_back() = entry);
    if (set) set->FindData("fill_width", mFillWidth);
}

static bool IsSame(const DataArrayPtr& a, const DataArrayPtr& b) { return a.Get() == b.Get(); }

void MoviePanel::ChooseMovie() {
    const size_t count = mCandidates.size();
    mPlays = false;
    if (count == 0) return;
    if (mRecent.size() >= count) mRecent.erase(mRecent.begin(), mRecent.end() - count / 2);
    do {
        mCurrent = mCandidates[RandomInt(0, static_cast<int>(count))];
    } while (
        std::ranges::any_of(mRecent, [this](const DataArrayPtr& each) { return IsSame(each, mCurrent); }));
    mRecent.push_back(mCurrent);
    PlayMovie();
}

void MoviePanel::PlayMovie() {
    mSubtitleIndex = 0;
    mSubtitleShown = false;
    mMovie.SetPaused(false);
    mPlays = mMovie.Begin(mCurrent, !mAudio, mLoop, mPreload, mFillWidth);
}

// ---- As a panel. A film that can't be opened has loaded, and has ended.

void MoviePanel::Load() {
    UIPanel::Load();
    ListCandidates();
    if (!mSongBackground && mCandidates.size() == 1) LoadSubtitles();
    ChooseMovie();
}

bool MoviePanel::IsLoaded() {
    return (!mPlays || mMovie.Ready()) && (!mSubtitleLoader || mSubtitleLoader->IsLoaded()) &&
           UIPanel::IsLoaded();
}

void MoviePanel::FinishLoad() {
    UIPanel::FinishLoad();
    mSubtitles = DataArrayPtr();
    if (mSubtitleLoader && mSubtitleLoader->Data()) mSubtitles = mSubtitleLoader->Data();
    mSubtitleLoader.reset();
    mSubtitleLabel = LoadedDir() ? LoadedDir()->TryFind<V6Label>("subtitles.lbl") : nullptr;
    mPauseHint = LoadedDir() ? LoadedDir()->TryFind<RndAnimatable>("fade_pausehint.anim") : nullptr;
}

void MoviePanel::Enter() {
    UIPanel::Enter();
    ThePlatformMgr.GetDiscErrorMgr().RegisterCallback(this);
    ThePlatformMgr.SetMoviePlaying(true);
}

void MoviePanel::Exit() {
    UIPanel::Exit();
    if (!mSongBackground && !mPreload) mMovie.End();
    mMenuShown = false;
    ThePlatformMgr.GetDiscErrorMgr().UnregisterCallback(this);
    ThePlatformMgr.SetMoviePlaying(false);
}

void MoviePanel::Unload() {
    UIPanel::Unload();
    mMovie.End();
    mSubtitles = DataArrayPtr();
}

void MoviePanel::SetPaused(bool paused) {
    UIPanel::SetPaused(paused);
    mMovie.SetPaused(paused);
}

void MoviePanel::Draw() {
    if (GetState() != kUnloaded && mPlays) mMovie.Draw(nullptr);
    UIPanel::Draw();
}

void MoviePanel::Poll() {
    UIPanel::Poll();
    if (GetState() == kUnloaded) return;
    const bool runs = mPlays && mMovie.Poll();
    if (!runs && !TheUI->InTransition())
        OnMovieStopped();
    else
        PollSubtitles();
    if (std::exchange(gNetworkDiscError, false)) ThePlatformMgr.Offer(DiskErrorMsg(DiskErrorMsg::kPlain));

    constexpr float kHintSeconds = 3;
    mHintTime = std::min(mHintTime, TheTaskMgr.UISeconds()); // the clock may have started again
    if (mHintShown && TheTaskMgr.UISeconds() - mHintTime >= kHintSeconds) ShowHint(false);
}

void MoviePanel::OnMovieStopped() {
    if (HandleType(Message("movie_done")).Type() != kDataUnhandled || !mPlays) return;
    mMovie.End();
    PlayMovie();
}

// The film's sound must not stutter; the film ends at its next poll. One that never began has none, and the
// next film would end instead.
void MoviePanel::DiscErrorStart() {
    BinkSetSoundOnOff(mMovie.GetBinkHandle(), false);
    Movie::mDiscError = mPlays;
}

// ---- Subtitles

void MoviePanel::LoadSubtitles() {
    if (!TheProfileMgr.GetOptions().mSubtitles) return;
    const char* const name = FileGetBase(mCandidates.front()->Str(0));
    if (!FileExists(MakeString("ui/subtitles/gen/%s.dtb", name))) return;
    mSubtitleLoader =
        std::make_unique<DataLoader>(FilePath(MakeString("ui/subtitles/%s.dta", name)), kLoadFront, true);
}

void MoviePanel::ShowSubtitle(int index) {
    mSubtitleIndex = index;
    mSubtitleShown = true;
    mSubtitleLabel->SetSubtitle(mSubtitles->Array(index));
}

void MoviePanel::PollSubtitles() {
    const DataArray* const subtitle = mSubtitles->Array(mSubtitleIndex);
    if (!subtitle || !mSubtitleLabel) return;
    const int frame = mMovie.GetFrame();
    if (!mSubtitleShown && subtitle->Int(0) <= frame && frame <= subtitle->Int(1))
        ShowSubtitle(mSubtitleIndex);
    if (frame <= subtitle->Int(1)) return;
    const DataArray* const next = mSubtitles->Array(mSubtitleIndex + 1);
    if (next && next->Int(0) <= frame) return ShowSubtitle(mSubtitleIndex + 1);
    if (std::exchange(mSubtitleShown, false)) mSubtitleLabel->SetTextToken(Symbol());
}

// ---- The hint that the film can be paused

void MoviePanel::ShowHint(bool show) {
    if (!mPauseHint) return;
    mHintShown = show;
    mHintTime = TheTaskMgr.UISeconds();
    const float end = show ? mPauseHint->EndFrame() : mPauseHint->StartFrame();
    mPauseHint->Animate(mPauseHint->GetFrame(), end, mPauseHint->Units(), 0, 0);
}

void MoviePanel::SetMenuShown(bool shown) {
    mMenuShown = shown;
    if (shown && mHintShown) ShowHint(false);
}
