#pragma once
// Makes what is this title's own among the story, its saves and the song sorts, and tells the title's rules
// about every song that was played.

#include "core/Symbol.h"

#include <memory>

class LocalRovuUser;
class SongSortMgr;
class Story;
class StoryProgress;
struct StoryRecord;

class TitleManager {
public:
    virtual ~TitleManager() = default;
    virtual void CheckForUniqueAccomplishments(Symbol /*song*/, LocalRovuUser* /*user*/) {}
    virtual void UpdateAccomplishmentProgress(Symbol /*song*/, LocalRovuUser* /*user*/) {}

    virtual std::unique_ptr<Story> CreateStory();
    virtual std::unique_ptr<SongSortMgr> CreateSongSortMgr();
    virtual std::unique_ptr<StoryProgress> CreateStoryProgress(); // a new story
    virtual std::unique_ptr<StoryProgress> CreateStoryProgress(const StoryRecord& saved);
};

extern TitleManager& TheTitleManager;
