#pragma once
// What is this title's own about the story, its saves, accomplishments and song sorts. The code around it
// asks the one title manager for the objects to use, and tells it what was played.

#include "core/Symbol.h"

#include <memory>

class DataArray;
class DataDrivenCollection;
class LocalRovuUser;
class SongSortMgr;
class Story;
class StoryChapter;
class StoryProgress;
struct StoryRecord;

class TitleManager {
public:
    virtual ~TitleManager() = default;
    virtual void Init() = 0; // before the story is read: what its collections mean
    virtual void Terminate() = 0;

    // Rules of accomplishments: after a song, for each user who can save; after a chapter; after the story
    virtual void CheckForUniqueAccomplishments(Symbol song, LocalRovuUser* user) = 0;
    virtual void UpdateAccomplishmentProgress(Symbol song, LocalRovuUser* user) = 0;
    virtual void UpdateChapterAccomplishmentProgress(Symbol chapter, LocalRovuUser* user) = 0;
    virtual void CheckForStoryCompletedAccomplishments(StoryProgress& progress) = 0;

    virtual std::unique_ptr<Story> CreateStory(const DataArray* config) = 0;
    virtual std::unique_ptr<StoryChapter> CreateStoryChapter(DataDrivenCollection& collection) = 0;
    virtual std::unique_ptr<SongSortMgr> CreateSongSortMgr() = 0;
    virtual std::unique_ptr<StoryProgress> CreateStoryProgress() = 0; // a new story
    virtual std::unique_ptr<StoryProgress> CreateStoryProgress(const StoryRecord& saved) = 0;
};

extern TitleManager& TheTitleManager;
