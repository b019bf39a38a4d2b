#include "meta/songselect/SongRecord.h"

#include "core/DataArray.h"
#include "core/File.h"
#include "core/MakeString.h"
#include "game/RovuUserMgr.h"
#include "game/SongMgr.h"
#include "render/Utl.h"

#include <algorithm>

const Messages<SongRecord> SongRecord::kMessages = {
    {"get_symbol", &SongRecord::GetSong},
    {"get_icon", [](SongRecord& self) { return Symbol(self.mIsDownload ? "dlc" : "disc"); }},
    {"year_released", [](SongRecord& self) { return self.mDateReleased.Year(); }},
    {"album_art_path", &SongRecord::AlbumArtPath},
    {"album_name", [](SongRecord& self) { return self.mAlbumName; }},
    {"get_rank", &SongRecord::GetRank},
    {"get_tier", &SongRecord::GetTier},
};
const Properties<SongRecord> SongRecord::kProperties;

SongRecord::SongRecord(const DataArray* entry)
    : mShortName(entry->Sym(0)), mName(TheSongMgr->SongName(mShortName)),
      mID(TheSongMgr->GetSongIDFromShortName(mShortName)), mVenue(TheSongMgr->Venue(mShortName)),
      mIsDownload(TheSongMgr->IsDownload(mShortName, entry)),
      mIsUnplayable(TheSongMgr->IsSongUnplayable(mShortName, MissingPartRule(), *TheRovuUserMgr, entry)),
      mVersionOk(TheSongMgr->CheckVersion(mShortName, entry)),
      mIsShared(TheSongMgr->IsSongShared(mShortName, entry)),
      mNumVocalParts(TheSongMgr->SongPartRank(mShortName, "vocals", entry) != 0
                         ? TheSongMgr->GetNumVocalParts(mShortName, entry)
                         : 0) {
    TheSongMgr->DateReleased(mShortName, mDateReleased);
    const char* album = nullptr;
    if (entry->FindData("album_name", album)) {
        mAlbumName = album;
        entry->FindData("album_track_number", mAlbumTrackNumber);
    }
    const DataArray* const ranks = entry->FindArray("rank");
    for (int i = 1; ranks && i < ranks->Size(); ++i) {
        const Symbol part = ranks->Array(i)->Sym(0);
        const float rank = ranks->Array(i)->Float(1);
        if (!Find(part)) mRanks.push_back({part, rank, TheSongMgr->RankTier(rank, part)});
    }
}

const SongRecord::Rank* SongRecord::Find(Symbol part) const {
    const auto found =
        std::find_if(mRanks.begin(), mRanks.end(), [&](const Rank& r) { return r.mPart == part; });
    return found == mRanks.end() ? nullptr : &*found;
}

float SongRecord::GetRank(Symbol part) const {
    const Rank* const rank = Find(part);
    return rank ? rank->mRank : 0;
}

int SongRecord::GetTier(Symbol part) const {
    const Rank* const rank = Find(part);
    return rank ? rank->mTier : -1;
}

// A download's picture can be read only while its pack is mounted.
String SongRecord::AlbumArtPath() const {
    const String path = TheSongMgr->GetAlbumArtPath(mShortName);
    const bool isThere = !path.empty() && FileExists(CacheResource(path.c_str()));
    return isThere ? path : String("ui/image/blank_album_art_keep.png");
}
