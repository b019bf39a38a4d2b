#pragma once
// Who has added whom. Two players are friends once each has added the other.

#include "middleware/runtime/RootObject.h"

#include <vector>

namespace LobbyServer {

class Database;

class Friends {
public:
    explicit Friends(Database& database) : mDatabase(database) {}

    bool Add(uint32_t owner, uint32_t other); // false when the list is full
    void Clear(uint32_t one, uint32_t other);

    bool AreFriends(uint32_t one, uint32_t other) const;
    std::vector<uint32_t> GetFriends(uint32_t owner) const;
    std::vector<uint32_t> GetUnanswered(uint32_t owner) const; // those who have not added the owner

private:
    Database& mDatabase;
};

} // namespace LobbyServer
