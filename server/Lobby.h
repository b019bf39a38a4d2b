#pragma once
// What all services of the server share.

#include "server/Accounts.h"
#include "server/Bands.h"
#include "server/Boards.h"
#include "server/Database.h"
#include "server/Friends.h"
#include "server/Mailboxes.h"
#include "server/Settings.h"
#include "server/TicketOffice.h"
#include "server/Visitors.h"

namespace LobbyServer {

class Lobby {
public:
    Lobby(const Settings& settings, Database& database)
        : mSettings(settings), mDatabase(database), mAccounts(database, mSettings), mFriends(database),
          mMailboxes(database), mBoards(database) {}

    const Settings mSettings;
    Database& mDatabase;

    // ---- What lasts
    Accounts mAccounts;
    Friends mFriends;
    Mailboxes mMailboxes;
    Boards mBoards;

    // ---- What ends with the server
    TicketOffice mTickets;
    Visitors mVisitors;
    Bands mBands;
};

} // namespace LobbyServer
