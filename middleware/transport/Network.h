#pragma once

// The network object of one middleware instance: its transport and the services around it. It lives as long
// as anybody holds it; every stream does.
//
//     Network::Reference network;
//     network->GetTransport().StartListen(port, nullptr, true, 0);

#include "middleware/runtime/Core.h"
#include "middleware/transport/ConnectivityManager.h"
#include "middleware/transport/NATTraversalEngine.h"

namespace Nimbrel {

class CompressionAlgorithm;
class EncryptionAlgorithm;
class RootTransport;

class Network : public RootObject, public PseudoSingleton<Network> {
public:
    // Those of the lobby's streams, for every network made from now on.
    static inline bool s_bCompressionEnabled = true;
    static inline bool s_bEncryptionEnabled = true;

    // The current instance's network, which is made by the first one to want it. Each acquisition needs a
    // release, in the same instance context.
    static Network& AcquireInstance();
    static void ReleaseInstance();

    class Reference {
    public:
        Reference() : mNetwork(AcquireInstance()) {}
        ~Reference() {
            const ContextScope scope(mContext);
            ReleaseInstance();
        }
        Reference(const Reference&) = delete;
        Reference& operator=(const Reference&) = delete;
        Network* operator->() const { return &mNetwork; }

    private:
        uint32_t mContext = InstanceControl::GetCurrentContext();
        Network& mNetwork;
    };

    RootTransport& GetTransport() { return *mTransport; }
    NATTraversalEngine& GetNATTraversalEngine() { return mNATTraversalEngine; }
    ConnectivityManager& GetConnectivityManager() { return mConnectivityManager; }

    // ---- The URLs at which others can reach this station

    void AddLocalURL(const StationURL& url); // unless it is there
    void RemoveLocalURLs(uint16_t port);
    void RemoveLobbyURL(uint32_t connectionID); // at which the lobby saw this station over that connection
    qVector<StationURL> GetLocalURLs() const;

    // Puts another station's URLs into the order in which to try them, and drops those that lead nowhere.
    void SortAndFilterTargetURLs(qVector<StationURL>& urls) const;

private:
    Network();
    ~Network();

    int mUsers = 1;
    Core::Reference mCore;
    qVector<StationURL> mLocalURLs;
    std::unique_ptr<CompressionAlgorithm> mCompression;
    std::unique_ptr<EncryptionAlgorithm> mEncryption;
    std::unique_ptr<RootTransport> mTransport;
    ConnectivityManager mConnectivityManager;
    NATTraversalEngine mNATTraversalEngine;
};

} // namespace Nimbrel
