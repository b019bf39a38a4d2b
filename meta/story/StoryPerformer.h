#pragma once
// The set that is played in the story: one song of a chapter, or all songs of a challenge. It knows the
// chosen chapter, and tells the band's save what a finished set has brought.
//
// The console that the save belongs to has the local one, and tells the others, each of which has a remote
// one with a copy of the save. Both are the object that {story performer} answers.

#include "core/ObjPtr.h"
#include "meta/songselect/MetaPerformer.h"

class StoryChapter;
class StoryProgress;
struct LastSetState;
class UILabel;

class StoryPerformer : public MetaPerformer {
    OBJECT_MIXIN(StoryPerformer, "StoryPerformer", MetaPerformer);

public:
    StoryPerformer();

    virtual bool IsLocal() const = 0;
    virtual StoryProgress* GetProgress() const = 0; // null once the save is gone
    void OnProgressChanged() { SetSyncDirty(kSyncProgress); }

    // ---- What is chosen

    StoryChapter* CurChapter() const;              // null for none
    Symbol CurSongSet() const { return mSongSet; } // a song, or the chapter's name for a challenge
    Symbol FirstSong() const { return GetSong(0); }
    Symbol SelectedSongName() const;
    bool InChapterChallenge() const { return NumSongs() > 1; }
    bool CanPlaySong(Symbol song) const; // it is here, with a part for everybody

    // ---- Playing it

    Difficulty MinDifficulty() const; // the band's lowest
    bool EndsChapter() const;         // this is the last of its songs that the band had still to play
    bool IsWinning() const override;  // this is the last song of the story
    bool IsCurrentChapterUnplayed() const;
    bool ShouldPlayVenueIntro() const;
    bool ShouldPlayVenueOutro() const;
    void ApplyStorySetCompleteTitle(UILabel* label) const;
    PersistentGameData* GetPersistentGameData() override;
    void OnSongStarts() override;
    void SetAttemptedChapter() override;
    void CompleteSong(const std::vector<RovuUser*>& band, int stars, int score, int accumulatedScore,
                      int longestStreak, float totalStars, bool skipLeaderboards) override;

protected:
    // What of it changed, beside the set itself
    enum SyncMask : unsigned { kSyncResult = 0xF0, kSyncProgress = 0xF00 };

    virtual void CompleteChapterSongSet(int /*stars*/, int /*score*/) {}
    virtual void MarkCurrentChapterVenueIntroSeen() {}
    const LastSetState& LastSet() const;

    Symbol mChapter;
    Symbol mSongSet;
};

class StoryPerformerLocal : public StoryPerformer {
    OBJECT_MIXIN(StoryPerformerLocal, "StoryPerformerLocal", StoryPerformer);

public:
    explicit StoryPerformerLocal(StoryProgress* progress); // in the first chapter that is open

    bool IsLocal() const override { return true; }
    StoryProgress* GetProgress() const override { return mProgress; }

    // A chapter that the story does not have, and a song without a chapter, change nothing.
    void SetChapter(const StoryChapter* chapter);
    void SetCurrentChallenge(Symbol chapter);
    void SetCurrentSong(Symbol song);
    void ClearSongSet();
    void SelectMostRecentChapter();
    void SelectDefaultChapterChallenge(); // for a band that has not chosen any
    void SelectDefaultChapterSong();
    void SelectVenue(); // that of the set's first song

    void SelectSong(int index, Symbol song) override;
    void AdvanceSong(int stars) override;

    bool HasSyncPermission() const override { return true; }
    bool IsSyncAllowedFrom(unsigned) const override { return false; }
    void SyncSave(BinStream& stream, unsigned mask) const override;
    void SyncLoad(BinStream&, unsigned) override {}

private:
    void StartSet(Symbol songSet, std::vector<Symbol> songs);
    void CompleteChapterSongSet(int stars, int score) override;
    void MarkCurrentChapterVenueIntroSeen() override;

    ObjPtr<StoryProgress> mProgress;
};

class StoryPerformerRemote : public StoryPerformer {
    OBJECT_MIXIN(StoryPerformerRemote, "StoryPerformerRemote", StoryPerformer);

public:
    StoryPerformerRemote();
    ~StoryPerformerRemote() override;

    bool IsLocal() const override { return false; }
    StoryProgress* GetProgress() const override { return mProgress.get(); }
    void SelectSong(int, Symbol) override {} // the leader does

    bool HasSyncPermission() const override { return false; }
    void SyncSave(BinStream&, unsigned) const override {}
    void SyncLoad(BinStream& stream, unsigned mask) override;
    void OnSynchronized(unsigned mask) override;

private:
    std::unique_ptr<StoryProgress> mProgress; // the copy
};
