// Spotlights: how they aim and place their parts, what they are drawn with, and the presets that drive them.
#include "tests/world/WorldScene.h"

#include "core/MakeString.h"
#include "core/Trig.h"
#include "tests/TempFolder.h"
#include "world/World.h"

#include <set>

namespace {

class Lights : public WorldScene {
protected:
    void SetUp() override {
        WorldScene::SetUp();
        WorldInit();
        SetTheWorld(world.get());
    }
    void TearDown() override {
        world.reset();
        WorldTerminate();
        WorldScene::TearDown();
    }
    Spotlight* AddSpot(const char* name, const Vector3& place = {}) {
        auto* const spot = AddTo<Spotlight>(name);
        spot->SetLocalPos(place);
        return spot;
    }
    static void Set(Spotlight* spot, const Yrn::Color& color, float intensity) {
        spot->SetColorIntensity(color, intensity);
    }
    // Two looks: the spotlight red, then blue, held for 10 frames each with 5 between.
    LightPreset* AddRedAndBlue(Spotlight* spot, bool looping = false) {
        auto* const preset = AddTo<LightPreset>("preset");
        preset->SetSpotlight(spot, SpotlightEntry::kEverything);
        for (const Yrn::Color& color : {Yrn::Color(1, 0, 0), Yrn::Color(0, 0, 1)}) {
            Set(spot, color, 1);
            LightPreset::Keyframe& look = preset->AddKeyframe();
            look.mDuration = 10;
            look.mFadeOut = 5;
        }
        preset->SetProperty("looping", looping);
        preset->CacheFrames();
        return preset;
    }
};

} // namespace

// ---- Aim

TEST_F(Lights, AimAtWhatMoves) {
    Spotlight* const spot = AddSpot("spot", {0, 0, 100});
    auto* const singer = AddTo<RndTransformable>("singer");
    spot->SetProperty("target", static_cast<Yrn::Object*>(singer));
    singer->SetLocalPos({30, 40, 100});
    spot->Poll();
    ExpectNear(spot->WorldXfm().m.y, {0.6f, 0.8f, 0});
    singer->SetLocalPos({50, 0, 100}); // straight along x
    spot->Poll();
    ExpectNear(spot->WorldXfm().m.y, {1, 0, 0});
    singer->SetLocalPos({0, 0, 100}); // where the lamp is
    spot->Poll();
    ExpectNear(spot->WorldXfm().m.y, {1, 0, 0});
    // Damped, it goes a part of the way each second.
    spot->SetProperty("damping_constant", 0.5f);
    singer->SetLocalPos({0, 50, 100});
    TheTaskMgr.SetSecondsAndBeat(1, 2, false);
    spot->Poll();
    EXPECT_GT(spot->WorldXfm().m.y.x, 0.2f);
    EXPECT_GT(spot->WorldXfm().m.y.y, 0.2f);
}

TEST_F(Lights, LeaveARoundSpotOnTheFloor) {
    Spotlight* const spot = AddSpot("spot", {0, 0, 100});
    auto* const floor = AddTo<RndTransformable>("floor");
    Yrn::Matrix3 tilted;
    MakeRotMatrixX(0.5f, tilted);
    floor->SetLocalRot(tilted);
    spot->SetProperty("spot_material", static_cast<Yrn::Object*>(AddTo<RndMat>("mat")));
    spot->SetProperty("spot_target", static_cast<Yrn::Object*>(floor));
    spot->SetProperty("spot_height", 1.0f);
    Yrn::Matrix3 down;
    MakeRotMatrixX(-kPi / 2, down);
    spot->SetLocalRot(down);
    spot->UpdateTransforms();
    ExpectNear(spot->FloorSpot().mPlace.v, {0, 0, 1});
    EXPECT_NEAR(Length(spot->FloorSpot().mPlace.m.y), 30, 0.01f);
    // At 30 degrees it is twice as long.
    MakeRotMatrixX(-kPi / 6, down);
    spot->SetLocalRot(down);
    spot->UpdateTransforms();
    EXPECT_NEAR(spot->FloorSpot().mPlace.v.y, 99 * std::sqrt(3.0f), 0.1f);
    EXPECT_NEAR(Length(spot->FloorSpot().mPlace.m.y), 60, 0.1f);
}

TEST_F(Lights, TakeTheirSlavesAlong) {
    Spotlight* const spot = AddSpot("spot", {10, 20, 30});
    auto *const light = AddTo<RndLight>("light"), *const parent = AddTo<RndLight>("parent");
    parent->SetLocalPos({1, 2, 3});
    light->SetTransParent(parent, false);
    spot->InsertProperty(DataArrayPtr(Symbol("slaves"), 0), DataNode(static_cast<Yrn::Object*>(light)));
    spot->Poll();
    ExpectNear(light->WorldXfm().v, {10, 20, 30});
    spot->SetShowing(false);
    spot->Poll();
    EXPECT_FALSE(light->Showing());
}

// ---- Beams

TEST_F(Lights, BeamsHaveTheRowsThatTheirLengthNeeds) {
    Spotlight* const spot = AddSpot("spot");
    spot->SetProperty("length", 100.0f);
    ASSERT_TRUE(spot->BeamMesh());
    EXPECT_EQ(spot->BeamMesh()->NumVerts(), 28);
    EXPECT_EQ(spot->BeamMesh()->NumFaces(), 42);
    spot->SetProperty("is_cone", 1);
    EXPECT_EQ(spot->BeamMesh()->NumVerts(), 48);
    EXPECT_EQ(spot->BeamMesh()->NumFaces(), 60);
    spot->SetProperty("length", 0.0f);
    EXPECT_FALSE(spot->BeamMesh());

    // Whatever a file says, the numbers of a beam are numbers, and nothing lies behind the lamp.
    for (const char* cone : {"is_cone", "flare_enabled"}) {
        for (const float border : {0.5f, 3.0f}) {
            spot->SetProperty("length", 0.0f);
            spot->SetProperty("is_cone", std::string(cone) == "is_cone");
            spot->SetProperty("top_radius", 0.0f);
            spot->SetProperty("bottom_border", border);
            spot->SetProperty("length", 1e9f);
            for (int i = 0; i < spot->BeamMesh()->NumVerts(); ++i) {
                const RndMesh::Vert& vert = spot->BeamMesh()->Verts(i);
                EXPECT_TRUE(std::isfinite(vert.uv.x) && std::isfinite(vert.pos.x));
                EXPECT_GE(vert.pos.y - vert.pos.z, 0);
            }
        }
    }
}

// A drawer that lights beams by itself wants them finer, in one of five shapes.
TEST_F(Lights, FineBeamsFillTheirShape) {
    struct Fine : SpotlightDrawer {
        bool IsNG() override { return true; }
    };
    Fine drawer;
    drawer.Select();
    Spotlight* const spot = AddSpot("spot");
    for (const auto& [property, value] : {std::pair("top_radius", 2.0f),
                                          {"bottom_radius", 10.0f},
                                          {"top_side_border", 0.0f},
                                          {"bottom_side_border", 0.5f}})
        spot->SetProperty(property, value);
    struct Case {
        int shape, sections, segments, verts, faces;
    };
    for (const Case& each : {Case{0, 0, 0, 32, 60}, Case{0, 0, 6, 20, 36}, Case{1, 0, 0, 14, 24},
                             Case{2, 0, 0, 66, 100}, Case{2, 2, 4, 15, 16}, Case{3, 2, 4, 25, 32},
                             Case{4, 0, 9, 25, 32}}) { // all quads are as fine as the first one
        SCOPED_TRACE(each.shape);
        spot->SetProperty("length", 0.0f);
        spot->SetProperty("shape", each.shape);
        spot->SetProperty("sections", each.sections);
        spot->SetProperty("segments", each.segments);
        spot->SetProperty("length", 50.0f);
        RndMesh& beam = *spot->BeamMesh();
        EXPECT_EQ(beam.NumVerts(), each.verts);
        EXPECT_EQ(beam.NumFaces(), each.faces);
        Box box;
        for (int i = 0; i < beam.NumVerts(); ++i) box.GrowToContain(beam.Verts(i).pos, i == 0);
        EXPECT_FLOAT_EQ(box.min.z, -50);
        EXPECT_FLOAT_EQ(box.max.z, 0);
        EXPECT_GE(box.max.x, 6.49f) << "what lies within the dark border";
        EXPECT_LE(box.max.x, 6.5f * 1.42f) << "the corners stand further out";
    }
}

// ---- Presets

TEST_F(Lights, PresetsHoldTheirLooksAndFadeBetweenThem) {
    Spotlight* const spot = AddSpot("spot");
    LightPreset* const preset = AddRedAndBlue(spot);
    EXPECT_EQ(preset->EndFrame(), 30);
    const auto redAt = [&](float frame) {
        preset->SetFrame(frame, 1);
        return spot->GetColor().r;
    };
    for (const auto& [frame, red] :
         {std::pair(-1.0f, 1.0f), {10, 1}, {12.5f, 0.5f}, {15, 0}, {29, 0}, {99, 0}})
        EXPECT_NEAR(redAt(frame), red, 0.01f) << frame;
    preset->SetProperty("looping", 1);
    for (const auto& [frame, red] : {std::pair(27.5f, 0.5f), {32, 1}, {45, 0}})
        EXPECT_NEAR(redAt(frame), red, 0.01f);
}

TEST_F(Lights, PresetsFadeTheWholeScene) {
    auto* const environ = AddTo<RndEnviron>("stage.env");
    auto* const light = AddTo<RndLight>("front.lit");
    environ->AddLight(light);
    auto* const drawer = AddTo<SpotlightDrawer>("haze.draw");
    auto* const preset = AddTo<LightPreset>("preset");
    preset->SetProperty("property_flags", -1);
    preset->SyncKeyframeTargets();
    environ->SetFogEnable(true);
    for (const float part : {0.0f, 1.0f}) {
        environ->AmbientColor() = {part, 0, 0};
        environ->FogStart() = 10 * part;
        environ->FogEnd() = 100 + 100 * part;
        light->SetColor({0, part, 0});
        light->SetRange(50 + 50 * part);
        drawer->SetProperty("total", part);
        LightPreset::Keyframe& look = preset->AddKeyframe();
        look.mDuration = 10;
        look.mFadeOut = 10;
    }
    preset->CacheFrames();
    for (const auto& [frame, part] : {std::pair(5.0f, 0.0f), {15, 0.5f}, {25, 1}}) {
        preset->SetFrame(frame, 1);
        EXPECT_NEAR(environ->AmbientColor().r, part, 0.01f);
        EXPECT_NEAR(environ->FogStart(), 10 * part, 0.1f);
        EXPECT_NEAR(environ->FogEnd(), 100 + 100 * part, 0.1f);
        EXPECT_NEAR(light->GetColor().g, part, 0.01f);
        EXPECT_NEAR(light->Range(), 50 + 50 * part, 0.1f);
        EXPECT_NEAR(drawer->Params().mTotal, part, 0.01f);
    }
    preset->Send(Message("view_keyframe", 0));
    EXPECT_NEAR(environ->AmbientColor().r, 0, 0.01f);
    environ->AmbientColor() = {0.25f, 0, 0};
    preset->Send(Message("set_keyframe", 0));
    preset->SetFrame(25, 1);
    preset->SetFrame(5, 1);
    EXPECT_NEAR(environ->AmbientColor().r, 0.25f, 0.01f);
}

TEST_F(Lights, TheFirstPresetOfAFrameDecides) {
    Spotlight* const spot = AddSpot("spot");
    LightPreset *const preset = AddRedAndBlue(spot), *const second = AddTo<LightPreset>("second");
    Set(spot, {0, 1, 0}, 0.25f);
    second->SetSpotlight(spot, SpotlightEntry::kEverything);
    second->AddKeyframe();
    preset->SetProperty("property_flags", LightPreset::kSpotColor);
    LightPreset::ClearSetPropertiesThisFrame();
    preset->SetFrameEx(0, 1, false);
    second->SetFrameEx(0, 1, false);
    EXPECT_EQ(spot->GetColor(), Yrn::Color(1, 0, 0));
    EXPECT_NEAR(spot->GetIntensity(), 0.25f, 0.01f);
}

TEST_F(Lights, PresetsSurviveTheirRecordAndTheirObjects) {
    Spotlight *const spot = Add<Spotlight>("spot"), *const other = Add<Spotlight>("other");
    auto* const preset = Add<LightPreset>("preset");
    preset->SyncKeyframeTargets();
    Set(spot, {1, 0.5f, 0}, 0.75f);
    preset->AddKeyframe().mDuration = 12;
    LightPreset* const copy = Reloaded(preset, "copy");
    EXPECT_EQ(copy->EndFrame(), 12);
    const auto named = [&](int entry) {
        const char* const script =
            MakeString("{copy get (keyframes 0 spotlight_entries %d spotlight)}", entry);
        return std::string(Run(script).Str());
    };
    EXPECT_EQ(named(0) + " " + named(1), "spot other");
    delete other;
    EXPECT_EQ(named(1), "<obj index out of bounds>");
    Set(spot, {0, 0, 0}, 0);
    copy->SetFrame(0, 1);
    EXPECT_NEAR(spot->GetColor().g, 0.5f, 0.01f);
    EXPECT_NEAR(spot->GetIntensity(), 0.75f, 0.01f);

    // A spotlight that the file does not know stays dark in it.
    Spotlight* const late = Add<Spotlight>("late");
    LightPreset* const again = Reloaded(preset, "again");
    again->SetFrame(0, 1);
    EXPECT_EQ(late->GetIntensity(), 0);
}

TEST_F(Lights, AKeyframeWithoutAnEntryForEachObjectIsDamaged) {
    auto* const preset = Add<LightPreset>("preset");
    MemStream stream(kBigEndian);
    stream << 18;
    WriteObjectRecord(stream);
    WriteAnimRecord(stream);
    stream << 1 << 0.0f << 0.0f << 0 << 0 << 0 << "" << 0;
    for (int i = 0; i < 9; ++i) stream << 0;
    Add<Spotlight>("spot");
    stream << 1 << "spot" << 0 << 0 << false << "" << 0 << "" << 0.0f << 0 << 4 << false << false << 0 << 0
           << "" << 1;
    stream.Seek(0, BinStream::kSeekBegin);
    preset->Load(stream);
    EXPECT_TRUE(stream.Fail());
    EXPECT_TRUE(preset->Keyframes().empty());
}

TEST_F(Lights, PresetsAreSteppedByHandFourBeatsAhead) {
    Spotlight* const spot = AddSpot("spot");
    LightPreset* const preset = AddRedAndBlue(spot);
    preset->SetProperty("manual", 1);
    for (LightPreset::Keyframe& look : preset->Keyframes()) look.mFadeOut = 480; // a beat
    preset->CacheFrames();
    preset->StartAnim();
    LightPreset::ResetEvents();
    const auto redAt = [&](float beat) {
        TheTaskMgr.SetSecondsAndBeat(beat / 2, beat, false);
        preset->SetFrame(beat * 480, 1);
        return spot->GetColor().r;
    };
    TheTaskMgr.SetSecondsAndBeat(5, 10, false);
    LightPreset::OnNext();
    for (const auto& [beat, red] : {std::pair(12.9f, 1.0f), {13, 1}, {13.5f, 0.5f}, {14, 0}, {20, 0}})
        EXPECT_NEAR(redAt(beat), red, 0.01f) << beat;
}

// ---- Who plays

TEST_F(Lights, TheBestPresetsForTheWantedWordsArePicked) {
    const auto add = [&](const char* name, const char* category,
                         std::initializer_list<const char*> adjectives, int least) {
        auto* const preset = AddTo<LightPreset>(name);
        preset->SetProperty("category", Symbol(category));
        preset->SetProperty("min_excitement", least);
        int i = 0;
        for (const char* word : adjectives)
            preset->InsertProperty(DataArrayPtr(Symbol("adjectives"), i++), DataNode(Symbol(word)));
        return preset;
    };
    add("plain", "verse", {}, 0);
    LightPreset* const warm = add("warm", "verse", {"warm"}, 0);
    add("cool", "verse", {"cool"}, 0);
    LightPreset* const wild = add("wild", "verse", {"warm", "fast"}, 3);
    add("chorus", "chorus", {"warm"}, 0);
    world->SyncObjects();
    world->Enter();
    LightPresetManager& manager = world->GetLightPresetManager();
    Run("{$world set_lighting verse (warm) 0}");
    EXPECT_EQ(manager.CurrentPreset(), warm);
    Run("{$world set_lighting verse (warm fast) 0}");
    EXPECT_EQ(manager.CurrentPreset(), warm);
    Run("{$world set_excitement 4}");
    EXPECT_EQ(manager.CurrentPreset(), wild);

    manager.ForcePreset(warm);
    Run("{$world set_excitement 4}");
    EXPECT_EQ(manager.CurrentPreset(), warm);
    delete warm; // a script's slip: nothing points at it any more
    FrameAt(1);
    EXPECT_EQ(manager.CurrentPreset(), nullptr);
}

TEST_F(Lights, PresetsOfAPoolComeInTurn) {
    for (const char* const name : {"a", "b", "c"})
        AddTo<LightPreset>(name)->SetProperty("category", Symbol("verse"));
    world->SyncObjects();
    world->Enter();
    const LightPresetManager& manager = world->GetLightPresetManager();
    Run("{$world set_lighting verse () 0}");
    const auto shown = [&] { return std::string(manager.CurrentPreset()->Name()); };
    std::string seen = shown();
    for (int i = 0; i < 5; ++i) {
        Run("{$world next_lighting}");
        seen += shown();
    }
    EXPECT_EQ(seen.substr(0, 3), seen.substr(3));
    EXPECT_EQ(std::set<char>(seen.begin(), seen.end()).size(), 3u);
    Run("{$world ignore_lighting_events 1}");
    Run("{$world next_lighting}");
    EXPECT_EQ(shown(), seen.substr(5));
}

// An editor's mouse hits the can of a lamp, where it hangs, though it is hidden.
TEST_F(Lights, AreHitAtTheirCan) {
    Spotlight* const spot = AddSpot("spot", {0, 0, 100});
    auto* const can = AddTo<RndMesh>("can.mesh");
    can->SetNumVerts(3);
    for (const auto& [i, x, z] : {std::tuple(0, -5, -5), {1, 5, -5}, {2, 0, 5}})
        can->Verts(i).pos = Vector3(static_cast<float>(x), 0, static_cast<float>(z));
    can->SetNumFaces(1);
    can->Faces()[0] = {0, 1, 2};
    can->Sync(RndMesh::kSyncPos | RndMesh::kSyncFaces);
    can->SetSphere({{}, 10});
    can->SetShowing(false);
    float distance = 0;
    Plane plane;
    const auto hit = [&](float z) {
        return spot->CollideShowing({{0, -50, z}, {0, 50, z}}, distance, plane);
    };
    EXPECT_EQ(hit(100), nullptr);
    spot->SetProperty("light_can", static_cast<Yrn::Object*>(can));
    EXPECT_EQ(hit(100), spot);
    EXPECT_NEAR(distance, 0.5f, 0.01f);
    EXPECT_EQ(hit(0), nullptr);
    EXPECT_FALSE(can->Showing());
}

TEST_F(Lights, ModifiersEndAsTheyAreTold) {
    Spotlight* const spot = AddSpot("spot");
    LightPreset* const preset = AddRedAndBlue(spot);
    LightPresetManager& manager = world->GetLightPresetManager();
    manager.DoModifierOnce(preset);
    FrameAt(0.9f);
    EXPECT_EQ(manager.CurrentModifier(), preset);
    FrameAt(1.1f);
    EXPECT_EQ(manager.CurrentModifier(), nullptr);
    // A jump in the song passes all of these at once.
    manager.StartModifier(preset);
    manager.StopModifier(preset);
    manager.StartModifier(preset);
    manager.StopModifier(preset);
    FrameAt(1.2f);
    EXPECT_EQ(manager.CurrentModifier(), nullptr);
}

TEST_F(Lights, HuesKeepWhatIsBright) {
    LightHue hue;
    EXPECT_EQ(hue.TranslateColor({2, 1, 0}), Yrn::Color(2, 1, 0));
}

// A map has, for each hue from left to right, what becomes of it.
TEST_F(Lights, HuesMapColoursByABitmap) {
    const TempFolder folder;
    TheLoadMgr.Init();
    const auto map = [&](const char* file, const Yrn::Color& color) {
        LightHue hue;
        hue.SetProperty("path", file);
        return hue.TranslateColor(color);
    };
    LightHue().Send(Message("save_default", "same.bmp"));
    for (const Yrn::Color& color : {Yrn::Color(1, 0, 0), Yrn::Color(0, 1, 0), Yrn::Color(0.5f, 0, 0.5f)}) {
        const Yrn::Color same = map("same.bmp", color);
        EXPECT_NEAR(same.r, color.r, 0.03f);
        EXPECT_NEAR(same.g, color.g, 0.03f);
        EXPECT_NEAR(same.b, color.b, 0.03f);
    }
    RndBitmap green;
    green.Create(8, 1, 0, 24, RndBitmap::kOrderRows, nullptr, nullptr);
    for (int x = 0; x < 8; ++x) green.SetPixelColor(x, 0, 0, 255, 0, 255);
    green.SaveBmp("green.bmp");
    const Yrn::Color mapped = map("green.bmp", {2, 0, 0});
    EXPECT_NEAR(mapped.r, 0, 0.03f);
    EXPECT_NEAR(mapped.g, 2, 0.03f) << "as bright as before";
}

// In passes that are no picture no drawer comes after the world: each lamp draws itself, in its own light.
TEST_F(Lights, DrawThemselvesWhereNoDrawerComes) {
    struct Probe : RndDrawable {
        void DrawShowing() override { mSeen.push_back(RndEnviron::sCurrent->AmbientColor()); }
        std::vector<Yrn::Color> mSeen;
    };
    Rnd renderer;
    TheRnd = &renderer;
    Spotlight* const spot = AddSpot("spot");
    Set(spot, {1, 0.5f, 0}, 0.5f);
    auto* const probe = AddTo<Probe>("probe");
    for (RndDrawable* const draw : std::initializer_list<RndDrawable*>{nullptr, spot, probe})
        spot->InsertProperty(DataArrayPtr(Symbol("additional_objects"), 0),
                             DataNode(static_cast<Yrn::Object*>(draw)));
    RndEnviron room;
    room.Select(nullptr);
    spot->DrawShowing(); // which leaves it to the drawer
    EXPECT_TRUE(probe->mSeen.empty());
    renderer.SetDrawMode(1);
    spot->DrawShowing();
    ASSERT_EQ(probe->mSeen.size(), 1u);
    EXPECT_EQ(probe->mSeen[0], Yrn::Color(0.5f, 0.25f, 0, 0.5f));
    EXPECT_EQ(RndEnviron::sCurrent, &room);
    spot->LoseTarget();
    spot->DrawShowing();
    EXPECT_EQ(probe->mSeen.size(), 1u);
    RndEnviron::sCurrent = nullptr;
    TheRnd = nullptr;
}

TEST_F(Lights, NameTheMaterialsThatTheyDrawWith) {
    Spotlight* const spot = AddSpot("spot");
    auto* const can = AddTo<RndMesh>("can.mesh");
    spot->SetProperty("light_can", static_cast<Yrn::Object*>(can));
    std::list<RndMat*> mats;
    spot->Mats(mats, true);
    EXPECT_TRUE(mats.empty());
    const auto add = [&](const char* name) { return AddTo<RndMat>(name); };
    RndMat *const lens = add("lens.mat"), *const floor = add("floor.mat"), *const metal = add("can.mat"),
                  *const beam = add("beam.mat");
    can->SetMat(metal);
    for (const auto& [property, mat] :
         {std::pair("lens_material", lens), {"spot_material", floor}, {"material", beam}})
        spot->SetProperty(property, static_cast<Yrn::Object*>(mat));
    spot->Mats(mats, false);
    EXPECT_EQ(mats, (std::list<RndMat*>{lens, floor, metal, beam}));
    mats.clear();
    spot->Mats(mats, true); // with one more for many lenses at once, which belongs to whoever asks
    ASSERT_EQ(mats.size(), 5u);
    const std::unique_ptr<RndMat> many(*std::next(mats.begin()));
    EXPECT_NE(many->ShaderOptions().mFlags, lens->ShaderOptions().mFlags);
}

// ---- Records of former days

namespace {

class OldLights : public Lights {
protected:
    void SetUp() override {
        Lights::SetUp();
        for (const char* const name : {"beam.mat", "spot.mat", "flare.mat", "lens.mat"}) Add<RndMat>(name);
        for (const char* const name : {"can.mesh", "box.mesh", "rail.mesh"}) Add<RndMesh>(name);
        Add<RndGroup>("can.grp")->AddObject(dir.Find<RndMesh>("can.mesh"));
        Add<RndLight>("slave.lit");
        Set(Add<Spotlight>("other.spot"), {}, 0.5f);
        auto* const figure = Add<Character>("singer");
        (new RndTransformable)->SetName("bone_pelvis.mesh", figure);
    }

    // What a spotlight of that revision wrote.
    static void Write(BinStream& stream, int revision) {
        const auto material = [&](const char* name) {
            if (revision == 18)
                stream << "" << name; // what to look for, or to make
            else
                stream << name;
        };
        const auto beam = [&](float length) {
            stream << true << length << 7.0f << 3.0f << 0.1f << 0.2f << 0.25f << "beam.mat";
            if (revision == 18) stream << "beam.mat";
            stream << 1.5f;
            if (revision < 10) stream << Yrn::Color(9, 9, 9, 9);
            stream << 10.0f << 20.0f;
            if (revision > 20) stream << 2.5f << "";
            if (revision > 23) stream << 1.25f;
            if (revision > 26) stream << 3;
            if (revision > 24) stream << 1 << "box.mesh";
            if (revision > 31) stream << 4 << 6;
        };
        stream << revision;
        WriteObjectRecord(stream);
        Record record(stream, Record::kSave);
        RndMesh any;
        any.RndDrawable::SyncRecord(record);
        any.RndTransformable::SyncRecord(record);
        stream << 20.0f << 0.5f;
        if (revision < 23) stream << 2;
        beam(50);
        if (revision < 23) beam(60);
        stream << (revision < 22 ? "can.grp" : "can.mesh") << "singer";
        if (revision > 28) stream << "rail.mesh";
        stream << 2.0f;
        if (revision > 30) stream << true;
        stream << Yrn::Color(0.2f, 0.4f, 0.6f, 0.8f);
        if (revision > 9) stream << 0.5f;
        material("spot.mat");
        stream << 0.75f << "bone_head.mesh";
        if (revision > 10) {
            material("flare.mat");
            stream << 1.0f << 2.0f << 3.0f << 4.0f << 5 << 6.0f;
        }
        if (revision > 13) stream << false;
        if (revision > 14) stream << false;
        if (revision > 11) {
            stream << 8.0f << 9.0f;
            material("lens.mat");
        }
        if (revision > 12) stream << 1 << "rail.mesh";
        if (revision > 27)
            stream << 2 << "slave.lit"
                   << "gone.lit";
        if (revision > 15) stream << true;
        if (revision > 16) stream << false;
        if (revision > 25) stream << true;
        if (revision > 29) stream << "other.spot";
    }
};

} // namespace

TEST_F(OldLights, OfEveryRevisionAreRead) {
    struct Case {
        const char* property;
        int since; // the revision that first had it
        DataNode value, before;
    };
    const Case kCases[] = {
        {"spot_scale", 9, 20.0f, {}},
        {"length", 9, 50.0f, {}},
        {"bottom_radius", 9, 7.0f, {}},
        {"offset", 9, 1.5f, {}},
        {"material", 9, "beam.mat", {}},
        {"brighten", 21, 2.5f, 1.0f},
        {"expand", 24, 1.25f, 1.0f},
        {"shape", 27, 3, 0},
        {"segments", 32, 6, 0},
        {"light_can", 9, "can.mesh", {}},
        {"light_can_offset", 9, 2.0f, {}},
        {"light_can_sort", 31, 1, 0},
        {"target", 9, "singer", {}},
        {"spot_target", 29, "rail.mesh", ""},
        {"intensity", 10, 0.5f, 1.0f},
        {"spot_material", 9, "spot.mat", {}},
        {"damping_constant", 9, 0.75f, {}},
        {"flare_material", 11, "flare.mat", ""},
        {"flare_steps", 11, 5, 1},
        {"flare_enabled", 14, 0, 1},
        {"flare_visibility_test", 15, 0, 1},
        {"lens_size", 12, 8.0f, 0.0f},
        {"lens_material", 12, "lens.mat", ""},
        {"target_shadow", 16, 1, 0},
        {"animate_color_from_preset", 17, 0, 1},
        {"color_owner", 30, "other.spot", "spot"},
    };
    for (int revision = 9; revision <= 32; ++revision) {
        SCOPED_TRACE(revision);
        MemStream stream(kBigEndian);
        Write(stream, revision);
        auto* const spot = Loaded<Spotlight>(stream, "spot");
        for (const Case& each : kCases)
            EXPECT_TRUE(*spot->Property(each.property) == (revision < each.since ? each.before : each.value))
                << each.property;
        EXPECT_EQ(spot->AnimatesPosition(), revision < 17 || revision > 25);
        // Figures were aimed at as a whole, and their shadows are thrown from the middle.
        EXPECT_EQ(spot->TargetSubpart(),
                  revision > 15 && revision < 20 ? "bone_pelvis.mesh" : "bone_head.mesh");
        EXPECT_TRUE(spot->TargetValid());
        EXPECT_TRUE(spot->BeamMesh());
    }
}

TEST_F(OldLights, OfARevisionThatNobodyKnowsStopTheLoad) {
    for (const int revision : {8, 33}) {
        MemStream stream(kBigEndian);
        Write(stream, revision);
        stream.Seek(0, BinStream::kSeekBegin);
        Add<Spotlight>("spot")->Load(stream);
        EXPECT_TRUE(stream.Fail());
    }
}
