// Whatever is started over is as new: at the same moments of a song, every object shows what it showed the
// first time, whatever has happened in between.
#include "tests/flow/Hud.h"
#include "tests/flow/MenuVisit.h"
#include "tests/flow/Survey.h"

#include "core/MakeString.h"
#include "core/Msg.h"
#include "core/Rand.h"
#include "game/Game.h"
#include "game/GameMode.h"
#include "game/GemPlayer.h"
#include "game/SongDB.h"
#include "meta/songselect/MetaPerformer.h"
#include "render/Dir.h"

#include <cmath>
#include <map>

namespace {

Player& Playing(const char* part) {
    for (Player* const player : TheGame->GetActivePlayers())
        if (player->GetUser()->GetTrackSym() == part) return *player;
    throw std::runtime_error("nobody plays that part");
}

// Plays a guitar's part as it comes.
class Hands {
public:
    explicit Hands(int pad) : mPad(pad) {}

    void Play(const Player& player) {
        constexpr float kFrameMs = 1000.0f / 60, kReachMs = 100;
        const float now = TheGame->GetSongMs() + kFrameMs;
        const GameGemList& gems = TheSongDB->GetGemList(player.GetTrackNum());
        const int next = gems.ClosestMarkerIdxAtOrAfter(now - kFrameMs);
        if (next == -1 || gems.TimeAt(next) > now + kReachMs) return Rest();
        Hold(gems.GetGem(next).mSlots);
        if (gems.TimeAt(next) > now) return Strum(false);
        mUp = !mUp;
        Strum(true);
    }
    void Rest() {
        Hold(0);
        Strum(false);
    }

private:
    void Hold(unsigned lanes) const {
        constexpr JoypadButton kFrets[] = {kPadSouth, kPadEast, kPadNorth, kPadWest, kPadL1};
        for (int lane = 0; lane < 5; ++lane) PadsSetButton(mPad, kFrets[lane], lanes >> lane & 1);
    }
    void Strum(bool strums) const {
        PadsSetButton(mPad, kPadUp, strums && mUp);
        PadsSetButton(mPad, kPadDown, strums && !mUp);
    }

    const int mPad;
    bool mUp = false; // the bar's way
};

class Anew : public testing::Test {
protected:
    void StartSong(const char* song, const std::vector<Session::Member>& band, const char* mode = nullptr) {
        mGame.StartLoading(song, band, mode);
    }

    // The first time
    void Watch() {
        UntilTheIntro();
        WatchFrom(kMomentsMs[0]);
    }
    void WatchFrom(float fromMs) {
        for (const float ms : kMomentsMs) {
            if (ms < fromMs) continue;
            UntilSongMs(ms);
            for (int frame = 0; frame < 3; ++frame) {
                if (frame > 0) Frame();
                mFirst[ms].push_back(Survey::Take());
            }
        }
        mHands.Rest();
    }

    void ExpectAsNew(const std::string& way) {
        UntilTheIntro();
        ExpectAsNewFrom(way, kMomentsMs[0]);
    }
    void ExpectAsNewFrom(const std::string& way, float fromMs) {
        for (const float ms : kMomentsMs) {
            if (ms < fromMs) continue;
            UntilSongMs(ms);
            Frame();
            mComparison.ExpectAsNew(mFirst[ms], MakeString("after %s, at %.0f ms", way.c_str(), ms), ms);
        }
        mHands.Rest();
    }

    void Pause() {
        mHands.Rest();
        mGame.Tap(0, kPadStart);
        mGame.UntilScreen("pause_screen");
        mGame.Frames(70);
    }
    void StartOver() {
        Pause();
        mGame.Tap(0, kPadDown);
        mGame.Tap(0, kPadSouth);
    }

    void Until(const char* what, const std::function<bool()>& hasCome) {
        mGame.Until(what, [&] {
            BeforeFrame();
            return hasCome();
        });
    }

    void UntilTheIntro() {
        Until("the intro", [] { return TheGame && !TheGame->IsWaiting() && TheGame->GetSongMs() < 0; });
    }

    Session mGame;

private:
    static constexpr float kMomentsMs[] = {-500, 1000, 3000, 6000, 9000, 12000, 15000, 19000};

    // Chance says the same at the same moment of a song, and so does the one who plays by hand.
    void BeforeFrame() {
        SeedRand(TheGame ? static_cast<int>(std::lround(TheGame->GetSongMs() * 60 / 1000)) : 0);
        const bool plays = TheGame && TheGame->HasSongStarted() && TheGame->AllowInput();
        if (plays && !ThePlayScreen->IsGameOver()) mHands.Play(Playing("bass"));
    }
    void Frame() {
        BeforeFrame();
        mGame.Frames();
    }
    void UntilSongMs(float ms) {
        Until("the moment", [=] { return TheGame->GetSongMs() >= ms; });
    }

    Hands mHands{3};
    std::map<float, std::vector<Survey>> mFirst;
    Comparison mComparison;
};

const std::vector<Session::Member> kBand = {
    {"guitar"}, {"drum"}, {"vocals"}, {"bass", kDifficultyMedium, false}};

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

// Whoever has failed stays out after a pause, and the others play on.
TEST_F(Anew, ASongThatIsPaused) {
    const auto loseBassist = [&] {
        Until("some notes", [] { return TheGame->HasSongStarted() && TheGame->GetSongMs() >= 2000; });
        Playing("bass").Send(Message("fail"));
    };
    StartSong("gaslight", kBand);
    UntilTheIntro();
    loseBassist();
    WatchFrom(9000);
    StartOver();
    UntilTheIntro();
    loseBassist();
    Until("some notes", [] { return TheGame->GetSongMs() >= 4000; });
    Pause();
    mGame.Tap(0, kPadSouth);
    ExpectAsNewFrom("a pause", 9000);
}

TEST_F(Anew, ASongThatIsStartedOverLate) {
    StartSong("gaslight", kBand);
    Watch();
    const Player &drummer = Playing("drum"), &guitarist = Playing("guitar");
    Until("a fill", [&] { return drummer.InFill(); });
    mGame.Frames(10);
    StartOver();
    ExpectAsNew("a fill");

    Until("the solo", [&] {
        return OnHud<RndDrawable>({"guitar", "track.grp"}).Showing() &&
               OnHud<RndDir>({"player_feedback_01"}).Find<RndDrawable>("solo.grp")->Showing();
    });
    mGame.Frames(30);
    StartOver();
    ExpectAsNew("a solo");

    Until("the big ending", [&] { return guitarist.InCoda(); });
    mGame.Frames(30);
    StartOver();
    ExpectAsNew("the big ending");

    Until("the end", [] { return ThePlayScreen->IsGameOver(); });
    PlayAgain(mGame);
    ExpectAsNew("a won song");
}

TEST_F(Anew, ASongThatWasLost) {
    StartSong("gaslight", kBand);
    Watch();
    for (Player* const player : TheGame->GetActivePlayers()) player->SetAutoplay(false);
    mGame.Until("the end", [] { return ThePlayScreen->IsGameOver(); });
    PlayAgain(mGame);
    for (const char* const part : {"guitar", "drum", "vocals"}) Playing(part).SetAutoplay(true);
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

void TrainDrums(Session& game) {
    game.StartBand({{"drum"}});
    TheGameMode->SetMode("drum_trainer");
    game.GotoScreen("trainer_start_screen");
    game.UntilScreen("beat_screen");
    Script("{beat_panel begin 2}");
    game.UntilScreen("trainer_screen");
    game.Frames(600);
    game.Tap(0, kPadStart);
    game.UntilScreen("beat_screen");
    game.Frames(20);
    game.Tap(0, kCancel);
    game.UntilScreen("training_screen");
}

TEST_F(Anew, ASongAfterOthers) {
    StartSong("gaslight", kBand, "qp_coop");
    Watch();
    LeaveSong(mGame);
    const auto again = [&](const char* way) {
        if (TheGame) LeaveSong(mGame);
        StartSong("gaslight", kBand, "qp_coop");
        ExpectAsNew(way);
        LeaveSong(mGame);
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
    TrainDrums(mGame);
    again("the drum trainer");
}

TEST_F(Anew, TheNextSongOfASet) {
    StartSong("gaslight", kBand, "qp_coop");
    Watch();
    LeaveSong(mGame);
    mGame.StartBand(kBand);
    static_cast<QuickplayPerformer*>(MetaPerformer::Current())->SetSongs({"lanterns", "gaslight"});
    mGame.GotoScreen("play_screen");
    mGame.UntilScreen("play_screen");
    Until("some notes", [] { return TheGame->GetSongMs() >= 4000; });
    Playing("guitar").Send(Message("win"));
    Until("the end", [] { return ThePlayScreen->IsGameOver(); });
    mGame.UntilScreen("results_screen");
    mGame.Frames(150);
    Script("{with results_panel {next.lst set_selected next_song}}");
    mGame.Tap(0, kPadSouth);
    Until("the next song", [] { return MetaPerformer::Current()->Song() == "gaslight"; });
    ExpectAsNew("the song before");
}

// A pack's show may key whatever the director has, and need not take it back.
void RunRiot(Session& game) {
    const auto set = [](const std::string& property, const char* value) {
        Script("{$v6director set " + property + " " + value + "}");
    };
    for (const std::string who : {"rudhallex", "kestovane", "pomberl"}) {
        for (const char* const state : {"hide_on", "inst_mic", "step_out", "start_reflect"})
            set("body_" + who, state);
        set("hist_clip_" + who, "song_solo");
        set("attention_" + who, "FILTER_NO_AUTHORED_INTERESTS");
        set("lookat_" + who, "1.0");
        set("procedural_blink_" + who + "_enabled", "0");
        if (who != "kestovane") set("vox_clone_" + who + "_enabled", "1");
        set("face_weight_" + who, "1.0");
        set("brow_weight_" + who, "1.0");
        set("hist_spot" + who, "1");
    }
    for (const std::string piece : {"snare", "hihat", "kick", "ride", "left_crash", "right_foot"}) {
        set(piece + "_weight", "0.3");
        set(piece + "_ignore_triggers", "1");
    }
    for (const auto& [property, value] : std::initializer_list<std::pair<const char*, const char*>>{
             {"lighting_preset", "strobe.pst"},
             {"lighting_preset_modifier", "START_outage.pst"},
             {"trigger_group", "confetti.grp"},
             {"mic_stand_visibility", "mic_stand_off"},
             {"crowd_anim_override", "clap"},
             {"configuration", "0"},
             {"postproc_blending_enabled", "0"},
             {"cam_postproc", "{{$v6director dir} find pale.pp}"},
             {"force_postproc", "{{$v6director dir} find night.pp}"},
             {"force_postproc_blend", "0.4"},
             {"force_postproc_blend_rate", "0.1"},
             {"light", "strobe"},
             {"sing_kestovane", "1.0"}})
        set(property, value);
    game.Frames(60);
}

TEST_F(Anew, ASongAfterAWildShow) {
    StartSong("gaslight", kBand, "qp_coop");
    Watch();
    RunRiot(mGame);
    StartOver();
    ExpectAsNew("a wild show");
    LeaveSong(mGame);
    Visit(mGame, "lanterns", kBand);
    RunRiot(mGame);
    LeaveSong(mGame);
    StartSong("gaslight", kBand, "qp_coop");
    ExpectAsNew("a wild show elsewhere");
}

} // namespace
