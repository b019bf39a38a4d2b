#include "meta/story/DataDrivenAccomplishment.h"

#include "meta/story/DataDrivenCollection.h"

#include <algorithm>

DataDrivenAccomplishment::DataDrivenAccomplishment(DataDrivenCollection& collection)
    : mCollection(collection) {
    if (const DataNode* const name = collection.TryProperty("accomplishment_name"))
        mAccomplishment = name->ForceSym();
}

bool DataDrivenAccomplishment::ShouldAwardAccomplishment() const {
    return TestCompletionForUnlockByNode(mCollection.UnlockedBy());
}

// Any collection that is named will do.
bool DataDrivenAccomplishment::TestCompletionForUnlockByNode(const UnlockedByNode& node) const {
    if (node.mElemName.Null())
        return std::any_of(node.mList.begin(), node.mList.end(), [this](const UnlockedByNode& child) {
            return TestCompletionForUnlockByNode(child);
        });
    const DataDrivenCollection* const unlocking = mCollection.FindCollection(node.mElemName);
    return unlocking && unlocking->IsCompletionCriteriaMet() &&
           mCollection.IsCompletionCriteriaMet(unlocking);
}
