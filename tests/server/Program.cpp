// The server as a program of its own, on a loopback address: it ends when it is told to, and loses nothing
// that it has confirmed when it is killed. Strangers cannot use up its memory.

#include "middleware/duplication/ClientProtocol.h"
#include "middleware/lobby/AccountManagementProtocol.h"
#include "middleware/lobby/BackEndServices.h"
#include "middleware/lobby/KerberosEncryption.h"
#include "middleware/lobby/NintendoManagementProtocol.h"
#include "middleware/lobby/StreamManager.h"
#include "middleware/runtime/Platform.h"
#include "middleware/transport/Packet.h"
#include "online/protocols/TitleProtocols.h"
#include "platform/Clock.h"
#include "server/Boards.h"
#include "server/Database.h"
#include "server/Settings.h"

#include <gtest/gtest.h>

#include <netinet/in.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <array>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <deque>
#include <filesystem>
#include <fstream>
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

    int MostMegabytes() const { // of memory, so far
        std::ifstream status("/proc/" + std::to_string(mProcess) + "/status");
        for (std::string line; std::getline(status, line);)
            if (line.starts_with("VmHWM:")) return std::atoi(line.c_str() + 6) / 1024;
        return -1;
    }

private:
    pid_t mProcess;
    int mOutput;
};

// Somebody with a socket, who speaks to the gate without signing in and keeps to no rule.
class Stranger {
public:
    Stranger(uint32_t address, const InetAddress& gate) : mSocket(socket(AF_INET, SOCK_DGRAM, 0)) {
        const sockaddr_in here = NameOf({address, 0}), there = NameOf(gate);
        EXPECT_EQ(bind(mSocket, reinterpret_cast<const sockaddr*>(&here), sizeof(here)), 0);
        EXPECT_EQ(connect(mSocket, reinterpret_cast<const sockaddr*>(&there), sizeof(there)), 0);
    }
    ~Stranger() { close(mSocket); }

    void Say(Packet::Type type, uint16_t id, Ref<Buffer> payload = nullptr, uint8_t fragment = 0) {
        const uint8_t flags = type == Packet::SYN ? 0 : Packet::FLAG_RELIABLE;
        const auto packet = MakeRef<PacketOut>(nullptr, type, flags | Packet::FLAG_NEED_ACK, payload);
        packet->source = packet->destination = VirtualPort(Stream::kSQSecure, 1);
        packet->sessionID = 1;
        packet->signature = mSignature;
        packet->sequenceID = id;
        packet->fragmentID = fragment;
        ByteStream datagram;
        packet->Pack(datagram);
        const auto bytes = datagram.GetBuffer().GetContent();
        send(mSocket, bytes.data(), bytes.size(), 0);
    }

    // The gate lets in whoever shows that the answer has arrived.
    void Connect() {
        Say(Packet::SYN, 0);
        std::array<uint8_t, 1000> bytes;
        const timeval patience = {.tv_sec = 1, .tv_usec = 0};
        setsockopt(mSocket, SOL_SOCKET, SO_RCVTIMEO, &patience, sizeof(patience));
        const ssize_t size = recv(mSocket, bytes.data(), bytes.size(), 0);
        PacketIn answer;
        ByteStream datagram(MakeRef<Buffer>(std::span(bytes).first(std::max<ssize_t>(size, 0))));
        if (size > 0 && answer.Unpack(datagram)) mSignature = answer.connectionSignature;
        Say(Packet::CONNECT, 1, MakeRef<Buffer>());
    }

private:
    static sockaddr_in NameOf(const InetAddress& address) {
        sockaddr_in name{};
        name.sin_family = AF_INET;
        name.sin_port = htons(address.GetPortNumber());
        name.sin_addr.s_addr = htonl(address.GetAddress());
        return name;
    }

    const int mSocket;
    uint32_t mSignature = 0;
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

TEST_F(ServerProgram, DoesNotStartOnADamagedFile) {
    {
        LobbyServer::Database database(mData.c_str());
        LobbyServer::Boards boards(database);
        for (uint32_t account = 1000; account < 4000; ++account)
            boards.Record("gaslight", 0, {.mAccount = account, .mScore = account});
        EXPECT_TRUE(database.EndTransaction(true));
    }
    {
        constexpr int kPage = 4096;
        std::fstream file(mData, std::ios::in | std::ios::out | std::ios::binary);
        file.seekp(std::streamoff(std::filesystem::file_size(mData)) / 2 / kPage * kPage);
        file << std::string(kPage, 'x');
    }
    const std::string command = std::string("timeout 20 " FALWEN_BINARY_DIR "/falwen_server -config ") +
                                kConfig + " -data " + mData + " 2>&1";
    FILE* const output = popen(command.c_str(), "r");
    std::string text(1000, '\0');
    text.resize(fread(text.data(), 1, text.size(), output));
    EXPECT_EQ(WEXITSTATUS(pclose(output)), EXIT_FAILURE) << text;
    EXPECT_NE(text.find("is damaged"), text.npos) << text;
}

TEST_F(ServerProgram, StrangersNeitherFillItsMemoryNorKeepAnybodyOut) {
    const Program program(mData);
    MakeAccount();
    BackEndServices player;
    InetAddress gate(0, mSettings.mPort);
    gate.SetAddress(mHost.c_str());
    const auto inflated = MakeRef<Buffer>(), noise = MakeRef<Buffer>();
    inflated->SetContentSize(65536);
    std::mt19937 random(1);
    for (int i = 0; i < 900; ++i) noise->AppendData(std::array{uint8_t(random())}.data(), 1);

    constexpr int kAddresses = 2, kConnections = 100, kPackets = 250;
    std::deque<Stranger> strangers;
    for (int i = 0; i < kAddresses * kConnections; ++i) {
        // The first address is the player's, too.
        Stranger& stranger = strangers.emplace_back(gate.GetAddress() + i % kAddresses, gate);
        stranger.Connect();
        for (uint16_t packet = 0; packet < kPackets; ++packet) {
            stranger.Say(Packet::DATA, 3 + packet, packet % 2 ? noise : inflated); // the second never comes
            if (i % 4 == 0) stranger.Say(Packet::DATA, 2 + packet, noise, uint8_t(1 + packet)); // endless
        }
    }
    const Time start = Time::GetTime();
    EXPECT_EQ(Login(player, "Ann", "secret"), qResult::kSuccess);
    const int64_t wait = Time::GetTime() - start;
    EXPECT_LT(wait, 5000); // of which a busy machine may take most
#ifndef FALWEN_SANITIZE // which keeps what was freed
    EXPECT_LT(program.MostMegabytes(), 256);
#endif
    RecordProperty("login_ms", int(wait));
    RecordProperty("megabytes", program.MostMegabytes());
    mCredentials = nullptr;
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
