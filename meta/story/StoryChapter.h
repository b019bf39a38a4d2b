#pragma once
// A chapter of the story, or a challenge: songs that are played one at a time, or as one set.

#include "core/Object.h"
#include "core/Str.h"

#include <vector>

class StoryChapter : public Yrn::Object {
    OBJECT_MIXIN(StoryChapter, "StoryChapter");

public:
    struct SongInfo {
        Symbol mName;
        bool mInitiallyUnlocked = true;
    };

    Symbol ChapterName() const { return mName; }
    int ChapterNumber() const { return mNumber; }
    bool IsChallenge() const { return mIsChallenge; }
    bool IsDownload() const { return mIsDownload; }

    int NumSongs() const { return static_cast<int>(mSongs.size()); }
    Symbol GetSong(int i) const { return i >= 0 && i < NumSongs() ? mSongs[i].mName : Symbol(); }
    int ValidSongCount() const; // how many of them are here
    bool IsComplete() const { return ValidSongCount() == NumSongs(); }
    bool IsShared() const;   // every console of the session has them all
    Symbol GetVenue() const; // that of the first song that is here, else "unknown"

    const String& TeaserImage() const { return mTeaserImage; }
    const String& LockedTeaserImage() const { return mLockedTeaserImage; }

    static int MaxStarsPerSong() { return sMaxStarsPerSong; }
    static void SetMaxStarsPerSong(int stars) { sMaxStarsPerSong = stars; }

protected:
    Symbol mName;
    int mNumber = 1;
    std::vector<SongInfo> mSongs;
    bool mIsChallenge = false;
    bool mIsDownload = false;
    String mTeaserImage;
    String mLockedTeaserImage;

private:
    static int sMaxStarsPerSong;
};
