#pragma once
// What song select knows of a song: read once from the catalogue when the players enter, so that sorting and
// drawing thousands of them asks the catalogue nothing.

#include "core/DateTime.h"
#include "core/Object.h"
#include "core/Str.h"

#include <vector>

class SongRecord : public Yrn::Object {
    OBJECT_MIXIN(SongRecord, "SongRecord");

public:
    explicit SongRecord(const DataArray* entry); // the song's in the catalogue

    Symbol GetSong() const { return mShortName; }
    const char* GetName() const { return mName.c_str(); }
    int GetID() const { return mID; }
    Symbol GetVenue() const { return mVenue; }
    const DateTime& GetDateReleased() const { return mDateReleased; }
    bool IsDownload() const { return mIsDownload; }
    bool IsUnplayable() const { return mIsUnplayable; } // by this band
    bool IsVersionOk() const { return mVersionOk; }     // otherwise it needs a newer program
    bool IsShared() const { return mIsShared; }         // every console of the session has it

    const String& GetAlbumName() const { return mAlbumName; }
    int GetAlbumTrackNumber() const { return mAlbumTrackNumber; } // -1 for a single
    int GetNumVocalParts() const { return mNumVocalParts; }
    float GetRank(Symbol part) const; // how hard it is; 0 for a part that the song lacks
    int GetTier(Symbol part) const;   // -1 for such a part
    String AlbumArtPath() const;

private:
    struct Rank {
        Symbol mPart;
        float mRank;
        int mTier;
    };
    const Rank* Find(Symbol part) const;

    Symbol mShortName;
    String mName; // a download may leave the catalogue meanwhile
    int mID;
    Symbol mVenue;
    DateTime mDateReleased;
    bool mIsDownload;
    bool mIsUnplayable;
    bool mVersionOk;
    bool mIsShared;
    String mAlbumName;
    int mAlbumTrackNumber = -1;
    int mNumVocalParts;
    std::vector<Rank> mRanks;
};
