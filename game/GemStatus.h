#pragma once
// What became of each gem of a player's track. Gem -1 stands for none, which nothing is true of.

#include <cstdint>
#include <vector>

class GemStatus {
public:
    enum Flag : uint8_t {
        kHit = 1,
        kMissed = 2,  // a wrong swing was counted against it
        kPassed = 4,  // it went by unplayed
        kIgnored = 8, // it counts for nothing
        kHopoed = 16, // hit without a strum
    };

    void Resize(int gems) { mFlags.resize(gems); }
    void Clear() { mFlags.assign(mFlags.size(), 0); }
    void Jump(int gem); // play goes on from this one: those skipped count for nothing, the rest are to come
    void Set(int gem, Flag flag) {
        if (IsGem(gem)) mFlags[gem] |= flag;
    }
    bool Is(int gem, int anyOf) const { return IsGem(gem) && (mFlags[gem] & anyOf); }

    bool GetHit(int gem) const { return Is(gem, kHit); }
    bool GetMissed(int gem) const { return Is(gem, kMissed); }
    bool GetIgnored(int gem) const { return Is(gem, kIgnored); }
    bool GetHopoed(int gem) const { return Is(gem, kHopoed); }
    bool GetEncountered(int gem) const { return Is(gem, kHit | kMissed | kPassed | kIgnored); }
    float GetNotesHitFraction() const; // of those that were played or went by

private:
    bool IsGem(int gem) const { return gem >= 0 && gem < static_cast<int>(mFlags.size()); }

    std::vector<uint8_t> mFlags;
};
