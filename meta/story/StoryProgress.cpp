#include "meta/story/StoryProgress.h"

#include <algorithm>

const Messages<StorySavable> StorySavable::kMessages = {
    {"set_dirty", [](StorySavable& self, Args args) { self.SetDirty(args.Int(0) != 0, args.Int(1)); }},
};
const Properties<StorySavable> StorySavable::kProperties;
const Messages<StoryProgress> StoryProgress::kMessages;
const Properties<StoryProgress> StoryProgress::kProperties;

StoryProgress::StoryProgress() {
    GetDateAndTime(mCreationDate);
    mUnlockedMedia.insert("intro_movie");
    HandleDirty(kDirtySave);
}

void StoryProgress::Assign(const StoryRecord& record) {
    StoryRecord::operator=(record);
    ShowBankedCredits();
}

void StoryProgress::SyncLoad(BinStream& stream) {
    StoryRecord::SyncLoad(stream);
    ShowBankedCredits();
}

void StoryProgress::ShowBankedCredits() {
    mDisplayedCredits = mCreditsBanked;
    mExactDisplayedCredits = static_cast<float>(mCreditsBanked);
}

void StoryProgress::HandleDirty(int mask) {
    DateTime now;
    GetDateAndTime(now);
    mLastModified = now.ToCode();
    SetDirty(true, mask);
}

ChapterState& StoryProgress::FindChapterState(Symbol chapter) {
    const auto found = std::find_if(mChapters.begin(), mChapters.end(),
                                    [&](const ChapterState& state) { return state.mName == chapter; });
    if (found != mChapters.end()) return *found;
    mChapters.emplace_back().mName = chapter;
    return mChapters.back();
}
