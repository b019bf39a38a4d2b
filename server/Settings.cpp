#include "server/Settings.h"

#include "core/DataFile.h"

#include <charconv>
#include <cstdio>
#include <fstream>
#include <sstream>

using namespace Nimbrel;

namespace LobbyServer {

// None when the text is no row of bytes in hexadecimal.
static Key ReadKey(std::string_view text) {
    qBuffer bytes(text.size() / 2);
    for (std::size_t i = 0; i < bytes.size(); i++) {
        const char* digits = text.data() + i * 2;
        if (std::from_chars(digits, digits + 2, bytes[i], 16).ptr != digits + 2) return {};
    }
    return Key(std::span(bytes));
}

std::optional<Settings> ReadSettings(const char* file) {
    std::ostringstream text;
    text << std::ifstream(file).rdbuf();
    DataArray* const config = DataReadString(text.str().c_str(), ScriptTrust::kOutside);
    const DataArray* const net = config ? config->FindArray("net", false) : nullptr;
    const DataArray* const server = net ? net->FindArray("server", false) : nullptr;
    if (!server) {
        std::fprintf(stderr, "%s has no settings for a server\n", file);
        return {};
    }
    Settings settings;
    settings.mPort = uint16_t(server->FindInt("port"));
    settings.mAccessKey = server->FindStr("access_key");
    settings.mGuestPassword = server->FindStr("guest_password");
    const DataArray* const words = server->FindArray("refused_words")->Array(1);
    for (int i = 0; i < words->Size(); i++) settings.mRefusedWords.emplace_back(words->Str(i));
    const char* cipherKey = "";
    net->FindData("cipher_key", cipherKey, false);
    settings.mCipherKey = ReadKey(cipherKey);
    config->Release();
    return settings;
}

} // namespace LobbyServer
