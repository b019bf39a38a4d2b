#include "meta/story/DataDrivenAccomplishment.h"

#include "meta/story/DataDrivenCollection.h"
#include "meta/story/Story.h"
#include "meta/story/StoryProgress.h"

#include <algorithm>

DataDrivenAccomplishment::DataDrivenAccomplishment(DataDrivenCollection& collection)
    : mCollection(collection) {
    if (const DataNode* const name = collection.TryProperty("accomplishment_name"))
        mAccomplishment = name->ForceSym();
}

bool DataDrivenAccomplishment::ShouldAwardAccomplishment() const {
    return TestCompletionForUnlockByNode(mCollection.UnlockedBy());
}

// What a set has shown is no merit of another challenge with some of the same songs.
static bool WasPlayedNow(const DataDrivenCollection& collection) {
    const StoryChapter* const chapter = TheStory->FindChapter(collection.CollectionName());
    const StoryProgress* const progress = TheStory->GetProgress();
    return !chapter || !chapter->IsChallenge() ||
           (progress && progress->GetLastSet().mLastChapter == chapter->ChapterName());
}

// Any collection that is named will do.
bool DataDrivenAccomplishment::TestCompletionForUnlockByNode(const UnlockedByNode& node) const {
    if (node.mElemName.Null())
        return std::any_of(node.mList.begin(), node.mList.end(), [this](const UnlockedByNode& child) {
            return TestCompletionForUnlockByNode(child);
        });
    const DataDrivenCollection* const unlocking = mCollection.FindCollection(node.mElemName);
    return unlocking && WasPlayedNow(*unlocking) && unlocking->IsCompletionCriteriaMet() &&
           mCollection.IsCompletionCriteriaMet(unlocking);
}
