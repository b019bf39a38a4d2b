#include "tools/song/Recipe.h"

#include "tools/song/Score.h"

#include <cmath>
#include <gtest/gtest.h>

namespace song {

namespace {

TEST(RecipeTest, EveryEffectIsHeardAndFits) {
    for (const std::string file : {"drums", "game", "menu"}) {
        const std::string name = FALWEN_SOURCE_DIR "/data/sfx/" + file + ".txt";
        for (const Effect& effect : MakeEffects(ReadTextFile(name), name)) {
            const float peak = std::max(Peak(effect.sound.left), Peak(effect.sound.right));
            EXPECT_GT(peak, 0.05f) << effect.name;
            EXPECT_LE(peak, 1.0f) << effect.name;
            EXPECT_TRUE(std::isfinite(effect.sound.left.back())) << effect.name;
        }
    }
}

TEST(RecipeTest, ALoopRunsOnIntoItsBeginning) {
    const Effect effect = MakeEffects("sound hum\n  tone sine 100.5 for 2.5 fall 1000\n  loop\n", "x").at(0);
    const Buffer& sound = effect.sound.left;
    float step = std::fabs(sound.front() - sound.back()), usual = 0;
    for (size_t i = 1; i < sound.size(); ++i) usual = std::max(usual, std::fabs(sound[i] - sound[i - 1]));
    EXPECT_LE(step, 1.5f * usual);
}

TEST(RecipeTest, TellsWhereARecipeIsWrong) {
    for (const auto& [text, complaint] : std::map<std::string, std::string>{
             {"sound a\n  drum gong\n", "x:2: no drum \"gong\""},
             {"sound a\n\n  tone sine\n", "x:3: tone needs more words"},
             {"  tone sine 4\n", "x:1: a layer without a sound"},
         }) {
        try {
            MakeEffects(text, "x");
            ADD_FAILURE() << "accepted: " << text;
        } catch (const ScoreError& error) {
            EXPECT_EQ(error.what(), complaint);
        }
    }
}

} // namespace

} // namespace song
