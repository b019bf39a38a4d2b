// The instrument player's answers to scripts and to the other machines, and the practice mode's pitch shift.
#include "beatmatch/MasterAudio.h"
#include "core/DataUtl.h"
#include "game/GemPlayer.h"
#include "game/GuitarFx.h"
#include "game/RovuPerformer.h"
#include "game/Ruza.h"
#include "synth/FxSends.h"
#include "synth/Synth.h"

const Messages<GemPlayer> GemPlayer::kMessages = {
    // Results
    {"score", &GemPlayer::GetScore},
    {"num_stars", &GemPlayer::GetNumStars},
    {"star_rating", &GemPlayer::GetStarRating},
    {"percent_hit", &GemPlayer::OnGetPercentHit},
    {"percent_hit_gems", &GemPlayer::OnGetPercentHitSlots},
    {"percent_hit_gems_practice", &GemPlayer::OnGetPercentHitGemsPractice},
    {"num_gems_practice", // that count there
     [](GemPlayer& p, Args args) {
         return p.CountGemsPractice(args.Int(0), args.Float(1), args.Float(2)).mAll;
     }},
    {"get_notes_hit_fraction", &GemPlayer::GetNotesHitFraction},
    {"get_gem_count", &GemPlayer::GetNumNotes},
    {"get_gem_result", [](GemPlayer& p, Args args) { return p.mGems.GetHit(args.Int(0)); }},
    {"get_gem_is_sustained", &GemPlayer::OnGetGemIsSustained},
    {"print_hopo_stats", [](GemPlayer&) {}},

    // The game
    {"win", [](GemPlayer& p, Args args) { p.mBand->MainPerformer()->WinGame(args.Int(0)); }},
    {"lose", [](GemPlayer& p) { p.mBand->MainPerformer()->LoseGame(); }},
    {"on_game_over",
     [](GemPlayer& p) {
         if (!TheSetlist->SongEndsWithEndgameSequence()) p.DisableController();
     }},
    {"on_new_track", &GemPlayer::HookupTrack},
    {"on_start_starpower", [](GemPlayer&) {}},
    {"on_stop_starpower", [](GemPlayer&) {}},

    // Control
    {"disable_controller", &GemPlayer::DisableController},
    {"auto_play", &GemPlayer::IsAutoplay},
    {"set_auto_play", &GemPlayer::SetAutoplay},
    {"set_auto_play_error", [](GemPlayer& p, Args args) { p.mMatcher->SetAutoplayError(args.Int(0)); }},
    {"set_whammystarpowerenabled", [](GemPlayer& p, Args args) { p.mWhammyEnergyEnabled = args.Bool(0); }},
    {"set_mercuryswitchenabled", [](GemPlayer& p, Args args) { p.mTiltDeployEnabled = args.Bool(0); }},
    {"refresh_track_buttons", &GemPlayer::OnRefreshTrackButtons},
    {"update_guitar_fx",
     [](GemPlayer& p) { p.LocalSetGuitarFx(DataVariable("test_guitar_fx").LiteralInt()); }},

    // Fills and the coda
    {"disable_fills_deploy_rovu_energy", [](GemPlayer& p) { p.mBehavior.SetFillsDeployRovuEnergy(false); }},
    {"enable_fills_deploy_rovu_energy", [](GemPlayer& p) { p.mBehavior.SetFillsDeployRovuEnergy(true); }},
    {"enable_fills", &GemPlayer::EnableFills},
    {"disable_fills", &GemPlayer::DisableFills},
    {"are_fills_forced", &GemPlayer::AreFillsForced},
    {"force_fill",
     [](GemPlayer& p, Args args) {
         p.mFillsForced = args.Bool(0);
         p.mMatcher->ForceFill(p.mFillsForced);
     }},
    {"toggle_no_fills", &GemPlayer::ToggleNoFills},
    {"set_fill_audio", [](GemPlayer& p, Args args) { p.mMatcher->SetFillAudio(args.Bool(0)); }},
    {"set_alternate_fill_mapping",
     [](GemPlayer& p, Args args) {
         if (p.mController) p.mController->UseAlternateMapping(args.Bool(0));
     }},
    {"in_freestyle_section", &GemPlayer::InFillNow},
    {"reset_coda_points", &GemPlayer::ResetCodaPoints},

    // From the machine of the player's user
    {"remote_hit", &GemPlayer::OnRemoteHit},
    {"remote_penalize", &GemPlayer::OnRemotePenalize},
    {"remote_whammy", &GemPlayer::OnRemoteWhammy},
    {"remote_guitar_fx", &GemPlayer::LocalSetGuitarFx},
    {"remote_miss_noises", [](GemPlayer& p, Args args) { p.mAnnoying = args.Bool(0); }},
    {"remote_fill", [](GemPlayer&) {}},
    {"remote_fill_hit", &GemPlayer::OnRemoteFillHit},
    {"remote_coda_hit", &GemPlayer::OnRemoteCodaHit},
    {"remote_hit_last_coda_gem",
     [](GemPlayer& p, Args args) {
         p.mCodaPoints = RemotePoints(args.Int(0));
         p.mBand->LocalFinishedCoda(&p);
     }},
    {"remote_blow_coda", [](GemPlayer& p) { p.mBand->LocalBlowCoda(&p); }},
    {"remote_solo_start", &GemPlayer::LocalSoloStart},
    {"remote_solo_hit", [](GemPlayer& p, Args args) { p.Hud().SoloHit(std::clamp(args.Int(0), 0, 100)); }},
    {"remote_solo_end",
     [](GemPlayer& p, Args args) {
         p.LocalSoloEnd(std::clamp(args.Int(0), 0, 100), std::clamp(args.Int(1), 0, p.GetNumNotes()));
     }},
    {"remote_finale_hit", &GemPlayer::LocalFinaleSwing},
};
const Properties<GemPlayer> GemPlayer::kProperties;

// ---- Statistics

namespace {

// A share that no gem has part in is 0.
int Percent(int part, int all) { return all ? 100 * part / all : 0; }

} // namespace

int GemPlayer::OnGetPercentHit() const { return Percent(GetTotalHits(), GetNumNotes()); }

int GemPlayer::OnGetPercentHitSlots(int lanes) const {
    int hit = 0, all = 0;
    for (int gem = 0; gem < GetNumNotes(); ++gem) {
        if (Gem(gem).mSlots != static_cast<uint8_t>(lanes)) continue;
        ++all;
        hit += mGems.GetHit(gem);
    }
    return Percent(hit, all);
}

// Whatever lies under a fill that was played freely counts neither way.
Player::HitCount GemPlayer::CountGemsPractice(int slot, float startMs, float endMs) const {
    HitCount count;
    for (int gem = 0; gem < GetNumNotes(); ++gem) {
        const GameGem& note = Gem(gem);
        const float end = note.mMs + (note.mIgnoreDuration ? 0.0f : static_cast<float>(note.mDurationMs));
        if (!note.PlayableBy(slot) || note.mMs < startMs || end >= endMs) continue;
        if (mGems.GetIgnored(gem) && !mGems.GetHit(gem)) continue;
        ++count.mAll;
        count.mHit += mGems.GetHit(gem);
    }
    return count;
}

float GemPlayer::OnGetPercentHitGemsPractice(int slot, float startMs, float endMs) const {
    const HitCount count = CountGemsPractice(slot, startMs, endMs);
    return count.mAll ? 100 * static_cast<float>(count.mHit) / static_cast<float>(count.mAll) : 0;
}

bool GemPlayer::OnGetGemIsSustained(int gem) const {
    return gem >= 0 && gem < GetNumNotes() && IsSustained(gem);
}

Player::HitCount GemPlayer::CountHopos() const {
    HitCount count;
    for (int gem = 0; gem < GetNumNotes(); ++gem) {
        count.mHit += mGems.GetHopoed(gem);
        count.mAll += Gem(gem).mNoStrum && mGems.GetEncountered(gem);
    }
    return count;
}

// A kick that was first missed and then hit counts as hit.
Player::HitCount GemPlayer::CountKicks() const {
    constexpr int kKick = 0;
    HitCount count;
    for (int gem = 0; gem < GetNumNotes(); ++gem) {
        if (!Gem(gem).HasSlot(kKick) ||
            !mGems.Is(gem, GemStatus::kHit | GemStatus::kMissed | GemStatus::kPassed))
            continue;
        ++count.mAll;
        count.mHit += mGems.GetHit(gem);
    }
    return count;
}

// ---- Other machines

// The player's track here roughly follows: after a hit its gems play by themselves, after a miss they go by.
void GemPlayer::OnRemoteHit(int streak, int score, float crowd) {
    SetAutoplay(true);
    mMatcher->AutoplayCoda(false);
    TakeRemoteResult(streak, score, crowd);
}

void GemPlayer::OnRemotePenalize(int streak, int score, float crowd) {
    SetAutoplay(false);
    TakeRemoteResult(streak, score, crowd);
}

void GemPlayer::TakeRemoteResult(int streak, int score, float crowd) {
    SetRemoteStreak(streak);
    UpdateScore(score);
    RemoteUpdateCrowd(std::clamp(crowd, -1.0f, 1.0f));
}

void GemPlayer::OnRemoteCodaHit(int points, int lane) {
    if (lane < 0 || lane >= kNumLanes) return;
    mCodaPoints = RemotePoints(points);
    Mixer().FillSwing(GetTrackNum(), 0, lane, mMatcher->GetTick(), true, false);
}

void GemPlayer::OnRemoteFillHit(int lane, int fillHits, bool inCoda) {
    if (lane < 0 || lane >= kNumLanes) return;
    mFillHits = std::clamp(fillHits, 0, mCrashFillReadyHits + 1); // more show nothing
    SetAutoplay(true);
    LocalShowFillHit(lane, 0, inCoda);
}

void GemPlayer::OnRemoteWhammy(float value) {
    mWhammy = std::clamp(value, -1.0f, 1.0f);
    mMatcher->SetPitchBend(GetTrackNum(), mWhammy, true);
}

void GemPlayer::OnRefreshTrackButtons() {
    const int held = mController ? mController->GetFretButtons() : 0;
    for (int lane = 0; lane < kNumLanes; ++lane) Display().SetFretButtonPressed(lane, HasSlot(held, lane));
}

// ---- Practice

FxSendPitchShift* GemPlayer::GetPitchShift() {
    if (!mPitchShift && TheSynth) {
        mPitchShift = TheSynth->CreatePitchShift(1, kSendAll);
        mPitchShift->SetNextSend(SongOutput());
    }
    return mPitchShift;
}

// Who practises alone hears no other instrument.
void GemPlayer::SetPitchShiftRatio(float ratio) {
    constexpr float kSilent = -96;
    if (FxSendPitchShift* shift = GetPitchShift()) shift->SetPitchShift(ratio);
    Stream* stream = Mixer().GetStream();
    if (!stream) return;
    const bool all = TheTeacher->PlayAllTracks();
    for (int i = 0; i < stream->GetNumChanParams(); ++i) stream->SetVolume(i, all ? 0 : kSilent);
    std::vector<int> own;
    Mixer().FillChannelList(own, GetTrackNum());
    for (int channel : own) stream->SetVolume(channel, 0);
}
