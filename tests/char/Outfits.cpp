// Outfits: what shows when one hides or asks for another, and how their files come into the figure.
#include "char/CharCuff.h"
#include "char/CharUtl.h"
#include "char/Character.h"
#include "char/OutfitConfig.h"
#include "char/OutfitCoordinator.h"
#include "core/MakeString.h"
#include "render/Group.h"
#include "render/Mat.h"
#include "render/Mesh.h"
#include "tests/TempFolder.h"
#include "tests/render/AnimScene.h"

namespace {

class Outfits : public AnimScene {
protected:
    void SetUp() override {
        AnimScene::SetUp();
        loader = Add<OutfitLoader>("OutfitLoader.outfit");
    }
    void SetCategories(OutfitLoader* to, const std::string& text) {
        types.emplace_back(DataReadString(("(figure " + text + ")").c_str(), ScriptTrust::kDisc));
        to->SetTypeDef(types.back()->Array(0));
    }
    void SetCategories(const std::string& text) { SetCategories(loader, text); }
    std::string Shown() {
        std::string names;
        for (const OutfitLoader::Category& category : loader->Categories())
            names += std::string(category.OutfitName(category.shown).Str()) + " ";
        return names;
    }
    OutfitLoader* loader;
    std::list<DataArrayPtr> types;
};

// ---- What shows

TEST_F(Outfits, HiddenOnesArePassedOver) {
    SetCategories("(category (hair (outfits (bun) (wig (hidden)) (tail))))");
    EXPECT_EQ(Shown(), "bun ");
    loader->Select("hair", "wig", 1);
    EXPECT_EQ(Shown(), "tail ");
    loader->Select("hair", "wig", -1);
    EXPECT_EQ(Shown(), "bun ");
    EXPECT_EQ(loader->Categories()[0].selected, 0) << "what shows is what was selected";
    loader->Select("hair", "crown", 1);
    EXPECT_EQ(Shown(), "none ");
    loader->Select("beard", "long", 1);
}

TEST_F(Outfits, OneHidesAndUnhidesOthers) {
    SetCategories("(category (torso (outfits (tee) (gown (hide (legs))) (coat (unhide (legs kilt)))))"
                  " (legs (outfits (jeans) (shorts) (kilt (hidden)))))");
    loader->Select("legs", "shorts", 1);
    loader->Select("torso", "gown", 1);
    EXPECT_EQ(Shown(), "gown none ");
    loader->Select("torso", "tee", 1);
    EXPECT_EQ(Shown(), "tee shorts ") << "it was selected all the time";
    loader->Select("torso", "coat", 1);
    loader->Select("legs", "kilt", 1);
    EXPECT_EQ(Shown(), "coat kilt ");
    loader->Select("torso", "tee", 1);
    EXPECT_EQ(Shown(), "tee jeans ");
}

TEST_F(Outfits, OneAsksForAnother) {
    SetCategories(
        "(category (torso (outfits (tee) (coat (desire (feet boots))))) (feet (outfits (shoes) (boots))))");
    loader->Select("torso", "coat", 1);
    EXPECT_EQ(Shown(), "coat boots ");
    loader->Select("torso", "tee", 1);
    EXPECT_EQ(Shown(), "tee shoes ");
}

TEST_F(Outfits, SomeNeverGoTogether) {
    SetCategories("(category (hair (outfits (hat) (bun))) (head (outfits (cap) (helmet) (mask))))"
                  " (exclusions (((hair hat)) ((head helmet))))");
    loader->Select("head", "helmet", 1);
    EXPECT_EQ(Shown(), "bun helmet ") << "the latest choice holds";
    loader->Select("hair", "hat", 1);
    EXPECT_EQ(Shown(), "hat mask ");
}

TEST_F(Outfits, AnImpossibleOutfitIsGivenUp) {
    SetCategories("(category (torso (outfits (tee) (ghost (hide (torso ghost))))))");
    EXPECT_FALSE(loader->Select("torso", "ghost", 1));
    EXPECT_EQ(Shown(), "tee ");
}

TEST_F(Outfits, ScriptsAskAndChoose) {
    SetCategories("(category (hair (outfits (bun) (tail) (wig))) (feet (outfits (none) (boots))))");
    const auto ask = [&](const char* script) {
        const DataNode answer = Run(script);
        return answer.Type() == kDataInt ? std::to_string(answer.Int()) : answer.ForceSym().Str();
    };
    for (const auto& [script, answer] :
         {std::pair("{OutfitLoader.outfit find_category_index feet}", "1"),
          {"{OutfitLoader.outfit find_category_index beard}", "-1"},
          {"{OutfitLoader.outfit find_outfit_index hair wig}", "2"},
          {"{OutfitLoader.outfit find_outfit_index hair 1}", "1"},
          {"{size {OutfitLoader.outfit list_categories}}", "3"},
          {"{do {OutfitLoader.outfit select hair tail} {OutfitLoader.outfit shown_name hair}}", "tail"},
          {"{do {OutfitLoader.outfit select_all 5} {OutfitLoader.outfit shown_name feet}}", "boots"},
          {"{OutfitLoader.outfit shown_index hair}", "2"},
          {"{do {OutfitLoader.outfit set_prefab (rita (hair bun))} {OutfitLoader.outfit shown_name hair}}",
           "bun"},
          {"{OutfitLoader.outfit current_name hair}", "none"},
          {"{OutfitLoader.outfit shown_index beard}", "-1"}})
        EXPECT_EQ(ask(script), answer) << script;
}

// A record of another version of the type, or with numbers that no outfit has.
TEST_F(Outfits, StoredChoicesMustFitTheType) {
    const auto read = [this](int8_t selected, int8_t shown, int outfits) {
        SetCategories("(category (hair (outfits (a) (b))))");
        MemStream stream(kBigEndian);
        stream << 3;
        WriteObjectRecord(stream);
        stream << "" << int16_t(1) << selected << shown << int16_t(outfits);
        for (int i = 0; i < outfits; ++i) stream << int8_t(0) << int8_t(0);
        stream.Seek(0, BinStream::kSeekBegin);
        Record record(stream, Record::kLoad);
        const OutfitLoader::Category kept = loader->Categories()[0];
        loader->SyncRecord(record);
        EXPECT_FALSE(stream.Fail());
        return Shown();
    };
    // The record of an object without a type takes the categories' type away, but not the categories.
    EXPECT_EQ(read(1, 1, 2), "b ");
    EXPECT_EQ(read(2, 2, 3), "b ");
    EXPECT_EQ(read(100, 100, 2), "b ");
    EXPECT_EQ(read(-9, -9, 2), "none ");
}

// ---- Colours

TEST_F(Outfits, OptionsColourTheirMaterials) {
    auto *config = Add<OutfitConfig>("hair.cfg"), *old = Add<OutfitConfig>("old.cfg");
    auto* mat = Add<RndMat>("hair.mat");
    auto* texture = Add<RndTex>("grey.tex");
    MemStream palette(kBigEndian); // of the first revision, in pairs
    palette << 0;
    WriteObjectRecord(palette);
    palette << 2;
    for (const float red : {0.25f, 0.0f, 0.75f, 0.0f}) palette << red << 0.0f << 0.0f << 1.0f;
    EXPECT_EQ(Loaded<ColorPalette>(palette, "hair.pal")->NumColors(), 2);

    Run("{hair.cfg insert (colors 0) 0}");
    Run("{hair.cfg insert (colors 0 mats 0) 0}");
    Run("{hair.cfg set (colors 0 mats 0 mat) hair.mat}");
    Run("{hair.cfg set (colors 0 mats 0 primary_palette) hair.pal}");
    EXPECT_EQ(mat->GetColor().r, 0.25f);
    config->SetColorIndex(0, 1);
    EXPECT_EQ(mat->GetColor().r, 0.75f);
    Run("{hair.pal set (colors 1) 255}");
    EXPECT_EQ(mat->GetColor().r, 1) << "it hears of the change";
    config->SetColorIndex(0, 2);
    config->SetColorIndex(7, 0);
    EXPECT_EQ(mat->GetColor().r, 1);

    Run("{hair.cfg insert (colors 0 mats 0 textures 0) grey.tex}");
    config->SetColorIndex(0, 0);
    EXPECT_EQ(mat->DiffuseTex(), texture);
    old->Copy(Reloaded(config, "copy"), Yrn::Object::kCopyFull);
    EXPECT_EQ(old->NumOptions(), 1);
    config->Randomize();
    EXPECT_LT(config->ColorIndex(0), 2);
}

// ---- Cuffs

// A sleeve along z: one corner past the tube, two far out in it, one inside, and three before its start.
TEST_F(Outfits, ACuffDrawsTheSleeveIn) {
    SetCategories("(category (torso (outfits (none) (coat))))");
    auto *const arm = Add<RndTransformable>("bone_arm"), *const hand = Add<RndTransformable>("bone_hand");
    hand->SetTransParent(arm, false);
    const Vector3 corners[] = {{9, 0, 2.5f}, {9, 0, 1},   {0, 1, 1}, {9, 0, -4},
                               {0, 9, -4},   {-9, 0, -5}, {0, 9, 1}};
    const auto addSleeve = [&](const char* name) {
        auto* const sleeve = Add<RndMesh>(name);
        sleeve->SetNumVerts(7);
        sleeve->SetNumFaces(2);
        for (int i = 0; i < 7; ++i) sleeve->Verts(i).pos = corners[i];
        sleeve->Faces(0).Set(3, 4, 5);
        sleeve->Faces(1).Set(0, 1, 3);
        sleeve->Bones().resize(1);
        sleeve->SetBone(0, hand, true);
        loader->FindCategory("torso")->objects.push_back(sleeve);
        return sleeve;
    };
    auto *const sleeve = addSleeve("sleeve"), *const lace = addSleeve("lace");
    for (const char* const name : {"glove", "ring"}) {
        Add<CharCuff>(name);
        for (const char* const setting : {"bone bone_arm", "category torso", "radius0 2", "radius1 3",
                                          "radius2 5", "offset0 -3", "offset1 0", "offset2 2"})
            Run(MakeString("{%s set %s}", name, setting));
    }
    Run("{ring set outer_radius 1}"), Run("{ring set radius1 0.1}"); // the glove is larger
    Run("{ring insert (ignore 0) lace}");
    {
        MeshCacheMgr cache;
        CharCuff::DeformAll(&dir, &cache);
        const Vector3 drawnIn[] = {{9, 0, 2.5f}, {4, 0, 1},   {0, 1, 1}, {2, 0, -3},
                                   {0, 2, -3},   {-2, 0, -3}, {0, 4, 1}};
        for (int i = 0; i < 7; ++i) {
            SCOPED_TRACE(i);
            ExpectNear(sleeve->AllVerts()[i].pos, drawnIn[i]);
            ExpectNear(lace->AllVerts()[i].pos, corners[i]);
        }
        ASSERT_EQ(sleeve->AllFaces().size(), 1u) << "the sleeve ends where the tube begins";
        EXPECT_EQ(sleeve->AllFaces()[0], RndMesh::Face(0, 1, 3));
    }
    Run("{glove set open_end 1}"), Run("{glove set eccentricity 2}");
    MeshCacheMgr cache;
    CharCuff::DeformAll(&dir, &cache);
    ExpectNear(sleeve->AllVerts()[1].pos, {4, 0, 1});
    ExpectNear(sleeve->AllVerts()[6].pos, {0, 8, 1});
    ExpectNear(sleeve->AllVerts()[3].pos, corners[3]);
    EXPECT_EQ(sleeve->AllFaces().size(), 2u);
}

// ---- Files

class OutfitFiles : public Outfits {
protected:
    void SetUp() override {
        Outfits::SetUp();
        TheLoadMgr.Init();
        TheLoadMgr.RegisterFactory("tolv", DirLoader::New);
        for (const auto registerClass :
             {&Yrn::Object::Register<ObjectDir>, &Yrn::Object::Register<RndDir>,
              &Yrn::Object::Register<RndGroup>, &Yrn::Object::Register<RndMesh>,
              &Yrn::Object::Register<RndMat>, &Yrn::Object::Register<RndTransformable>})
            registerClass();
        DirLoader::SetCacheMode(false);
        for (const char* name : {"hair/bun", "hair/tail", "torso/tee"}) WritePiece(name);
        SetCategories("(category (hair (outfits (none) (bun) (tail))) (torso (outfits (none) (tee))))"
                      " (on_outfit_loaded ($category $dir) {set $log {sprint $log $category ' '}})");
        loader->SetDirectory(FilePath("wardrobe"));
        DataVariable("log") = DataNode("");
    }
    void TearDown() override {
        dir.DeleteObjects();
        DirLoader::SetCacheMode(true);
        Outfits::TearDown();
    }
    // A mesh with the piece's name, in the group and on the bones that every figure has.
    void WritePiece(const std::string& name) {
        RndDir piece;
        const std::string base = name.substr(name.find('/') + 1);
        piece.SetName(base.c_str(), &piece);
        auto *mesh = new RndMesh, *shared = new RndMesh;
        mesh->SetName((base + ".mesh").c_str(), &piece);
        shared->SetName("shared.mesh", &piece);
        auto* const group = new RndGroup;
        group->SetName("lod0.grp", &piece);
        group->AddObject(mesh);
        auto *spine = new RndTransformable, *head = new RndTransformable;
        spine->SetName("bone_spine.mesh", &piece);
        head->SetName("bone_head.mesh", &piece);
        head->SetTransParent(spine, false);
        spine->SetLocalPos({0, 0, 1});
        head->SetLocalPos({0, 0, 2});
        mesh->SetTransParent(head, false);
        std::filesystem::create_directories(folder.Path() / "wardrobe" / name.substr(0, name.find('/')));
        ASSERT_TRUE(DirLoader::SaveObjects(("wardrobe/" + name + ".tolv").c_str(), &piece));
        piece.DeleteObjects();
    }
    bool Wears(const char* name) { return dir.FindObject(MakeString("%s.mesh", name)) != nullptr; }
    static std::string Log() { return DataVariable("log").Str(); }

    TempFolder folder;
};

TEST_F(OutfitFiles, TheirObjectsMoveIn) {
    auto* const group = Add<RndGroup>("lod0.grp");
    auto *spine = Add<RndTransformable>("bone_spine.mesh"), *head = Add<RndTransformable>("bone_head.mesh");
    loader->Select("hair", "bun", 1);
    loader->StartLoad(false);
    EXPECT_FALSE(loader->IsLoading());
    ASSERT_TRUE(Wears("bun"));
    auto* const bun = dir.Find<RndMesh>("bun.mesh");
    EXPECT_TRUE(group->HasObject(bun));
    EXPECT_EQ(bun->TransParent(), head);
    ExpectNear(head->LocalXfm().v, {0, 0, 2});
    ExpectNear(spine->LocalXfm().v, {0, 0, 0});
    EXPECT_EQ(Log(), "hair torso ");

    loader->Select("hair", "tail", 1);
    loader->StartLoad(false);
    EXPECT_FALSE(Wears("bun"));
    EXPECT_TRUE(Wears("tail"));
    loader->Select("hair", "none", 1);
    loader->StartLoad(false);
    EXPECT_FALSE(Wears("tail"));
}

// A figure's file holds the choice of its outfit, not the pieces, which it gets back after it was saved.
TEST_F(OutfitFiles, AreNotSavedWithTheirFigure) {
    CharUtlInit();
    auto* const figure = Add<Character>("figure");
    loader->SetName("OutfitLoader.outfit", figure);
    loader->Select("hair", "bun", 1);
    loader->StartLoad(false);
    const auto wears = [&] { return figure->FindObject("bun.mesh") != nullptr; };
    EXPECT_TRUE(wears());
    MemStream file(kBigEndian);
    figure->PreSave(file);
    EXPECT_FALSE(wears());
    figure->PostSave(file);
    EXPECT_TRUE(wears());
    for (const auto& [script, worn] : {std::pair("{char_clear_outfit_loaders figure}", false),
                                       {"{char_restore_outfit_loaders figure 1}", false},
                                       {"{char_restore_outfit_loaders figure 0}", true}}) {
        Run(script);
        EXPECT_EQ(wears(), worn) << script;
    }
}

TEST_F(OutfitFiles, ANewerChoiceReplacesWhatIsStillComing) {
    TheLoadMgr.SetLoadPeriod(1e-9f);
    for (int steps = 0; steps < 12; ++steps) {
        SCOPED_TRACE(steps);
        loader->Select("hair", "bun", 1);
        loader->StartLoad(true);
        for (int i = 0; i < steps; ++i) TheLoadMgr.Poll();
        loader->Select("hair", "tail", 1);
        loader->StartLoad(false);
        EXPECT_FALSE(Wears("bun"));
        EXPECT_TRUE(Wears("tail"));
        loader->Clear();
        EXPECT_FALSE(Wears("tail"));
    }
    TheLoadMgr.SetLoadPeriod(10);
}

// The script that hears of a file may do anything to the loader.
TEST_F(OutfitFiles, ScriptsMayInterfere) {
    for (const char* deed : {"{$this clear}", "{$this select hair tail} {$this start_load 0}",
                             "{delete $this}", "{if $dir {delete $dir}}"}) {
        SCOPED_TRACE(deed);
        loader = Add<OutfitLoader>("OutfitLoader.outfit");
        SetCategories(
            std::string("(category (hair (outfits (none) (bun) (tail))) (torso (outfits (none) (tee))))"
                        " (on_outfit_loaded ($category $dir) {unless $done {set $done 1} ") +
            deed + "})");
        loader->SetDirectory(FilePath("wardrobe"));
        DataVariable("done") = DataNode(0);
        loader->Select("hair", "bun", 1);
        loader->Select("torso", "tee", 1);
        const ObjectId alive(loader);
        loader->StartLoad(false);
        EXPECT_FALSE(alive && loader->IsLoading());
    }
}

TEST_F(OutfitFiles, MissingFilesLeaveTheOldOutfit) {
    loader->Select("hair", "bun", 1);
    loader->StartLoad(false);
    std::filesystem::remove(folder.Path() / "wardrobe/hair/tail.tolv");
    loader->Select("hair", "tail", 1);
    loader->StartLoad(false);
    EXPECT_TRUE(Wears("bun"));
    EXPECT_FALSE(loader->IsLoading());
}

TEST_F(OutfitFiles, AProxyIsAddedWhole) {
    SetCategories("(category (hair (proxy 1) (outfits (none) (bun))))");
    loader->SetDirectory(FilePath("wardrobe"));
    loader->Select("hair", "bun", 1);
    loader->StartLoad(false);
    auto* const piece = dir.TryFind<RndDir>("bun");
    ASSERT_TRUE(piece);
    EXPECT_TRUE(piece->FindObject("bun.mesh"));
    loader->Select("hair", "none", 1);
    loader->StartLoad(false);
    EXPECT_FALSE(dir.FindObject("bun"));
}

// Two figures dress at once: first whatever has no rank, then outfits, then the song.
TEST_F(OutfitFiles, TheBandChangesTogether) {
    OutfitCoordinator::Init();
    for (const char* name : {"rigging/a", "song/b", "plain/c", "song/a"}) WritePiece(name);
    RndDir other;
    other.SetName("other", &other);
    auto* const second = new OutfitLoader;
    second->SetName("OutfitLoader.outfit", &other);
    const std::string note =
        " (on_outfit_load_started ($file) {set $log {sprint $log {basename $file} ' '}})";
    SetCategories(loader,
                  "(category (song (outfits (b))) (rigging (outfits (a))) (gone (outfits (none))))" + note);
    SetCategories(second, "(category (song (outfits (a))) (plain (outfits (c))))" + note);
    for (OutfitLoader* each : {loader, second}) {
        each->SetDirectory(FilePath("wardrobe"));
        TheOutfitCoordinator->AddOutfitLoader(each);
        TheOutfitCoordinator->AddOutfitLoader(each);
    }
    DataVariable("log") = DataNode("");
    TheOutfitCoordinator->StartLoad(false);
    EXPECT_FALSE(TheOutfitCoordinator->Busy());
    EXPECT_FALSE(loader->IsLoading() || second->IsLoading());
    EXPECT_TRUE(Wears("a") && Wears("b"));
    EXPECT_TRUE(other.FindObject("c.mesh"));
    EXPECT_EQ(Log(), "c none a a b ");

    // A second start joins the first, and one of them may leave at any time.
    TheLoadMgr.SetLoadPeriod(1e-9f);
    for (int steps = 0; steps < 8; ++steps) {
        SCOPED_TRACE(steps);
        for (OutfitLoader* each : {loader, second}) {
            each->Clear();
            TheOutfitCoordinator->AddOutfitLoader(each);
        }
        TheOutfitCoordinator->StartLoad(true);
        for (int i = 0; i < steps; ++i) TheLoadMgr.Poll();
        loader->Clear();
        TheOutfitCoordinator->StartLoad(false);
        EXPECT_FALSE(TheOutfitCoordinator->Busy());
        EXPECT_TRUE(other.FindObject("c.mesh"));
    }
    TheLoadMgr.SetLoadPeriod(10);
    other.DeleteObjects();
    delete std::exchange(TheOutfitCoordinator, nullptr);
}

} // namespace
