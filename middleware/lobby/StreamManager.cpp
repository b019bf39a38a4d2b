#include "middleware/lobby/StreamManager.h"

#include "middleware/transport/RootTransport.h"

namespace Nimbrel {

static String& SandboxAccessKey() {
    static String key;
    return key;
}

void StreamManager::SetSandboxAccessKey(const String& key) {
    constexpr std::size_t kLongest = 127;
    SandboxAccessKey() = key.substr(0, kLongest);
}

const String& StreamManager::GetSandboxAccessKey() { return SandboxAccessKey(); }

StreamManager::StreamManager(Stream::Type type, RootTransport* transport)
    : mTransport(transport ? *transport : mNetwork->GetTransport()),
      mBroker(std::make_unique<ProtocolRequestBroker>()),
      mConnectionManager(std::make_unique<ConnectionManager>(*this, true, false)),
      mStream(std::make_unique<PRUDPStream>(type, &mTransport)) {
    StreamSettings& settings = Stream::GetSettings(type);
    settings.SetKey(GetSandboxAccessKey());
    settings.maxSilenceTime = 60'000;
    settings.keepAliveTimeout = 10'000;
    mConnectionManager->AttachStream(*mStream);
}

StreamManager::~StreamManager() {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    if (!mIsInitialized) return;
    mStream->StopListen();
    mTransport.StopListen(mPort);
}

bool StreamManager::StartListen(uint16_t port) {
    if (s_useDistinctPort.GetValue() == 0) return mTransport.StartListen(port, &mPort, true, 0);
    constexpr uint32_t kLobbyTraffic = 2;
    if (!mTransport.StartListen(port, &mPort, false, kLobbyTraffic)) return false;
    mStream->SetPreferredPortNumber(mPort);
    return true;
}

bool StreamManager::Initialize(uint16_t port, uint8_t streamID, uint32_t flags) {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    if (mIsInitialized) return false;
    mConnectionManager->SetAcceptConnections(flags & kAcceptsConnections);

    const bool takesOthers = !(flags & kInsists);
    if (!StartListen(port) && !(takesOthers && StartListen(0))) return false;
    if (!mStream->StartListen(streamID) && !(takesOthers && mStream->StartListen(0))) {
        mTransport.StopListen(mPort);
        return false;
    }
    return mIsInitialized = true;
}

ClientStreamManager::ClientStreamManager(Stream::Type type) : StreamManager(type, nullptr) {}

} // namespace Nimbrel
