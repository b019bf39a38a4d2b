#pragma once
// What the server has to tell each game when it comes online: the message of the day, as a command for it.

#include "online/protocols/TitleProtocols.h"
#include "server/Service.h"

namespace LobbyServer {

class ConfigService : public HallService {
public:
    explicit ConfigService(Lobby& lobby);

private:
    std::tuple<Nimbrel::String, Nimbrel::String> GetConfig(const Nimbrel::String&);
};

} // namespace LobbyServer
