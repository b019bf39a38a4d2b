// The texts that the online service sends: how a score ranks, and what the game is to do.
#include "core/Config.h"
#include "core/DataFile.h"
#include "core/Dir.h"
#include "online/Poltiva.h"
#include "online/Vessary.h"
#include "tests/MemoryFile.h"
#include "tests/fuzz/driver/Driver.h"

#include <cstdlib>

namespace {

// Nobody else may hear anything.
struct Listener : Yrn::Object {
    DataNode Handle(DataArray* message, bool) override {
        if (!mMayHear || message->Sym(1) != "set_motd") std::abort();
        for (int i = 2; i < message->Size(); ++i) (void)message->Node(i).Evaluate();
        return 1;
    }
    bool mMayHear = false;
};

} // namespace

std::vector<std::string> FuzzSeeds() {
    static ObjectDir main;
    static Listener news, session;
    ObjectDir::sMainDir = &main;
    news.SetName("news", &main);
    news.mMayHear = true;
    session.SetName("session", &main);
    SetSystemConfig(DataArrayPtr(
        DataReadString("(net (server (config_commands ((news set_motd)))))", ScriptTrust::kDisc)));
    return {
        "a|12|Robin|34500",
        "e|2147483648|%s%n|-1",
        "{news set_motd \"Rehearsal at eight\" (a 1 2.5)}",
        "(session set_motd x)",
        "{news set_motd {session quit}}",
    };
}

void FuzzRead(const std::string& input) {
    Poltiva(input.c_str(), true).Str();
    Vessary.ExecuteConfig(input.c_str());
}
