// The play screen's ways through a song, with the real songs.
#include "Stage.h"

#include "beatmatch/MasterAudio.h"
#include "core/File.h"
#include "core/Task.h"
#include "game/ContentMgr.h"
#include "game/GameMode.h"
#include "game/RovuPerformer.h"
#include "game/SongMgr.h"
#include "platform/NAND.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

namespace {

TEST(PlayScreen, TheClockFollowsTheSound) {
    Stage stage("lanterns", kDifficultyEasy, {{"guitar"}});
    stage.Screen().StartGame();
    EXPECT_LT(TheTaskMgr.Seconds(TaskMgr::kSet), -2) << "an intro comes first";
    EXPECT_EQ(stage.Screen().GetState(), PlayScreen::kIntro);
    stage.PlayTo(5000);
    EXPECT_EQ(stage.Screen().GetState(), PlayScreen::kPlaying);
    constexpr float kBlockMs = 256 * 1000.0f / 48000;
    for (int i = 0; i < 100; ++i) {
        stage.Frame();
        const float ms = stage.GetGame().GetSongMs();
        EXPECT_NEAR(stage.GetGame().GetAudio()->GetTime(), ms, kBlockMs);
        EXPECT_NEAR(TheTaskMgr.Seconds(TaskMgr::kSet) * 1000, ms, 16);
    }
}

TEST(PlayScreen, PausesRestartsAndJumps) {
    Stage stage("lanterns", kDifficultyMedium, {{"guitar"}, {"vocals"}});
    stage.Screen().StartGame();
    stage.PlayTo(20000);
    Game& game = stage.GetGame();
    const int score = game.GetMainPerformer()->GetScore();
    EXPECT_GT(score, 0);

    stage.Screen().SetPaused(true);
    const float paused = game.GetSongMs();
    for (int i = 0; i < 60; ++i) stage.Frame();
    EXPECT_EQ(game.GetSongMs(), paused);
    EXPECT_FALSE(game.AllowInput());
    stage.Screen().SetPaused(false);
    for (int i = 0; i < 60; ++i) stage.Frame();
    EXPECT_NEAR(game.GetSongMs(), paused + 1000, 50);

    stage.Screen().Restart();
    EXPECT_EQ(game.GetMainPerformer()->GetScore(), 0);
    EXPECT_LT(game.GetSongMs(), 0);
    stage.PlayTo(20000);
    EXPECT_EQ(game.GetMainPerformer()->GetScore(), score) << "the same again";

    game.Jump(60000, true);
    for (int i = 0; i < 60; ++i) stage.Frame();
    EXPECT_GT(game.GetSongMs(), 60500);
    EXPECT_LT(game.GetSongMs(), 61100);
    EXPECT_NEAR(game.GetAudio()->GetTime(), game.GetSongMs(), 17);
    const int before = game.GetMainPerformer()->GetScore();
    stage.PlayTo(70000);
    EXPECT_GT(game.GetMainPerformer()->GetScore(), before);
}

TEST(PlayScreen, ASetlistAddsUp) {
    PersistentGameData data;
    int total = 0;
    for (const char* song : {"lanterns", "gaslight"}) {
        Stage stage(song, kDifficultyEasy, {{"bass"}});
        stage.mSetlistData = &data;
        stage.Play();
        total += stage.GetGame().GetMainPerformer()->GetScore();
        EXPECT_EQ(data.mAccumulatedScore, total);
    }
    EXPECT_GE(data.mTotalStars, 8);
    EXPECT_GT(data.mLongestStreak, 100) << "it runs on from song to song";
}

// Puts the mode back for the next test.
class Mode {
public:
    explicit Mode(const char* mode) {
        StartGame();
        TheGameMode->SetMode(mode);
    }
    ~Mode() { TheGameMode->SetMode("qp_coop"); }
};

TEST(PlayScreen, ContestsAreWonByScore) {
    const Mode mode("h2h");
    for (const auto& [first, second, result] : {std::tuple(true, true, kGameTied),
                                                {true, false, kGameFirstRovuWon},
                                                {false, true, kGameSecondRovuWon}}) {
        Stage stage("lanterns", kDifficultyMedium, {{"guitar", first}, {"guitar", second}});
        ASSERT_EQ(stage.GetGame().NumBands(), 2);
        stage.Play();
        EXPECT_EQ(stage.GetGame().GetResult(true), result);
    }
}

TEST(PlayScreen, PracticeBeginsAtOnceAndNeverEnds) {
    const Mode mode("practice");
    Stage stage("lanterns", kDifficultyHard, {{"bass", false}});
    stage.Screen().StartGame();
    stage.Frame();
    EXPECT_TRUE(stage.GetGame().HasSongStarted());
    stage.PlayTo(TheSongDB->GetSongDurationMs() + 5000);
    EXPECT_FALSE(stage.Screen().IsGameOver());
}

TEST(PlayScreen, ADownloadedSongPlays) {
    StartGame();
    namespace fs = std::filesystem;
    const fs::path pack = NANDFolder() + "/content/moon";
    const fs::path made = FALWEN_MADE_DIR "/songs/lanterns";
    fs::create_directories(pack / "songs");
    fs::copy(made, pack / "songs/lanterns", fs::copy_options::recursive);
    std::stringstream entry;
    entry << std::ifstream(made / "lanterns.dta").rdbuf();
    std::string text = entry.str();
    text.replace(text.find("lanterns"), 8, "moonlight").replace(text.find("1002"), 4, "9002");
    std::ofstream(pack / "songs.dta") << text;

    TheContentMgr->StartRefresh();
    while (TheContentMgr->RefreshInProgress()) NextFrame();
    ASSERT_TRUE(TheSongMgr->HasSong("moonlight"));
    ASSERT_STREQ(TheSongMgr->ContentName("moonlight"), "moon");
    EXPECT_FALSE(TheContentMgr->MountContent("moon"));
    NextFrame();
    ASSERT_TRUE(TheContentMgr->MountContent("moon"));
    FileStat stat;
    EXPECT_EQ(FileGetStat("nand/content/moon/songs.dta", &stat), 0);
    EXPECT_EQ(stat.mSize, static_cast<int>(text.size()));
    Stage stage("moonlight", kDifficultyExpert, {{"drum"}});
    ASSERT_TRUE(stage.Screen().IsSongReady());
    stage.Screen().StartGame();
    stage.PlayTo(15000);
    EXPECT_GT(stage.GetGame().GetMainPerformer()->GetScore(), 0);
}

} // namespace
