#include "track/VocalTrack.h"

#include "beatmatch/TimeConversion.h"
#include "core/Config.h"
#include "core/DataFile.h"
#include "core/DataFunc.h"
#include "core/MakeString.h"
#include "game/Game.h"
#include "game/GameConfig.h"
#include "game/GameMode.h"
#include "game/SongMgr.h"
#include "render/Text.h"
#include "track/TrackPanel.h"

#include <algorithm>

namespace {

constexpr float kScreensAhead = 2;
constexpr float kBehindMs = 1000;

bool gDebugSpew = false; // for scripts that look into how smoothly the track moves

DataNode ToggleDebugSpew(DataArray*) { return gDebugSpew = !gDebugSpew; }

} // namespace

const Messages<VocalTrack> VocalTrack::kMessages = {
    {"initialize", &VocalTrack::Init},
    {"display_mode", [](VocalTrack& track) { return Symbol(track.IsScrolling() ? "scrolling" : "static"); }},
    {"set_display_mode", &VocalTrack::SetDisplayMode},
    {"reset_timing_data", &VocalTrack::ResetTimingData},
    {"dump_plates", [](VocalTrack& track) { track.mTubes.DumpPlates(); }},
    {"set_verbose_plates",
     [](VocalTrack&, Args args) { return VocalTubes::sDumpPlateStates = args.Bool(0); }},
};
const Properties<VocalTrack> VocalTrack::kProperties = {};

VocalTrack::VocalTrack(RovuUser* user) : Track(user) {
    DataRegisterFunc("vocal_jitter_debug", ToggleDebugSpew);
}
VocalTrack::~VocalTrack() { ClearLayout(); }

bool VocalView::InCommonPhrase(float ms) const {
    return TheSongDB->GetCommonPhraseID(track, static_cast<int>(MsToTick(ms))) != -1;
}

// ---- Scene and settings

void VocalTrack::SetDir(RndDir* dir) {
    mScene = dynamic_cast<VocalTrackScene*>(dir);
    mHud = dynamic_cast<TrackScene*>(dir);
    Init();
}

void VocalTrack::Init() {
    mConfig.SetTrackNum(TheGameConfig->GetTrackNum(GetRovuUser()->GetUserGuid()));
    mTambourine = TambourineGemPool();
    int forceStatic = 0;
    SystemConfig()->FindData("force_static_vocals", forceStatic);
    SetVocalStyle(forceStatic ? kVocalStatic : GetRovuUser()->GetGameplayOptions()->GetVocalStyle());
    mLyrics.ReadTimingData(*SystemConfig("track_graphics"));
}

// For whoever tunes it: from the file, while a song is played.
void VocalTrack::ResetTimingData() {
    const DataArrayPtr file(DataReadFile("config/track_graphics.dta"));
    const DataArray* const graphics = file ? file->FindArray("track_graphics") : nullptr;
    if (!graphics) return;
    mLyrics.ReadTimingData(*graphics);
    RebuildHUD();
}

DataNode VocalTrack::SetDisplayMode(Symbol mode) {
    static const Symbol kStatic("static"), kScrolling("scrolling");
    if (mode != kStatic && mode != kScrolling) return DataNode("unrecognized");
    mStyle = mode == kStatic ? kVocalStatic : kVocalScrolling;
    return DataNode(mode);
}

bool VocalTrack::IsScrolling() const {
    return mForcedMode == kAsChosen ? mStyle == kVocalScrolling : mForcedMode == kForceScrolling;
}

void VocalTrack::SetVocalStyle(int style) {
    mRemoteBand = HasNetPlayer() && TheGameMode->Has("is_rovu_arrangement");
    if (style == mStyle) return;
    mStyle = style == kVocalStatic ? kVocalStatic : kVocalScrolling;
    UpdateVocalStyle();
    if (TrackPanel* const panel = GetTrackPanel()) panel->RestartPulseAnims();
}

void VocalTrack::UpdateVocalStyle() {
    ShareStyleWithNetSingers();
    const EnabledState state = mPlayer ? mPlayer->GetEnabledState() : kPlayerEnabled;
    if (!mScene || state == kPlayerFailed || state == kPlayerDisconnected) return;
    mScene->UpdateConfiguration();
    constexpr float kSpeedUnits = 16.8f; // that a song's scroll speed is given for
    mMsPerX = TheSongMgr->SongScrollSpeed(TheSetlist->Song()) / kSpeedUnits;
    RebuildHUD();
}

// The tracks of singers elsewhere look as this player reads.
void VocalTrack::ShareStyleWithNetSingers() {
    if (!mPlayer || mPlayer->IsNet() || !TheGame) return;
    for (const Player* player : TheGame->GetActivePlayers()) {
        const bool elsewhere = player->GetTrackType() == kTrackVocals && player->IsNet();
        auto* const track = elsewhere ? dynamic_cast<VocalTrack*>(player->GetUser()->GetTrack()) : nullptr;
        if (track && track->mConfig.TrackNum() != mConfig.TrackNum()) track->SetVocalStyle(mStyle);
    }
}

bool VocalTrack::UseVocalHarmony() { return TheGameConfig->GetTrackConfig().UseVocalHarmony(); }

// ---- Building everything anew

void VocalTrack::Restart(VocalPlayer* player, float, float) {
    mPlayer = player;
    mTambourine = TambourineGemPool();
    ClearLayout();
    UpdateVocalStyle();
}

void VocalTrack::ClearLayout() {
    mLyrics.ClearLyrics(mScene);
    mMarkers.ClearTimedMeshList();
    mTubes.ClearAllTubePlates();
    mTambourine.Clear();
}

void VocalTrack::RebuildHUD() {
    ClearLayout();
    if (!mPlayer || !mScene) return;
    mTubes.InitPlatePool();
    mForcedMode = HasNetPlayer()                    ? kForceStatic
                  : TheGameMode->InMode("tutorial") ? kForceScrolling
                                                    : kAsChosen;
    if (mPlayer->InTambourinePhrase() && mHud) mHud->SetTambourine(true);
    ColorParts();
    mRanges.Build(*mScene, GetTonic());
    if (mPlayer->IsDeployingRovuEnergy() && mHud) mHud->Deploy();
    if (mScene->HasStreakMeter())
        for (int part = 0; part < mPlayer->NumVocalParts(); ++part)
            mScene->SetPartActive(part, !mPlayer->GetVocalPart(part)->InEmptyPhrase());
    RefreshCrowdRating();
}

// Guide lines follow the song's key where the scene draws such.
int VocalTrack::GetTonic() const {
    static const Symbol kHarmonic("harmonic");
    const int note =
        mScene->mPitchGuides == kHarmonic ? TheSongMgr->GetVocalTonicNote(TheSetlist->Song()) : -1;
    return note == -1 ? kMiddleC : kMiddleC + note;
}

void VocalTrack::ColorParts() {
    static const char* const kNames[kParts] = {"lead_color", "harmony_1_color", "harmony_2_color"};
    VocalHUDColor colors[kParts];
    for (int part = 0; part < kParts; ++part) {
        const DataNode* const name =
            mScene->mTubeStyle ? mScene->mTubeStyle->TryProperty(kNames[part]) : nullptr;
        colors[part] = name ? GetVocalHUDColor(name->ForceSym()) : kVocalNoColor;
        if (VocalPart* const sung = mPlayer->GetVocalPart(part)) sung->mHUDColor = colors[part];
    }
    mScene->SetVocalLineColors(colors);
    mScene->SetNumParts(mPlayer->NumVocalParts());
}

// ---- A frame

void VocalTrack::Poll(float songMs) {
    Track::Poll(songMs);
    if (!mScene) return;
    mScene->UpdatePartIsolation();
    mScene->SortArrowFx();
    if (songMs > 0) mLyrics.PollLyricAnimations(*mScene, songMs, IsScrolling(), !PlayingIntro());
    if (!mPlayer) return;
    UpdateScrolling(songMs);
    UpdateTambourineGems();
    PollKaraoke(songMs);
    if (mScoreDebug) ShowDebugScore("current", static_cast<int>(mPlayer->PhraseScore()));
}

VocalView VocalTrack::GetView(float songMs) const {
    const float msPerScreen = mMsPerX * (mScene->mTrackRight - mScene->mTrackLeft);
    VocalView view{.scene = *mScene,
                   .player = *mPlayer,
                   .track = mConfig.TrackNum(),
                   .songMs = songMs,
                   .endMs = songMs + kScreensAhead * msPerScreen,
                   .pastMs = songMs - kBehindMs};
    if (const std::optional<ExtentMs> section = mPlayer->SongSectionOnly()) {
        view.practice = true;
        view.section = *section;
        view.endMs = std::min(view.endMs, section->end);
    }
    view.scrolling = IsScrolling();
    view.separateParts = TheGameMode->Has("separate_parts");
    view.msPerX = mMsPerX;
    return view;
}

void VocalTrack::UpdateScrolling(float songMs) {
    if (mPlayer->IsLost() || songMs < 0) return;
    const VocalView view = GetView(songMs);
    if (auto* scroller = mScene->Find<RndTransformable>("scroller.trans"))
        scroller->SetLocalPos({-view.X(songMs), 0, 0});
    if (!PlayingIntro()) mTubes.UpdateAllTubePlates(*mScene, songMs);
    const EnabledState state = mPlayer->GetEnabledState();
    if (mPlayer->IsNet() && (state == kPlayerFailed || state == kPlayerDisconnected)) return;

    const float span = mScene->mLastMax - mScene->mLastMin;
    mRanges.Poll(*mScene, songMs);
    constexpr float kSameSpan = 0.1f;
    if (std::abs(mScene->mLastMax - mScene->mLastMin - span) > kSameSpan)
        mTubes.ResetAllTubePlates(); // another scale
    if (!HasNetPlayer()) mTubes.BuildNotes(view);
    mMarkers.Poll(view);
    mLyrics.Layout(view);
    mTambourine.Poll(view);
}

// ---- For the player

void VocalTrack::SetCanDeploy(bool can) {
    if (!mScene) return;
    for (const char* name : {"pitch_scroll.grp", "lead_lyric_scroll.grp", "harmony_lyric_scroll.grp"})
        if (auto* group = mScene->TryFind<RndGroup>(name)) group->SetShowing(can);
}

void VocalTrack::HitTambourineGem(int gem) {
    mTambourine.HandleTambourineMsg(gem, kTambourineHit);
    if (mScene) mScene->Tambourine("hit");
}

void VocalTrack::MissTambourineGem(int gem, bool swung) {
    if (swung && mScene) mScene->Tambourine("miss");
    mTambourine.HandleTambourineMsg(gem, kTambourineMissed);
}

void VocalTrack::OnPhraseComplete(float, float, int points) {
    if (mScoreDebug) ShowDebugScore("last", points);
}

void VocalTrack::ToggleScoreDebug() {
    mScoreDebug = !mScoreDebug;
    if (auto* group = mScene ? mScene->TryFind<RndGroup>("debug_score.grp") : nullptr)
        group->SetShowing(mScoreDebug);
}

void VocalTrack::ShowDebugScore(const char* label, int score) {
    if (auto* text = mScene->TryFind<RndText>("debug_score_current.txt"))
        text->SetText(MakeString("%s: %i\n", label, score));
}
