#pragma once

// How stations find each other's sessions. The table holds this station's description, and the protocols that
// publish it and look for those of others.

#include "middleware/transport/SessionDescription.h"
#include "middleware/transport/StationURL.h"

namespace Nimbrel {

class ConnectionOrientedStream;
class SessionDiscoveryTable;

class SessionDiscoveryProtocol : public RootObject {
public:
    virtual ~SessionDiscoveryProtocol(); // leaves its table

    virtual const char* GetType() const = 0;

    // ---- Looking for sessions; those found go into the table.
    virtual void ProbeSessions() = 0;
    virtual void GatherProbeResults() = 0;

    // ---- Publishing this station's session
    virtual void Create(SessionDescription& description) = 0;
    virtual void UpdateDescription(SessionDescription& description) = 0;
    virtual void Delete(SessionDescription& description) = 0;

    virtual void TearDown() = 0; // the table is going

    // A message without a connection, which may be this protocol's.
    virtual bool ReceiveMessage(const Buffer&, const StationURL& /* from */) { return false; }

protected:
    SessionDiscoveryTable* GetTable() const { return mTable; } // null until it is registered

private:
    friend SessionDiscoveryTable;
    SessionDiscoveryTable* mTable = nullptr;
};

class SessionDiscoveryTable : public RootObject {
public:
    ~SessionDiscoveryTable();

    // ---- Protocols. The primary one publishes the session.

    void RegisterSessionDiscovery(SessionDiscoveryProtocol& protocol, bool primary);
    void UnregisterSessionDiscovery(SessionDiscoveryProtocol& protocol);
    SessionDiscoveryProtocol* GetSessionDiscovery(std::string_view type) const; // in small or capital letters
    bool SelectPrimarySessionDiscovery(std::string_view type); // false when there is none of that type

    void ReceiveMessage(const Buffer& message, const StationURL& from);

    // ---- This station's session

    SessionDescription& GetLocalSessionDescription() { return mLocalDescription; }
    void Create();
    void UpdateDescription();
    void Delete();

    void SetMaster(bool isMaster) { mIsMaster = isMaster; }
    bool IsMaster() const { return mIsMaster; }
    void SetInSession(bool isInSession) { mIsInSession = isInSession; }
    bool IsInSession() const { return mIsInSession; }

    // ---- Sessions that were found. Without a list they are forgotten; a filter may refuse some.

    using ResultFilter = std::function<bool(const SessionDescription&)>;
    void SetResultList(qList<SessionDescription>* results, ResultFilter filter = nullptr);
    void AddSessionDescription(const SessionDescription& description);

private:
    qList<SessionDiscoveryProtocol*> mProtocols;
    SessionDiscoveryProtocol* mPrimary = nullptr;
    SessionDescription mLocalDescription;
    bool mIsMaster = false, mIsInSession = false;
    qList<SessionDescription>* mResults = nullptr;
    ResultFilter mResultFilter;
};

} // namespace Nimbrel
