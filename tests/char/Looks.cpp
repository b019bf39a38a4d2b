// The looks of figures: hidden parts, layers, stickers, palettes and builds.
#include "char/CharDeform.h"
#include "char/CharMeshHide.h"
#include "char/ColorPalette.h"
#include "char/LayerDir.h"
#include "char/Palettizer.h"
#include "char/PatchDir.h"
#include "char/PatchRenderer.h"
#include "core/Config.h"
#include "core/IntPacker.h"
#include "render/Mesh.h"
#include "tests/MemoryFile.h"
#include "tests/char/Band.h"

#include <set>

namespace {

class Looks : public Band {
protected:
    void TearDown() override {
        StickerLibrary::Terminate();
        PatchRenderer::Terminate();
        SetSystemConfig(nullptr);
        Band::TearDown();
    }
    static void Configure(const char* text) {
        DataArray* const config = DataReadString(text, ScriptTrust::kDisc);
        SetSystemConfig(config);
        config->Release();
    }
};

TEST_F(Looks, PartsDisappearUnderOtherPieces) {
    CharMeshHide::Init();
    auto *arm = Add<RndMesh>("arm"), *sleeve = Add<RndMesh>("sleeve");
    Add<CharMeshHide>("body");
    Add<CharMeshHide>("coat");
    Add<CharMeshHide>("shirt");
    for (const char* text :
         {"{body insert (hides 0) 0}", "{body set (hides 0 draw) arm}", "{body set (hides 0 flags) 4}",
          "{coat insert (hides 0) 0}", "{coat set (hides 0 draw) sleeve}", "{coat set (hides 0 flags) 8}",
          "{coat set flags 4}", "{shirt insert (hides 0) 0}", "{shirt set (hides 0 draw) arm}"})
        Run(text);
    const auto hide = [this] { CharMeshHide::HideAll(&dir); };
    hide();
    EXPECT_FALSE(arm->Showing()) << "one of two says so";
    EXPECT_TRUE(sleeve->Showing());
    Reloaded(dir.Find<CharMeshHide>("coat"), "copy");
    delete dir.FindObject("coat");
    hide();
    EXPECT_FALSE(arm->Showing()) << "the copy covers it too";
    delete dir.FindObject("copy");
    hide();
    EXPECT_TRUE(arm->Showing());
}

TEST_F(Looks, PalettesStandForManyColours) {
    const auto paletteOf = [](std::vector<Yrn::Color> colors) {
        Palettizer palettizer;
        palettizer.MakePalette(colors.data(), colors.data() + colors.size());
        return palettizer;
    };
    const std::vector<Yrn::Color> three = {{0, 0, 0}, {255, 0, 0}, {0, 255, 0}};
    const Palettizer few = paletteOf(three);
    EXPECT_EQ(few.Size(), 3);
    for (Yrn::Color color : three) {
        const Yrn::Color wanted(color.r, color.g, color.b, 255);
        few.Quantize(color);
        EXPECT_EQ(color, wanted);
    }
    EXPECT_EQ(paletteOf(std::vector<Yrn::Color>(1000, {9, 9, 9})).Size(), 1);
    std::vector<Yrn::Color> many;
    for (int i = 0; i < 300; ++i) many.emplace_back(float(i % 17 * 15), float(i % 19 * 13), float(i / 2));
    EXPECT_EQ(paletteOf(many).Size(), 256);
    EXPECT_EQ(paletteOf({}).Size(), 0);
}

TEST_F(Looks, LayersColourTheirMaterials) {
    auto* const layers = Add<LayerDir>("emblem");
    auto* const mat = new RndMat;
    mat->SetName("ring.mat", layers);
    auto* const renderer = Add<RndTexRenderer>("emblem.rndtex");
    renderer->SetDraw(layers);
    const auto set = [&](const char* name, const DataNode& value) {
        layers->SetProperty(DataArrayPtr(DataNode(Symbol("layers")), DataNode(0), DataNode(Symbol(name))),
                            value);
    };
    layers->InsertProperty(DataArrayPtr(DataNode(Symbol("layers")), DataNode(0)), DataNode(0));
    set("mat", DataNode(mat));
    set("color", DataNode(0x0000FF));
    EXPECT_EQ(mat->GetColor().r, 1);
    EXPECT_EQ(mat->GetColor().g, 0);
    set("alpha_min", DataNode(0.2f));
    set("alpha_max", DataNode(0.6f));
    set("allow_alpha", DataNode(1));
    set("alpha", DataNode(0.5f));
    EXPECT_FLOAT_EQ(mat->Alpha(), 0.4f);
    set("active", DataNode(0));
    EXPECT_EQ(mat->Alpha(), 0);

    auto* const palette = Add<ColorPalette>("emblem.pal");
    palette->InsertProperty(DataArrayPtr(DataNode(Symbol("colors")), DataNode(0)), DataNode(0x00FF00));
    set("color_palette", DataNode(palette));
    set("active", DataNode(1));
    set("color_idx", DataNode(0));
    EXPECT_EQ(mat->GetColor().g, 1);
    set("color_idx", DataNode(5));
    EXPECT_EQ(mat->GetColor().g, 1);
}

TEST_F(Looks, EditorsHelpWithLayers) {
    auto* const layers = Add<LayerDir>("emblem");
    auto* const palette = Add<ColorPalette>("emblem.pal");
    for (const int color : {0x0000FF, 0x00FF00, 0xFF0000})
        palette->InsertProperty(DataArrayPtr(Symbol("colors"), 0), color);
    const auto at = [](const char* name) { return DataArrayPtr(Symbol("layers"), 0, Symbol(name)); };
    layers->InsertProperty(DataArrayPtr(Symbol("layers"), 0), 0);
    layers->SetProperty(at("color_palette"), static_cast<Yrn::Object*>(palette));
    std::set<int> colors;
    for (const int allowed : {0, 1}) {
        layers->SetProperty(at("allow_color"), allowed);
        colors.clear();
        for (int i = 0; i < 60; ++i) {
            layers->Send(Message("randomize_colors"));
            colors.insert(layers->Property(at("color"))->Int());
        }
        EXPECT_EQ(colors.size(), allowed ? 3u : 1u);
    }
    EXPECT_TRUE(colors.contains(0x00FF00));

    layers->InsertProperty(DataArrayPtr(Symbol("layers"), 0, Symbol("bitmap_list"), 0), "art/star.png");
    DataVariable("tolv_prop_path") = DataNode(at("bitmap"));
    const DataNode choices = layers->Send(Message("get_bitmap_list"));
    ASSERT_EQ(choices.LiteralArray()->Size(), 1);
    EXPECT_EQ(choices.LiteralArray()->ForceSym(0), "star");
    DataVariable("tolv_prop_path") = 0;

    RndBitmap star;
    star.Create(16, 16, 0, 32, RndBitmap::kOrderTiled, nullptr, nullptr);
    MemStream file(kLittleEndian);
    star.Save(file);
    const MemoryFile disc(std::string(file.Buffer(), file.Size()));
    auto* const mat = Add<RndMat>("emblem.mat");
    auto* const texture = Add<RndTex>("emblem.tex");
    mat->SetDiffuseTex(texture);
    layers->SetProperty(at("mat"), DataNode(mat));
    for (const auto& [name, width] : {std::pair("moon", 0), {"star", 16}, {"moon", 16}}) {
        layers->SetProperty(at("bitmap"), name);
        EXPECT_EQ(texture->Width(), width) << name;
    }
}

// ---- Stickers

class Patches : public Looks {
protected:
    void SetUp() override {
        Looks::SetUp();
        Configure("(objects (CompositeCharacter (patch (stickers (signs 4) (birds 2)))))");
    }
    static PatchLayer& Sticker(PatchDir& patch, int i, const char* category, int sticker) {
        PatchLayer& layer = *std::next(patch.Layers().begin(), i);
        layer.SetSticker(category, sticker, 1);
        return layer;
    }
};

TEST_F(Patches, KeepTheirNumbersSmall) {
    PatchLayer layer;
    layer.SetRotation(-90);
    EXPECT_NEAR(layer.Rotation(), 270, 1);
    layer.SetRotation(725);
    EXPECT_NEAR(layer.Rotation(), 5, 1);
    for (const float wild : {1e30f, -1e30f, INFINITY, std::nanf("")}) layer.SetRotation(wild);
    layer.SetRotation(90);
    layer.SetScaleX(1);
    layer.FlipX();
    EXPECT_NEAR(layer.Rotation(), 270, 1);
    EXPECT_NEAR(layer.ScaleX(), -1, 0.01f);
    layer.SetDeformFrame(50);
    EXPECT_LT(layer.DeformFrame(), 50) << "1022 of 1023 steps";
    layer.ClearSticker();
    EXPECT_NEAR(layer.ScaleX(), 1, 0.01f);
}

TEST_F(Patches, PackTheStickersThatThereAre) {
    PatchDir patch(3), empty(3), read;
    Sticker(patch, 0, "signs", 3).SetPosition({300, 0, -7}); // further out than can be told
    Sticker(patch, 1, "nothing", 0);
    Sticker(patch, 2, "birds", 1).SetScaleX(-2);
    MemStream stream(kBigEndian);
    empty.SaveRemote(stream);
    EXPECT_EQ(stream.Tell(), 4);
    patch.Save(stream);
    stream.Seek(8, BinStream::kSeekBegin);
    read.LoadRemote(stream, 5);
    ASSERT_FALSE(stream.Fail());
    EXPECT_TRUE(stream.Eof());
    ASSERT_EQ(read.Layers().size(), 3u);
    auto layer = read.Layers().begin();
    EXPECT_EQ(layer->StickerCategory(), "signs");
    EXPECT_EQ((++layer)->StickerCategory(), "birds") << "the empty one has moved to the end";
    EXPECT_NEAR(layer->ScaleX(), -2, 0.01f);
    EXPECT_EQ((++layer)->FindSticker(), nullptr);

    for (const uint8_t length : {0, 1, 2, 200}) { // none of them is the length of this block
        MemStream damaged(kBigEndian);
        damaged << length << uint8_t(0) << uint8_t(9);
        damaged.Seek(0, BinStream::kSeekBegin);
        read.LoadRemote(damaged, 5);
        EXPECT_TRUE(damaged.Fail()) << int(length);
    }
}

TEST_F(Patches, OldOnesWereNotPacked) {
    MemStream stream(kBigEndian);
    stream << 0 << 2;
    for (const char* const category : {"signs", "birds"})
        stream << Symbol(category) << 1 << 0 << Vector3(5, 0, -7) << 90.0f << 1.0f << -2.0f << 0.0f;
    stream.Seek(0, BinStream::kSeekBegin);
    PatchDir read;
    read.Load(stream);
    EXPECT_FALSE(stream.Fail());
    EXPECT_TRUE(stream.Eof());
    ASSERT_EQ(read.Layers().size(), 2u);
    const PatchLayer& bird = read.Layers().back();
    EXPECT_EQ(bird.StickerCategory(), "birds");
    EXPECT_NEAR(bird.Rotation(), 90, 1);
    EXPECT_NEAR(bird.ScaleY(), -2, 0.01f);
    EXPECT_TRUE(read.HasLayers());

    PatchDir copy(7);
    copy.Copy(&read, Yrn::Object::kCopyFull);
    copy.Copy(&copy, Yrn::Object::kCopyFull);
    MemStream one(kBigEndian), other(kBigEndian);
    read.Save(one);
    copy.Save(other);
    read.Clear();
    EXPECT_FALSE(read.HasLayers());
    EXPECT_EQ(std::string(one.Buffer(), one.Size()), std::string(other.Buffer(), other.Size()));
    EXPECT_TRUE(copy.HasLayers());
}

TEST_F(Patches, RenderersDrawABlankOneWithoutStickers) {
    auto* const renderer = Add<PatchRenderer>("torso.patch");
    PatchDir patch;
    renderer->SetPatch(&patch);
    EXPECT_EQ(renderer->GetDraw(), &patch);
    renderer->SetPatch(nullptr);
    EXPECT_EQ(renderer->GetDraw(), PatchRenderer::BlankPatch());
    EXPECT_EQ(Reloaded(renderer, "copy")->GetDraw(), PatchRenderer::BlankPatch());
}

TEST_F(Looks, BuildsLieBetweenFiveBodies) {
    struct Case {
        int frame;
        float weight, height, share;
    };
    for (const Case& each :
         {Case{0, 0.5f, 0.5f, 1}, Case{1, 0.5f, 0.5f, 0}, Case{1, 1, 1, 1}, Case{3, 1, 1, 0},
          Case{2, 0.75f, 0.25f, 0.5f}, Case{0, 0.75f, 0.25f, 0.5f}, Case{0, 1.5f, 0.5f, -1}})
        EXPECT_NEAR(CharDeform::Frame(each.frame, each.weight, each.height), each.share, 1e-5f)
            << each.frame << " at " << each.weight << ", " << each.height;
}

} // namespace
