#include "render/console/Tex.h"

#include "core/Debug.h"
#include "core/FileUtil.h"
#include "core/MakeString.h"
#include "platform/GX.h"
#include "platform/GXTexels.h"
#include "render/console/Cam.h"
#include "render/console/Convert.h"
#include "render/console/Mat.h"
#include "render/console/Rnd.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace {

size_t sRoomLeft = 256 << 20; // bytes, for all textures together

} // namespace

std::unique_ptr<WiiTex> WiiTex::MakeTarget(int width, int height, int bpp, Type type, bool filter) {
    auto tex = std::make_unique<WiiTex>();
    tex->DisableFiltering(!filter);
    tex->SetBitmap(width, height, bpp, type, false, nullptr);
    return tex;
}

std::unique_ptr<WiiTex> WiiTex::FromSystemFile(const char* file) {
    auto tex = std::make_unique<WiiTex>();
    tex->SetBitmap(FilePath(FileSystemRoot(), file));
    return tex;
}

WiiTex* WiiTex::IfShowable(RndTex* tex) {
    auto* const console = static_cast<WiiTex*>(tex);
    return console && console->mPixels ? console : nullptr;
}

// ---- From the bitmap to a texture

GXTexFmt WiiTex::ChooseFormat() const {
    switch (mType) {
    case kRegular:
        if (mBitmap.GetOrder() & RndBitmap::kOrderCompressedBits) return GX_TF_CMPR;
        if (mBitmap.GetOrder() & RndBitmap::kOrderIntensity) return mBpp == 4 ? GX_TF_I4 : GX_TF_I8;
        return mBpp == 4 ? GX_TF_C4 : mBpp == 8 ? GX_TF_C8 : mBpp == 16 ? GX_TF_RGB565 : GX_TF_RGBA8;
    case kDepthVolumeMap:
        return mBpp == 16 ? GX_TF_Z16 : GX_TF_Z24X8;
    case kMovie:
        return GX_TF_CMPR;
    default:
        if (mType & kFrameBufferKind) return GX_TF_RGB565;
        if (mType & kRenderedKind) return mBpp == 8 ? GX_TF_I8 : GX_TF_RGBA8;
        return GX_TF_RGB5A3;
    }
}

void WiiTex::SyncBitmap() {
    DeleteSurface();
    if (mType & kFrameBufferKind) {
        mWidth = TheWiiRnd->Width() / 2;
        mHeight = TheWiiRnd->Height() / 2;
    }
    if (mWidth <= 0 || mHeight <= 0 || !ClaimRoom()) return;
    if (mType == kRegular)
        TakeTexels();
    else
        MakeSurface();
    InitTextures();
}

// A texture that finds none is left empty.
bool WiiTex::ClaimRoom() {
    if (mRoom.Take(sRoomLeft, GXGetTexBufferSize(mWidth, mHeight, ChooseFormat(), false, 0))) return true;
    TheDebug.Notify(MakeString("%s: there is no room for more textures", Name()));
    mBitmap.Reset();
    mWidth = mHeight = mNumMips = 0;
    return false;
}

// Pictures in plain rows come from records; the graphics processor reads tiles.
void WiiTex::TakeTexels() {
    constexpr int kTiles = RndBitmap::kOrderTiled | RndBitmap::kOrderCompressedBits;
    if (!(mBitmap.GetOrder() & kTiles)) {
        RndBitmap tiled;
        tiled.Create(mBitmap, mBpp == 24 ? 32 : mBpp, mBitmap.GetOrder() | RndBitmap::kOrderTiled);
        mBitmap = std::move(tiled);
        mBpp = mBitmap.Bpp();
    }
    mFormat = ChooseFormat();
    mHasAlphaMap = mFormat == GX_TF_CMPR && mBitmap.GetOrder() & RndBitmap::kOrderAlphaFollows;
    if (mBitmap.NextMip()) return CopyLevels();
    mPixels = mBitmap.Pixels();
    mAlphaPixels = mHasAlphaMap ? mPixels + mBitmap.PixelBytes() : nullptr;
    DCStoreRange(mPixels, mBitmap.LevelBytes());
    GXInitTlutObj(mPaletteObject, mBitmap.Palette(), 1 << std::min(mBpp, 8));
}

// The graphics processor wants all levels behind one another; a level of another size than half of the one
// before ends them.
void WiiTex::CopyLevels() {
    const auto fits = [this](const RndBitmap& level, int number) {
        return level.Width() == std::max(mWidth >> number, 1) &&
               level.Height() == std::max(mHeight >> number, 1);
    };
    mLevels = 0;
    for (const RndBitmap* mip = mBitmap.NextMip(); mip && fits(*mip, mLevels + 1); mip = mip->NextMip())
        ++mLevels;
    const size_t size = GXGetTexBufferSize(mWidth, mHeight, mFormat, true, mLevels + 1);
    mOwnPixels = GraphicsMemory(size);
    if (mHasAlphaMap) mOwnAlpha = GraphicsMemory(size);
    const RndBitmap* level = &mBitmap;
    for (size_t i = 0, offset = 0; i <= size_t(mLevels); ++i, level = level->NextMip()) {
        const size_t bytes = level->PixelBytes();
        std::memcpy(mOwnPixels.Data() + offset, level->Pixels(), bytes);
        if (mHasAlphaMap) std::memcpy(mOwnAlpha.Data() + offset, level->Pixels() + bytes, bytes);
        offset += bytes;
    }
    if (mBitmap.Palette()) {
        mOwnPalette = GraphicsMemory(mBitmap.PaletteBytes());
        std::memcpy(mOwnPalette.Data(), mBitmap.Palette(), mOwnPalette.Size());
        GXInitTlutObj(mPaletteObject, mOwnPalette.Data(), 1 << mBpp);
    }
    mOwnPixels.Store();
    mOwnAlpha.Store();
    mPixels = mOwnPixels.Data();
    mAlphaPixels = mOwnAlpha.Data();
}

size_t WiiTex::SurfaceBytes() const { return GXGetTexBufferSize(mWidth, mHeight, mFormat, false, 0); }

void WiiTex::MakeSurface() {
    mFormat = ChooseFormat();
    const size_t size = SurfaceBytes();
    if (mType == kMovie) {
        for (GraphicsMemory& buffer : mMovie) buffer = GraphicsMemory(size);
        mMovieNext = 0;
        mPixels = mMovie[1].Data();
    } else {
        mOwnPixels = GraphicsMemory(size);
        mPixels = mOwnPixels.Data();
    }
}

void WiiTex::InitTextures() {
    if (!mPixels) return;
    if (HasPalette())
        GXInitTexObjCI(mTexture, mPixels, mWidth, mHeight, mFormat, GX_CLAMP, GX_CLAMP, mLevels > 0, 0);
    else
        GXInitTexObj(mTexture, mPixels, mWidth, mHeight, mFormat, GX_CLAMP, GX_CLAMP, mLevels > 0);
    if (mHasAlphaMap)
        GXInitTexObj(mAlphaTexture, mAlphaPixels, mWidth, mHeight, GX_TF_CMPR, GX_CLAMP, GX_CLAMP,
                     mLevels > 0);
    SetLOD();
}

void WiiTex::DeleteSurface() {
    WiiMat::Forget(); // it may show this
    // Texels in the bitmap go with it.
    if (mPixels && mPixels == mBitmap.Pixels()) GXReleaseMemory(mPixels, mBitmap.LevelBytes());
    mRoom.Release();
    mOwnPixels = {};
    mOwnAlpha = {};
    mOwnPalette = {};
    for (GraphicsMemory& buffer : mMovie) buffer = {};
    mPixels = mAlphaPixels = nullptr;
    mHasAlphaMap = false;
    mLevels = 0;
    mTexture = mAlphaTexture = {};
}

// ---- Use

void WiiTex::SetLOD() {
    const GXTexFilter magnify = mFilteringDisabled ? GX_NEAR : GX_LINEAR;
    const GXTexFilter minify = mFilteringDisabled ? GX_NEAR : mLevels > 0 ? GX_LIN_MIP_NEAR : GX_LINEAR;
    const int lastLevel = mFilteringDisabled ? 0 : mLevels;
    for (GXTexObj* texture : {&mTexture, &mAlphaTexture})
        GXInitTexObjLOD(*texture, minify, magnify, lastLevel);
}

void WiiTex::DisableFiltering(bool disable) {
    mFilteringDisabled = disable;
    if (mPixels) SetLOD();
}

void WiiTex::SetTexWrapMode(RndMat::TexWrap s, RndMat::TexWrap t) {
    constexpr GXTexWrapMode kModes[] = {GX_CLAMP, GX_REPEAT, GX_CLAMP, GX_MIRROR, GX_MIRROR, GX_CLAMP};
    const bool clamped = mType & kFrameBufferKind || !PowerOf2();
    for (GXTexObj* texture : {&mTexture, &mAlphaTexture})
        GXInitTexObjWrapMode(*texture, clamped ? GX_CLAMP : kModes[s], clamped ? GX_CLAMP : kModes[t]);
}

void WiiTex::Select(GXTexMapID map) {
    if (!mPixels) return;
    if (mType & kFrameBufferKind) CopyFromFB(0, 0, TheWiiRnd->Width(), TheWiiRnd->Height(), false, true);
    if (HasPalette()) {
        GXInitTexObjTlut(mTexture, map);
        GXLoadTlut(mPaletteObject, map);
    }
    GXLoadTexObj(mTexture, map);
}

void WiiTex::SelectAlpha(GXTexMapID map) {
    if (mHasAlphaMap) GXLoadTexObj(mAlphaTexture, map);
}

// ---- Copies from the frame buffer

void WiiTex::FinishDrawTarget() {
    if (mType & kRenderedKind) CopyContent(true);
}

void WiiTex::CopyContent(bool clear) {
    CopyFromFB(mWidth <= WiiCam::kSmallTarget ? WiiCam::kSmallTargetLeft : 0, 0, mWidth, mHeight, clear,
               false);
}

void WiiTex::CopyFullScreen() { CopyFromFB(0, 0, TheWiiRnd->DrawnWidth(), TheWiiRnd->Height(), false, true); }

void WiiTex::CopyFromFB(int x, int y, int width, int height, bool clear, bool halve) {
    if (!mPixels) return;
    GXSetCopyClear(MakeGXColor(TheWiiRnd->ClearColor()), kFarthestDepth);
    GXSetTexCopySrc(x, y, width, height);
    GXSetTexCopyDst(mWidth, mHeight, mFormat, halve);
    GXCopyTex(mPixels, clear);
}

// ---- Access to the texels

void WiiTex::MovieSwapFrames() {
    if (mType != kMovie || !mPixels) return;
    mPixels = mMovie[mMovieNext].Data();
    mMovie[mMovieNext].Store();
    mMovieNext ^= 1;
    WiiMat::Forget();
    GXInitTexObjData(mTexture, mPixels);
}

void WiiTex::LockBitmap(RndBitmap& view, int flags) {
    mLockFlags = flags;
    if (mType == kRegular || !mPixels) return RndTex::LockBitmap(view, flags);
    if (!(flags & (kLockRead | kLockWrite))) return;
    DCInvalidateRange(mPixels, SurfaceBytes());
    // The texels are as large as the format says, whatever depth was asked for.
    const GXTile tile = GXTileOf(mFormat);
    const int bpp = 8 * tile.mBytes / (tile.mWidth * tile.mHeight);
    const int kind = mFormat == GX_TF_CMPR ? RndBitmap::kOrderCompressed
                     : mFormat == GX_TF_I8 ? RndBitmap::kOrderIntensity
                                           : 0;
    view.Create(mWidth, mHeight, 0, bpp, RndBitmap::kOrderTiled | kind, nullptr, mPixels);
}

void WiiTex::UnlockBitmap() {
    if (!(std::exchange(mLockFlags, 0) & kLockWrite) || !mPixels) return;
    WiiMat::Forget();
    if (mType != kRegular)
        DCStoreRange(mPixels, SurfaceBytes());
    else if (mOwnPixels.Data())
        SyncBitmap(); // what was written lies in the bitmap, not behind one another
    else
        DCStoreRange(mPixels, mBitmap.LevelBytes());
}
