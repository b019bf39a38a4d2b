#include "meta/story/StoryChapterSetCompletePanel.h"

#include "core/MakeString.h"
#include "meta/story/Story.h"
#include "meta/story/StoryMemorabilia.h"
#include "meta/story/StoryProgress.h"
#include "render/EventTrigger.h"

#include <algorithm>
#include <string_view>

const Messages<StoryChapterSetCompletePanel> StoryChapterSetCompletePanel::kMessages = {
    {"is_ready_to_continue", [](StoryChapterSetCompletePanel& panel) { return panel.mReady; }},
    {"enable_fast_forward", &StoryChapterSetCompletePanel::EnableFastUnlock},
    {"queue_trigger", &StoryChapterSetCompletePanel::QueueTrigger},
    {"start_triggers", &StoryChapterSetCompletePanel::StartTriggers},
    {"find_memo_for", &StoryChapterSetCompletePanel::FindMemoFor},
    {"get_unlock_state", &StoryChapterSetCompletePanel::GetUnlockState},
    {"last_unlocks", // the names of all that the last set has unlocked, in the order in which it did
     [](StoryChapterSetCompletePanel&) {
         const DataArrayPtr names;
         if (const StoryProgress* const progress = TheStory->GetProgress())
             for (const ChapterUnlock& unlock : progress->GetLastSet().mUnlocks) names->Append(unlock.mName);
         return DataNode(names, kDataArray);
     }},
    {"unlocked_new_set",
     [](StoryChapterSetCompletePanel&) {
         const StoryProgress* const progress = TheStory->GetProgress();
         return progress && progress->GetLastSet().mUnlockedChapter;
     }},
};
const Properties<StoryChapterSetCompletePanel> StoryChapterSetCompletePanel::kProperties;

void StoryChapterSetCompletePanel::FinishLoad() {
    UIPanel::FinishLoad();
    mQueue.clear();
    mCurrent = {};
    mReady = mFast = false;
    mNextTriggerTime = 0;
}

// ---- The sequence

void StoryChapterSetCompletePanel::StartTriggers(float delay) {
    mNextTriggerTime = TheTaskMgr.UISeconds() + delay;
    ShowCredits();
}

// Without those that are still to come
void StoryChapterSetCompletePanel::ShowCredits() {
    const StoryProgress* const progress = TheStory->GetProgress();
    if (!progress) return;
    int credits = progress->GetCreditsBanked();
    for (const SetCompleteTrigger& trigger : mQueue) credits -= trigger.mCredits;
    HandleType(Message("credits_updated", DataNode(credits)));
}

void StoryChapterSetCompletePanel::Poll() {
    UIPanel::Poll();
    if (mNextTriggerTime == 0 || mReady || TheTaskMgr.UISeconds() < mNextTriggerTime) return;
    if (mQueue.empty()) {
        mReady = true;
        mNextTriggerTime = 0;
        Offer(Message("refresh_helpbar"));
        return;
    }
    mCurrent = std::move(mQueue.front());
    mQueue.pop_front();
    TriggerUnlock(mCurrent);
    mNextTriggerTime = GetNextTriggerTime(mCurrent);
}

float StoryChapterSetCompletePanel::GetNextTriggerTime(const SetCompleteTrigger& trigger) const {
    return TheTaskMgr.UISeconds() + trigger.mDelay * (mFast ? 1.0f / 6 : 1.0f);
}

void StoryChapterSetCompletePanel::TriggerUnlock(const SetCompleteTrigger& trigger) {
    const char* const name = MakeString(mFast ? "%s_fast.trig" : "%s.trig", trigger.mName);
    auto* const event = LoadedDir() ? LoadedDir()->TryFind<EventTrigger>(name) : nullptr;
    ShowCredits();
    if (event) event->Trigger();
}

// What is shown now jumps to its fast form, unless it has counted something.
void StoryChapterSetCompletePanel::EnableFastUnlock() {
    if (std::exchange(mFast, true)) return;
    if (!mCurrent.mName.empty() && mCurrent.mCredits == 0) TriggerUnlock(mCurrent);
    if (mNextTriggerTime != 0) mNextTriggerTime = std::min(mNextTriggerTime, GetNextTriggerTime(mCurrent));
}

// ---- What the script asks, to decide what to show

StoryMemorabilia* StoryChapterSetCompletePanel::FindMemoFor(Symbol owner, const char* prefix) const {
    const std::vector<StoryMemorabilia*> memos = TheStory->GetMemosForSymbol(owner);
    const auto found = std::ranges::find_if(memos, [prefix](const StoryMemorabilia* memo) {
        return std::string_view(memo->GetName().Str()).starts_with(prefix);
    });
    return found != memos.end() ? *found : nullptr;
}

// An item is a keepsake or a chapter; its state "curr", "prev", "new" or "not".
bool StoryChapterSetCompletePanel::GetUnlockState(Symbol state, Symbol item) const {
    StoryProgress* const progress = TheStory->GetProgress();
    if (!progress) return false;
    const StoryChapter* const chapter = TheStory->FindChapter(item);
    const bool isNew = std::ranges::count(progress->GetLastSet().mUnlocks, item, &ChapterUnlock::mName) > 0;
    const bool isUnlocked =
        progress->IsMemorabiliaUnlocked(item) || (chapter && !progress->IsChapterLocked(*chapter));
    if (state == "curr") return isUnlocked;
    if (state == "prev") return isUnlocked && !isNew;
    if (state == "new") return isNew;
    return state == "not" && !isUnlocked;
}
