#include "middleware/lobby/StreamManager.h"

#include "middleware/lobby/SecureStream.h"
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
    settings.SetMaxSilenceTime(60'000);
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

void StreamManager::AssociateSecureStream() {
    mSecureStream = std::make_unique<SecureStream>(*this);
    mConnectionManager->AttachStream(*mSecureStream);
    mConnectionManager->RegisterConnectionFilter(
        [this](const Buffer& request, Buffer& reply, EndPoint& endPoint) {
            return mSecureStream->FilterIncomingConnection(request, reply, endPoint);
        });
}

void StreamManager::Leave(Ref<EndPoint> endPoint) {
    constexpr uint32_t kTimeout = 5000;
    EndPoint& leaving = *endPoint;
    leaving._Disconnect([held = std::move(endPoint)](EndPoint&, qResult) {}, kTimeout);
}

// ---- ClientStreamManager

static bool IsRequest(const Buffer& message) {
    uint8_t key = 0;
    return message.CopyContent(&key, sizeof key, Message::kHeaderSize) && key & Protocol::kServerKey;
}

void ClientStreamManager::Receive(EndPoint& endPoint, Buffer& message) {
    const Credentials* credentials = GetSecureStream() ? GetSecureStream()->GetCredentials() : nullptr;
    const bool isFromServer = credentials && credentials->Owns(endPoint);
    if (isFromServer || !IsRequest(message)) GetProtocolRequestBroker().Receive(endPoint, message);
}

void ClientStreamManager::PeerDisconnected(EndPoint& endPoint) {
    GetProtocolRequestBroker().PeerDisconnected(endPoint);
}

void ClientStreamManager::FaultDetection(EndPoint& endPoint, uint32_t event) {
    GetProtocolRequestBroker().FaultDetection(endPoint, event);
}

} // namespace Nimbrel
