#include "online/Server.h"

#include "core/Dir.h"

Server& TheServer = *new Server;

const Messages<Server> Server::kMessages = {
    {"is_connected", &Server::IsConnected},
    {"logout", &Server::Logout},
};
const Properties<Server> Server::kProperties;

void Server::Init() { SetName("server", ObjectDir::sMainDir); }
