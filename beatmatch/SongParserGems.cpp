// The notes of instrument tracks. With four difficulties and five lanes:
//
//   60 + 12d + lane   a gem of difficulty d, 0 to 3
//   65 + 12d          gems that begin inside need no strum
//   66 + 12d          gems that begin inside need one
//   103, 116          solo, energy phrase
//   105, 106          the part of the first and of the second player
//   108 to 112        drum lanes that change to their other kind of gem
//   120 + lane        drum fill
#include "beatmatch/SongParser.h"
#include "beatmatch/SongParserSink.h"

#include <algorithm>
#include <cstdlib>

namespace {

constexpr int kFirstGem = 60;
constexpr int kFirstHammerOnWindow = 65;
constexpr int kFirstStrumWindow = 66;
constexpr int kSolo = 103;
constexpr int kEnergy = 116;
constexpr int kFirstDrumMap = 108;
constexpr int kDrumMapLanes = 5;
constexpr int kFirstFill = 120;

constexpr int kShortGemTicks = 160; // gems up to this long have no sustain

} // namespace

// The first rule that knows the note takes it.
void SongParser::OnInstrumentNote(int tick, int note, bool on) {
    if (note == kEnergy) return OnEnergyNote(tick, on);
    if (note == kSolo) return OnSoloNote(tick, on);
    if (OnWindowNote(tick, note, on) || OnFillNote(tick, note, on) || OnPlayerPhraseNote(tick, note, on) ||
        OnDrumMapNote(tick, note, on))
        return;
    OnGemNote(tick, note, on);
}

void SongParser::OnEnergyNote(int tick, bool on) {
    if (on)
        mEnergyStart = tick;
    else
        EndPhrase(kEnergyPhrase, mEnergyStart, tick);
}

void SongParser::OnSoloNote(int tick, bool on) {
    if (on) {
        mSoloStart = tick;
        mLastSoloEnd = -1;
        return;
    }
    if (mDrumStyle && mSoloStart != -1 && (mFillStart != -1 || mLastFillEnd >= mSoloStart))
        Error("a solo touches a fill", tick);
    EndPhrase(kSoloPhrase, mSoloStart, tick);
    mLastSoloEnd = tick;
}

void SongParser::EndPhrase(BeatmatchPhraseType type, int& startTick, int endTick) {
    if (startTick != -1 && InBounds(startTick)) {
        const float ms = Ms(startTick);
        mSink.AddPhrase(type, -1, mTrack, ms, startTick, Ms(endTick) - ms, endTick - startTick);
    }
    startTick = -1;
}

bool SongParser::OnWindowNote(int tick, int note, bool on) {
    for (int d = 0; d < mNumDifficulties; ++d) {
        DifficultyInfo& difficulty = mDifficulties[d];
        const bool hammerOn = note == kFirstHammerOnWindow + kOctave * d;
        if (!hammerOn && note != kFirstStrumWindow + kOctave * d) continue;
        Window& window = hammerOn ? difficulty.mForcedHammerOn : difficulty.mForcedStrum;
        if (on)
            window = {tick, kNever};
        else
            window.mEnd = tick;
        return true;
    }
    return false;
}

bool SongParser::OnFillNote(int tick, int note, bool on) {
    const int lane = note - kFirstFill;
    if (lane < 0 || lane >= mNumSlots) return false;
    if (!on) {
        EndFill(tick);
        return true;
    }
    mFillLanes |= 1 << lane;
    mFillStart = tick;
    mLastFillEnd = -1;
    return true;
}

// A fill's lanes may end one after the other; the first that does ends it.
void SongParser::EndFill(int tick) {
    if (mFillStart == -1) return;
    if (InBounds(mFillStart)) mSink.AddDrumFill(mTrack, mFillLanes, mFillStart, tick);
    if (mDrumStyle && (mSoloStart != -1 || mLastSoloEnd >= mFillStart)) Error("a fill touches a solo", tick);
    mFillStart = -1;
    mLastFillEnd = tick;
    mFillLanes = 0;
}

// Parts for one player each matter only when there are several.
bool SongParser::OnPlayerPhraseNote(int tick, int note, bool on) {
    const int player = note - (kOctave * mNumDifficulties + mPlayerSlot + kPlayerPhraseBase);
    if (player < 0 || player >= kNumPlayerPhrases || !mSeparateParts) return false;
    if (mNumPlayers <= 1) return true;

    int& start = mPlayerPhraseStarts[player];
    if (on && start != -1) {
        Error("a player's part begins inside another", tick);
        return true;
    }
    if (on)
        start = tick;
    else
        EndPhrase(static_cast<BeatmatchPhraseType>(kPlayer0Phrase + player), start, tick);

    for (DifficultyInfo& difficulty : mDifficulties) {
        const int bit = 1 << player;
        difficulty.mActivePlayers = on ? difficulty.mActivePlayers | bit : difficulty.mActivePlayers & ~bit;
        for (GemInProgress& gem : difficulty.mGems)
            if (gem.mStartTick == tick) gem.mPlayers = difficulty.mActivePlayers;
    }
    return true;
}

bool SongParser::OnDrumMapNote(int tick, int note, bool on) {
    const int lane = note - kFirstDrumMap;
    if (!mDrumStyle || lane < 0 || lane >= kDrumMapLanes) return false;
    mSink.DrumMapLane(mTrack, tick, lane, on);
    return true;
}

void SongParser::OnGemNote(int tick, int note, bool on) {
    for (int d = 0; d < mNumDifficulties; ++d) {
        const int slot = note - (kFirstGem + kOctave * d);
        if (slot < 0 || slot >= mNumSlots) continue;
        if (on)
            mDifficulties[d].mGems[slot] = {tick, -1, mDifficulties[d].mActivePlayers};
        else
            EndGem(d, slot, tick);
        return;
    }
}

// The first note of a chord that ends makes the gem; it gives the chord its length and its players.
void SongParser::EndGem(int difficulty, int slot, int tick) {
    DifficultyInfo& info = mDifficulties[difficulty];
    const GemInProgress gem = info.mGems[slot];
    if (gem.mStartTick == -1) {
        if (gem.mChordEnd == -1)
            Error("a note ends that never began", tick);
        else if (std::abs(tick - gem.mChordEnd) > kChordTicks)
            Error("the notes of a chord end apart", tick);
        return;
    }
    MultiGemInfo multi;
    multi.mSlots = CloseChord(info, slot, tick);
    if (!InBounds(gem.mStartTick)) return;
    multi.mTrack = mTrack;
    multi.mMs = Ms(gem.mStartTick);
    multi.mDurationMs = Ms(tick) - multi.mMs;
    multi.mTick = gem.mStartTick;
    multi.mDurationTicks = tick - gem.mStartTick;
    multi.mIgnoreDuration = mIgnoreDurations || multi.mDurationTicks <= kShortGemTicks;
    multi.mPlayers = gem.mPlayers;
    if (info.mForcedHammerOn.Holds(gem.mStartTick))
        multi.mStrumMode = kForcedHammerOn;
    else if (info.mForcedStrum.Holds(gem.mStartTick))
        multi.mStrumMode = kForcedStrum;
    mSink.AddMultiGem(difficulty, multi);
}

// Answers the lanes of the chord that the slot's note belongs to. Drums have no chords.
int SongParser::CloseChord(DifficultyInfo& difficulty, int slot, int endTick) {
    const int start = difficulty.mGems[slot].mStartTick;
    int slots = 0;
    for (int lane = 0; lane < mNumSlots; ++lane) {
        GemInProgress& gem = difficulty.mGems[lane];
        const bool joins =
            !mDrumStyle && gem.mStartTick != -1 && std::abs(gem.mStartTick - start) <= kChordTicks;
        if (lane != slot && !joins) continue;
        gem = {-1, endTick, 0};
        slots |= 1 << lane;
    }
    return slots;
}
