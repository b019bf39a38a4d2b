// The director: what a song's keys make of the stage, and whom it believes.
#include "tests/TempFolder.h"
#include "tests/world/WorldScene.h"

#include "render/Part.h"
#include "stage/RovuCamShot.h"
#include "stage/Stage.h"
#include "stage/V6Director.h"
#include "world/World.h"

#include <map>
#include <set>

namespace {

class Director : public WorldScene {
protected:
    void SetUp() override {
        WorldScene::SetUp(); // the venue
        WorldInit();
        StageInit();
        outer = std::make_unique<WorldDir>();
        outer->SetName("outer", outer.get());
        for (const char* look : {"world.pp", "film_16mm.pp"}) (new RndPostProc)->SetName(look, outer.get());
        director = new V6Director;
        director->SetName("v6director", outer.get());
        SetTheWorld(outer.get());
        for (const char* name : {"far1.shot", "far2.shot", "drums.shot"}) {
            auto* const shot = AddTo<CamShot>(name);
            shot->SetProperty("category", Symbol(std::string(name).starts_with("far") ? "far" : "drums"));
            shot->SetProperty("flags", name == std::string("far2.shot") ? 2 : 1);
        }
        preset = AddTo<LightPreset>("flash.pst");
        director->SetNewWorld(world.get());
    }
    void TearDown() override {
        outer.reset();
        world.reset();
        WorldTerminate();
        WorldScene::TearDown();
    }
    void SelectCamera() {
        director->Send(Message("select_camera"));
        outer->GetCameraManager().PrePoll();
    }
    Symbol CurrentShot() {
        const CamShot* const shot = outer->GetCameraManager().CurrentShot();
        return shot ? Symbol(shot->Name()) : Symbol();
    }

    std::unique_ptr<WorldDir> outer;
    V6Director* director = nullptr;
    LightPreset* preset = nullptr;
};

} // namespace

TEST_F(Director, CutsToTheShotThatWasNamedLast) {
    director->SetProperty("shot", Symbol("far1.shot"));
    director->SetProperty("shot", Symbol("drums.shot"));
    SelectCamera();
    EXPECT_EQ(CurrentShot(), "drums.shot");
    Run("{$v6director force_shot far1.shot}");
    director->SetProperty("shot", Symbol("far2.shot"));
    SelectCamera();
    EXPECT_EQ(CurrentShot(), "far1.shot");
    Run("{$v6director force_shot nothing}"); // gives the song its shots back
    director->SetProperty("shot", Symbol("far2.shot"));
    SelectCamera();
    EXPECT_EQ(CurrentShot(), "far2.shot");
}

TEST_F(Director, FindsShotsThatSuitHowTheBandStands) {
    for (const auto& [configuration, shot] : {std::pair(1, "far1.shot"), {2, "far2.shot"}}) {
        director->SetConfiguration(configuration);
        for (int i = 0; i < 3; ++i)
            EXPECT_STREQ(director->GetCamShotByCategoryFromCameraSource("far")->Name(), shot);
    }
    EXPECT_STREQ(director->GetCamShotByCategoryFromCameraSource("drums")->Name(),
                 "drums.shot"); // there is no better
    EXPECT_EQ(director->GetCamShotByCategoryFromCameraSource("moon"), nullptr);
}

TEST_F(Director, StartsAndStopsModifiersByTheirCommands) {
    const LightPresetManager& manager = world->GetLightPresetManager();
    const auto playing = [&](const char* command) {
        director->SetProperty("lighting_preset_modifier", Symbol(command));
        world->GetLightPresetManager().Poll();
        return manager.CurrentModifier() == preset;
    };
    EXPECT_TRUE(playing("START_flash.pst"));
    EXPECT_FALSE(playing("STOP_flash.pst"));
    EXPECT_TRUE(playing("flash.pst_START"));
    EXPECT_FALSE(playing("flash.pst_STOP"));
    EXPECT_TRUE(playing("flash.pst"));
    EXPECT_TRUE(playing("moon.pst_STOP"));
}

// A song may be a download.
TEST_F(Director, KeysSendNoMessagesButThoseForTheStand) {
    Type(director, "(test (mic_stand_off {set $sent stand}) (exit_game {set $sent exit}))");
    DataVariable("sent") = 0;
    director->SetProperty("mic_stand_visibility", Symbol("exit_game"));
    EXPECT_EQ(DataVariable("sent").Type(), kDataInt);
    director->SetProperty("mic_stand_visibility", Symbol("mic_stand_off"));
    EXPECT_EQ(DataVariable("sent").ForceSym(), "stand");
    DataVariable("sent") = 0;
}

TEST_F(Director, BlendsTheLooksOfTheSong) {
    auto *const a = AddTo<RndPostProc>("a"), *const b = AddTo<RndPostProc>("b");
    a->mNoiseIntensity = 1;
    b->mNoiseIntensity = 3;
    director->Enter();
    const auto shown = [&] {
        director->Poll();
        return outer->Find<RndPostProc>("world.pp")->mNoiseIntensity;
    };
    director->Send(Message("postproc_interp", DataNode(a), DataNode(b), 0.5f));
    EXPECT_EQ(shown(), 2);
    director->SetProperty("postproc_blending_enabled", 0);
    EXPECT_EQ(shown(), 1);
    director->Send(
        Message("postproc_interp", DataNode(static_cast<Yrn::Object*>(nullptr)), DataNode(b), 0.5f));
    EXPECT_EQ(shown(), 3); // the one that there is
    Run("{$v6director cur_postprocs $first $second $blend}");
    EXPECT_EQ(DataVariable("first").GetObj(), nullptr);
    EXPECT_EQ(DataVariable("second").GetObj(), b);
    EXPECT_EQ(DataVariable("blend").Float(), 0.5f);
}

TEST_F(Director, TriggersFollowTheSong) {
    const auto insert = [](Yrn::Object* to, const char* list, Yrn::Object* object) {
        to->InsertProperty(DataArrayPtr(Symbol(list), 0), DataNode(object));
    };
    auto *const sparks = AddTo<RndMesh>("sparks.mesh"), *const smoke = AddTo<RndMesh>("smoke.mesh");
    auto *const first = AddTo<EventTrigger>("sparks.trig"), *const second = AddTo<EventTrigger>("smoke.trig");
    insert(first, "shows", sparks);
    for (const char* const list : {"shows", "sounds"}) insert(first, list, nullptr); // a script's slip
    insert(second, "shows", smoke);
    insert(AddTo<RndTriggerGroup>("sparks.grp"), "triggers", first);
    for (RndMesh* const mesh : {sparks, smoke}) mesh->SetShowing(false);
    director->SetProperty("trigger_group", Symbol("sparks.grp"));
    EXPECT_FALSE(sparks->Showing());
    director->Poll();
    EXPECT_TRUE(sparks->Showing());
    EXPECT_EQ(director->Property("trigger_group")->Sym(), "sparks.grp");

    director->Send(Message("force_trigger", Symbol("smoke.trig")));
    EXPECT_TRUE(smoke->Showing());
    director->Send(Message("force_trigger", Symbol("nothing")));
    EXPECT_FALSE(smoke->Showing()) << "the former one is taken back";
}

TEST_F(Director, ShotsCanBeHadByHandAndOnTheBigScreen) {
    std::set<Symbol> seen;
    director->SetConfiguration(0);
    for (int i = 0; i < 3; ++i) {
        Run("{$v6director cycle_shot}");
        SelectCamera();
        seen.insert(CurrentShot());
    }
    EXPECT_EQ(seen.size(), 3u);
    Run("{$v6director force_shot nothing}");

    EXPECT_FALSE(Run("{$v6director has_intro_song_shot}").Int());
    AddTo<CamShot>("intro.shot")->SetProperty("category", Symbol("intro_song"));
    world->GetCameraManager().SyncObjects();
    EXPECT_TRUE(Run("{$v6director has_intro_song_shot}").Int());
    Run("{$v6director play_intro_song_shot}");
    outer->GetCameraManager().PrePoll();
    EXPECT_EQ(CurrentShot(), "intro.shot");
    EXPECT_TRUE(director->Property("pick_shot_disabled")->Int()) << "it is not cut short";

    director->SetProperty("jumbotron_shot", Symbol("drums.shot"));
    EXPECT_TRUE(director->Property("jumbotron_shot")->Sym().Null()) << "there is no screen";
    AddTo<RndTexRenderer>("screen.rnd");
    director->SetNewWorld(outer.get());
    director->SetNewWorld(world.get()); // who finds its screen
    for (const char* const shot : {"drums.shot", "far1.shot"}) {
        EXPECT_EQ(director->Property("jumbotron_shot")->Sym(), shot);
        director->SetProperty("jumbotron_shot", Symbol("far1.shot"));
    }
}

TEST_F(Director, SongPreferencesKeepTheirListsInOrder) {
    auto* const pref = AddTo<V6SongPref>("V6SongPref");
    int at = 0;
    for (const char* name : {"f", "b", "e", "b", "a", "c"})
        pref->InsertProperty(
            DataArrayPtr(Symbol("minivenues"),
                         std::min(at++, pref->PropertySize(DataArrayPtr{DataNode(Symbol("minivenues"))}))),
            DataNode(Symbol(name)));
    std::string ids;
    for (const Symbol id : pref->Minivenues()) ids += id.Str();
    EXPECT_EQ(ids, "abce");
}

// The keys and the shots of a song say what the band will play: nothing else needs its samples.
TEST_F(Director, SongPreferencesOfEveryRevisionAreRead) {
    struct Case {
        const char* property;
        int since;
        DataNode value, before;
    };
    const Case kCases[] = {
        {"dreamscape_outfit", 3, "cape", ""},
        {"studio_outfit", 4, "coat", ""},
        {"tempo", 6, "fast", ""},
        {"song_clips", 9, "clips", "none"},
        {"dreamscape_font", 11, "font", "none"},
        {"dreamscape_camera", 13, 3, 0},
        {"lyric_part", 20, "HARM2", "HARM1"},
        {"drum_set", 21, "drums", "drum_tessrin"},
        {"era", 21, "late", "early"},
        {"media_dir", 0, "", {}},
        {"song_intro_cam", 25, "intro", ""},
        {"win_cam", 25, "win", ""},
    };
    for (int revision = 0; revision <= 25; ++revision) {
        SCOPED_TRACE(revision);
        MemStream stream(kBigEndian);
        const auto skipped = [&](int since, int before, int count) {
            for (int i = 0; revision >= since && revision < before && i < count; ++i) stream << "gone";
        };
        stream << revision;
        WriteObjectRecord(stream);
        skipped(0, 2, 1);
        if (revision > 14) stream << "park";
        stream << 2 << "a"
               << "b" << 0 << 1 << "group" << 1 << "scene";
        if (revision > 2) stream << "cape";
        if (revision > 3) stream << "coat";
        for (const char* const instrument : {"i0", "i1", "i2", "i3"}) {
            if (revision > 15) stream << 1;
            if (revision > 4) stream << instrument;
        }
        if (revision > 5) stream << "fast";
        if (revision > 6 && revision < 17) stream << 9;
        if (revision > 8) stream << "clips";
        skipped(10, 16, 1);
        if (revision > 10) stream << "font";
        skipped(12, 23, 3);
        skipped(12, 18, 1);
        skipped(19, 23, 1);
        if (revision > 12) stream << 3;
        if (revision > 19) stream << "HARM2";
        if (revision > 20)
            stream << "coat"
                   << "cape"
                   << "drums"
                   << "late";
        if (revision > 21) stream << "shots";
        if (revision > 23) stream << "somebody/s folder";
        if (revision > 24)
            stream << "intro"
                   << "win";

        auto* const pref = Loaded<V6SongPref>(stream, "pref");
        for (const Case& each : kCases)
            EXPECT_TRUE(*pref->Property(each.property) == (revision < each.since ? each.before : each.value))
                << each.property;
        EXPECT_EQ(pref->Venue(), revision > 14 ? "park" : "dreamscape");
        EXPECT_EQ(pref->Minivenues().size(), 2u);
        EXPECT_EQ(pref->Instruments(3).empty() ? Symbol() : pref->Instruments(3).front(),
                  revision > 4 ? "i3" : "");
    }
}

TEST_F(Director, SongPreferencesOfferTheScenesThereAre) {
    TempFolder folder;
    for (const char* const file :
         {"world/harbour/harbour.tolv", "world/harbour/harbour_props.tolv",
          "world/quillmere01/quillmere01.tolv", "world/greenscreen/greenscreen.tolv"})
        folder.Write(file, "");
    auto* const pref = AddTo<V6SongPref>("pref");
    const auto offered = [&](int all) {
        const DataNode names = pref->Send(Message("get_scenes", "world/*.tolv", all));
        std::set<std::string> sorted;
        for (const DataNode& name : *names.LiteralArray()) sorted.insert(name.ForceSym().Str());
        return sorted;
    };
    EXPECT_EQ(offered(0), std::set<std::string>{"harbour"});
    EXPECT_EQ(offered(1).size(), 4u);
}

TEST_F(Director, KnowsTheClipsThatASongPlays) {
    auto* const member = AddTo<V6Character>("pomberl");
    auto* const shot = AddTo<RovuCamShot>("solo.shot");
    shot->Send(Message("add_target", DataNode(static_cast<Yrn::Object*>(member))));
    shot->SetProperty(DataArrayPtr(Symbol("targets"), 0, Symbol("anim")), DataNode("song_roll"));
    auto* const staging = new ObjectDir;
    staging->SetName("a_show", staging);
    (new V6SongPref)->SetName("V6SongPref", staging);
    staging->FindObjectUpwards("V6SongPref")->SetProperty("venue", Symbol("none"));
    auto* const song = new RndPropAnim;
    song->SetName("song.anim", staging);
    const auto key = [&](const char* property, const char* value) {
        song->AddKeys(director, DataArrayPtr{DataNode(Symbol(property))}, PropKeys::kSymbol)
            ->SetKeyVal(0, DataNode(Symbol(value)));
    };
    key("hist_clip_kestovane", "song_solo");
    key("shot", "solo.shot");
    director->SetProperty("outfit", DataNode(static_cast<Yrn::Object*>(AddTo<OutfitLoader>("world.outfit"))));
    director->Send(Message("on_outfit_loaded", Symbol("songs"), static_cast<Yrn::Object*>(staging)));
    EXPECT_TRUE(director->IsRequiredAnimation("kestovane", "song_solo"));
    EXPECT_TRUE(director->IsRequiredAnimation("pomberl", "song_roll"));
    EXPECT_FALSE(director->IsRequiredAnimation("pomberl", "song_solo"));
    EXPECT_FALSE(director->IsRequiredAnimation("somebody", "song_solo"));
    delete staging;
}

// A name that the venue has stays the venue's, and the next song finds the venue as it was.
TEST_F(Director, SongsBringTheBandAndShotsOfTheirOwn) {
    TempFolder folder;
    TheLoadMgr.Init();
    TheLoadMgr.RegisterFactory("tolv", DirLoader::New);
    Yrn::Object::Register<RndDir>();
    const auto save = [&]<class T>(const char* file, std::initializer_list<const char*> names, T*) {
        RndDir dir;
        dir.SetName("own", &dir);
        for (const char* const name : names) (new T)->SetName(name, &dir);
        ASSERT_TRUE(DirLoader::SaveObjects(file, &dir));
        dir.DeleteObjects();
    };
    save("shots.tolv", {"near.shot", "stage.shot"}, static_cast<RovuCamShot*>(nullptr));
    folder.Write("world/shared/readme", ""); // there is such a folder
    save("world/shared/chars.tolv", {"kestovane", "pomberl"}, static_cast<V6Character*>(nullptr));
    auto* const stage = new CamShot;
    stage->SetName("stage.shot", outer.get());
    director->SetProperty("outfit", DataNode(static_cast<Yrn::Object*>(AddTo<OutfitLoader>("world.outfit"))));

    const auto play = [&](const char* shots) {
        auto* const staging = new ObjectDir;
        staging->SetName("a_show", staging);
        auto* const pref = new V6SongPref;
        pref->SetName("V6SongPref", staging);
        pref->SetProperty("venue", Symbol("blank"));
        pref->SetProperty("cam_dir", shots);
        director->Send(Message("on_outfit_loaded", Symbol("songs"), static_cast<Yrn::Object*>(staging)));
        director->SetNewWorld(world.get());
        director->SetNewWorld(outer.get());
        return std::unique_ptr<ObjectDir>(staging);
    };
    auto song = play("shots.tolv");
    EXPECT_TRUE(outer->FindObject("near.shot"));
    EXPECT_EQ(outer->FindObject("stage.shot"), stage);
    Run("{do {set $who ''} {set $each 7} {$v6director iterate_chars $each {set $who {sprint $who {$each name}"
        " ' '}}}}");
    EXPECT_STREQ(DataVariable("who").Str(), "kestovane pomberl ");
    EXPECT_EQ(DataVariable("each").Int(), 7);
    song = play("");
    EXPECT_FALSE(outer->FindObject("near.shot"));
}

TEST_F(Director, ParticlesEndInTheVenueAndItsProps) {
    auto* const prop = AddTo<RndDir>("fountain");
    RndParticleSys* systems[] = {AddTo<RndParticleSys>("smoke.part"), new RndParticleSys};
    systems[1]->SetName("water.part", prop);
    for (RndParticleSys* const system : systems) system->mEmitRate = {5, 5};
    Run("{$v6director kill_particles}");
    for (RndParticleSys* const system : systems) EXPECT_EQ(system->mEmitRate.y, 0) << system->Name();
}

// A venue that is wanted stays where it is; those that nobody wants any more make room for the new ones.
TEST_F(Director, GivesVenuesTheirPlaces) {
    auto* const loader = AddTo<OutfitLoader>("world.outfit");
    Type(loader, "(world (category (songs (outfits (none))) (spare (outfits (none))) (v0 (outfits (any)))"
                 " (v1 (outfits (any))) (v2 (outfits (any))) (v3 (outfits (any)))))");
    director->SetProperty("outfit", DataNode(static_cast<Yrn::Object*>(loader)));
    auto& categories = loader->Categories();
    for (const auto& [name, category] : {std::pair("ellisport", 2), {"brackwane", 4}})
        categories[category].objects.push_back(AddTo<WorldDir>(name));
    const auto places = [&](std::list<Symbol> wanted) {
        for (OutfitLoader::Category& category : categories) category.dirty = false;
        director->LoadVenues(4, 2, wanted);
        std::string text;
        for (int i = 2; i < 6; ++i) {
            const OutfitLoader::Category& category = categories[i];
            text += category.objects.empty() ? "-" : category.objects.front()->Name();
            text += category.dirty ? "* " : " ";
        }
        for (const Symbol name : wanted) text += name.Str();
        return text;
    };
    EXPECT_EQ(places({"brackwane"}), "ellisport* - - brackwane ");
    EXPECT_EQ(places({"saltmarrowfen"}), "ellisport* brackwane* - - saltmarrowfen");
    EXPECT_EQ(places({"ostlen", "ellisport", "dreamscape"}), "brackwane* -* - ellisport dreamscapeostlen");
}

TEST_F(Director, AWorldThatDiesLeavesTheDirector) {
    auto* const venue = AddTo<WorldDir>("brackwane");
    const auto arrived = [&] {
        director->Send(Message("on_outfit_loaded", Symbol("v0"), static_cast<Yrn::Object*>(venue)));
        return director->Send(Message("get_venue")).GetObj();
    };
    EXPECT_EQ(arrived(), venue);
    delete venue;
    EXPECT_EQ(director->Send(Message("get_venue")).GetObj(), nullptr);
}

TEST_F(Director, EveryExtraIsSeenBeforeOneComesAgain) {
    auto* const loader = AddTo<OutfitLoader>("extras.outfit");
    Type(loader,
         "(extras (category (left (outfits (ann) (bob) (cid))) (right (outfits (ann) (bob) (cid)))))");
    std::map<Symbol, int> seen;
    for (int turn = 0; turn < 3; ++turn) {
        director->SelectExtras(loader);
        for (const OutfitLoader::Category& category : loader->Categories())
            ++seen[category.OutfitName(category.selected)];
    }
    for (const char* const extra : {"ann", "bob", "cid"}) EXPECT_EQ(seen[extra], 2) << extra;
}
