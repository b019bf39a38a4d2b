#pragma once
// What a band has reached in the story, as values: what the save file and the other consoles of a session
// keep of it. StoryProgress holds one and owns the rules that change it.

#include "core/DateTime.h"
#include "game/FixedSizeSaveable.h"
#include "game/TrackType.h"

#include <array>
#include <list>
#include <set>
#include <vector>

// The best result of a song in its chapter, or of a challenge, whose number is its chapter's.
struct SongSetState : FixedSizeSaveable {
    int mSongID = 0;
    std::array<int, kNumDifficulties> mStars{};
    int mNumPlayers = 0;
    int mBestDifficulty = 0;

    int GetStars() const; // the most of any difficulty
    int GetStars(int difficulty) const;
    void SetStars(int difficulty, int stars);

    static constexpr int SaveSize(int version) { return version < 53 ? 16 : 28; }
    void Save(BinStream& stream) const override;
    void Load(BinStream& stream, int version) override;
};

struct ChapterState : FixedSizeSaveable {
    Symbol mName;
    std::vector<SongSetState> mSongSets;
    bool mLocked = true;
    bool mCriteriaMet = false;
    std::set<int> mUnlockedSongs; // their numbers
    bool mAttempted = false;

    static constexpr int kMaxSongs = 15;
    static constexpr int SaveSize(int version) {
        return 54 + kMaxSongs * SongSetState::SaveSize(version) + (version >= 48) + (version >= 54) +
               (version >= 55 ? 4 + 4 * kMaxSongs : 0) + (version >= 56);
    }
    void Save(BinStream& stream) const override;
    void Load(BinStream& stream, int version) override;
};

enum ChapterUnlockType : int { kUnlockMemorabilia = 2, kUnlockBonusSong = 4, kUnlockChapterCompleted = 5 };

struct ChapterUnlock {
    ChapterUnlockType mType = kUnlockMemorabilia;
    Symbol mName;
    int mValue = 0;
};

// What the last set that was played to its end brought. It is shown and then forgotten.
struct LastSetState {
    int mStars = 0;
    int mNumSongs = 0;
    int mScore = 0;
    bool mFinishedSong = false;
    bool mFinishedChapter = false;
    bool mFinishedStory = false;
    bool mUnlockedChapter = false;
    Symbol mLastChapter;
    std::vector<ChapterUnlock> mUnlocks;
    std::list<Symbol> mRecentMemorabilia;
    std::list<Symbol> mRecentPrizes;

    void Clear(); // all but the last chapter
    int GetNumUnlocks() const { return static_cast<int>(mUnlocks.size()); }
    void AddUnlock(ChapterUnlockType type, Symbol name, int value) {
        mUnlocks.push_back({type, name, value});
    }
};

struct StoryRecord : FixedSizeSaveable {
    DateTime mCreationDate;
    std::list<ChapterState> mChapters; // a list, as callers hold on to a chapter while others join
    std::set<Symbol> mUnlockedMemorabilia;
    std::set<Symbol> mUnlockedBonusSongs;
    std::set<Symbol> mUnlockedMedia;
    std::set<Symbol> mNewItems; // which the players have not looked at
    std::set<Symbol> mSeenHints;
    int mNewGroups = 0;    // see NewGroup
    int mLastModified = 0; // a DateTime's code
    int mCreditsEarned = 0;
    int mCreditsBanked = 0;
    bool mStoryComplete = false;

    // Not saved, but known to the other consoles
    std::set<int> mVenueIntrosSeen; // chapter numbers
    LastSetState mLastSet;

    enum NewGroup { kNewMemorabilia = 1, kNewBonusSongs = 4 };

    // What the save file has room for
    static constexpr int kMaxChapters = 25;
    static constexpr int kMaxMemorabilia = 200;
    static constexpr int kMaxSongNames = 30; // bonus songs; media

    static int SaveSize(int version);
    void Save(BinStream& stream) const override;
    void Load(BinStream& stream, int version) override;

    // The shorter form for the other consoles. What is read joins the names that are there; the last set's
    // flags stay as they are.
    void SyncSave(BinStream& stream) const;
    void SyncLoad(BinStream& stream);

private:
    void LimitCredits(); // to what can be reckoned with
};
