// Textures of every kind, and what is drawn or played into them.
#include "tests/render/console/StageTest.h"

#include "core/Loader.h"
#include "core/MemStream.h"
#include "render/Group.h"
#include "render/Movie.h"
#include "render/TexRenderer.h"

namespace {

struct TextureTest : StageTest {
    TextureTest() {
        cam = AddCam();
        tex = Add<RndTex>("tex");
        mat = Add<RndMat>("mat");
        mat->mUseEnviron = false;
        mat->SetDiffuseTex(tex);
        square = AddSquare("square", 4, {}, mat);
    }
    GXColor Middle() {
        const RndBitmap picture = Draw([this] {
            cam->Select();
            square->Draw();
        });
        return At(picture, kMiddleX, kMiddleY);
    }

    RndCam* cam;
    RndTex* tex;
    RndMat* mat;
    RndMesh* square;
};

// As the tools save it.
struct SavedTexture : RndTex {
    explicit SavedTexture(RndBitmap bitmap) {
        mBitmap = std::move(bitmap);
        mWidth = mBitmap.Width();
        mHeight = mBitmap.Height();
        mBpp = mBitmap.Bpp();
    }
};

} // namespace

TEST_F(TextureTest, KeepTheirColoursInEveryLayout) {
    struct Case {
        const char* name;
        int bpp, order;
        bool mips;
        GXColor shown;
    };
    constexpr int kTiled = RndBitmap::kOrderTiled;
    const GXColor color = {200, 100, 48, 255};
    const Case cases[] = {
        {"rows", 32, RndBitmap::kOrderRows, false, color},
        {"24 bits in rows", 24, RndBitmap::kOrderRows, false, color},
        {"tiles", 32, kTiled, false, color},
        {"smaller levels", 32, kTiled, true, color},
        {"palette of 16", 4, kTiled, false, color},
        {"palette of 256 with levels", 8, kTiled, true, color},
        {"16 bits", 16, kTiled, false, color},
        {"compressed", 4, kTiled | RndBitmap::kOrderCompressed, true, color},
        {"brightness shapes alpha alone", 8, kTiled | RndBitmap::kOrderIntensity, false, {255, 255, 255, 0}},
    };
    RndBitmap source;
    source.Create(64, 64, 0, 32, RndBitmap::kOrderRows, nullptr, nullptr);
    for (int i = 0; i < 64 * 64; ++i) source.SetPixel(i % 64, i / 64, color);
    for (const Case& c : cases) {
        SCOPED_TRACE(c.name);
        RndBitmap bitmap;
        bitmap.Create(source, c.bpp, c.order);
        if (c.mips) bitmap.GenerateMips();
        MemStream stream(kBigEndian);
        SavedTexture(std::move(bitmap)).Save(stream);
        stream.Seek(0, BinStream::kSeekBegin);
        tex->Load(stream);
        const GXColor got = Middle();
        ExpectColor(got, c.shown.r, c.shown.g, c.shown.b, 9);
    }
}

TEST_F(TextureTest, AnEmptyOneDoesNotShowAnothersPicture) {
    tex->SetBitmap(8, 8, 32, RndTex::kRegular, false, nullptr);
    ExpectColor(Middle(), 0, 0, 0);
    mat->SetDiffuseTex(Add<RndTex>("empty"));
    ExpectColor(Middle(), 255, 255, 255);
}

// Each kind has texels of its own size, whatever depth was asked for.
TEST_F(TextureTest, AreWrittenThroughALock) {
    for (const auto& [type, bpp] : {std::pair(RndTex::kRendered, 16), {RndTex::kMovie, 4}}) {
        SCOPED_TRACE(type);
        tex->SetBitmap(16, 16, bpp, type, false, nullptr);
        ExpectColor(Middle(), 0, 0, 0);
        RndBitmap view;
        tex->LockBitmap(view, RndTex::kLockWrite);
        view.SetPixels(std::vector<GXColor>(16 * 16, {255, 0, 255, 255}).data());
        tex->UnlockBitmap();
        ExpectColor(Middle(), 255, 0, 255);
    }
}

// Small ones are drawn beside the picture, large ones in its place.
TEST_F(TextureTest, ScenesAreDrawnIntoThem) {
    auto* renderer = Add<RndTexRenderer>("renderer");
    auto* red = Add<RndMat>("red");
    red->mUseEnviron = false;
    red->SetColor({1, 0, 0});
    renderer->SetDraw(AddSquare("drawn", 1, {}, red));
    renderer->SetOutputTexture(tex);
    for (const int size : {32, 128}) {
        SCOPED_TRACE(size);
        tex->SetBitmap(size, size, 32, RndTex::kRendered, false, nullptr);
        renderer->SetDirty();
        TheRnd->AddPreClearDraw(renderer);
        ExpectColor(Middle(), 255, 0, 0);
        TheRnd->RemovePreClearDraw(renderer);
        const RndBitmap picture = Draw([] {});
        ExpectColor(At(picture, 20, 20), 0, 0, 0); // nothing of it is left behind
    }
}

TEST_F(TextureTest, ASceneMayHoldItsOwnPicture) {
    auto* renderer = Add<RndTexRenderer>("renderer");
    auto* all = Add<RndGroup>("all");
    all->AddObject(renderer);
    renderer->SetDraw(all);
    renderer->SetOutputTexture(tex);
    tex->SetBitmap(32, 32, 32, RndTex::kRendered, false, nullptr);
    Draw([&] { renderer->Draw(); });
    renderer->SetFrame(3, 1);
    EXPECT_EQ(all->GetFrame(), 3);
}

// ---- Films: three frames of 8 x 8 pixels, compressed; red, green and blue

namespace {

std::string MakeFilm(int order) {
    constexpr unsigned char kColors[3][2] = {{0xF8, 0x00}, {0x07, 0xE0}, {0x00, 0x1F}};
    std::string film;
    for (const int word : {0x5349565F, 1, 8, 8, 3, order})
        for (int i = 0; i < 4; ++i) film += char(word >> 8 * i);
    for (const auto& color : kColors)
        for (int block = 0; block < 4; ++block) {
            film.append(reinterpret_cast<const char*>(color), 2);
            film.append(6, '\0');
        }
    return film;
}

} // namespace

TEST_F(TextureTest, FilmsPlayFromMemoryAndFromTheirFile) {
    TempFolder folder;
    folder.Write("a.siv", MakeFilm(8));
    constexpr GXColor kColors[] = {{255, 0, 0, 0}, {0, 255, 0, 0}, {0, 0, 255, 0}};
    for (const bool stream : {false, true}) {
        auto* movie = Add<RndMovie>(stream ? "stream" : "whole");
        movie->SetTex(tex);
        movie->SetFile(FilePath("a.siv"), stream);
        EXPECT_EQ(movie->EndFrame(), 3);
        for (const int frame : {0, 1, 2, 3, -1, 1, 0}) {
            SCOPED_TRACE(frame);
            movie->SetFrame(float(frame), 1);
            const GXColor& color = kColors[(frame + 3) % 3];
            ExpectColor(Middle(), color.r, color.g, color.b);
        }
    }
}

TEST_F(TextureTest, AWholeFilmIsReadBetweenTheHalvesOfALoad) {
    TempFolder folder;
    folder.Write("a.siv", MakeFilm(8));
    auto *source = Add<RndMovie>("source"), *movie = Add<RndMovie>("movie");
    source->SetFile(FilePath("a.siv"), false);
    MemStream record(kBigEndian);
    source->Save(record);
    record.Seek(0, BinStream::kSeekBegin);
    movie->PreLoad(record);
    ASSERT_TRUE(TheLoadMgr.CurrentLoader());
    TheLoadMgr.PollUntilLoaded(TheLoadMgr.CurrentLoader());
    folder.Write("a.siv", "it is not read again");
    movie->PostLoad(record);
    EXPECT_EQ(movie->EndFrame(), 3);
    EXPECT_TRUE(TheLoadMgr.Loaders().empty());
}

TEST_F(TextureTest, FilmsShareLimitedRoom) {
    TempFolder folder;
    MemStream head(kLittleEndian);
    head << 0x5349565F << 1 << 2048 << 2048 << 2 << 8;
    folder.Write("a.siv", std::string(head.Buffer(), head.Size()) + std::string(4 << 20, 0));
    const auto add = [&](int number) {
        auto* movie = Add<RndMovie>(std::to_string(number).c_str());
        movie->SetFile(FilePath("a.siv"), number % 2);
        return movie;
    };
    RndMovie* const first = add(0);
    for (int i = 1; i < 16; ++i) add(i);
    EXPECT_EQ(add(16)->EndFrame(), 0);
    delete first;
    EXPECT_EQ(add(17)->EndFrame(), 2);
}

// Frames of 8 bits a pixel are larger than the texture for them.
TEST_F(TextureTest, FilmsThatDoNotFitAreRefused) {
    TempFolder folder;
    std::string film = MakeFilm(0);
    folder.Write("a.siv", film + film);
    auto* movie = Add<RndMovie>("movie");
    movie->SetTex(tex);
    for (const char* file : {"a.siv", "missing.siv"}) {
        movie->SetFile(FilePath(file), true);
        movie->SetFrame(1, 1);
        EXPECT_EQ(movie->EndFrame(), 0) << file;
    }
}
