#include "tests/flow/Machines.h"

#include "core/MakeString.h"
#include "core/Symbol.h"
#include "middleware/runtime/Socket.h"
#include "platform/Clock.h"
#include "server/Server.h"

#include <gtest/gtest.h>

#include <sys/mman.h>
#include <sys/prctl.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <exception>

static const int sNetwork = getpid(); // so that several such tests may run at a time

std::string AddressOf(int station) {
    return MakeString("127.%d.%d.%d", sNetwork >> 8 & 127, sNetwork & 255, station);
}

void* AllocateShared(std::size_t size) {
    void* const memory = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
    if (memory == MAP_FAILED) throw std::bad_alloc();
    return memory;
}

namespace {

// A machine gets a byte for each frame that it may run, and gives it back.
int sTurns;

void AwaitTurn() {
    char turn;
    if (read(sTurns, &turn, 1) != 1) _exit(EXIT_SUCCESS); // the others have gone home
}
void EndTurn() {
    const char turn = 0;
    if (write(sTurns, &turn, 1) == 1) AwaitTurn();
}

struct Machine {
    pid_t mProcess;
    int mTurns;

    bool Run() const { // a frame; false once it has ended
        char turn = 0;
        return send(mTurns, &turn, 1, MSG_NOSIGNAL) == 1 && read(mTurns, &turn, 1) == 1;
    }
};

Machine Start(int station, const std::function<void()>& work) {
    int ends[2];
    EXPECT_EQ(socketpair(AF_UNIX, SOCK_STREAM, 0, ends), 0);
    std::fflush(nullptr);
    const pid_t process = fork();
    if (process != 0) {
        close(ends[1]);
        return {process, ends[0]};
    }
    prctl(PR_SET_PDEATHSIG, SIGKILL);
    close(ends[0]);
    sTurns = ends[1];
    setenv("FALWEN_ADDRESS", AddressOf(station).c_str(), 1);
    ClockSetStepped(true);
    ClockAddFrameCallback(EndTurn);
    AwaitTurn();
    try {
        work();
    } catch (const std::exception& error) {
        ADD_FAILURE() << error.what();
    }
    std::fflush(nullptr);
    _exit(testing::Test::HasFailure());
}

void Serve() {
    Symbol::PreInit(64000, 8000);
    const auto settings = LobbyServer::ReadSettings(FALWEN_SOURCE_DIR "/data/config/net.dta");
    ASSERT_TRUE(settings);
    LobbyServer::Database database(":memory:");
    Nimbrel::Core::s_bUsesThreads = false;
    LobbyServer::Server server(*settings, database);
    ASSERT_TRUE(server.Open());
    while (true) {
        Nimbrel::Scheduler::GlobalSingleThreadDispatch(1);
        ClockNextFrame();
    }
}

} // namespace

bool PlayInTurns(const std::vector<std::function<void()>>& machines) {
    setenv("FALWEN_SERVER", AddressOf(1).c_str(), 1);
    const Machine server = Start(1, Serve);
    std::vector<Machine> playing;
    for (const auto& machine : machines)
        playing.push_back(Start(static_cast<int>(playing.size()) + 2, machine));
    bool allWell = true;
    while (!playing.empty()) {
        EXPECT_TRUE(server.Run());
        std::erase_if(playing, [&](const Machine& machine) {
            if (machine.Run()) return false;
            int status = 0;
            waitpid(machine.mProcess, &status, 0);
            close(machine.mTurns);
            allWell = allWell && status == 0;
            return true;
        });
    }
    close(server.mTurns);
    waitpid(server.mProcess, nullptr, 0);
    return allWell;
}
