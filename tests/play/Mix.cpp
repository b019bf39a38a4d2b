// What comes out of the speakers when somebody plays, or doesn't.
#include "Hands.h"
#include "Stage.h"

#include "game/GemPlayer.h"

#include <gtest/gtest.h>

#include <cmath>
#include <fstream>
#include <numbers>

namespace {

using Sound = std::vector<float>;
constexpr float kSamplesAMs = 48;

// The left speaker, while the game plays on to a time of the song.
Sound Listen(Stage& stage, float toMs, const std::function<void()>& input = {}) {
    std::fflush(nullptr);
    std::ifstream file(SoundPath(), std::ios::binary | std::ios::ate);
    stage.PlayTo(toMs, input);
    std::fflush(nullptr);
    Sound sound;
    for (int16_t frame[2]; file.read(reinterpret_cast<char*>(frame), sizeof frame);)
        sound.push_back(frame[0] / 32768.0f);
    return sound;
}

float Decibels(const Sound& sound) {
    double sum = 1e-9;
    for (float sample : sound) sum += sample * sample;
    return float(10 * std::log10(sum / double(sound.size())));
}

float LoudestMoment(const Sound& sound) {
    constexpr size_t kMoment = 19200; // 0.4 seconds
    float loudest = -96;
    for (size_t at = 0; at + kMoment <= sound.size(); at += kMoment / 4)
        loudest = std::max(loudest, Decibels(Sound(&sound[at], &sound[at] + kMoment)));
    return loudest;
}

// The pitch between two that is the strongest in the sound.
float StrongestPitch(const Sound& sound, float low, float high, float step = 0.1f) {
    std::pair<double, float> best;
    for (float pitch = low; pitch < high; pitch += step) {
        const double angle = 2 * std::numbers::pi * 0.44 * std::exp2((pitch - 69) / 12) / kSamplesAMs;
        double x = 0, y = 0;
        for (size_t i = 0; i < sound.size(); ++i) {
            x += sound[i] * std::cos(angle * double(i));
            y += sound[i] * std::sin(angle * double(i));
        }
        best = std::max(best, {std::hypot(x, y), pitch});
    }
    return best.second;
}

// A stretch of a song with a guitarist at the keys, who may do something else as well while it is heard.
Sound Guitar(const char* song, float fromMs, float toMs, bool plays, const std::function<void()>& also = {}) {
    Stage stage(song, kDifficultyEasy, {{"guitar", false}});
    const float startMs = fromMs - 2000;
    Hands hands(*stage.GetGame().GetActivePlayer(0), {.mDeploys = false}, startMs);
    const auto play = [&] {
        if (plays) hands.Frame(stage.GetGame().GetSongMs());
    };
    stage.Screen().StartGame();
    stage.PlayTo(0);
    stage.GetGame().Jump(startMs, true);
    stage.PlayTo(fromMs, play);
    return Listen(stage, toMs, [&] {
        play();
        if (also) also();
    });
}

TEST(Mix, LacksWhatIsMissed) { // the guitar begins alone, but each gem let pass makes a sound
    EXPECT_LT(Decibels(Guitar("lanterns", 6000, 9000, false)),
              Decibels(Guitar("lanterns", 6000, 9000, true)) - 8);
}

TEST(Mix, BendsWithTheWhammyBar) {
    constexpr float kSoloMs = 78160, kFirstPitch = 66; // a long note
    const auto pitch = [](float bar) {
        const Sound sound =
            Guitar("lanterns", kSoloMs + 200, kSoloMs + 1200, true, [bar] { PadsSetAxis(0, kAxisRX, bar); });
        PadsSetAxis(0, kAxisRX, 0);
        return StrongestPitch(sound, kFirstPitch + 9.5f, kFirstPitch + 13) - 12; // the band is below
    };
    EXPECT_NEAR(pitch(0), kFirstPitch, 0.4f);
    EXPECT_LT(pitch(1), kFirstPitch - 0.6f);

    // Notes that come later are in time again.
    const auto later = [](float bar) {
        constexpr int kSecond = 60; // frames
        const auto bend = [bar, frame = 0]() mutable {
            PadsSetAxis(0, kAxisRX, frame++ < kSecond ? bar : 0);
        };
        const Sound sound = Guitar("lanterns", kSoloMs + 200, kSoloMs + 9000, true, bend);
        return Sound(sound.end() - int(1000 * kSamplesAMs), sound.end());
    };
    const Sound straight = later(0);
    Sound apart = later(1);
    for (size_t i = 0; i < apart.size(); ++i) apart[i] -= straight[i];
    EXPECT_LT(Decibels(apart), Decibels(straight) - 30);
}

TEST(Mix, KeepsItsPitchInSlowPractice) {
    const Mode practice("practice");
    const auto pitch = [](float speed) {
        constexpr float kNoteMs = 78160; // a long one
        Stage stage("lanterns", kDifficultyEasy, {{"guitar"}});
        stage.Screen().StartGame();
        stage.PlayTo(100);
        stage.GetGame().SetMusicSpeed(speed);
        dynamic_cast<GemPlayer&>(*stage.GetGame().GetActivePlayer(0)).SetPitchShiftRatio(1 / speed);
        stage.GetGame().Jump(kNoteMs - 1000, true);
        stage.PlayTo(kNoteMs + 300);
        return StrongestPitch(Listen(stage, kNoteMs + 1100), 75.5f, 80, 0.02f);
    };
    const float written = pitch(1);
    for (const float speed : {0.9f, 0.8f, 0.7f}) EXPECT_NEAR(pitch(speed), written, 0.1f) << speed;
}

TEST(Mix, LeavesWhoPractisesOnTheirOwnWithNobodyElse) {
    const Mode practice("practice");
    const auto loudness = [](bool alone) { // of the band, around a guitarist who plays nothing
        Stage stage("lanterns", kDifficultyEasy, {{"guitar", false}});
        stage.Screen().StartGame();
        stage.PlayTo(20000);
        if (alone) dynamic_cast<GemPlayer&>(*stage.GetGame().GetActivePlayer(0)).SetPitchShiftRatio(1);
        return Decibels(Listen(stage, 22000));
    };
    EXPECT_LT(loudness(true), loudness(false) - 10);
}

TEST(Mix, AnswersAKeyWithinTwoFrames) {
    Stage stage("lanterns", kDifficultyEasy, {{"guitar", false}});
    const Player& player = *stage.GetGame().GetActivePlayer(0);
    const GameGem& gem = TheSongDB->GetGem(player.GetTrackNum(), 1); // while the others rest
    stage.Screen().StartGame();
    stage.PlayTo(gem.mMs - 50);
    const float muted = Decibels(Listen(stage, gem.mMs));
    Hands hands(player, {}, gem.mMs);
    hands.Frame(stage.GetGame().GetSongMs());
    const Sound sound = Listen(stage, stage.GetGame().GetSongMs() + 1);
    EXPECT_EQ(player.GetTotalHits(), 1) << "judged in the frame of the key press";
    EXPECT_GT(std::max(Decibels(sound), Decibels(Listen(stage, stage.GetGame().GetSongMs() + 1))),
              muted + 15);
}

TEST(Mix, HasRoomForAFullBand) {
    Stage stage("gaslight", kDifficultyExpert, {{"guitar"}, {"bass"}, {"drum"}, {"vocals"}});
    stage.mEnergy = true;
    stage.Screen().StartGame();
    const Sound sound = Listen(stage, TheSongDB->GetSongDurationMs());
    EXPECT_NEAR(Decibels(sound), -18, 2);
    EXPECT_LT(LoudestMoment(sound), Decibels(sound) + 6) << "no cheer or effect shouts over the music";
    EXPECT_LT(std::ranges::count_if(sound, [](float sample) { return std::abs(sample) > 0.999f; }), 20);
}

// Everybody at once, many times a second, whatever the notes say: as small children play.
TEST(Mix, LetsTheSongDrownWhoeverMashes) {
    const auto listen = [](bool mashes) {
        constexpr int kStroke = 6; // frames
        constexpr JoypadButton kPads[] = {kPadEast, kPadNorth, kPadWest, kPadSouth},
                               kStrums[] = {kPadUp, kPadDown};
        Stage stage("gaslight", kDifficultyEasy, {{"guitar", false}, {"bass", false}, {"drum", false}});
        stage.Screen().StartGame();
        stage.PlayTo(15000);
        int frame = 0;
        return Listen(stage, 35000, [&] {
            const int stroke = frame / kStroke;
            const bool down = frame++ % kStroke < kStroke / 2;
            if (!mashes) return;
            for (const int strings : {0, 1}) PadsSetButton(strings, kStrums[stroke % 2], down);
            PadsSetButton(2, kPads[stroke % 4], down);
        });
    };
    const Sound mashing = listen(true);
    const float song = Decibels(listen(false));
    EXPECT_GT(Decibels(mashing), song + 0.2f) << "it is heard";
    EXPECT_LT(Decibels(mashing), song + 3);
    EXPECT_LT(*std::ranges::max_element(mashing), 0.97f);
}

} // namespace
