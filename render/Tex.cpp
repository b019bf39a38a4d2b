#include "render/Tex.h"

#include "core/BufStream.h"
#include "core/Debug.h"
#include "core/Dir.h"
#include "core/Loader.h"
#include "core/MakeString.h"
#include "core/MemMgr.h"
#include "core/Record.h"
#include "render/Utl.h"

#include <bit>
#include <cstring>

namespace {

constexpr int kTexRevision = 1;

FileLoader* NewPictureLoader(const FilePath& file, LoaderPos pos) {
    return new FileLoader(file, CacheResource(file.c_str()), pos);
}

// A picture as the tools built it, or a Windows bitmap.
bool ReadPicture(char* data, int size, RndBitmap& bitmap) {
    BufStream stream(data, size, kLittleEndian);
    return size > 2 && data[0] == 'B' && data[1] == 'M' ? bitmap.LoadBmp(stream) : bitmap.Load(stream);
}

} // namespace

const Messages<RndTex> RndTex::kMessages = {{"set_bitmap", &RndTex::OnSetBitmap}};

const Properties<RndTex> RndTex::kProperties = {
    {"width", &RndTex::Width},      {"height", &RndTex::Height},
    {"bpp", &RndTex::Bpp},          {"type", &RndTex::GetType},
    {"num_mips", &RndTex::NumMips}, {"file_path", &RndTex::FileName, &RndTex::SetFileName},
};

RndTex::RndTex() = default;
RndTex::~RndTex() = default;

void RndTex::RegisterLoaders() {
    const auto factory = [](const FilePath& file, LoaderPos pos) -> Loader* {
        return NewPictureLoader(file, pos);
    };
    for (const char* extension : {"bmp", "png"}) TheLoadMgr.RegisterFactory(extension, factory);
}

bool RndTex::PowerOf2() const {
    return std::has_single_bit(unsigned(mWidth)) && std::has_single_bit(unsigned(mHeight));
}

// ---- Another picture

void RndTex::TakeBitmap(RndBitmap bitmap) {
    PresyncBitmap();
    mFile = FilePath();
    mType = kRegular;
    mWidth = bitmap.Width();
    mHeight = bitmap.Height();
    mBpp = bitmap.Bpp();
    mNumMips = bitmap.NumMips();
    mBitmap = std::move(bitmap);
    SyncBitmap();
}

void RndTex::SetBitmap(const FilePath& file) {
    SetBitmap(file.empty() ? nullptr : NewPictureLoader(file, kLoadFront));
}

void RndTex::SetBitmap(FileLoader* loader) {
    if (!loader) return TakeBitmap({});
    TheLoadMgr.PollUntilLoaded(loader);
    const FilePath file = loader->File();
    int size = 0;
    char* const data = loader->GetBuffer(&size);
    RndBitmap bitmap;
    if (data && !ReadPicture(data, size, bitmap))
        TheDebug.Notify(MakeString("%s is no picture that can be shown", file));
    MemFree(data);
    delete loader;

    if (bitmap.Width() > 0 &&
        !(bitmap.GetOrder() & (RndBitmap::kOrderTiled | RndBitmap::kOrderCompressedBits)))
        SetBitmap(bitmap, file.c_str(), false);
    else
        TakeBitmap(std::move(bitmap));
    mFile = file;
}

void RndTex::SetBitmap(const RndBitmap& from, const char* name, bool useMips) {
    int bpp = from.Bpp(), order;
    PlatformBppOrder(name, bpp, order, from.Bpp() == 32);
    RndBitmap bitmap;
    bitmap.Create(from, bpp, order);
    if (useMips && !bitmap.NextMip()) bitmap.GenerateMips();
    TakeBitmap(std::move(bitmap));
}

void RndTex::SetBitmap(int width, int height, int bpp, Type type, bool useMips, const char*) {
    constexpr int kLargestSide = 2048;
    if (std::min(width, height) < 0 || std::max(width, height) > kLargestSide) {
        TheDebug.Notify(MakeString("%s: a texture cannot be %d by %d", Name(), width, height));
        width = height = 0;
    }
    PresyncBitmap();
    mFile = FilePath();
    mType = type;
    mWidth = width;
    mHeight = height;
    mBpp = bpp;
    mBitmap.Reset();
    if (type == kRegular) {
        mBitmap.Create(width, height, 0, bpp == 24 ? 32 : bpp, RndBitmap::kOrderTiled, nullptr, nullptr);
        if (useMips) mBitmap.GenerateMips();
    }
    mNumMips = mBitmap.NumMips();
    SyncBitmap();
}

DataNode RndTex::OnSetBitmap(Args args) {
    if (args.Size() == 1)
        SetBitmap(FilePath(args.Str(0)));
    else
        SetBitmap(args.Int(0), args.Int(1), args.Int(2, 32), Type(args.Int(3, kRegular)), args.Bool(4),
                  nullptr);
    return 0;
}

void RndTex::PlatformBppOrder(const char* name, int& bpp, int& order, bool hasAlpha) {
    order = RndBitmap::kOrderTiled;
    if (bpp <= 8) return;
    const bool normals = name && std::strstr(name, "_norm"); // compression would dent them
    if (normals) {
        bpp = 32;
        return;
    }
    bpp = 4;
    order |= RndBitmap::kOrderCompressed | (hasAlpha ? RndBitmap::kOrderAlphaFollows : 0);
}

void RndTex::LockBitmap(RndBitmap& view, int) {
    view.Create(mBitmap.Width(), mBitmap.Height(), mBitmap.RowBytes(), mBitmap.Bpp(), mBitmap.GetOrder(),
                mBitmap.Palette(), mBitmap.Pixels());
}

// ---- Records and copies

void RndTex::SyncRecord(Record& record) {
    record.Revision(kTexRevision);
    Yrn::Object::SyncRecord(record);
    int width = mWidth, height = mHeight, bpp = mBpp;
    Type type = mType;
    record(width, height, bpp, type);
    if (record.Saving()) {
        record(mFile);
        if (mFile.empty() && mType == kRegular) mBitmap.Save(record.Stream());
        return;
    }
    const FilePath file = ReadFilePath(record.Stream());
    if (!file.empty()) return mLoader.reset(NewPictureLoader(file, kLoadFront));
    if (type != kRegular) return SetBitmap(width, height, bpp, type, false, nullptr);
    RndBitmap bitmap;
    bitmap.Load(record.Stream());
    TakeBitmap(std::move(bitmap));
}

void RndTex::Load(BinStream& stream) {
    PreLoad(stream);
    PostLoad(stream);
}

void RndTex::PreLoad(BinStream& stream) { Yrn::Object::Load(stream); }

void RndTex::PostLoad(BinStream&) {
    if (mLoader) SetBitmap(mLoader.release());
}

void RndTex::Copy(const Yrn::Object* from, CopyType type) {
    Yrn::Object::Copy(from, type);
    const auto* other = dynamic_cast<const RndTex*>(from);
    if (!other || other == this || type == kCopyPartial) return;
    if (!other->mFile.empty()) return SetBitmap(FilePath(other->mFile));
    if (other->mType != kRegular)
        return SetBitmap(other->mWidth, other->mHeight, other->mBpp, other->mType, other->mNumMips > 0,
                         nullptr);
    RndBitmap bitmap;
    bitmap.Create(other->mBitmap, other->mBitmap.Bpp(), other->mBitmap.GetOrder());
    TakeBitmap(std::move(bitmap));
}
