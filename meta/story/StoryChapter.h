#pragma once
// A chapter of the story, whose songs are played one at a time, or a challenge, which is played as one set.
// It is made from a collection of the type "Song_Group". Its name counts as a song's, so that the results of
// a challenge are kept like those of a song.

#include "core/Str.h"
#include "meta/story/DataDrivenCollection.h"

class UILabel;

class StoryChapter : public Yrn::Object {
    OBJECT_MIXIN(StoryChapter, "StoryChapter");

public:
    explicit StoryChapter(DataDrivenCollection& collection);

    Symbol ChapterName() const { return mCollection.CollectionName(); }
    String DisplayName() const;
    void ApplyChapterName(UILabel* label) const;
    int ChapterNumber() const { return mNumber; }
    bool IsChallenge() const { return mIsChallenge; }
    bool IsDownload() const { return mIsDownload; }
    bool IsValidChallenge() const { return mIsDownload ? IsComplete() : mIsChallenge; }
    const String& TeaserImage() const { return mTeaserImage; }
    const String& LockedTeaserImage() const { return mLockedTeaserImage; }

    // Its songs, and what it brings when it is completed
    int NumSongs() const { return static_cast<int>(mSongs.size()); }
    Symbol GetSong(int i) const { return i >= 0 && i < NumSongs() ? mSongs[i] : Symbol(); }
    const std::vector<Symbol>& Songs() const { return mSongs; }
    bool HasSong(Symbol song) const;
    bool IsSongInitiallyUnlocked(Symbol song) const;
    const std::vector<Symbol>& BonusSongs() const { return mBonusSongs; }
    const std::vector<Symbol>& BonusMedia() const { return mBonusMedia; }
    int ValidSongCount() const; // how many of its songs are here
    bool IsComplete() const { return ValidSongCount() == NumSongs(); }
    bool IsShared() const;   // every console of the session has them all
    Symbol Refusal() const;  // the screen that says why it can't be chosen as a whole, or nothing
    Symbol GetVenue() const; // that of the first song that is here, else "unknown"

    // What its collection says
    bool IsAlwaysUnlocked() const { return mCollection.IsAlwaysUnlocked(); }
    bool IsUnlockable() const { return mCollection.IsUnlockable(); }
    int UnlockableResult() const { return mCollection.UnlockableResult(); }
    bool CanUnlockWithCred() const; // now, or with more credits
    void UnlockChapter() const { mCollection.Unlock(); }
    bool IsCompletionCriteriaMet() const { return mCollection.IsCompletionCriteriaMet(); }
    DataDrivenCollection& Collection() const { return mCollection; }

    static int MaxStarsPerSong() { return sMaxStarsPerSong; }
    static void SetMaxStarsPerSong(int stars) { sMaxStarsPerSong = stars; }

private:
    void AddAsset(const CollectionAsset& asset);
    void ReadMetaInfo(); // which songs are locked at the start

    DataDrivenCollection& mCollection;
    std::vector<Symbol> mSongs;
    std::vector<Symbol> mLockedAtStart; // of the songs
    std::vector<Symbol> mBonusSongs;
    std::vector<Symbol> mBonusMedia;
    int mNumber = 1;
    bool mIsChallenge = false;
    bool mIsDownload = false;
    String mTeaserImage;
    String mLockedTeaserImage;

    static int sMaxStarsPerSong;
};
