#include "char/CharPollableSorter.h"

#include "render/Trans.h"

#include <algorithm>
#include <cstring>

void CharPollableSorter::Sort(std::vector<CharPollable*>& polls) {
    std::stable_sort(polls.begin(), polls.end(), [](const CharPollable* a, const CharPollable* b) {
        return std::strcmp(a->Name(), b->Name()) < 0;
    });
    for (CharPollable* const poll : polls) Find(poll);
    for (std::size_t i = 0; i < mQueue.size(); ++i) Expand(*mQueue[i]);

    std::vector<CharPollable*> sorted;
    for (CharPollable* const poll : polls) {
        const Dep* const dep = Find(poll);
        const auto needsIt = [&](CharPollable* other) { return IsChangedBy(Find(other), dep); };
        sorted.insert(std::find_if(sorted.begin(), sorted.end(), needsIt), poll);
    }
    polls = std::move(sorted);
}

CharPollableSorter::Dep* CharPollableSorter::Find(Yrn::Object* object) {
    const auto [found, added] = mDeps.try_emplace(object, Dep{object, {}});
    if (added) mQueue.push_back(&found->second);
    return &found->second;
}

void CharPollableSorter::Expand(Dep& dep) {
    if (auto* const poll = dynamic_cast<CharPollable*>(dep.object)) {
        std::list<Yrn::Object*> changedBy, change;
        poll->PollDeps(changedBy, change);
        for (Yrn::Object* const object : changedBy)
            if (object) dep.changedBy.push_back(Find(object));
        for (Yrn::Object* const object : change)
            if (object) Find(object)->changedBy.push_back(&dep);
    }
    auto* const trans = dynamic_cast<RndTransformable*>(dep.object);
    if (trans && trans->TransParent()) dep.changedBy.push_back(Find(trans->TransParent()));
}

// Directly or through others.
bool CharPollableSorter::IsChangedBy(Dep* dep, const Dep* sought) {
    ++mSearchId;
    std::vector<Dep*> open = {dep};
    while (!open.empty()) {
        Dep* const next = open.back();
        open.pop_back();
        if (next == sought) return true;
        if (std::exchange(next->searchId, mSearchId) == mSearchId) continue;
        open.insert(open.end(), next->changedBy.begin(), next->changedBy.end());
    }
    return false;
}
