#pragma once
// Messages that wait for players: the last one of each sender.

#include "middleware/lobby/Records.h"

#include <vector>

namespace LobbyServer {

class Database;

struct Letter {
    uint32_t mID = 0;
    uint32_t mRecipient = 0;
    uint32_t mSender = 0;
    Nimbrel::String mBody;
    uint64_t mTime = 0; // a DateTime
};

class Mailboxes {
public:
    explicit Mailboxes(Database& database) : mDatabase(database) {}

    void Put(const Letter& letter);
    std::vector<Letter> GetAll(uint32_t recipient) const; // the newest first
    void Delete(uint32_t recipient, uint32_t id);

private:
    Database& mDatabase;
};

} // namespace LobbyServer
