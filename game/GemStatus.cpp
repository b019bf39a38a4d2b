#include "game/GemStatus.h"

void GemStatus::Jump(int next) {
    for (int gem = 0; IsGem(gem); ++gem) {
        if (gem >= next)
            mFlags[gem] = 0;
        else if (!GetEncountered(gem))
            Set(gem, kIgnored);
    }
}

float GemStatus::GetNotesHitFraction() const {
    int hit = 0, judged = 0;
    for (uint8_t flags : mFlags) {
        hit += (flags & kHit) != 0;
        judged += (flags & (kHit | kMissed | kPassed)) != 0;
    }
    return hit ? static_cast<float>(hit) / static_cast<float>(judged) : 0;
}
