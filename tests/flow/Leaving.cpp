// Somebody leaves a band in the midst of a song, and takes everything along: for the others it goes on as if
// it were theirs alone.
#include "tests/flow/Hud.h"
#include "tests/flow/Machines.h"
#include "tests/flow/Meeting.h"

#include "beatmatch/MasterAudio.h"
#include "beatmatch/TimeConversion.h"
#include "game/Game.h"
#include "game/Player.h"
#include "game/Ruza.h"
#include "game/SongDB.h"
#include "net/NetSession.h"
#include "render/Group.h"
#include "synth/Stream.h"
#include "tests/Script.h"
#include "track/TrackDir.h"
#include "track/TrackWidget.h"

#include <gtest/gtest.h>

#include <unistd.h>

#include <algorithm>
#include <array>
#include <stdexcept>

namespace {

struct State {
    const char* mName;
    float mFromMs;
    void (*mBring)(Session& session, Player& player, Player& friendly);
};

void Nothing(Session&, Player&, Player&) {}

void Fail(Session& session, Player& player, Player&) {
    player.Send(Message("fail"));
    session.Frames(90);
}

constexpr State kStates[] = {
    {"playing", 12000, Nothing},
    {"in danger", 12000,
     [](Session& session, Player& player, Player&) {
         player.SetAutoplay(false);
         session.Until("danger", [&] { return player.GetCrowd().GetExcitement() <= kExcitementBad; });
     }},
    {"failed", 12000, Fail},
    {"returning", 12000,
     [](Session& session, Player& player, Player& friendly) {
         Fail(session, player, friendly);
         player.Save(friendly.GetUser());
     }},
    {"with energy", 12000,
     [](Session&, Player& player, Player&) {
         player.SetEnergy(1);
         player.DeployRovuEnergyIfPossible();
     }},
    {"in a phrase of all", 43000,
     [](Session& session, Player&, Player&) {
         const RndGroup& card = OnHud<RndGroup>({"ending_bonus", "card.grp"});
         session.Until("the phrase", [&] { return card.Showing(); });
         session.Frames(30);
     }},
    {"in a solo", 78000,
     [](Session& session, Player&, Player&) {
         session.Until("the solo", [] {
             return OnHud<RndGroup>({"player_feedback_01", "solo.grp"}).Showing();
         });
         session.Frames(60);
     }},
};

// Of the parts that a player has in the song's sound
bool IsHeard(const Player& player) {
    std::vector<int> channels;
    TheGame->GetAudio()->FillChannelList(channels, player.GetTrackNum());
    Stream& sound = *TheGame->GetAudio()->GetStream();
    return !channels.empty() &&
           std::ranges::all_of(channels, [&](int each) { return sound.ChannelFaders(each).GetVal() > -12; });
}

TEST(Leaving, WhoeverGoesTakesEverythingAlong) {
    Session session;
    for (const State& state : kStates) {
        SCOPED_TRACE(state.mName);
        session.Play("gaslight", {{"guitar"}, {"drum"}, {"bass"}});
        Script("{func video_postproc_signal ($look) {set $film_look $look}}");
        Script("{set $film_look ''}");
        session.UntilSongMs(500);
        TheGame->Jump(state.mFromMs, true);
        session.UntilSongMs(state.mFromMs + 1000);
        Player &leaver = *TheGame->GetActivePlayers()[0], &drummer = *TheGame->GetActivePlayers()[1],
               &bassist = *TheGame->GetActivePlayers()[2];
        state.mBring(session, leaver, drummer);
        for (Player* const other : {&drummer, &bassist}) other->SetEnergy(1);
        const bool energyRuns = leaver.GetEnabledState() != kPlayerFailed;
        if (energyRuns) bassist.DeployRovuEnergyIfPossible();
        session.Frames(20);
        const RndGroup& hint = OnHud<RndGroup>({"popup_help_03", "card.grp"});

        leaver.Send(Message("remote_user_left", static_cast<Yrn::Object*>(leaver.GetUser())));
        session.Frames(60);
        session.TakePicture(std::string("left_") + state.mName);
        EXPECT_FALSE(hint.Showing());
        EXPECT_NE(Script("{do $film_look}").Sym(), "crowd_good_to_bad");
        EXPECT_EQ(bassist.IsDeployingRovuEnergy(), energyRuns);
        EXPECT_EQ(bassist.GetRovu()->EnergyMultiplier(), energyRuns ? 2 : 1);
        EXPECT_TRUE(IsHeard(leaver)) << "the song has that part";
        const RndGroup& card = OnHud<RndGroup>({"ending_bonus", "card.grp"});
        EXPECT_FALSE(card.Showing());
        session.Until("the next phrase of all", [&] { return card.Showing(); });
        TheGame->Jump(TickToMs(static_cast<float>(TheSongDB->GetCodaStartTick())) - 100, true);
        session.Until("the big ending", [&] { return bassist.InCoda(); });
        session.Frames(165);
        session.TakePicture(std::string("left_ending_") + state.mName);
        EXPECT_TRUE(OnHud<RndGroup>({"failed_feedback_01", "card.grp"}).Showing()) << "the road says it";
        for (const char* const widget : {"gem_green.wid", "gem_mash_0.wid"}) {
            EXPECT_FALSE(OnHud<TrackWidget>({"bass", widget}).Instances().empty()) << widget;
            EXPECT_TRUE(OnHud<TrackWidget>({"guitar", widget}).Instances().empty()) << widget;
        }
        EXPECT_FALSE(ThePlayScreen->IsGameOver());
        Script("{ui goto_screen start_screen}");
        session.UntilScreen("start_screen");
    }
}

// ---- Three at machines of their own, the last of whom fails

Player& PlayerOf(const char* name) {
    for (Player* const player : TheGame->GetActivePlayers())
        if (player->GetUser()->UserName() == std::string(name)) return *player;
    throw std::runtime_error(std::string(name) + " doesn't play");
}

// The others help at the same moment. Then the one who was saved fails once more, and is gone.
void HelpAFriend(int self, std::array<float, 2>& energies) {
    Session game({.mAddress = AddressOf(self + 2)});
    MeetAsThree(game, self);
    StartSong(game);
    Player& sam = PlayerOf("Sam");
    const auto untilSamIs = [&](EnabledState state) {
        game.Until("Sam's state", [&] { return sam.GetEnabledState() == state; });
    };
    if (self == 2) {
        sam.Send(Message("fail"));
        untilSamIs(kPlayerEnabled);
        sam.Send(Message("fail"));
        game.Frames(120);
        _exit(testing::Test::HasFailure());
    }
    Player& own = PlayerOf(self == 0 ? "Robin" : "Alex");
    own.SetEnergy(1);
    untilSamIs(kPlayerFailed);
    EXPECT_TRUE(own.DeployRovuEnergyIfPossible());
    untilSamIs(kPlayerSaved);
    game.Frames(60);
    energies[self] = own.GetEnergy();
    untilSamIs(kPlayerDisconnected);
    game.Frames(30);
    game.TakePicture("left_online_" + std::to_string(self));
    EXPECT_TRUE(IsHeard(sam));
    EXPECT_FALSE(own.GetRovu()->AnyoneSaveable());
}

TEST(Leaving, TwoSaveAFriendOnlineAndOneOfThemPays) {
    auto& energies = MakeShared<std::array<float, 2>>();
    EXPECT_TRUE(PlayInTurns({[&] { HelpAFriend(0, energies); }, [&] { HelpAFriend(1, energies); },
                             [&] { HelpAFriend(2, energies); }}));
    EXPECT_FLOAT_EQ(std::min(energies[0], energies[1]), 0.5f);
    EXPECT_FLOAT_EQ(std::max(energies[0], energies[1]), 1);
}

// The leader sends Sam away as the song begins to load, and each machine has to notice that by itself.
void LoadWithoutSam(int self) {
    Session game({.mAddress = AddressOf(self + 2)});
    MeetAsThree(game, self);
    ChooseSong(game);
    ChooseParts(game);
    if (self == 2) return game.UntilScreen("start_screen");
    if (self == 0) {
        game.Until("the players", [&] {
            if (game.Screen() == "part_screen") game.Tap(0, kPadSouth);
            return TheGame && !TheGame->GetActivePlayers().empty();
        });
        EXPECT_TRUE(TheGame->IsWaiting());
        TheNetSession->SendAway(PlayerOf("Sam").GetUser()->StationID());
    }
    game.UntilScreen("play_screen");
    game.UntilSongMs(3000);
    EXPECT_EQ(PlayerOf("Sam").GetEnabledState(), kPlayerDisconnected);
}

TEST(Leaving, WhoeverIsSentAwayAsASongLoadsIsMissedByAll) {
    EXPECT_TRUE(
        PlayInTurns({[] { LoadWithoutSam(0); }, [] { LoadWithoutSam(1); }, [] { LoadWithoutSam(2); }}));
}

} // namespace
