#include "server/Settings.h"

#include "core/DataFile.h"

#include <cstdio>
#include <fstream>
#include <sstream>

namespace LobbyServer {

using namespace Nimbrel;

std::optional<Settings> ReadSettings(const char* file) {
    std::ostringstream text;
    text << std::ifstream(file).rdbuf();
    const DataArrayPtr config(DataReadString(text.str().c_str(), ScriptTrust::kOutside));
    const DataArray* const net = config->FindArray("net");
    const DataArray* const server = net ? net->FindArray("server") : nullptr;
    if (!server) {
        std::fprintf(stderr, "%s has no settings for a server\n", file);
        return {};
    }
    Settings settings;
    settings.mPort = uint16_t(server->FindInt("port"));
    settings.mAccessKey = server->FindStr("access_key");
    settings.mGuestPassword = server->FindStr("guest_password");
    const DataArray* const words = server->FindArray("refused_words")->Array(1);
    for (int i = 0; i < words->Size(); ++i) settings.mRefusedWords.emplace_back(words->Str(i));
    const char* cipherKey = "";
    net->FindData("cipher_key", cipherKey);
    settings.mCipherKey = Key::FromString(cipherKey);
    return settings;
}

} // namespace LobbyServer
