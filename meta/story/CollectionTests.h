#pragma once
// What the criteria of the story's collections mean: when something can be unlocked, and the tests by whose
// names a collection says when it is complete. They ask the save that the story is played on, and what
// happened in the set that was just played.

#include "core/Symbol.h"

#include <vector>

class DataDrivenCollection;
class StoryChapter;
struct UnlockedByNode;

class QLMDataDrivenCollectionHook {
public:
    static void Install(); // before any collection is asked
    static void Remove();

    // An UnlockResult. Chapters cost the more credits, the more challenges are open.
    static int IsNodeUnlockable(const DataDrivenCollection& owner, const UnlockedByNode& node);
    static int BaseCreditsNeeded(const StoryChapter& chapter); // before that
    static int CreditsNeeded(const StoryChapter& chapter);     // as many challenges are open now

    static bool IsCompletionTest(Symbol name);
    // `songs` may also name chapters, for all their songs. What the band cannot play is left out.
    static bool PassesCompletionTest(Symbol test, const std::vector<Symbol>& songs,
                                     const DataDrivenCollection& collection);
};
