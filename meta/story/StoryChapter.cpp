#include "meta/story/StoryChapter.h"

#include "core/Config.h"
#include "core/Contains.h"
#include "core/DataArray.h"
#include "core/Locale.h"
#include "game/SongMgr.h"
#include "ui/UILabel.h"

#include <algorithm>

const Messages<StoryChapter> StoryChapter::kMessages = {
    {"chapter_name", &StoryChapter::ChapterName},
    {"display_name", &StoryChapter::DisplayName},
    {"teaser_image", &StoryChapter::TeaserImage},
    {"first_song", [](StoryChapter& chapter) { return chapter.GetSong(0); }},
    {"num_songs", &StoryChapter::NumSongs},
    {"venue", &StoryChapter::GetVenue},
    {"refusal", &StoryChapter::Refusal},
    {"is_bonus_chapter", [](StoryChapter&) { return false; }}, // of this story, none is
};
const Properties<StoryChapter> StoryChapter::kProperties = {
    {"chapter_name", &StoryChapter::ChapterName},
};

int StoryChapter::sMaxStarsPerSong = 5;

StoryChapter::StoryChapter(DataDrivenCollection& collection) : mCollection(collection) {
    for (const CollectionAsset& asset : collection.Assets()) AddAsset(asset);
    int songID = 0;
    const auto read = [&collection](const char* name, auto take) {
        if (const DataNode* value = collection.TryProperty(name)) take(*value);
    };
    read("chapter_number", [&](const DataNode& value) { mNumber = value.Int(); });
    read("is_challenge", [&](const DataNode& value) { mIsChallenge = value.Int() != 0; });
    read("is_dlc", [&](const DataNode& value) { mIsDownload = value.Int() != 0; });
    read("teaser_image", [&](const DataNode& value) { mTeaserImage = value.Str(); });
    read("locked_teaser_image", [&](const DataNode& value) { mLockedTeaserImage = value.Str(); });
    read("song_id", [&](const DataNode& value) { songID = value.Int(); });
    if (songID > 0) TheSongMgr->TakeSongID(ChapterName(), songID);
    ReadMetaInfo();
}

// What is no song may be a collection of what the chapter brings.
void StoryChapter::AddAsset(const CollectionAsset& asset) {
    if (asset.mType == "Song") return mSongs.push_back(asset.mName);
    const DataDrivenCollection* const bonus = mCollection.FindCollection(asset.mName);
    if (!bonus) return;
    for (Symbol song : bonus->AssetsOfType("Song", 0)) mBonusSongs.push_back(song);
    for (Symbol media : bonus->AssetsOfType("Media", 0)) mBonusMedia.push_back(media);
}

// (song_meta_info (song (locked_at_start 1)) ...)
void StoryChapter::ReadMetaInfo() {
    const DataArray* const info = SystemConfig("song_meta_info");
    for (int i = 1; info && i < info->Size(); ++i) {
        const DataArray* const song = info->Array(i);
        bool locked = false;
        song->FindData("locked_at_start", locked);
        if (locked && HasSong(song->Sym(0))) mLockedAtStart.push_back(song->Sym(0));
    }
}

String StoryChapter::DisplayName() const { return Localize(ChapterName()); }
void StoryChapter::ApplyChapterName(UILabel* label) const { label->SetTextToken(ChapterName()); }

bool StoryChapter::HasSong(Symbol song) const { return Contains(mSongs, song); }
bool StoryChapter::IsSongInitiallyUnlocked(Symbol song) const {
    return HasSong(song) && !Contains(mLockedAtStart, song);
}

int StoryChapter::ValidSongCount() const {
    return static_cast<int>(
        std::count_if(mSongs.begin(), mSongs.end(), [](Symbol song) { return TheSongMgr->HasSong(song); }));
}

bool StoryChapter::IsShared() const {
    return std::all_of(mSongs.begin(), mSongs.end(), [](Symbol song) {
        return TheSongMgr->HasSong(song) && TheSongMgr->IsSongShared(song);
    });
}

Symbol StoryChapter::Refusal() const {
    if (mIsChallenge && !IsComplete()) return "missing_dlc_screen";
    return IsShared() ? Symbol() : "invalid_selection_screen";
}

Symbol StoryChapter::GetVenue() const {
    for (Symbol song : mSongs)
        if (TheSongMgr->HasSong(song)) return TheSongMgr->Venue(song);
    return "unknown";
}

bool StoryChapter::CanUnlockWithCred() const {
    const int result = UnlockableResult();
    return (result & kUnlockable) || (result & ~kUnlockNeedsMore) == kUnlockNeedsCredits;
}
