#include "game/VocalPart.h"

#include "game/GameMode.h"
#include "game/Ruza.h"
#include "game/VocalPlayer.h"

#include <algorithm>
#include <cmath>

VocalPart::Config::Config(int difficulty) {
    const DataArray& config = ScoringBlock("vocals");
    const auto value = [&](const char* key) { return VocalValue(key, difficulty); };
    mSlop = value("slop");
    mPitchMargin = value("pitch_margin");
    mPitchWidth = -mPitchMargin * mPitchMargin / std::log(0.1f); // a tenth is left at the margin
    mPhraseValue = static_cast<int>(value("phrase_value"));
    mPitchMultiplier = value("pitch_hit_multiplier");
    mSpokenMultiplier = value("nonpitch_hit_multiplier");
    mEasySpokenMultiplier = config.FindFloat("nonpitch_easy_multiplier");
    mCapGrowth = value("vocal_cap_growth");
    mShortNoteMs = config.FindFloat("short_note_threshold_ms");
    mShortNoteMultiplier = value("short_note_multiplier");
}

VocalPart::VocalPart(VocalPlayer& player, int index, VocalNoteList& notes)
    : mPlayer(player), mIndex(index), mNotes(notes), mConfig(player.GetUser()->GetDifficulty()) {
    mNotes.CapLastFreestyleSection(TheSongDB->GetSongDurationMs());
    CalcNoteWeights();
    UpdateSongMinMaxPitch();
    Jump(0);
}

void VocalPart::ClearSong() {
    ClearPhrase();
    mMeterSum = mRemoteMeter = 0;
    mMeterCount = mNoteCursor = mCapCursor = 0;
    mInFreestyle = mDeployedInFreestyle = false;
    mSpotlightPhrase = -1;
    mFreestyleSection = 0;
}

void VocalPart::ClearPhrase() { mPhrasePoints = mEnergyPoints = mPaid = mCap = 0; }

void VocalPart::Jump(float ms) {
    ClearSong();
    mPreviousMs = ms;
    mPhrase = 0;
    while (CurrentPhrase() && CurrentPhrase()->mMs + CurrentPhrase()->mDurationMs <= ms) ++mPhrase;
    if (CurrentPhrase()) mCapCursor = mNoteCursor = CurrentPhrase()->mFirstNote;
    UpdateFreestyle(ms);
    UpdateMinMaxPitch();
    ResetScoring();
}

// ---- Weights

namespace {

// What a stretch of a note is worth, nearly its length. An attack counts little at first, and so does the
// middle of a slide, where the pitch is hard to follow.
float WeightAt(const VocalNote& note, float ms, float ramp) {
    constexpr float kDepth = 4.0f / 7.0f;
    if (note.mStartPitch == note.mEndPitch) return ms < 0 ? 0 : ms < ramp ? std::sqrt(ms / ramp) : 1;
    if (ms < 0 || ms > note.mDurationMs) return 1;
    const float fromMiddle = 2 * (ms / note.mDurationMs - 0.5f) * kDepth;
    return 1 - kDepth * kDepth + fromMiddle * fromMiddle;
}

float GetNoteSliceWeight(const VocalNote& note, float from, float to) {
    constexpr float kFrameTimeMs = 16.666667f, kRampMs = 150;
    if (from > to) std::swap(from, to);
    from -= note.mMs;
    to -= note.mMs;
    const float ramp = to < kRampMs ? note.mDurationMs : kRampMs;
    float weight = 0;
    while (from < to) {
        const float step = std::min(kFrameTimeMs, to - from);
        weight += WeightAt(note, from, ramp) * step;
        from += step;
    }
    return weight;
}

} // namespace

void VocalPart::CalcNoteWeights() {
    for (const VocalNote& note : mNotes.Notes())
        mNoteWeights.push_back(note.mUnpitched ? 0 : GetNoteSliceWeight(note, note.mMs, note.EndMs()));
}

// A note that begins before the phrase counts with the part that lies in it.
float VocalPart::CalcPhraseScoreMax(int index) const {
    const VocalPhrase* phrase = PhraseAt(index);
    if (!phrase || !IsPlayable(*phrase)) return 0;
    const std::vector<VocalNote>& notes = mNotes.Notes();
    const float end = phrase->mMs + phrase->mDurationMs;
    int note = phrase->mFirstNote;
    if (note > 0 && notes[note - 1].EndMs() > phrase->mMs) --note;
    float maximum = 0;
    for (; note < phrase->mEndNote; ++note) {
        if (notes[note].mUnpitched || notes[note].mDurationMs <= 0) continue;
        const float inside = std::min(end, notes[note].EndMs()) - std::max(phrase->mMs, notes[note].mMs);
        maximum += mNoteWeights[note] * inside / notes[note].mDurationMs;
    }
    return maximum;
}

// ---- Notes near the moment

VocalPart::NoteRange VocalPart::GetNoteRange(float now) const {
    const std::vector<VocalNote>& notes = mNotes.Notes();
    const int count = static_cast<int>(notes.size());
    int note = std::min(mNoteCursor, count - 1);
    while (note > 0 && notes[note].mMs > now - mConfig.mSlop) --note;
    NoteRange near;
    for (note = std::max(note, 0); note < count && notes[note].mMs <= now + mConfig.mSlop; ++note) {
        if (notes[note].EndMs() < now - mConfig.mSlop) continue;
        if (near.mFirst == -1) near.mFirst = note;
        near.mEnd = note + 1;
    }
    return near;
}

bool VocalPart::NearNote(float now) const { return GetNoteRange(now).mFirst != -1; }

// The pitch to compare with: on a slide, anything that the note passes within the tolerance of time will do.
float VocalPart::GetSloppyPitch(const VocalNote& note, float now, float pitch) const {
    const auto pitchAt = [&note](float ms) {
        const float way =
            note.mDurationMs > 0 ? std::clamp((ms - note.mMs) / note.mDurationMs, 0.0f, 1.0f) : 0;
        const float start = static_cast<float>(note.mStartPitch);
        return start + way * (static_cast<float>(note.mEndPitch) - start);
    };
    const float a = pitchAt(now - mConfig.mSlop), b = pitchAt(now + mConfig.mSlop);
    return std::clamp(pitch, std::min(a, b), std::max(a, b));
}

bool VocalPart::CouldScoreAgainstPart(float now, float pitch, float margin, float& target) const {
    const NoteRange near = GetNoteRange(now);
    for (int i = std::max(near.mFirst, 0); i < near.mEnd; ++i) {
        const VocalNote& note = mNotes.Notes()[i];
        if (note.mUnpitched) continue;
        const float candidate = GetSloppyPitch(note, now, pitch);
        int octave;
        float distance = std::abs(candidate - pitch);
        MatchOctave(pitch, candidate, octave, distance);
        if (distance > margin) continue;
        target = candidate;
        return true;
    }
    return false;
}

bool MatchOctave(float pitch, float target, int& octave, float& distance) {
    constexpr float kClose = 2.5f, kOctave = 12;
    const float away = std::abs(target - pitch);
    const float rest = std::fmod(away, kOctave);
    const float nearest = std::min(rest, kOctave - rest);
    if (nearest > kClose) return false;
    const int octaves = static_cast<int>(away / kOctave + 0.5f);
    octave = target > pitch ? octaves : -octaves;
    distance = nearest;
    return true;
}

// ---- Scoring a frame

void VocalPart::ScoreSinger(float now, float pitch, int octave, VocalScoreCache& cache,
                            int& matchedOctave) const {
    cache = {};
    cache.mCap = std::min(mMaximum, mCap);
    matchedOctave = octave;
    if (pitch == 0) {
        if (mNotes.PitchAt(now) == 0) cache.mFrameScore = 1; // silence where nothing is sung
        return;
    }
    Match best;
    const NoteRange near = GetNoteRange(now);
    for (int i = std::max(near.mFirst, 0); i < near.mEnd; ++i) {
        const VocalNote& note = mNotes.Notes()[i];
        if (note.mUnpitched) continue;
        int noteOctave = octave;
        const float score = ScoreNote(now, note, pitch, noteOctave);
        if (score >= best.mScore) best = {score, noteOctave, &note};
    }
    if (!best.mNote) return;
    cache.mFrameScore = best.mScore;
    matchedOctave = best.mOctave;
    CalculateScore(now, *best.mNote, cache);
}

// A bell curve over the distance, in whatever octave it is small.
float VocalPart::ScoreNote(float now, const VocalNote& note, float pitch, int& octave) const {
    constexpr float kLeast = 0.01f;
    const float target = GetSloppyPitch(note, now, pitch);
    float distance = std::abs(target - pitch);
    MatchOctave(pitch, target, octave, distance);
    if (distance > mConfig.mPitchMargin || GetNoteSliceWeight(note, mPreviousMs, now) == 0) return 0;
    const float score = std::exp(-distance * distance / mConfig.mPitchWidth);
    return score < kLeast ? 0 : score;
}

void VocalPart::CalculateScore(float now, const VocalNote& note, VocalScoreCache& cache) const {
    float multiplier = note.mUnpitched ? mConfig.mSpokenMultiplier : mConfig.mPitchMultiplier;
    if (note.mEasyUnpitched) multiplier *= mConfig.mEasySpokenMultiplier;
    if (note.mDurationMs < mConfig.mShortNoteMs) multiplier *= mConfig.mShortNoteMultiplier;
    const float perfect = multiplier * GetNoteSliceWeight(note, mPreviousMs, now);
    cache.mRawPoints = perfect * cache.mFrameScore;
    cache.mPoints = std::min(cache.mRawPoints, std::max(mCap - mPhrasePoints, 0.0f));
    cache.mPossiblePoints = std::max(std::min(mPhrasePoints + perfect, cache.mCap) - mPhrasePoints, 0.0f);
}

void VocalPart::AddPhrasePoints(float points) {
    const float before = mPhrasePoints;
    mPhrasePoints = std::min({before + points, mCap, mMaximum});
    mEnergyPoints += (mPhrasePoints - before) * static_cast<float>(mPlayer.GetRovu()->EnergyMultiplier());
}

void VocalPart::AddSingerCandidate(Singer* singer, float score) {
    if (mBestSinger && score <= mBestScore) return;
    mBestSinger = singer;
    mBestScore = score;
}

// ---- Each frame

void VocalPart::Poll(float now) {
    UpdateFreestyle(now);
    const NoteRange near = GetNoteRange(now);
    GrowCap(near);
    const auto first = mNotes.Notes().begin();
    const bool spoken =
        near.mFirst != -1 && std::all_of(first + near.mFirst, first + near.mEnd,
                                         [](const VocalNote& note) { return note.mUnpitched; });
    mFrameMatchType = spoken ? kSpoken : mInFreestyle ? kFreestyle : kSung;
    UpdateSmoothScore();
}

void VocalPart::UpdateFreestyle(float now) {
    const TimeSpans& sections = mNotes.FreestyleSections();
    while (mFreestyleSection < sections.size() && sections[mFreestyleSection].second <= now)
        ++mFreestyleSection;
    const bool inSection = mFreestyleSection < sections.size() && sections[mFreestyleSection].first <= now;
    const bool energy = mPlayer.CanDeployStarPower() || mPlayer.IsDeployingRovuEnergy() || mPlayer.InCoda();
    mInFreestyle = energy && (inSection || !CurrentPhrase());
    if (!mInFreestyle) mDeployedInFreestyle = false;
}

// Each note raises the cap when its time comes near.
void VocalPart::GrowCap(const NoteRange& near) {
    const int end = CurrentPhrase() ? std::min(near.mEnd, CurrentPhrase()->mEndNote) : 0;
    for (; mCapCursor < end; ++mCapCursor) mCap += mConfig.mCapGrowth * mNoteWeights[mCapCursor];
}

void VocalPart::AfterPoll(float now) {
    mNoteCursor = std::max(GetNoteRange(now).mFirst, 0);
    mPreviousMs = now;
}

// Some game modes pay while the phrase is sung.
void VocalPart::UpdateSmoothScore() {
    if (mMaximum <= 0 || mPhrasePoints <= mPaid || !TheGameMode->Has("vocal_smooth_update")) return;
    const float paid = std::min(mPhrasePoints, mMaximum);
    mPlayer.AddPoints(static_cast<float>(mConfig.mPhraseValue) * (paid - mPaid) / mMaximum, true, true, true);
    mPaid = paid;
}

// ---- Phrases

const VocalPhrase* VocalPart::PhraseAt(int phrase) const {
    return phrase < static_cast<int>(mNotes.Phrases().size()) ? &mNotes.Phrases()[phrase] : nullptr;
}

bool VocalPart::IsPlayable(const VocalPhrase& phrase) const {
    return !TheGameMode->Has("separate_parts") || phrase.PlayableBy(mPlayer.GetSlot());
}

bool VocalPart::InPlayablePhrase() const { return !CurrentPhrase() || IsPlayable(*CurrentPhrase()); }

// A phrase without notes of its own may still hold the end of one that began before.
bool VocalPart::IsEmptyPhrase(int index) const {
    const VocalPhrase* phrase = PhraseAt(index);
    if (!phrase) return true;
    if (phrase->mTambourine || phrase->mSinging) return false;
    return phrase->mFirstNote <= 0 || mNotes.Notes()[phrase->mFirstNote - 1].EndMs() <= phrase->mMs;
}

bool VocalPart::AtPhraseEnd(float now) const {
    return CurrentPhrase() && now > CurrentPhrase()->mMs + CurrentPhrase()->mDurationMs;
}

float VocalPart::FramePhraseMeterFrac() const {
    if (mPlayer.IsNet()) return mRemoteMeter;
    return mMaximum > 0 ? std::clamp(mPhrasePoints / mMaximum, 0.0f, 1.0f) : 0;
}

bool VocalPart::FramePhraseMeterFracSorter(const VocalPart* a, const VocalPart* b) {
    return a->FramePhraseMeterFrac() > b->FramePhraseMeterFrac();
}

VocalPart::PhraseResult VocalPart::HandlePhraseEnd() {
    const auto endOf = [](const VocalPhrase* phrase) {
        return phrase ? phrase->mMs + phrase->mDurationMs : TheSongDB->GetSongDurationMs();
    };
    PhraseResult result;
    result.mNextEnd = endOf(PhraseAt(mPhrase + 1));
    result.mAfterNextEnd = endOf(PhraseAt(mPhrase + 2));
    result.mPoints = static_cast<int>(mPhrasePoints);
    const VocalPhrase* phrase = CurrentPhrase();
    if (phrase && mMaximum > 0) {
        if (mPlayer.CanRatePhrase(*phrase)) result.mRating = PayPhrase();
        if (mPlayer.IsScoringActive()) {
            mMeterSum += FramePhraseMeterFrac();
            ++mMeterCount;
        }
    }

    ClearPhrase();
    ++mPhrase;
    const VocalPhrase* next = CurrentPhrase();
    const bool sings = next && next->mSinging;
    mSpotlightPhrase =
        sings ? TheSongDB->GetCommonPhraseID(mPlayer.GetTrackNum(), mNotes.Notes()[next->mFirstNote].mTick)
              : -1;
    // A note that goes on into the new phrase raises its cap too.
    if (next && mCapCursor > 0 && next->mFirstNote > 0 &&
        mNotes.Notes()[next->mFirstNote - 1].EndMs() > next->mMs)
        --mCapCursor;
    ResetScoring();
    if (phrase && phrase->mRangeBreak) UpdateMinMaxPitch();
    return result;
}

// A phrase pays its value by how full it is, once as it is and once with the band's multiplier.
int VocalPart::PayPhrase() {
    const int rating = mPlayer.CalculatePhraseRating(mPhrasePoints / mMaximum);
    if (!TheGameMode->Has("vocal_smooth_update")) {
        const float value = static_cast<float>(mConfig.mPhraseValue) * mScoreMultiplier / mMaximum;
        const int plain = static_cast<int>(value * mPhrasePoints + 0.5f);
        const int withEnergy = static_cast<int>(value * mEnergyPoints + 0.5f);
        const int awarded = mPlayer.GetIndividualMultiplier() * (plain + withEnergy);
        if (awarded > 0) mPlayer.AddPoints(static_cast<float>(awarded), false, false, true);
    }
    UpdateSmoothScore();
    return rating;
}

int VocalPart::CalculateRemainingTambourineTicks() const {
    int ticks = 0;
    for (int i = mPhrase; PhraseAt(i) && PhraseAt(i)->mTambourine; ++i) ticks += PhraseAt(i)->mDurationTicks;
    return ticks;
}

// ---- The phrases so far

float VocalPart::GetOverallPartHitPercentage() const {
    return mMeterCount ? mMeterSum / static_cast<float>(mMeterCount) : 0;
}

float VocalPart::GetPartHitPercentage(const std::vector<VocalPhrase>& practicePhrases) const {
    const int phrases = NumPracticePhrases(practicePhrases);
    return mMeterCount && phrases ? mMeterSum / static_cast<float>(phrases) : 0;
}

// ---- Pitches to show

VocalPart::PitchRange VocalPart::RangeFrom(int first, bool toBreak) const {
    PitchRange range{VocalPhrase::kNoPitch, -VocalPhrase::kNoPitch};
    for (int i = first; const VocalPhrase* phrase = PhraseAt(i); ++i) {
        if (phrase->mSinging)
            range = {std::min(range.mLow, phrase->mLowPitch), std::max(range.mHigh, phrase->mHighPitch)};
        if (toBreak && phrase->mRangeBreak) break;
    }
    return range;
}

// From this phrase up to the next break in the range.
void VocalPart::UpdateMinMaxPitch() {
    constexpr PitchRange kUsual{50, 67};
    constexpr float kLeastMargin = 5;
    const auto [low, high] = RangeFrom(mPhrase, true);
    if (IsPhraseMarkerAtEnd())
        mDisplayRange = {};
    else if (low == high)
        mDisplayRange = {low - kLeastMargin, high + kLeastMargin};
    else
        mDisplayRange = low < high ? PitchRange{low, high} : kUsual;
}
