#pragma once
// The current song as play sees it: its chart, which of its phrases several tracks share, where it and its
// ending begin and end, and what each player can earn in it. Every rule of scoring asks it.

#include "beatmatch/PhraseAnalyzer.h"
#include "beatmatch/SongData.h"

class DataEventList;
struct PlayerTrackConfig;

struct Extent {
    int start = 0; // ticks
    int end = 0;
};
struct ExtentMs {
    float start = 0;
    float end = 0;
};

// A place in the song, each part counted from 0.
struct MBT {
    int mMeasure = 0;
    int mBeat = 0; // in the measure
    int mTick = 0; // in the beat
};

class SongDB {
public:
    explicit SongDB(SongData& data);
    ~SongDB();

    SongData& GetData() const { return mData; }
    // Once the chart is loaded. `markers` are the events of the song's sections, coda and end.
    void PostLoad(const DataEventList* markers);

    // Time
    float GetSongDurationMs() const { return mDurationMs; }
    int GetCodaStartTick() const { return mCodaStart; } // -1 when the song has none
    bool IsInCoda(int tick) const { return mCodaStart != -1 && tick >= mCodaStart; }
    int GetNumSections() const { return static_cast<int>(mSections.size()); }
    Symbol GetSectionName(int section) const;   // as the chart has it; empty for one that there is not
    int FindSection(Symbol name) const;         // the first of that name, or -1
    Extent GetSectionBounds(int section) const; // the last one ends with the song

    MBT GetMBT(int tick) const;
    int GetBeatsPerMeasure(int tick) const;

    // Gems
    int GetNumTracks() const { return mData.GetNumTracks(); }
    int GetNumTrackData() const { return mData.GetNumTracks(); }
    GameGemList& GetGemList(int track) const { return *mData.GetGemList(track); }
    GameGemList& GetGems(int track) const { return GetGemList(track); }
    const GameGem& GetGem(int track, int gem) const { return GetGemList(track).GetGem(gem); }
    int GetTotalGems(int track) const { return GetGemList(track).NumGems(); }
    GameGemInfoList* GetGemInfos(int track, const UserGuid& user) const {
        return mData.GetGemInfoList(user, track);
    }

    FillInfo* GetFillInfo(int track, int /*tick*/) const { return mData.GetFillInfo(track); }
    // Whether the lane of a drum track stands for the other drum there: a tom, not a cymbal.
    bool IsAlternateGem(int track, int tick, int lane) const;

    // Changing the loaded song, for practice and the trainers
    void EnableGems(int track, float startMs, float endMs) { mData.EnableGems(track, startMs, endMs); }
    void RecalculateGemTimes(int track) { mData.RecalculateGemTimes(track); }
    void CopyGems(int startTick, int endTick, int destTick, int count, int difficulty, int destTrack,
                  int sourceTrack, int limitTick, const UserGuid& user) {
        mData.CopyGems(difficulty, startTick, endTick, destTick, count, destTrack, sourceTrack, limitTick,
                       user);
    }

    // Phrases of one track. A common phrase is an energy phrase, shared with other tracks or not.
    bool IsInPhrase(BeatmatchPhraseType type, int track, int gem) const;
    bool GetPhraseExtents(BeatmatchPhraseType type, int track, int tick, Extent& extent) const;
    const std::vector<int>& GetPhraseIDs(int track) const { return mPhraseIDs[track]; } // by gem, -1 for none
    int GetCommonPhraseID(int track, int tick) const;
    bool GetCommonPhraseExtent(int track, int phrase, Extent& extent) const;
    // By common phrase, the mask of its tracks.
    const std::vector<int>& GetSpotlightPhraseInfo() const { return mAnalyzer.GetPhrases(); }
    bool IsActive(float ms, int track, int slot) const; // the slot's player has this part of the song

    // Vocals
    int GetVocalNoteListCount() const { return mData.GetVocalNoteListCount(); }
    VocalNoteList* GetVocalNoteList(int part) const { return mData.GetVocalNoteList(part); }
    float GetPitchOffsetForTick(int tick) const; // cents

    // What a user's part is worth: every gem at the plain rate, the same with the multipliers of an unbroken
    // streak, and the solos. Singers reckon their own.
    struct BasePoints {
        int mMax = 0;
        int mMaxStreak = 0;
        int mBonus = 0;
    };
    int GetBaseMaxPoints(const UserGuid& user) const { return PointsOf(user).mMax; }
    int GetBaseMaxStreakPoints(const UserGuid& user) const { return PointsOf(user).mMaxStreak; }
    int GetBaseBonusPoints(const UserGuid& user) const { return PointsOf(user).mBonus; }
    void SetBasePoints(const UserGuid& user, const BasePoints& points);
    // Makes the scores of two parts comparable: the richest part counts as it is.
    float GetScoreNormalizationFactor(int slot) const;

private:
    struct UserPoints {
        UserGuid mUser;
        BasePoints mPoints;
    };

    void ReadMarkers(const DataEventList& markers);
    void AnalyzePhrases();
    void CountPoints();
    BasePoints CountPoints(const PlayerTrackConfig& player) const;
    int CountSoloPoints(int track, Symbol instrument, int slot) const;
    const BasePoints& PointsOf(const UserGuid& user) const;

    SongData& mData;
    PhraseAnalyzer mAnalyzer;
    std::vector<std::vector<int>> mPhraseIDs; // by track and gem
    struct Section {
        Symbol mName;
        int mTick; // the first
    };
    std::vector<Section> mSections;
    float mDurationMs = 0;
    int mCodaStart = -1;
    std::vector<UserPoints> mPoints;
};

extern SongDB* TheSongDB;
