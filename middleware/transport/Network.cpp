#include "middleware/transport/Network.h"

#include "middleware/runtime/Platform.h"
#include "middleware/runtime/RC4Encryption.h"
#include "middleware/runtime/ZLibCompression.h"
#include "middleware/transport/TransportAdapter.h"
#include "middleware/transport/UDPTransport.h"

#include <algorithm>

namespace Nimbrel {

namespace {

// The lobby's streams: their payloads are compressed and enciphered.
void ProtectLobbyStreams(CompressionAlgorithm* compression, EncryptionAlgorithm* encryption) {
    for (const Stream::Type type : {Stream::kSQAuthentication, Stream::kSQSecure}) {
        Stream::GetSettings(type).compression = compression;
        Stream::GetSettings(type).encryption = encryption;
    }
}

} // namespace

RootTransport* RootTransport::GetInstance() {
    Network* network = Network::GetInstance();
    return network ? &network->GetTransport() : nullptr;
}

Network& Network::AcquireInstance() {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    Network* network = GetInstance();
    if (!network) return *new Network;
    ++network->mUsers;
    return *network;
}

// The last user stays counted: what goes with the network may still acquire it for a moment.
void Network::ReleaseInstance() {
    const Core::Reference core; // goes last and without the lock, which threads that it waits for may need
    ScopedCS lock(Scheduler::GlobalSystemLock());
    Network* network = GetInstance();
    if (network->mUsers > 1) {
        --network->mUsers;
        return;
    }
    delete network;
}

Network::Network()
    : mCompression(s_bCompressionEnabled ? std::make_unique<ZLibCompression>() : nullptr),
      mEncryption(s_bEncryptionEnabled ? std::make_unique<RC4Encryption>() : nullptr),
      mTransport(std::make_unique<UDPTransport>()) {
    ProtectLobbyStreams(mCompression.get(), mEncryption.get());
}

Network::~Network() { ProtectLobbyStreams(nullptr, nullptr); }

// ---- Local URLs

void Network::AddLocalURL(const StationURL& url) {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    if (std::ranges::find(mLocalURLs, url) == mLocalURLs.end()) mLocalURLs.push_back(url);
}

void Network::RemoveLobbyURL(uint32_t connectionID) {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    const auto entry = std::ranges::find(mLocalURLs, connectionID, &StationURL::GetSQConnectionID);
    if (entry != mLocalURLs.end()) mLocalURLs.erase(entry);
}

void Network::RemoveLocalURLs(uint16_t port) {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    std::erase_if(mLocalURLs, [port](const auto& url) { return url.GetPortNumber() == port; });
}

qVector<StationURL> Network::GetLocalURLs() const {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    return mLocalURLs;
}

void Network::SortAndFilterTargetURLs(qVector<StationURL>& urls) const {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    TransportAdapter::GetRegistered().SortAndFilterTargetURLs(mLocalURLs, urls);
}

} // namespace Nimbrel
