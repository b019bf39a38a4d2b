#include "tests/flow/Meeting.h"

#include "core/MakeString.h"
#include "game/Game.h"
#include "game/RovuUserMgr.h"
#include "meta/songselect/MetaPerformer.h"
#include "middleware/runtime/Platform.h"
#include "net/NetSession.h"
#include "net/SessionMgr.h"
#include "online/Server.h"
#include "platform/PadSources.h"
#include "tests/Script.h"

#include <cstdio>
#include <cstdlib>

// A way between two machines takes 100 ms, and every tenth packet gets lost. "30:22" for FALWEN_LINE loses
// thirty in a hundred instead; the other number chooses them.
static void WorsenTheLine(const char* player) {
    int lost = 10;
    unsigned seed = 1;
    if (const char* const line = std::getenv("FALWEN_LINE")) std::sscanf(line, "%d:%u", &lost, &seed);
    Nimbrel::Platform::SetRandomNumberSeed(1000 * seed + static_cast<unsigned>(*player));
    Script(
        MakeString("{do {emulator set_latency 0 100} {emulator set_dropprob 0 %d} {emulator enable}}", lost));
}

void EnterLobby(Session& game, const char* mode) {
    Script(MakeString("{gamemode set_mode %s}", mode));
    game.GotoScreen("matchmaking_screen");
    game.UntilScreen("matchmaking_screen");
    game.Tap(0, kPadSouth);
    game.Until("the session", [] { return TheNetSession->GetState() == NetSession::kInSession; });
}

void SignIn(Session& game, const char* name, PadKind instrument) {
    Script(MakeString("{server set_new_username %s}", name));
    game.Until("the sign-in", [] { return TheServer.IsConnected(); });
    Script("{profile_mgr set_username {server get_username}}");
    WorsenTheLine(name);
    PadsSetKind(0, instrument);
}

void SignIn(Session& game, bool first) {
    first ? SignIn(game, "Robin", PadKind::Guitar) : SignIn(game, "Alex", PadKind::Drums);
}

void Look(Session& game, const char* name) {
    game.TakePicture(std::string("together_") + name + (IsLeaderLocal() ? "_leader" : "_guest"));
}

void FindTheOther(Session& game, bool first) {
    EnterLobby(game);
    game.Frames(first ? 1 : 60);
    Script(first ? "{matchmaker find_players TRUE FALSE}" : "{matchmaker find_players FALSE FALSE}");
    Look(game, first ? "looking" : "searching");
    game.Until("the other", [] { return TheNetSession->NumUsers() == 2; });
    game.Frames(60);
    Look(game, "lobby");
}

void Meet(Session& game, bool first) {
    SignIn(game, first);
    FindTheOther(game, first);
}

void MeetAsThree(Session& game, int self) {
    constexpr const char* kNames[] = {"Robin", "Alex", "Sam"};
    SignIn(game, kNames[self], self == 1 ? PadKind::Drums : PadKind::Guitar);
    EnterLobby(game);
    Script(self == 0 ? "{matchmaker find_players TRUE FALSE}" : "{matchmaker find_players FALSE TRUE}");
    game.Until("the others", [] { return TheNetSession->NumUsers() == 3; });
    game.Frames(120);
}

void LeadOn(Session& game) {
    const std::string here = game.Screen();
    do {
        game.Tap(0, kPadSouth);
        game.Frames(90);
    } while (game.Screen() == here);
}

void ChooseParts(Session& game, bool computerPlays) {
    game.UntilScreen("part_screen");
    RovuUser& player = *TheRovuUserMgr->GetRovuUsers()[0];
    player.SetAutoplay(computerPlays);
    const auto choose = [&] { // the part, how hard, and how; again if another player was faster
        const char* const step = "{{{part_panel loaded_dir} find slot%d} get option}";
        const bool hasChosen = Script(MakeString(step, player.GetSlot())).Sym() == "diff_selected";
        game.Frames(30);
        if (!hasChosen) game.Tap(0, kPadSouth);
        return hasChosen;
    };
    game.Until("the choice", choose);
    Look(game, "parts_waiting");
    game.Until("everybody's choice", [] { return Script("{part_screen all_ready}").Int() != 0; });
    game.Frames(30);
    Look(game, "parts");
}

void TakeParts(Session& game, bool computerPlays) {
    ChooseParts(game, computerPlays);
    if (IsLeaderLocal()) LeadOn(game);
    game.UntilScreen("play_screen");
    game.UntilSongMs(3000);
}

bool ChoosesHere() {
    RovuUser* const chooser = MetaPerformer::Current()->SongSelectUser();
    return chooser ? chooser->IsLocal() : IsLeaderLocal();
}

void ChooseSong(Session& game) {
    if (IsLeaderLocal()) LeadOn(game);
    game.UntilScreen("song_select_screen");
    game.Frames(30);
    Look(game, "songs");
    if (ChoosesHere()) {
        Script("{with song_select_panel {song.lst set_selected_simulate_scroll gaslight}}");
        LeadOn(game);
    }
}

void StartSong(Session& game, bool computerPlays) {
    ChooseSong(game);
    TakeParts(game, computerPlays);
}
