#pragma once
// The words of a vocal track, in two lines: the lead's below the notes, the harmonies' above them. Phrase by
// phrase they go onto plates. Scrolling lyrics stand at the x of their time. Static ones stand side by side
// and wait; once a chunk is sung, the line shifts to the next one, with room in between where energy can be
// deployed.

#include "track/Lyric.h"
#include "track/VocalTubes.h"

#include <deque>
#include <memory>

class DataArray;

class VocalLyrics {
public:
    explicit VocalLyrics(VocalTubes& tubes) : mTubes(tubes) {}

    void ReadTimingData(const DataArray& config);
    void ClearLyrics(VocalTrackScene* scene); // and begin again

    void Layout(const VocalView& view); // whatever comes near
    void PollLyricAnimations(VocalTrackScene& scene, float songMs, bool scrolling, bool recycle);

private:
    static constexpr int kParts = 3;

    // A static line's move to a new place, within a fixed time.
    struct LyricShift {
        float mMs;
        float mX;
        bool mFast = false;
    };
    struct Line {
        std::deque<std::unique_ptr<LyricPlate>> mPlates; // the oldest first, empty ones at the end
        int mPhrase = 0;                                 // the next to be laid out
        int mDeploy = 0;                                 // the next freestyle section to be drawn
        std::deque<LyricShift> mShifts;
        float mEndX = 0;      // where a static line's next word may begin
        float mScrollerX = 0; // where it rests
    };
    // The notes of a part that are still to become words.
    struct Source {
        const std::vector<VocalNote>* mNotes;
        int& mNext;

        bool Done() const { return !mNotes || mNext >= static_cast<int>(mNotes->size()); }
        const VocalNote& Note() const { return (*mNotes)[mNext]; }
        bool Begins(float byMs) const { return !Done() && Note().mMs <= byMs; }
    };
    // What laying out one part's words needs beside the line.
    struct Job {
        const VocalView& view;
        Line& line;
        bool lead;
        Source notes, merged; // merged: the second harmony's, in the same line
        const std::vector<VocalPhrase>& phrases;
        const TimeSpans& deploys;
        float estimatedEnd; // of a static line
        int deploy;         // the next section to leave room for
    };

    void LayoutPart(const VocalView& view, int part);
    void FollowShifts(const VocalView& view, bool lead);
    void UpdateLyricZ(const VocalView& view);

    void FillPlates(Job& job);
    static float LastNoteMs(const Job& job);
    bool IsTooEarly(const Job& job, const VocalPhrase& phrase) const;
    bool IsOver(const Job& job, const VocalPhrase& phrase) const;
    void SkipPhrase(Job& job, float endMs);
    void FillPlate(Job& job, LyricPlate& plate, float endMs);
    void TakeMerged(Job& job, LyricPlate& plate);
    void TakeNote(Job& job, LyricPlate& plate);
    bool CreateLyric(const VocalView& view, Source& source, Lyric& lyric) const;
    void AddLyric(Job& job, LyricPlate& plate, Lyric& lyric);
    void CheckDeploySections(Job& job, Lyric& lyric, Lyric* previous) const;
    bool IdenticalLyric(const VocalNote& a, const VocalNote& b) const;
    LyricPlate& GetNextLyricPlate(Job& job);

    void SetUpPlates(Job& job);
    LyricPlate::Colors GetColors(const Job& job, bool energy) const;
    void PlaceScrolling(Job& job, LyricPlate& plate);
    void PlaceStatic(Job& job, LyricPlate& plate, const Lyric* previous);
    void ShiftAfter(Job& job, const Lyric& chunkEnd, const Lyric& next);
    void PlaceDeploysBefore(Job& job, const Lyric& lyric);
    void PlaceLastDeploys(Job& job, const Lyric* previous);
    void BuildStaticDeploy(Job& job, int section, float startX, float endX);
    void BuildScrollingDeployZones(Job& job);

    static const Lyric* GetLastLyric(const Line& line);
    static const Lyric* GetLastBakedLyric(const Line& line);

    VocalTubes& mTubes;
    Line mLines[2]; // lead, harmonies
    int mNotes[kParts] = {};

    // Settings. Lengths are in the scene's units, times in milliseconds.
    float mDeploySize = 2, mDeployBuffer = 0.5f, mMargin = 0.1f;
    float mShiftMs = 100, mFastShiftMs = 20;
    float mAnticipationMs = 250; // how early a line shifts before its next word
    float mMinHighlightMs = 100; // that a word stays before its line shifts
    float mPhraseHighlightMs = 500;
    float mOverlapMs = 100; // words of two harmonies closer than that are shown once
};
