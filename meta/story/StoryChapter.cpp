#include "meta/story/StoryChapter.h"

#include "game/SongMgr.h"

#include <algorithm>

const Messages<StoryChapter> StoryChapter::kMessages = {
    {"chapter_name", &StoryChapter::ChapterName},
    {"first_song", [](StoryChapter& chapter) { return chapter.GetSong(0); }},
    {"venue", &StoryChapter::GetVenue},
};
const Properties<StoryChapter> StoryChapter::kProperties = {
    {"chapter_name", &StoryChapter::ChapterName},
};

int StoryChapter::sMaxStarsPerSong = 5;

int StoryChapter::ValidSongCount() const {
    return static_cast<int>(std::count_if(
        mSongs.begin(), mSongs.end(), [](const SongInfo& song) { return TheSongMgr->HasSong(song.mName); }));
}

bool StoryChapter::IsShared() const {
    return std::all_of(mSongs.begin(), mSongs.end(), [](const SongInfo& song) {
        return TheSongMgr->HasSong(song.mName) && TheSongMgr->IsSongShared(song.mName);
    });
}

Symbol StoryChapter::GetVenue() const {
    for (const SongInfo& song : mSongs)
        if (TheSongMgr->HasSong(song.mName)) return TheSongMgr->Venue(song.mName);
    return "unknown";
}
