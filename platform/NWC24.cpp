#include "platform/NWC24.h"

#include "platform/NAND.h"

#include <array>
#include <cstring>
#include <random>

namespace {

constexpr const char* kFile = "online_id";
using Secret = std::array<uint8_t, 24>; // the user's id, then the token

std::optional<NWC24Identity> gOther;

NANDResult Read(Secret& secret) {
    NANDReader reader;
    const NANDResult opened = reader.Open(kFile);
    if (opened != NANDResult::Ok) return opened;
    std::array<uint8_t, sizeof(Secret) + 1> content; // a longer file is not one of these
    int length = 0;
    const NANDResult read = reader.Read(content.data(), content.size(), length);
    if (read == NANDResult::Ok && length != sizeof(Secret)) return NANDResult::Corrupt;
    std::memcpy(secret.data(), content.data(), secret.size());
    return read;
}

void Make() {
    std::random_device random;
    Secret secret;
    for (uint8_t& byte : secret) byte = uint8_t(random());
    NANDWriter writer;
    writer.Open(kFile, true);
    writer.Write(secret.data(), secret.size());
    writer.Commit();
}

NWC24Identity IdentityOf(const Secret& secret) {
    NWC24Identity identity;
    std::memcpy(&identity.userId, secret.data(), sizeof identity.userId);
    for (std::size_t i = sizeof identity.userId; i < secret.size(); i++) {
        constexpr const char* kDigits = "0123456789abcdef";
        identity.token += kDigits[secret[i] >> 4];
        identity.token += kDigits[secret[i] & 15];
    }
    return identity;
}

} // namespace

std::optional<NWC24Identity> NWC24GetIdentity() {
    if (gOther) return gOther;
    Secret secret;
    NANDResult result = Read(secret);
    if (result == NANDResult::NoFile) {
        Make();
        result = Read(secret); // another program may have been faster
    }
    if (result != NANDResult::Ok) return std::nullopt;
    return IdentityOf(secret);
}

bool NWC24GetMyUserId(uint64_t& id) {
    const auto identity = NWC24GetIdentity();
    if (identity) id = identity->userId;
    return identity.has_value();
}

void NWC24SetIdentity(std::optional<NWC24Identity> identity) { gOther = std::move(identity); }
