// The vocal player's answers to scripts and to the other machines.
#include "core/MakeString.h"
#include "game/GameMode.h"
#include "game/Ruza.h"
#include "game/VocalPlayer.h"

#include <algorithm>
#include <iterator>
#include <utility>

namespace {

// Scripts from before the vocals had band energy and solos of their own kind still send these.
void Nothing(VocalPlayer&, Args) {}

} // namespace

const Messages<VocalPlayer> VocalPlayer::kMessages = {
    // Results
    {"num_stars", &VocalPlayer::GetNumStars},
    {"star_rating", &VocalPlayer::GetStarRating},
    {"get_hit_percentage", &VocalPlayer::GetHitPercentage},
    {"get_best_percentage", &VocalPlayer::GetBestPercentage},
    {"get_practice_hit_percentage", &VocalPlayer::GetPracticeHitPercentage},
    {"get_num_phrases",
     [](VocalPlayer& p, Args args) {
         return static_cast<float>(p.GetNumPhrases(args.Int(0), args.Int(1), args.Int(2)));
     }},
    {"enable_part_scoring", &VocalPlayer::EnablePartScoring},
    {"reset_scoring", &VocalPlayer::ResetScoring},
    {"get_vocal_part_bias", [](VocalPlayer& p) { return p.mPartBias; }},
    {"set_vocal_part_bias", [](VocalPlayer& p, Args args) { p.mPartBias = args.Float(0); }},

    // Autoplay
    {"auto_play", &VocalPlayer::IsAutoplay},
    {"set_auto_play", &VocalPlayer::SetAutoplay},
    {"set_spoofed", [](VocalPlayer& p, Args args) { p.mSpoofed = args.Bool(0); }},
    {"rotate_singer_autoplay_part", &VocalPlayer::RotateAutoplayPart},
    {"get_singer_autoplay_part",
     [](VocalPlayer& p, Args args) {
         const Singer* singer = p.GetSinger(args.Int(0));
         return singer ? singer->GetAutoplayToPart() : -1;
     }},
    {"rotate_singer_autoplay_variation_magnitude", &VocalPlayer::RotateAutoplayVariation},
    {"get_singer_autoplay_variation_magnitude",
     [](VocalPlayer& p, Args args) {
         const Singer* singer = p.GetSinger(args.Int(0));
         return singer ? singer->GetAutoplayVariationMagnitude() : -1;
     }},
    {"set_autoplay_offset",
     [](VocalPlayer& p, Args args) {
         for (const auto& singer : p.mSingers) singer->SetAutoplayOffset(args.Float(0));
     }},
    {"get_autoplay_offset",
     [](VocalPlayer& p) { return p.mSingers.empty() ? 0 : p.mSingers[0]->GetAutoplayOffset(); }},

    // Control
    {"toggle_overlay", &VocalPlayer::ToggleOverlay},
    {"set_tutorial_arrow", [](VocalPlayer& p, Args args) { p.mTutorialArrow = args.Bool(0); }},
    {"on_new_track", &VocalPlayer::HookupTrack},
    {"on_game_over", &VocalPlayer::OnGameOver},
    {"disable_controller", &VocalPlayer::OnDisableController},
    {"mic_client_mapping_done", &VocalPlayer::RefreshMics},

    // The tambourine
    {"tambourine_succeeding", [](VocalPlayer& p) { return p.mTambourine.IsSucceeding(); }},
    {"in_tambourine_phrase", &VocalPlayer::InTambourinePhrase},
    {"button_down", &VocalPlayer::OnButtonDown},
    {"button_up", &Nothing},
    {"midi_parser", &VocalPlayer::OnMidiParser},
    {"play_tambourine", [](VocalPlayer& p, Args args) { p.mTambourine.OnPlayTambourine(args.Sym(0)); }},

    // From the machine of the player's user
    {"remote_vocal_state", &VocalPlayer::RemoteVocalState},
    {"remote_phrase_over", &Nothing},
    {"remote_hit", [](VocalPlayer& p) { p.SetAutoplay(true); }},
    {"remote_penalize", [](VocalPlayer& p) { p.SetAutoplay(false); }},
    {"remote_score_phrase",
     [](VocalPlayer& p, Args args) {
         p.ShowPhraseResult(args.Int(0), UnpackBools(args.Int(1)), args.Bool(2));
     }},
    {"remote_tambourine_succeeding",
     [](VocalPlayer& p, Args args) {
         p.mTambourine.OnRemoteTambourineSucceeding(args.Bool(0), args.Int(1));
     }},
    {"remote_solo_end",
     [](VocalPlayer& p, Args args) { p.mTambourine.OnRemoteSoloEnd(args.Int(0), args.Int(1)); }},
    {"remote_hit_last_coda_gem",
     [](VocalPlayer& p) {
         p.mBand->LocalFinishedCoda(&p);
         p.Deploy();
     }},
    {"remote_blow_coda", [](VocalPlayer& p) { p.mBand->LocalBlowCoda(&p); }},
    {"remote_vocal_energy", &VocalPlayer::LocalEndgameEnergy},

    // What instruments answer
    {"in_star_mode", &Nothing},
    {"percent_hit", &Nothing},
    {"fill_star_power", &Nothing},
    {"empty_star_power", &Nothing},
    {"set_star_power", &Nothing},
    {"set_star_power_deploy_rate", &Nothing},
    {"set_star_power_phrase_boost", &Nothing},
    {"on_downbeat", &Nothing},
    {"set_auto_solo", &Nothing},
    {"toggle_solo_quantize", &Nothing},
    {"on_start_starpower", &Nothing},
    {"on_stop_starpower", &Nothing},
    {"refresh_track_buttons", &Nothing},
};
const Properties<VocalPlayer> VocalPlayer::kProperties;

// ---- Results

float VocalPlayer::GetNotesHitFraction() const {
    return mMeterCount ? mMeterSum / static_cast<float>(mMeterCount) : 0;
}

// Of one part, or of the best one that is scored.
template <class Value> float VocalPlayer::BestOfParts(int part, Value value) const {
    if (part != kAnyPart) return GetVocalPart(part) ? value(*mParts[part]) : 0;
    float best = 0;
    for (const auto& each : mParts)
        if (each->ScoringEnabled()) best = std::max(best, value(*each));
    return best;
}

float VocalPlayer::GetHitPercentage(int part) const {
    return GetVocalPart(part) ? mParts[part]->GetOverallPartHitPercentage() : 0;
}

float VocalPlayer::GetBestPercentage(int part) const {
    if (!mScoringActive) return 0;
    return BestOfParts(part, [](const VocalPart& each) { return each.GetOverallPartHitPercentage(); });
}

float VocalPlayer::GetPracticeHitPercentage(int part, int startTick, int endTick) const {
    if (mParts.empty()) return 0;
    std::vector<VocalPhrase> phrases;
    mParts[0]->Notes().GetPracticePhrases(phrases, startTick, endTick);
    return BestOfParts(part,
                       [&phrases](const VocalPart& each) { return each.GetPartHitPercentage(phrases); });
}

int VocalPlayer::GetNumPhrases(int startTick, int endTick, int part) const {
    if (mParts.empty()) return 0;
    std::vector<VocalPhrase> phrases;
    mParts[0]->Notes().GetPracticePhrases(phrases, startTick, endTick);
    return static_cast<int>(std::count_if(phrases.begin(), phrases.end(), [&](const VocalPhrase& phrase) {
        return std::any_of(mParts.begin(), mParts.end(), [&](const auto& each) {
            if (part != kAnyPart && part != each->Index()) return false;
            return each->Index() == 0 ? phrase.mSinging
                                      : each->Notes().HasNoteInRange(phrase.mTick, phrase.EndTick()) != -1;
        });
    }));
}

// ---- The tambourine

void VocalPlayer::OnMidiParser(Symbol event) {
    if (event == "tambourine_gem" && TheGameMode->Has("has_track")) Hud().TambourineNote();
}

// ---- Autoplay, for testing

void VocalPlayer::RotateAutoplayPart(int i) {
    Singer* singer = GetSinger(i);
    if (!singer) return;
    const int next = singer->GetAutoplayToPart() + 1;
    singer->SetAutoplayToPart(next < NumVocalParts() ? next : -1);
}

void VocalPlayer::RotateAutoplayVariation(int i) {
    constexpr float kStep = 0.2f, kMost = 2.1f;
    Singer* singer = GetSinger(i);
    if (!singer) return;
    const float next = singer->GetAutoplayVariationMagnitude() + kStep;
    singer->SetAutoplayVariationMagnitude(next > kMost ? 0 : next);
}

float VocalPlayer::UpdateOverlay(RndOverlay* overlay, float y) {
    overlay->Clear();
    overlay->SetLines(NumSingers());
    for (const auto& singer : mSingers)
        overlay->Print(MakeString("pitch %.1f  target %.1f  energy %.2f  score %.2f  part %d\n",
                                  singer->GetFrameMicPitch(), singer->GetFrameTargetPitch(),
                                  singer->GetFrameMicEnergy(), singer->GetFrameScore(),
                                  singer->GetAssignedPart()));
    return y;
}

// ---- Other machines

int PackFloats(const std::vector<float>& values, float low, float high) {
    unsigned packed = 0;
    for (size_t i = 0; i < values.size() && i < 4; ++i) {
        const float value = values[i] > low ? std::min(values[i], high) : low; // no number counts as low
        packed |= static_cast<unsigned>(255 * (value - low) / (high - low)) << 8 * i;
    }
    return static_cast<int>(packed);
}

std::vector<float> UnpackFloats(int packed, float low, float high) {
    std::vector<float> values;
    for (int i = 0; i < 4; ++i)
        values.push_back(low + (high - low) * static_cast<float>(packed >> 8 * i & 0xFF) / 255);
    return values;
}

int PackBools(const std::vector<bool>& flags) {
    int packed = 0;
    for (size_t i = 0; i < flags.size() && i < 4; ++i) packed |= flags[i] << 8 * i;
    return packed;
}

std::vector<bool> UnpackBools(int packed) {
    std::vector<bool> flags;
    for (int i = 0; i < 4; ++i) flags.push_back(packed >> 8 * i & 0xFF);
    return flags;
}

void VocalPlayer::SendVocalState(float now) {
    if (IsNet() || now < mNextPacketMs) return;
    std::vector<float> detunes, meters;
    std::vector<bool> singing;
    for (const auto& singer : mSingers) {
        detunes.push_back((singer->GetFrameMicPitch() - singer->GetFrameTargetPitch()) / mConfig.mMaxDetune);
        singing.push_back(singer->GetFrameMicPitch() != 0);
    }
    for (const auto& part : mParts) meters.push_back(part->FramePhraseMeterFrac());
    HandleType(Message("send_vocal_state", PackFloats(detunes, -1, 1), PackBools(singing),
                       PackFloats(meters, 0, 1)));
    mNextPacketMs = now + mConfig.mPacketMs;
}

void VocalPlayer::RemoteVocalState(int detune, int singing, int meter) {
    const std::vector<float> detunes = UnpackFloats(detune, -1, 1), meters = UnpackFloats(meter, 0, 1);
    const std::vector<bool> sings = UnpackBools(singing);
    for (int i = 0; i < NumSingers() && i < 4; ++i) {
        mSingers[i]->SetIsSinging(sings[i]);
        mSingers[i]->Detune(detunes[i]);
    }
    for (int i = 0; i < NumVocalParts() && i < 4; ++i) mParts[i]->SetRemotePhraseMeterFrac(meters[i]);
}

// The venue answers how loud they sing.
void VocalPlayer::PollFinale() {
    constexpr float kLevels[] = {0.08f, 0.25f, 0.5f};
    if (mEndgameLevel < 0) return;
    float loudest = 0;
    for (const auto& singer : mSingers) loudest = std::max(loudest, singer->GetFrameMicEnergy());
    const int level =
        static_cast<int>(std::upper_bound(std::begin(kLevels), std::end(kLevels), loudest) - kLevels);
    if (level == std::exchange(mEndgameLevel, level)) return;
    LocalEndgameEnergy(level);
    HandleType(Message("send_vocal_energy", level));
}

void VocalPlayer::LocalEndgameEnergy(int level) {
    constexpr const char* kMessageNames[] = {"endgame_vocals_none", "endgame_vocals_low",
                                             "endgame_vocals_medium", "endgame_vocals_high"};
    if (Yrn::Object* world = TheVenue->GetWorld())
        world->Offer(Message(kMessageNames[level >= 0 && level < 3 ? level : 3]));
}
