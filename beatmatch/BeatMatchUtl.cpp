#include "beatmatch/BeatMatchUtl.h"

#include "core/Config.h"
#include "core/DataArray.h"

#include <algorithm>
#include <bit>
#include <cstdint>
#include <limits>

namespace {

bool IsDigit(char c) { return c >= '0' && c <= '9'; }

} // namespace

BeatmatchTrackType InstrumentToTrackType(Symbol instrument) {
    static const struct {
        Symbol mInstrument;
        BeatmatchTrackType mType;
    } kTypes[] = {{"drum", kBeatmatchDrum},
                  {"guitar", kBeatmatchGuitar},
                  {"rhythm", kBeatmatchGuitar},
                  {"bass", kBeatmatchGuitar},
                  {"vocals", kBeatmatchVocals}};
    for (const auto& entry : kTypes)
        if (entry.mInstrument == instrument) return entry.mType;
    return kBeatmatchOther;
}

bool GemPlayableBy(int players, int playerSlot) { return players == 0 || HasSlot(players, playerSlot); }
int GemNumSlots(int mask) { return std::popcount(static_cast<unsigned>(mask)); }

int ConsumeNumber(const char*& cursor) {
    int64_t number = 0;
    for (; IsDigit(*cursor); ++cursor)
        number = std::min<int64_t>(number * 10 + (*cursor - '0'), std::numeric_limits<int>::max());
    return static_cast<int>(number);
}

float ConsumeFloat(const char*& cursor) {
    double digits = 0, divisor = 1;
    bool fraction = false;
    for (; IsDigit(*cursor) || (*cursor == '.' && !fraction); ++cursor) {
        if (*cursor == '.') {
            fraction = true;
            continue;
        }
        digits = digits * 10 + (*cursor - '0');
        if (fraction) divisor *= 10;
    }
    return static_cast<float>(digits / divisor);
}

bool IsNumberAnywhereInArray(const DataArray* array, int number) {
    if (!array) return false;
    return std::any_of(array->begin(), array->end(), [number](const DataNode& node) {
        if (node.Type() == kDataArray) return IsNumberAnywhereInArray(node.LiteralArray(), number);
        return node.Type() == kDataInt && node.LiteralInt() == number;
    });
}

float VelocityBucketToDb(int bucket) {
    const DataArray* levels = SystemConfig("beatmatcher", "audio", "drum_velocity_to_db");
    return levels ? levels->Array(1)->Float(bucket) : 0.0f;
}
