#include "platform/CNT.h"
#include "platform/NAND.h"
#include "platform/NWC24.h"

#include "platform/SC.h"

#include <gtest/gtest.h>

#include <sys/stat.h>

#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>

namespace {

// The folder is looked up once, so it is set before anything asks.
const bool kSet = [] {
    setenv("FALWEN_STORAGE", (std::filesystem::temp_directory_path() / "falwen_storage_test").c_str(), 1);
    std::filesystem::remove_all(std::getenv("FALWEN_STORAGE"));
    return true;
}();

std::string Read(const char* name) {
    NANDReader reader;
    if (reader.Open(name) != NANDResult::Ok) return "none";
    char text[100];
    int size;
    EXPECT_EQ(reader.Read(text, sizeof text, size), NANDResult::Ok);
    return std::string(text, size);
}

TEST(InternalStorage, AFileIsReplacedWholeOrNotAtAll) {
    ASSERT_TRUE(kSet);
    {
        NANDWriter writer;
        ASSERT_EQ(writer.Open("save.dat"), NANDResult::Ok);
        writer.Write("old", 3);
        EXPECT_EQ(Read("save.dat"), "none");
        EXPECT_EQ(writer.Commit(), NANDResult::Ok);
    }
    {
        NANDWriter interrupted;
        interrupted.Open("save.dat");
        interrupted.Write("half", 4);
    }
    EXPECT_EQ(Read("save.dat"), "old");
    {
        NANDWriter writer;
        writer.Open("save.dat");
        writer.Write("ne", 2);
        writer.Write("w", 1);
        EXPECT_EQ(writer.Commit(), NANDResult::Ok);
    }
    EXPECT_EQ(Read("save.dat"), "new");
    int length = 0;
    EXPECT_EQ(NANDGetLength("save.dat", length), NANDResult::Ok);
    EXPECT_EQ(length, 3);
    EXPECT_EQ(NANDDelete("save.dat"), NANDResult::Ok);
    EXPECT_EQ(NANDDelete("save.dat"), NANDResult::NoFile);
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(NANDFolder()), {}), 0)
        << "nothing left behind";
}

TEST(InternalStorage, AFailedWriteIsNotCommitted) {
    if (!std::filesystem::exists("/dev/full")) GTEST_SKIP();
    std::filesystem::create_directories(NANDFolder());
    std::filesystem::create_symlink("/dev/full", NANDFolder() + "/full.new");
    NANDWriter writer;
    ASSERT_EQ(writer.Open("full"), NANDResult::Ok);
    EXPECT_EQ(writer.Write("x", 1), NANDResult::Full);
    EXPECT_EQ(writer.Commit(), NANDResult::Full);
    EXPECT_EQ(Read("full"), "none");
}

TEST(InternalStorage, NamesStayInsideTheFolder) {
    std::ofstream(NANDFolder() + "/../falwen_outside") << "secret";
    EXPECT_EQ(Read("../falwen_outside"), "none");
    EXPECT_EQ(Read("a/../../falwen_outside"), "none");
    EXPECT_EQ(Read("/etc/hostname"), "none");
    NANDWriter writer;
    EXPECT_NE(writer.Open("../falwen_outside"), NANDResult::Ok);
    EXPECT_TRUE(CNTListFiles("..").empty());
    EXPECT_TRUE(CNTListFiles(".").empty());
    std::filesystem::remove(NANDFolder() + "/../falwen_outside");
}

TEST(Content, PacksAreListedAndRead) {
    const std::string song = NANDFolder() + "/content/pack_b/songs/tune";
    std::filesystem::create_directories(song);
    std::filesystem::create_directories(NANDFolder() + "/content/pack_a");
    std::ofstream(song + "/tune.mid") << std::string(100000, 'm') << "end";
    EXPECT_EQ(CNTList(), (std::vector<std::string>{"pack_a", "pack_b"}));
    EXPECT_EQ(CNTListFiles("pack_b"), std::vector<std::string>{"songs/tune/tune.mid"});

    HostFile file;
    ASSERT_TRUE(CNTOpen(file, "pack_b", "songs/tune/tune.mid"));
    EXPECT_FALSE(CNTOpen(file, "pack_b", "../../save.dat"));
    ASSERT_TRUE(CNTOpen(file, "pack_b", "songs/tune/tune.mid"));
    ASSERT_EQ(mkfifo((song + "/pipe.mid").c_str(), 0600), 0);
    EXPECT_FALSE(CNTOpen(file, "pack_b", "songs/tune/pipe.mid")) << "nobody waits for its writer";
    std::ofstream(NANDFolder() + "/save.dat") << "secret";
    std::filesystem::create_symlink("tune.mid", song + "/same.mid");
    std::filesystem::create_symlink("../../../../save.dat", song + "/secret.mid");
    std::filesystem::create_symlink(NANDFolder(), song + "/home");
    EXPECT_TRUE(CNTOpen(file, "pack_b", "songs/tune/same.mid"));
    EXPECT_FALSE(CNTOpen(file, "pack_b", "songs/tune/secret.mid")) << "that is nothing of the pack's";
    EXPECT_FALSE(CNTOpen(file, "pack_b", "songs/tune/home/save.dat"));
    std::filesystem::remove(NANDFolder() + "/save.dat");
    ASSERT_TRUE(CNTOpen(file, "pack_b", "songs/tune/tune.mid"));
    char tail[10] = {};
    file.ReadAsync(tail, sizeof tail, file.Size() - 3);
    int bytes = 0;
    while (!file.ReadDone(bytes)) {
    }
    EXPECT_EQ(bytes, 3);
    EXPECT_STREQ(tail, "end");
}

TEST(SystemConfiguration, TheLanguageFollowsTheLocale) {
    struct {
        const char* mLocale;
        SCLanguage mLanguage;
    } const cases[] = {
        {"de_AT.UTF-8", SCLanguage::German},  {"ja_JP", SCLanguage::Japanese},
        {"es_MX.UTF-8", SCLanguage::Spanish}, {"nl_NL", SCLanguage::English},
        {"C", SCLanguage::English},
    };
    for (const auto& row : cases) {
        setenv("LC_ALL", row.mLocale, 1);
        EXPECT_EQ(SCGetLanguage(), row.mLanguage) << row.mLocale;
    }
    unsetenv("LC_ALL");
}

// The player's account hangs on it.
TEST(OnlineIdentity, IsMadeOnceAndKeptForItsOwner) {
    const auto identity = NWC24GetIdentity();
    ASSERT_TRUE(identity);
    EXPECT_EQ(identity->token.size(), 32u);
    EXPECT_EQ(NWC24GetIdentity()->token, identity->token);
    uint64_t id = 0;
    EXPECT_TRUE(NWC24GetMyUserId(id));
    EXPECT_EQ(id, identity->userId);

    using std::filesystem::perms;
    const std::filesystem::path file = std::filesystem::path(NANDFolder()) / "online_id";
    EXPECT_EQ(std::filesystem::status(file).permissions(), perms::owner_read | perms::owner_write);

    std::ofstream(file) << "damaged";
    EXPECT_FALSE(NWC24GetIdentity());
    EXPECT_FALSE(NWC24GetMyUserId(id));
    EXPECT_EQ(Read("online_id"), "damaged");
    NANDDelete("online_id");
    EXPECT_NE(NWC24GetIdentity()->token, identity->token);
    NANDDelete("online_id");
}

} // namespace
