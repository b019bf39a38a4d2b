#include "online/Server.h"

#include "core/Dir.h"

Server& TheServer = *new Server;

const Messages<Server> Server::kMessages = {
    {"is_connected", &Server::IsConnected},
    {"logout", &Server::Logout},
};
const Properties<Server> Server::kProperties;

Server::Server() = default;
Server::~Server() = default;
void Server::Init() { SetName("server", ObjectDir::sMainDir); }
void Server::Poll() {}
void Server::Terminate() { SetName(nullptr, nullptr); }
void Server::Login() {}
void Server::Logout() {}
unsigned Server::GetPlayerID(int) const { return 0; }
bool Server::HasName() const { return false; }
void Server::RenameUser(const String&) {}
bool Server::ReturnedNamingError() { return false; }
Nimbrel::NintendoClient* Server::GetNintendoClient() const { return nullptr; }
Nimbrel::SecureConnectionClient* Server::GetSecureConnectionClient() const { return nullptr; }
Nimbrel::MatchMakingClient* Server::GetMatchMakingClient() const { return nullptr; }
Nimbrel::ClientProtocol* Server::GetCustomMatchMakingClient() const { return nullptr; }
Nimbrel::FriendsClient* Server::GetFriendsClient() const { return nullptr; }
Nimbrel::MessagingClient* Server::GetMessagingClient() const { return nullptr; }
Nimbrel::ServiceClient* Server::GetCompetitionClient() const { return nullptr; }
Nimbrel::ServiceClient* Server::GetPersistentStoreClient() const { return nullptr; }
