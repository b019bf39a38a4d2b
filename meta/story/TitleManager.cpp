#include "meta/story/TitleManager.h"

#include "meta/songselect/SongSortMgr.h"
#include "meta/story/Story.h"
#include "meta/story/StoryProgress.h"

static TitleManager sTitle;
TitleManager& TheTitleManager = sTitle;

std::unique_ptr<Story> TitleManager::CreateStory() { return std::make_unique<Story>(); }
std::unique_ptr<SongSortMgr> TitleManager::CreateSongSortMgr() { return std::make_unique<SongSortMgr>(); }

std::unique_ptr<StoryProgress> TitleManager::CreateStoryProgress() {
    return std::make_unique<StoryProgress>();
}
std::unique_ptr<StoryProgress> TitleManager::CreateStoryProgress(const StoryRecord& saved) {
    return std::make_unique<StoryProgress>(saved);
}
