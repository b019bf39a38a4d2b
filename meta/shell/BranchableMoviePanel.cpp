#include "meta/shell/BranchableMoviePanel.h"

#include "beatmatch/TimeConversion.h"
#include "core/Config.h"
#include "core/MakeString.h"
#include "game/Game.h"
#include "game/Player.h"
#include "game/SongMgr.h"
#include "meta/songselect/MetaPerformer.h"
#include "render/EventTrigger.h"
#include "render/PostProc.h"
#include "render/Rnd.h"
#include "system/PlatformMgr.h"
#include "ui/UI.h"

#include <algorithm>

static constexpr int kLookAhead = 3840; // ticks
static Symbol Streamer() { return "STREAMER"; }

const Messages<BranchableMoviePanel> BranchableMoviePanel::kMessages = {
    {"set_paused", &BranchableMoviePanel::SetPaused},
    {"branch_to_movie", &BranchableMoviePanel::StartClip},
    {"trigger_postproc", &BranchableMoviePanel::TriggerPostProcAnim},
};
const Properties<BranchableMoviePanel> BranchableMoviePanel::kProperties = {};

BranchableMoviePanel::~BranchableMoviePanel() { BranchableMoviePanel::Unload(); }

// ---- Loading

void BranchableMoviePanel::Load() {
    UIPanel::Load();
    TheSongFilm.Provide(this);
    const Symbol song = MetaPerformer::Current()->Song();
    mLastTick = 0;
    mHasVisualizer = TheSongMgr->SongHasVisualizer(song);
    if (mHasVisualizer) {
        std::vector<Symbol> sets;
        TheSongMgr->SongVisualizerSets(sets, song);
        mTimeline.Build(song, sets);
        PrepareBeginClips(0);
    } else {
        PreloadStreamer(TheSongMgr->SongVideo(song).c_str());
    }
    mPostProcDir.LoadFile(FilePath("postproc/video_pp.tolv"), false, true, kLoadFront);
}

// A film that can't be opened has ended, and holds nothing up.
bool BranchableMoviePanel::IsLoaded() {
    return std::ranges::all_of(mPlayers, [](const auto& player) { return player.second->Ready(); }) &&
           UIPanel::IsLoaded();
}

void BranchableMoviePanel::PreloadStreamer(const char* file) {
    auto film = std::make_unique<Movie>();
    if (!film->Begin(file, true, false, false, false)) return;
    film->SetPaused(true);
    mPlayers[Streamer()] = std::move(film);
}

void BranchableMoviePanel::PreloadClip(const VizClip* clip) {
    if (!clip || mPlayers.contains(clip->mName)) return;
    int numerator = clip->mRateNumerator, denominator = clip->mRateDenominator;
    if (clip->mPerBeat) {
        numerator *= 1000000;
        denominator *= mTimeline.MicrosecondsPerBeat();
    }
    auto film = std::make_unique<Movie>();
    if (!film->Begin(clip->mFile.c_str(), true, true, true, false, numerator, denominator)) return;
    film->SetPaused(true);
    mPlayers[clip->mName] = std::move(film);
}

void BranchableMoviePanel::PrepareBeginClips(int tick) {
    PreloadClip(mTimeline.GetClip(tick));
    std::vector<const VizClip*> soon;
    mTimeline.GetClipsInRange(soon, tick, tick + kLookAhead);
    for (const VizClip* clip : soon) PreloadClip(clip);
}

void BranchableMoviePanel::UnloadUnneededClips(int tick) {
    std::vector<const VizClip*> needed{mTimeline.GetClip(tick)};
    mTimeline.GetClipsInRange(needed, tick, tick + kLookAhead);
    std::erase_if(mPlayers, [&](const auto& player) {
        const bool wanted = std::ranges::any_of(
            needed, [&](const VizClip* clip) { return clip && clip->mName == player.first; });
        return !wanted && player.second.get() != mCurrent;
    });
}

void BranchableMoviePanel::UnloadAllClips() {
    mCurrent = nullptr;
    mCurrentName = Symbol();
    mPlayers.clear();
}

void BranchableMoviePanel::Unload() {
    UIPanel::Unload();
    UnloadAllClips();
    mPostProcDir = nullptr; // the next picture has its own colours
    TheSongFilm.Provide(nullptr);
}

// ---- Playing

void BranchableMoviePanel::StartClip(Symbol name) {
    const auto player = mPlayers.find(name);
    if (player == mPlayers.end()) return;
    Movie* const film = player->second.get();
    if (film != mCurrent) film->SetFrame(0);
    if (mCurrent) mCurrent->SetPaused(true);
    mCurrent = film;
    mCurrentName = name;
    film->SetPaused(false);
}

void BranchableMoviePanel::PollVisualizer() {
    const Player* const player = TheGame ? TheGame->GetActivePlayer(0) : nullptr;
    if (!player) return;
    const int tick = static_cast<int>(MsToTick(player->GetSongMs()));
    mLastTick = std::min(mLastTick, tick); // the song may have gone back
    if (!mCurrent || mTimeline.ClipChangedInRange(mLastTick, tick)) {
        if (const VizClip* const clip = mTimeline.GetClip(tick)) StartClip(clip->mName);
        UnloadUnneededClips(tick);
    }
    if (mTimeline.PostProcChangedInRange(mLastTick, tick)) SignalFilmLook(mTimeline.GetPostProc(tick));
    std::vector<const VizClip*> soon;
    mTimeline.GetClipsInRange(soon, mLastTick + kLookAhead, tick + kLookAhead);
    for (const VizClip* clip : soon) PreloadClip(clip);
    mLastTick = tick;
}

void BranchableMoviePanel::Poll() {
    UIPanel::Poll();
    if (GetState() == kUnloaded || TheUI->InTransition()) return;
    if (mHasVisualizer)
        PollVisualizer();
    else if (!mCurrent)
        StartClip(Streamer());
    bool runs = true;
    for (const auto& [name, film] : mPlayers) {
        const bool going = film->Poll();
        if (film.get() == mCurrent) runs = going;
    }
    if (!runs) HandleType(Message("movie_done", DataNode(mCurrentName)));
    if (std::exchange(gNetworkDiscError, false)) ThePlatformMgr.Offer(DiskErrorMsg(DiskErrorMsg::kPlain));
}

void BranchableMoviePanel::Draw() {
    if (GetState() != kUnloaded && mCurrent) {
        mCurrent->Draw(nullptr);
        TheRnd->EndWorld();
    }
    UIPanel::Draw();
}

void BranchableMoviePanel::SetPaused(bool paused) {
    UIPanel::SetPaused(paused);
    if (mCurrent) mCurrent->SetPaused(paused);
}

void BranchableMoviePanel::TriggerPostProcAnim(const char* name) {
    if (TheUI->InTransition() || !mCurrent || mCurrent->Paused() || !mPostProcDir) return;
    auto* const trigger = mPostProcDir->TryFind<EventTrigger>(MakeString("%s.trig", name));
    auto* const look = mPostProcDir->TryFind<RndPostProc>(MakeString("%s.pp", name));
    if (!trigger || !look) return;
    look->Select();
    trigger->Trigger();
}

void BranchableMoviePanel::Reset() {
    for (const auto& [name, film] : mPlayers) {
        film->SetPaused(true);
        film->SetFrame(0);
    }
    mCurrent = nullptr;
    mCurrentName = Symbol();
    mLastTick = 0;
    RndPostProc::Reset();
    if (!mHasVisualizer) return;
    UnloadUnneededClips(0);
    PrepareBeginClips(0);
}

// A song's one film begins with the intro, before the song.
void BranchableMoviePanel::Seek(float ms) {
    if (!mHasVisualizer) ms += SystemConfig("game")->FindFloat("intro_ms");
    if (mCurrent) mCurrent->SetFrame(static_cast<int>(ms / 1000 * mCurrent->GetFrameRate()));
}
