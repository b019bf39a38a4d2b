#pragma once
// The console's texture: gives the graphics processor a bitmap's texels, copies the frame buffer into a
// texture that something was drawn for, and keeps the two buffers of a film.

#include "platform/GXTypes.h"
#include "render/Claim.h"
#include "render/Mat.h"
#include "render/Tex.h"
#include "render/console/GraphicsMemory.h"

#include <memory>

class WiiTex : public RndTex {
public:
    static Yrn::Object* NewObject() { return new WiiTex; }
    ~WiiTex() override { DeleteSurface(); }

    // To draw into or to copy the picture to.
    static std::unique_ptr<WiiTex> MakeTarget(int width, int height, int bpp, Type type, bool filter);
    // A picture that the renderer itself needs, by its path under the root of the file system.
    static std::unique_ptr<WiiTex> FromSystemFile(const char* file);

    // Null for one without texels: selecting it would leave the map with whatever was there before.
    static WiiTex* IfShowable(RndTex* tex);

    // Into a texture map, for the next draws. A texture of the frame buffer's kind shows the picture as it is
    // now.
    void Select(GXTexMapID map);
    void SelectAlpha(GXTexMapID map);
    bool HasAlphaMap() const { return mHasAlphaMap; }
    bool IsIntensity() const { return mFormat == GX_TF_I8; }
    void SetTexWrapMode(RndMat::TexWrap s, RndMat::TexWrap t);
    void DisableFiltering(bool disable);

    // From the frame buffer. CopyContent takes what a camera has drawn for this texture.
    void FinishDrawTarget() override;
    void CopyContent(bool clear);
    void CopyFullScreen(); // at half its size
    void CopyFromFB(int x, int y, int width, int height, bool clear, bool halve);

    // Films write the next frame while the graphics processor reads the last one.
    uint8_t* GetMovieLoadingFramePtr() const { return mMovie[mMovieNext].Data(); }
    size_t MovieFrameBytes() const { return mMovie[0].Size(); }
    void MovieSwapFrames();

    void LockBitmap(RndBitmap& view, int flags) override;
    void UnlockBitmap() override;
    int TexelsPitch() const override { return Bpp() * Width(); }

protected:
    void PresyncBitmap() override { DeleteSurface(); }
    void SyncBitmap() override;

private:
    static constexpr int kRenderedKind = 2, kFrameBufferKind = 8; // bits of the type

    bool ClaimRoom();
    void DeleteSurface();
    GXTexFmt ChooseFormat() const;
    bool HasPalette() const { return mFormat == GX_TF_C4 || mFormat == GX_TF_C8; }
    size_t SurfaceBytes() const;
    void TakeTexels();
    void CopyLevels();
    void MakeSurface();
    void InitTextures();
    void SetLOD();

    GXTexObj mTexture, mAlphaTexture;
    GXTlutObj mPaletteObject;
    GXTexFmt mFormat = GX_TF_RGBA8;
    bool mHasAlphaMap = false;
    bool mFilteringDisabled = false;
    int mLevels = 0; // smaller ones
    int mLockFlags = 0;
    Claim mRoom;

    // The texels lie here, in the bitmap, or in the film's buffers.
    uint8_t* mPixels = nullptr;
    uint8_t* mAlphaPixels = nullptr;
    GraphicsMemory mOwnPixels, mOwnAlpha, mOwnPalette;
    GraphicsMemory mMovie[2];
    int mMovieNext = 0;
};
