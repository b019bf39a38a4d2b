#pragma once
// One band's save of the story. The profile keeps up to five of them; the story plays on one.

#include "core/Object.h"
#include "meta/story/StoryRecord.h"

// Knows whether it holds changes that no save has yet.
class StorySavable : public virtual Yrn::Object {
    OBJECT_MIXIN(StorySavable, "StorySavable");

public:
    enum DirtyMask { kDirtySave = 1 };
    virtual void SetDirty(bool dirty, int mask) {
        if (mask & kDirtySave) mDirty = dirty;
    }
    bool IsDirtySave() const { return mDirty; }
    void SaveLoadComplete(ProfileSaveState state) {
        if (state == kSaveStateAutosave) mDirty = false;
    }

private:
    bool mDirty = true;
};

class StoryProgress : public StorySavable, protected StoryRecord {
    OBJECT_MIXIN(StoryProgress, "StoryProgress", StorySavable);

public:
    StoryProgress(); // a new story
    explicit StoryProgress(const StoryRecord& record) { Assign(record); }

    const StoryRecord& GetRecord() const { return *this; }
    // Takes over what was read. Whoever holds the progress keeps it.
    void Assign(const StoryRecord& record);
    void SyncLoad(BinStream& stream); // from another console

    const DateTime& GetCreationDate() const { return mCreationDate; }

protected:
    // To be called after every change that is saved or that the other consoles are told.
    void HandleDirty(int mask);
    ChapterState& FindChapterState(Symbol chapter); // a new, locked one for a chapter that was not met yet

private:
    void ShowBankedCredits();

    int mDisplayedCredits = 0; // go towards those in the bank
    float mExactDisplayedCredits = 0;
};
