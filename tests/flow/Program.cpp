// The program as a user starts it, in real time: what it says when it cannot run, and how it ends.
#include "system/Archive.h"
#include "tests/TempFolder.h"

#include <gtest/gtest.h>

#include <fcntl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <csignal>
#include <functional>
#include <vector>

namespace {

namespace fs = std::filesystem;

const fs::path kBuilt = FALWEN_BINARY_DIR;

class Program : public testing::Test {
protected:
    Program() {
        setenv("FALWEN_STORAGE", (mFolder.Path() / "storage").c_str(), 1);
        setenv("FALWEN_VIDEO", "offscreen", 1);
        setenv("FALWEN_FRAMES", "2", 1);
        setenv("SDL_AUDIODRIVER", "dummy", 1);
    }

    void Start(std::vector<const char*> arguments = {}) {
        const std::string program = kBuilt / "falwen";
        arguments.insert(arguments.begin(), program.c_str());
        arguments.push_back(nullptr);
        mChild = fork();
        if (mChild != 0) return;
        dup2(creat((mFolder.Path() / "errors").c_str(), 0600), STDERR_FILENO);
        execv(program.c_str(), const_cast<char**>(arguments.data()));
        _exit(127);
    }
    // Until its menus are there.
    void StartWithMenus() {
        unsetenv("FALWEN_FRAMES");
        const fs::path log = mFolder.Path() / "log";
        fs::remove(log);
        Start({"-log", log.c_str()});
        while (mFolder.Read("log").find("Started") == std::string::npos) {
            ASSERT_EQ(waitpid(mChild, nullptr, WNOHANG), 0) << mFolder.Read("errors");
            usleep(10000);
        }
    }
    // Its status, or -1 when a signal has killed it.
    int End() {
        int status = 0;
        waitpid(mChild, &status, 0);
        return WIFEXITED(status) ? WEXITSTATUS(status) : -1;
    }
    bool Said(const std::string& text) const {
        return mFolder.Read("errors").find(text) != std::string::npos;
    }

    TempFolder mFolder;
    pid_t mChild = 0;
};

// Changes one byte of a file where it lies in the archive.
void Scratch(const fs::path& disc, const char* path) {
    const Archive archive("gen/main_wii");
    const auto entry = std::ranges::find(archive.Entries(), path, &ArchiveEntry::mPath);
    ASSERT_NE(entry, archive.Entries().end());
    std::fstream ark(disc / "gen/main_wii_0.ark", std::ios::in | std::ios::out | std::ios::binary);
    const std::streamoff place = entry->mOffset + entry->mSize / 2;
    const int byte = ark.seekg(place).get();
    ark.seekp(place).put(char(~byte));
}

TEST_F(Program, SaysWhatIsWrongWithItsDisc) {
    const fs::path disc = mFolder.Path() / "disc";
    setenv("FALWEN_DISC", disc.c_str(), 1);
    const struct {
        std::function<void()> mHarm;
        const char* mMessage;
    } kCases[] = {
        {[&] { fs::remove_all(disc); }, "There is no game disc in"},
        {[&] { fs::resize_file(disc / "gen/main_wii.hdr", 100); }, "damaged: gen/main_wii.hdr"},
        {[&] { fs::resize_file(disc / "gen/main_wii_0.ark", 1000); }, "damaged: gen/main_wii_0.ark"},
        {[&] { Scratch(disc, "config/gen/joypad.dtb"); }, "damaged: config/gen/joypad.dtb"},
        {[&] { Scratch(disc, "sfx/gen/menu.tolv_wii"); }, "damaged: sfx/gen/menu.tolv_wii"},
    };
    for (const auto& row : kCases) {
        fs::copy(kBuilt / "disc", disc, fs::copy_options::recursive | fs::copy_options::overwrite_existing);
        row.mHarm();
        Start();
        EXPECT_EQ(End(), EXIT_FAILURE) << row.mMessage;
        EXPECT_TRUE(Said(row.mMessage)) << mFolder.Read("errors");
    }
}

TEST_F(Program, RefusesWhatItDoesNotKnow) {
    Start({"-fast", "-sogn", "gaslight"});
    EXPECT_EQ(End(), EXIT_FAILURE);
    EXPECT_TRUE(Said("does not know \"-sogn\""));
    unsetenv("FALWEN_FRAMES");
    Start({"-song", "nothing"});
    EXPECT_EQ(End(), EXIT_FAILURE);
    Start({"-song", "gaslight", "-part", "bass,bass"});
    EXPECT_EQ(End(), EXIT_FAILURE);
}

TEST_F(Program, DoesNotRunUnseen) {
    unsetenv("FALWEN_VIDEO");
    setenv("SDL_VIDEODRIVER", "offscreen", 1); // what a host without a display comes to
    Start();
    EXPECT_EQ(End(), EXIT_FAILURE);
    EXPECT_TRUE(Said("needs a display"));
}

TEST_F(Program, RunsWithoutASoundDevice) {
    setenv("SDL_AUDIODRIVER", "none", 1);
    Start();
    EXPECT_EQ(End(), EXIT_SUCCESS);
    EXPECT_TRUE(Said("No sound"));
}

TEST_F(Program, EndsInOrderWhenItIsToldTo) {
    for (const int signal : {SIGINT, SIGTERM}) {
        std::signal(signal, SIG_DFL); // a shell has its background jobs ignore it, and the program would too
        StartWithMenus();
        kill(mChild, signal);
        EXPECT_EQ(End(), EXIT_SUCCESS) << signal;
    }
}

TEST_F(Program, LeavesSavedGamesToTheOneThatHasThem) {
    StartWithMenus();
    const pid_t first = mChild;
    Start();
    EXPECT_EQ(End(), EXIT_FAILURE);
    EXPECT_TRUE(Said("running already"));

    mChild = first;
    kill(first, SIGKILL);
    EXPECT_EQ(End(), -1);
    setenv("FALWEN_FRAMES", "2", 1);
    Start();
    EXPECT_EQ(End(), EXIT_SUCCESS) << mFolder.Read("errors");
}

} // namespace
