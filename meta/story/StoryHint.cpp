#include "meta/story/StoryHint.h"

StoryHint::StoryHint(DataArray* definition) : mName(definition->Sym(0)) {
    definition->FindData("description", mDescription);
    if (DataArray* const condition = definition->FindArray("cond")) mCondition = condition;
}

bool StoryHint::IsConditionMet() const {
    return mCondition->Size() > 1 && mCondition->ExecuteScript(1, nullptr, nullptr, 1).Int() != 0;
}
