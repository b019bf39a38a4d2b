// How long a player waits at the lobby's door, over loopback, with the server in the same process: one who
// has an account, and one who gets it now. Making a key of the password is the work that nobody can be
// spared.
#include "middleware/lobby/NintendoClient.h"
#include "middleware/runtime/Platform.h"
#include "platform/NWC24.h"
#include "platform/SO.h"
#include "server/Server.h"

#include <benchmark/benchmark.h>
#include <unistd.h>

#include <cstdlib>

using namespace Nimbrel;

namespace {

class World {
public:
    World() {
        const InetAddress here(0x7F000000u | (uint32_t(getpid()) % 0xFFFF00 + 16), 0);
        setenv("FALWEN_ADDRESS", here.GetAddressText().c_str(), 1);
        Core::s_bUsesThreads = false;
        NWC24SetIdentity(NWC24Identity{1, "token"});
        mServer.emplace(LobbyServer::Settings{.mGuestPassword = "guest"}, mDatabase);
        if (!mServer->Open()) std::abort();
        mLobby = {here.GetAddressText(), 9200, "guest"};
    }

    // How the game's network thread does it.
    template <class Work> void Await(Work begin) {
        CallContext call;
        begin(call);
        while (!call.CallIsComplete()) {
            Scheduler::GlobalSingleThreadDispatch(10);
            Platform::Sleep(1);
        }
        if (!call.GetOutcome()) std::abort();
    }

    LobbyServer::Database mDatabase{":memory:"};
    std::optional<LobbyServer::Server> mServer;
    SandboxConnectionInfo mLobby;
};

void SignIn(benchmark::State& state) {
    World world;
    NintendoClient client;
    Ref<Credentials> credentials;
    const auto login = [&](CallContext& call) { client.Login(call, "Ann", world.mLobby, &credentials); };
    const auto logout = [&](CallContext& call) { client.Logout(call); };
    world.Await(login);
    for (auto _ : state) {
        state.PauseTiming();
        world.Await(logout);
        state.ResumeTiming();
        world.Await(login);
    }
    credentials = nullptr;
}

void SignInForTheFirstTime(benchmark::State& state) {
    for (auto _ : state) {
        state.PauseTiming();
        std::optional<World> world(std::in_place);
        std::optional<NintendoClient> client(std::in_place);
        state.ResumeTiming();
        world->Await([&](CallContext& call) { client->Login(call, "Ann", world->mLobby, nullptr); });
        state.PauseTiming();
        client.reset();
        world.reset();
        state.ResumeTiming();
    }
}

void DeriveKey(benchmark::State& state) {
    for (auto _ : state) benchmark::DoNotOptimize(MD5KeyDerivation::CreateKey(1000, "12345678901234567890"));
}

} // namespace

BENCHMARK(DeriveKey)->UseRealTime()->Unit(benchmark::kMillisecond);
BENCHMARK(SignIn)->UseRealTime()->Unit(benchmark::kMillisecond);
BENCHMARK(SignInForTheFirstTime)->UseRealTime()->Unit(benchmark::kMillisecond);
