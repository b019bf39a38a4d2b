#include "server/ConfigService.h"

#include "server/Lobby.h"

#include <algorithm>

namespace LobbyServer {

using Nimbrel::String;

ConfigService::ConfigService(Lobby& lobby) : HallService(lobby, DKConfigClient::kProtocolID) {
    Serve(DK::kGetConfig, &ConfigService::GetConfig);
}

std::tuple<String, String> ConfigService::GetConfig(const String&) {
    String message = mLobby.mSettings.mMessage;
    std::erase(message, '"');
    return {String(), message.empty() ? message : "{news set_motd \"" + message + "\"}"};
}

} // namespace LobbyServer
