#include "hud/H2HTrackPanelDir.h"

#include "core/MakeString.h"
#include "core/Record.h"
#include "game/GameMode.h"
#include "hud/CrowdMeterIcon.h"
#include "hud/EndingBonus.h"
#include "hud/VocalTrackDir.h"
#include "render/EventTrigger.h"
#include "render/Rnd.h"
#include "ui/UILabel.h"

namespace {
constexpr int kH2HTrackPanelDirRevision = 1; // 1: whether singers duel is not stored
}

const Messages<H2HTrackPanelDir> H2HTrackPanelDir::kMessages = {};

template <int Index>
bool H2HTrackPanelDir::SyncNet(H2HTrackPanelDir& self, DataNode& value, DataArray* path, int index,
                               PropOp op) {
    static const Symbol kNet("simulated_net");
    bool net = false;
    RndDir* const track = self.mPlayers[Index].scene;
    if (const DataNode* now = track ? track->TryProperty(kNet) : nullptr) net = now->LiteralInt() != 0;
    const bool found = PropSync(net, value, path, index, op);
    if (track && op == kPropSet) track->SetProperty(kNet, DataNode(static_cast<int>(net)));
    return found;
}

const Properties<H2HTrackPanelDir> H2HTrackPanelDir::kProperties = {
    {"test_score", &H2HTrackPanelDir::mTestScore},
    {"track_0_net", &SyncNet<0>},
    {"track_1_net", &SyncNet<1>},
    {"instrument", &H2HTrackPanelDir::mInstrument},
    {"vocal_game", &H2HTrackPanelDir::mVocalGame},
};

template <class F> void H2HTrackPanelDir::ForTracks(F function) {
    for (Player& player : mPlayers)
        if (RovuTrack* track = player.Track()) function(*track);
}

int H2HTrackPanelDir::PlayerOf(const RovuTrack* track) const {
    for (int i = 0; i < kPlayers; ++i)
        if (track && mPlayers[i].Track() == track) return i;
    return -1;
}

// ---- The two tracks

void H2HTrackPanelDir::ConfigureTracks() {
    SetGemTracks({});
    mPerformanceMode = ModifierActive("performance_mode");
    if (mTrackPanel) {
        const std::vector<TrackInstrument> order = mTrackPanel->GetTrackOrder(false);
        mVocalGame = !order.empty() && order[0] == kInstrumentVocals;
    }
    for (int i = 0; i < kPlayers; ++i)
        mPlayers[i].scene = TryFind<RndDir>(MakeString(mVocalGame ? "track_%d_vox" : "track_%d", i));
    mScoreMeter = TryFind<RndDir>(mVocalGame ? "head2head_meter_vox" : "head2head_meter");
    TakeInstrument();
    for (int i = 0; i < kPlayers; ++i) {
        if (mVocalGame)
            ConfigureVocalTrack(i);
        else
            ConfigureGemTrack(i);
    }
    ForTracks([&](RovuTrack& track) { track.SetPerformanceMode(mPerformanceMode); });
    ChooseLayout();
    mManyGemTracks = false;
    if (!mVocalGame) UpdateTrackSpeed();
}

void H2HTrackPanelDir::TakeInstrument() {
    if (mVocalGame) {
        mInstrument = "vocals";
        return;
    }
    const RovuTrack *const first = mPlayers[0].Track(), *const second = mPlayers[1].Track();
    if (first && second && first->Instrument() == second->Instrument()) mInstrument = first->Instrument();
}

void H2HTrackPanelDir::ConfigureGemTrack(int player) {
    auto* const track = dynamic_cast<GemTrackDir*>(mPlayers[player].scene.Ptr());
    if (!track) return;
    track->SetPlace(player, kPlayers);
    mGemTracks.push_back();
    mGemTracks.back() = track;
    track->CombineStreakMultipliers(true);
    track->SetPopup(TryFind<RndDir>(MakeString("popup_help_%02d", player + 1)));
    RndDir* const feedback = TryFind<RndDir>(MakeString("player_feedback_%02d", player + 1));
    track->SetPlayerFeedback(feedback);
    if (feedback) feedback->SetShowing(true);

    const Symbol instrument = track->Instrument();
    const bool hasEffects = instrument != "drum" && (!TheGameMode || TheGameMode->Has("has_instrument_fx"));
    const char* const effects = instrument == "bass" ? "bass_fx_%d" : "guitar_fx_%d";
    track->SetEffectSelector(hasEffects ? TryFind<RndDir>(MakeString(effects, player)) : nullptr);
    SetPlayerLocal(track);
}

void H2HTrackPanelDir::ConfigureVocalTrack(int player) {
    auto* const track = dynamic_cast<VocalTrackDir*>(mPlayers[player].scene.Ptr());
    if (!track) return;
    track->SetPlace(player == 0, true);
    track->UpdateConfiguration();
    if (RndDir* feedback = track->PlayerFeedback()) feedback->SetShowing(true);
    track->CombineStreakMultipliers(true);
    track->SetPlayerIntro(nullptr);
    TellType(TryFind<RndDir>(MakeString("player_feedback_%02d", player + 1)), Message("reset"));
    TellType(TryFind<RndDir>(MakeString("popup_help_%02d", player + 1)), Message("reset"));
}

void H2HTrackPanelDir::ChooseLayout() {
    const char* const screen = TheRnd->GetAspect() == Rnd::kRegular ? "" : "_wide";
    SetConfiguration(FindObject(MakeString("score_duel%s%s", screen, mVocalGame ? "_vox" : "")));
}

// ---- The course of a song

void H2HTrackPanelDir::Reset() {
    ResetAll();
    TellType(TryFind<RndDir>("head2head_meter"), Message("reset"));
    TellType(TryFind<RndDir>("head2head_meter_vox"), Message("reset"));
    SetScoreDiff(0, nullptr);
    for (Player& player : mPlayers)
        if (player.bonus) player.bonus->Reset();
    if (!mVocalGame) UpdateTrackSpeed();
    mPendingSolo = Solo();
    if (mTrackPanel && mTrackPanel->InGame()) {
        ScaleMeter(mScoreMeter, mTrackPanel->MaxDeltaPoints(), mTrackPanel->GetTieWindow());
        SetupH2HIcons(0, mFirstGlow);
        SetupH2HIcons(1, mSecondGlow);
    }
    ResetPauseCountIn();
}

void H2HTrackPanelDir::SetupH2HIcons(int player, RndDir* icon) {
    RovuTrack* const track = mPlayers[player].Track();
    if (!track) return;
    Tell(icon, Message("reset"));
    Tell(icon, Message("set_icon", track->GetTrackIcon()));
    Tell(icon, Message("arrow_hide"));
    if (track->Parent())
        track->Parent()->SetUserNameLabel(this, MakeString("player_name_%02d.lbl", player + 1));
}

void H2HTrackPanelDir::ResetAll() {
    Fire(this, "reset_all.trig");
    ForTracks([](RovuTrack& track) { track.Retract(true); });
    ForTracks([](RovuTrack& track) { track.Reset(); });
}

void H2HTrackPanelDir::PlayIntro() {
    Fire(this, "intro.trig");
    ForTracks([](RovuTrack& track) { track.PlayIntro(); });
}

void H2HTrackPanelDir::ShowSolo(const Solo& solo) {
    if (RovuTrack* track = mPlayers[solo.player].Track()) track->SoloEnd(solo.bonus, solo.award);
}

void H2HTrackPanelDir::SoloEnd(TrackHud& track, int bonus, Symbol award) {
    const Solo solo{PlayerOf(dynamic_cast<RovuTrack*>(&track)), bonus, award};
    if (solo.player == -1) return;
    if (mPendingSolo.player == -1) {
        mPendingSolo = solo;
        return;
    }
    ShowSolo(mPendingSolo);
    ShowSolo(solo);
    mPendingSolo = Solo();
    if (mVocalGame) ForTracks([](RovuTrack& each) { each.SetTambourine(false); });
}

// ---- The end

EndingBonus* H2HTrackPanelDir::GetIndivEndingBonus(RovuTrack* track) {
    const int player = PlayerOf(track);
    return mVocalGame || player == -1 ? nullptr : mPlayers[player].bonus.Ptr();
}

void H2HTrackPanelDir::Coda() {
    if (!mVocalGame) {
        Fire(this, "enter_coda.trig");
        for (Player& player : mPlayers)
            if (player.bonus) player.bonus->Start();
    }
    ForTracks([](RovuTrack& track) { track.EnterCoda(); });
}

void H2HTrackPanelDir::CodaEnd() {
    for (Player& player : mPlayers)
        if (player.bonus && !mVocalGame) player.bonus->CodaEnd();
}

void H2HTrackPanelDir::H2HCodaSuccess(RovuTrack* track) {
    const int player = PlayerOf(track);
    if (!mVocalGame && player != -1) Fire(this, MakeString("bre_success_p%02d.trig", player + 1));
}

void H2HTrackPanelDir::GameOver() {
    Fire(this, "game_over.trig");
    Fire(mFirstGlow, "glow_stop.trig");
    Fire(mSecondGlow, "glow_stop.trig");
    ForTracks([](RovuTrack& track) { track.GameOver(); });
}

// ---- As an object

void H2HTrackPanelDir::SyncObjects() {
    TrackPanelDirBase::SyncObjects();
    FindMissing(this, mPlayers[0].bonus, "ending_bonus_p01");
    FindMissing(this, mPlayers[1].bonus, "ending_bonus_p02");
    FindMissing(this, mFirstGlow, "icon_01");
    FindMissing(this, mSecondGlow, "icon_02");
}

void H2HTrackPanelDir::Save(BinStream& stream) {
    stream << kH2HTrackPanelDirRevision;
    TrackPanelDirBase::Save(stream);
}

void H2HTrackPanelDir::PreLoad(BinStream& stream) {
    Record record(stream, Record::kLoad);
    const int revision = record.Revision(kH2HTrackPanelDirRevision);
    TrackPanelDirBase::PreLoad(stream);
    PushRev(revision);
}

void H2HTrackPanelDir::PostLoad(BinStream& stream) {
    const int revision = PopRev();
    TrackPanelDirBase::PostLoad(stream);
    if (revision == 0 && OwnsRecord()) stream >> mVocalGame;
}
