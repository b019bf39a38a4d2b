#pragma once
// Who is connected to the hall. A player is online from the registration of addresses on, and in the hall
// once: a newer connection ends the older.

#include "middleware/transport/EndPoint.h"

#include <map>

namespace LobbyServer {

struct Visitor {
    uint32_t mPrincipalID = 0;
    uint32_t mConnectionID = 0;
    Nimbrel::EndPoint* mEndPoint = nullptr;

    // ---- From the registration on
    bool mIsOnline = false;
    Nimbrel::qVector<Nimbrel::StationURL> mURLs{}; // where others may reach the player
    Nimbrel::StationURL mObservedURL{};            // where the server does
    Nimbrel::qBuffer mToken{};                     // the digest of what proves whose installation it is
};

class Visitors {
public:
    // The end point takes the names of the visitor.
    void Enter(Nimbrel::EndPoint& endPoint, uint32_t principalID);
    // Whether a player has gone: not one who has another connection by now.
    bool Leave(const Nimbrel::EndPoint& endPoint);

    Visitor* Find(uint32_t connectionID);
    Visitor* FindPlayer(uint32_t principalID); // null unless online
    size_t GetNumber() const { return mVisitors.size(); }

private:
    std::map<uint32_t, Visitor> mVisitors; // by connection
    std::map<uint32_t, uint32_t> mPlayers; // their connections, by principal
    uint32_t mNextConnectionID = 2;        // 1 is the server's
};

} // namespace LobbyServer
