#pragma once
// A short text that the story shows once, as soon as its condition holds:
//
//     (hint_store (description hint_store_text) (cond {> {{story progress} credits_banked} 10}))

#include "core/DataArray.h"

class StoryHint {
public:
    explicit StoryHint(DataArray* definition);

    Symbol Name() const { return mName; }
    Symbol Description() const { return mDescription; }
    bool IsConditionMet() const; // false for a hint without a condition

private:
    Symbol mName;
    Symbol mDescription;
    DataArrayPtr mCondition;
};
