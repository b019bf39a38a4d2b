// The save file: what was there before a save, or what was saved, and never anything else.
#include "../Home.h"

#include "core/MakeString.h"
#include "core/MemStream.h"
#include "meta/story/StoryProgress.h"
#include "system/PlatformMgr.h"

#include <sys/wait.h>
#include <unistd.h>

namespace {

class SaveFile : public Home {
protected:
    static std::filesystem::path File() { return Storage() / "v6game.dat"; }
    static std::string Read() { return ReadFile(File()); }
    static void Write(const std::string& bytes) { std::ofstream(File(), std::ios::binary) << bytes; }

    void Score(int score) {
        TheProfile().UpdateScore(41, kScoreGuitar, kDifficultyExpert, score, 5, 1, false);
    }
    int Score() { return TheProfile().GetSongHighScore(41, kScoreGuitar); }
};

// Each of them alone is a reason to save.
constexpr std::pair<const char*, int> kOptions[] = {
    {"fx_volume", 3},  {"crowd_volume", 5}, {"voice_chat_volume", 6}, {"mono", 1},
    {"bass_boost", 1}, {"dolby", 1},        {"karaoke_mode", 1},      {"overscan", 1},
    {"subtitles", 0},  {"hyperspeed", 1},   {"default_lb_type", 2},   {"bonus_photos_unlocked", 1}};

TEST_F(SaveFile, KeepsScoresAndOptionsForTheNextStart) {
    for (const auto& [option, value] : kOptions) {
        ASSERT_EQ(Save(), kMCNoError);
        TheProfileMgr.Send(Message(MakeString("set_%s", option), value));
        EXPECT_TRUE(TheProfileMgr.AreGlobalOptionsDirty()) << option;
    }
    Score(12345);
    TheProfile().AddNewProgress(std::make_unique<StoryProgress>(), 0);
    TheProfileMgr.SetMusicVolume(4);
    TheProfileMgr.SetExcessVideoLag(25);
    TheProfileMgr.SetExcessAudioLag(-10);
    TheProfileMgr.SetUsername("Robin");
    Seat(kTrackDrum);
    LocalRovuUser& singer = Seat(kTrackVocals);
    singer.GetGameplayOptions()->SetVocalStyle(kVocalStatic);
    EXPECT_TRUE(TheProfileMgr.AreGlobalOptionsDirty());
    ASSERT_EQ(Save(), kMCNoError);
    EXPECT_FALSE(TheProfileMgr.AreGlobalOptionsDirty());

    StartAgain();
    TheProfileMgr.SetUsername("");
    EXPECT_EQ(Score(), 0);
    ASSERT_EQ(Load(), kMCNoError);
    EXPECT_EQ(Score(), 12345);
    EXPECT_EQ(TheProfile().NumProgressSaves(), 1);
    EXPECT_EQ(TheProfileMgr.GetOptions().mMusicVolume, 4);
    for (const auto& [option, value] : kOptions)
        EXPECT_EQ(TheProfileMgr.Send(Message(MakeString("get_%s", option))).Int(), value) << option;
    EXPECT_FLOAT_EQ(TheProfileMgr.GetExcessVideoLag(), 25);
    EXPECT_FLOAT_EQ(TheProfileMgr.GetExcessAudioLag(), -10);
    EXPECT_STREQ(ThePlatformMgr.GetUsername().c_str(), "Robin");
    EXPECT_EQ(singer.GetGameplayOptions()->GetVocalStyle(), kVocalStatic);
    TheProfile().SaveLoadComplete(kSaveStateAutosave);
    EXPECT_FALSE(TheProfile().IsUnsaved() || TheProfileMgr.AreGlobalOptionsDirty());
}

TEST_F(SaveFile, HasOneLengthAndANewCipherEachTime) {
    ASSERT_EQ(Save(), kMCNoError);
    const std::string first = Read();
    ASSERT_EQ(first.size(), 3u << 20);
    EXPECT_EQ(first[0], 58);
    ASSERT_EQ(Save(), kMCNoError);
    const std::string second = Read();
    EXPECT_EQ(second[0], 58);
    EXPECT_NE(first.substr(4, 4), second.substr(4, 4)) << "the seed";
    EXPECT_NE(first.substr(8, 100), second.substr(8, 100));
    EXPECT_EQ(first.substr(600000), second.substr(600000)) << "behind the records are zeros";
}

TEST_F(SaveFile, HasTheRoomThatTheOptionsAskFor) {
    for (const char* name : {"", "Robin"}) {
        TheProfileMgr.SetUsername(name);
        MemStream stream(kLittleEndian);
        TheProfileMgr.SaveGlobalOptions(stream);
        EXPECT_EQ(stream.Size(), TheProfileMgr.GetGlobalOptionsSize()) << name;
    }
}

// The options have revisions of their own, which the file's version does not tell.
TEST_F(SaveFile, HasOptionsOfEveryRevision) {
    constexpr int kSizes[] = {43, 97, 105, 105, 109, 101, 102, 106, 107, 101, 102, 101, 105, 106};
    for (int revision = 0; revision < std::ssize(kSizes); ++revision) {
        MemStream stream(kLittleEndian);
        stream << revision;
        for (int i = 0; i < 200; ++i) stream << '\0';
        stream.Seek(0, BinStream::kSeekBegin);
        GlobalOptionsRecord().Load(stream);
        EXPECT_FALSE(stream.Fail());
        EXPECT_EQ(stream.Tell(), kSizes[revision]) << revision;
    }
}

TEST_F(SaveFile, StaysUnlessItMayBeReplaced) {
    Score(100);
    ASSERT_EQ(Save(false), kMCNoError) << "nothing is in the way";
    const std::string before = Read();
    Score(200);
    EXPECT_EQ(Save(false), kMCFileExists);
    EXPECT_EQ(Read(), before);
    EXPECT_TRUE(TheProfile().IsUnsaved()) << "the score still waits";
    EXPECT_EQ(Save(true), kMCNoError);
    EXPECT_FALSE(TheProfile().IsUnsaved());
}

// What is wrong with the file is told, the file stays, and so does all that is known.
TEST_F(SaveFile, ThatCannotBeReadChangesNothing) {
    Score(100);
    ASSERT_EQ(Save(), kMCNoError);
    const std::string sound = Read();
    const auto with = [&](int at, const std::string& bytes) {
        return std::string(sound).replace(at, bytes.size(), bytes);
    };
    const struct {
        const char* mWhat;
        std::string mFile;
        MCResult mResult;
    } kFiles[] = {
        {"too short", sound.substr(1), kMCCorrupt},
        {"empty", "", kMCCorrupt},
        {"too old", with(0, "\x28"), kMCObsolete},
        {"too new", with(0, "\x3B"), kMCFuture},
        {"one bit of its version", with(0, "\x32"), kMCCorrupt},
        {"another seed", with(4, "\x12\x34\x56\x78"), kMCCorrupt},
        {"nothing but zeros", std::string("\x3A") + std::string(sound.size() - 1, '\0'), kMCCorrupt},
    };
    Score(300);
    TheProfileMgr.SetMusicVolume(3);
    for (const auto& file : kFiles) {
        SCOPED_TRACE(file.mWhat);
        Write(file.mFile);
        EXPECT_EQ(Load(), file.mResult);
        EXPECT_EQ(Score(), 300);
        EXPECT_EQ(TheProfileMgr.GetOptions().mMusicVolume, 3);
        EXPECT_EQ(Read(), file.mFile);
    }
    std::filesystem::remove(File());
    EXPECT_EQ(Load(), kMCNoFile);
}

TEST_F(SaveFile, BringsNoChoiceThatThereIsNot) {
    for (const int type : {-1, 3, 2}) {
        TheProfileMgr.Send(Message("set_default_lb_type", type));
        ASSERT_EQ(Save(), kMCNoError);
        ASSERT_EQ(Load(), kMCNoError);
        EXPECT_EQ(TheProfileMgr.GetDefaultLeaderboardType(), type == 2 ? 2 : 1);
    }
}

TEST_F(SaveFile, IsReadWithoutItsBanner) {
    Score(100);
    ASSERT_EQ(Save(), kMCNoError);
    EXPECT_EQ(std::filesystem::file_size(Storage() / "banner.bin"), 24736u + 4608u);
    std::filesystem::remove(Storage() / "banner.bin");
    StartAgain();
    EXPECT_EQ(Load(), kMCNoError);
    EXPECT_EQ(Score(), 100);
    EXPECT_EQ(Save(), kMCNoError);
    EXPECT_TRUE(std::filesystem::exists(Storage() / "banner.bin")) << "the next save makes it anew";
}

// A process that saves without end is killed at a moment of chance, again and again.
TEST_F(SaveFile, SurvivesTheEndOfTheProgramAtAnyMoment) {
    Score(1);
    ASSERT_EQ(Save(), kMCNoError);
    int last = 1;
    for (int round = 0; round < 25 || (last == 1 && round < 200); ++round) {
        const pid_t child = fork();
        ASSERT_GE(child, 0);
        if (child == 0) {
            for (int score = last + 1;; ++score) {
                Score(score);
                Save();
            }
        }
        usleep(3000 + 2500 * round);
        kill(child, SIGKILL);
        waitpid(child, nullptr, 0);
        StartAgain();
        ASSERT_EQ(Load(), kMCNoError);
        EXPECT_GE(Score(), last);
        last = Score();
    }
    EXPECT_GT(last, 1) << "some saves came through";
}

} // namespace
