// Composite figures: the clips that suit what they do, and the looks that scripts keep.
#include "char/CharClipGroup.h"
#include "char/CharDriver.h"
#include "char/CompositeCharacter.h"
#include "char/OutfitConfig.h"
#include "char/PatchRenderer.h"
#include "core/MakeString.h"
#include "tests/char/Band.h"

#include <set>

namespace {

class Composite : public Band {
protected:
    void SetUp() override {
        Band::SetUp();
        figure = Add<CompositeCharacter>("player_guitar");
    }
    template <class T> T* Part(const char* name) {
        T* const part = new T;
        part->SetName(name, figure);
        return part;
    }
    CompositeCharacter* figure;
};

TEST_F(Composite, PlaysWhatSuitsItsState) {
    EXPECT_STREQ(CompositeCharacter::FlagString(0x420).c_str(), "BANG|MED");
    EXPECT_STREQ(CompositeCharacter::FlagString(0x80420).c_str(), "BANG|MED|0x80000");
    EXPECT_STREQ(CompositeCharacter::FlagString(0).c_str(), "0x0");

    auto* const clips = Add<CharClipSet>("clips");
    auto* const driver = Part<CharDriver>("main.drv");
    driver->SetClips(clips);
    auto* const stand = new CharClipGroup;
    stand->SetName("stand", clips);
    for (const auto& [name, flags] :
         {std::pair("calm", 0x200), std::pair("wild", 0x400), std::pair("play", 0x10400)}) {
        CharClip* const clip = AddClip(name, 4, 0, 0);
        clip->SetName(name, clips);
        clip->SetFlags(flags);
        stand->AddClip(clip);
    }
    figure->Enter();
    const auto playing = [&] { return std::string(driver->FirstClip() ? driver->FirstClip()->Name() : ""); };
    EXPECT_EQ(playing(), "");
    figure->ChangeGroup("stand", false, CharClip::kNoBlend, 0, false, Symbol());
    EXPECT_EQ(playing(), "wild");
    figure->SetAttitude(CompositeCharacter::kDramatic);
    EXPECT_EQ(playing(), "calm");
    figure->SetAttitude(CompositeCharacter::kBanger);
    figure->Send(Message("set_play", DataNode(0x10000)));
    EXPECT_EQ(playing(), "play");
    figure->ChangeGroup("nothing", false, CharClip::kNoBlend, 0, false, Symbol());
    EXPECT_EQ(playing(), "play");
    figure->ChangeGroup("stand", true, CharClip::kNoBlend, 0.5f, true, Symbol());
    EXPECT_FLOAT_EQ(driver->Stack().front().mBeat, 0.5f);

    for (int i = 0; i < 22; ++i)
        EXPECT_TRUE(figure->AddDircut(i == 0 ? "stand" : std::to_string(100 + i).c_str()));
    EXPECT_FALSE(figure->AddDircut("one more"));
    EXPECT_TRUE(figure->AddDircut("stand"));
    EXPECT_STREQ(figure->DircutFile("dircut21").c_str(), "stand");
    EXPECT_STREQ(figure->DircutFile("dircut22").c_str(), "none");
    EXPECT_STREQ(figure->DircutFile("dir").c_str(), "none");
}

TEST_F(Composite, ForgetsWhatItDid) {
    auto* const clips = Add<CharClipSet>("clips");
    auto* const driver = Part<CharDriver>("main.drv");
    driver->SetClips(clips);
    auto* const stand = new CharClipGroup;
    stand->SetName("stand", clips);
    CharClip* const clip = AddClip("wild", 4, 0, 0);
    clip->SetName("wild", clips);
    clip->SetFlags(CompositeCharacter::kBanger);
    stand->AddClip(clip);
    figure->Enter();
    Run("{player_guitar change_group 'stand' 0 0 2.0 1 ''}"); // two beats into it
    ASSERT_TRUE(driver->FirstClip());
    EXPECT_FLOAT_EQ(driver->Stack().front().mBeat, 2);
    Run("{player_guitar clear_group}");
    EXPECT_FALSE(driver->FirstClip());
    Run("{player_guitar change_group 'stand' 0 0 0 0 ''}");
    EXPECT_TRUE(driver->FirstClip()) << "the same group is a new one again";

    figure->SetLocalPos({3, 4, 5});
    Run("{player_guitar sync_waypoint}");
    figure->Poll();
    ExpectNear(figure->WorldXfm().v, {3, 4, 5});
    EXPECT_TRUE(figure->AddDircut("wave"));
    Run("{player_guitar clear_dircuts}");
    EXPECT_STREQ(figure->DircutFile("dircut").c_str(), "none");
}

TEST_F(Composite, SavesColoursWithItsMemory) {
    const auto colorsOf = [&](int size) {
        RndBitmap bitmap, view;
        bitmap.Create(size, size, 0, 24, RndBitmap::kOrderRows, nullptr, nullptr);
        for (int y = 0; y < size; ++y)
            for (int x = 0; x < size; ++x)
                bitmap.SetPixelColor(x, y, uint8_t(8 * x), uint8_t(8 * y), 99, 255);
        auto* const texture = Part<RndTex>("jacket.tex");
        texture->SetBitmap(bitmap, "jacket_norm.tex", false);
        figure->ClearRam();
        texture->LockBitmap(view, RndTex::kLockRead);
        std::set<std::pair<int, int>> colors;
        for (int y = 0; y < size; ++y) {
            for (int x = 0; x < size; ++x) {
                const GXColor pixel = view.Pixel(x, y);
                colors.emplace(pixel.r, pixel.g);
                EXPECT_NEAR(pixel.r, 8 * x, 24);
                EXPECT_NEAR(pixel.g, 8 * y, 24);
            }
        }
        texture->UnlockBitmap();
        delete texture;
        return colors.size();
    };
    EXPECT_LE(colorsOf(32), 256u);
    EXPECT_GT(colorsOf(32), 100u);
    EXPECT_EQ(colorsOf(15), 15u * 15) << "a small one stays as it is";
}

TEST_F(Composite, MakesFaces) {
    auto* const clips = Add<CharClipSet>("faces");
    auto* const driver = Part<CharDriver>("expression.drv");
    driver->SetClips(clips);
    auto* const group = new CharClipGroup;
    group->SetName("happy", clips);
    AddClip("smile", 4, 0, 0)->SetName("smile", clips);
    group->AddClip(clips->Find<CharClip>("smile"));
    figure->SyncObjects();
    figure->Enter();
    figure->Send(Message("change_face_group", "happy"));
    ASSERT_TRUE(driver->FirstClip());
    EXPECT_STREQ(driver->FirstClip()->Name(), "smile");
}

// Clips are many, so a figure asks only for those of its place, its manner and the song's tempo.
TEST_F(Composite, LoadsTheClipsThatSuitIt) {
    const DataArrayPtr type(
        DataReadString("(clips (category (realtime (outfits (none) (banger) (spazz)))"
                       " (tempo (outfits (none) (fast_banger) (slow_banger)))"
                       " (shell (outfits (none) (shell))) (finale (outfits (none) (banger)))))",
                       ScriptTrust::kDisc));
    auto* const loader = Add<OutfitLoader>("clips.outfit");
    loader->SetTypeDef(type->Array(0));
    figure->SetProperty("attitude", int(CompositeCharacter::kBanger));
    figure->SetProperty("tempo", int(CompositeCharacter::kTempoFast));
    for (const auto& [mode, expected] : {std::pair(0, "none none none none "),
                                         {1, "none none shell none "},
                                         {3, "banger none none none "},
                                         {4, "banger fast_banger none none "},
                                         {5, "banger none none banger "}}) {
        figure->SetProperty("clip_mode", mode);
        figure->SyncClipLoader(loader);
        std::string wanted;
        for (const OutfitLoader::Category& category : loader->Categories())
            wanted += std::string(category.OutfitName(category.selected).Str()) + " ";
        EXPECT_EQ(wanted, expected) << mode;
    }
    loader->SetTypeDef(nullptr);
}

TEST_F(Composite, LoadingClipsStopsThoseThatPlay) {
    const DataArrayPtr type(
        DataReadString("(clips (category (realtime (outfits (none) (banger)))))", ScriptTrust::kDisc));
    auto* const clips = Add<CharClipSet>("clips");
    auto* const driver = Part<CharDriver>("main.drv");
    driver->SetClips(clips);
    figure->Enter();
    driver->Play(AddClip("wild", 4, 0, 0), CharClip::kNoBlend);
    figure->LoadClips(false);
    EXPECT_TRUE(driver->FirstClip()) << "there is nothing to load";
    auto* const loader = new OutfitLoader;
    loader->SetName("clips.outfit", clips);
    loader->SetTypeDef(type->Array(0));
    Run("{player_guitar set clip_mode 3}"), Run("{player_guitar set attitude 0x400}");
    Run("{player_guitar load_clips 0}");
    EXPECT_FALSE(driver->FirstClip());
    EXPECT_EQ(loader->FindCategory("realtime")->selected, 1);
    EXPECT_FALSE(Run("{player_guitar clips_loading}").Int());
    loader->SetTypeDef(nullptr);
}

TEST_F(Composite, StandsOnOneSideOfADuel) {
    const auto flags = [&](const char* message) {
        figure = Add<CompositeCharacter>("player_guitar");
        const int before = figure->GetPlayFlags();
        Run(MakeString("{player_guitar %s}", message));
        return uint32_t(figure->GetPlayFlags() ^ before);
    };
    for (const auto& [message, expected] : {std::pair("set_h2h_location 0", 0x20000000u),
                                            {"set_h2h_location 1", 0x40000000u},
                                            {"set_h2h_location 2", 0u},
                                            {"set_h2h_mode 0", 0x80000000u},
                                            {"set_h2h_mode 1", 0u}})
        EXPECT_EQ(flags(message), expected) << message;
}

TEST_F(Composite, KnowsWhatItCanPlay) {
    const DataArrayPtr type(
        DataReadString("(figure (category (guitar (outfits (none) (axe) (lute))) (drum (outfits (none)))))",
                       ScriptTrust::kDisc));
    EXPECT_EQ(figure->ValidInstrument("guitar"), "");
    auto* const loader = Part<OutfitLoader>("OutfitLoader.outfit");
    loader->SetTypeDef(type->Array(0));
    for (const auto& [category, instrument] : {std::pair("guitar", "axe"), {"drum", ""}, {"harp", ""}})
        EXPECT_EQ(figure->ValidInstrument(category), instrument) << category;
    loader->SetTypeDef(nullptr);
}

TEST_F(Composite, StickersCanBeDrawnEachFrame) {
    auto* const body = Part<RndDir>("body");
    auto* const skin = Part<RndTexRenderer>("skin.rndtex");
    skin->SetDraw(body);
    auto* const arm = new PatchRenderer;
    arm->SetName("arm.patch", body);
    auto* const chest = Part<PatchRenderer>("chest.patch");
    figure->SyncObjects();
    const auto forced = [](RndTexRenderer* renderer) { return renderer->Property("force")->Int(); };
    Run("{player_guitar set_force_patch arm.patch 1}");
    EXPECT_TRUE(forced(arm) && forced(skin)) << "it is part of the skin";
    EXPECT_FALSE(forced(chest));
    Run("{player_guitar set_force_patch arm.patch 0}");
    EXPECT_FALSE(forced(arm) || forced(skin));
}

TEST_F(Composite, WearsItsPrefab) {
    const DataArrayPtr type(DataReadString("(figure (prefab"
                                           " (rita (gender female) (attitude 512) (skin_color_index 9) "
                                           "(eye_color_index 0) (eyebrow_color_index 0)"
                                           "  (height 0.25) (weight 1) (outfit (hair tail (colors 1 0))))"
                                           " (max (gender male))))",
                                           ScriptTrust::kDisc));
    const DataArrayPtr outfits(
        DataReadString("(f (category (hair (outfits (bun) (tail)))))", ScriptTrust::kDisc));
    figure->SetTypeDef(type->Array(0));
    auto* const loader = Part<OutfitLoader>("OutfitLoader.outfit");
    loader->SetTypeDef(outfits->Array(0));
    auto* const skin = Part<ColorPalette>("skin.pal");
    for (const int color : {0x0000FF, 0x00FF00})
        skin->InsertProperty(DataArrayPtr(DataNode(Symbol("colors")), DataNode(0)), DataNode(color));
    figure->SetProperty("skin_color_palette", DataNode(skin));
    auto* const mat = Part<RndMat>("body_skin.mat");
    auto* const hair = Part<OutfitConfig>("hair.cfg");
    for (int i = 0; i < 2; ++i)
        hair->InsertProperty(DataArrayPtr(DataNode(Symbol("colors")), DataNode(i)), 0);
    figure->SyncObjects();

    EXPECT_EQ(figure->ListPrefabs().LiteralArray()->Size(), 2);
    figure->SetProperty("prefab_name", DataNode(Symbol("rita")));
    figure->LoadPrefab();
    EXPECT_EQ(figure->Height(), 0.25f);
    EXPECT_EQ(figure->GetPlayFlags() & CompositeCharacter::kAttitudes, 512);
    EXPECT_EQ(loader->FindCategory("hair")->shown, 1);
    EXPECT_EQ(mat->GetColor().r, 1) << "the last colour of the palette";
    const DataNode config = figure->MakeConfig();
    EXPECT_EQ(config.LiteralArray()->FindSym("instrument"), "guitar");
    const DataArray* const worn = config.LiteralArray()->FindArray("outfit")->FindArray("hair");
    EXPECT_EQ(worn->Sym(1), "tail");
    EXPECT_EQ(worn->FindArray("colors")->Int(1), 1);
    EXPECT_EQ(worn->FindArray("colors")->Int(2), 0);
    figure->ClearRam();
    figure->SetTypeDef(nullptr);
    loader->SetTypeDef(nullptr);
}

} // namespace
