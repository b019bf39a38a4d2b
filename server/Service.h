#pragma once
// The bases of all that the server answers. A service says in its constructor which member function serves
// which method (ServerProtocol.h); everything that one call changes is on the disk before the answer leaves,
// or the call fails and has changed nothing.

#include "middleware/duplication/ClientProtocol.h"
#include "middleware/duplication/ServerProtocol.h"
#include "middleware/lobby/LobbyResult.h"
#include "server/Visitors.h"

namespace LobbyServer {

class Lobby;

class Service : public Nimbrel::ServerProtocol {
public:
    Service(Lobby& lobby, uint8_t protocolID);

protected:
    // For a method that refuses: `return Refuse(kAccessDenied);`, whatever it would have returned.
    struct Nothing {
        template <class T> operator T() const { return T(); }
    };
    Nothing Refuse(Nimbrel::qResult reason) {
        SetCallError(reason);
        return {};
    }

    void PerformCall(uint16_t method, const std::function<void()>& call) override;

    Lobby& mLobby;
};

// One that knows its callers: everybody in the hall has proved who they are. Guests may do little there.
class HallService : public Service {
public:
    using Service::Service;

protected:
    Visitor& GetCaller() const { return *mCaller; } // while a method runs

    // Calls a player. Nobody waits for the answer.
    template <uint16_t ID, class... A>
    static void Tell(const Visitor& player, Nimbrel::ClientProtocol& messenger,
                     Nimbrel::Method<ID, Nimbrel::Results<>(A...)> method,
                     const std::type_identity_t<A>&... arguments) {
        Nimbrel::ProtocolCallContext call;
        messenger.SetOutgoingConnection(player.mEndPoint);
        messenger.Call(call, method, {}, arguments...);
        messenger.SetOutgoingConnection(nullptr);
    }

private:
    void PerformCall(uint16_t method, const std::function<void()>& call) override;

    Visitor* mCaller = nullptr;
};

} // namespace LobbyServer
