// The mouth of a singer whose song brings no lips of its own.
#include "stage/ChartLips.h"

#include <gtest/gtest.h>

#include <map>
#include <string>

namespace {

// The pose that shows most of a word's only syllable, which lasts a second from the first one on: just before
// it, in its middle, and well after its end.
TEST(ChartLips, SpellEachWordAndRestAfterIt) {
    struct Case {
        const char *mLyric, *mFirst, *mHeld;
    };
    constexpr Case kCases[] = {{"go", "jaw_open", "jaw_open"},      {"moon", "lips_shut", "jaw_open"},
                               {"see", "lips_wide", "lips_wide"},   {"few", "lip_bite", "lips_wide"},
                               {"true", "tongue_up", "lips_round"}, {"\u6708", "", "jaw_open"}};
    for (const auto& [lyric, first, held] : kCases) {
        VocalNote note;
        note.mMs = 1000;
        note.mDurationMs = 1000;
        note.mLyric = lyric;
        CharLipSync track;
        SpellLips({note}, track);
        std::map<std::string, int> weights;
        auto shownAt = [&, frame = 0](float seconds) mutable {
            for (; frame < std::min(int(seconds * CharLipSync::kFramesPerSecond), track.NumFrames()); ++frame)
                for (const CharLipSync::Key& key : track.Frame(frame))
                    weights[track.Visemes()[key.viseme].c_str()] = key.weight;
            std::string most;
            for (const auto& [pose, weight] : weights)
                if (weight > 10 && (most.empty() || weight > weights[most])) most = pose;
            return most;
        };
        EXPECT_EQ(shownAt(0.99f), first) << lyric;
        EXPECT_EQ(shownAt(1.6f), held) << lyric;
        EXPECT_EQ(shownAt(2.6f), "") << lyric;
    }
}

} // namespace
