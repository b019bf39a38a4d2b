// The whole game with a lobby's server in the same process.
#include "tests/Script.h"
#include "tests/flow/Keys.h"
#include "tests/flow/MenuVisit.h"
#include "tests/flow/Session.h"

#include "core/Config.h"
#include "core/DataArray.h"
#include "core/Dir.h"
#include "core/MakeString.h"
#include "core/MemStream.h"
#include "core/Record.h"
#include "game/RovuUserMgr.h"
#include "game/SongMgr.h"
#include "meta/profile/ProfileMgr.h"
#include "meta/shell/Look.h"
#include "meta/shell/UIEventMgr.h"
#include "middleware/lobby/BackEndServices.h"
#include "middleware/lobby/FriendsClient.h"
#include "middleware/lobby/MatchMakingClient.h"
#include "middleware/lobby/MessagingClient.h"
#include "net/NetSession.h"
#include "net/SessionSearcher.h"
#include "online/Invitations.h"
#include "online/Leaderboard.h"
#include "online/LeaderboardsMgr.h"
#include "online/MiniLeaderboard.h"
#include "online/Server.h"
#include "online/Vessary.h"
#include "online/protocols/KelvaneGathering.h"
#include "platform/PadSources.h"
#include "server/Server.h"
#include "system/PlatformMgr.h"
#include "system/VirtualKeyboard.h"
#include "ui/UIList.h"

#include <gtest/gtest.h>

#include <chrono>
#include <cstdlib>
#include <list>
#include <optional>
#include <unistd.h>

namespace {

// On ports of this process's own, since others may play here.
class Lobby {
public:
    static void Name() { setenv("FALWEN_SERVER", MakeString("localhost:%d", Port()), 1); }

    Lobby() { EXPECT_TRUE(mServer.Open()); }

    LobbyServer::Database& GetDatabase() { return mDatabase; }
    Nimbrel::HostCredentials As(const Nimbrel::String& name, const Nimbrel::String& password) const {
        return {"127.0.0.1", Port(), name, password};
    }
    // Whether somebody who plays anything finds a band of that mode.
    bool HasBand(int gameMode) { return !FindBands(gameMode).empty(); }
    void TakeBandsToPlay(int gameMode) {
        LobbyServer::Bands& bands = mServer.GetLobby().mBands;
        for (const LobbyServer::Band* band : FindBands(gameMode))
            bands.Find(band->mGathering.mBase.mID)->mState = Nimbrel::Gathering::kInGame;
    }
    void AddScores(const char* song, ScoreType type, uint32_t players) {
        for (uint32_t i = 1; i <= players; ++i)
            mServer.GetLobby().mBoards.Record(song, int8_t(type), {.mAccount = i, .mScore = 1000 * i});
    }
    size_t CountLetters(uint32_t player) { return mServer.GetLobby().mMailboxes.GetAll(player).size(); }
    bool HasScore(const char* song, ScoreType type) {
        return !mServer.GetLobby().mBoards.Get(song, int8_t(type)).GetAll().empty();
    }

private:
    std::vector<const LobbyServer::Band*> FindBands(int gameMode) {
        return mServer.GetLobby().mBands.Find({.mGameMode = gameMode, .mValues = {0, 0, 0, 0}}, 0);
    }
    static uint16_t Port() { return 20000 + getpid() % 10000 * 2; }
    static LobbyServer::Settings Settings() {
        LobbyServer::Settings settings = *LobbyServer::ReadSettings(FALWEN_SOURCE_DIR "/data/config/net.dta");
        settings.mPort = Port();
        settings.mMessage = "Rehearsal at eight";
        return settings;
    }

    LobbyServer::Database mDatabase{":memory:"};
    LobbyServer::Server mServer{Settings(), mDatabase};
};

// Another player, at a console of the middleware's alone.
class Neighbour {
public:
    Neighbour(Session& session, Lobby& lobby, const Nimbrel::String& name) : mSession(session) {
        const auto key = Nimbrel::MD5KeyDerivation::InitializeKey("password").ToString();
        LobbyServer::Accounts(lobby.GetDatabase(), {}).Create(name, key, name + "'s token", mID);
        lobby.GetDatabase().EndTransaction(true);
        At([&] { mBackEnd.emplace(); });
        Await(
            [&](auto& call) { return mBackEnd->LoginImpl(call, lobby.As(name, "password"), &mCredentials); });
        At([&] {
            mFriends.emplace().Bind(mCredentials.Get());
            mMessaging.emplace(true).Bind(mCredentials.Get());
            mBands.emplace().Bind(mCredentials.Get());
        });
    }
    ~Neighbour() {
        At([&] {
            mBands.reset();
            mMessaging.reset();
            mFriends.reset();
            mCredentials = nullptr;
            mBackEnd.reset();
        });
        Nimbrel::InstanceControl::DeleteContext(mContext);
    }

    void AddFriend(unsigned player) {
        Await([&](auto& call) { return mFriends->AddFriend(call, player, 0, ""); });
    }
    void Invite(unsigned player, const char* body) {
        Nimbrel::TextMessage invitation;
        invitation.mBody = body;
        for (const bool isStored : {false, true})
            Await([&](auto& call) {
                return mMessaging->DeliverMessage(call, {player, Nimbrel::MessageRecipient::kPlayer},
                                                  invitation, isStored, 900);
            });
    }

    // Answers with its number. The lobby knows it, but no game is there that would let anybody in.
    uint32_t OpenBand() {
        MemStream description(kLittleEndian);
        Record record(description, Record::kSave);
        NetSearchResult().SyncRecord(record);
        Nimbrel::KelvaneGathering band;
        band.mBase.mMaxParticipants = 4;
        band.mSession = Nimbrel::Buffer(std::span(reinterpret_cast<const uint8_t*>(description.Buffer()),
                                                  static_cast<size_t>(description.Size())));
        uint32_t id = 0;
        const Nimbrel::AnyGathering gathering(Nimbrel::KelvaneGathering::kType, band);
        Await([&](auto& call) { return mBands->RegisterGathering(call, gathering, &id); });
        Await([&](auto& call) { return mBands->Participate(call, id, ""); });
        Await([&](auto& call) { return mBands->LaunchSession(call, id, ""); });
        return id;
    }

    uint32_t mID = 0;

private:
    template <class Work> void At(Work work) {
        const Nimbrel::ContextScope scope(mContext); // the game's frames must not run in it
        work();
    }
    template <class Begin> void Await(Begin begin) {
        Nimbrel::ProtocolCallContext call;
        At([&] { EXPECT_TRUE(begin(call)); });
        mSession.Until("the neighbour's answer", [&] { return call.CallIsComplete(); });
        EXPECT_EQ(call.GetOutcome(), Nimbrel::qResult::kSuccess);
    }

    Session& mSession;
    const uint32_t mContext = Nimbrel::InstanceControl::CreateContext();
    std::optional<Nimbrel::BackEndServices> mBackEnd;
    Nimbrel::Ref<Nimbrel::Credentials> mCredentials;
    std::optional<Nimbrel::FriendsClient> mFriends;
    std::optional<Nimbrel::MessagingClient> mMessaging;
    std::optional<Nimbrel::MatchMakingClient> mBands;
};

// Chooses a row of the list that has the focus.
void Choose(Session& session, const std::string& panel, const std::string& row) {
    Script(("{with " + panel + " {next.lst set_selected_simulate_scroll " + row + "}}").c_str());
    session.Tap(0, kPadSouth);
}

void Answer(Session& session, const char* text) {
    session.Until("the keyboard", [] { return TheVirtualKeyboard.IsShown(); });
    TypeText(text);
    session.Frames();
    PressKey(SDLK_RETURN);
    session.Frames(2);
}

void SignIn(Session& session) {
    Choose(session, "start_panel", "online");
    session.UntilScreen("login_screen");
    Answer(session, "Robin");
    session.TakePicture("signing_in");
    session.UntilScreen("online_screen");
}

Symbol SignInTitle() { return Script("{with login_panel {title.lbl get text_token}}").Sym(); }

// Alone in a band that others could join.
void OpenBand(Session& session) {
    PadsSetKind(0, PadKind::Guitar);
    Script("{gamemode set_mode qp_online}");
    session.GotoScreen("matchmaking_screen");
    session.UntilScreen("matchmaking_screen");
    session.Tap(0, kPadSouth);
    session.Until("the session", [] { return TheNetSession->GetState() == NetSession::kInSession; });
}

// From the main menu
void ExpectOnTheBoard(Session& session, const char* name) {
    Choose(session, "start_panel", "leaderboards");
    session.UntilScreen("song_select_screen");
    Script("{with song_select_panel {song.lst set_selected_simulate_scroll gaslight}}");
    session.Tap(0, kPadSouth);
    session.UntilScreen("leaderboards_screen");
    session.Frames(120);
    session.TakePicture("board");
    const Leaderboard* const board = TheLeaderboards.GetCurrentBoard();
    const PlayerResultRow* const row = board ? board->GetData().GetRowFromIndex(0) : nullptr;
    ASSERT_TRUE(row);
    EXPECT_EQ(row->mName, name);
    EXPECT_GT(row->mScore, 1000);
}

TEST(Online, WithoutAServerTheMenuSaysHowToNameOne) {
    unsetenv("FALWEN_SERVER");
    Session session;
    session.Frames(30);
    session.TakePicture("start");
    Choose(session, "start_panel", "online");
    session.UntilScreen("login_screen");
    session.Frames(30);
    session.TakePicture("no_server");
    EXPECT_EQ(SignInTitle(), "no_server");
    session.Tap(0, kPadSouth);
    session.UntilScreen("start_screen");

    Choose(session, "start_panel", "leaderboards");
    session.UntilScreen("song_select_screen");
    session.Frames(30);
    session.TakePicture("board_songs");
    session.Tap(0, kPadSouth);
    session.UntilScreen("leaderboards_screen");
    session.Frames(30);
    session.TakePicture("empty_board");
    session.Tap(0, kPadEast);
    session.UntilScreen("song_select_screen");
    session.Frames(10);
    session.Tap(0, kPadEast);
    session.UntilScreen("start_screen");
}

TEST(Online, WhoGoesOfflineStaysThereUntilTheySaySo) {
    Lobby::Name();
    Session session;
    Lobby lobby;
    SignIn(session);
    Choose(session, "online_panel", "find_band");
    session.UntilScreen("matchmaking_screen");
    session.Frames(30);
    session.Tap(0, kPadEast);
    session.UntilScreen("online_screen");
    EXPECT_STREQ(Script("{gamemode get mode}").Sym().Str(), "qp_coop");
    // The way back is the way that led there.
    Choose(session, "online_panel", "leaderboards");
    session.UntilScreen("song_select_screen");
    session.Frames(30);
    session.Tap(0, kPadEast);
    session.UntilScreen("online_screen");
    Choose(session, "online_panel", "change_name");
    session.Until("the keyboard", [] { return TheVirtualKeyboard.IsShown(); });
    PressKey(SDLK_ESCAPE);
    session.UntilScreen("online_screen");
    Choose(session, "online_panel", "go_offline");
    session.UntilScreen("start_screen");
    session.Frames(60);
    session.TakePicture("stays_offline");
    EXPECT_EQ(TheUIEventMgr->CurrentEvent(), Symbol()) << "nothing went wrong";
    Choose(session, "start_panel", "online");
    session.UntilScreen("login_screen");
    session.Frames(120);
    session.TakePicture("offline");
    EXPECT_EQ(SignInTitle(), "networking_off");
    EXPECT_FALSE(TheServer.IsConnected());
    Choose(session, "login_panel", "go_online");
    session.UntilScreen("online_screen");
    EXPECT_TRUE(TheServer.IsConnected());
}

TEST(Online, AScreenThatWaitsForAPlayerHearsOfEachWhoComes) {
    Session session;
    Script("{new SigninScreen waiting_screen (panels meta background_panel) (must_be_multiplayer_capable 1) "
           "(heard 0) (signing_in_user '') (on_signed_in {set [heard] {+ [heard] 1}})}");
    session.GotoScreen("waiting_screen");
    session.UntilScreen("waiting_screen");
    const int pad = PadsConnect(PadKind::Guitar, PadSource::Instrument);
    session.Frames(2);
    EXPECT_EQ(Script("{waiting_screen get heard}").Int(), 1);
    PadsDisconnect(pad);
    session.Frames(2);
    PadsConnect(PadKind::Drums, PadSource::Instrument);
    session.Frames(2);
    EXPECT_EQ(Script("{waiting_screen get heard}").Int(), 2);

    // The system menu may have changed who is there.
    auto& screen = *ObjectDir::sMainDir->Find<Yrn::Object>("waiting_screen");
    screen.SetProperty("signing_in_user", DataNode(TheRovuUserMgr->GetLocalRovuUsers()[pad]));
    screen.Send(Message("ui_changed", 1));
    EXPECT_EQ(Script("{waiting_screen get heard}").Int(), 2);
    screen.Send(Message("ui_changed", 0));
    EXPECT_EQ(Script("{waiting_screen get heard}").Int(), 3);
}

// A friend invites the player in the midst of a song, who hears of it at once.
static void ExpectInvitationInSong(Session& session, Lobby& lobby) {
    Neighbour kim(session, lobby, "Kim");
    const unsigned robin = TheServer.GetPlayerID(0);
    kim.AddFriend(robin);
    Script(MakeString("{invitations add_friend \"%s\"}", Invitations::CodeOfPlayer(kim.mID).c_str()));
    session.Frames(30);
    kim.Invite(robin, "qp_online;4660");
    session.Until("the notice", [] {
        return Shown("passive_messages_panel", {"message.lbl"}) == "An invitation from Kim";
    });
    session.Frames(10);
    session.TakePicture("invited_in_song");
    EXPECT_EQ(session.Screen(), "play_screen");
    EXPECT_TRUE(Script("{passive_messages_panel is_up}").Int());
}

TEST(Online, ASongsScoreGoesUpAndIsOnTheBoard) {
    Lobby::Name();
    Session session;
    Lobby lobby;
    SignIn(session);
    EXPECT_GE(TheServer.GetPlayerID(0), 1000u);
    EXPECT_EQ(Vessary.State(), VessaryGateway::kLoggedIn);
    session.Frames(60);
    session.TakePicture("online");
    EXPECT_STREQ(Script("{news motd}").Str(), "Rehearsal at eight");

    session.StartBand({{"guitar"}});
    session.GotoScreen("song_select_screen");
    session.UntilScreen("song_select_screen");
    session.Frames(30);
    session.TakePicture("whose_scores");
    session.Tap(0, kPadSelect); // among all players, for there are no friends yet
    session.Play("gaslight", {{"guitar"}});
    session.UntilSongMs(100);
    TheRovuUserMgr->GetUserFromSlot(0)->SetAutoplay(false); // as far as the profile knows
    ExpectInvitationInSong(session, lobby);
    session.UntilScreen("results_screen");
    session.Until("the rank", [] { return Script("{meta_performer has_poltiva_data}").Int() != 0; });
    session.Frames(120);
    EXPECT_STREQ(Script("{meta_performer get_poltiva}").Str(), "You are the 1st of all players!");
    session.TakePicture("ranked");

    for (const JoypadButton button : {kPadDown, kPadSouth}) session.Tap(0, button);
    session.UntilScreen("play_screen");
    session.UntilSongMs(3000);
    Script("{{current_game main_performer} lose}");
    session.UntilScreen("results_screen");
    session.Frames(120);
    session.TakePicture("lost_after_a_rank");
    EXPECT_EQ(Shown("results_panel", {"rank.lbl"}), "");
    session.Tap(0, kPadUp);
    session.Tap(0, kPadSouth);
    session.UntilScreen("song_select_screen");
    Script("{with song_select_panel {song.lst set_selected_simulate_scroll gaslight}}");
    session.Frames(120);
    session.TakePicture("mini_board");
    for (const JoypadButton other : {kPadWest, kPadSelect}) { // of the bass, and of friends
        session.Tap(0, other);
        session.Frames(120);
        session.TakePicture(other == kPadWest ? "mini_board_bass" : "mini_board_friends");
    }

    Script("{ui goto_screen start_screen}");
    session.UntilScreen("start_screen");
    ExpectOnTheBoard(session, "Robin");
}

TEST(Online, ALongBoardIsReadWithTheStrumBarAndBackIsBackToItsSong) {
    constexpr int kPlayers = 20;
    Lobby::Name();
    Session session;
    Lobby lobby;
    lobby.AddScores("gaslight", kScoreGuitar, kPlayers);
    SignIn(session);
    Script("{profile_mgr set_default_lb_type 0}");
    session.GotoScreen("start_screen");
    session.UntilScreen("start_screen");
    Choose(session, "start_panel", "leaderboards");
    session.UntilScreen("song_select_screen");
    session.Frames(30);
    Script("{with song_select_panel {song.lst set_selected_simulate_scroll gaslight}}");
    session.Tap(0, kPadSouth);
    session.UntilScreen("leaderboards_screen");
    session.Frames(120);
    session.TakePicture("board_end");
    const auto rank = [] {
        const int row = Script("{with leaderboards_netwatcher_panel {rows.lst selected_pos}}").Int();
        const PlayerResultRow* const shown =
            TheLeaderboards.GetCurrentBoard()->GetData().GetRowFromIndex(row);
        return shown ? shown->mRanking : 0;
    };
    EXPECT_EQ(rank(), kPlayers) << "who is on no board sees its end";
    for (const int way : {-1, 1}) {
        for (int place = rank() + way; place > 0 && place <= kPlayers; place += way) {
            session.Tap(0, way < 0 ? kPadUp : kPadDown);
            session.Frames(40);
            EXPECT_EQ(rank(), place);
        }
        session.TakePicture(way < 0 ? "board_top" : "board_end_again");
    }

    session.Tap(0, kPadSouth); // the next of those to compare with: the champion
    session.Frames(60);
    EXPECT_EQ(rank(), 1);
    session.TakePicture("board_champion");

    session.Tap(0, kPadRight); // the next part
    session.Frames(60);
    session.Tap(0, kPadEast);
    session.UntilScreen("song_select_screen");
    session.Frames(30);
    EXPECT_EQ(Script("{with song_select_panel {song.lst selected_sym}}").Sym(), "gaslight");
}

TEST(Online, ADiscErrorIsToldToWhoeverPlaysAloneAndEndsABand) {
    struct Reader : DiscErrorMgrWii::Callback {
        Reader() { ThePlatformMgr.GetDiscErrorMgr().RegisterCallback(this); }
        ~Reader() override { ThePlatformMgr.GetDiscErrorMgr().UnregisterCallback(this); }
        void DiscErrorDraw(const OSPicture&) override {
            mHasRead = true;
            for (const bool down : {true, false}) PadsSetButton(0, kPadSouth, down);
        }
        bool mHasRead = false;
    } reader;
    Lobby::Name();
    Session session;
    Lobby lobby;
    SignIn(session);
    session.GotoScreen("start_screen");
    session.UntilScreen("start_screen");
    ThePlatformMgr.SetDiscError(kDiscErrorRead);
    session.Frames();
    EXPECT_TRUE(std::exchange(reader.mHasRead, false));

    OpenBand(session);
    ThePlatformMgr.SetDiscError(kDiscErrorRead);
    session.UntilScreen("start_screen");
    session.Until("the game's own message", [] { return TheUIEventMgr->CurrentEvent() == "disc_error"; });
    session.TakePicture("disc_error");
    EXPECT_FALSE(reader.mHasRead);
    EXPECT_TRUE(TheNetSession->IsDisabled());
}

TEST(Online, NamesThatAreRefusedCanBeMendedAndALostServerIsToldOnce) {
    Lobby::Name();
    Session session;
    std::optional<Lobby> lobby(std::in_place);
    session.mExpectsNotices = true;
    const Neighbour kim(session, *lobby, "Kim");
    const auto title = [] {
        return std::string(Script("{with login_panel {title.lbl get text_token}}").Sym().Str());
    };
    const auto note = [] {
        return std::string(Script("{with login_panel {note.lbl get text_token}}").Sym().Str());
    };

    // The name that this machine had, but not the file which proves it
    Script("{profile_mgr set_username Kim}");
    Choose(session, "start_panel", "online");
    session.UntilScreen("login_screen");
    session.Until("the refusal", [&] { return title() == "name_refused"; });
    EXPECT_EQ(note(), "name_of_lost_id");
    session.Frames(10);
    session.TakePicture("name_of_lost_id");
    Script("{profile_mgr set_username \"\"}");
    session.Tap(0, kPadSouth);
    for (const auto& [name, reason] :
         {std::pair("kim", "name_refused_1"), {"The Admin", "name_refused_3"}, {"<b>", "name_refused_4"}}) {
        Answer(session, name);
        session.Until("the refusal", [&] { return title() == "name_refused"; });
        EXPECT_EQ(note(), reason);
        session.Frames(10);
        session.TakePicture(reason);
        session.Tap(0, kPadSouth);
    }
    Answer(session, "Robin");
    session.UntilScreen("online_screen");
    Choose(session, "online_panel", "change_name");
    session.UntilScreen("login_screen");
    Answer(session, " Admin"); // which the game itself refuses
    session.Until("the refusal", [&] { return title() == "name_refused"; });
    session.Frames(10);
    Choose(session, "login_panel", "not_now");
    session.UntilScreen("online_screen");
    Choose(session, "online_panel", "change_name");
    session.UntilScreen("login_screen");
    Answer(session, " Redbreast"); // behind the old name
    session.UntilScreen("online_screen");
    EXPECT_EQ(ThePlatformMgr.GetUsername(), "Robin Redbreast");
    const Neighbour second(session, *lobby, "Robin Redbreasts");
    Choose(session, "online_panel", "change_name");
    session.UntilScreen("login_screen");
    Answer(session, "s");
    session.Until("the refusal", [&] { return title() == "name_refused"; });
    session.Frames(10);
    session.Tap(0, kPadSouth);
    Answer(session, "y");
    session.UntilScreen("online_screen");
    EXPECT_EQ(ThePlatformMgr.GetUsername(), "Robin Redbreasty");

    Choose(session, "online_panel", "friends");
    session.UntilScreen("friends_screen");
    lobby.reset();
    session.UntilScreen("login_screen");
    session.Until("the message", [&] { return title() == "server_silent"; });
    session.Frames(10);
    session.TakePicture("server_silent");
    lobby.emplace();
    session.Tap(0, kPadSouth);
    session.UntilScreen("online_screen");

    // The server goes while it is asked for another name.
    Choose(session, "online_panel", "change_name");
    session.UntilScreen("login_screen");
    session.Until("the keyboard", [] { return TheVirtualKeyboard.IsShown(); });
    lobby.reset();
    Answer(session, "er");
    session.Until("the message", [&] { return title() == "server_silent"; });
    lobby.emplace();
    session.Tap(0, kPadSouth);
    session.UntilScreen("online_screen");
}

// The options say who the player is, so the game looks for the server by itself.
TEST(Online, AScoreWaitsForAServerThatIsGone) {
    Lobby::Name();
    Session session;
    session.mExpectsNotices = true;
    Script("{profile_mgr set_username Robin}");
    session.Until("the failure", [] { return Vessary.State() == VessaryGateway::kLoginFailed; });
    session.Play("gaslight", {{"guitar"}});
    session.UntilSongMs(100);
    TheRovuUserMgr->GetUserFromSlot(0)->SetAutoplay(false); // as far as the profile knows
    session.Until("the message", [] { return TheUIEventMgr->CurrentEvent() == "submit_error"; });
    session.Frames(120);
    session.TakePicture("submit_error");
    session.Tap(0, kPadSouth);
    session.Until("the answer", [] { return TheUIEventMgr->CurrentEvent().Null(); });
    session.Frames(120);

    Lobby lobby;
    session.Tap(0, kPadSouth);
    session.UntilScreen("song_select_screen");
    Script("{ui goto_screen start_screen}");
    session.Until("the sign-in", [] { return Vessary.State() == VessaryGateway::kLoggedIn; });
    session.Frames(60);
    ExpectOnTheBoard(session, "Robin");
}

TEST(Online, TwoSmallBoardsShowTheirOwnSongs) {
    Session session;
    Script("{profile_mgr set_default_lb_type 2}"); // of this machine
    std::vector<V6MiniLeaderboardDisplay*> boards;
    for (const auto& [song, score] : {std::pair("gaslight", 1000), {"lanterns", 2000}}) {
        const int id = TheSongMgr->GetSongIDFromShortName(song);
        TheProfileMgr.GetProfile()->GetSongStatusMgr().UpdateSong(id, kScoreGuitar, score, kDifficultyHard, 1,
                                                                  3, false);
        Script(MakeString("{{new MiniLeaderboardDisplay board_of_%s} set_type default}", song));
        boards.push_back(
            ObjectDir::sMainDir->Find<V6MiniLeaderboardDisplay>(MakeString("board_of_%s", song)));
        boards.back()->Update();
        boards.back()->UpdateLeaderboard(song, kScoreGuitar);
    }
    const UIList* const list = FromLook<UIList>(*boards[0], "leaderboard");
    ASSERT_TRUE(list);
    for (const int board : {0, 1, 0}) {
        boards[board]->DrawShowing();
        const auto& rows = dynamic_cast<const MiniLeaderboardProvider&>(*list->GetListState().Provider());
        EXPECT_EQ(rows.mRows.at(0).mScore, 1000 * (board + 1));
    }
}

TEST(Online, AScoreThatTheServerRefusesHoldsUpNoOther) {
    Lobby::Name();
    Session session;
    Lobby lobby;
    SignIn(session);
    const int song = TheSongMgr->GetSongIDFromShortName("gaslight");
    SongStatusMgr& scores = TheProfileMgr.GetProfile()->GetSongStatusMgr();
    for (const auto& [type, players] : {std::pair(kScoreDrum, 0), {kScoreBass, 1}, {kScoreGuitar, 1}})
        scores.UpdateSong(song, type, 1000, kDifficultyHard, players, 3, false);
    for (int occasion = 0; occasion < 2; ++occasion) {
        scores.UpdateLeaderboards();
        session.Frames(60);
        EXPECT_FALSE(lobby.HasScore("gaslight", kScoreDrum)) << "which nobody has played";
        EXPECT_TRUE(lobby.HasScore("gaslight", kScoreBass));
        EXPECT_TRUE(lobby.HasScore("gaslight", kScoreGuitar));
    }
    const auto& results = scores.GetSongStatus(song)->mResults;
    EXPECT_TRUE(results[kScoreDrum].mNeedsUpload);
    EXPECT_FALSE(results[kScoreGuitar].mNeedsUpload);
    EXPECT_EQ(Vessary.State(), VessaryGateway::kLoggedIn);
}

TEST(Online, TheServiceHearsHowFarAPlayerHasCome) {
    Lobby::Name();
    Session session;
    AccomplishmentProgress& progress = TheProfileMgr.GetProfile()->AccessAccomplishmentProgress();
    progress.SendHardCoreStatusUpdateToVessary();
    session.Frames(30);
    EXPECT_TRUE(progress.IsHardCoreStatusUpdatePending()) << "there is no server yet";
    Lobby lobby;
    SignIn(session);
    session.Frames(60);
    EXPECT_FALSE(progress.IsHardCoreStatusUpdatePending());
}

TEST(Online, QuittingDoesNotWaitForASilentServer) {
    Lobby::Name();
    std::optional<Session> session(
        std::in_place, Session::Machine{.mAddress = "127.0.77.1", .mInRealTime = true}); // in real time
    Script("{profile_mgr set_username Robin}");
    session->Until("an attempt", [] { return TheServer.IsLoggingIn(); });
    session->Frames(30);
    const auto start = std::chrono::steady_clock::now();
    session.reset();
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(3));
}

TEST(Online, QuittingDoesNotWaitForAServerThatDiedWithoutAWord) {
    Lobby::Name();
    std::optional<Lobby> lobby(std::in_place);
    std::optional<Session> session(
        std::in_place, Session::Machine{.mAddress = "127.0.77.2", .mInRealTime = true}); // in real time
    Script("{profile_mgr set_username Robin}");
    session->Until("the sign-in", [] { return TheServer.IsConnected(); });
    lobby.reset();
    const auto start = std::chrono::steady_clock::now();
    session.reset();
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(3));
}

TEST(Online, ADeadServerHoldsUpNobodyWhoGoesHome) {
    Lobby::Name();
    Session session;
    std::optional<Lobby> lobby(std::in_place);
    SignIn(session);
    OpenBand(session);
    lobby.reset();
    TheNetSession->StartGame(); // which the server is told
    session.Until("the game", [] { return TheNetSession->IsInGame(); });
    LocalUser* const player = TheNetSession->GetLocalHost();
    TheNetSession->Clear();
    Script("{gamemode set_mode qp_coop}");
    TheNetSession->Reset(player, true);
    session.Frames(60);
    EXPECT_EQ(TheNetSession->GetState(), NetSession::kInSession);
}

// What is told of it meanwhile must not keep the others from finding it.
TEST(Online, ABandIsFoundAgainOnceItsHostIsBack) {
    Lobby::Name();
    Session session;
    Lobby lobby;
    SignIn(session);
    OpenBand(session);
    TheNetSession->GetSettings().SetPublic(true);
    const auto isFound = [&] { return lobby.HasBand(TheNetSession->GetSettings().ModeID()); };
    session.Until("the band", isFound);

    Vessary.ForceLogout();
    session.Until("its end", [&] { return !isFound(); });
    session.Until("the sign-in", [] { return TheServer.IsConnected(); });
    session.Until("the band again", [&] {
        TheNetSession->UpdateSettings();
        return isFound();
    });

    // A host who is back, from another address, before the server has missed him may have ended a game
    // meanwhile.
    lobby.TakeBandsToPlay(TheNetSession->GetSettings().ModeID());
    EXPECT_FALSE(isFound());
    TheNetSession->Offer(ServerStatusChangedMsg(true));
    session.Until("the band after the game", isFound);
}

TEST(Online, FriendsFindEachOtherByCodeAndInviteEachOther) {
    Lobby::Name();
    Session session;
    Lobby lobby;
    SignIn(session);
    Neighbour kim(session, lobby, "Kim");
    const unsigned robin = TheServer.GetPlayerID(0);

    Choose(session, "online_panel", "friends");
    session.UntilScreen("friends_screen");
    session.Frames(30);
    session.TakePicture("no_friends");
    session.Tap(0, kPadNorth);
    Answer(session, Invitations::MakeDashed(Invitations::CodeOfPlayer(kim.mID).c_str()).c_str());
    session.Frames(30);
    EXPECT_TRUE(Script("{friends_panel get pending}").Int()) << "until she has answered";
    EXPECT_STREQ(Script("{friends_provider get_friend_nickname 0}").Str(), "Kim");
    session.TakePicture("pending");
    kim.AddFriend(robin);
    session.Until("the list of friends", [] {
        return !Script("{friends_panel get pending}").Int() &&
               Script("{friends_provider get_friends_count}").Int() == 1;
    });
    EXPECT_STREQ(Script("{friends_provider get_friend_nickname 0}").Str(), "Kim");
    session.TakePicture("friends");
    Script("{invitations send_friendlist_changed}");
    session.Until("the service to know",
                  [] { return TheProfileMgr.GetProfile()->GetUploadFriendsToken() != 0; });
    session.Tap(0, kPadSouth);
    session.Frames(30);
    session.TakePicture("friend");
    Choose(session, "friends_panel", "part_with_friend");
    session.Frames(60);
    EXPECT_EQ(Script("{friends_provider get_friends_count}").Int(), 0);
    kim.AddFriend(robin);
    Script(MakeString("{invitations add_friend \"%s\"}", Invitations::CodeOfPlayer(kim.mID).c_str()));
    session.Until("the friend again",
                  [] { return Script("{friends_provider get_friends_count}").Int() == 1; });
    session.Tap(0, kPadEast);
    session.UntilScreen("online_screen");

    Choose(session, "online_panel", "invitations");
    session.UntilScreen("messages_screen");
    session.Frames(30);
    session.TakePicture("no_invitations");
    const DataArray& modes = *SystemConfig("gamemode", "modes");
    for (int i = 2; i < modes.Size(); ++i) { // the first one names every switch
        const Symbol mode = modes.Array(i)->Sym(0);
        if (!modes.Array(i)->FindArray("online_play_required")) continue;
        kim.Invite(robin, MakeString("%s;4660", mode));
        session.Frames(30);
        if (mode == "qp_online") session.TakePicture("invited");
        session.Until(std::string("the invitation to ") + mode.Str(),
                      [=] { return Script("{messaging_provider get_mode 0}").Sym() == mode; });
    }
    EXPECT_EQ(Script("{messaging_provider get_messages_count}").Int(), 1) << "the last one counts";
    session.Frames(30);
    session.TakePicture("invitations");
    EXPECT_STREQ(Script("{messaging_provider get_gid 0}").Str(), "4660");
    session.Tap(0, kPadSouth);
    session.Frames(30);
    session.TakePicture("invitation");
    Choose(session, "messages_panel", "refuse_invitation");
    session.Frames(60);
    EXPECT_EQ(Script("{messaging_provider get_messages_count}").Int(), 0);

    // Those who have answered, and those who haven't
    std::list<Neighbour> others;
    for (const char* name : {"(Nora)", "Max", "Élodie"}) {
        const unsigned id = others.emplace_back(session, lobby, name).mID;
        Script(MakeString("{invitations add_friend \"%s\"}", Invitations::CodeOfPlayer(id).c_str()));
        session.Frames(60);
    }
    const auto count = [&](const char* whom) {
        Script(MakeString("{friends_provider enumerate_%s}", whom));
        session.Frames(60);
        return Script("{friends_provider get_friends_count}").Int();
    };
    EXPECT_EQ(count("friends"), 1);
    EXPECT_EQ(count("pending"), 3);
    const auto name = [](int row) {
        return std::string(Script(MakeString("{friends_provider get_friend_nickname %d}", row)).Str());
    };
    EXPECT_EQ(name(0) + name(1) + name(2), "ÉlodieMax(Nora)");

    // Whoever is invited while the last invitation is on its way gets one, too.
    const std::vector<unsigned> invited = {kim.mID, others.front().mID};
    others.front().AddFriend(robin);
    EXPECT_EQ(count("friends"), 2);
    for (const int row : {0, 1}) Script(MakeString("{friends_provider invite_friend %d}", row));
    session.Frames(60);
    for (const unsigned player : invited) EXPECT_EQ(lobby.CountLetters(player), 1u) << player;
    Script("{invitations clear_all_friends}");
    session.Frames(60);
    EXPECT_EQ(count("friends"), 0);
    EXPECT_EQ(count("pending"), 0);
}

TEST(Online, WhoOpensABandSeesThatTheServerIsSilent) {
    Lobby::Name();
    Session session;
    std::optional<Lobby> lobby(std::in_place);
    SignIn(session);
    OpenBand(session);
    const auto isWaiting = [] { return Script("{network_busy_panel is_up}").Int() != 0; };
    session.Frames(60);
    EXPECT_FALSE(isWaiting());
    session.Tap(0, kPadEast);
    session.Until("the place to be free", [] { return TheNetSession->NumUsers() == 0; });
    lobby.reset();
    session.Tap(0, kPadSouth);
    session.Until("the lamps", isWaiting);
    session.TakePicture("band_waits_for_server");
    session.Tap(0, kPadEast);
    session.Until("the end of that", [&] { return !isWaiting(); });
    EXPECT_FALSE(TheNetSession->IsBusy());
}

// Also while the server doesn't answer, or another player sits there already.
TEST(Online, WhoComesToTheKeyboardAndGoesAtOnceLeavesALobbyThatListens) {
    Lobby::Name();
    MenuVisit session;
    std::optional<Lobby> lobby(std::in_place);
    session.UseKeyboard();
    SignIn(session);
    Script("{gamemode set_mode qp_online}");
    session.GotoScreen("matchmaking_screen");
    session.UntilScreen("matchmaking_screen");
    session.Frames(30);
    const auto comeAndGo = [&](int frames) {
        session.Keys({SDL_SCANCODE_F2});
        session.Frames(frames);
        session.Keys({SDL_SCANCODE_F2});
        session.Frames(120);
        EXPECT_FALSE(Script("{network_busy_panel is_up}").Int());
        EXPECT_FALSE(TheNetSession->IsBusy());
    };
    comeAndGo(1);
    session.Join(0);
    for (int frames = 1; frames < 12; frames += 2) {
        comeAndGo(frames);
        EXPECT_EQ(TheNetSession->NumUsers(), 1) << frames;
    }
    session.Tap(0, kPadEast);
    session.Until("the place to be free", [] { return TheNetSession->NumUsers() == 0; });
    lobby.reset();
    comeAndGo(90);
    session.Tap(0, kPadEast);
    session.UntilScreen("online_screen");
}

TEST(Online, TheKeysOfTheLobbySearchAndGiveUp) {
    Lobby::Name();
    Session session;
    Lobby lobby;
    SignIn(session);
    OpenBand(session);
    const auto isFinding = [] { return Script("{matchmaker is_finding}").Int() != 0; };
    session.Tap(0, kPadNorth);
    session.Frames(5);
    EXPECT_TRUE(isFinding());
    const auto hint = [] { return Script("{with matchmaking_panel {hint.lbl get text_token}}").Sym(); };
    EXPECT_EQ(hint(), "lobby_finding");
    session.Frames(780);
    EXPECT_EQ(hint(), "lobby_found_nobody") << "who may be looking with the same instrument";
    session.Tap(0, kPadNorth);
    session.Frames(5);
    EXPECT_FALSE(isFinding());

    Neighbour kim(session, lobby, "Kim");
    const uint32_t band = kim.OpenBand(); // where nobody answers
    NetSearchResult result;
    result.mData.mGatheringID = band;
    result.mData.mHostPlayerID = kim.mID;
    TheNetSession->Join(&result);
    session.Until("the attempt", [] { return TheNetSession->IsJoining(); });
    session.Frames(30);
    session.Tap(0, kPadEast);
    session.Frames(5);
    EXPECT_FALSE(TheNetSession->IsBusy());
    EXPECT_EQ(session.Screen(), "matchmaking_screen");
    session.Tap(0, kPadSouth);
    session.Until("a session of one's own",
                  [] { return TheNetSession->GetState() == NetSession::kInSession; });
}

// Three have a band, and a fourth controller has no place in it.
TEST(Online, ABystanderEndsNoBandUnaskedAndItEndsForEverybodyHere) {
    Lobby::Name();
    MenuVisit session;
    Lobby lobby;
    SignIn(session);
    OpenBand(session);
    const int kit = session.Plug(PadKind::Drums, PadSource::Instrument);
    const int second = session.Plug(PadKind::Guitar, PadSource::Instrument);
    for (const int pad : {kit, second}) session.Join(pad);
    const int bystander = session.Plug(PadKind::Guitar, PadSource::Instrument);
    session.Tap(0, kPadNorth);
    session.Frames(5);
    EXPECT_TRUE(Script("{matchmaker is_finding}").Int());
    for (const bool leaves : {false, true}) {
        session.Tap(bystander, kPadEast);
        session.Frames(30);
        EXPECT_EQ(TheUIEventMgr->CurrentEvent(), "abandon_band");
        EXPECT_EQ(TheNetSession->NumUsers(), 3);
        session.Taps(bystander, {leaves ? kPadUp : kPadDown, kPadSouth});
        session.Frames(60);
    }
    session.UntilScreen("online_screen");
    EXPECT_EQ(TheNetSession->NumUsers(), 0);
    EXPECT_FALSE(TheNetSession->IsBusy());
}

TEST(Online, ARankedDuellistChoosesAPartAndLooksForSomebody) {
    Lobby::Name();
    MenuVisit session;
    Lobby lobby;
    session.UseKeyboard();
    SignIn(session);
    Choose(session, "online_panel", "find_ranked_opponent");
    session.Frames(30);
    Choose(session, "online_panel", "expert");
    session.UntilScreen("matchmaking_screen");
    session.Keys({SDL_SCANCODE_F2});
    session.Frames(30);
    EXPECT_EQ(TheRovuUserMgr->GetNumParticipants(), 0) << "the other place is for somebody elsewhere";
    session.Tap(0, kPadSouth);
    session.Until("the session", [] { return TheNetSession->GetState() == NetSession::kInSession; });
    session.Frames(30);
    session.TakePicture("choose_part");
    const RovuUser* const robin = TheRovuUserMgr->GetUserFromSlot(0);
    ASSERT_TRUE(robin);
    EXPECT_EQ(robin->GetTrackType(), kTrackNone);
    session.Tap(0, kPadDown);
    session.Tap(0, kPadSouth);
    session.Until("the part", [robin] { return robin->GetTrackType() == kTrackBass; });
    session.Frames(30);
    for (const char* const place : {"slot0", "slot1"})
        EXPECT_EQ(Shown("matchmaking_panel", {place, "heading.lbl"}), "Bass") << place;

    const auto isFinding = [] { return Script("{matchmaker is_finding}").Int() != 0; };
    EXPECT_FALSE(isFinding());
    session.Tap(0, kPadSouth);
    session.Until("the search", isFinding);
    session.Frames(60);
    session.TakePicture("looking_for_opponent");
    session.Tap(0, kPadSouth);
    session.Until("its end", [&] { return !isFinding(); });
    session.Tap(0, kPadSouth);
    session.Until("another search", isFinding);

    session.Tap(0, kPadEast);
    EXPECT_EQ(robin->GetTrackType(), kTrackNone) << "the part is given back first";
    EXPECT_FALSE(isFinding()) << "for an opponent on that part";
    session.Frames(30);
    session.Tap(0, kPadEast);
    session.Until("the place to be free", [] { return !TheRovuUserMgr->GetUserFromSlot(0); });
    session.Frames(30);
    EXPECT_EQ(Shown("matchmaking_panel", {"slot1", "heading.lbl"}), "Anything") << "as before";
    session.Tap(0, kPadEast);
    session.UntilScreen("online_screen");
}

TEST(Online, AnInvitationToABandThatIsGoneOrSilentLeadsBack) {
    Lobby::Name();
    Session session;
    Lobby lobby;
    PadsSetKind(0, PadKind::Guitar);
    SignIn(session);
    Neighbour kim(session, lobby, "Kim");
    kim.AddFriend(TheServer.GetPlayerID(0));
    Script(MakeString("{invitations add_friend \"%s\"}", Invitations::CodeOfPlayer(kim.mID).c_str()));
    session.Frames(60);
    const auto accept = [&](const char* invitation) {
        kim.Invite(TheServer.GetPlayerID(0), invitation);
        session.Frames(30);
        Choose(session, "online_panel", "invitations");
        session.UntilScreen("messages_screen");
        session.Frames(30);
        session.Tap(0, kPadSouth);
        session.Frames(10);
        Choose(session, "messages_panel", "accept_invitation");
    };
    accept("qp_online;4660");
    session.Until("the message", [] { return TheUIEventMgr->CurrentEvent() == "error_message"; });
    session.Frames(60);
    session.TakePicture("band_gone");
    session.Tap(0, kPadSouth);
    session.Until("the answer", [] { return TheUIEventMgr->CurrentEvent().Null(); });
    session.GotoScreen("online_screen");
    session.UntilScreen("online_screen");

    accept(MakeString("qp_online;%u", kim.OpenBand()));
    session.UntilScreen("finding_screen");
    const auto joins = [] { return TheNetSession->IsJoining(); };
    session.Until("the attempt", joins);
    session.Until("its end", [] { return Script("{with finding_panel {next.lst get showing}}").Int() != 0; });
    EXPECT_EQ(Script("{with finding_panel {note.lbl get text_token}}").Sym(),
              "finding_presence_cannot_connect");
    session.Frames(10);
    session.TakePicture("band_silent");

    Choose(session, "finding_panel", "try_again");
    session.Until("another attempt", joins);
    session.Frames(30);
    session.Tap(0, kPadEast);
    session.UntilScreen("online_screen");
    EXPECT_TRUE(TheNetSession->IsDisabled());

    accept(MakeString("qp_online;%u", kim.OpenBand()));
    session.UntilScreen("finding_screen");
    session.GotoScreen("online_screen"); // as after a lost connection
    session.UntilScreen("online_screen");
    EXPECT_FALSE(Script("{ui get_invite_accepted}").Int()) << "another way into a band is no way to that one";
    OpenBand(session);
}

} // namespace
