#include "track/GemTrack.h"

#include "beatmatch/TimeConversion.h"
#include "core/Rot.h"
#include "game/GameConfig.h"
#include "game/GameMode.h"
#include "game/Player.h"
#include "render/EventTrigger.h"
#include "render/PropAnim.h"
#include "track/SongTime.h"
#include "track/TrackWidget.h"

namespace {

constexpr int kLanes = NowBar::kLanes;
constexpr int kCrashLane = 4; // where the mark that ends a fill stands

int TickAt(float ms) { return static_cast<int>(MsToTick(ms)); }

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
    if (!mScene || track == -1) return;
    mConfig.SetLefty(GetRovuUser()->GetGameplayOptions()->GetLefty());
    mConfig.SetTrackNum(track);
    if (mGemManager)
        HandleNewSong();
    else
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
    for (int tick = kStep * ((mLastTick + kStep) / kStep); tick <= top; tick += kStep) PlaceStep(tick);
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
    mLastTick = TickAt(1000 * (SongSeconds() + mScene->BottomSeconds()));
}

void GemTrack::PlaceStep(int tick) {
    PlaceBarLine(tick, TickToSeconds(tick));
    PlaceFills(tick);
    PlaceSolo(tick);
    PlaceFinishLines(tick);
}

void GemTrack::PlaceBarLine(int tick, float seconds) {
    const FillInfo* const fills = TheSongDB->GetFillInfo(mConfig.TrackNum(), tick);
    if (TheSongDB->IsInCoda(tick) && fills && fills->FillAt(tick, true)) return;
    const MBT place = TheSongDB->GetMBT(tick);
    TrackWidget* const line = Widget(place.mTick != 0   ? "bar_half_beat.wid"
                                     : place.mBeat != 0 ? "bar_beat.wid"
                                                        : "bar_measure.wid");
    if (!line) return;
    Transform xfm;
    mScene->MakeSecondsXfm(seconds, xfm);
    line->AddInstance(xfm, 0);
}

void GemTrack::PlaceSolo(int tick) {
    TrackWidget* const mask = Widget("guitar_solo_mask.wid");
    int start, end;
    if (!mask || !TheSongDB->GetPhraseExtents(kSoloPhrase, mConfig.TrackNum(), tick, start, end)) return;
    if (tick - kStep >= start && !mask->Instances().empty()) return;
    const float seconds = TickToSeconds(start);
    Transform xfm;
    mScene->MakeSecondsXfm(seconds, xfm);
    mask->AddInstance(xfm, TickToSeconds(end) - seconds);
}

void GemTrack::PlaceFinishLines(int tick) {
    if (TheSongDB->GetCodaStartTick() != -1) PlaceFinishLine(tick, TheSongDB->GetCodaStartTick());
    if (!TheGameMode->Has("is_practice")) return;
    int first, last, start, end, unused;
    TheGameConfig->GetPracticeSections(first, last);
    TheGameConfig->GetSectionBoundsTick(first, start, unused);
    TheGameConfig->GetSectionBoundsTick(last, unused, end);
    PlaceFinishLine(tick, start);
    PlaceFinishLine(tick, end);
}

void GemTrack::PlaceFinishLine(int tick, int line) {
    TrackWidget* const widget = Widget("finish_line.wid");
    if (!widget || line < tick || line >= tick + kStep) return;
    Transform xfm;
    mScene->MakeSecondsXfm(TickToSeconds(line), xfm);
    widget->AddInstance(xfm, 0);
}

// ---- Fills

void GemTrack::PlaceFills(int tick) {
    const FillInfo* const fills = TheSongDB->GetFillInfo(mConfig.TrackNum(), tick);
    const Player* const player = GetPlayer();
    if (!fills || !player) return;
    FillExtent fill;
    if (fills->NextFillExtents(tick, fill) && fill.mStart < tick + kStep && player->FillsEnabled(fill.mStart))
        ShowFill(fill);
    if (!mConfig.IsDrumTrack() || !fills->FillExtentAtOrBefore(tick + kStep - 1, fill)) return;
    const bool ends = tick < fill.mEnd && fill.mEnd <= tick + kStep;
    TrackWidget* const crash = mGemManager->GetGemWidget(kCrashLane, "crash");
    if (!ends || !crash || TheSongDB->IsInCoda(fill.mEnd) || !player->FillsEnabled(fill.mStart)) return;
    Transform xfm;
    mScene->MakeWidgetXfm(kCrashLane, TickToSeconds(fill.mEnd), xfm);
    crash->AddInstance(xfm, 0);
}

void GemTrack::ShowFill(const FillExtent& fill) {
    if (mHud && mConfig.IsDrumTrack() && !TheSongDB->IsInCoda(fill.mStart)) {
        mHud->ResetDrumFill();
        if (TheGameMode->InMode("drum_trainer"))
            if (auto* trigger = mScene->Find<EventTrigger>("set_drum_fill_complete.trig")) trigger->Trigger();
    } else if (mHud) {
        mHud->ResetCoda();
    }
    ShowFillMarker(fill);
}

// Lane by lane where the rules have fills, or one mark across the track.
void GemTrack::ShowFillMarker(const FillExtent& fill) {
    const float start = TickToSeconds(fill.mStart), length = TickToSeconds(fill.mEnd) - start;
    const auto place = [&](int lane) {
        Transform xfm;
        mScene->MakeWidgetXfm(lane, start, xfm);
        MakeRotMatrix(Vector3(0, mGemManager->SlotRoll(lane), 0), xfm.m, false);
        return xfm;
    };
    if (!mGemManager->HasLaneFills()) {
        TrackWidget* const beard = mGemManager->GetGemWidget(kCrashLane, "beard");
        if (!beard) return;
        beard->Clear();
        beard->AddInstance(place(kCrashLane), 0);
        beard->SetBaseLength(mScene->SecondsToY(length));
        if (auto* anim = mScene->Find<RndPropAnim>("deploy_beard.anim"))
            anim->SetFrame(mScene->SecondsToY(length), 1);
        return;
    }
    const int lanes = TheSongDB->GetFillInfo(mConfig.TrackNum(), fill.mStart)->LanesAt(fill.mStart);
    for (int lane = 0; lane < kLanes; ++lane) {
        TrackWidget* const mash = lanes >> lane & 1 ? mGemManager->GetGemWidget(lane, "mash") : nullptr;
        if (mash) mash->AddInstance(place(lane), length);
    }
}

// Those in view, where the lanes are now.
void GemTrack::RedrawFills() {
    mScene->ClearAllFillWidgets();
    const FillInfo* const fills = TheSongDB->GetFillInfo(mConfig.TrackNum(), 0);
    const Player* const player = GetPlayer();
    if (!fills || !player) return;
    const int bottom = TickAt(1000 * (SongSeconds() + mScene->BottomSeconds()));
    for (const FillExtent& fill : fills->Fills())
        if (fill.mEnd > bottom && fill.mStart <= mLastTick && player->FillsEnabled(fill.mStart))
            ShowFillMarker(fill);
}

void GemTrack::UpdateGems() {
    if (!mGemManager) return;
    mGemManager->UpdateGemStates();
    if (!IsDeployingOverdrive()) return;
    mScene->ClearAllFillWidgets(); // the energy that a fill would deploy is gone
    if (TrackWidget* const crash = mGemManager->GetGemWidget(kCrashLane, "crash")) crash->Clear();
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
    TrackWidget* const mask = on ? Widget("unison_mask.wid") : nullptr;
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
    constexpr uint8_t kEverybody = 0, kNobody = 0x80;
    if (!mGemManager || slot < 0 || slot >= kLanes) return;
    mGemManager->EnableSlot(slot, enable);
    const float seen = 1000 * (SongSeconds() + mScene->ViewTimeSeconds());
    GameGemList& gems = TheSongDB->GetGems(mConfig.TrackNum());
    for (int i = 0; i < gems.NumGems(); ++i) {
        GameGem& gem = gems.GetGem(i);
        if (gem.GetSlot() == slot && gem.mMs > seen) gem.mPlayers = enable ? kEverybody : kNobody;
    }
}

void GemTrack::UpdateLeftyFlip() {
    mConfig.SetLefty(GetRovuUser()->GetGameplayOptions()->GetLefty());
    if (!mGemManager) return;
    mGemManager->UpdateLeftyFlip();
    RedrawFills();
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

RndDir* GemTrack::GetSmasher(int slot) {
    GemSmasher* const smasher = mGemManager ? mGemManager->GetNowBar().FindSmasher(slot) : nullptr;
    return smasher ? smasher->GetDir() : nullptr;
}

void GemTrack::SetSmasherGlowing(int slot, bool on) {
    if (mGemManager) mGemManager->GetNowBar().SetSmasherGlowing(slot, on);
}

void GemTrack::PopSmasher(int slot) {
    if (mGemManager) mGemManager->GetNowBar().PopSmasher(slot);
}
