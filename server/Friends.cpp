#include "server/Friends.h"

#include "server/Database.h"

namespace LobbyServer {

struct ID {
    uint32_t mID = 0;
};

static std::vector<uint32_t> Flatten(const std::vector<ID>& rows) {
    std::vector<uint32_t> ids;
    for (const ID& row : rows) ids.push_back(row.mID);
    return ids;
}

bool Friends::Add(uint32_t owner, uint32_t other) {
    constexpr size_t kMost = 64;
    if (mDatabase.Select<ID>("SELECT other FROM friend WHERE owner = ?", owner).size() >= kMost) return false;
    mDatabase.Execute("INSERT OR IGNORE INTO friend (owner, other) VALUES (?, ?)", owner, other);
    return true;
}

void Friends::Clear(uint32_t one, uint32_t other) {
    mDatabase.Execute("DELETE FROM friend WHERE owner = ?1 AND other = ?2 OR owner = ?2 AND other = ?1", one,
                      other);
}

bool Friends::AreFriends(uint32_t one, uint32_t other) const {
    return mDatabase
               .Select<ID>(
                   "SELECT 1 FROM friend WHERE owner = ?1 AND other = ?2 OR owner = ?2 AND other = ?1", one,
                   other)
               .size() == 2;
}

std::vector<uint32_t> Friends::GetFriends(uint32_t owner) const {
    return Flatten(mDatabase.Select<ID>("SELECT f.other FROM friend f JOIN friend b "
                                        "ON b.owner = f.other AND b.other = f.owner WHERE f.owner = ?",
                                        owner));
}

std::vector<uint32_t> Friends::GetUnanswered(uint32_t owner) const {
    return Flatten(
        mDatabase.Select<ID>("SELECT f.other FROM friend f WHERE f.owner = ? AND NOT EXISTS "
                             "(SELECT * FROM friend b WHERE b.owner = f.other AND b.other = f.owner)",
                             owner));
}

} // namespace LobbyServer
