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
#include <set>
#include <string>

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

// A machine gets a byte for each turn, and gives it back.
int sTurns;
int sFramesInATurn;

void AwaitTurn() {
    char turn;
    if (read(sTurns, &turn, 1) != 1) _exit(EXIT_SUCCESS); // the others have gone home
}
void EndTurn() {
    if (ClockFrame() % sFramesInATurn != 0) return;
    const char turn = 0;
    if (write(sTurns, &turn, 1) == 1) AwaitTurn();
}

// The console's sockets, on a line that can break.
class Line : public Nimbrel::SocketDriver {
public:
    std::unique_ptr<SocketDriver::Socket> Create() override {
        auto socket = mConsole.Create();
        return socket ? std::make_unique<Socket>(*this, std::move(socket)) : nullptr;
    }
    Nimbrel::qVector<Nimbrel::InterfaceInfo> GetInterfaces() override { return mConsole.GetInterfaces(); }

    std::set<std::string> mCut; // addresses

private:
    class Socket : public SocketDriver::Socket {
    public:
        Socket(const Line& line, std::unique_ptr<SocketDriver::Socket> socket)
            : mLine(line), mSocket(std::move(socket)) {}
        bool Bind(uint16_t port) override { return mSocket->Bind(port); }
        Result SendTo(std::span<const uint8_t> datagram, const Nimbrel::InetAddress& to) override {
            return mLine.mCut.contains(to.GetAddressText().c_str()) ? Success : mSocket->SendTo(datagram, to);
        }
        Result RecvFrom(std::span<uint8_t>& datagram, Nimbrel::InetAddress& from) override {
            return mSocket->RecvFrom(datagram, from);
        }

    private:
        const Line& mLine;
        const std::unique_ptr<SocketDriver::Socket> mSocket;
    };

    SocketDriver& mConsole = GetInstance();
};

Line& TheLine() {
    static Line& line = *new Line; // some sockets close while the program ends
    return line;
}

struct Machine {
    pid_t mProcess;
    int mTurns;

    bool Run() const { // for a turn; false once it has ended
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
    Nimbrel::SocketDriver::Install(&TheLine());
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

void CutLineTo(int station) { TheLine().mCut.insert(AddressOf(station)); }
void MendLineTo(int station) { TheLine().mCut.erase(AddressOf(station)); }

bool PlayInTurns(const std::vector<std::function<void()>>& machines, int framesInATurn) {
    sFramesInATurn = framesInATurn;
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
