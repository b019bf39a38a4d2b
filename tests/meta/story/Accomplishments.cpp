// What earns an accomplishment.
#include "StoryHome.h"

#include "meta/story/AccomplishmentManager.h"
#include "meta/story/Achievements.h"
#include "meta/story/TitleAccomplishments.h"

namespace {

class Accomplishments : public StoryHome {
protected:
    void SetUp() override {
        StoryHome::SetUp();
        Singer();
    }
    void TearDown() override {
        TheAccomplishmentMgr.SetName(nullptr, nullptr); // it outlives the directory
        StoryHome::TearDown();
    }
    static const Accomplishment& Define(const char* definition) {
        const DataArrayPtr config(DataReadString(
            ("(accomplishments " + std::string(definition) + ")").c_str(), ScriptTrust::kDisc));
        SystemConfig()->Insert(0, config->Node(0));
        TheAccomplishmentMgr.Init();
        return *TheAccomplishmentMgr.GetAccomplishments().at(0);
    }
    // "3/5", or nothing where no progress is shown
    static std::string Progress(const Accomplishment& accomplishment) {
        int current = 0, total = 0;
        const bool shown = accomplishment.InqProgressValues(&TheProfile(), current, total);
        return shown ? std::to_string(current) + "/" + std::to_string(total) : "";
    }
    static void Score(int song, ScoreType type, int stars, Difficulty difficulty, int players = 1) {
        TheProfile().GetSongStatusMgr().UpdateSong(song, type, 1000 * stars, difficulty, players, stars,
                                                   true);
    }
};

TEST_F(Accomplishments, AskForSongs) {
    const struct {
        const char* mConditions;
        const char* mProgress; // over lanterns, gaslight and oddsocks
    } kCases[] = {
        {"(conditions_all (stars 4))", "2/3"},
        {"(conditions_all (stars 4) (difficulty 3))", "1/3"},
        {"(conditions_all (difficulty 3) (players 2))", "0/3"}, // both, but not with the same instrument
        {"(conditions (difficulty 3) (players 2))", "2/3"},
        {"(conditions_all (complete_song) (instrument 2))", "1/3"},
        {"(conditions_all (flag 0x20))", "1/3"},
        {"(conditions)", "0/3"},
        {"(conditions_all)", "3/3"},
        {"(conditions (dance 1))", "0/3"},
    };
    Score(1, kScoreDrum, 5, kDifficultyExpert);
    Score(1, kScoreGuitar, 2, kDifficultyEasy, 2);
    Score(2, kScoreDrum, 4, kDifficultyEasy, 2);
    TheProfile().SetSongStatusFlag("oddsocks", kSongStatusSangHarmony);
    for (const auto& [conditions, progress] : kCases) {
        const std::string definition =
            "(a (accomplishment_type 1) (songs lanterns gaslight oddsocks) " + std::string(conditions) + ")";
        const Accomplishment& accomplishment = Define(definition.c_str());
        EXPECT_EQ(Progress(accomplishment), progress) << conditions;
        EXPECT_EQ(accomplishment.IsFulfilled(TheProfile()), progress == std::string("3/3")) << conditions;
    }
}

TEST_F(Accomplishments, AskForChallengesAsAWhole) {
    const Accomplishment& accomplishment =
        Define("(a (accomplishment_type 1) (songs gauntlet) (conditions_all (stars 3)))");
    Score(9002, kScoreRovu, 8, kDifficultyEasy);
    EXPECT_FALSE(accomplishment.IsFulfilled(TheProfile()));
    Score(9002, kScoreRovu, 9, kDifficultyEasy);
    EXPECT_TRUE(accomplishment.IsFulfilled(TheProfile())) << "three for each song";
}

TEST_F(Accomplishments, AddUpCounters) {
    AccomplishmentProgress& counters = TheProfile().AccessAccomplishmentProgress();
    const Accomplishment& accomplishment =
        Define("(a (accomplishment_type 2) (conditions (kicks 10) (jumps)) (display_override secret))");
    counters.ImproveProgress("kicks", 4);
    EXPECT_EQ(Progress(accomplishment), "4/11");
    EXPECT_EQ(accomplishment.GetIncrementalSymbols(&TheProfile()), (std::vector<Symbol>{"secret"}));
    counters.ImproveProgress("kicks", 2'000'000'000);
    counters.ImproveProgress("jumps", 2'000'000'000);
    EXPECT_TRUE(accomplishment.IsFulfilled(TheProfile())) << "sums are not cut short";
    EXPECT_TRUE(accomplishment.IsSymbolEntryFulfilled(&TheProfile(), "jumps"));
    TheProfile().EarnAccomplishment("a");
    EXPECT_EQ(accomplishment.GetIncrementalSymbols(&TheProfile()), (std::vector<Symbol>{"kicks", "jumps"}));
}

// Whoever sings alone has a career as well, and a song counts once.
TEST_F(Accomplishments, CountTheBestOfEachSongThatWasSung) {
    const Accomplishment& career =
        Define("(a (accomplishment_type 2) (conditions (vocal_career_score 9000)))");
    Score(1, kScoreVocals, 5, kDifficultyEasy);
    Score(1, kScoreHarmony, 3, kDifficultyEasy);
    Score(2, kScoreHarmony, 4, kDifficultyEasy);
    EXPECT_EQ(Progress(career), "9000/9000");
    Score(3, kScoreRovu, 5, kDifficultyEasy, 4); // with the band, where the singer's share counts
    TheProfile().GetSongStatusMgr().UpdatePartScore(3, kScoreVocals, 800);
    TheProfile().GetSongStatusMgr().UpdatePartScore(2, kScoreVocals, 800);
    EXPECT_EQ(Progress(career), "9800/9000");
}

TEST_F(Accomplishments, AskForLessonsBeatsAndChapters) {
    const Accomplishment& lessons = Define("(a (accomplishment_type 4) (entries strum shuffle)"
                                           " (conditions (complete_lesson) (complete_beat 2)))");
    TheProfile().SetLessonComplete("strum");
    TheProfile().SetBeatComplete("shuffle", 1);
    EXPECT_EQ(Progress(lessons), "1/2");
    TheProfile().SetBeatComplete("shuffle", 2);
    EXPECT_TRUE(lessons.IsFulfilled(TheProfile()));

    const Accomplishment& any =
        Define("(a (accomplishment_type 5) (chapters all_challenges) (conditions (complete_any)))");
    EXPECT_EQ(any.GetIncrementalSymbols(nullptr), (std::vector<Symbol>{"gauntlet", "marathon"}));
    EXPECT_EQ(Progress(any), "");
    EXPECT_FALSE(any.IsFulfilled(TheProfile()));
    TitleAccomplishments::UpdateChapterAccomplishmentProgress("marathon", &Singer());
    EXPECT_TRUE(any.IsFulfilled(TheProfile()));
}

TEST_F(Accomplishments, AreEarnedOnceAndAllAtOnce) {
    Define("(a (accomplishment_type 5) (chapters all_chapters) (conditions (complete)))"
           "(b (accomplishment_type 5) (chapters harbour) (conditions (complete)))"
           "(c (accomplishment_type 0)) (b (accomplishment_type 1)) (d (accomplishment_type 1))");
    EXPECT_EQ(TheAccomplishmentMgr.GetAccomplishments().size(), 3u)
        << "the list ends with a name that comes twice";
    Begin();
    const auto earned = [this] {
        TheAccomplishmentMgr.CheckForFinishedAccomplishmentsForUser(&Singer());
        std::string names;
        for (const char* name : {"a", "b", "c"}) names += TheProfile().HasAccomplishment(name) ? name : "";
        return names;
    };
    PlaySong("harbour", "lanterns", 3);
    EXPECT_EQ(earned(), "");
    PlaySong("harbour", "gaslight", 3);
    EXPECT_EQ(earned(), "b");
    PlaySong("marsh", "oddsocks", 3);
    EXPECT_EQ(earned(), "ab");
}

TEST_F(Accomplishments, HalfADayHasTwelveHours) {
    constexpr DateTime kEvening{.mHour = 20, .mDay = 31, .mMonth = 0, .mYear = 110};
    const auto isWithin = [&](int month, int day, int hour, int minute) {
        DateTime now = kEvening;
        now.mMonth = static_cast<unsigned char>(month);
        now.mDay = static_cast<unsigned char>(day);
        now.mHour = static_cast<unsigned char>(hour);
        now.mMin = static_cast<unsigned char>(minute);
        return TitleAccomplishments::IsWithinHalfADay(kEvening, now);
    };
    EXPECT_TRUE(isWithin(1, 1, 8, 0)) << "across the end of a month";
    EXPECT_FALSE(isWithin(1, 1, 8, 1));
    EXPECT_FALSE(isWithin(0, 31, 19, 59)) << "not from the future";
}

TEST_F(Accomplishments, LeaveTheConsolesOwnAlone) {
    TheAchievements.Init();
    const auto say = [](const char* message, int allow) {
        return TheAchievements.Send(Message(message, DataNode(allow))).Int();
    };
    EXPECT_EQ(say("submit", 1), 0);
    EXPECT_EQ(say("set_allow_achievements", 0), 0);
    EXPECT_FALSE(TheAchievements.IsAllowed());
    say("set_allow_achievements", 5);
    EXPECT_TRUE(TheAchievements.IsAllowed());
    TheAchievements.SetName(nullptr, nullptr);
}

} // namespace
