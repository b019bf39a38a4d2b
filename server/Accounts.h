#pragma once
// The players' accounts. One belongs to an installation of the game, which proves itself with a secret token;
// its name is only a label, and may change.

#include "middleware/lobby/LobbyResult.h"
#include "server/Settings.h"

namespace LobbyServer {

class Database;

inline constexpr uint32_t kServerID = 2; // principals that are no players
inline constexpr uint32_t kGuestID = 100;
inline constexpr const char* kGuestName = "guest";

inline constexpr Nimbrel::qResult kNameIsRefused = 0x80034E20; // for a word in it

struct Account {
    uint32_t mID = 0;
    Nimbrel::String mName;
    Nimbrel::qBuffer mKey;   // derived from the password, before the last step (MD5KeyDerivation)
    Nimbrel::qBuffer mToken; // its digest: the token itself is kept nowhere
    int8_t mHardcore = 0;
};

// What the server compares tokens by.
Nimbrel::qBuffer DigestOf(const Nimbrel::String& token);

class Accounts {
public:
    Accounts(Database& database, const Settings& settings) : mDatabase(database), mSettings(settings) {}

    std::optional<Account> Find(uint32_t id) const;
    std::optional<Account> Find(const Nimbrel::String& name) const; // in any case
    std::optional<Account> FindThatOf(const Nimbrel::String& token) const; // that installation
    Nimbrel::String GetName(uint32_t id) const;

    // What the server enciphers with for that principal; none for one that nobody is.
    std::optional<Nimbrel::Key> FindUserKey(uint32_t id);

    // An installation that lost its account's id, or the answer to this very call, gets the same one again,
    // under the new name. The key is the hexadecimal text that a player's game sends.
    Nimbrel::qResult Create(const Nimbrel::String& name, const Nimbrel::String& key,
                            const Nimbrel::String& token, uint32_t& id);
    Nimbrel::qResult Rename(uint32_t id, const Nimbrel::String& name);
    void SetHardcore(uint32_t id, int8_t status);

private:
    Nimbrel::qResult TestName(const Nimbrel::String& name, uint32_t owner) const;

    Database& mDatabase;
    const Settings& mSettings;
    std::optional<Nimbrel::Key> mGuestKey; // from its first use on
};

} // namespace LobbyServer
