#include "meta/story/TitleManager.h"

#include "meta/songselect/StorySort.h"
#include "meta/story/CollectionTests.h"
#include "meta/story/Story.h"
#include "meta/story/StoryProgress.h"
#include "meta/story/TitleAccomplishments.h"

namespace {

class TitleManagerQV : public TitleManager {
public:
    void Init() override {
        Yrn::Object::Register<DataDrivenCollection>();
        QLMDataDrivenCollectionHook::Install();
    }
    void Terminate() override { QLMDataDrivenCollectionHook::Remove(); }

    void CheckForUniqueAccomplishments(Symbol song, LocalRovuUser* user) override {
        TitleAccomplishments::CheckForUniqueAccomplishments(song, user);
    }
    void UpdateAccomplishmentProgress(Symbol song, LocalRovuUser* user) override {
        TitleAccomplishments::UpdateAccomplishmentProgress(song, user);
    }
    void UpdateChapterAccomplishmentProgress(Symbol chapter, LocalRovuUser* user) override {
        TitleAccomplishments::UpdateChapterAccomplishmentProgress(chapter, user);
    }
    void CheckForStoryCompletedAccomplishments(StoryProgress& progress) override {
        TitleAccomplishments::CheckForStoryCompletedAccomplishments(progress);
    }

    std::unique_ptr<Story> CreateStory(const DataArray* config) override {
        return std::make_unique<Story>(config);
    }
    std::unique_ptr<StoryChapter> CreateStoryChapter(DataDrivenCollection& collection) override {
        return std::make_unique<StoryChapter>(collection);
    }
    std::unique_ptr<SongSortMgr> CreateSongSortMgr() override {
        return std::make_unique<SongSortMgrFalwen>();
    }
    std::unique_ptr<StoryProgress> CreateStoryProgress() override {
        return std::make_unique<StoryProgressFalwen>();
    }
    std::unique_ptr<StoryProgress> CreateStoryProgress(const StoryRecord& saved) override {
        return std::make_unique<StoryProgressFalwen>(saved);
    }
};

TitleManagerQV sTitle;

} // namespace

TitleManager& TheTitleManager = sTitle;
