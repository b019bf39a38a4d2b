#include "meta/story/Story.h"

#include "core/Dir.h"
#include "meta/songselect/MetaPerformer.h"
#include "meta/story/StoryProgress.h"

Story* TheStory = nullptr;

const Messages<Story> Story::kMessages = {
    {"performer", &Story::GetPerformer},
    {"progress", &Story::GetProgress},
    {"has_performer", [](Story& story) { return story.GetPerformer() != nullptr; }},
    {"clear_performer", &Story::ClearPerformer},
    {"should_force_loading_tip", &Story::ShouldForceLoadingTip},
    {"should_force_voiceover", &Story::ShouldForceVoiceover},
    {"get_forced_voiceover", &Story::GetForcedVoiceover},
};
const Properties<Story> Story::kProperties;

Story::Story() : mProgress(this) {
    TheStory = this;
    SetName("story", ObjectDir::sMainDir);
}

Story::~Story() { TheStory = nullptr; }

void Story::ClearPerformer() { mPerformer.reset(); }
