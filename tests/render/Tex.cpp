// Textures: their files and their copies.
#include "render/Tex.h"
#include "core/Loader.h"
#include "tests/MemoryFile.h"
#include "tests/render/AnimScene.h"

namespace {

class Textures : public AnimScene {
protected:
    static RndBitmap Picture() {
        RndBitmap bitmap;
        bitmap.Create(32, 16, 0, 32, RndBitmap::kOrderTiled, nullptr, nullptr);
        bitmap.SetPixel(3, 2, {1, 2, 3, 4});
        bitmap.GenerateMips();
        return bitmap;
    }
    static std::string PictureFile() {
        MemStream stream(kLittleEndian);
        Picture().Save(stream);
        return std::string(stream.Buffer(), stream.Size());
    }
};

TEST_F(Textures, AFileIsReadBetweenTheHalvesOfALoad) {
    const MemoryFile disc(PictureFile());
    auto* source = Add<RndTex>("a.tex");
    source->SetBitmap(FilePath("a.bmp"));
    MemStream record(kBigEndian);
    source->Save(record);
    EXPECT_EQ(Loaded<RndTex>(record, "whole.tex")->Width(), 32);

    auto* tex = Add<RndTex>("b.tex");
    record.Seek(0, BinStream::kSeekBegin);
    tex->PreLoad(record);
    ASSERT_TRUE(TheLoadMgr.CurrentLoader());
    EXPECT_FALSE(TheLoadMgr.CurrentLoader()->IsLoaded()) << "nobody has waited for it";
    TheLoadMgr.Poll();
    tex->PostLoad(record);
    EXPECT_EQ(tex->Width(), 32);
    EXPECT_EQ(tex->File(), source->File());

    record.Seek(0, BinStream::kSeekBegin);
    tex->PreLoad(record);
    delete tex;
    EXPECT_TRUE(TheLoadMgr.Loaders().empty());
}

TEST_F(Textures, ScriptsGiveThemAFileOrASize) {
    const MemoryFile disc(PictureFile());
    auto* const tex = Add<RndTex>("a.tex");
    Run("{a.tex set_bitmap 'a.bmp'}");
    EXPECT_EQ(tex->Width(), 32);
    EXPECT_EQ(tex->NumMips(), 1);
    Run("{a.tex set_bitmap 64 32 32 1 1}");
    EXPECT_EQ(tex->Width(), 64);
    EXPECT_EQ(tex->Height(), 32);
    EXPECT_EQ(tex->NumMips(), 2);
    EXPECT_TRUE(tex->File().empty());
    Run("{a.tex set_bitmap ''}");
    EXPECT_EQ(tex->Width(), 0);
}

TEST_F(Textures, LeaveTheLoadersOfOthersAlone) {
    const MemoryFile disc(PictureFile());
    const FilePath file("a.bmp");
    Loader* const other = TheLoadMgr.AddLoader(file, kLoadBack);
    Add<RndTex>("a.tex")->SetBitmap(file);
    ASSERT_EQ(TheLoadMgr.GetLoader(file, false), other);
    delete other;
}

TEST_F(Textures, ACopyIsWhatWasSetLast) {
    const MemoryFile disc("no picture");
    auto *tex = Add<RndTex>("a.tex"), *copy = Add<RndTex>("b.tex");
    tex->SetBitmap(FilePath("a.bmp"));
    tex->TakeBitmap(Picture());
    copy->Copy(tex, Yrn::Object::kCopyFull);
    EXPECT_EQ(copy->NumMips(), 1);
    RndBitmap view;
    copy->LockBitmap(view, RndTex::kLockRead);
    EXPECT_EQ(view.Pixel(3, 2), (GXColor{1, 2, 3, 4}));
}

} // namespace
