// Whatever is started over is as new: at the same moments of a song, every object shows what it showed the
// first time, whatever has happened in between.
#include "tests/Script.h"
#include "tests/flow/Hud.h"
#include "tests/flow/Session.h"
#include "tests/flow/Survey.h"

#include "core/Msg.h"
#include "core/Rand.h"
#include "game/Game.h"
#include "game/GameMode.h"
#include "game/GemPlayer.h"
#include "meta/songselect/MetaPerformer.h"
#include "render/Dir.h"

#include <gtest/gtest.h>

#include <fnmatch.h>

#include <cmath>
#include <set>

namespace {

// What may differ, as patterns of "object.property": in the whole song, or until a moment of it.
constexpr struct {
    const char *mPattern, *mReason;
    float mUntilMs = 1e30f;
} kMayDiffer[] = {
    {"*.stats_finalized", "it counts for players of other machines alone, and once the song has ended"},
    {"*/sparks.part.*_color_*", "each burst sets them"},
    {"*/sparks.ml.trans", "each burst sets it"},
    {"*_?-eye.mesh.*", "eyes wander by chance, from where they have looked"},
    {"*_?-*lid.mesh.*", "lids follow the eyes"},
    {"*.retract_trig", "it is looked up when it is first needed"},
    {"*/crash_halo.mat.alpha", "it pulses from the first fill on, and is seen in fills alone"},
    {"*CrowdFader.level", "it falls silent before the song begins", 0},
    {"channel *.volume", "as the crowd's fader", 0},
    {"*.auto_play", "who plays by himself begins with the song", 0},
    {"*/scroller.trans.*", "nothing hangs on it before the song", 0},
    {"*/rails.mat.alpha", "the beat pulses on from the song before; the first time it begins with the notes",
     0},
    {"*/energy_halo.mat.alpha", "as the rails", 0},
    {"*/now_bar.mat.alpha", "as the rails", 0},
    {"*/crowd.mesh.local_xfm.z", "as the rails", 0},
    {"*/venue.cam.local_xfm.*", "a hand holds it; which shot it is must be the same", 0},
    {"*.spot.sphere.*", "bounds that are fitted again may be a little wider"},
};

class Anew : public testing::Test {
protected:
    void StartSong(const char* song, const std::vector<Session::Member>& band, const char* mode = nullptr) {
        mGame.StartLoading(song, band, mode);
    }

    // The first time
    void Watch() {
        UntilTheIntro();
        for (const float ms : kMomentsMs) {
            UntilSongMs(ms);
            for (int frame = 0; frame < 3; ++frame) {
                if (frame > 0) Frame();
                mFirst[ms].push_back(Survey::Take());
            }
        }
    }

    void ExpectAsNew(const std::string& way) {
        UntilTheIntro();
        for (const float ms : kMomentsMs) {
            UntilSongMs(ms);
            Frame();
            const std::vector<Survey::Difference> differences = Survey::Take().DifferencesFrom(mFirst[ms]);
            for (const auto& [property, first, now] : differences)
                if (!MayDiffer(property, ms) && mReported.insert(property).second)
                    ADD_FAILURE() << "after " << way << ", at " << ms << " ms, " << property << " is " << now
                                  << ", the first time " << first;
        }
    }

    void StartOver() {
        mGame.Tap(0, kPadStart);
        mGame.UntilScreen("pause_screen");
        mGame.Frames(70);
        mGame.Tap(0, kPadDown);
        mGame.Tap(0, kPadSouth);
    }

    void Until(const char* what, const std::function<bool()>& hasCome) {
        mGame.Until(what, [&] {
            SeedByMoment();
            return hasCome();
        });
    }

    Session mGame;

private:
    static constexpr float kMomentsMs[] = {-500, 1000, 3000, 6000, 9000, 12000, 15000, 19000};

    // Chance says the same at the same moment of a song.
    static void SeedByMoment() {
        SeedRand(TheGame ? static_cast<int>(std::lround(TheGame->GetSongMs() * 60 / 1000)) : 0);
    }
    void Frame() {
        SeedByMoment();
        mGame.Frames();
    }
    void UntilTheIntro() {
        Until("the intro", [] { return TheGame && !TheGame->IsWaiting() && TheGame->GetSongMs() < 0; });
    }
    void UntilSongMs(float ms) {
        Until("the moment", [=] { return TheGame->GetSongMs() >= ms; });
    }

    static bool MayDiffer(const std::string& property, float ms) {
        return std::ranges::any_of(kMayDiffer, [&](const auto& each) {
            return ms < each.mUntilMs && fnmatch(each.mPattern, property.c_str(), 0) == 0;
        });
    }

    std::map<float, std::vector<Survey>> mFirst;
    std::set<std::string> mReported;
};

const std::vector<Session::Member> kBand = {{"guitar"}, {"drum"}, {"vocals"}, {"bass"}};

Player& Playing(const char* part) {
    for (Player* const player : TheGame->GetActivePlayers())
        if (player->GetUser()->GetTrackSym() == part) return *player;
    throw std::runtime_error("nobody plays that part");
}

// Until it is over, and past what it has brought
void PlayAgain(Session& game) {
    game.UntilScreen("results_screen");
    game.Frames(150);
    Script("{with results_panel {next.lst set_selected play_again}}");
    game.Tap(0, kPadSouth);
}

void Deploy(Player& player) {
    player.Send(Message("fill_rovu_energy"));
    player.Send(Message("deploy_if_possible"));
}

TEST_F(Anew, ASongThatIsStartedOver) {
    StartSong("gaslight", kBand);
    Watch();
    StartOver();
    ExpectAsNew("a few notes");

    Player& guitarist = Playing("guitar");
    Deploy(guitarist);
    mGame.Frames(40);
    StartOver();
    ExpectAsNew("running energy");

    Playing("bass").Send(Message("fail"));
    mGame.Frames(60);
    StartOver();
    ExpectAsNew("a failure");

    Playing("vocals").Send(Message("fail"));
    mGame.Frames(60);
    Deploy(guitarist);
    mGame.Frames(40);
    StartOver();
    ExpectAsNew("a rescue");
}

TEST_F(Anew, ASongThatIsStartedOverLate) {
    StartSong("gaslight", kBand);
    Watch();
    const Player &drummer = Playing("drum"), &guitarist = Playing("guitar");
    mGame.Until("a fill", [&] { return drummer.InFill(); });
    mGame.Frames(10);
    StartOver();
    ExpectAsNew("a fill");

    mGame.Until("the solo", [&] {
        return OnHud<RndDrawable>({"guitar", "track.grp"}).Showing() &&
               OnHud<RndDir>({"player_feedback_01"}).Find<RndDrawable>("solo.grp")->Showing();
    });
    mGame.Frames(30);
    StartOver();
    ExpectAsNew("a solo");

    mGame.Until("the big ending", [&] { return guitarist.InCoda(); });
    mGame.Frames(30);
    StartOver();
    ExpectAsNew("the big ending");

    PlayAgain(mGame);
    ExpectAsNew("a won song");
}

TEST_F(Anew, ASongThatWasLost) {
    StartSong("gaslight", kBand);
    Watch();
    for (Player* const player : TheGame->GetActivePlayers()) player->SetAutoplay(false);
    mGame.Until("the end", [] { return ThePlayScreen->IsGameOver(); });
    PlayAgain(mGame);
    for (Player* const player : TheGame->GetActivePlayers()) player->SetAutoplay(true);
    ExpectAsNew("a lost song");
}

// Elsewhere for a while
void Visit(Session& game, const char* song, const std::vector<Session::Member>& band,
           const char* mode = "qp_coop") {
    game.StartLoading(song, band, mode);
    game.UntilScreen("play_screen");
    game.UntilSongMs(4000);
}

// One section on one's own, slowly
void Practise(Session& game) {
    game.StartBand({{"bass"}});
    TheGameMode->SetMode("practice");
    static_cast<QuickplayPerformer*>(MetaPerformer::Current())->SetSongs({"gaslight"});
    game.GotoScreen("practice_screen");
    game.UntilScreen("section_screen");
    game.Frames(15);
    for (const char* const choice : {"sel_section.lst set_selected 2", "sel_section.lst set_selected 2",
                                     "how.lst set_selected 4", "how.lst set_selected 3"}) {
        Script(std::string("{with section_panel {") + choice + "}}");
        game.Frames(15);
        game.Tap(0, kPadSouth);
        game.Frames(20);
    }
    game.UntilScreen("practice_screen");
    game.Frames(600);
}

void Leave(Session& game) {
    game.Tap(0, kPadStart);
    game.UntilScreen("pause_screen");
    game.Frames(70);
    Script("{pause_screen leave_song}");
    game.UntilScreen("song_select_screen");
    game.Frames(30);
}

TEST_F(Anew, ASongAfterOthers) {
    StartSong("gaslight", kBand, "qp_coop");
    Watch();
    Leave(mGame);
    const auto again = [&](const char* way) {
        Leave(mGame);
        StartSong("gaslight", kBand, "qp_coop");
        ExpectAsNew(way);
        Leave(mGame);
    };
    Visit(mGame, "gaslight", {{"drum"}});
    again("another band");
    Visit(mGame, "lanterns", kBand);
    again("another town");
    Visit(mGame, "gaslight", {{"guitar"}, {"guitar"}}, "h2h_score_duel_local");
    again("a duel");
    Visit(mGame, "gaslight", {{"guitar"}, {"guitar"}}, "h2h_turns_local");
    again("a duel with turns");
    Visit(mGame, "gaslight", {{"vocals"}, {"vocals"}}, "h2h_score_duel_local");
    again("a sung duel");
    Practise(mGame);
    again("practice");
}

TEST_F(Anew, TheNextSongOfASet) {
    StartSong("gaslight", kBand, "qp_coop");
    Watch();
    Leave(mGame);
    mGame.StartBand(kBand);
    static_cast<QuickplayPerformer*>(MetaPerformer::Current())->SetSongs({"lanterns", "gaslight"});
    mGame.GotoScreen("play_screen");
    mGame.UntilScreen("play_screen");
    mGame.UntilSongMs(4000);
    Playing("guitar").Send(Message("win"));
    mGame.UntilScreen("results_screen");
    mGame.Frames(150);
    Script("{with results_panel {next.lst set_selected next_song}}");
    mGame.Tap(0, kPadSouth);
    Until("the next song", [] { return MetaPerformer::Current()->Song() == "gaslight"; });
    ExpectAsNew("the song before");
}

} // namespace
