#include "server/Accounts.h"

#include "middleware/lobby/KerberosEncryption.h"
#include "server/Database.h"

#include <tomcrypt.h>

#include <algorithm>
#include <charconv>

namespace LobbyServer {

using namespace Nimbrel;

qBuffer DigestOf(const String& token) {
    qBuffer digest(32);
    hash_state state;
    sha256_init(&state);
    sha256_process(&state, reinterpret_cast<const unsigned char*>(token.c_str()), token.size());
    sha256_done(&state, digest.data());
    return digest;
}

// ---- Names

// The number of characters; none when the text is not valid UTF-8 or has one that nobody can see.
static std::optional<int> CountCharacters(std::string_view text) {
    constexpr std::pair<uint8_t, uint32_t> kLeads[] = {{0xC0, 0x80}, {0xE0, 0x800}, {0xF0, 0x10000}};
    int count = 0;
    for (size_t i = 0; i < text.size(); ++count) {
        const auto lead = uint8_t(text[i++]);
        const int following = lead < 0x80 ? 0 : lead < 0xE0 ? 1 : lead < 0xF0 ? 2 : 3;
        if ((lead >= 0x80 && lead < 0xC0) || lead >= 0xF8 || text.size() - i < size_t(following)) return {};
        uint32_t character = following ? lead & (0x3F >> following) : lead;
        for (int n = 0; n < following; ++n, ++i) {
            if ((text[i] & 0xC0) != 0x80) return {};
            character = character << 6 | (text[i] & 0x3F);
        }
        const bool isShortest = !following || character >= kLeads[following - 1].second;
        const bool isControl = character < 0x20 || (character >= 0x7F && character < 0xA0);
        const bool isHalf = character >= 0xD800 && character < 0xE000; // of a pair in another encoding
        if (!isShortest || isControl || isHalf || character > 0x10FFFF) return {};
    }
    return count;
}

static String ToLower(String text) {
    for (char& c : text)
        if (c >= 'A' && c <= 'Z') c += 'a' - 'A';
    return text;
}

qResult Accounts::TestName(const String& name, uint32_t owner) const {
    constexpr int kLongest = 16;
    constexpr const char* kButton = "Add Friend"; // a row of the games' list of friends
    const int length = CountCharacters(name).value_or(0);
    if (length < 1 || length > kLongest || name.find_first_of("|<>") != name.npos || name.front() == ' ' ||
        name.back() == ' ' || name == kButton)
        return kInvalidUsername;

    const String lower = ToLower(name);
    const auto holds = [&](const String& word) { return lower.find(ToLower(word)) != lower.npos; };
    if (std::ranges::any_of(mSettings.mRefusedWords, holds)) return kNameIsRefused;

    const auto holder = Find(name);
    return lower == kGuestName || (holder && holder->mID != owner) ? kInvalidPassword : qResult::kSuccess;
}

// ---- Accounts

static constexpr uint32_t kNobody = 0;

static std::optional<Account> First(std::vector<Account> accounts) {
    return accounts.empty() ? std::optional<Account>() : std::move(accounts.front());
}

std::optional<Account> Accounts::Find(uint32_t id) const {
    return First(mDatabase.Select<Account>("SELECT * FROM account WHERE id = ?", id));
}
std::optional<Account> Accounts::Find(const String& name) const {
    return First(mDatabase.Select<Account>("SELECT * FROM account WHERE name = ?", name));
}
std::optional<Account> Accounts::FindThatOf(const String& token) const {
    return First(mDatabase.Select<Account>("SELECT * FROM account WHERE token = ?", DigestOf(token)));
}
String Accounts::GetName(uint32_t id) const {
    const auto account = Find(id);
    return account ? account->mName : String();
}

std::optional<Key> Accounts::FindUserKey(uint32_t id) {
    if (id == kGuestID) {
        if (!mGuestKey) mGuestKey = MD5KeyDerivation::CreateKey(kGuestID, mSettings.mGuestPassword);
        return mGuestKey;
    }
    const auto account = Find(id);
    if (!account) return {};
    return MD5KeyDerivation::FinalizeKey(id, Key(std::span(account->mKey)));
}

static std::optional<qBuffer> ReadKey(const String& text) {
    qBuffer key(16);
    if (text.size() != key.size() * 2) return {};
    for (size_t i = 0; i < key.size(); ++i) {
        const char* digits = &text[i * 2];
        if (std::from_chars(digits, digits + 2, key[i], 16).ptr != digits + 2) return {};
    }
    return key;
}

qResult Accounts::Create(const String& name, const String& keyText, const String& token, uint32_t& id) {
    const auto key = ReadKey(keyText);
    if (!key || token.empty()) return qResult::kInvalidArgument;

    const auto own = FindThatOf(token);
    if (own && own->mKey != *key) return kAccessDenied;
    const qResult result = TestName(name, own ? own->mID : kNobody);
    if (!result) return result;

    if (own) {
        id = own->mID;
        return Rename(id, name);
    }
    mDatabase.Execute("INSERT INTO account (name, key, token) VALUES (?, ?, ?)", name, *key, DigestOf(token));
    const auto account = Find(name);
    id = account ? account->mID : kNobody;
    return result;
}

qResult Accounts::Rename(uint32_t id, const String& name) {
    const qResult result = TestName(name, id);
    if (result) mDatabase.Execute("UPDATE account SET name = ? WHERE id = ?", name, id);
    return result;
}

void Accounts::SetHardcore(uint32_t id, int8_t status) {
    mDatabase.Execute("UPDATE account SET hardcore = ? WHERE id = ?", status, id);
}

} // namespace LobbyServer
