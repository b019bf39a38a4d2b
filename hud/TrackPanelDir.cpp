#include "hud/TrackPanelDir.h"

#include "core/MakeString.h"
#include "core/Record.h"
#include "core/Rot.h"
#include "hud/EndingBonus.h"
#include "hud/StreakMeter.h"
#include "render/Cam.h"
#include "render/EventTrigger.h"
#include "render/Rnd.h"

#include <algorithm>

namespace {

// In the record's order, with the names of the instruments' scenes.
constexpr std::pair<TrackInstrument, const char*> kInstrumentScenes[] = {{kInstrumentBass, "bass"},
                                                                         {kInstrumentGuitar, "guitar"},
                                                                         {kInstrumentDrum, "drum"},
                                                                         {kInstrumentVocals, "vocals"}};

} // namespace

const Messages<TrackPanelDir> TrackPanelDir::kMessages = {
    {"game_won", &TrackPanelDir::GameWon},
    {"game_won_finale", &TrackPanelDir::GameWon},
    {"game_lost", &TrackPanelDir::GameLost},
    {"set_crowd_rating", &TrackPanelDir::SetCrowdRating},
    {"reset_ending_bonus", &TrackPanelDir::ResetEndingBonus},
};

template <int Instrument>
bool TrackPanelDir::SyncPlays(TrackPanelDir& self, DataNode& value, DataArray* path, int index, PropOp op) {
    return PropSync(self.mPlays[Instrument], value, path, index, op);
}

const Properties<TrackPanelDir> TrackPanelDir::kProperties = {
    {"guitar", &SyncPlays<kInstrumentGuitar>},
    {"drum", &SyncPlays<kInstrumentDrum>},
    {"bass", &SyncPlays<kInstrumentBass>},
    {"vocals", &SyncPlays<kInstrumentVocals>},
    {"test_multiplier", &TrackPanelDir::mTestMultiplier},
};

RovuTrack* TrackPanelDir::GetTrack(TrackInstrument instrument) const {
    switch (instrument) {
    case kInstrumentGuitar:
        return mGuitarTrack;
    case kInstrumentDrum:
        return mDrumTrack;
    case kInstrumentBass:
        return mBassTrack;
    case kInstrumentVocals:
        return mVocalTrack;
    }
    return nullptr;
}

bool TrackPanelDir::AnyGemTrack() const {
    return Plays(kInstrumentGuitar) || Plays(kInstrumentDrum) || Plays(kInstrumentBass);
}

// ---- Who plays, and where

void TrackPanelDir::ResetPlayers() { std::fill(std::begin(mPlays), std::end(mPlays), 0); }

void TrackPanelDir::ConfigureTracks() {
    const bool practice = GameModeHas("is_practice");
    mPerformanceMode = ModifierActive("performance_mode");
    CollectGemTracks(practice);
    for (int slot = 0; slot < kGemSlots; ++slot) SetupGemSlot(slot);
    if (auto* cam = TryFind<RndCam>("Cam.cam")) cam->SetLocalXfm(Transform());
    ChooseLayout();
    SetupVocalTrack();
    PlaceScoreboard(practice);
    SetupEffectSelectors(practice);
    mManyGemTracks = mGemTracks.size() > 2;
    for (const auto& [instrument, name] : kInstrumentScenes)
        if (RovuTrack* track = GetTrack(instrument)) track->ThisDir()->SetShowing(Plays(instrument));
    SetupCrowdMeter(practice);
    SetupPlayers();
    mShowRovuMultiplier = true;
    UpdateTrackSpeed();
}

// Left to right as the panel says; without one, or in practice, as the scene's own settings do.
void TrackPanelDir::CollectGemTracks(bool practice) {
    std::vector<TrackInstrument> order;
    std::vector<GemTrackDir*> tracks;
    const bool asked = mTrackPanel && !practice;
    if (asked) {
        order = mTrackPanel->GetTrackOrder(true);
    } else {
        for (TrackInstrument each : {kInstrumentGuitar, kInstrumentDrum, kInstrumentBass})
            if (Plays(each)) order.push_back(each);
    }
    for (TrackInstrument instrument : order) {
        RovuTrack* const track = GetTrack(instrument);
        if (GemTrackDir* gems = track ? track->AsGemTrackDir() : nullptr) tracks.push_back(gems);
    }
    SetGemTracks(tracks);
    if (asked) PlaceDrumMeter(order, static_cast<int>(tracks.size()));
}

// Beside a neighbour the drums' streak meter takes the same place as the guitar's.
void TrackPanelDir::PlaceDrumMeter(const std::vector<TrackInstrument>& order, int tracks) {
    if (!mDrumTrack || !mGuitarTrack) return;
    if (!mDrumMeterOffset) mDrumMeterOffset = mDrumTrack->StreakMeterOffset();
    const bool beside = (tracks == 2 && Plays(kInstrumentDrum)) ||
                        (tracks == 3 && order.size() > 1 && order[1] != kInstrumentDrum);
    mDrumTrack->SetStreakMeterOffset(beside ? mGuitarTrack->StreakMeterOffset() : *mDrumMeterOffset);
}

void TrackPanelDir::SetupGemSlot(int slot) {
    const auto scene = [&](const char* name) { return TryFind<RndDir>(MakeString(name, slot + 1)); };
    RndDir* const intro = scene("player_intro_%02d");
    RndDir* const help = scene("popup_help_%02d");
    RndDir* const feedback = scene("player_feedback_%02d");
    RndDir* const failed = scene("failed_feedback_%02d");
    for (RndDir* each : {intro, help, feedback, failed}) TellType(each, Message("reset"));

    const int tracks = static_cast<int>(mGemTracks.size());
    if (slot >= tracks) return;
    GemTrackDir& track = *mGemTracks[slot];
    track.SetPlace(slot, tracks);
    track.SetPlayerIntro(intro);
    track.SetPopup(help);
    track.SetPlayerFeedback(feedback);
    track.SetFailedFeedback(failed);
    track.SetupPlayerIntro();
    track.SetEndgameFeedback(scene("endgame_feedback_%02d"));
}

void TrackPanelDir::ChooseLayout() {
    const bool regular = TheRnd->GetAspect() == Rnd::kRegular || GameModeHas("is_tutorial");
    const char* const screen = regular ? "regular" : "wide";
    const int tracks = static_cast<int>(mGemTracks.size());
    SetConfiguration(FindObject(tracks == 0 ? MakeString("vocal_only_%s", screen)
                                            : MakeString("%d_player_%s", tracks, screen)));
}

// Above the others, or alone at the bottom.
void TrackPanelDir::SetupVocalTrack() {
    if (!Plays(kInstrumentVocals) || !mVocalTrack) return;
    mVocalTrack->SetPlace(!mGemTracks.empty(), false);
    mVocalTrack->SetEndgameFeedback(TryFind<RndDir>("endgame_feedback_vox"));
}

// At the top of the screen, unless the vocal track is there.
void TrackPanelDir::PlaceScoreboard(bool practice) {
    const bool below = Plays(kInstrumentVocals) && !mGemTracks.empty() && !mPerformanceMode;
    const float place = below ? 0 : 1;
    constexpr float kPracticePlace = 0.1f;
    Show(this, "scoreboard.grp", !practice);
    Show(this, "applause_meter.grp", !practice);
    ShowFrame(this, "bvc_overlay_to_top.tnm", practice ? kPracticePlace : place);
    if (practice) return;
    ShowFrame(this, "scoreboard_to_top.tnm", place);
    ShowFrame(this, "applause_meter_to_top.tnm", place);
}

void TrackPanelDir::SetupEffectSelectors(bool practice) {
    if (mGuitarTrack) mGuitarTrack->SetEffectSelector(practice ? nullptr : TryFind<RndDir>("guitar_effects"));
    if (mBassTrack) mBassTrack->SetEffectSelector(practice ? nullptr : TryFind<RndDir>("bass_effects"));
}

void TrackPanelDir::SetupCrowdMeter(bool practice) {
    if (!mCrowdMeter) return;
    const bool judged = !practice && !(mTrackPanel && mTrackPanel->GetNoCrowdMeter());
    mCrowdMeter->SetShowing(judged && GameModeHas("show_crowd_meter"));
    if (!judged) return mCrowdMeter->Disable();
    mCrowdMeter->Reset();
    mCrowdMeter->Enable();
    for (const auto& [instrument, name] : kInstrumentScenes)
        if (CrowdMeterIcon* icon = mCrowdMeter->Icon(instrument)) icon->SetShowing(Plays(instrument));
}

void TrackPanelDir::SetupPlayers() {
    const bool alone = mTrackPanel && mTrackPanel->GetNumPlayers() == 1;
    ForTracks([&](RovuTrack& track) { SetPlayerLocal(&track); });
    if (Plays(kInstrumentVocals) && mVocalTrack) mVocalTrack->UpdateConfiguration();
    ForTracks([&](RovuTrack& track) {
        if (mTrackPanel) track.CombineStreakMultipliers(alone);
        track.SetPerformanceMode(mPerformanceMode);
    });
}

// ---- As an object

void TrackPanelDir::Enter() {
    TrackPanelDirBase::Enter();
    if (!mCrowdMeter) return;
    mCrowdMeter->Reset();
    if (mTrackPanel) mCrowdMeter->SetTrackPanel(mTrackPanel);
}

void TrackPanelDir::SetTrackPanel(TrackPanelInterface* panel) {
    TrackPanelDirBase::SetTrackPanel(panel);
    if (!panel && mCrowdMeter) mCrowdMeter->SetTrackPanel(nullptr);
}

void TrackPanelDir::SyncObjects() {
    TrackPanelDirBase::SyncObjects();
    FindMissing(this, mMultiplierScene, "star_meter_multiplier");
    FindMissing(this, mMultiplierTrig, "star_multiplier_number.trig");
    FindMissing(this, mCrowdMeter, "crowd_meter");
    FindMissing(this, mEndingBonus, "ending_bonus");
    FindMissing(this, mDrumTrack, "drum");
    FindMissing(this, mBassTrack, "bass");
    FindMissing(this, mGuitarTrack, "guitar");
    FindMissing(this, mVocalTrack, "vocals");
    FindMissing(this, mScoreMeter, "applause_meter");
    FindMissing(this, mFirstGlow, "bandlogo_rival");
    FindMissing(this, mSecondGlow, "bandlogo");
    FindMissing(this, mScoreboard, "scoreboard");
    FindMissing(this, mBeatAnims, "beat_anims.grp");
}

void TrackPanelDir::SyncFields(Record& record, int) {
    for (const auto& [instrument, name] : kInstrumentScenes) record(mPlays[instrument]);
}
