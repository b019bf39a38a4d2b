// Whole games that play together: two or three, each a process of its own, and the lobby's server.

#include "core/MakeString.h"
#include "game/ContentMgr.h"
#include "game/Game.h"
#include "game/GameHost.h"
#include "game/Player.h"
#include "game/RovuPerformer.h"
#include "game/RovuUserMgr.h"
#include "game/SongMgr.h"
#include "game/VocalPlayer.h"
#include "meta/profile/ProfileMgr.h"
#include "meta/shell/UIEventMgr.h"
#include "meta/story/Story.h"
#include "meta/story/StoryPerformer.h"
#include "meta/story/StoryProgress.h"
#include "net/NetSession.h"
#include "net/NetSync.h"
#include "net/SessionMgr.h"
#include "online/Invitations.h"
#include "online/Leaderboard.h"
#include "online/LeaderboardsMgr.h"
#include "online/Server.h"
#include "platform/PadSources.h"
#include "render/Group.h"
#include "tests/Download.h"
#include "tests/Script.h"
#include "tests/TempFolder.h"
#include "tests/flow/Hud.h"
#include "tests/flow/Machines.h"
#include "tests/flow/Meeting.h"
#include "tests/flow/MenuVisit.h"
#include "tests/flow/Session.h"
#include "tests/flow/Voice.h"
#include "ui/PanelDir.h"
#include "ui/UILabel.h"
#include "ui/UIPanel.h"

#include <gtest/gtest.h>

#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <csignal>
#include <cstdlib>
#include <ctime>

namespace {

// The lobby's server, while it lives.
class Lobby {
public:
    Lobby() {
        int output[2];
        EXPECT_EQ(pipe(output), 0);
        mProcess = fork();
        if (mProcess == 0) {
            dup2(output[1], STDOUT_FILENO);
            setenv("FALWEN_ADDRESS", AddressOf(1).c_str(), 1);
            execl(FALWEN_BINARY_DIR "/falwen_server", "falwen_server", "-data", mData.c_str(), "-config",
                  FALWEN_SOURCE_DIR "/data/config/net.dta", nullptr);
            _exit(127);
        }
        close(output[1]);
        char line; // once it speaks, it is open
        EXPECT_EQ(read(output[0], &line, 1), 1);
        setenv("FALWEN_SERVER", AddressOf(1).c_str(), 1);
    }
    ~Lobby() {
        kill(mProcess, SIGTERM);
        waitpid(mProcess, nullptr, 0);
    }
    const std::filesystem::path& Folder() const { return mFolder.Path(); }

private:
    TempFolder mFolder;
    const std::string mData = mFolder.Path() / "lobby.db";
    pid_t mProcess;
};

// What one machine makes of the game, for the other to compare.
struct Account {
    std::array<double, 3> mSongBegan; // each time, on the machines' common clock, in seconds
    double mLongestFrame;             // until then: who stands still for a moment begins as much later
    int mScores[2];                   // of the one who leads, and of the other
    int mBandScore;
};

double Now() {
    timespec now;
    clock_gettime(CLOCK_REALTIME, &now);
    return static_cast<double>(now.tv_sec) + now.tv_nsec / 1e9;
}

// Whether the lobby's board for bands has a player's score at the song.
bool IsOnTheBoard(Session& game, const char* player, int score) {
    Script(MakeString("{do {leaderboards set_offline FALSE} {leaderboards set_page_size 8} "
                      "{leaderboards set_highlight_sym gaslight} {leaderboards set_score_type %d} "
                      "{leaderboards enumerate}}",
                      kScoreRovu));
    game.Until("the board", [] { return Script("{leaderboards enum_complete}").Int() != 0; });
    while (Script("{leaderboards get_filter}").Int() != LeaderboardsMgr::kAllPlayers)
        Script("{leaderboards rotate_filter}");
    return std::ranges::any_of(
        TheLeaderboards.GetCurrentBoard()->GetData().GetRows(),
        [&](const PlayerResultRow& row) { return row.mName == player && row.mScore == score; });
}

// From the results. Whoever pauses keeps nobody from playing; where the leader leaves the song, all do.
void PlayAgainForAMoment(Session& game) {
    if (IsLeaderLocal()) {
        game.Frames(240); // the other has looked away by then
        Script("{with results_panel {next.lst set_selected_simulate_scroll play_again}}");
        LeadOn(game);
    }
    game.UntilScreen("play_screen");
    game.Until("the beginning", [] { return TheGame->GetSongMs() < 1; });
    game.UntilSongMs(3000);
    game.Tap(0, kPadStart);
    game.UntilScreen("pause_screen");
    if (IsLeaderLocal()) {
        game.Frames(300); // in which the other has paused too, and plays on
        Script("{pause_screen leave_song}");
    } else {
        game.Frames(90);
        game.Tap(0, kPadDown);
        EXPECT_EQ(Script("{with pause_panel {next.lst selected_sym}}").Sym(), "leave_band")
            << "the leader alone starts over";
        game.Tap(0, kPadStart);
        game.UntilScreen("play_screen");
    }
    game.UntilScreen("song_select_screen");
}

// Answers when the song began here.
double StartOver(Session& game, double& longestFrame) {
    if (IsLeaderLocal()) Script("{game_panel start_over}");
    game.Until("another start", [] { return TheGame->GetSongMs() < 1; });
    double frame = Now();
    game.Until("the song", [&] {
        const double now = Now();
        longestFrame = std::max(longestFrame, now - std::exchange(frame, now));
        return TheGame->GetSongMs() >= 1;
    });
    const double began = Now() - TheGame->GetSongMs() / 1000;
    game.UntilSongMs(IsLeaderLocal() ? 4000 : 1000); // so that nobody misses the next start
    return began;
}

Account PlayTogether(bool first) {
    Session game({.mAddress = AddressOf(first ? 2 : 3), .mInRealTime = true});
    Meet(game, first);
    StartSong(game);
    Account account = {};
    for (double& began : account.mSongBegan) began = StartOver(game, account.mLongestFrame);
    const std::string name = first ? "together_robin" : "together_alex";
    TheRovuUserMgr->GetRovuUsers()[0]->SetAutoplay(false); // as far as the profile knows
    game.UntilSongMs(20000);
    game.TakePicture(name);
    game.UntilScreen("results_screen");
    game.Frames(60);
    const RovuUser* const leader = TheSessionMgr->GetLeaderUser();
    for (const Player* player : TheGame->GetActivePlayers())
        account.mScores[player->GetUser() != leader] = player->GetScore();
    account.mBandScore = TheGame->GetMainPerformer()->GetScore();
    game.Frames(60);
    game.TakePicture(name + "_results");
    if (!IsLeaderLocal()) Script("{game_panel focus_lost}"); // looks into another window for a moment
    game.Until("the other's score on the board",
               [&] { return IsOnTheBoard(game, first ? "Alex" : "Robin", account.mBandScore); });

    // What the evening has brought so far is safe, though nobody leaves the others' screen.
    const auto isUnsaved = [] { return Script("{save_screen is_reason_to_autosave}").Int() != 0; };
    EXPECT_TRUE(isUnsaved());
    PlayAgainForAMoment(game);
    game.Until("the save", [&] { return !isUnsaved(); });
    Look(game, "songs_again");
    game.Frames(240);
    EXPECT_EQ(game.Screen(), "song_select_screen");
    return account;
}

// What a machine makes of the singer, who hums one note all through the song.
struct Hearing {
    float mFullestPhrase;
    int mScore;
};

Hearing SingToTheOther(bool first) {
    constexpr int kMostFrequentNote = 59; // of "gaslight"
    const TempFolder folder;
    const std::string voice = folder.Path() / "voice.wav";
    WriteHum(voice, kMostFrequentNote - 12, 600);
    Session game({.mMicrophones = first ? "" : voice, .mAddress = AddressOf(first ? 2 : 3)});
    first ? SignIn(game, "Robin", PadKind::Guitar) : SignIn(game, "Alex", PadKind::Plain);
    FindTheOther(game, first);
    StartSong(game, first);
    const auto& singer = dynamic_cast<const VocalPlayer&>(
        **std::ranges::find(TheGame->GetActivePlayers(), kTrackVocals, &Player::GetTrackType));
    Hearing hearing = {};
    game.UntilSongMs(20000);
    game.TakePicture(first ? "together_hears" : "together_sings");
    EXPECT_TRUE(OnHud<RndGroup>({"vocals", "meters.grp"}).Showing());
    EXPECT_EQ(OnHud<RndGroup>({"vocals", "elsewhere.grp"}).Showing(), first) << "who has no pitch window";
    game.Until("the end", [&] {
        hearing.mFullestPhrase = std::max(hearing.mFullestPhrase, singer.FramePhraseMeterFrac(0));
        return ThePlayScreen->IsGameOver();
    });
    game.UntilScreen("results_screen");
    hearing.mScore = singer.GetScore();
    return hearing;
}

// Of the two places in a duel's lobby.
struct Focus {
    bool mIsOnBass[2];
    bool operator==(const Focus&) const = default;
};

// Two guitarists duel for glory, and the second thinks again about the part before they play.
Focus ThinkAgain(bool first) {
    Session game({.mAddress = AddressOf(first ? 2 : 3)});
    SignIn(game, first ? "Robin" : "Alex", PadKind::Guitar);
    Script("{do {main_panel set difficulty expert} {gamemode set_mode h2h_score_duel_ranked} "
           "{ui goto_screen matchmaking_screen}}");
    game.UntilScreen("matchmaking_screen");
    for (const char* step : {"place", "part"}) {
        game.Frames(60);
        game.Tap(0, kPadSouth);
        game.Until(step, [] { return TheNetSession->GetState() == NetSession::kInSession; });
    }
    game.Frames(first ? 60 : 120);
    game.Tap(0, kPadSouth);
    game.Until("the other", [] { return TheNetSession->NumUsers() == 2; });
    game.Frames(120);
    if (!first) {
        game.Tap(0, kPadEast);
        game.Frames(30);
        game.Tap(0, kPadDown);
    }
    game.Frames(240);
    game.TakePicture(first ? "glory_first" : "glory_second");
    const auto isOnBass = [](int slot) {
        const char* const focus = "{{{matchmaking_panel loaded_dir} find slot%d} focus_name}";
        return std::string(Script(MakeString(focus, slot)).Str()) == "part_bass.btn";
    };
    const Focus focus = {{isOnBass(0), isOnBass(1)}};
    if (!first) {
        game.Tap(0, kPadUp);
        game.Tap(0, kPadSouth);
    }
    game.Frames(120);
    StartSong(game); // which a ranked duel does only once each machine is ready to be judged
    game.TakePicture(first ? "glory_first_plays" : "glory_second_plays");
    game.Tap(0, kPadStart);
    game.UntilScreen("pause_screen");
    game.Frames(90);
    game.Tap(0, kPadDown);
    EXPECT_EQ(Script("{with pause_panel {next.lst selected_sym}}").Sym(), "leave_band")
        << "the leader doesn't start over when losing, either";
    return focus;
}

void WaitForBand(Session& game, int users) {
    game.Until("the band", [users] { return TheNetSession->NumUsers() == users; });
}

// Alone at one machine, two have been a band, and the first has left it.
void PlayWithANeighbour(Session& game) {
    PadsConnect(PadKind::Guitar, PadSource::Controller);
    EnterLobby(game);
    game.Frames(30);
    game.Tap(1, kPadSouth);
    WaitForBand(game, 2);
    game.Frames(30);
    game.Tap(0, kPadEast);
    WaitForBand(game, 1);
    game.Frames(30);
    game.Tap(0, kPadEast);
    game.Frames(30);
    game.Tap(0, kPadUp);
    game.Tap(0, kPadSouth);
    game.UntilScreen("online_screen");
}

// What a machine knows of the story that both play.
struct Save {
    bool mSongPlayed;
    int mStars, mCredits, mPostcards;
    bool operator==(const Save&) const = default;
};

// And back. Whoever follows may leave even here.
void LookAtTheCredits(Session& game, bool leads) {
    if (leads) Script("{ui goto_screen credits_screen}");
    game.UntilScreen("credits_screen");
    game.Frames(60);
    if (!leads) {
        game.Tap(0, kPadEast);
        game.Frames(30);
        EXPECT_EQ(TheUIEventMgr->CurrentEvent(), "remote_exit");
        game.Tap(0, kPadSouth); // not after all
    }
    game.Frames(120);
    if (leads) game.Tap(0, kPadEast);
    game.UntilScreen("story_screen");
}

// The first leads its own story, and the other follows it: from screen to screen, into a song and back.
Save ShareStory(bool first) {
    Session game({.mAddress = AddressOf(first ? 2 : 3)});
    const std::string name = first ? "story_robin_" : "story_alex_";
    const auto leadTo = [&](const char* screen) {
        game.Frames(60);
        if (first) LeadOn(game);
        game.UntilScreen(screen);
        game.Frames(30);
        game.TakePicture(name + screen);
    };
    SignIn(game, first);
    if (!first) PlayWithANeighbour(game);
    Script("{gamemode set_mode story_online}");
    game.GotoScreen("rovu_select_screen");
    game.UntilScreen("rovu_select_screen");
    game.Frames(20);
    constexpr int kFreeSlot = 2; // below the row for those who join
    if (first) {
        Script(MakeString("{with rovu_select_panel {rovu.lst set_selected %d}}", kFreeSlot));
        leadTo("opening_screen");
        leadTo("matchmaking_screen");
        game.Tap(0, kPadSouth);
        game.Until("the session", [] { return TheNetSession->GetState() == NetSession::kInSession; });
        Script("{matchmaker find_players TRUE FALSE}");
    } else {
        game.Frames(240);
        game.Tap(0, kPadSouth);
    }
    WaitForBand(game, 3); // the neighbour has come along, and leaves now
    game.UntilScreen("matchmaking_screen");
    game.Frames(60);
    if (!first) game.Tap(1, kPadEast);
    WaitForBand(game, 2);
    EXPECT_EQ(IsLeaderLocal(), first);
    if (first) leadTo("hint_screen"); // a word for the leader
    leadTo("story_screen");
    LookAtTheCredits(game, first);
    leadTo("chapter_screen");
    leadTo("chapter_song_screen");
    game.Frames(60);
    if (first) LeadOn(game);
    TakeParts(game);
    TheRovuUserMgr->GetRovuUsers()[0]->SetAutoplay(false); // as far as the story knows
    const StoryChapter& chapter = *TheStory->GetSelectedChapter();
    const Symbol song = TheStory->GetPerformer()->Song();
    game.UntilScreen("results_screen");
    game.Frames(120);
    leadTo("set_complete_screen");
    game.Frames(600);
    game.TakePicture(name + "set_complete_end");
    StoryProgress& progress = *TheStory->GetProgress();
    const auto& panel = *ObjectDir::sMainDir->Find<UIPanel>("set_complete_panel");
    EXPECT_EQ(panel.LoadedDir()->Find<UILabel>("credits.lbl")->DisplayText(),
              std::to_string(progress.GetCreditsBanked()));
    return {progress.IsChapterSongPlayed(chapter, song), progress.ChapterSongStars(chapter, song),
            progress.GetCreditsBanked(), progress.GetMemoUnlockedForSymbol(song)};
}

// Presses count only while the machines don't wait for one another.
void Press(Session& game, JoypadButton button) {
    game.Until("the other machine", [] { return !TheNetSync->IsBlockingTransition(); });
    game.Tap(0, button);
}

// What the lobby's list of friends, or of players, offers for the one in it.
void DoWithTheOther(Session& game) {
    Press(game, kPadWest);
    game.UntilScreen("players_screen");
    game.Until("the list", [] { return Script("{with players_panel {people.lst get showing}}").Int() != 0; });
    for (int tap = 0; tap < 2; ++tap) {
        game.Frames(30);
        Press(game, kPadSouth);
    }
}

void InviteAndSendHome(Session& game) {
    TheProfileMgr.GetProfile()->GetSongStatusMgr().UpdateSong(
        TheSongMgr->GetSongIDFromShortName("gaslight"), kScoreDrum, 60000, kDifficultyHard, 1, 4, false);
    PadsSetKind(0, PadKind::Drums); // like the friend, who becomes what the band lacks
    EnterLobby(game);
    game.Frames(60);
    DoWithTheOther(game);
    WaitForBand(game, 3); // for a friend of the friend comes along
    game.UntilScreen("matchmaking_screen");
    game.Frames(60);
    Press(game, kPadSelect); // nobody fails
    game.Frames(60);
    Look(game, "company");
    DoWithTheOther(game);
    game.Until("the goodbye", [] { return TheNetSession->NumUsers() == 1; });
}

void AcceptTheInvitation(Session& game) {
    game.Until("the invitation", [&] {
        Script("{messaging_provider enumerate_messages}");
        game.Frames(120);
        return Script("{messaging_provider get_messages_count}").Int() == 1;
    });
    game.GotoScreen("messages_screen");
    game.UntilScreen("messages_screen");
    for (int tap = 0; tap < 2; ++tap) {
        game.Frames(30);
        game.Tap(0, kPadSouth);
    }
}

void FollowAnInvitation(Session& game) {
    AcceptTheInvitation(game);
    WaitForBand(game, 3);
    game.UntilScreen("matchmaking_screen");
    EXPECT_FALSE(IsLeaderLocal());
    EXPECT_FALSE(Shown("passive_messages_panel", {"message.lbl"}).ends_with("has joined"))
        << "who was there before";
    game.Until("the word that nobody fails",
               [] { return Script("{with matchmaking_panel {rule.grp get showing}}").Int() != 0; });
    const auto* const career = dynamic_cast<const UILabel*>(
        Script("{{{matchmaking_panel loaded_dir} find slot1} find career.lbl}").GetObj());
    EXPECT_STREQ(career->DisplayText(), "60,000 points");
    Look(game, "company");
    game.UntilScreen("start_screen");
    EXPECT_FALSE(Script("{meta_performer is_no_fail_active}").Int()) << "that was the friend's rule";
}

// Signs in as well. Answers the other's id at the lobby.
unsigned BecomeFriends(Session& game, bool first) {
    SignIn(game, first);
    constexpr unsigned kTwoFirstPlayers = 1000 + 1001;
    const unsigned other = kTwoFirstPlayers - TheServer.GetPlayerID(0);
    game.Until("the friendship", [&] {
        Script(MakeString("{invitations add_friend \"%s\"}", Invitations::CodeOfPlayer(other).c_str()));
        game.Frames(60);
        Script("{friends_provider enumerate_friends}");
        game.Frames(60);
        return Script("{friends_provider get_friends_count}").Int() == 1;
    });
    return other;
}

// Two friends, the first of whom has a band.
unsigned MeetAsFriends(bool first) {
    Session game({.mAddress = AddressOf(first ? 2 : 3)});
    const unsigned other = BecomeFriends(game, first);
    if (first) {
        InviteAndSendHome(game);
    } else {
        PlayWithANeighbour(game);
        FollowAnInvitation(game);
    }
    return other;
}

// Whether the bar says by which key the leader goes on.
bool IsConfirmNamed() { return Script("{{{helpbar loaded_dir} find confirm.grp} get showing}").Int() != 0; }

// Through the story's menus, where a pack of this machine has a challenge that the friend hasn't.
void LeadToAChallenge(Session& game) {
    DownloadAttic();
    TheContentMgr->StartRefresh();
    game.Until("the pack", [] { return TheContentMgr->RefreshDone(); });
    TheStory->SetProgress(TheStory->CreateNewProgress(TheRovuUserMgr->GetLocalRovuUsers()[0], 0));
    EnterLobby(game, "story_online");
    game.Frames(60);
    DoWithTheOther(game);
    game.Frames(30);
    game.Tap(0, kPadEast);
    WaitForBand(game, 2);
    game.UntilScreen("matchmaking_screen");
    game.Frames(120);
    LeadOn(game);
    game.UntilScreen("hint_screen");
    game.Frames(60);
    LeadOn(game);
    game.UntilScreen("story_screen");
    game.Frames(120);
    Look(game, "after_advice");
    EXPECT_TRUE(IsConfirmNamed());

    for (const char* challenge : {"three_towns", "moth_hour"})
        TheStory->GetProgress()->UnlockChapter(*TheStory->FindChapter(challenge));
    Script("{with story_panel {next.lst set_selected_simulate_scroll story_challenges}}");
    LeadOn(game);
    game.UntilScreen("challenge_screen");
    game.Frames(60);
    Script("{with challenge_panel {challenges.lst set_selected_simulate_scroll moth_hour}}");
    LeadOn(game);
    EXPECT_EQ(game.Screen(), "invalid_selection_screen");
    Look(game, "challenge_refused");
    LeadOn(game);
    EXPECT_EQ(game.Screen(), "challenge_screen");
    Script("{with challenge_panel {challenges.lst set_selected_simulate_scroll three_towns}}");
    LeadOn(game);
}

void PlayAChallenge(bool first) {
    Session game({.mAddress = AddressOf(first ? 2 : 3)});
    BecomeFriends(game, first);
    first ? LeadToAChallenge(game) : AcceptTheInvitation(game);
    TakeParts(game);
    EXPECT_EQ(TheStory->GetPerformer()->CurSongSet(), "three_towns");
    EXPECT_EQ(TheStory->GetPerformer()->NumSongs(), 3);
    Look(game, "challenge");
}

// Robin has a band of three in the lobby, and leaves it.
void LeaveTheOthers() {
    Session game({.mAddress = AddressOf(2)});
    SignIn(game, "Robin", PadKind::Guitar);
    EnterLobby(game);
    Script("{matchmaker find_players TRUE FALSE}");
    WaitForBand(game, 3);
    game.Frames(120);
    game.Tap(0, kPadEast);
    game.Frames(60);
    game.TakePicture("together_end_band");
    EXPECT_EQ(TheNetSession->NumUsers(), 3) << "without an answer";
    game.Tap(0, kPadUp);
    game.Tap(0, kPadSouth);
    game.Frames(600);
}

// The others are sent home, where they can make a band of their own.
void MeetAgain(bool leads) {
    Session game({.mAddress = AddressOf(leads ? 3 : 4)});
    leads ? SignIn(game, "Alex", PadKind::Drums) : SignIn(game, "Sam", PadKind::Guitar);
    EnterLobby(game);
    Script("{matchmaker find_players FALSE TRUE}");
    WaitForBand(game, 3);
    game.UntilScreen("start_screen");
    game.Frames(30);
    EXPECT_STREQ(Script("{with event_dialog_panel {note.lbl get text_token}}").Str(), "band_parted_2");
    game.Tap(0, kPadSouth);
    game.Frames(30);
    EnterLobby(game);
    Script(leads ? "{matchmaker find_players TRUE FALSE}" : "{matchmaker find_players FALSE TRUE}");
    WaitForBand(game, 2);
    game.Frames(60);
    EXPECT_EQ(IsLeaderLocal(), leads);
    game.Frames(240);
}

// A guitarist who leads has a drummer at the same machine, whose kit goes while songs are chosen.
void GoOnWithoutANeighbour(bool first) {
    Session game({.mAddress = AddressOf(first ? 2 : 3)});
    SignIn(game, first ? "Robin" : "Alex", PadKind::Guitar);
    EnterLobby(game);
    if (first) {
        const int kit = PadsConnect(PadKind::Drums, PadSource::Instrument);
        game.Frames(30);
        game.Tap(kit, kPadSouth);
        WaitForBand(game, 2);
    }
    Script(first ? "{matchmaker find_players TRUE FALSE}" : "{matchmaker find_players FALSE TRUE}");
    WaitForBand(game, 3);
    game.Frames(120);
    if (first) LeadOn(game);
    game.UntilScreen("song_select_screen");
    game.Frames(60);
    if (first) {
        PadsDisconnect(1);
        game.Frames(30);
        EXPECT_EQ(Script("{ui_event_mgr current_event}").Sym(), "pad_lost");
        game.Tap(0, kPadSouth); // was about to choose a song
        game.Frames(60);
        EXPECT_EQ(TheNetSession->NumUsers(), 3);
        game.TakePicture("together_neighbour_lost");
        for (const JoypadButton button : {kPadUp, kPadSouth}) game.Tap(0, button);
    }
    WaitForBand(game, 2);
    game.Frames(240);
    EXPECT_EQ(game.Screen(), "song_select_screen");
    EXPECT_EQ(IsLeaderLocal(), first);
}

// Two play together until the other's machine is gone in the midst of the song.
void PlayUntilTheOtherIsGone(bool leads, void (*goOn)(Session& game)) {
    const TempFolder left; // what it leaves behind
    const auto play = [&](bool first) {
        const bool dies = first != leads;
        if (dies) setenv("TMPDIR", left.Path().c_str(), 1);
        Session game({.mAddress = AddressOf(first ? 2 : 3)});
        Meet(game, first);
        StartSong(game);
        if (dies) _exit(testing::Test::HasFailure());
        EXPECT_EQ(IsLeaderLocal(), leads);
        goOn(game);
    };
    EXPECT_TRUE(PlayInTurns({[&] { play(true); }, [&] { play(false); }}));
}

} // namespace

// What two machines say: first this one's, then the other's.
template <class Report> static std::pair<Report, Report> OnTwoMachines(Report (*play)(bool first)) {
    auto& reports = MakeShared<std::pair<Report, Report>>();
    EXPECT_TRUE(PlayInTurns({[&] { reports.first = play(true); }, [&] { reports.second = play(false); }}));
    return reports;
}

// The same in real time, where the network has a thread of its own, and with the server's own program.
template <class Report> static std::pair<Report, Report> InRealTime(Report (*play)(bool first)) {
    const Lobby lobby;
    auto& reports = MakeShared<std::pair<Report, Report>>();
    const pid_t other = fork();
    (other ? reports.first : reports.second) = play(other != 0);
    if (other == 0) _exit(testing::Test::HasFailure());
    int status = 0;
    waitpid(other, &status, 0);
    EXPECT_EQ(status, 0);
    return reports;
}

TEST(Together, TwoPlayAsOneBand) {
    const auto [here, there] = InRealTime(PlayTogether);

    // A busy machine may take longer to fetch the sound, but not each time.
    double apart = std::abs(here.mSongBegan[0] - there.mSongBegan[0]);
    for (size_t i = 1; i < here.mSongBegan.size(); ++i)
        apart = std::min(apart, std::abs(here.mSongBegan[i] - there.mSongBegan[i]));
    EXPECT_LT(apart, 0.05 + std::max(here.mLongestFrame, there.mLongestFrame));
    for (const int player : {0, 1}) {
        EXPECT_GT(here.mScores[player], 10000);
        EXPECT_EQ(here.mScores[player], there.mScores[player]);
    }
    EXPECT_EQ(here.mBandScore, there.mBandScore);
}

TEST(Together, OneHearsTheOtherSing) {
    const auto [here, there] = OnTwoMachines(SingToTheOther);
    EXPECT_GT(there.mScore, 1000);
    EXPECT_EQ(here.mScore, there.mScore);
    EXPECT_GT(there.mFullestPhrase, 0.5f);
    EXPECT_NEAR(here.mFullestPhrase, there.mFullestPhrase, 0.1f);
}

TEST(Together, AFriendFollowsAnInvitationAndCanBeSentHome) {
    const auto [here, there] = OnTwoMachines(MeetAsFriends);
    EXPECT_NE(here, there);
}

TEST(Together, AFriendFollowsAnInvitationIntoAStory) {
    EXPECT_TRUE(PlayInTurns({[] { PlayAChallenge(true); }, [] { PlayAChallenge(false); }}));
}

TEST(Together, TwoDuelForGloryEachWithAFocusOfTheirOwn) {
    const auto [here, there] = OnTwoMachines(ThinkAgain);
    EXPECT_EQ(here, there);
    EXPECT_NE(here.mIsOnBass[0], here.mIsOnBass[1]);
}

TEST(Together, OneFollowsTheOthersStory) {
    const auto [here, there] = OnTwoMachines(ShareStory);
    EXPECT_TRUE(here.mSongPlayed);
    EXPECT_EQ(here.mStars, 5);
    EXPECT_GE(here.mCredits, here.mStars);
    EXPECT_EQ(here, there);
}

TEST(Together, TheLeaderPlaysOnAlone) {
    PlayUntilTheOtherIsGone(true, [](Session& game) {
        game.Tap(0, kPadStart);
        game.UntilScreen("pause_screen");
        game.Until("the news", [] { return TheNetSession->NumUsers() == 1; });
        game.Frames(10);
        const float noticed = TheGame->GetSongMs();
        game.Frames(120);
        EXPECT_EQ(TheGame->GetSongMs(), noticed) << "nobody plays while the last player rests";
        game.Tap(0, kPadStart);
        game.UntilSongMs(noticed + 3000);
        EXPECT_EQ(game.Screen(), "play_screen");
        for (const Player* player : TheGame->GetActivePlayers())
            EXPECT_EQ(player->GetEnabledState(),
                      player->GetUser()->IsLocal() ? kPlayerEnabled : kPlayerDisconnected);
    });
}

TEST(Together, WithoutItsLeaderABandGoesHomeAndCanMeetAgain) {
    PlayUntilTheOtherIsGone(false, [](Session& game) {
        game.UntilScreen("start_screen");
        game.Frames(30);
        EXPECT_STREQ(Script("{with event_dialog_panel {note.lbl get text_token}}").Str(), "band_parted_2");
        game.Tap(0, kPadSouth);
        game.Frames(30);
        EXPECT_TRUE(TheServer.IsConnected());
        EnterLobby(game);
        EXPECT_EQ(TheNetSession->NumUsers(), 1);
    });
}

TEST(Together, TwoWhoseHostHasLeftMeetAgain) {
    EXPECT_TRUE(PlayInTurns({[] { LeaveTheOthers(); }, [] { MeetAgain(true); }, [] { MeetAgain(false); }}));
}

TEST(Together, ANeighbourCanGoHomeWithoutEndingTheBand) {
    EXPECT_TRUE(PlayInTurns({[] { GoOnWithoutANeighbour(true); }, [] { GoOnWithoutANeighbour(false); }}));
}

TEST(Together, AnInvitationThatLeadsNowhereSaysSo) {
    Session game;
    PadsSetKind(0, PadKind::Guitar);
    game.Frames(2);
    Script("{gamemode set_mode qp_online}");
    game.GotoScreen("finding_screen");
    game.UntilScreen("finding_screen");
    game.Frames(60);
    game.TakePicture("finding");
    EXPECT_STREQ(Script("{with finding_panel {note.lbl get text_token}}").Str(),
                 "finding_presence_cannot_connect");
    EXPECT_TRUE(TheNetSession->IsDisabled());
    game.Tap(0, kPadEast);
    game.Until("the way back", [&] { return game.Screen() != "finding_screen"; });
}
