// The play screen's ways through a song, with the real songs.
#include "Hands.h"
#include "Stage.h"

#include "beatmatch/MasterAudio.h"
#include "core/File.h"
#include "core/Task.h"
#include "game/ContentMgr.h"
#include "game/GameConfig.h"
#include "game/PersistentGameData.h"
#include "game/RovuPerformer.h"
#include "game/SongMgr.h"
#include "tests/Download.h"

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

TEST(PlayScreen, KnowsHowLongPlayersAreIntroduced) {
    Stage stage("lanterns", kDifficultyEasy, {{"guitar"}});
    PlayScreen& screen = stage.Screen();
    screen.StartGame();
    screen.SetPlayingTrackIntroUntil(300);
    screen.SetPlayingTrackIntroUntil(100);
    stage.PlayTo(200);
    EXPECT_TRUE(screen.IsPlayingTrackIntro());
    stage.PlayTo(400);
    EXPECT_FALSE(screen.IsPlayingTrackIntro());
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

TEST(PlayScreen, ARestartFromThePauseIsSilentUntilTheSongBegins) {
    Stage stage("lanterns", kDifficultyEasy, {{"guitar"}});
    stage.Screen().StartGame();
    stage.PlayTo(3000);
    stage.Screen().SetPaused(true);
    stage.Screen().Restart();
    stage.Screen().SetPaused(false);
    stage.PlayTo(-500);
    EXPECT_FALSE(stage.GetGame().GetAudio()->GetStream()->IsPlaying());
    stage.PlayTo(1000);
    EXPECT_NEAR(stage.GetGame().GetAudio()->GetTime(), 1000, 34);
}

TEST(PlayScreen, AStretchIsPlayedAnewAfterAJumpBack) {
    Stage stage("lanterns", kDifficultyHard, {{"guitar"}});
    stage.mEnergy = true;
    stage.Screen().StartGame();
    stage.PlayTo(25000); // past the first energy phrase
    Player& player = *stage.GetGame().GetActivePlayer(0);
    const float energy = player.GetEnergy();
    EXPECT_GT(energy, 0);
    player.SetEnergy(0);
    stage.GetGame().Jump(10000, true);
    stage.PlayTo(11000);
    EXPECT_NEAR(TheTaskMgr.Seconds(TaskMgr::kSet), 11, 0.05f);
    stage.PlayTo(25000);
    EXPECT_FLOAT_EQ(player.GetEnergy(), energy);
}

TEST(PlayScreen, TheGuitarsEffectIsChosenWhilePlaying) {
    Stage stage("lanterns", kDifficultyEasy, {{"guitar", false}});
    stage.Screen().StartGame();
    stage.PlayTo(0);
    const auto* user = dynamic_cast<LocalRovuUser*>(stage.GetGame().GetActivePlayer(0)->GetUser());
    for (const auto& [button, position] :
         {std::pair(kPadRight, 0), {kPadRight, 1}, {kPadLeft, 0}, {kPadLeft, 4}}) {
        for (bool down : {true, false}) PadsSetButton(0, button, down);
        stage.Frame();
        EXPECT_EQ(TheGameConfig->GetFxSwitchPosition(user), position);
    }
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

TEST(PlayScreen, ARestartedSongCountsOnce) {
    PersistentGameData data;
    Stage stage("lanterns", kDifficultyEasy, {{"bass"}});
    stage.mSetlistData = &data;
    stage.Play();
    const int score = data.mAccumulatedScore;
    stage.Screen().Restart();
    stage.PlayOn();
    EXPECT_EQ(data.mAccumulatedScore, score);
}

TEST(PlayScreen, WhoCannotFailBeginsTheNextSongPlaying) {
    PersistentGameData data;
    for (bool plays : {false, true}) {
        Stage stage("lanterns", kDifficultyEasy, {{"bass", plays}, {"drum"}});
        stage.mSetlistData = &data;
        stage.Play();
        EXPECT_EQ(stage.GetGame().GetActivePlayer(0)->GetNotesHitFraction(), plays);
    }
}

// Neither a pause nor the next song of a set gives them their drums back.
TEST(PlayScreen, WhoeverHasFailedPlaysNothingBeforeSomebodySavesThem) {
    for (const bool inTheSongBefore : {false, true}) {
        SCOPED_TRACE(inTheSongBefore);
        Stage stage("lanterns", kDifficultyMedium, {{"drum", false}, {"guitar"}});
        Player& drummer = *stage.GetGame().GetActivePlayer(0);
        PersistentGameData disliked;
        disliked.mPlayers[0].mUser = drummer.GetUser();
        if (inTheSongBefore) stage.mSetlistData = &disliked;
        stage.Screen().StartGame();
        stage.PlayTo(3000);
        if (!inTheSongBefore) drummer.SetEnabledState(kPlayerFailed, nullptr);
        ASSERT_EQ(drummer.GetEnabledState(), kPlayerFailed);

        Hands hands(drummer, {}, 3000);
        const auto playTo = [&](float ms) {
            stage.PlayTo(ms, [&] { hands.Frame(stage.GetGame().GetSongMs()); });
        };
        playTo(8000);
        for (const bool paused : {true, false}) stage.Screen().SetPaused(paused);
        playTo(13000);
        EXPECT_EQ(drummer.GetTotalHits(), 0);
        drummer.Save(stage.GetGame().GetActivePlayer(1)->GetUser());
        playTo(20000);
        EXPECT_GT(drummer.GetTotalHits(), 5);
    }
}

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

TEST(PlayScreen, AContestCountsTheSolo) {
    const Mode mode("h2h_score_duel_local");
    Stage stage("lanterns", kDifficultyMedium, {{"guitar"}, {"guitar", false}});
    stage.Play();
    const Player& winner = *stage.GetGame().GetActivePlayer(0);
    EXPECT_GT(winner.GetBaseBonusPoints(), 0);
    EXPECT_EQ(stage.GetGame().GetContestScore(0),
              winner.GetBaseMaxStreakPoints() + winner.GetBaseBonusPoints());
    stage.Screen().Restart();
    EXPECT_EQ(stage.GetGame().GetContestScore(0), 0);
}

TEST(PlayScreen, PracticeKeepsToItsSections) {
    const Mode mode("practice");
    Stage stage("lanterns", kDifficultyHard, {{"guitar"}});
    const Player& player = *stage.GetGame().GetActivePlayer(0);
    stage.Screen().StartGame();
    for (int section : {4, 2}) {
        TheGameConfig->SetPracticeSections(section, section + 1);
        const auto [start, end] = TheGameConfig->GetPracticeBounds();
        stage.Screen().Restart();
        stage.Frame();
        EXPECT_NEAR(stage.GetGame().GetSongMs(), start - 3000, 50);
        stage.PlayTo(end + 3000);
        int gems = 0;
        for (int i = 0; i < TheSongDB->GetTotalGems(player.GetTrackNum()); ++i) {
            const float ms = TheSongDB->GetGem(player.GetTrackNum(), i).mMs;
            gems += ms >= start && ms < end;
        }
        EXPECT_EQ(player.GetTotalHits(), gems);
    }
    TheGameConfig->Reset();
}

TEST(PlayScreen, PracticeTakesTheWholeSongUntilSectionsAreChosen) {
    const Mode mode("practice");
    Stage stage("lanterns", kDifficultyHard, {{"vocals"}});
    const auto [start, end] = TheGameConfig->GetPracticeBounds();
    EXPECT_EQ(start, 0);
    EXPECT_NEAR(end, TheSongDB->GetSongDurationMs(), 5);

    int first, last;
    TheGameConfig->SetPracticeSections(-7, 700);
    TheGameConfig->GetPracticeSections(first, last);
    EXPECT_EQ(first, 0);
    EXPECT_EQ(last, TheSongDB->GetNumSections() - 1);
    EXPECT_EQ(TheSongDB->FindSection("chorus_1"), TheSongDB->FindSection("verse_1") + 1);
    EXPECT_EQ(TheSongDB->FindSection("nowhere"), -1);
    TheGameConfig->Reset();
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

// Somebody at another machine may do without a part at the last moment.
TEST(PlayScreen, BeginsNoSongInWhichSomebodyHasNoPart) {
    Stage stage("lanterns", kDifficultyEasy, {{"drum"}, {"none"}});
    EXPECT_TRUE(stage.Screen().HasSongFailed());
}

TEST(PlayScreen, ADownloadedSongPlays) {
    StartGame();
    const std::filesystem::path pack = DownloadMoonlight();
    TheContentMgr->StartRefresh();
    while (TheContentMgr->RefreshInProgress()) NextFrame();
    ASSERT_TRUE(TheSongMgr->HasSong("moonlight"));
    ASSERT_STREQ(TheSongMgr->ContentName("moonlight"), "moon");
    EXPECT_FALSE(TheContentMgr->MountContent("moon"));
    NextFrame();
    ASSERT_TRUE(TheContentMgr->MountContent("moon"));
    FileStat stat;
    EXPECT_EQ(FileGetStat("nand/content/moon/songs.dta", &stat), 0);
    EXPECT_EQ(stat.mSize, static_cast<int>(std::filesystem::file_size(pack / "songs.dta")));
    Stage stage("moonlight", kDifficultyExpert, {{"drum"}});
    ASSERT_TRUE(stage.Screen().IsSongReady());
    stage.Screen().StartGame();
    stage.PlayTo(15000);
    EXPECT_GT(stage.GetGame().GetMainPerformer()->GetScore(), 0);
}

} // namespace
