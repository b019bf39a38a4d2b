// Vocal tracks. A sung note is a note and a lyric at the same tick; the lyric may come first, while the note
// before it still sounds. Marks around the syllable say how it is sung and shown:
//
//   +...   goes on with the syllable before, gliding to the new pitch
//   ...#   spoken          ...^   spoken, and easier to score
//   ...$   not shown       ...%   marked; "/", "1" and "2" have no meaning here
#include "beatmatch/SongParser.h"
#include "beatmatch/SongParserSink.h"
#include "core/UTF8.h"

#include <algorithm>
#include <cstring>

namespace {

constexpr int kRangeShiftNote = 0;
constexpr int kLyricShiftNote = 1;
constexpr int kTambourineNote = 96;
constexpr int kEnergyNote = 116;

constexpr int kPitchOffsetControl = 8;
constexpr int kNoPitchOffset = 50;
constexpr int kMaxPitchOffset = 100;

} // namespace

void SongParser::OnVocalMessage(int tick, unsigned char status, int data1, int data2) {
    if (IsMidi(status, kMidiNoteOn) || IsMidi(status, kMidiNoteOff))
        OnVocalNote(tick, data1, IsMidi(status, kMidiNoteOn));
    else if (data1 == kPitchOffsetControl && data2 <= kMaxPitchOffset)
        mSink.AddPitchOffset(tick, static_cast<float>(data2 - kNoPitchOffset));
}

void SongParser::OnVocalNote(int tick, int note, bool on) {
    const int player = note - (kOctave * mNumDifficulties + mPlayerSlot + kPlayerPhraseBase);
    if (player >= 0 && player < kNumPlayerPhrases) {
        if (on)
            mSink.StartVocalPlayerPhrase(tick, player);
        else
            mSink.EndVocalPlayerPhrase(tick, player);
        OnPlayerPhraseNote(tick, note, on);
    } else if (note >= mLowVocalPitch && note < mHighVocalPitch) {
        if (on)
            StartSungNote(tick, note, nullptr);
        else
            EndSungNote(tick);
    } else if (note == kEnergyNote) {
        OnEnergyNote(tick, on);
    } else if (note == kTambourineNote && on) {
        mSink.OnTambourineGem(tick);
    } else if (note == kLyricShiftNote && on) {
        mSink.AddLyricShift(tick);
    } else if (note == kRangeShiftNote && on) {
        mRangeShiftStart = tick;
    } else if (note == kRangeShiftNote && mRangeShiftStart != -1) {
        mSink.AddRangeShift(mRangeShiftStart, Ms(tick) - Ms(mRangeShiftStart));
        mRangeShiftStart = -1;
    }
}

// Called with the pitch and with the lyric, in either order.
void SongParser::StartSungNote(int tick, int pitch, const Lyric* lyric) {
    if (!InBounds(tick)) return;
    if (lyric && mSung.mHasLyric) {
        if (mPendingLyric.mTick != -1) Error("lyrics without notes", tick);
        mPendingLyric = *lyric;
        return;
    }
    VocalNote& note = mSung.mNote;
    if ((mSung.mHasPitch || mSung.mHasLyric) && note.mTick != tick)
        Error("a lyric begins apart from its note", tick);
    note.mMs = Ms(tick);
    note.mTick = tick;
    if (!lyric) {
        if (mSung.mHasPitch) Error("a note begins inside another", tick);
        note.mStartPitch = note.mEndPitch = pitch;
        mSung.mHasPitch = true;
    }
    if (mPendingLyric.mTick != -1) {
        if (mPendingLyric.mTick != tick || lyric || mSung.mHasLyric) Error("more lyrics than notes", tick);
        TakeLyric(mPendingLyric);
        mPendingLyric = {};
    }
    if (lyric) TakeLyric(*lyric);
    if (mSung.mHasPitch && mSung.mHasLyric && note.mContinuation) AddGlide();
}

void SongParser::TakeLyric(const Lyric& lyric) {
    VocalNote& note = mSung.mNote;
    String text = lyric.mText;
    if (text[0] == '+') {
        note.mContinuation = true;
        text.erase(0, 1);
    }
    while (!text.empty() && strchr("#^$%/12", text.rindex(-1))) {
        const char mark = text.rindex(-1);
        if (mark == '#' || mark == '^') note.mUnpitched = true;
        if (mark == '^') note.mEasyUnpitched = true;
        if (mark == '$') note.mShowLyric = false;
        if (mark == '%') note.mPercentMarked = true;
        text.erase(text.length() - 1);
    }
    if (!IsUTF8(text.c_str())) { // older charts have a byte for each letter
        char utf8[256];
        ASCIItoUTF8(utf8, sizeof utf8, text.c_str());
        text = utf8;
    }
    note.mLyric = text;
    mSung.mHasLyric = true;
}

// Between the note before and its continuation, the voice moves from the one pitch to the other.
void SongParser::AddGlide() {
    const VocalNote& next = mSung.mNote;
    if (!mLastSung || mLastSung->EndTick() >= next.mTick) return;
    VocalNote glide = *mLastSung;
    glide.mMs = mLastSung->EndMs();
    glide.mTick = mLastSung->EndTick();
    glide.SetDuration(next.mMs - glide.mMs,
                      static_cast<unsigned short>(std::min(next.mTick - glide.mTick, 0xFFFF)));
    glide.mStartPitch = mLastSung->mEndPitch;
    glide.mEndPitch = next.mStartPitch;
    glide.mLyric = "";
    glide.mContinuation = true;
    mSink.AddVocalNote(glide);
}

void SongParser::EndSungNote(int tick) {
    if (!mSung.mHasPitch && !mSung.mHasLyric) return; // began outside the bounds, or never
    if (!mSung.mHasPitch || !mSung.mHasLyric) Error("a note without pitch or lyric", tick);
    VocalNote& note = mSung.mNote;
    note.SetDuration(Ms(tick) - note.mMs, static_cast<unsigned short>(std::min(tick - note.mTick, 0xFFFF)));
    mSink.AddVocalNote(note);
    mLastSung = note;
    mSung = {};
}
