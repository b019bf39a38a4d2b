#pragma once
// The lobby's server: players log in at the gate, on one port, and go on to the hall, on the next. Each is a
// middleware instance of its own, since a player comes to both from the same address. Whoever owns the server
// dispatches the scheduler.
//
//     LobbyServer::Database database("lobby.db");
//     LobbyServer::Server server(settings, database);
//     if (server.Open()) while (!stop) Scheduler::GlobalSingleThreadDispatch(10);

#include "middleware/lobby/StreamManager.h"
#include "server/Lobby.h"
#include "server/Service.h"

#include <optional>

namespace LobbyServer {

// One of the two: a port, and the services that are reached over it.
class Half : public Nimbrel::StreamManager {
public:
    Half() : StreamManager(Nimbrel::Stream::kSQSecure, nullptr) {}
    ~Half() override;

    bool Open(uint16_t port);
    void Add(Nimbrel::Ref<Nimbrel::Protocol> protocol);

    // Who hears of an end point that is lost.
    std::function<void(Nimbrel::EndPoint&)> mOnLeave;

    void Receive(Nimbrel::EndPoint& endPoint, Nimbrel::Buffer& message) override;
    void PeerDisconnected(Nimbrel::EndPoint& endPoint) override;
    void FaultDetection(Nimbrel::EndPoint& endPoint, uint32_t event) override;
    bool GivesWay(const Nimbrel::EndPoint& endPoint) const override; // unless a player is in the hall by it

private:
    Nimbrel::qVector<Nimbrel::Ref<Nimbrel::Protocol>> mProtocols;
};

class Server {
public:
    Server(const Settings& settings, Database& database);
    ~Server();

    bool Open(); // false: somebody else has one of the ports
    uint32_t GetGateContext() const { return mGateContext; }
    uint32_t GetHallContext() const { return mHallContext; }
    Lobby& GetLobby() { return mLobby; }
    Half& GetGate() { return *mGate; } // once it is open
    Half& GetHall() { return *mHall; }

private:
    bool OpenGate();
    bool OpenHall();
    bool Admit(const Nimbrel::Buffer& request, Nimbrel::Buffer& answer, Nimbrel::EndPoint& endPoint);
    void Leave(Nimbrel::EndPoint& endPoint);

    Lobby mLobby;
    const uint32_t mGateContext, mHallContext;
    std::optional<Half> mGate, mHall;
};

} // namespace LobbyServer
