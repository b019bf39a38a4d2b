#include "server/Mailboxes.h"

#include "server/Database.h"

namespace LobbyServer {

void Mailboxes::Put(const Letter& letter) {
    mDatabase.Execute("INSERT OR REPLACE INTO message (recipient, sender, body, time) VALUES (?, ?, ?, ?)",
                      letter.mRecipient, letter.mSender, letter.mBody, letter.mTime);
}

std::vector<Letter> Mailboxes::GetAll(uint32_t recipient) const {
    return mDatabase.Select<Letter>(
        "SELECT id, recipient, sender, body, time FROM message WHERE recipient = ? "
        "ORDER BY id DESC",
        recipient);
}

void Mailboxes::Delete(uint32_t recipient, uint32_t id) {
    mDatabase.Execute("DELETE FROM message WHERE recipient = ? AND id = ?", recipient, id);
}

} // namespace LobbyServer
