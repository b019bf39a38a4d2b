#include "net/link/Link.h"

#include "core/Config.h"
#include "core/CriticalSection.h"
#include "core/DataArray.h"
#include "core/DataFunc.h"
#include "core/MemMgr.h"
#include "middleware/duplication/Session.h"
#include "middleware/runtime/MemoryManager.h"
#include "middleware/runtime/RC4Encryption.h"
#include "net/Net.h"
#include "net/link/MiddlewareLink.h"
#include "net/link/NetworkEmulator.h"
#include "net/link/SQSession.h"
#include "net/link/SQSessionSearcher.h"

#include <memory>

static std::unique_ptr<MiddlewareLink> sLink;
static std::unique_ptr<NetworkEmulator> sEmulator;

// The middleware has a heap of its own, and what doesn't fit there comes from the current one. Which that is
// must not change in between.
static void* NimbrelAlloc(std::size_t size) {
    static CriticalSection lock;
    static const int heap = MemFindHeap("server_login");
    const CritSecTracker locked(&lock);
    const int bytes = static_cast<int>(size);
    int blocks = 0, total = 0, largest = 0;
    if (heap >= 0) MemFreeBlockStats(heap, blocks, total, largest);
    constexpr int kReserve = 32;
    if (largest <= bytes + kReserve) return MemAlloc(bytes, 0);
    const MemHeapScope own(heap);
    return MemAlloc(bytes, 0);
}

// What all consoles and the lobby must have alike.
static void SetKeys() {
    const DataArray* settings = SystemConfig("net");
    const char* text = "";
    if (settings && settings->FindData("cipher_key", text))
        Nimbrel::RC4Encryption::SetDefaultKey(Nimbrel::Key::FromString(text));
    if (settings && settings->FindData("discovery_key", text))
        Nimbrel::LANSessionDiscovery::SetDiscoveryKey(text);
}

void LinkInit() {
    Nimbrel::Core::s_bUsesThreads = false; // the link has one that serves it all
    // First the one that takes the blocks of both.
    Nimbrel::MemoryManager::s_fcnFree = MemFree;
    Nimbrel::MemoryManager::s_fcnMalloc = NimbrelAlloc;
    Nimbrel::Session::s_bUseDynamicPort = true; // for a second copy at one address
    // Whoever loses the console that holds the session has lost the band, also when others can still be
    // reached.
    Nimbrel::Session::s_bMasterSignalsFaultsToAll = true;
    SetKeys();
    sLink = std::make_unique<MiddlewareLink>();
    TheNet.Init([]() -> std::unique_ptr<NetSession> { return std::make_unique<SQSession>(*sLink); },
                []() -> std::unique_ptr<SessionSearcher> { return std::make_unique<SQSessionSearcher>(); });
    sEmulator = std::make_unique<NetworkEmulator>();
    DataRegisterFunc("set_bandwidth_logging", [](DataArray* call) {
        if (sLink) sLink->LogBandwidth(call->Int(1) != 0);
        return DataNode(0);
    });
}

void LinkTerminate() {
    sEmulator.reset();
    TheNet.Terminate();
    sLink.reset();
}
