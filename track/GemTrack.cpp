#include "track/GemTrack.h"

#include "beatmatch/TimeConversion.h"
#include "game/GameConfig.h"
#include "game/GameMode.h"
#include "game/Player.h"
#include "render/EventTrigger.h"
#include "render/PropAnim.h"
#include "track/SongTime.h"
#include "track/TrackWidget.h"

namespace {

constexpr int kCrashLane = 4; // where the mark that ends a fill stands

int TickAt(float ms) { return static_cast<int>(MsToTick(ms)); }
float SecondsBetween(int startTick, int endTick) { return TickToSeconds(endTick) - TickToSeconds(startTick); }

} // namespace

const Messages<GemTrack> GemTrack::kMessages = {
    {"on_miss_phrase", &GemTrack::OnMissPhrase},
    {"set_bonus_gems", &GemTrack::SetBonusGems},
    {"get_smasher", &GemTrack::GetSmasher},
    {"enable_slot", [](GemTrack& track, Args args) { track.SetEnableSlot(args.Int(0), true); }},
    {"disable_slot", [](GemTrack& track, Args args) { track.SetEnableSlot(args.Int(0), false); }},
    {"update_gems", &GemTrack::UpdateGems},
    {"set_gems_enabled", &GemTrack::SetGemsEnabled},
    {"handle_new_song", &GemTrack::HandleNewSong},
    {"lefty", &GemTrack::Lefty},
    {"next_kick_ms", &GemTrack::NextKickNoteMs},
};
const Properties<GemTrack> GemTrack::kProperties = {};

// ---- Scene and song

void GemTrack::SetDir(RndDir* dir) {
    mGemManager.reset();
    mScene = dynamic_cast<TrackDir*>(dir);
    mHud = dynamic_cast<TrackScene*>(dir);
    if (!mScene) return;
    mScene->Enter();
    mScene->SetShowing(true);
    Init();
}

void GemTrack::Init() {
    const int track = TheGameConfig->GetTrackNum(GetRovuUser()->GetUserGuid());
    if (track == -1) return;
    mConfig.SetLefty(GetRovuUser()->GetGameplayOptions()->GetLefty());
    mConfig.SetTrackNum(track);
    HandleNewSong();
}

void GemTrack::HandleNewSong() {
    if (mGemManager)
        mGemManager->SetupGems(0);
    else if (mScene && TheGameConfig->GetTrackNum(GetRovuUser()->GetUserGuid()) != -1)
        mGemManager = std::make_unique<GemManager>(mConfig, *mScene);
}

void GemTrack::SetupGems(int startTick) {
    if (mGemManager) mGemManager->SetupGems(startTick);
}

// ---- The way of the song

void GemTrack::Poll(float songMs) {
    Track::Poll(songMs);
    if (!mGemManager) return;
    const int top = TickAt(songMs + 1000 * mScene->TopSeconds());
    const bool jumpedBack = top < mLastTick, otherSpeed = mScene->YPerSecond() != mYPerSecond;
    mGemManager->Poll(songMs, mWhammy);
    if (jumpedBack || otherSpeed) {
        mYPerSecond = mScene->YPerSecond();
        RebuildBeats();
        mGemManager->Rebuild();
    }
    if (top < 0 || top <= mLastTick) return;
    for (int tick = NextStep(); tick <= top; tick += kStep) PlaceStep(tick);
    mLastTick = top;
}

void GemTrack::Jump(float ms) {
    if (!mGemManager) return;
    mGemManager->Jump(ms);
    if (ms > 0) return;
    mScene->ClearAllWidgets();
    mGemManager->SetGemsEnabled(0);
}

// From the bottom of the view on, everything is placed again.
void GemTrack::RebuildBeats() {
    if (!mScene) return;
    mScene->ClearAllWidgets();
    mLastTick = BottomTick();
    if (mGemManager) PlaceFillsInView(false); // one that has begun
}

int GemTrack::BottomTick() const { return TickAt(1000 * (SongSeconds() + mScene->BottomSeconds())); }

void GemTrack::PlaceStep(int tick) {
    PlaceBarLine(tick);
    if (const FillInfo* const fills = TheSongDB->GetFillInfo(mConfig.TrackNum(), tick))
        DrawFill(*fills, tick);
    PlaceSolo(tick);
    PlaceFinishLines(tick);
}

void GemTrack::PlaceAcross(Symbol name, int tick, float duration) {
    TrackWidget* const widget = mGemManager->GetWidgetByName(name);
    if (!widget) return;
    Transform xfm;
    mScene->MakeSecondsXfm(TickToSeconds(tick), xfm);
    widget->AddInstance(xfm, duration);
}

// The free part of the big ending keeps no time.
void GemTrack::PlaceBarLine(int tick) {
    static const Symbol kMeasure("bar_measure.wid"), kBeat("bar_beat.wid"), kHalfBeat("bar_half_beat.wid");
    const FillInfo* const fills = TheSongDB->GetFillInfo(mConfig.TrackNum(), tick);
    if (TheSongDB->IsInCoda(tick) && fills && fills->FillAt(tick, true)) return;
    const MBT place = TheSongDB->GetMBT(tick);
    PlaceAcross(place.mTick != 0 ? kHalfBeat : place.mBeat != 0 ? kBeat : kMeasure, tick);
}

// With its first step, or with any when the track was cleared in the middle of it.
void GemTrack::PlaceSolo(int tick) {
    static const Symbol kMask("guitar_solo_mask.wid");
    const TrackWidget* const mask = mGemManager->GetWidgetByName(kMask);
    Extent solo;
    if (!mask || !TheSongDB->GetPhraseExtents(kSoloPhrase, mConfig.TrackNum(), tick, solo)) return;
    if (tick - kStep < solo.start || mask->Instances().empty())
        PlaceAcross(kMask, solo.start, SecondsBetween(solo.start, solo.end));
}

void GemTrack::PlaceFinishLines(int tick) {
    const auto place = [&](int line) {
        if (tick <= line && line < tick + kStep) PlaceAcross("finish_line.wid", line);
    };
    if (TheSongDB->GetCodaStartTick() != -1) place(TheSongDB->GetCodaStartTick());
    if (!TheGameMode->Has("is_practice")) return;
    const Extent practised = TheGameConfig->GetPracticeBoundsTick();
    place(practised.start);
    place(practised.end);
}

// ---- Fills

// The fill that begins in the step, and the cymbal of the one that ends in it.
void GemTrack::DrawFill(const FillInfo& fills, int tick) {
    const Player* const player = GetPlayer();
    if (!player || PlayerDisconnected()) return;
    FillExtent fill;
    if (fills.NextFillExtents(tick, fill) && fill.mStart < tick + kStep &&
        player->FillsEnabled(fill.mStart)) {
        ResetFillLook(fill);
        PlaceFillLanes(fills, fill);
    }
    const bool ends =
        fills.FillExtentAtOrBefore(tick + kStep - 1, fill) && tick < fill.mEnd && fill.mEnd <= tick + kStep;
    if (ends && player->FillsEnabled(fill.mStart)) PlaceCrash(fill);
}

void GemTrack::ResetFillLook(const FillExtent& fill) {
    if (!mHud) return;
    if (!mConfig.IsDrumTrack() || TheSongDB->IsInCoda(fill.mStart)) return mHud->ResetCoda();
    mHud->ResetDrumFill();
    if (!TheGameMode->InMode("drum_trainer")) return;
    if (auto* trigger = mScene->Find<EventTrigger>("set_drum_fill_complete.trig")) trigger->Trigger();
}

void GemTrack::PlaceFillLanes(const FillInfo& fills, const FillExtent& fill) {
    if (!mGemManager->HasLaneFills()) return PlaceBeard(fill);
    const int lanes = fills.LanesAt(fill.mStart);
    for (int lane = 0; lane < kNumTrackLanes; ++lane) {
        TrackWidget* const mash = lanes >> lane & 1 ? mGemManager->GetGemWidget(lane, "mash") : nullptr;
        if (mash)
            mash->AddInstance(mGemManager->LaneXfm(lane, TickToSeconds(fill.mStart)),
                              SecondsBetween(fill.mStart, fill.mEnd));
    }
}

// Where the rules have no lanes to play in, one mark lies across the track, and an animation stretches it.
void GemTrack::PlaceBeard(const FillExtent& fill) {
    TrackWidget* const beard = mGemManager->GetGemWidget(kCrashLane, "beard");
    if (!beard) return;
    const float length = mScene->SecondsToY(SecondsBetween(fill.mStart, fill.mEnd));
    beard->Clear();
    beard->AddInstance(mGemManager->LaneXfm(kCrashLane, TickToSeconds(fill.mStart)), 0);
    beard->SetBaseLength(length);
    if (auto* anim = mScene->Find<RndPropAnim>("deploy_beard.anim")) anim->SetFrame(length, 1);
}

void GemTrack::PlaceCrash(const FillExtent& fill) {
    TrackWidget* const crash = mGemManager->GetGemWidget(kCrashLane, "crash");
    if (crash && mConfig.IsDrumTrack() && !TheSongDB->IsInCoda(fill.mEnd))
        crash->AddInstance(mGemManager->LaneXfm(kCrashLane, TickToSeconds(fill.mEnd)), 0);
}

void GemTrack::ClearFills() {
    mScene->ClearAllFillWidgets();
    if (TrackWidget* const crash = mGemManager->GetGemWidget(kCrashLane, "crash")) crash->Clear();
}

// What the steps so far have placed of them, once more.
void GemTrack::PlaceFillsInView(bool codaOnly) {
    const FillInfo* const fills = TheSongDB->GetFillInfo(mConfig.TrackNum(), std::max(mLastTick, 0));
    const Player* const player = GetPlayer();
    if (!fills || !player || PlayerDisconnected() || mLastTick < 0) return;
    const int bottom = BottomTick(), unplaced = NextStep();
    for (const FillExtent& fill : fills->Fills()) {
        if (fill.mEnd <= bottom || fill.mStart >= unplaced || !player->FillsEnabled(fill.mStart)) continue;
        if (codaOnly && !TheSongDB->IsInCoda(fill.mStart)) continue;
        PlaceFillLanes(*fills, fill);
        if (fill.mEnd <= unplaced) PlaceCrash(fill);
    }
}

// The energy that a fill would deploy is gone; the big ending is played without any.
void GemTrack::UpdateFills() {
    if (!mGemManager || !IsDeployingOverdrive()) return;
    ClearFills();
    PlaceFillsInView(true);
}

void GemTrack::UpdateGems() {
    if (mGemManager) mGemManager->UpdateGemStates();
    UpdateFills();
}

// ---- What the player does

bool GemTrack::IsKick(int gem) const {
    return mConfig.IsDrumTrack() && mGemManager && mGemManager->GetSlotsForGem(gem) & 1;
}

void GemTrack::See(float, int gem) {
    if (mHud && IsKick(gem)) mHud->SeeKick();
}

void GemTrack::Hit(float, int gem, int flags) {
    if (!mGemManager) return;
    mGemManager->Hit(gem, flags);
    if (mHud && IsKick(gem)) mHud->KickHit();
}

void GemTrack::Miss(float ms, int, int slot) {
    if (mGemManager) mGemManager->Miss(ms, slot);
}

void GemTrack::Pass(int gem) {
    if (!mGemManager) return;
    mGemManager->Pass(gem);
    if (mHud) mHud->GemPass(gem, mGemManager->GetSlotsForGem(gem));
}

void GemTrack::ReleaseGem(float ms, int gem) {
    if (mGemManager) mGemManager->Released(ms, gem);
}

void GemTrack::SetFretButtonPressed(int slot, bool down) { SetSmasherGlowing(slot, down); }

void GemTrack::UpdateEffects(int effect) {
    if (mHud) mHud->OnUpdateFx(effect);
}

void GemTrack::OnMissPhrase(int phrase) {
    if (mGemManager) mGemManager->OnMissPhrase(phrase);
    if (mHud) mHud->SpotlightFail(true);
}

void GemTrack::SetInCoda(bool inCoda) {
    if (mGemManager) mGemManager->SetInCoda(inCoda);
}

// ---- What is shown

void GemTrack::SetBonusGems(bool on) {
    if (!mGemManager) return;
    TrackWidget* const mask = on ? mGemManager->GetWidgetByName("unison_mask.wid") : nullptr;
    if (mask) mask->Clear();
    mGemManager->UpdateGemStates();
}

void GemTrack::SetGemsEnabled(float ms) {
    if (mGemManager) mGemManager->SetGemsEnabled(ms);
}

void GemTrack::SetGemsEnabledByPlayer() {
    if (GetPlayer()) SetGemsEnabled(GetPlayer()->GetEnableMs());
}

// Gems that are in view already stay as they are.
void GemTrack::SetEnableSlot(int slot, bool enable) {
    constexpr uint8_t kEverybody = 0;
    if (!mGemManager || slot < 0 || slot >= kNumTrackLanes) return;
    if (enable)
        mGemManager->EnableSlot(slot);
    else
        mGemManager->DisableSlot(slot);
    const float seen = 1000 * (SongSeconds() + mScene->ViewTimeSeconds());
    GameGemList& gems = TheSongDB->GetGems(mConfig.TrackNum());
    for (int i = 0; i < gems.NumGems(); ++i) {
        GameGem& gem = gems.GetGem(i);
        if (gem.GetSlot() == slot && gem.mMs > seen) gem.mPlayers = enable ? kEverybody : GameGem::kOff;
    }
}

void GemTrack::UpdateLeftyFlip() {
    mConfig.SetLefty(GetRovuUser()->GetGameplayOptions()->GetLefty());
    if (!mGemManager) return;
    ClearFills(); // by the old side's widgets
    mGemManager->UpdateLeftyFlip();
    PlaceFillsInView(false);
}

float GemTrack::NextKickNoteMs() const {
    if (!mConfig.IsDrumTrack() || !mGemManager) return TrackInterface::NextKickNoteMs();
    const float now = 1000 * SongSeconds();
    const GameGemList& gems = TheSongDB->GetGems(mConfig.TrackNum());
    for (int i = gems.ClosestMarkerIdxAtOrAfter(now); i >= 0 && i < gems.NumGems(); ++i)
        if (gems.GetGem(i).HasSlot(0)) return gems.TimeAt(i) - now;
    return TrackInterface::NextKickNoteMs();
}

// ---- The now bar

RndDir* GemTrack::GetSmasher(int slot) { return mGemManager ? mGemManager->GetSmasherObj(slot) : nullptr; }

void GemTrack::SetSmasherGlowing(int slot, bool on) {
    if (mGemManager) mGemManager->SetSmasherGlowing(slot, on);
}

void GemTrack::PopSmasher(int slot) {
    if (mGemManager) mGemManager->PopSmasher(slot);
}
