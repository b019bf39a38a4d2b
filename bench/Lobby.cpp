// The lobby's server, as a program of its own, with a crowd: 1,000 players who are logged in, and 100,000
// scores on the board that they look at. What a request takes is told from the player's side; of 100
// requests, 99 should be answered within 20 ms.
#include "middleware/duplication/ClientProtocol.h"
#include "middleware/lobby/BackEndServices.h"
#include "middleware/lobby/KerberosEncryption.h"
#include "middleware/lobby/StreamManager.h"
#include "middleware/runtime/Platform.h"
#include "middleware/runtime/Socket.h"
#include "online/protocols/TitleProtocols.h"
#include "server/Accounts.h"
#include "server/Database.h"

#include <benchmark/benchmark.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <csignal>
#include <cstdlib>
#include <deque>
#include <filesystem>

using namespace Nimbrel;

namespace {

constexpr int kPlayers = 1000;
constexpr int kScores = 100000;
constexpr uint16_t kPort = 9200;
constexpr const char* kSong = "song";
constexpr const char* kPassword = "password";
constexpr const char* kConfig = FALWEN_SOURCE_DIR "/data/config/net.dta";

// Gives each station of this process a loopback address of its own, with the server at the first.
class Loopback : public SocketDriver {
public:
    static String AddressOf(uint32_t station) {
        static const uint32_t network = 0x7F000000u | (uint32_t(getpid()) % 0xFF + 1) << 16;
        return InetAddress(network + station + 1, 0).GetAddressText();
    }
    static void Choose(uint32_t station) { setenv("FALWEN_ADDRESS", AddressOf(station).c_str(), 1); }

    std::unique_ptr<Socket> Create() override {
        Choose(InstanceControl::GetCurrentContext());
        return mDriver.Create();
    }
    qVector<InterfaceInfo> GetInterfaces() override {
        Choose(InstanceControl::GetCurrentContext());
        return mDriver.GetInterfaces();
    }

private:
    SocketDriver& mDriver = SocketDriver::GetInstance();
};

class Player {
public:
    Player() {
        At([&] { mBackEnd.emplace(); });
    }
    ~Player() {
        At([&] {
            mConfig = mScores = mBoards = nullptr;
            mCredentials = nullptr;
            mBackEnd.reset();
        });
        InstanceControl::DeleteContext(mStation);
    }
    template <class Work> void At(Work work) const {
        const ContextScope scope(mStation);
        work();
    }

    void Serve() const {
        At([] { Scheduler::SingleThreadDispatch(1); });
    }

    // ---- At the player's station

    void Login(int number) {
        mBackEnd->LoginImpl(
            mCall, {Loopback::AddressOf(0), kPort, std::to_string(number).c_str(), kPassword, 100000},
            &mCredentials);
    }
    void Logout() { mBackEnd->Logout(mCall); }
    bool HasEnded() const { return mCall.CallIsComplete(); }
    bool HasSucceeded() const { return mCall.GetState() == CallContext::CallSuccess; }

    void AskForGreeting(int) {
        Begin();
        mConfig->Call(mCall, DK::kGetConfig, {}, "");
    }

    // A score, one page of the board, or two small boards.
    void AskForScores(int request) {
        Begin();
        const uint32_t id = mCredentials->GetPrincipalID();
        switch (request % 4) {
        case 0:
            mScores->Call(mCall, DK::kRecordSoloScore, {}, {id}, 0, kSong, uint32_t(1000 + request), 0, 1, 1,
                          true, false);
            break;
        case 1:
            mBoards->Call(mCall, DK::kGetSoloHighScoresByRankRange, {&mRows}, 0, kSong,
                          request * 37 % kScores, request * 37 % kScores + 7);
            break;
        default:
            mBoards->Call(mCall, DK::kGetMiniLeaderboardStats, {&mRows}, id, 0, kSong, request % 2, 5);
        }
    }
    double GetDuration() const {
        return double(HighResolutionClock::GetHighResolutionTime() - mStart) / 1000;
    }

private:
    void Begin() {
        mStart = HighResolutionClock::GetHighResolutionTime();
        if (mConfig) return;
        mConfig = MakeClient(DKConfigClient::kProtocolID);
        mScores = MakeClient(DKScoresClient::kProtocolID);
        mBoards = MakeClient(DKLeaderboardsClient::kProtocolID);
    }
    Ref<ClientProtocol> MakeClient(uint8_t id) {
        auto client = MakeRef<ClientProtocol>(0);
        client->SetProtocolID(id);
        client->SetOutgoingConnection(mCredentials->GetSecureConnection());
        mCredentials->GetStreamManager()->GetProtocolRequestBroker().RegisterProtocol(*client);
        return client;
    }

    const uint32_t mStation = InstanceControl::CreateContext();
    std::optional<BackEndServices> mBackEnd;
    Ref<Credentials> mCredentials;
    ProtocolCallContext mCall;
    Ref<ClientProtocol> mConfig, mScores, mBoards;
    DK::SoloResults mRows;
    int64_t mStart = 0;
};

void FillDatabase(const std::string& path) {
    LobbyServer::Database database(path.c_str());
    const String key = MD5KeyDerivation::InitializeKey(kPassword).ToString();
    const LobbyServer::Settings settings;
    LobbyServer::Accounts accounts(database, settings);
    for (int i = 0; i < kScores; i++) {
        const String name = std::to_string(i).c_str();
        uint32_t id = 0;
        accounts.Create(name, key, name, id);
        database.Execute(
            "INSERT INTO score (song, type, account, score, difficulty, players) VALUES (?, 0, ?, ?, 1, 1)",
            String(kSong), id, i * 7919 % 1000003);
    }
    database.EndTransaction(true);
}

class Crowd {
public:
    Crowd() {
        const rlimit files{4 * kPlayers, 4 * kPlayers};
        setrlimit(RLIMIT_NOFILE, &files);
        std::filesystem::create_directories(mFolder);
        FillDatabase(mFolder + "/lobby.db");
        Loopback::Choose(0); // also for the server
        StartServer();

        Core::s_bUsesThreads = false;
        SocketDriver::Install(&mLoopback);
        StreamManager::SetSandboxAccessKey(LobbyServer::ReadSettings(kConfig)->mAccessKey);
        mPlayers.resize(kPlayers);
        Each([](Player& player, int number) { player.Login(number); });
        if (!std::ranges::all_of(mPlayers, &Player::HasSucceeded)) std::abort();
    }
    ~Crowd() {
        Each([](Player& player, int) { player.Logout(); });
        mPlayers.clear();
        SocketDriver::Install(nullptr);
        kill(mServer, SIGTERM);
        waitpid(mServer, nullptr, 0);
        std::filesystem::remove_all(mFolder);
    }

    // Those who wait for something, and one of the others, who are there to be pinged.
    void Serve(const std::vector<Player*>& waiting) {
        for (const Player* player : waiting) player->Serve();
        mPlayers[mNext++ % kPlayers].Serve();
    }

    std::deque<Player> mPlayers;

private:
    size_t mNext = 0;

    // A few at a time: what they compute for it takes this program's time, not the server's.
    template <class Begin> void Each(Begin begin) {
        constexpr int kAtOnce = 20;
        for (int i = 0; i < kPlayers; i += kAtOnce) {
            std::vector<Player*> waiting;
            for (int number = i; number < i + kAtOnce; number++) {
                waiting.push_back(&mPlayers[size_t(number)]);
                waiting.back()->At([&] { begin(*waiting.back(), number); });
            }
            while (!std::ranges::all_of(waiting, &Player::HasEnded)) Serve(waiting);
        }
    }

    void StartServer() {
        int output[2];
        if (pipe(output) != 0) std::abort();
        mServer = fork();
        if (mServer == 0) {

            dup2(output[1], STDOUT_FILENO);
            execl(FALWEN_BINARY_DIR "/falwen_server", "falwen_server", "-data",
                  (mFolder + "/lobby.db").c_str(), "-config", kConfig, nullptr);
            _exit(127);
        }
        char line; // once it speaks, it is open
        if (read(output[0], &line, 1) != 1) std::abort();
    }

    const std::string mFolder = "/tmp/falwen_crowd." + std::to_string(getpid());
    pid_t mServer = 0;
    Loopback mLoopback;
};

} // namespace

// Each by another player.
static void Requests(benchmark::State& state, void (Player::*ask)(int)) {
    static Crowd crowd;
    constexpr int kRequests = 5000, kEachSecond = 500;
    std::vector<double> durations;
    for (auto _ : state) {
        const Time start = Time::GetTime();
        std::vector<Player*> waiting;
        for (int request = 0; request < kRequests || !waiting.empty();) {
            const auto due = int((Time::GetTime() - start) * kEachSecond / 1000);
            for (; request < std::min(due, kRequests); request++) {
                Player& player = crowd.mPlayers[size_t(request % kPlayers)];
                if (!player.HasEnded()) continue; // he has not heard of his last one yet
                player.At([&] { (player.*ask)(request); });
                waiting.push_back(&player);
            }
            crowd.Serve(waiting);
            std::erase_if(waiting, [&](const Player* player) {
                if (player->HasEnded()) durations.push_back(player->GetDuration());
                return player->HasEnded();
            });
        }
    }
    std::ranges::sort(durations);
    state.counters["median_ms"] = durations[durations.size() / 2];
    state.counters["99_of_100_ms"] = durations[durations.size() * 99 / 100];
    state.counters["longest_ms"] = durations.back();
}
BENCHMARK_CAPTURE(Requests, greetings, &Player::AskForGreeting)->Iterations(1)->Unit(benchmark::kSecond);
BENCHMARK_CAPTURE(Requests, scores, &Player::AskForScores)->Iterations(1)->Unit(benchmark::kSecond);
