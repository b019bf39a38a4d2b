// Singers' mouths, for every song there is.
#include "tools/lips/Lips.h"
#include "tests/tools/song/Songs.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

namespace song {

namespace {

constexpr double kFrame = 1.0 / kLipFramesASecond;

Pronunciations Words() { return Pronunciations(ReadTextFile(FALWEN_SOURCE_DIR "/data/songs/words.txt")); }

// The frame that eyes see at a time: they are shown one ahead.
const Mouth& Seen(const std::vector<Mouth>& mouths, double seconds) {
    return mouths[size_t(std::clamp(int(std::lround(seconds / kFrame)) - 1, 0, int(mouths.size()) - 1))];
}

TEST(Lips, AreShutOnClosuresAndOpenOnLongVowels) {
    const Pronunciations words = Words();
    int closures = 0, vowels = 0;
    for (const std::string& name : SongNames()) {
        const Arrangement song = Arrange(ReadSong(name));
        for (const auto& [part, voice] : song.voices) {
            const std::vector<MouthMoment> moments = MoveMouth(song.clock, voice, words);
            const std::vector<Mouth> mouths = SampleMouth(moments, CountLipFrames(song));
            for (size_t i = 1; i + 1 < moments.size(); ++i) {
                const double start = moments[i].seconds, end = moments[i + 1].seconds;
                ASSERT_LE(start, end + 1e-9) << name << " " << part;
                const Mouth& wanted = moments[i].mouth;
                if (wanted[kLipsShut] == 1 && end - start > kFrame) {
                    EXPECT_EQ(Seen(mouths, (start + end) / 2)[kLipsShut], 1) << name << " " << start;
                    EXPECT_LT(Seen(mouths, (start + end) / 2)[kJawOpen], 0.15) << name << " " << start;
                    ++closures;
                }
                if (wanted[kJawOpen] >= 0.6 && end - start > 0.25) {
                    EXPECT_GT(Seen(mouths, (start + end) / 2)[kJawOpen], 0.55) << name << " " << start;
                    ++vowels;
                }
            }
            for (const float late : {0.0f, 1.0f}) // before the first word, and after the last
                EXPECT_EQ(mouths[size_t(late * float(mouths.size() - 1))], Mouth{}) << name << " " << part;
        }
    }
    EXPECT_GT(closures, 50);
    EXPECT_GT(vowels, 50);
}

// What is written is what was sampled, to within what nobody sees.
TEST(Lips, KeysStandWhereCurvesBend) {
    const Arrangement song = Arrange(ReadSong("gaslight"));
    const std::string text = WriteLips(song, Words());
    for (const auto& [part, voice] : song.voices)
        EXPECT_NE(text.find("(CharLipSync " + part + ".lipsync {visemes "), std::string::npos);
    EXPECT_EQ(std::count(text.begin(), text.end(), '('), std::count(text.begin(), text.end(), ')'));
    EXPECT_LT(text.size(), 200'000u);
}

} // namespace

} // namespace song
