// What other consoles of a session send: from the one that holds it and leads the band, which is believed
// most, and from one that wants to join.
#include "net/GameMessages.h"
#include "net/LockStepMgr.h"
#include "net/SyncGameStartPanel.h"
#include "net/SyncMessages.h"
#include "net/UISyncMessages.h"
#include "synth/Synth.h"
#include "tests/fuzz/driver/Driver.h"
#include "tests/fuzz/driver/Streams.h"
#include "tests/net/Console.h"

static std::string Packet(const NetMessage& message) {
    MemStream stream;
    stream << message.ByteCode();
    message.Save(stream);
    return BytesOf(stream);
}

std::vector<std::string> FuzzSeeds() {
    TheSynth = new Synth; // some messages are heard
    Console console;
    console.Host();
    console.Join(kFriend, 5);
    RovuUser* theirs = console.mUsers.TryGetRovuUser(Song::User(5));
    LocalRovuUser* own = console.GetUser(0);
    const DataArrayPtr command(DataNode(Symbol("song_select_panel")), DataNode(Symbol("move_on_quickplay")),
                               DataNode(1));
    BasicStartLockMsg lock;
    lock.SetLockInfo(theirs, "ui_lock_step");
    NetGotoScreenMsg screen(nullptr, true, false);
    screen.SetLockInfo(theirs, "ui_lock_step");
    NetSyncScreenMsg sync(nullptr, 1);
    sync.SetLockInfo(theirs, "ui_lock_step");
    return {
        Packet(console.Request(7, 2)),
        Packet(NewUserMsg(theirs)),
        Packet(AddUserRequestMsg(theirs)),
        Packet(UpdateUserDataMsg(theirs, ~0u)),
        Packet(UserLeftMsg(theirs)),
        Packet(SyncObjMsg(TheNetSession->GetSettings(), ~0u)),
        Packet(SyncUserMsg(theirs)),
        Packet(StartGameOnTimeMsg(5)),
        Packet(EndGameMsg(2, true)),
        Packet(DataArrayMsg(command)),
        Packet(PlayerGameplayMsg(theirs, 0, 1, 2, 3)),
        Packet(PlayerStatsMsg(theirs, 100, Stats())),
        Packet(SetUserTrackTypeMsg(own, "drum")),
        Packet(ReassignUserTrackTypeMsg(own, 1)),
        Packet(SharedSongsMsg({"one", "two"})),
        Packet(lock),
        Packet(screen),
        Packet(sync),
        Packet(StartGameReadyMsg({theirs})),
    };
}

void FuzzRead(const std::string& input) {
    for (const bool joins : {true, false}) {
        Console console;
        console.Host();
        if (!joins) {
            console.Join(kFriend, 5);
            TheSessionMgr->SetLeaderUser(console.mUsers.TryGetRovuUser(Song::User(5)));
            console.SetHost(kFriend);
        }
        TheNetMessenger.DispatchMsg(kFriend, input.data(), static_cast<int>(input.size()));
        console.Frames(2);
    }
}
