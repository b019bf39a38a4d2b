#include "game/Jukebox.h"

#include "core/Rand.h"

#include <algorithm>

Jukebox::Item& Jukebox::Find(Symbol name) {
    const auto found = std::ranges::find(mItems, name, &Item::mName);
    if (found != mItems.end()) return *found;
    AddItem(name, kNever);
    return mItems.back();
}

// Among the half that was played longest ago, in a random order where that says nothing.
Symbol Jukebox::Pick(const std::vector<Symbol>& candidates) {
    std::vector<Item> items;
    for (const Symbol name : candidates) items.push_back(Find(name));
    const int count = static_cast<int>(items.size());
    for (int i = 1; i < count; ++i) std::swap(items[i], items[RandomInt(0, i + 1)]);
    std::ranges::stable_sort(items, {}, &Item::mLastPlayed);
    return items.empty() ? Symbol() : items[RandomInt(0, count / 2 + 1)].mName;
}

void Jukebox::Play(Symbol name) { Find(name).mLastPlayed = mPlays++; }
