#include "Songs.h"
#include "tools/song/Chart.h"
#include "tools/song/Drums.h"
#include "tools/song/Singer.h"
#include "tools/song/Strings.h"

#include <cmath>
#include <gtest/gtest.h>

namespace song {

namespace {

double Cents(double hertz, double pitch) { return 1200 * std::log2(hertz / PitchToHertz(pitch)); }

// The frequency near the expected pitch whose period fits the sound best.
double MeasurePitch(const Buffer& sound, size_t at, size_t length, double expected) {
    const auto likeness = [&](double lag) {
        const size_t whole = size_t(lag);
        const double part = lag - double(whole);
        double match = 0, energy = 1e-12;
        for (size_t i = at; i < at + length && i + whole + 1 < sound.size(); ++i) {
            const double later = sound[i + whole] * (1 - part) + sound[i + whole + 1] * part;
            match += sound[i] * later;
            energy += 0.5 * (double(sound[i]) * sound[i] + later * later);
        }
        return match / energy;
    };
    double best = 0, bestLikeness = -1;
    for (double cents = -150; cents <= 150; cents += 2) {
        const double hertz = PitchToHertz(expected + cents / 100), now = likeness(kRate / hertz);
        if (now <= bestLikeness) continue;
        bestLikeness = now;
        best = hertz;
    }
    return best;
}

TEST(StringTest, IsInTune) {
    for (int pitch = 28; pitch <= 88; pitch += 5) {
        Random random("test");
        Pluck pluck;
        pluck.pitch = pitch;
        const Buffer sound = PluckString(pluck, random);
        EXPECT_NEAR(Cents(MeasurePitch(sound, 8000, 6000, pitch), pitch), 0, 5) << "pitch " << pitch;
    }
}

constexpr size_t kStep = 220; // five milliseconds

// How much louder the sound gets, a step at a time, above the hum of what rings on.
std::vector<double> Onsets(Buffer sound) {
    Filter(sound, {Biquad::HighPass(1800), Biquad::HighPass(1800)});
    std::vector<double> rises;
    double before = 0;
    for (size_t at = 0; at + kStep <= sound.size(); at += kStep) {
        double energy = 1e-9;
        for (size_t i = at; i < at + kStep; ++i) energy += double(sound[i]) * sound[i];
        const double level = std::sqrt(energy);
        rises.push_back(std::max(0.0, level - before));
        before = 0.6 * before + 0.4 * level;
    }
    return rises;
}

// The share of gems at whose time, give or take fifteen milliseconds, the sound rises as it does not between
// them.
double ShareThatSounds(const std::vector<double>& rises, const std::vector<double>& gems) {
    std::vector<double> sorted = rises;
    std::sort(sorted.begin(), sorted.end());
    const double usual = sorted[sorted.size() * 3 / 4];
    int heard = 0;
    for (double seconds : gems) {
        const int at = int(Frames(seconds) / kStep);
        double rise = 0;
        for (int i = std::max(at - 3, 0); i <= at + 3 && i < int(rises.size()); ++i)
            rise = std::max(rise, rises[size_t(i)]);
        heard += rise > usual;
    }
    return double(heard) / double(gems.size());
}

class Opening : public testing::TestWithParam<std::string> {
protected:
    Opening() {
        Score score = ReadSong(GetParam());
        score.sections.resize(4);
        mSong = Arrange(score);
        mFrames = Frames(mSong.clock.Seconds(mSong.end) + 1);
    }

    std::vector<double> Times(const std::vector<Gem>& gems, unsigned lanes = 31) const {
        std::vector<double> times;
        for (const Gem& gem : gems) {
            if (gem.lanes & lanes) times.push_back(mSong.clock.Seconds(gem.tick));
        }
        return times;
    }

    Arrangement mSong;
    size_t mFrames = 0;
};
INSTANTIATE_TEST_SUITE_P(Songs, Opening, testing::ValuesIn(SongNames({"guitar", "bass", "drums", "vocals"})),
                         [](const auto& info) { return info.param; });

TEST_P(Opening, SoundsEveryGemAtItsTime) {
    const DrumChannels drums = PlayDrums(mSong, {}, mFrames);
    const GemsByDifficulty drumGems = ChartDrums(mSong);
    EXPECT_GE(ShareThatSounds(Onsets(drums.kick), Times(drumGems[3], 1)), 0.99);
    EXPECT_GE(ShareThatSounds(Onsets(drums.snare), Times(drumGems[3], 2)), 0.99);

    for (const std::string part : {"guitar", "bass"}) {
        const StringPreset& clean = *FindStringPreset("clean");
        const Buffer sound = PlayStrings(mSong, mSong.parts.at(part), clean, 1, mFrames);
        EXPECT_GE(ShareThatSounds(Onsets(sound), Times(ChartStrings(mSong, part)[3])), 0.97) << part;
    }
}

TEST_P(Opening, SingsTheWrittenPitches) {
    const Voice& lead = mSong.voices.at("lead");
    const Pronunciations words(ReadTextFile(FALWEN_SOURCE_DIR "/data/songs/words.txt"));
    const Buffer sound = Sing(mSong, lead, words, FindSinger("tenor"), 1, 0, mFrames);
    int measured = 0;
    for (const SungNote& note : lead.notes) {
        const double from = mSong.clock.Seconds(note.tick), to = mSong.clock.Seconds(note.End());
        if (note.spoken || to - from < 0.3) continue;
        const double hertz = MeasurePitch(sound, Frames(from + 0.09), Frames(0.08), note.pitch);
        EXPECT_NEAR(Cents(hertz, note.pitch), 0, 25) << note.syllable << " at " << from << " s";
        ++measured;
    }
    EXPECT_TRUE(measured > 5 || lead.notes[0].spoken);
}

TEST(SingerTest, KnowsEveryWordOfTheSongs) {
    const Pronunciations words(ReadTextFile(FALWEN_SOURCE_DIR "/data/songs/words.txt"));
    for (const std::string& name : SongNames())
        for (const auto& [part, voice] : Arrange(ReadSong(name)).voices)
            for (const SungNote& note : voice.notes)
                EXPECT_TRUE(note.Slides() || !words.Syllable(note.word, note.part).empty()) << name;
}

} // namespace

} // namespace song
