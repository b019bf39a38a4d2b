#pragma once

// The transport's view of the machine it runs on: which networks it is on, and how it reaches others there. A
// platform, or a test, can register its own.

#include "middleware/runtime/CallContext.h"
#include "middleware/transport/StationURL.h"

#include <span>

namespace Nimbrel {

class TransportAdapter : public RootObject {
public:
    virtual ~TransportAdapter() = default;

    static TransportAdapter& GetRegistered() { return *s_pTransportAdapter; }
    static void Register(TransportAdapter& adapter) { s_pTransportAdapter = &adapter; }

    // One URL for each network, still without a port.
    virtual qVector<StationURL> GetLocalURLs();

    // Makes a URL one that can be connected to. The adapter begins the call, and may end it later.
    virtual void ResolveAddress(CallContext& call, StationURL& url);
    virtual void ReleaseAddress(const StationURL&) {} // of a connection that is gone

    virtual void SortAndFilterTargetURLs(std::span<const StationURL> local, qVector<StationURL>& target);
    virtual bool IsExportableURL(const StationURL&) { return true; } // whether others may learn it
    virtual uint32_t GetUniqueMachineID(const StationURL& url) const {
        return url.GetInetAddress().GetAddress();
    }

private:
    static TransportAdapter* s_pTransportAdapter; // the default one, until there is another
};

} // namespace Nimbrel
