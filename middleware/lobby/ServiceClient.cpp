#include "middleware/lobby/ServiceClient.h"

#include "middleware/lobby/StreamManager.h"

#include <algorithm>

namespace Nimbrel {

ServiceClient::~ServiceClient() {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    UnregisterProtocols();
}

// ---- Binding

bool ServiceClient::Bind(Credentials* credentials) {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    if (!PrepareForConnection(credentials)) return false;
    ConnectionStateHasChanged();
    return true;
}

bool ServiceClient::Unbind() {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    mCredentials = nullptr;
    ConnectionStateHasChanged();
    return true;
}

bool ServiceClient::PrepareForConnection(Credentials* credentials) {
    if (!credentials) return false;
    mCredentials = credentials;
    ProtocolRequestBroker* broker = GetBroker();
    if (!broker) return false;
    if (mIsRegistered) return MoveProtocolsTo(*broker);

    mIsRegistered = RegisterProtocols();
    if (!mIsRegistered) UnregisterProtocols();
    return mIsRegistered;
}

// Every login has a broker of its own, which knows none of them yet.
bool ServiceClient::MoveProtocolsTo(ProtocolRequestBroker& broker) {
    return std::ranges::all_of(mProtocols, [&](const Ref<Protocol>& protocol) {
        ProtocolRequestBroker* previous = protocol->GetProtocolRequestBroker();
        if (previous == &broker) return true;
        if (previous) previous->UnregisterProtocol(*protocol);
        return broker.RegisterProtocol(*protocol);
    });
}

ProtocolRequestBroker* ServiceClient::GetBroker() const {
    StreamManager* streamManager = mCredentials ? mCredentials->GetStreamManager() : nullptr;
    return streamManager ? &streamManager->GetProtocolRequestBroker() : nullptr;
}

// ---- Connections

EndPoint* ServiceClient::GetConnection(uint8_t protocolID) const {
    return mCredentials ? mCredentials->GetConnection(protocolID) : nullptr;
}

void ServiceClient::ConnectionStateHasChanged() {
    for (const Ref<Protocol>& protocol : mProtocols)
        protocol->SetOutgoingConnection(GetConnection(protocol->GetProtocolID()));
}

bool ServiceClient::IsConnected() const {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    return mIsRegistered && std::ranges::all_of(mProtocols, [](const Ref<Protocol>& protocol) {
               const EndPoint* connection = protocol->GetOutgoingConnection();
               return connection && connection->IsConnected();
           });
}

bool ServiceClient::IsFaulty() const {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    return mIsRegistered && std::ranges::all_of(mProtocols, [](const Ref<Protocol>& protocol) {
               const EndPoint* connection = protocol->GetOutgoingConnection();
               return connection && connection->IsFaulty();
           });
}

void ServiceClient::UseLocalLoopback(uint32_t principal, uint32_t connection) {
    for (const Ref<Protocol>& protocol : mProtocols) protocol->UseLocalLoopback(principal, connection);
}

// ---- Protocols

Ref<ClientProtocol> ServiceClient::MakeProtocol(uint8_t id) {
    auto protocol = MakeRef<ClientProtocol>(0);
    protocol->SetProtocolID(id);
    return protocol;
}

bool ServiceClient::RegisterProtocol(Ref<Protocol> protocol) {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    ProtocolRequestBroker* broker = GetBroker();
    const bool isKnown = std::ranges::find(mProtocols, protocol) != mProtocols.end();
    if (isKnown || !broker || !broker->RegisterProtocol(*protocol)) return false;
    protocol->SetOutgoingConnection(GetConnection(protocol->GetProtocolID()));
    mProtocols.push_back(std::move(protocol));
    return true;
}

bool ServiceClient::RegisterExtraProtocol(Ref<Protocol> protocol, uint8_t id) {
    constexpr uint8_t kFirstOfTitle = 100;
    ScopedCS lock(Scheduler::GlobalSystemLock());
    if (id < kFirstOfTitle || !GetConnection(id)) return false;
    protocol->SetProtocolID(id);
    protocol->SetFlag(Protocol::kRegistersItself);
    return RegisterProtocol(std::move(protocol));
}

bool ServiceClient::UnregisterProtocol(const Protocol& protocol) {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    const auto known = std::ranges::find(mProtocols, &protocol, &Ref<Protocol>::Get);
    if (known == mProtocols.end()) return false;
    const Ref<Protocol> leaving = *known;
    mProtocols.erase(known);
    if (ProtocolRequestBroker* broker = leaving->GetProtocolRequestBroker())
        broker->UnregisterProtocol(*leaving);
    leaving->AssociateProtocolRequestBroker(nullptr); // which may go before the protocol
    leaving->SetOutgoingConnection(nullptr);
    return true;
}

bool ServiceClient::UnregisterProtocols() {
    while (!mProtocols.empty()) UnregisterProtocol(*mProtocols.front());
    return std::exchange(mIsRegistered, false);
}

} // namespace Nimbrel
