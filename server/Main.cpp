// The lobby's server, where players find each other.

#include "core/Symbol.h"
#include "middleware/runtime/Socket.h"
#include "platform/NAND.h"
#include "platform/SO.h"
#include "server/Server.h"

#include <algorithm>
#include <charconv>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>

using namespace LobbyServer;

static constexpr char kUsage[] = R"(Options:
  -port N          players come to this port and the next one (default: 9200)
  -data FILE       accounts, friends, messages and scores (default: lobby.db, beside the saved games)
  -message TEXT    what everybody reads who comes online
  -config FILE     the settings that the server and its players have in common (data/config/net.dta)
)";

struct Options {
    const char* mPort = nullptr;
    const char* mData = nullptr;
    const char* mMessage = "";
    const char* mConfig = "data/config/net.dta";
};

static bool Read(int argc, char** argv, Options& options) {
    const std::pair<const char*, const char*&> places[] = {{"-port", options.mPort},
                                                           {"-data", options.mData},
                                                           {"-message", options.mMessage},
                                                           {"-config", options.mConfig}};
    for (int i = 1; i < argc; i += 2) {
        const auto place = std::ranges::find_if(
            places, [&](const auto& place) { return std::strcmp(place.first, argv[i]) == 0; });
        if (place == std::end(places) || i + 1 == argc) return false;
        place->second = argv[i + 1];
    }
    return true;
}

static bool ReadPort(std::string_view text, uint16_t& port) {
    constexpr uint16_t kLast = 65535;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), port);
    return error == std::errc() && end == text.data() + text.size() && port > 0 && port < kLast;
}

static volatile std::sig_atomic_t sStopped = 0;

// Others reach this machine by its addresses in their networks; without any, it plays alone.
static void SayWhereToFindIt(uint16_t port) {
    auto interfaces = Nimbrel::SocketDriver::GetInstance().GetInterfaces();
    const auto isLoopback = [](const auto& interface) { return interface.mIsLoopback; };
    if (!std::ranges::all_of(interfaces, isLoopback)) std::erase_if(interfaces, isLoopback);

    std::printf("Open on the UDP ports %d and %d. Players start the game with\n", port, port + 1);
    for (const Nimbrel::InterfaceInfo& interface : interfaces)
        std::printf("    FALWEN_SERVER=%s:%d ./play\n",
                    Nimbrel::InetAddress(interface.mAddress, port).GetAddressText().c_str(), port);
    std::fflush(stdout);
}

static int Serve(const Settings& settings, const char* data) {
    std::error_code error; // the database tells if there is no such folder
    std::filesystem::create_directories(std::filesystem::path(data).parent_path(), error);
    Database database(data);
    if (database.IsDamaged()) {
        std::fprintf(stderr,
                     "%s is damaged, and stays as it is. Put a sound copy in its place, or start another one "
                     "with -data.\n",
                     data);
        return EXIT_FAILURE;
    }
    if (!database.IsOpen()) {
        std::fprintf(stderr, "%s cannot be used. Is there another server?\n", data);
        return EXIT_FAILURE;
    }
    Nimbrel::Core::s_bUsesThreads = false;
    Server server(settings, database);
    if (!server.Open()) {
        std::fprintf(stderr, "Port %d or %d is taken.\n", settings.mPort, settings.mPort + 1);
        return EXIT_FAILURE;
    }
    SayWhereToFindIt(settings.mPort);
    while (!sStopped) {
        constexpr int kBusy = 10, kIdle = 5; // milliseconds
        Nimbrel::Scheduler::GlobalSingleThreadDispatch(kBusy);
        SOPoll(kIdle);
    }
    std::puts("Closed.");
    return EXIT_SUCCESS;
}

int main(int argc, char** argv) {
    Options options;
    if (argc == 2 && std::strcmp(argv[1], "-help") == 0) {
        std::fputs(kUsage, stdout);
        return EXIT_SUCCESS;
    }
    if (!Read(argc, argv, options)) {
        std::fputs(kUsage, stderr);
        return EXIT_FAILURE;
    }
    for (const int signal : {SIGINT, SIGTERM, SIGHUP}) std::signal(signal, [](int) { sStopped = 1; });

    Symbol::PreInit(64000, 8000);
    auto settings = ReadSettings(options.mConfig);
    if (!settings) return EXIT_FAILURE;
    if (options.mPort && !ReadPort(options.mPort, settings->mPort)) {
        std::fprintf(stderr, "%s is no port that has a next one.\n", options.mPort);
        return EXIT_FAILURE;
    }
    settings->mMessage = options.mMessage;
    const std::string data = options.mData ? options.mData : NANDFolder() + "/lobby.db";
    return Serve(*settings, data.c_str());
}
