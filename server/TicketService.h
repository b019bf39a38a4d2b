#pragma once
// Lets players log in, and gives them their tickets to the hall. At the gate anybody may ask for anybody: the
// answers are of use only to one who has that principal's key. In the hall it serves as well, for the caller.

#include "middleware/lobby/TicketGrantingProtocol.h"
#include "server/Service.h"

namespace LobbyServer {

class GateTicketService : public Service {
public:
    explicit GateTicketService(Lobby& lobby);

private:
    using LoginResults =
        std::tuple<Nimbrel::qResult, uint32_t, Nimbrel::Buffer, Nimbrel::SQConnectionData, Nimbrel::String>;
    LoginResults Login(const Nimbrel::String& name);
    LoginResults LoginEx(const Nimbrel::String& name, const Nimbrel::AnyObject&) { return Login(name); }
    std::tuple<Nimbrel::qResult, Nimbrel::Buffer> RequestTicket(uint32_t source, uint32_t target);
};

class HallTicketService : public HallService {
public:
    explicit HallTicketService(Lobby& lobby);

private:
    std::tuple<Nimbrel::qResult, Nimbrel::Buffer> RequestTicket(uint32_t source, uint32_t target);
    uint32_t GetPID(const Nimbrel::String& name);
};

} // namespace LobbyServer
