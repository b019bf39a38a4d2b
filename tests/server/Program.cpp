// The server as a program of its own, on a loopback address: it ends when it is told to, and loses nothing
// that it has confirmed when it is killed.

#include "middleware/duplication/ClientProtocol.h"
#include "middleware/lobby/AccountManagementProtocol.h"
#include "middleware/lobby/BackEndServices.h"
#include "middleware/lobby/KerberosEncryption.h"
#include "middleware/lobby/NintendoManagementProtocol.h"
#include "middleware/lobby/StreamManager.h"
#include "middleware/runtime/Platform.h"
#include "online/protocols/TitleProtocols.h"
#include "platform/Clock.h"
#include "server/Boards.h"
#include "server/Database.h"
#include "server/Settings.h"

#include <gtest/gtest.h>

#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <random>

using namespace Nimbrel;

namespace {

constexpr const char* kConfig = FALWEN_SOURCE_DIR "/data/config/net.dta";

class Program {
public:
    explicit Program(const std::string& data) {
        int output[2];
        EXPECT_EQ(pipe(output), 0);
        mProcess = fork();
        if (mProcess == 0) {
            dup2(output[1], STDOUT_FILENO);
            execl(FALWEN_BINARY_DIR "/falwen_server", "falwen_server", "-data", data.c_str(), "-config",
                  kConfig, nullptr);
            _exit(127);
        }
        close(output[1]);
        char line; // once it speaks, it is open
        EXPECT_EQ(read(output[0], &line, 1), 1);
        mOutput = output[0];
    }
    ~Program() {
        if (mProcess) End(SIGKILL);
        close(mOutput);
    }

    int End(int signal) {
        kill(mProcess, signal);
        int status = 0;
        waitpid(std::exchange(mProcess, 0), &status, 0);
        return status;
    }

private:
    pid_t mProcess;
    int mOutput;
};

struct ServerProgram : testing::Test {
    ServerProgram() {
        const InetAddress address(0x7F000000u | (uint32_t(getpid()) % 0xFFFF00 + 16), 0);
        setenv("FALWEN_ADDRESS", address.GetAddressText().c_str(), 1);
        mHost = address.GetAddressText();
        ClockSetStepped(false);
        Core::s_bUsesThreads = false;
        StreamManager::SetSandboxAccessKey(mSettings.mAccessKey);
        std::filesystem::create_directories(mFolder);
    }
    ~ServerProgram() override {
        std::filesystem::remove_all(mFolder);
        unsetenv("FALWEN_ADDRESS");
    }

    template <class Condition> static bool RunUntil(Condition condition, int milliseconds = 20000) {
        const Time end = Time::GetTime() + milliseconds;
        while (!condition()) {
            if (Time::GetTime() > end) return false;
            Scheduler::GlobalSingleThreadDispatch(1);
            Platform::Sleep(1);
        }
        return true;
    }

    qResult Login(BackEndServices& backEnd, const String& name, const String& password) {
        CallContext call;
        EXPECT_TRUE(backEnd.LoginImpl(call, {mHost, mSettings.mPort, name, password}, &mCredentials));
        EXPECT_TRUE(RunUntil([&] { return call.CallIsComplete(); }));
        return call.GetOutcome();
    }

    Ref<ClientProtocol> MakeClient(uint8_t id) const {
        auto client = MakeRef<ClientProtocol>(0);
        client->SetProtocolID(id);
        client->SetOutgoingConnection(mCredentials->GetSecureConnection());
        mCredentials->GetStreamManager()->GetProtocolRequestBroker().RegisterProtocol(*client);
        return client;
    }

    void MakeAccount() {
        BackEndServices guest;
        ASSERT_EQ(Login(guest, "guest", mSettings.mGuestPassword), qResult::kSuccess);
        const auto client = MakeClient(AccountManagementProtocol::kID);
        ProtocolCallContext call;
        client->Call(call, AccountManagementProtocol::kCustomCreateAccount, {}, "Ann",
                     MD5KeyDerivation::InitializeKey("secret").ToString(), 0, "",
                     {NintendoToken::kType, NintendoToken{"token"}});
        EXPECT_TRUE(RunUntil([&] { return call.CallIsComplete(); }));
        EXPECT_EQ(call.GetOutcome(), qResult::kSuccess);
        mCredentials = nullptr;
    }

    const LobbyServer::Settings mSettings = LobbyServer::ReadSettings(kConfig).value();
    const std::string mFolder = "/tmp/falwen_server." + std::to_string(getpid());
    const std::string mData = mFolder + "/lobby.db";
    String mHost;
    Ref<Credentials> mCredentials;
};

} // namespace

TEST_F(ServerProgram, EndsWhenItIsTold) {
    EXPECT_EQ(Program(mData).End(SIGTERM), 0);
    EXPECT_EQ(Program(mData).End(SIGINT), 0);
    EXPECT_EQ(std::filesystem::status(mData).permissions(),
              std::filesystem::perms::owner_read | std::filesystem::perms::owner_write);
}

TEST_F(ServerProgram, LosesNothingConfirmedWhenItIsKilled) {
    struct Call {
        uint32_t mSong;
        ProtocolCallContext mContext;
    };
    std::mt19937 random(std::random_device{}());
    uint32_t song = 0; // each gets a score once
    std::vector<uint32_t> confirmed;
    for (int round = 0; round < 4; round++) {
        Program program(mData);
        if (round == 0) MakeAccount();
        BackEndServices player;
        ASSERT_EQ(Login(player, "Ann", "secret"), qResult::kSuccess); // also after the account's own round
        const auto scores = MakeClient(DKScoresClient::kProtocolID);

        // Several calls are on their way at any time, so that it dies between one step and the next.
        std::deque<Call> calls;
        for (uint32_t left = 1 + random() % 30; left > 0; left--) {
            while (calls.size() < 8) {
                calls.emplace_back().mSong = ++song;
                scores->Call(calls.back().mContext, DK::kRecordSoloScore, {},
                             {mCredentials->GetPrincipalID()}, 0, std::to_string(song).c_str(), 100, 0, 1, 1,
                             true, false);
            }
            ASSERT_TRUE(RunUntil([&] { return calls.front().mContext.CallIsComplete(); }));
            ASSERT_EQ(calls.front().mContext.GetOutcome(), qResult::kSuccess);
            confirmed.push_back(calls.front().mSong);
            calls.pop_front();
        }
        program.End(SIGKILL);
        RunUntil([] { return false; }, 50); // what it had said before
        for (const Call& call : calls)
            if (call.mContext.GetState() == CallContext::CallSuccess) confirmed.push_back(call.mSong);
        // Nobody is there to say goodbye to.
        mCredentials->GetSecureConnection()->GetPlainEndPoint()->SignalFaultEvent(EndPoint::kPeerIsSilent,
                                                                                  true);
        mCredentials = nullptr;

        LobbyServer::Database database(mData.c_str());
        LobbyServer::Boards boards(database);
        for (const uint32_t number : confirmed)
            EXPECT_EQ(boards.Get(std::to_string(number).c_str(), 0).GetAll().size(), 1u) << "song " << number;
    }
}
