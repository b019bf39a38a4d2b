#include "game/Singer.h"

#include "core/Loader.h"
#include "core/Msg.h"
#include "game/GameMode.h"
#include "game/RovuUserMgr.h"
#include "game/VocalPlayer.h"
#include "synth/FxSend.h"
#include "synth/Mic.h"
#include "synth/Synth.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <numbers>

namespace {

constexpr float kOctave = 12;

} // namespace

Singer::Singer(VocalPlayer& player, int index)
    : mPlayer(player), mIndex(index), mMaxDetune(ScoringBlock("vocals").FindFloat("max_detune")),
      mScreamThreshold(ScoringBlock("vocals").FindFloat("scream_energy_threshold")),
      mVolumeClamp(ScoringBlock("vocals").FindFloat("mic_volume_clamp")) {
    mEffects.LoadFile(FilePath("sfx/mic_fx.tolv"), true, false, kLoadFront);
    RefreshMic();
}

Singer::~Singer() { ReleaseMic(); }

void Singer::PostLoad(int parts) {
    mEffects.PostLoad();
    if (Mic* mic = GetMic()) mic->SetFxSend(mEffects ? mEffects->TryFind<FxSend>("mic.send") : nullptr);
    SetMicSpecialFx(false, false);
    mParts.assign(parts, {});
}

void Singer::Restart() {
    SetMicSpecialFx(false, false);
    mScreamStartMs = -1;
    mScreamed = false;
    mPitch = mEnergy = mTarget = mShownTarget = mFrameScore = 0; // nobody listens before the song begins
    if (mCapture) mCapture->StartDetection();
    Jump();
}

void Singer::Jump() {
    mAssignedPart = -1;
    ClearFreestyleDeployment();
    ClearPitchHistory();
    mParts.assign(mParts.size(), {});
    mAmbiguities.clear();
}

void Singer::ClearScoreHistories() {
    for (SingerResultsData& part : mParts) part.mHistory.Reset();
}

// ---- The microphone

// In a contest the singers of this machine have a microphone each, in the order of their slots.
int Singer::FindMic() const {
    if (!TheSynth || !TheSession->HasUser(mPlayer.GetUser()) || mPlayer.IsNet()) return mMic;
    const MicClientMapper& mapper = *TheSynth->GetMicClientMapper();
    return TheGameMode->InMode("h2h")
               ? mapper.GetMicIDForPlayerID(TheRovuUserMgr->CountLocalSingers(mPlayer.GetSlot()))
               : mapper.GetMicIDForClientID({mIndex});
}

void Singer::LeaveMic() {
    if (FindMic() != mMic) ReleaseMic();
}

void Singer::RefreshMic() {
    const int mic = FindMic();
    if (mic == mMic) return;
    ReleaseMic();
    mMic = mic;
    if (mic == -1) return;
    mCapture = std::make_unique<MondicMic>(mic);
    mCapture->SetVolumeClamp(mVolumeClamp);
    if (!GetMic()) return;
    GetMic()->SetFxSend(mEffects ? mEffects->TryFind<FxSend>("mic.send") : nullptr);
    GetMic()->SetFX(true);
    GetMic()->Start();
    if (mHeard) GetMic()->StartPlayback();
}

void Singer::ReleaseMic() {
    if (Mic* mic = GetMic()) {
        mic->StopPlayback();
        mic->SetFxSend(nullptr);
        mic->Stop();
    }
    mCapture.reset();
    mMic = -1;
}

MicClientID Singer::GetMicClientID() const {
    if (mMic != -1 && TheSynth) return TheSynth->GetMicClientMapper()->GetClientIDForMicID(mMic);
    return mAutoplayPart != -1 ? MicClientID{mIndex} : sNullMicClientID;
}

void Singer::EnableController() {
    mHeard = true;
    if (GetMic()) GetMic()->StartPlayback();
}

void Singer::DisableController() {
    mHeard = false;
    if (GetMic()) GetMic()->StopPlayback();
}

void Singer::StartController() {
    if (GetMic()) GetMic()->Start();
}

void Singer::StopController() {
    if (GetMic()) GetMic()->Stop();
}

void Singer::SetMuted(bool muted) {
    if (GetMic()) GetMic()->SetPlaybackMute(muted);
}

void Singer::SetMicSpecialFx(bool special, bool deploying) {
    constexpr float kSilent = -96;
    if (special == mSpecialFx && deploying == mDeployFx) return;
    mSpecialFx = special;
    mDeployFx = deploying;
    FxParamAutoLock lock;
    for (ObjDirItr<FxSend> send(mEffects, true); send; ++send)
        if (strstr(send->Name(), "special")) send->SetInputGain(special ? 0 : kSilent);
    const char* trigger = deploying ? "deploy_start.trig" : "deploy_stop.trig";
    if (Yrn::Object* object = mEffects ? mEffects->FindObject(trigger) : nullptr)
        object->Offer(Message("trigger"));
}

// ---- What is sung

void Singer::Poll(float now, float tuning) {
    mPitch = mEnergy = 0;
    mAssignedPart = -1;
    mTarget = mShownTarget = mFrameScore = 0;
    for (SingerResultsData& part : mParts) part.mCache = {};

    if (mCapture && GetMic() && GetMic()->IsRunning()) {
        mCapture->Update();
        mPitch = mCapture->GetPitch() ? mCapture->GetPitch() - tuning : 0;
        mEnergy = mCapture->GetEnergy();
    }
    if (mPlayer.IsNet() || mAutoplayPart != -1) Simulate(now);
    if (mPlayer.GetEnabledState() != kPlayerEnabled) mPitch = mEnergy = 0;
    if (!mPlayer.IsNet() && mPlayer.AtLastPhrase())
        DetectScream(now);
    else
        CollectVibrato();
}

// Singers of another machine sing the lead, as far off as they are told to be.
void Singer::Simulate(float now) {
    if (mPlayer.AtLastPhrase()) return;
    const bool remote = mPlayer.IsNet();
    const int index = remote ? 0 : mAutoplayPart;
    const bool valid = index < mPlayer.NumVocalParts() && (remote || !mPlayer.IgnorePhrase());
    mPitch = valid ? mPlayer.GetVocalPart(index)->Notes().PitchAt(now) : 0;
    const bool sings = remote ? mRemoteSinging : mPitch != 0;
    mEnergy = sings ? 1 : 0;
    if (!sings) mPitch = 0;
    if (mPitch == 0) return;
    const float phase = static_cast<float>(mIndex) / 4 + now / 1000; // once a second, the singers apart
    mPitch += (remote ? mRemoteDetune : 0) + mAutoplayOffset +
              mAutoplayVariation * std::sin(2 * std::numbers::pi_v<float> * phase);
}

// A long scream in the coda is the singer's part of the big ending.
void Singer::DetectScream(float now) {
    constexpr float kScreamMs = 500;
    if (mEnergy < mScreamThreshold) {
        mScreamStartMs = -1;
    } else if (mScreamStartMs == -1) {
        mScreamStartMs = now;
    } else if (now - mScreamStartMs > kScreamMs && !mScreamed && mPlayer.CanScream(now)) {
        mScreamed = true;
        mPlayer.FinishCoda();
    }
}

void Singer::CollectVibrato() {
    constexpr float kMostAFrame = 20;
    const int size = static_cast<int>(mPossible.size());
    const int frames = std::clamp(mVibrato.Analyze(mPitch), 0, size);
    for (int i = 0; i < frames; ++i) mVibratoBank += mPossible[(mPossibleNext + size - 1 - i) % size];
    mVibratoPayout = std::min(mVibratoBank, kMostAFrame);
    mVibratoBank -= mVibratoPayout;
}

float Singer::AddToFreestyleDeployment(float now) {
    if (mEnergy < mScreamThreshold) {
        ClearFreestyleDeployment();
    } else {
        if (mLoudSinceMs > 0 && now > mLoudSinceMs) mLoudMs += now - mLoudSinceMs;
        mLoudSinceMs = now;
    }
    return mLoudMs;
}

// ---- Scoring a frame

void Singer::AppendToScoreHistory(float now, int part, float score, int octave) {
    AccessScoreHistory(part).AddScore(now, score);
    AccessScoreHistory(part).SetOctaveOffset(octave);
}

void Singer::AddAmbiguousPart(int a, int b) {
    const auto known = [a, b](const AmbiguousData& pair) { return pair.mPartA == a || pair.mPartA == b; };
    if (std::none_of(mAmbiguities.begin(), mAmbiguities.end(), known)) mAmbiguities.push_back({a, b});
}

void Singer::DisableAmbiguousPart(int a, int b) {
    for (AmbiguousData& pair : mAmbiguities) pair.mBroken |= pair.mPartA == a && pair.mPartB == b;
}

VocalPart* Singer::FindBestPart(float now, const std::vector<VocalPart*>& parts, float margin, float& score) {
    VocalPart* best = nullptr;
    score = 0;
    if (mPitch == 0) return nullptr;
    for (VocalPart* part : parts) {
        if (part->GetFrameMatchType() != VocalPart::kSung) continue;
        const int octaves = AccessScoreHistory(part->Index()).GetOctaveOffset();
        const float shifted = mPitch + kOctave * static_cast<float>(octaves);
        const float lately = GetHistoricalScore(part->Index());
        float target;
        if (lately <= score || !part->CouldScoreAgainstPart(now, shifted, margin, target)) continue;
        best = part;
        score = lately;
        mTarget = target;
    }
    return best;
}

void Singer::SetAssignedPart(int part, float bias) {
    mAssignedPart = part;
    SingerResultsData& results = mParts[part];
    VocalScoreCache& cache = results.mCache;
    cache.mPoints += mVibratoPayout;
    mVibratoPayout = 0;
    results.mHistory.BiasLastScore(bias);
    results.mAssignedPoints = std::min(cache.mCap, results.mAssignedPoints + cache.mPoints);
    mPossible[mPossibleNext] = cache.mPossiblePoints;
    mPossibleNext = (mPossibleNext + 1) % mPossible.size();
    for (AmbiguousData& pair : mAmbiguities) {
        if (pair.mBroken || (pair.mPartA != part && pair.mPartB != part)) continue;
        if (pair.mHolder == -1) pair.mHolder = part;
        if (pair.mHolder == part)
            pair.mPoints += cache.mPoints;
        else
            pair.mBroken = true;
    }
}

VocalPart::FrameMatchType Singer::GetFrameMatchType() const {
    return mAssignedPart == -1 ? VocalPart::kNoPart
                               : mPlayer.GetVocalPart(mAssignedPart)->GetFrameMatchType();
}

// A part that another singer got is no longer in doubt.
void Singer::AllScoresAreIn(unsigned assignedParts) {
    for (SingerResultsData& part : mParts) {
        part.mPossiblePoints = std::min(part.mCache.mCap, part.mPossiblePoints + part.mCache.mPossiblePoints);
        part.mFrameScores += part.mCache.mFrameScore;
    }
    for (AmbiguousData& pair : mAmbiguities)
        for (int part : {pair.mPartA, pair.mPartB})
            if (part != mAssignedPart && (assignedParts >> part & 1)) pair.mBroken = true;
}

void Singer::ResolveAmbiguity() {
    for (AmbiguousData& pair : mAmbiguities)
        if (pair.mBroken && pair.mHolder != -1) Resolve(pair);
}

// Once one part has clearly fitted better, it gets what was sung while they were equal.
void Singer::Resolve(AmbiguousData& pair) {
    constexpr float kClear = 0.1f;
    const float a = mParts[pair.mPartA].mFrameScores, b = mParts[pair.mPartB].mFrameScores;
    if (std::abs(a - b) <= kClear * std::max(a, b)) return;
    const int better = a > b ? pair.mPartA : pair.mPartB;
    if (better != pair.mHolder) {
        mPlayer.SwapAmbiguousPoints(pair.mPoints, pair.mHolder, better);
        float& held = mParts[pair.mHolder].mAssignedPoints;
        held = std::max(held - pair.mPoints, 0.0f);
        mParts[better].mAssignedPoints += pair.mPoints;
    }
    pair.mHolder = -1;
}

// ---- What is shown

void Singer::ShowMatch() {
    const SingerResultsData& part = mParts[mAssignedPart];
    mShownTarget = mTarget;
    mFrameScore = part.mCache.mFrameScore;
    ShowInOctave(part.mHistory.GetOctaveOffset());
}

void Singer::ShowInOctave(int octaves) {
    mOctaveOffset = octaves;
    if (mPitch > 0) SetFrameMicPitch(mPitch + kOctave * static_cast<float>(octaves));
}

// In the octave of a note that was matched, or else wherever it fits on the track.
void Singer::ShowAlone(float bottom, float top) {
    if (mPitch == 0) return;
    int octaves = mOctaveOffset;
    float distance;
    if (HasMatch()) MatchOctave(mPitch, mTarget, octaves, distance);
    const float pitch = mPitch + kOctave * static_cast<float>(octaves);
    if (bottom > 0 && pitch < bottom)
        octaves += static_cast<int>((bottom - pitch) / kOctave) + 1;
    else if (top > 0 && pitch > top)
        octaves += static_cast<int>((top - pitch) / kOctave) - 1;
    else
        octaves -= SuddenOctaveShift(pitch);
    ShowInOctave(octaves);
}

void Singer::ShowSpoken(int part) {
    SetAssignedPart(part, 1);
    mFrameScore = 1;
    mShownTarget = mPitch;
}

// ---- Sudden jumps of the shown pitch

void Singer::ClearPitchHistory() {
    mPitches.fill(0);
    mPitchNext = 0;
    mPitchCount = 0;
    mPitchMean = 0;
}

void Singer::UpdatePitchHistory() {
    const float pitch = mPitch;
    float& old = mPitches[mPitchNext];
    if (pitch > 0 && old > 0) {
        mPitchMean += (pitch - old) / static_cast<float>(mPitchCount);
    } else if (pitch > 0) {
        ++mPitchCount;
        mPitchMean += (pitch - mPitchMean) / static_cast<float>(mPitchCount);
    } else if (old > 0 && --mPitchCount == 0) {
        return ClearPitchHistory();
    }
    old = pitch;
    mPitchNext = (mPitchNext + 1) % mPitches.size();
}

// By how many octaves the pitch has left the mean of the latest ones.
int Singer::SuddenOctaveShift(float pitch) const {
    constexpr float kSudden = 10;
    if (mPitchCount == 0 || pitch <= 0) return 0;
    const int direction = pitch > mPitchMean ? 1 : -1;
    int octaves = 0;
    for (; std::abs(pitch - mPitchMean) > kSudden; ++octaves)
        pitch -= kOctave * static_cast<float>(direction);
    return octaves * direction;
}

void Singer::UpdateGhostPitch(float now) {
    constexpr float kNewNote = 2;
    const int shift = SuddenOctaveShift(mPitch);
    if (shift != 0) {
        mGhostOctave = -shift;
        mGhostMs = now;
        ClearPitchHistory();
    } else if (std::abs(mPitch - mPitchMean) > kNewNote) {
        mGhostOctave = 0;
        ClearPitchHistory();
    }
}

// ---- Phrases

void Singer::HandlePhraseEnd(const std::vector<float>& maxima) {
    for (size_t i = 0; i < mParts.size(); ++i) {
        SingerResultsData& part = mParts[i];
        if (maxima[i] > 0) {
            part.mPossibleFractions += std::clamp(part.mPossiblePoints / maxima[i], 0.0f, 1.0f);
            ++part.mPhrases;
        }
        part.mPossiblePoints = part.mFrameScores = part.mAssignedPoints = 0;
    }
    mAmbiguities.clear();
}

float Singer::GetPartPercentage(int part) const {
    const SingerResultsData& results = mParts[part];
    return results.mPhrases ? results.mPossibleFractions / static_cast<float>(results.mPhrases) : 0;
}
