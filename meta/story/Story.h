#pragma once
// The story: its chapters, and who plays it now. It is the object "story".

#include "core/ObjPtr.h"
#include "core/Object.h"
#include "meta/story/StoryChapter.h"

#include <memory>
#include <vector>

class MetaPerformer;
class StoryProgress;

class Story : public virtual Yrn::Object {
    OBJECT_MIXIN(Story, "Story");

public:
    Story();
    ~Story() override;

    const std::vector<std::unique_ptr<StoryChapter>>& GetChapterData() const { return mChapters; }

    // Who plays the story, on which save; null while nobody does.
    MetaPerformer* GetPerformer() const { return mPerformer.get(); }
    StoryProgress* GetProgress() const { return mPerformer ? mProgress.Ptr() : nullptr; }
    void ClearPerformer();

    // What the loading screen has to say to a song of the story
    bool ShouldForceLoadingTip() const { return false; }
    bool ShouldForceVoiceover() const { return false; }
    Symbol GetForcedVoiceover() const { return Symbol(); }

private:
    std::vector<std::unique_ptr<StoryChapter>> mChapters; // by their numbers
    std::unique_ptr<MetaPerformer> mPerformer;
    ObjPtr<StoryProgress> mProgress;
};

extern Story* TheStory; // null before the interface stands
