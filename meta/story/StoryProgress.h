#pragma once
// One band's save of the story, and the rules by which it grows: what a finished set brings, what opens, and
// what is new. The profile keeps up to five of them; the story plays on one (meta/story/Story.h).
//
// Questions about a chapter, song or keepsake that the story does not know answer no, 0 or nothing.

#include "core/Object.h"
#include "core/ObjectId.h"
#include "core/Str.h"
#include "meta/story/StoryRecord.h"

class LocalRovuUser;
class Profile;
class StoryChapter;
class StoryHint;
class StoryMemorabilia;

// Knows whether it holds changes that no save has yet.
class StorySavable : public virtual Yrn::Object {
    OBJECT_MIXIN(StorySavable, "StorySavable");

public:
    enum DirtyMask { kDirtySave = 1 };
    virtual void SetDirty(bool dirty, int mask) {
        if (mask & kDirtySave) mDirty = dirty;
    }
    bool IsDirtySave() const { return mDirty; }

private:
    bool mDirty = true;
};

class StoryProgress : public StorySavable, protected StoryRecord {
    OBJECT_MIXIN(StoryProgress, "StoryProgress", StorySavable);

public:
    static void Init(const DataArray* config); // the block "story"
    StoryProgress();                           // a new story
    explicit StoryProgress(const StoryRecord& record) { Assign(record); }

    const StoryRecord& GetRecord() const { return *this; }
    // Takes over what was read. Whoever holds the progress keeps it.
    void Assign(const StoryRecord& record);
    void AssignCopy(StoryRecord record); // another console's; what this story does not know is left out

    const DateTime& GetCreationDate() const { return mCreationDate; }
    Profile* GetOwner() const;               // null for a copy of another console's
    LocalRovuUser* GetProgressOwner() const; // the owner's first user
    void Poll();                             // once a frame while it is played on

    // ---- Chapters and their songs

    enum Status { kChapterLocked, kChapterOpen, kChapterNew };
    Status ChapterStatus(const StoryChapter& chapter);
    bool IsChapterLocked(const StoryChapter& chapter) { return ChapterStatus(chapter) == kChapterLocked; }
    bool IsChapterUnplayed(const StoryChapter& chapter);
    bool IsChapterCompleted(const StoryChapter& chapter);
    bool WasChapterAttempted(const StoryChapter& chapter); // a challenge
    bool IsChapterSongPlayed(const StoryChapter& chapter, Symbol song);
    bool IsChapterSongUnLocked(const StoryChapter& chapter, Symbol song);
    bool IsChapterChallengePlayed(Symbol challenge);
    int GetNumPlayedSongs(const StoryChapter& chapter);
    void UnlockChapter(const StoryChapter& chapter);
    bool IsFinaleComplete() const { return mStoryComplete; }

    StoryChapter* GetChapter(Symbol name) const;
    Symbol GetRandomChapterSong(Symbol chapter) const;
    String ChapterDescription(const StoryChapter& chapter) const;
    bool HasChapterChallenges();       // that are open
    bool IsChapterChallengeGroupNew(); // some open one was never played to its end
    enum ChallengeFilter : unsigned { kLocked = 1, kUnlocked = 2, kOnlyValid = 4, kNoDownloads = 8 };
    int GetNumChallenges(unsigned filter);
    bool StoryHasEnoughPlayers(int players, bool downloadsToo); // each song was played by so many, or by all

    // At a venue
    int GetVenueChapterCount(Symbol venue) const;
    int GetVenueChapterCompletionCount(Symbol venue);
    int GetVenueChallengeCount(Symbol venue) const;
    int GetVenueChallengeCompletionCount(Symbol venue);

    // ---- Results. A challenge has one as a song of its own name.

    int ChapterSongStars(const StoryChapter& chapter, Symbol song);       // the best
    int ChapterSongStarsAtBest(const StoryChapter& chapter, Symbol song); // on the highest difficulty played
    int ChapterChallengeStars(Symbol challenge);
    int GetNumPlayersForSong(const StoryChapter& chapter, Symbol song);
    int GetDifficultyForSong(const StoryChapter& chapter, Symbol song);

    // ---- A finished set: what it was worth, and what it opens

    void HandleCompleteSongSet(const StoryChapter& chapter, Symbol songSet, int stars, int score,
                               int difficulty, int players, int numSongs);
    void SetAttemptedChapter(const StoryChapter& chapter); // a challenge that was lost
    void EarnStoryAccomplishment(Symbol name);             // for everybody who plays

    const LastSetState& GetLastSet() const { return mLastSet; }
    int GetLastSetTotalStars() const;
    bool HasRecentMemoUnlocks() const { return !mLastSet.mRecentMemorabilia.empty(); }
    void ClearLastSetState() { mLastSet.Clear(); }

    // ---- Keepsakes; those with an award number are prizes

    bool IsMemorabiliaUnlocked(Symbol name) const;
    bool IsAwardMemo(Symbol name) const;
    enum MemoKind : unsigned { kPrizes = 1, kNoPrizes = 2, kAnyMemo = 3 };
    bool HasMemorabilia(unsigned kinds) const;
    int GetNumTotalMemorabilia() const;
    int GetMemoTotalForSymbol(Symbol songOrChapter) const;
    int GetMemoUnlockedForSymbol(Symbol songOrChapter) const;
    int GetMemoTotalForChapter(const StoryChapter& chapter) const; // its songs' too
    int GetMemoUnlockedForChapter(const StoryChapter& chapter) const;
    void GetMemoEarnedAndTotal(int& earned, int& total) const; // of all chapters but challenges
    bool IsMemorabiliaGroupNew() const;
    bool IsPrizeGroupNew() const;

    // ---- Bonus songs and media, and what nobody has looked at yet

    bool HasBonusSongs() const { return !mUnlockedBonusSongs.empty(); }
    int GetNumUnlockedBonusSongs() const { return static_cast<int>(mUnlockedBonusSongs.size()); }
    bool IsBonusSongUnlocked(Symbol song) const { return mUnlockedBonusSongs.contains(song); }
    Symbol GetBonusSongByIndex(int i) const; // the empty symbol past the last one
    bool IsMediaUnlocked(Symbol name) const { return mUnlockedMedia.contains(name); }
    std::vector<Symbol> GetUnlockedMedia() const; // by name
    bool IsBonusItemNew(Symbol name) const { return mNewItems.contains(name); }
    bool HandleBonusItemViewed(Symbol name); // whether it was new
    // The film that ends the story is new as well until the band has seen it, be it another day.
    static constexpr char kEndCredits[] = "end_credits";

    // ---- Seen once

    void HandleHintSeen(Symbol name);
    bool HasHintBeenSeen(Symbol name) const { return mSeenHints.contains(name); }
    const StoryHint* GetFirstUnseenReadyHint() const; // null for none
    bool HasSeenChapterVenueIntro(int chapterNumber) const {
        return mVenueIntrosSeen.contains(chapterNumber);
    }
    void MarkChapterVenueIntroAsSeen(int chapterNumber, bool seen = true);

    // ---- Credits. They are earned, and open challenges, but never spent. A set pays as it ends.

    void AddCreditsEarned(int credits); // below 0 as well, as long as the bank holds them
    int GetCreditsEarned() const { return mCreditsEarned; }
    int GetCreditsBanked() const { return mCreditsBanked; }
    // Told "credits_updated" with the number to show, which runs towards what is in the bank.
    void AddCreditsWatcher(Yrn::Object* watcher) { mCreditsWatchers.push_back(ObjectId(watcher)); }
    void RemoveCreditsWatcher(Yrn::Object* watcher);

protected:
    // To be called after every change that is saved or that the other consoles are told.
    void HandleDirty(int mask);
    ChapterState& FindChapterState(Symbol chapter); // a new, locked one for a chapter that was not met yet

private:
    SongSetState* FindSongSet(Symbol chapter, Symbol songSet); // null when it was never finished
    void Changed() { HandleDirty(kDirtySave); }
    bool AreChapterSongsCompleted(const StoryChapter& chapter);

    // What a finished set opens
    void ImproveResult(Symbol chapter, Symbol songSet, int stars, int difficulty, int players);
    bool UnlockChapters();
    void MarkCompleted(const StoryChapter& chapter);
    void UpdateStoryCompletion();
    void HandleChapterFinished(const StoryChapter& chapter);
    int WorthOfLastSet() const;
    void PayForLastSet(const StoryChapter& chapter);
    void UnlockMemoAndPrizes(const StoryChapter& chapter);
    void UnlockMemorabilia(Symbol name);
    void UnlockBonusSong(Symbol song);
    void UnlockMedia(Symbol name);

    void ShowBankedCredits();

    static int sCreditsForStar, sCreditsForItem;
    static float sDisplayCreditsIncrementRate; // a second; below 0: at once
    int mDisplayedCredits = 0;                 // go towards those in the bank
    float mExactDisplayedCredits = 0;
    std::vector<ObjectId> mCreditsWatchers;
    bool mUnlockedChallenge = false; // until a script clears it
};

// The title's own: locked challenges have a price, which rises with each one that is open.
class StoryProgressFalwen : public StoryProgress {
    OBJECT_MIXIN(StoryProgressFalwen, "StoryProgressFalwen", StoryProgress);

public:
    using StoryProgress::StoryProgress;

    int GetNextCredThreshold();           // what the cheapest one costs; 0 for none
    int GetNumChallengesForCurrentCred(); // how many could be opened, one after the other

private:
    std::vector<int> GetBasePrices(); // of the locked ones, the cheapest first
};
