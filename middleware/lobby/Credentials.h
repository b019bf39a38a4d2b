#pragma once

// What a login has produced: who the player is at the lobby, and the connections to its servers. It owns the
// lobby's stream manager until the logout takes that away.

#include "middleware/runtime/String.h"
#include "middleware/transport/EndPoint.h"

#include <memory>

namespace Nimbrel {

class StreamManager;

class Credentials : public RefCountedObject {
public:
    Credentials(uint32_t principalID, std::unique_ptr<StreamManager> streamManager);
    ~Credentials() override;

    uint32_t GetPrincipalID() const { return mPrincipalID; }
    void SetPrincipalID(uint32_t id) { mPrincipalID = id; }
    uint32_t GetConnectionID() const { return mConnectionID; } // 0 until the player's URLs are registered
    void SetConnectionID(uint32_t id) { mConnectionID = id; }

    const String& GetName() const { return mName; }
    void SetName(String name) { mName = std::move(name); }

    // ---- Connections

    EndPoint* GetAuthenticationConnection() const { return mAuthenticationConnection.Get(); }
    EndPoint* GetSecureConnection() const { return mSecureConnection.Get(); }
    EndPoint* GetSpecialSecureConnection() const { return mSpecialSecureConnection.Get(); }
    void SetAuthenticationConnection(Ref<EndPoint> endPoint) {
        mAuthenticationConnection = std::move(endPoint);
    }
    void SetSecureConnection(Ref<EndPoint> endPoint) { mSecureConnection = std::move(endPoint); }
    void SetSpecialSecureConnection(Ref<EndPoint> endPoint) {
        mSpecialSecureConnection = std::move(endPoint);
    }

    // The ids of protocols that go over the special connection.
    void SetSpecialProtocolList(const qList<uint8_t>& protocols) { mSpecialProtocols = protocols; }

    // The one for a protocol; null: there is none.
    EndPoint* GetConnection(uint8_t protocolID) const;

    // Whether one of these connections runs over that end point, as it reports messages and faults.
    bool Owns(const EndPoint& endPoint) const;

    // ---- The stream manager

    StreamManager* GetStreamManager() const { return mStreamManager.get(); } // null after a logout
    std::unique_ptr<StreamManager> MarkInvalid();                            // hands it to the logout

    void Logout(); // forgets everything

private:
    uint32_t mPrincipalID;
    uint32_t mConnectionID = 0;
    String mName;
    std::unique_ptr<StreamManager> mStreamManager;
    Ref<EndPoint> mAuthenticationConnection, mSecureConnection, mSpecialSecureConnection;
    qList<uint8_t> mSpecialProtocols;
};

} // namespace Nimbrel
