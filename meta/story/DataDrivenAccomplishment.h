#pragma once
// An accomplishment that the story awards, made from a collection of the type "Accomplishment": each
// collection that unlocks it lends it the songs that its criteria are tested with.

#include "core/Symbol.h"

class DataDrivenCollection;
struct UnlockedByNode;

class DataDrivenAccomplishment {
public:
    explicit DataDrivenAccomplishment(DataDrivenCollection& collection);

    Symbol GetAccomplishmentSym() const { return mAccomplishment; }
    bool ShouldAwardAccomplishment() const;

private:
    bool TestCompletionForUnlockByNode(const UnlockedByNode& node) const;

    const DataDrivenCollection& mCollection;
    Symbol mAccomplishment;
};
