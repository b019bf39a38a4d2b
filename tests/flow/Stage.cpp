// The stage behind the tracks.
#include "tests/Download.h"
#include "tests/MemoryFile.h"
#include "tests/Script.h"
#include "tests/flow/MenuVisit.h"

#include "core/ChunkStream.h"
#include "core/DataFile.h"
#include "core/DataUtl.h"
#include "core/Dir.h"
#include "core/DirLoader.h"
#include "core/FileUtil.h"
#include "core/MakeString.h"
#include "core/MemMgr.h"
#include "core/Msg.h"
#include "core/Task.h"
#include "game/ContentMgr.h"
#include "game/Game.h"
#include "game/Player.h"
#include "game/RovuPerformer.h"
#include "game/SongFilm.h"
#include "meta/songselect/MetaPerformer.h"
#include "platform/NAND.h"
#include "render/Anim.h"
#include "render/Cam.h"
#include "render/Dir.h"
#include "render/Env.h"
#include "render/Group.h"
#include "render/Part.h"
#include "stage/V6Character.h"
#include "stage/V6CrowdAudio.h"
#include "stage/V6Director.h"
#include "synth/Sequence.h"
#include "synth/StreamClip.h"
#include "synth/Synth.h"
#include "ui/UIPanel.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <set>

namespace {

ObjectDir& Stage() { return *TheV6Director->CurrentWorld(); }
float Mood() { return Stage().Property("mood")->Float(); }

// All that the lamps on the truss give.
float Lamps() {
    float sum = 0;
    for (int i = 0; i < 6; ++i) sum += Stage().Find<Spotlight>(MakeString("lamp%d.spot", i))->GetIntensity();
    return sum;
}

} // namespace

TEST(Stage, MovesToTheBeatAndShinesForAHappyCrowd) {
    Session session;
    session.Play("gaslight", {{"guitar"}});
    session.UntilSongMs(20'000);
    EXPECT_NEAR(Stage().Find<ObjectDir>("fan0")->Find<RndAnimatable>("hop.filt")->GetFrame(),
                TheTaskMgr.Beat(), 0.05f);
    EXPECT_EQ(Stage().Find<RndDir>("fan0")->Environ(), Stage().Find<RndEnviron>("fan.env"))
        << "which the lights change with the crowd's mood";

    const auto lampsAt = [&](float rating, const char* name) {
        for (int frame = 0; frame < 150; ++frame) {
            TheGame->GetMainPerformer()->Send(Message("set_crowd_rating", rating));
            session.Frames();
        }
        EXPECT_NEAR(Mood(), rating, 0.1f);
        const float lamps = Lamps();
        session.TakePicture(name); // in which they judge for themselves again
        return lamps;
    };
    const float happy = lampsAt(1, "stage_happy"), calm = lampsAt(0.5f, "stage_calm"),
                bored = lampsAt(0.1f, "stage_bored");
    EXPECT_GT(happy, 1.2f * calm);
    EXPECT_GT(calm, 2 * bored);

    // A fill ends with a flash of two lamps, and the others shine on.
    lampsAt(1, "stage_before_flash");
    TheV6Director->SetProperty("lighting_preset_modifier", Symbol("flash.pst"));
    session.Frames(8);
    EXPECT_GT(Lamps(), 0.8f * happy);
    session.TakePicture("stage_flash");
}

TEST(Stage, TheBandStandsAsideForALoneRoad) {
    Session session;
    session.Play("gaslight", {{"guitar"}});
    session.UntilSongMs(1000);
    session.DrawnFrames();
    RndCam& cam = *Stage().Find<RndCam>("venue.cam");
    for (const char* musician : {"rudhallex", "kestovane", "pomberl"}) {
        constexpr float kRoad = 0.12f; // of the screen, from its middle to a rail at the height of their feet
        Vector2 feet;
        cam.WorldToScreen(Stage().Find<RndDir>(musician)->WorldXfm().v, feet);
        EXPECT_GT(std::abs(feet.x - 0.5f), kRoad) << musician;
    }
}

namespace {

// The pixels in a part of the picture that anybody would tell apart.
std::set<std::pair<int, int>> Differences(const VIPicture& a, const VIPicture& b, const Yrn::Rect& part) {
    const auto along = [](float share, int size) { return int(share * float(size)); };
    std::set<std::pair<int, int>> differences;
    for (int y = along(part.y, a.mHeight); y < along(part.y + part.h, a.mHeight); ++y)
        for (int x = along(part.x, a.mWidth); x < along(part.x + part.w, a.mWidth); ++x)
            for (int color = 0; color < 3; ++color)
                if (std::abs(a.At(x, y)[color] - b.At(x, y)[color]) > 2) differences.emplace(x, y);
    return differences;
}

// Whether a part of a lamp's lens is in the picture, but not its middle.
bool IsAtTheEdge(const Spotlight& lamp) {
    RndCam& camera = *Stage().Find<RndCam>("venue.cam");
    camera.WorldXfm();
    const Vector3 middle = lamp.Lens().mPlace.v;
    return lamp.Light().r > 0.4f && Sphere(middle, 1) > camera.WorldFrustum() &&
           !(Sphere(middle, 6) > camera.WorldFrustum());
}

} // namespace

// The song stands still, so that only what the test changes differs from picture to picture.
TEST(Stage, LampsAreSeenUpToTheEdgeAndThrowAShadowEach) {
    Session session;
    session.Play("gaslight", {{"guitar"}});
    const auto pause = [&] {
        session.Tap(0, kPadStart);
        session.UntilScreen("pause_screen");
        session.DrawnFrames(60);
    };
    session.UntilSongMs(91'000); // both lamps over the guitarist are on
    pause();
    constexpr Yrn::Rect kFloor = {0.72f, 0.75f, 0.28f, 0.25f}, kTruss = {0, 0, 1, 0.05f};
    const auto shadows = [&](int guitar, int singer) {
        Stage().Find<Spotlight>("guitar.spot")->SetProperty("target_shadow", guitar);
        Stage().Find<Spotlight>("singer.spot")->SetProperty("target_shadow", singer);
        return session.TakePicture(MakeString("shadows_%d%d", guitar, singer));
    };
    const VIPicture none = shadows(0, 0);
    const auto both = Differences(none, shadows(1, 1), kFloor);
    for (const bool guitar : {true, false}) {
        const auto one = Differences(none, shadows(guitar, !guitar), kFloor);
        EXPECT_GT(one.size(), 100u);
        EXPECT_TRUE(std::ranges::includes(both, one))
            << "beside the other lamp's shadow it has another shape";
    }
    session.Tap(0, kPadEast);
    session.UntilScreen("play_screen");

    Spotlight* lamp = nullptr;
    session.Until("a lamp at the picture's edge", [&] {
        for (int i = 0; i < 6 && !lamp; ++i) {
            lamp = Stage().Find<Spotlight>(MakeString("lamp%d.spot", i));
            if (!IsAtTheEdge(*lamp)) lamp = nullptr;
        }
        return lamp;
    });
    pause();
    const VIPicture lit = session.TakePicture("lens");
    lamp->SetProperty("lens_material", 0);
    EXPECT_FALSE(Differences(lit, session.TakePicture("lens_out"), kTruss).empty());
}

TEST(Stage, CutsAgainWhenALostSongIsPlayedOnceMore) {
    Session session;
    session.Play("gaslight", {{"guitar"}});
    session.UntilSongMs(1000);
    const auto category = [&] {
        session.Frames(2);
        return TheWorld->GetCameraManager().CurrentShot()->Category();
    };
    auto* const panel = ObjectDir::sMainDir->Find<UIPanel>("stage_panel");
    panel->Send(Message("finish", false));
    EXPECT_EQ(category(), "lose");
    panel->Send(Message("begin_again"));
    EXPECT_EQ(category(), "intro_song");
}

// Time goes on after it, for the band and the audience, but the song had other shots in store.
TEST(Stage, ALostSongsShowIsOver) {
    Session session;
    session.Play("gaslight", {{"guitar"}});
    session.UntilSongMs(30'000);
    TheGame->GetMainPerformer()->Send(Message("lose"));
    session.Frames(2);
    const float lost = TheTaskMgr.Seconds(TaskMgr::kSet);
    session.Frames(60);
    EXPECT_NEAR(TheTaskMgr.Seconds(TaskMgr::kSet), lost + 1, 0.05) << "they are seen to lose";
    EXPECT_STREQ(TheV6Director->GetCharacter(1)->GetLipSyncDriver()->LipSync()->Name(), "silent.lipsync");
    session.TakePicture("stage_lost");
    session.UntilScreen("results_screen");
    session.Frames(600);
    EXPECT_GT(TheTaskMgr.Seconds(TaskMgr::kSet), 35);
    EXPECT_EQ(TheWorld->GetCameraManager().CurrentShot()->Category(), "lose");
    EXPECT_STREQ(TheV6Director->GetCharacter(0)->GroupName().c_str(), "song_lose");

    // Whoever leaves doesn't see the venue without its audience.
    for (const JoypadButton button : {kPadUp, kPadSouth}) {
        session.Tap(0, button);
        session.DrawnFrames(3);
    }
    const VIPicture between = session.TakePicture("stage_left");
    EXPECT_NE(session.Screen(), "results_screen");
    for (int x = 0; x < between.mWidth; ++x) EXPECT_LT(between.At(x, between.mHeight / 2)[2], 40) << x;
}

TEST(Stage, CheersForTheBetterOneOfADuel) {
    Session session;
    session.Play("gaslight", {{"guitar", kDifficultyExpert, false}, {"guitar"}}, "h2h_score_duel_local");
    session.UntilSongMs(30'000);
    EXPECT_GT(Mood(), 0.7f);
}

TEST(Stage, TheAudienceIsHeardAsItFeels) {
    Session session;
    session.Play("gaslight", {{"guitar"}});
    session.DrawnFrames();
    EXPECT_EQ(TheV6CrowdAudio->GetState(), V6CrowdAudio::kIntro);
    const auto heard = [](const char* clip) {
        return TheV6CrowdAudio->Bank()->Find<WavClip>(clip)->IsPlaying();
    };
    EXPECT_TRUE(heard("crowd_intro"));

    session.UntilSongMs(6'000);
    EXPECT_EQ(TheV6CrowdAudio->GetState(), V6CrowdAudio::kMusic);
    EXPECT_FALSE(heard("crowd_intro"));
    for (int frame = 0; frame < 120; ++frame) {
        TheGame->GetMainPerformer()->Send(Message("set_crowd_rating", 1));
        session.Frames();
    }
    EXPECT_EQ(TheV6CrowdAudio->Excitement(), V6CrowdAudio::kPeak);
    EXPECT_TRUE(heard("crowd_peak"));

    const auto* const closeup = TheV6CrowdAudio->Bank()->Find<Sequence>("crowd_closeup.cue");
    EXPECT_FALSE(closeup->IsPlaying());
    TheV6Director->SetProperty("shot", Symbol("win1.shot")); // which is taken from among them
    session.Frames(5);
    EXPECT_TRUE(closeup->IsPlaying());

    // A shot may have them quieter, for as long as it lasts.
    const auto volumeIn = [&](const char* shot) {
        TheV6Director->SetProperty("shot", Symbol(shot));
        session.Frames(5);
        return TheV6CrowdAudio->Bank()->Find<WavClip>("crowd_peak")->Faders().GetVal();
    };
    const float volume = volumeIn("far1.shot");
    Stage().Find<CamShot>("singer1.shot")->SetProperty("crowd_audio_volume", -20.0f);
    EXPECT_NEAR(volumeIn("singer1.shot"), volume - 20, 0.1f);
    EXPECT_NEAR(volumeIn("far1.shot"), volume, 0.1f);
}

// What goes off is the song's word or suits its lights.
TEST(Stage, SparksFlyAtAChorus) {
    Session session;
    session.Play("gaslight", {{"guitar"}});
    const auto* const sparks = Stage().Find<RndParticleSys>("sparks0.part");
    session.UntilSongMs(1000);
    TheGame->Jump(40'000, true);
    session.DrawnFrames(3);
    EXPECT_EQ(TheV6Director->Property("lighting_preset_modifier")->Sym(), Symbol()) << "nor does a fill flash";
    session.DrawnFrames(47);
    EXPECT_EQ(sparks->NumParticles(), 0) << "the first chorus was leapt over";
    TheGame->Jump(29'000, true);
    session.UntilSongMs(31'000);
    session.DrawnFrames();
    EXPECT_EQ(sparks->NumParticles(), 0);
    const auto atChorus = [] { return TheV6Director->Property("trigger_group")->ForceSym() == "sparks.grp"; };
    for (int i = 0; i < 180 && !atChorus(); ++i) session.DrawnFrames();
    session.DrawnFrames(50);
    session.TakePicture("stage_sparks");
    EXPECT_GT(sparks->NumParticles(), 20);
}

// What the venue's bank says of it counts, and the option of hearing the crowd as the band does.
TEST(Stage, TheAudienceSwellsForEnergyAndClapsWithTheSong) {
    Session session;
    ObjectDir::sMainDir->Find<Yrn::Object>("profile_mgr")->Send(Message("set_realistic_mode", 1));
    session.StartLoading("lanterns", {{"guitar"}});
    MetaPerformer::Current()->SetVenue("ellisport");
    session.UntilScreen("play_screen");
    const auto volume = [](const char* clip) {
        return TheV6CrowdAudio->Bank()->Find<WavClip>(clip)->Faders().GetVal();
    };
    constexpr float kNearer = 6, kSwell = 4; // dB
    EXPECT_EQ(TheV6CrowdAudio->Property("realistic_mode_volume")->Float(), kNearer);

    session.Until("a happy crowd", [] { return TheV6CrowdAudio->Excitement() == V6CrowdAudio::kPeak; });
    session.Frames(90);
    const float calm = volume("crowd_peak");
    session.Until("enough energy", [] { return TheGame->GetActivePlayers()[0]->CanDeployStarPower(); });
    ASSERT_TRUE(TheGame->GetActivePlayers()[0]->DeployRovuEnergyIfPossible());
    session.Frames(40);
    EXPECT_NEAR(volume("crowd_peak") - calm, kSwell, 0.1f);
    const auto* const cheer = TheV6CrowdAudio->Bank()->Find<Sequence>("crowd_boost");
    EXPECT_TRUE(cheer->IsPlaying());

    const auto* const claps = TheSynth->Find<Sequence>("claps");
    const auto isFar = [] { return TheWorld->GetCameraManager().CurrentShot()->Category() == "far"; };
    session.Until("claps", [&] { return claps->IsPlaying() && isFar(); });
    session.Frames(60);
    const RndTransformable& left = *Stage().Find<ObjectDir>("fan0")->Find<RndTransformable>("left.mesh");
    const auto inwards = [&](float beat, const char* picture) {
        session.Until("that part of a beat", [=] { return std::fmod(TheTaskMgr.Beat() - beat, 1) < 0.1; });
        session.TakePicture(picture);
        return -left.LocalXfm().m.z.x;
    };
    EXPECT_GT(inwards(0, "stage_clap"), 0.1f);
    EXPECT_LT(inwards(0.5f, "stage_hands_apart"), -0.1f);

    session.Until("the end of the energy",
                  [] { return !TheGame->GetActivePlayers()[0]->IsDeployingRovuEnergy(); });
    for (const char* when : {"after that", "after a pause"}) {
        session.Frames(120);
        EXPECT_NEAR(volume("crowd_peak"), calm, 0.1f) << when;
        session.Tap(0, kPadStart);
        session.UntilScreen("pause_screen");
        session.Tap(0, kPadStart);
        session.UntilScreen("play_screen");
    }

    const Fader& music = *TheSynth->Find<Fader>("background_music_level.fade");
    EXPECT_EQ(music.GetVal(), -6) << "the band is heard from where the crowd is";
    session.GotoScreen("start_screen");
    session.UntilScreen("start_screen");
    EXPECT_EQ(music.GetVal(), 0);
}

namespace {

struct Dance {
    const char* song;
    int nods;         // of the bassist, in eight beats
    float leap, lean; // of the audience: inches, and how much of their height goes to either side
};

class Dances : public testing::TestWithParam<Dance> {};

} // namespace

TEST_P(Dances, GoByTheSongsTempo) {
    const Dance& expected = GetParam();
    Session session;
    session.Play(expected.song, {{"guitar"}});
    session.UntilSongMs(20'000);
    V6Character& bassist = *TheV6Director->GetCharacter(0);
    auto* const head = bassist.Find<RndTransformable>("bone_head.mesh");
    const auto* const fan = Stage().Find<ObjectDir>("fan0")->Find<RndTransformable>("hop.trans");
    const auto frame = [&] {
        TheGame->GetMainPerformer()->Send(Message("set_crowd_rating", 1));
        if (bassist.GroupName() != "song_hard") bassist.HandleType(Message("intense")); // as songs key it
        session.Frames();
        return TheTaskMgr.Beat();
    };
    session.Until("everybody's joy", [&] { return frame() > 0 && Mood() > 0.95f; });

    int nods = 0;
    float before = 0, was = 0; // how high his head has been
    float leap = 0, left = 0, right = 0;
    for (const float end = frame() + 8; frame() < end;) {
        const float height = head->WorldXfm().v.z;
        nods += was < before && was < height;
        before = std::exchange(was, height);
        leap = std::max(leap, fan->LocalXfm().v.z);
        left = std::min(left, fan->LocalXfm().m.z.x);
        right = std::max(right, fan->LocalXfm().m.z.x);
    }
    session.TakePicture(MakeString("stage_dance_%s", expected.song));
    EXPECT_NEAR(nods, expected.nods, 1);
    EXPECT_NEAR(leap, expected.leap, 0.5f);
    EXPECT_NEAR(right, expected.lean, 0.02f);
    EXPECT_NEAR(left, -expected.lean, 0.02f);
}

INSTANTIATE_TEST_SUITE_P(Stage, Dances,
                         testing::Values(Dance{"lanterns", 2, 0, 0.12f}, Dance{"wireless", 8, 3, 0},
                                         Dance{"gaslight", 4, 7, 0}),
                         [](const auto& test) { return test.param.song; });

TEST(Stage, TheAudienceDancesOnAfterAWonSong) {
    Session session;
    session.Play("teacup", {{"guitar"}});
    const auto shot = [] { return std::string(TheWorld->GetCameraManager().CurrentShot()->Name()); };
    EXPECT_EQ(shot(), "opening.shot") << "the song's own";
    session.UntilSongMs(1000);
    EXPECT_EQ(shot(), "far1.shot");
    const auto* const crowd = Stage().Find<WorldCrowd>("crowd.crd");
    EXPECT_LT(crowd->Fullness(), 1) << "more will come";
    EXPECT_FALSE(Stage().Find<RndGroup>("mic_stand.grp")->Showing()) << "nobody sings in this one";
    session.Until("the drummer's triumph", [&] { return shot() == "triumph.shot"; });
    session.UntilScreen("results_screen");
    const float beat = TheTaskMgr.Beat();
    session.Frames(200);
    EXPECT_EQ(shot(), "win1.shot") << "the crowd and its fireworks";
    EXPECT_EQ(crowd->Fullness(), 1);
    EXPECT_NEAR(TheTaskMgr.Beat() - beat, 200 / 60.0f * 172 / 60, 0.3);
    EXPECT_FALSE(TheSynth->Find<Sequence>("claps")->IsPlaying()) << "there is no song to clap to";
    for (const JoypadButton button : {kPadDown, kPadSouth}) { // to play it again
        session.Tap(0, button);
        session.Frames(10);
    }
    session.UntilScreen("play_screen");
    session.UntilSongMs(1000);
    EXPECT_NEAR(TheTaskMgr.Seconds(TaskMgr::kSet), 1, 0.1);
}

TEST(Stage, MusiciansPlayWhenTheirPartsDo) {
    Session session;
    session.Play("gaslight", {{"guitar"}});
    session.DrawnFrames();
    const auto plays = [](int member) {
        return std::string(TheV6Director->GetCharacter(member)->GroupName().c_str());
    };
    EXPECT_EQ(plays(0), "stand") << "nobody has begun";
    EXPECT_EQ(plays(2), "sit");
    session.UntilSongMs(30'000);
    for (int member = 0; member < 3; ++member) EXPECT_TRUE(plays(member).starts_with("song_")) << member;

    // A song may have anybody mouth what the singer sings.
    const auto follows = [] {
        return TheV6Director->GetCharacter(0)->GetLipSyncDriver()->Property("song_owner")->GetObj();
    };
    TheV6Director->SetProperty("vox_clone_rudhallex_enabled", 1);
    EXPECT_EQ(follows(), TheV6Director->GetCharacter(1)->GetLipSyncDriver());
    ObjectDir::sMainDir->Find<UIPanel>("stage_panel")->Send(Message("begin_again"));
    EXPECT_EQ(follows(), nullptr);
}

// A song's preferences name the clothes, unless somebody says otherwise; the venue gives light and wind.
TEST(Stage, TheBandIsDressedForTheSongAndTheVenue) {
    Session session;
    const DataArrayPtr forced(DataReadString("((kestovane tessrin02))", ScriptTrust::kDisc));
    TheV6Director->Send(Message("force_outfits", DataNode(forced->Array(0), kDataArray)));
    session.Play("gaslight", {{"guitar"}});
    const auto wears = [](int member) {
        OutfitLoader& outfits =
            *TheV6Director->GetCharacter(member)->Find<OutfitLoader>("OutfitLoader.outfit");
        const OutfitLoader::Category& category = *outfits.FindCategory("historical");
        return category.OutfitName(category.loaded);
    };
    EXPECT_EQ(wears(0), "tessrin01");
    EXPECT_EQ(wears(1), "tessrin02");
    session.UntilSongMs(100);
    EXPECT_STREQ(TheV6Director->GetCharacter(1)->Environ()->Name(), "kestovane.env");
    Vector3 still, wind;
    RndWind calm;
    calm.Zero();
    calm.GetWind({}, 1, still);
    TheV6Director->GetCharacter(0)->Find<RndWind>("world.wind")->GetWind({}, 1, wind);
    EXPECT_NE(wind, still);
}

namespace {

// The words of a chart get lost, and its notes stay.
void Silence(const std::filesystem::path& chart, std::initializer_list<const char*> words) {
    std::string bytes = ReadFile(chart);
    for (const std::string word : words)
        for (std::size_t at; (at = bytes.find(word)) != bytes.npos;)
            bytes.replace(at, word.size(), word.size(), '_');
    std::ofstream(chart, std::ios::binary) << bytes;
}

} // namespace

// Also when it was chosen before the song list had time to fetch it.
TEST(Stage, APackBringsAShowOfItsOwn) {
    MenuVisit visit;
    DownloadAttic();
    TheContentMgr->StartRefresh();
    visit.Until("the pack", [] { return TheContentMgr->RefreshDone(); });
    visit.Plug(PadKind::Guitar, PadSource::Instrument);
    visit.GoToTheParts("moths");
    visit.Taps(0, {kConfirm, kConfirm, kConfirm, kConfirm});
    visit.UntilScreen("play_screen");
    EXPECT_STREQ(FileGetBase(TheV6Director->Send(Message("staging_path")).Str()), "moths");
}

// Packs need no more than a chart and its sound.
TEST(Stage, ASongThatBringsNoShowGetsOneFromItsChart) {
    Session session;
    DownloadMoonlight();
    Silence(Download("dark", 20003) / "songs/lanterns/lanterns.mid",
            {"VENUE", "[play]", "[idle]", "[mellow]", "[intense]"});
    session.Frames(5);
    TheContentMgr->StartRefresh();
    session.Until("the downloads", [] { return TheContentMgr->RefreshDone(); });
    for (const char* const song : {"moonlight", "darklight"}) {
        session.Play(song, {{"guitar"}});
        EXPECT_STREQ(Stage().Name(), "ellisport");
        std::set<Symbol> shots, lights;
        std::array<std::set<std::string>, 3> played;
        int sung = 0;
        for (int second = 1; second < 80; ++second) {
            session.UntilSongMs(1000.0f * second);
            shots.insert(TheWorld->GetCameraManager().CurrentShot()->Category());
            lights.insert(TheV6Director->Property("lighting_preset")->Sym());
            for (int member = 0; member < 3; ++member)
                played[member].insert(TheV6Director->GetCharacter(member)->GroupName().c_str());
            sung += TheV6Director->Property("sing_kestovane")->Float() > 0.9f;
        }
        EXPECT_GT(sung, 20) << song << ": the words move her mouth, and that brings her to her microphone";
        EXPECT_LT(sung, 70) << song;
        EXPECT_GE(shots.size(), 4u) << song;
        EXPECT_GE(lights.size(), 3u) << song;
        for (const auto& groups : played) EXPECT_GE(groups.size(), 2u) << song << ": she plays, and rests";
        if (song != std::string("moonlight")) continue;
        session.GotoScreen("song_select_screen");
        session.UntilScreen("song_select_screen");
    }
    TheGame->GetMainPerformer()->Send(Message("lose"));
    session.UntilScreen("results_screen");
    session.Frames(600);
    EXPECT_EQ(TheWorld->GetCameraManager().CurrentShot()->Category(), "lose") << "the show is over";
}

TEST(Stage, ABandTravelsWithItsSet) {
    Session session;
    session.StartBand({{"guitar"}});
    static_cast<QuickplayPerformer*>(MetaPerformer::Current())->SetSongs({"gaslight", "teacup"});
    session.GotoScreen("preload_screen");
    session.UntilScreen("play_screen");
    EXPECT_STREQ(Stage().Name(), "brackwane");
    session.UntilScreen("results_screen");
    session.Frames(300);
    session.Tap(0, kPadSouth);
    session.Until("what comes next",
                  [] { return Script("{next_song_panel loaded_dir}").GetObj() != nullptr; });
    session.DrawnFrames(15);
    session.TakePicture("next_song");
    EXPECT_EQ(Shown("next_song_panel", {"title.lbl"}), "Song 2 of 2");
    EXPECT_EQ(Shown("next_song_panel", {"song1.lbl"}), "2. Thunder in a Teacup");
    session.UntilScreen("play_screen");
    EXPECT_STREQ(Stage().Name(), "dreamscape");
}

// A pack's show is somebody else's file. It may key the director, but not bring one.
TEST(Stage, AHostileShowGivesWayToThePlainOne) {
    Session session;
    session.mExpectsNotices = true;
    session.Play("gaslight", {{"guitar"}});
    const auto plays = [](const char* what, const char* name) {
        const FilePath path("dlc/pack/songs/tune/tune.tolv");
        const MemoryFile file("", "tune.tolv_wii");
        {
            ObjectDir show;
            show.SetName("tune_show", &show);
            for (const auto& [object, as] : {std::pair("V6SongPref", "V6SongPref"), std::pair(what, name)})
                Yrn::Object::NewObject(object)->SetName(as, &show);
            ChunkStream stream(DirLoader::CachedPath(path.c_str(), true), ChunkStream::kWrite, 0x20000, true,
                               kPlatformWii, true);
            DirLoader::SaveObjects(stream, &show);
        }
        TheV6Director->LoadSong(path, false);
        const String staging(TheV6Director->Send(Message("staging_path")).Str());
        EXPECT_TRUE(TheV6Director->SongPref());
        return std::string(FileGetBase(staging.c_str()));
    };
    V6Director* const director = TheV6Director;
    EXPECT_EQ(plays("PropAnim", "song.anim"), "tune");
    for (const char* const intruder : {"V6Director", "V6CrowdAudio", "OutfitLoader"})
        EXPECT_EQ(plays(intruder, "intruder"), "plain") << intruder;
    EXPECT_EQ(plays("Mat", "world.outfit"), "plain") << "in the place of the game's own";
    EXPECT_EQ(TheV6Director, director);
}

namespace {

int UsedMemory() {
    int used = 0;
    for (int heap = 0; heap < MemNumHeaps(); ++heap) {
        int count, free, largest;
        MemFreeBlockStats(heap, count, free, largest);
        used += MemHeapSize(heap) - free;
    }
    return used;
}

} // namespace

// A song's venue stays for the next one there, but nothing grows.
TEST(Stage, SongsLeaveNoMemoryBehind) {
    Session session;
    session.Play("gaslight", {{"guitar"}});
    std::vector<int> used;
    for (int round = 0; round < 3; ++round) {
        for (const char* const song : {"lanterns", "oddsocks", "gaslight"}) {
            static_cast<QuickplayPerformer*>(MetaPerformer::Current())->SetSongs({song});
            session.GotoScreen("preload_screen");
            session.UntilScreen("play_screen");
            session.UntilSongMs(3000);
        }
        used.push_back(UsedMemory());
    }
    EXPECT_NEAR(used[2], used[1], 20'000) << used[0];

    auto* const crowd = Stage().Find<WorldCrowd>("crowd.crd");
    EXPECT_TRUE(crowd->Showing());
    session.GotoScreen("song_select_screen");
    session.UntilScreen("song_select_screen");
    EXPECT_FALSE(crowd->Showing()) << "it would be painted behind the menus";
}

using Films = testing::TestWithParam<const char*>;

TEST_P(Films, HideTheStageWhileTheirSongIsPlayed) {
    Session session;
    session.Play(GetParam(), {{"guitar"}});
    const auto panel = [](const char* name) { return ObjectDir::sMainDir->Find<UIPanel>(name); };
    EXPECT_EQ(panel("song_film")->GetState(), UIPanel::kUp);
    EXPECT_FALSE(panel("stage_panel")->Showing());
    for (const int seconds : {2, 12, 20, 36}) {
        session.UntilSongMs(1000 * seconds);
        session.TakePicture(MakeString("film_%s_%d", GetParam(), seconds));
    }
    EXPECT_FALSE(panel("song_film")->Paused());
    session.Tap(0, kPadStart);
    session.UntilScreen("pause_screen");
    session.Frames(2);
    EXPECT_TRUE(panel("song_film")->Paused());
}
INSTANTIATE_TEST_SUITE_P(Songs, Films, testing::Values("wireless", "saltrope"));

namespace {

// Of the upper half of a picture, where a film can be seen: how bright and how colourful it is, 0 to 1.
struct Impression {
    float mBrightness = 0, mColor = 0;
};
Impression Look(const VIPicture& picture) {
    Impression sum;
    constexpr int kStep = 8;
    int dots = 0;
    for (int y = picture.mHeight / 6; y < picture.mHeight / 2; y += kStep)
        for (int x = 0; x < picture.mWidth; x += kStep, ++dots) {
            const uint8_t* const dot = picture.At(x, y);
            const auto [least, most] = std::minmax({dot[0], dot[1], dot[2]});
            sum.mBrightness += most / 255.0f;
            sum.mColor += (most - least) / 255.0f;
        }
    return {sum.mBrightness / dots, sum.mColor / dots};
}

} // namespace

TEST(Stage, AFilmStaysAfterItsSongPlaysAgainAndPalesForAFailingPlayer) {
    Session session;
    session.Play("wireless", {{"guitar", kDifficultyMedium}});
    session.UntilSongMs(12'000);
    EXPECT_GT(Look(session.TakePicture("film_first")).mBrightness, 0.1f);
    session.UntilScreen("results_screen");
    session.Frames(120); // while the points count up
    EXPECT_GT(Look(session.TakePicture("film_results")).mBrightness, 0.05f);

    Script("{with results_panel {next.lst set_selected play_again}}");
    session.Tap(0, kPadSouth);
    session.UntilScreen("play_screen");
    session.UntilSongMs(12'000);
    EXPECT_GT(Look(session.TakePicture("film_again")).mBrightness, 0.1f);

    Player& player = *TheGame->GetActivePlayer(0);
    player.SetAutoplay(false);
    const auto colorAfter = [&](int frames) {
        session.Frames(frames);
        return Look(session.TakePicture("film_warning")).mColor;
    };
    session.Until("danger", [&] { return player.GetCrowd().GetExcitement() <= kExcitementBad; });
    const float before = colorAfter(0), after = colorAfter(40);
    EXPECT_LT(after, 0.7f * before);
}

TEST(Stage, AFilmGoesWhereTheSongGoes) {
    struct Film : SongFilm {
        void Reset() override { mLog += "reset "; }
        void Seek(float ms) override { mLog += MakeString("%d ", static_cast<int>(ms)); }
        std::string mLog;
    } film;
    Session session;
    session.Play("gaslight", {{"guitar"}});
    TheSongFilm.Provide(&film);
    session.UntilSongMs(1000);
    TheGame->Jump(20'000, true);
    session.UntilSongMs(21'000);
    TheGame->Restart(-1000);
    EXPECT_EQ(film.mLog, "20000 reset ");
    TheSongFilm.Provide(nullptr);
}
