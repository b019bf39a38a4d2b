#pragma once
// A random choice among songs that prefers what has not been played for long.

#include "core/Symbol.h"

#include <vector>

// Remembers when each name was played last.
class Jukebox {
public:
    explicit Jukebox(int reserve) { mItems.reserve(reserve); }

    // One of the candidates, of which there must be some. It counts as played only when Play says so.
    Symbol Pick(const std::vector<Symbol>& candidates);
    void Play(Symbol name);
    void AddItem(Symbol name, int lastPlayed) { mItems.push_back({name, lastPlayed}); }

private:
    struct Item {
        Symbol mName;
        int mLastPlayed; // a count of plays; -1 for never
    };
    static constexpr int kNever = -1;
    Item& Find(Symbol name);

    std::vector<Item> mItems;
    int mPlays = 0;
};
