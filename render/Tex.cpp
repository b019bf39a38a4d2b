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

constexpr int kRevision = 1;

Loader* NewPictureLoader(const FilePath& file, LoaderPos pos) {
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

void RndTex::RegisterLoaders() {
    for (const char* extension : {"bmp", "png"}) TheLoadMgr.RegisterFactory(extension, NewPictureLoader);
}

bool RndTex::PowerOf2() const {
    return std::has_single_bit(unsigned(mWidth)) && std::has_single_bit(unsigned(mHeight));
}

// ---- Another picture

void RndTex::TakeBitmap(RndBitmap bitmap) {
    PresyncBitmap();
    mType = kRegular;
    mWidth = bitmap.Width();
    mHeight = bitmap.Height();
    mBpp = bitmap.Bpp();
    mNumMips = bitmap.NumMips();
    mBitmap = std::move(bitmap);
    SyncBitmap();
}

void RndTex::SetBitmap(const FilePath& file) {
    mFile = file;
    if (file.empty()) return TakeBitmap({});
    SetBitmap(dynamic_cast<FileLoader*>(TheLoadMgr.GetLoader(file, true)));
}

void RndTex::SetBitmap(FileLoader* loader) {
    RndBitmap bitmap;
    if (loader) {
        TheLoadMgr.PollUntilLoaded(loader);
        mFile = loader->File();
        int size = 0;
        char* const data = loader->GetBuffer(&size);
        if (data && !ReadPicture(data, size, bitmap))
            TheDebug.Notify(MakeString("%s is no picture that can be shown", mFile));
        MemFree(data);
        delete loader;
    }
    if (bitmap.Width() > 0 &&
        !(bitmap.GetOrder() & (RndBitmap::kOrderTiled | RndBitmap::kOrderCompressedBits)))
        SetBitmap(bitmap, mFile.c_str(), false);
    else
        TakeBitmap(std::move(bitmap));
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
    if (std::max(width, height) > kLargestSide) {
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
    record.Revision(kRevision);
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
    if (!file.empty()) return SetBitmap(file);
    if (type != kRegular) return SetBitmap(width, height, bpp, type, false, nullptr);
    RndBitmap bitmap;
    bitmap.Load(record.Stream());
    mFile = FilePath();
    TakeBitmap(std::move(bitmap));
}

void RndTex::Copy(const Yrn::Object* from, CopyType type) {
    Yrn::Object::Copy(from, type);
    auto* other = const_cast<RndTex*>(dynamic_cast<const RndTex*>(from)); // a lock changes nothing here
    if (!other || type == kCopyPartial) return;
    if (!other->mFile.empty()) return SetBitmap(FilePath(other->mFile));
    if (other->mType != kRegular)
        return SetBitmap(other->mWidth, other->mHeight, other->mBpp, other->mType, other->mNumMips > 0,
                         nullptr);
    RndBitmap view, bitmap;
    other->LockBitmap(view, kLockRead);
    if (view.Width() > 0) bitmap.Create(view, view.Bpp(), view.GetOrder());
    other->UnlockBitmap();
    mFile = FilePath();
    TakeBitmap(std::move(bitmap));
}
