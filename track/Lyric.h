#pragma once
// The words of a song as they are shown. A Lyric is one syllable with its times and place; a LyricPlate holds
// those of a phrase as lines of one text, and gives each the colour of its state in every frame.

#include "render/Group.h"
#include "render/Text.h"
#include "track/TrackScenes.h"

#include <array>
#include <limits>
#include <memory>
#include <vector>

struct VocalNote;

struct Lyric {
    static constexpr float kNever = std::numeric_limits<float>::max();

    int StartTick() const;
    bool PitchNote() const; // sung, and not spoken
    float EndPos() const { return mX + mWidth; }
    void SetChunkEnd(bool end) { mChunkEnd = end; }
    void SetAfterDeploy(int section) { mAfterDeploy = section; }
    bool UpdateColor(const Yrn::Color& color); // whether it is another one

    const VocalNote* mNote = nullptr; // the first that it is sung on
    String mText;
    bool mWordEnd = false;

    // Times: when it lights up as the next one, when it is sung, when it goes.
    float mComing = -kNever;
    float mStart = 0, mEnd = 0;
    float mHide = kNever;

    // Lines that stand still are read in chunks, with room between them where energy can be deployed.
    bool mChunkEnd = false;
    int mAfterDeploy = -1; // the freestyle section right before it

    float mX = 0, mZ = 0; // in its line's scroller
    float mWidth = 0;

    // In the plate
    int mLine = -1; // of the text; -1 before it is there and once it has gone
    Yrn::Color mColor{0, 0, 0, 1};
};

// The syllable as it is written: with what joins it to the next one, or the space after a word.
String UpdateSyllableText(const String& text, bool isStatic, bool& wordEnd);

class LyricPlate {
public:
    using Colors = std::array<Yrn::Color, 4>; // by LyricState

    // Looks like the template; spoken words like the other one.
    LyricPlate(const RndText& sung, const RndText& spoken);
    ~LyricPlate();

    // Filling. What is added counts as set up once SetUp and BakeLyric have given it colours and places.
    void HookUpParents(RndGroup* group, RndTransformable* scroller);
    void AddLyric(const Lyric& lyric);
    float EstimateLyricWidth(const Lyric& lyric) const;
    void SetRecycleTime(float ms) { mRecycleMs = ms; }
    void UpdateStaticTiming(float phraseHighlightMs);
    void SetUp(const Colors& sung, const Colors& spoken);
    void BakeLyric(Lyric& lyric); // where its x and z say
    void Reset();

    bool Empty() const { return mLyrics.empty(); }
    bool IsSetUp() const { return mSetUp; }
    std::vector<Lyric>& Lyrics() { return mLyrics; }
    Lyric* LatestLyric() { return Empty() ? nullptr : &mLyrics.back(); }
    float GetBeginMs() const { return Empty() ? Lyric::kNever : mLyrics.front().mStart; }
    float GetLastLyricXBeforeMS(float ms) const; // 0 when there is none
    float RecycleTime() const { return mRecycleMs; }

    // On the track
    float CurrentStartX() const;
    float CurrentEndX() const { return CurrentStartX() + mWidth; }
    void Poll(float ms, bool almostConsumed); // a plate almost consumed drops its words as they are sung
    void MoveTo(float sungZ, float spokenZ);

private:
    const RndText::Style& StyleOf(const Lyric& lyric) const {
        return lyric.PitchNote() ? mSungStyle : mSpokenStyle;
    }
    void SetColor(Lyric& lyric, const Yrn::Color& color);
    void CheckSync();

    std::unique_ptr<RndText> mText;
    RndText::Style mSungStyle, mSpokenStyle;
    std::vector<Lyric> mLyrics;
    Colors mSungColors, mSpokenColors;
    float mWidth = 0;
    float mRecycleMs = Lyric::kNever;
    bool mSetUp = false;
    bool mNeedsSync = false;
};
