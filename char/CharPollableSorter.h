#pragma once
// The order in which a figure's modifiers run: each one after those that change what it reads, also by moving
// a bone further up. Those that have nothing to do with one another stand by name. In a circle the later name
// comes first.

#include "char/CharPollable.h"

#include <unordered_map>
#include <vector>

class CharPollableSorter {
public:
    void Sort(std::vector<CharPollable*>& polls);

private:
    // An object and who changes it: modifiers, the bone above it.
    struct Dep {
        Yrn::Object* object;
        std::vector<Dep*> changedBy;
        int searchId = 0; // of the last search that came by
    };

    Dep* Find(Yrn::Object* object);
    void Expand(Dep& dep);
    bool IsChangedBy(Dep* dep, const Dep* sought);

    std::unordered_map<Yrn::Object*, Dep> mDeps;
    std::vector<Dep*> mQueue; // all of them, as they were met
    int mSearchId = 0;
};
