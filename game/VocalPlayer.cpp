#include "game/VocalPlayer.h"

#include "beatmatch/BeatMaster.h"
#include "beatmatch/MasterAudio.h"
#include "beatmatch/MidiParserMgr.h"
#include "beatmatch/TimeConversion.h"
#include "core/Config.h"
#include "core/Task.h"
#include "core/TempoMap.h"
#include "game/Game.h"
#include "game/GameConfig.h"
#include "game/GameMode.h"
#include "game/Ruza.h"
#include "game/SongMgr.h"
#include "platform/Events.h"
#include "synth/Mic.h"
#include "synth/Synth.h"
#include "synth/WiiFX.h"
#include "system/JoypadMsgs.h"
#include "system/PlatformMgr.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr int kGoodRating = 4;
constexpr float kCentsASemitone = 100;

std::vector<float> Floats(const char* key) {
    const DataArray& config = ScoringBlock("vocals", key);
    std::vector<float> values;
    for (int i = 1; i < config.Size(); ++i) values.push_back(config.Float(i));
    return values;
}

} // namespace

VocalPlayer::Config::Config(int difficulty)
    : mPitchMargin(VocalValue("pitch_margin", difficulty)), mPartMultipliers(Floats("part_score_multiplier")),
      mRatingThresholds(Floats("rating_thresholds")) {
    const DataArray& config = ScoringBlock("vocals");
    mWrappingMargin = config.FindFloat("track_wrapping_margin");
    mDeploymentMs = config.FindFloat("freestyle_deployment_time");
    mMaxDetune = config.FindFloat("max_detune");
    mPacketMs = config.FindFloat("packet_period");
}

VocalPlayer::VocalPlayer(RovuUser* user, BeatMaster* conductor, Ruza* band, int track, int singers)
    : Player(user, conductor, band, track), mConfig(user->GetDifficulty()),
      mPhraseValue(static_cast<int>(VocalValue("phrase_value", user->GetDifficulty()))),
      mTuning(TheSongMgr->TuningOffset(TheSetlist->Song()) / kCentsASemitone),
      mOverlay(RndOverlay::Find("vocalplayer", true)) {
    for (int i = 0; i < singers; ++i) mSingers.push_back(std::make_unique<Singer>(*this, i));
    SetTypeDef(SystemConfig("player", "handlers"));
    const MidiParserMgr* parsers = conductor->GetMidiParserMgr();
    for (const char* name : {"tambourine", "play_tambourine"})
        if (MidiParser* parser = parsers ? parsers->GetParser(name) : nullptr) parser->AddSink(this);
    JoypadSubscribe(this);
    if (TheSynth) TheSynth->GetMicClientMapper()->AddSink(this, MicClientMappingDoneMsg::Type());
    mOverlay->SetCallback(this);
}

VocalPlayer::~VocalPlayer() {
    KeepControllerAwake(false);
    JoypadUnsubscribe(this);
    mOverlay->SetCallback(nullptr);
}

void VocalPlayer::ConfigureBehavior() {
    mBehavior.SetStreakType(GetUser()->GetTrackSym());
    mBehavior.SetMaxMultiplier(4);
}

float VocalPlayer::GetCompensatedTime(float ms) const { return ms + GetSyncOffset(); }

// ---- The life of a song

void VocalPlayer::SetTrack(int track) {
    Mixer().ChangeTrack(GetUserGuid(), GetTrackNum(), track);
    Player::SetTrack(track);
    if (IsNet() || mSpoofed) Mixer().SetNonmutable(track);
}

void VocalPlayer::PostLoad() {
    for (int i = 0; i < TheSongDB->GetVocalNoteListCount(); ++i)
        mParts.push_back(std::make_unique<VocalPart>(*this, i, *TheSongDB->GetVocalNoteList(i)));
    mStats.SetVocalSingerAndPartCounts(NumSingers(), NumVocalParts());
    for (const auto& singer : mSingers) singer->PostLoad(NumVocalParts());
    CountScorablePhrases();
    mTambourine.PostLoad();
}

// All parts have the same phrases; one that anybody sings counts.
void VocalPlayer::CountScorablePhrases() {
    if (mParts.empty()) return;
    const size_t phrases = mParts[0]->Notes().Phrases().size();
    for (size_t i = 0; i < phrases; ++i)
        mScorablePhrases += std::any_of(mParts.begin(), mParts.end(), [i](const auto& part) {
            return !part->IsEmptyPhrase(static_cast<int>(i));
        });
}

// The multipliers of an unbroken streak are 1, 2, 3 and then 4 for each phrase.
int VocalPlayer::GetBaseMaxStreakPoints() const {
    const int n = mScorablePhrases;
    return mPhraseValue * (n < 3 ? n * (n + 1) / 2 : 4 * n - 6);
}

void VocalPlayer::Start() {
    HookupTrack();
    mPlaying = true;
    SetAutoplay(GetUser()->IsAutoplay());
    EnableController();
    TheWiiFX.SetFX(kFXCore0, WiiFX::kReverb);
}

void VocalPlayer::HookupTrack() {
    if (!TheTrackPanel->IsEntered()) return;
    mTrack = GetUser()->GetTrack();
    const auto endOf = [](const VocalPhrase* phrase) {
        return phrase ? phrase->mMs + phrase->mDurationMs : 0;
    };
    GetTrackDisplay().Restart(this, endOf(CurrentPhrase()), endOf(GetNextPhraseMarker()));
    Hud().CanChat(mCanChat);
}

void VocalPlayer::ResetSong() {
    mNextPacketMs = mMeterSum = mScoringStartMs = 0;
    mNextPartCount = mMeterCount = 0;
    mEndgameLevel = -1;
    mTambourine.Reset();
}

void VocalPlayer::Restart() {
    for (const auto& part : mParts) part->Jump(0);
    for (const auto& singer : mSingers) singer->Restart();
    mTambourine.LeaveSection();
    ResetSong();
    Mixer().SetVocalFailFader(0);
    Mixer().SetVocalDuckFader(0);
    KeepControllerAwake(true);
    Hud().CanChat(mCanChat);
    Player::Restart();
    mStats.SetVocalSingerAndPartCounts(NumSingers(), NumVocalParts());
}

void VocalPlayer::Jump(float ms, bool) {
    for (const auto& part : mParts) part->Jump(ms);
    for (const auto& singer : mSingers) singer->Jump();
    ResetSong();
    ResetScoring();
    GetTrackDisplay().RebuildHUD();
}

void VocalPlayer::SetPaused(bool paused) {
    mPlaying = !paused;
    KeepControllerAwake(!paused);
    if (paused && (!IsFinished() || ThePlatformMgr.IsHomeMenuShown())) mStats.mPausedBySystemUI = true;
}

void VocalPlayer::OnGameOver() {
    mPlaying = false;
    mTambourine.Silence();
    if (!IsNet() && TheSetlist->SongEndsWithEndgameSequence()) mEndgameLevel = 0;
}

void VocalPlayer::EnableController() {
    for (const auto& singer : mSingers) singer->EnableController();
    KeepControllerAwake(true);
}

void VocalPlayer::OnDisableController() {
    for (const auto& singer : mSingers) singer->DisableController();
    KeepControllerAwake(false);
}

// A singer presses no button for minutes.
void VocalPlayer::KeepControllerAwake(bool awake) {
    if (!IsNet()) JoypadKeepAlive(GetUser()->GetPad(), awake && !TheGameMode->InMode("jukebox"));
}

// Leaving a microphone stops it, so that must come before another singer takes it over.
void VocalPlayer::RefreshMics() {
    for (Player* player : TheGame->GetActivePlayers())
        if (auto* vocals = dynamic_cast<VocalPlayer*>(player))
            for (const auto& singer : vocals->mSingers) singer->LeaveMic();
    for (const auto& singer : mSingers) singer->RefreshMic();
}

void VocalPlayer::SetAutoplay(bool autoplay) {
    mAutoplay = autoplay;
    GetUser()->SetAutoplay(autoplay);
    for (int i = 0; i < NumSingers(); ++i) mSingers[i]->SetAutoplayToPart(autoplay ? i : -1);
}

void VocalPlayer::UpdateVocalStyle() {
    GetTrackDisplay().SetVocalStyle(GetUser()->GetGameplayOptions()->GetVocalStyle());
}

void VocalPlayer::ClearScoreHistories() {
    for (const auto& singer : mSingers) singer->ClearScoreHistories();
}

// A saved singer returns with the first phrase that begins after the usual time.
void VocalPlayer::LocalSetEnabledState(EnabledState state, int tick, RovuUser* by) {
    Player::LocalSetEnabledState(state, tick, by);
    if (state != kPlayerSaved) {
        mBand->GetCapturer().Enabled(this, GetTrackNum(), tick, state == kPlayerEnabled);
    } else if (!mParts.empty()) {
        const auto& phrases = mParts[0]->Notes().Phrases();
        const auto next = std::find_if(phrases.begin(), phrases.end(), [this](const VocalPhrase& phrase) {
            return phrase.mMs >= GetEnableMs();
        });
        if (next != phrases.end()) SetEnableMs(next->mMs);
        mScoringStartMs = GetEnableMs();
        GetTrackDisplay().RebuildHUD();
    }
    Mixer().SetVocalState(state == kPlayerEnabled || state == kPlayerDisconnected);
}

// ---- A frame

void VocalPlayer::Poll(float ms, const SongPos& position) {
    if (IsLost()) return;
    if (!mTrack || mParts.empty() || TheGame->IsPaused()) return Player::Poll(ms, position);
    const float now = GetCompensatedTime(ms);
    const bool wasFreestyle = InFreestyleSection();
    UpdateScoringActive(now);
    UpdateTuning(ms);
    PollParts(now);
    if (wasFreestyle && !InFreestyleSection())
        for (const auto& singer : mSingers) singer->ClearFreestyleDeployment();
    PollSingers(now);
    PollFinale();
    if (!mSingers.empty()) mTambourine.PollTambourine(now, mSingers[0]->GetFrameMicEnergy());
    AssignParts(now);
    ShowSingers(now);
    DeployBySinging(now);
    for (const auto& part : mParts) part->AfterPoll(now);
    SendVocalState(now);
    if (mParts[0]->AtPhraseEnd(now)) HandlePhraseEnd();
    PollChat();
    Player::Poll(ms, position);
}

void VocalPlayer::UpdateScoringActive(float now) {
    constexpr float kGraceMs = 100;
    const std::optional<ExtentMs> section = SongSectionOnly();
    mScoringActive = !section || (now > section->start + kGraceMs && now < section->end + kGraceMs);
}

std::optional<ExtentMs> VocalPlayer::SongSectionOnly() const {
    if (!TheGameMode->Has("has_song_sections")) return std::nullopt;
    return TheGame->AdjustForVocalPhrases(TheGameConfig->GetPracticeBounds());
}

// The chart may retune the song as it goes; until it does, the catalogue tells.
void VocalPlayer::UpdateTuning(float ms) {
    constexpr float kMaxCents = 50;
    const float offset = TheSongDB->GetPitchOffsetForTick(WholeTick(MsToTick(ms)));
    if (std::abs(offset) <= kMaxCents) mTuning = offset / kCentsASemitone;
}

void VocalPlayer::PollParts(float now) {
    mNearParts.clear();
    mSpokenPart = nullptr;
    for (const auto& part : mParts) {
        part->Poll(now);
        part->ClearSingerCandidates();
        const VocalNote* note = part->Notes().NoteAt(now);
        if (note && note->mUnpitched && !mSpokenPart) mSpokenPart = part.get();
        if (mScoringActive && part->ScoringEnabled() && !IgnorePhrase() && part->NearNote(now))
            mNearParts.push_back(part.get());
    }
}

void VocalPlayer::PollSingers(float now) {
    for (const auto& singer : mSingers) {
        singer->Poll(now, mTuning);
        if (mScoringActive && !IgnorePhrase()) ScoreSinger(*singer, now);
    }
}

void VocalPlayer::ScoreSinger(Singer& singer, float now) {
    for (const auto& part : mParts) {
        if (!part->ScoringEnabled()) continue;
        VocalScoreCache& cache = singer.AccessScoreCache(part->Index());
        int octave;
        part->ScoreSinger(now, singer.GetFrameMicPitch(), singer.GetOctaveOffset(), cache, octave);
        singer.AppendToScoreHistory(now, part->Index(), cache.mFrameScore, octave);
    }
    for (int a = 0; a < NumVocalParts(); ++a)
        for (int b = a + 1; b < NumVocalParts(); ++b) {
            const VocalScoreCache &first = singer.AccessScoreCache(a), &second = singer.AccessScoreCache(b);
            if (first.mFrameScore != second.mFrameScore)
                singer.DisableAmbiguousPart(a, b);
            else if (first.mRawPoints != 0 || second.mRawPoints != 0)
                singer.AddAmbiguousPart(a, b);
        }
}

// Every singer asks for the part that fits best, and every part takes the best who ask. Who got none may try
// the parts that are left.
void VocalPlayer::AssignParts(float now) {
    mAssignedParts = 0;
    while (!mNearParts.empty()) {
        bool found = false;
        for (const auto& singer : mSingers) {
            if (singer->HasAssignedPart()) continue;
            float score;
            VocalPart* part = singer->FindBestPart(now, mNearParts, mConfig.mPitchMargin, score);
            if (!part) continue;
            part->AddSingerCandidate(singer.get(), score);
            found = true;
        }
        if (!found) return;
        EventsResetDimmingCount(); // a singer touches no button
        std::erase_if(mNearParts, [this](VocalPart* part) {
            if (!part->HasBestSingerCandidate()) return false;
            part->GetBestSingerCandidate()->SetAssignedPart(part->Index(), mPartBias);
            mAssignedParts |= 1u << part->Index();
            return true;
        });
    }
}

void VocalPlayer::ShowSingers(float now) {
    const float bottom = mTrack->GetBottomDisplayPitch() - mConfig.mWrappingMargin;
    const float top = mTrack->GetTopDisplayPitch() + mConfig.mWrappingMargin;
    for (const auto& singer : mSingers) {
        singer->AllScoresAreIn(mAssignedParts);
        singer->ResolveAmbiguity();
        if (singer->HasMatch()) singer->ClearFreestyleDeployment();
        if (singer->HasAssignedPart()) {
            const int part = singer->GetAssignedPart();
            mParts[part]->AddScore(singer->AccessScoreCache(part));
            singer->ShowMatch();
        } else {
            singer->ShowAlone(bottom, top);
            if (mSpokenPart && singer->GetFrameMicEnergy() > 0) singer->ShowSpoken(mSpokenPart->Index());
        }
        singer->UpdateGhostPitch(now);
        singer->UpdatePitchHistory();
        singer->SetMuted(InTambourinePhrase());
    }
}

// Whoever is loud long enough in a freestyle section deploys the band's energy. In the coda there is nothing
// to deploy, and then singing must not count as a failed attempt.
void VocalPlayer::DeployBySinging(float now) {
    if (IsNet() || !InFreestyleSection()) return;
    if (!CanDeployStarPower() && !IsDeployingRovuEnergy()) return;
    float longest = 0;
    for (const auto& singer : mSingers)
        if (!singer->HasMatch()) longest = std::max(longest, singer->AddToFreestyleDeployment(now));
    if (longest > mConfig.mDeploymentMs) DeployRovuEnergyIfPossible();
}

bool VocalPlayer::PressingToTalk() const {
    constexpr unsigned kTalkButtons = 1 << kPadL2 | 1 << kPadR2;
    const LocalUser* user = GetUser()->GetLocalUser();
    return user && UserHasController(user) && (JoypadGetPadData(user->GetPadNum())->mButtons & kTalkButtons);
}

void VocalPlayer::PollChat() {
    const bool talking = !TheSession->IsLocal() && PressingToTalk();
    if (talking != mCanChat) Hud().CanChat(talking);
    mCanChat = talking;
}

// ---- Phrases

bool VocalPlayer::InEmptyPhrase() const {
    return std::all_of(mParts.begin(), mParts.end(), [](const auto& part) { return part->InEmptyPhrase(); });
}

bool VocalPlayer::IgnorePhrase() const { return !mParts.empty() && !mParts[0]->InPlayablePhrase(); }

float VocalPlayer::FramePhraseMeterFrac(int part) const {
    return GetVocalPart(part) ? mParts[part]->FramePhraseMeterFrac() : 0;
}

int VocalPlayer::GetSpotlightPhraseID() const {
    for (const auto& part : mParts)
        if (part->GetSpotlightPhrase() != -1) return part->GetSpotlightPhrase();
    return -1;
}

int VocalPlayer::CalculatePhraseRating(float fraction) const {
    int rating = static_cast<int>(mConfig.mRatingThresholds.size());
    while (rating > 0 && fraction <= mConfig.mRatingThresholds[rating - 1]) --rating;
    return rating;
}

bool VocalPlayer::CanRatePhrase(const VocalPhrase& phrase) const {
    return IsEnabled() && phrase.mMs >= mScoringStartMs;
}

void VocalPlayer::SwapAmbiguousPoints(float points, int from, int to) {
    mParts[from]->ForcePhrasePointDelta(-points);
    mParts[to]->ForcePhrasePointDelta(points);
}

void VocalPlayer::EnablePartScoring(int part, bool enable) {
    if (GetVocalPart(part)) mParts[part]->EnableScoring(enable);
}

void VocalPlayer::ResetScoring() {
    std::vector<bool> sings(3);
    for (const auto& part : mParts) {
        if (part->ScoringEnabled()) part->ResetScoring();
        if (part->Index() < 3) sings[part->Index()] = part->ScoringEnabled() && !part->InEmptyPhrase();
    }
    Hud().UpdateVocalMeters(sings[0], sings[1], sings[2], true);
}

void VocalPlayer::HandlePhraseEnd() {
    if (!TheGameMode->Has("has_track")) return;
    RankParts();
    const int energyPhrase = GetSpotlightPhraseID();
    const PhraseSummary phrase = EndPhraseOfParts();
    if (phrase.mBestMeter >= 0) {
        mMeterSum += phrase.mBestMeter;
        ++mMeterCount;
    }
    for (int i = 0; i < NumSingers(); ++i) {
        mSingers[i]->HandlePhraseEnd(phrase.mMaxima);
        for (int part = 0; part < NumVocalParts(); ++part)
            mStats.SetSingerPartPercentage(i, part, mSingers[i]->GetPartPercentage(part));
    }
    CountHarmonies(phrase);
    if (phrase.mRating != -1) UpdateCrowdMeter(std::min(phrase.mRating, kGoodRating));
    mTambourine.SetTambourine(mParts[0]->InTambourinePhrase());

    const bool caught = energyPhrase != -1 && phrase.mRating >= kGoodRating;
    GetTrackDisplay().OnPhraseComplete(phrase.mNextEnd, phrase.mAfterNextEnd, phrase.mPoints);
    if (!IsNet()) {
        ShowPhraseResult(phrase.mRating, phrase.mNextParts, caught && mScoringActive);
        HandleType(Message("send_score_phrase", phrase.mRating, PackBools(phrase.mNextParts), caught));
    }
    HandleType(Message("send_vocal_phrase_over"));
    Offer(Message("phrase_end"));
    if (mScoringActive && phrase.mRating != -1) Offer(Message("phrase_rating", phrase.mRating));
    if (caught)
        mBand->GetCapturer().HandleVocalPhrase(this, GetTrackNum(), energyPhrase, true);
    else if (energyPhrase != -1)
        mStats.mMissedUnisonPhrase = true;
}

// The part that was sung best pays most.
void VocalPlayer::RankParts() {
    std::vector<VocalPart*> ranked;
    for (const auto& part : mParts) ranked.push_back(part.get());
    std::stable_sort(ranked.begin(), ranked.end(), VocalPart::FramePhraseMeterFracSorter);
    for (size_t i = 0; i < ranked.size() && i < mConfig.mPartMultipliers.size(); ++i)
        ranked[i]->SetPhraseScoreMultiplier(mConfig.mPartMultipliers[i]);
}

VocalPlayer::PhraseSummary VocalPlayer::EndPhraseOfParts() {
    PhraseSummary summary;
    for (const auto& part : mParts) {
        const bool scored = mScoringActive && part->ScoringEnabled();
        const float meter = part->FramePhraseMeterFrac();
        summary.mMaxima.push_back(part->PhraseMaximum());
        if (scored && part->PhraseMaximum() > 0) // something was to be sung
            summary.mBestMeter = std::max(summary.mBestMeter, meter);

        const VocalPart::PhraseResult result = part->HandlePhraseEnd();
        summary.mNextEnd = result.mNextEnd;
        summary.mAfterNextEnd = result.mAfterNextEnd;
        summary.mPoints += result.mPoints;
        if (scored) summary.mRating = std::max(summary.mRating, result.mRating);
        summary.mGoodParts += result.mRating >= kGoodRating;
        const bool next = part->ScoringEnabled() && !part->InEmptyPhrase() && part->InPlayablePhrase();
        if (part->Index() < 3) summary.mNextParts[part->Index()] = next;
        summary.mNextVoices += next && !part->InTambourinePhrase();
        mStats.SetVocalPartPercentage(part->Index(), part->GetOverallPartHitPercentage());
        mStats.UpdateMaxVocalPhrasePercentage(part->Index(), meter);
    }
    if (summary.mGoodParts > 1) summary.mRating = summary.mGoodParts + kGoodRating - 1;
    return summary;
}

void VocalPlayer::CountHarmonies(const PhraseSummary& phrase) {
    const int parts = mNextPartCount; // that were to sing this phrase
    mStats.mDoubleHarmonyTotal += parts >= 2;
    mStats.mDoubleHarmonyHit += parts >= 2 && phrase.mGoodParts >= 2;
    mStats.mTripleHarmonyTotal += parts == 3;
    mStats.mTripleHarmonyHit += parts == 3 && phrase.mGoodParts == 3;
    mNextPartCount = phrase.mNextVoices;
}

void VocalPlayer::UpdateCrowdMeter(int rating) {
    if (!IsNet()) {
        const float value = static_cast<float>(rating) / kGoodRating;
        const float boost = value > GetCrowdRating() ? static_cast<float>(GetCrowdBoost()) : 1;
        mCrowd.UpdatePhrase(value, boost);
        CheckCrowdFailure();
        HandleType(Message("send_update_crowd"));
    }
    if (rating >= kGoodRating) {
        BuildStreak();
        Hit();
    } else {
        EndStreak();
        Hud().BreakStreak(false);
    }
}

void VocalPlayer::ShowPhraseResult(int rating, const std::vector<bool>& nextParts, bool spotlight) {
    Hud().ShowPhraseFeedback(rating, IsDeployingRovuEnergy());
    Hud().UpdateVocalMeters(nextParts[0], nextParts[1], nextParts[2], false);
    if (spotlight) Hud().SpotlightPhraseSuccess();
}

// The song's voice makes room for a singer at another machine who does badly.
void VocalPlayer::RemoteUpdateCrowd(float display) {
    constexpr float kGoodEnough = 0.33f;
    Player::RemoteUpdateCrowd(display);
    if (!TheGameMode->InMode("h2h"))
        Mixer().SetVocalDuckFader(std::clamp(1 - display / kGoodEnough, 0.0f, 1.0f));
}

// ---- Places to improvise

bool VocalPlayer::InFreestyleSection() const {
    return std::any_of(mParts.begin(), mParts.end(),
                       [](const auto& part) { return part->InFreestyleSection(); });
}

bool VocalPlayer::Freestyling() const {
    return InCoda() || (IsDeployingRovuEnergy() && InFreestyleSection());
}

int VocalPlayer::LocalDeployRovuEnergy() {
    const int saved = Player::LocalDeployRovuEnergy();
    for (const auto& part : mParts) part->LocalDeployRovuEnergy();
    return saved;
}

bool VocalPlayer::ShouldDrainEnergy() const {
    if (TheGameMode->Has("separate_parts")) return Player::ShouldDrainEnergy() && !InEmptyPhrase();
    return !TheGameMode->InMode("h2h") || !InEmptyPhrase();
}

void VocalPlayer::FinishCoda() {
    mBand->FinishedCoda(this);
    Deploy();
}

void VocalPlayer::OnButtonDown(Args args) {
    const ButtonDownMsg message(args.Message());
    const std::vector<int>& gems = mTambourine.Gems();
    if (!mPlaying || gems.empty() || message.GetButton() != kPadSouth || !ThePlayScreen->HasFocus() ||
        !message.GetUser() || message.GetUser() != GetUser()->GetLocalUser())
        return;
    mTambourine.TambourineSwing(
        WholeTick(MsToTick(GetCompensatedTime(1000 * TheTaskMgr.Seconds(TaskMgr::kSet)))));
}
