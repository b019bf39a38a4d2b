#include "middleware/transport/SessionDiscoveryTable.h"

#include "middleware/runtime/Scheduler.h"

#include <algorithm>
#include <strings.h>

namespace Nimbrel {

SessionDiscoveryProtocol::~SessionDiscoveryProtocol() {
    if (mTable) mTable->UnregisterSessionDiscovery(*this);
}

// ---- Protocols

SessionDiscoveryTable::~SessionDiscoveryTable() {
    for (SessionDiscoveryProtocol* protocol : mProtocols) {
        protocol->TearDown();
        protocol->mTable = nullptr;
    }
}

void SessionDiscoveryTable::RegisterSessionDiscovery(SessionDiscoveryProtocol& protocol, bool primary) {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    protocol.mTable = this;
    mProtocols.push_back(&protocol);
    if (primary) mPrimary = &protocol;
}

void SessionDiscoveryTable::UnregisterSessionDiscovery(SessionDiscoveryProtocol& protocol) {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    protocol.mTable = nullptr;
    mProtocols.remove(&protocol);
    if (mPrimary == &protocol) mPrimary = nullptr;
}

SessionDiscoveryProtocol* SessionDiscoveryTable::GetSessionDiscovery(std::string_view type) const {
    const auto isOfType = [&](const SessionDiscoveryProtocol* protocol) {
        return strcasecmp(protocol->GetType(), String(type).c_str()) == 0;
    };
    const auto found = std::ranges::find_if(mProtocols, isOfType);
    return found != mProtocols.end() ? *found : nullptr;
}

bool SessionDiscoveryTable::SelectPrimarySessionDiscovery(std::string_view type) {
    SessionDiscoveryProtocol* protocol = GetSessionDiscovery(type);
    if (protocol) mPrimary = protocol;
    return protocol != nullptr;
}

void SessionDiscoveryTable::ReceiveMessage(const Buffer& message, const StationURL& from) {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    SessionDiscoveryProtocol* local = GetSessionDiscovery("LAN");
    if (local) local->ReceiveMessage(message, from);
    if (mPrimary && mPrimary != local) mPrimary->ReceiveMessage(message, from);
}

// ---- This station's session

void SessionDiscoveryTable::Create() {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    if (!mPrimary) return;
    mLocalDescription.discoveryType = mPrimary->GetType();
    mPrimary->Create(mLocalDescription);
}

// The description may come from the session's former master, who published it by another protocol.
void SessionDiscoveryTable::UpdateDescription() {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    if (mLocalDescription.discoveryType) SelectPrimarySessionDiscovery(*mLocalDescription.discoveryType);
    if (mPrimary) mPrimary->UpdateDescription(mLocalDescription);
}

void SessionDiscoveryTable::Delete() {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    if (!mPrimary) return;
    mLocalDescription.discoveryType = mPrimary->GetType();
    mPrimary->Delete(mLocalDescription);
}

// ---- Sessions that were found

void SessionDiscoveryTable::SetResultList(qList<SessionDescription>* results, ResultFilter filter) {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    mResults = results;
    mResultFilter = std::move(filter);
}

// A session that answers twice is one session.
void SessionDiscoveryTable::AddSessionDescription(const SessionDescription& description) {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    if (!mResults || (mResultFilter && !mResultFilter(description))) return;
    const auto isSame = [&](const SessionDescription& known) {
        return known.sessionID == description.sessionID;
    };
    if (std::ranges::none_of(*mResults, isSame)) mResults->push_back(description);
}

} // namespace Nimbrel
