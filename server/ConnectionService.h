#pragma once
// Knows where the players can be reached, and tells those who are about to play with them.

#include "middleware/lobby/SecureConnectionProtocol.h"
#include "server/Service.h"

namespace LobbyServer {

class ConnectionService : public HallService {
public:
    explicit ConnectionService(Lobby& lobby);

private:
    using Registration = std::tuple<Nimbrel::qResult, uint32_t, Nimbrel::StationURL>;
    Registration Register(const Nimbrel::qVector<Nimbrel::StationURL>& urls);
    Registration RegisterEx(const Nimbrel::qVector<Nimbrel::StationURL>& urls,
                            const Nimbrel::AnyObject& token);
    std::tuple<bool, Nimbrel::qVector<Nimbrel::ConnectionData>> RequestConnectionData(uint32_t,
                                                                                      uint32_t principal);
    std::tuple<bool, Nimbrel::qVector<Nimbrel::StationURL>> RequestURLs(uint32_t, uint32_t principal);
};

} // namespace LobbyServer
