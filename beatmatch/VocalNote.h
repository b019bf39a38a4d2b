#pragma once
// What a singer sees and is judged by: notes with their syllables, and the phrases they form.

#include "core/Str.h"

#include <cstdint>
#include <limits>

struct VocalNote {
    void SetDuration(float ms, unsigned short ticks) {
        mDurationMs = ms;
        mDurationTicks = ticks;
    }
    float EndMs() const { return mMs + mDurationMs; }
    int EndTick() const { return mTick + mDurationTicks; }
    bool PlayableBy(int slot) const { return mPlayers >> slot & 1; }

    int mPhrase = -1; // index of the phrase that holds it
    int mStartPitch = 0;
    int mEndPitch = 0; // another than the start pitch on glides
    float mMs = 0;
    int mTick = 0;
    float mDurationMs = 0;
    uint16_t mDurationTicks = 0;
    String mLyric;               // UTF-8
    bool mUnpitched = false;     // spoken or shouted
    bool mEasyUnpitched = false; // unpitched, and easier to score
    bool mPercentMarked = false;
    uint8_t mPlayers = 0;       // mask of the player slots that sing it
    bool mContinuation = false; // goes on with the syllable before
    bool mLyricShift = false;   // a new line of lyrics begins after it
    bool mShowLyric = true;
};

struct VocalPhrase {
    static constexpr float kNoPitch = std::numeric_limits<float>::max();

    int EndTick() const { return mTick + mDurationTicks; }
    bool PlayableBy(int slot) const { return mPlayers >> slot & 1; }

    float mMs = 0;
    float mDurationMs = 0;
    int mTick = -1;
    int mDurationTicks = -1; // -1 while its end has not been read
    int mFirstNote = -1;
    int mEndNote = -1;     // one past the last
    bool mSinging = false; // holds a note with a pitch
    bool mRangeBreak = false;
    float mLowPitch = kNoPitch;
    float mHighPitch = -kNoPitch;
    uint8_t mPlayers = 0;
    bool mTambourine = false; // no singing, but tambourine gems
};
