#pragma once
// A texture: a picture from a file or the scene, a surface to draw into, a copy of the screen, or a film. The
// back end makes it drawable (render/console/Tex.h).

#include "core/FilePath.h"
#include "core/Object.h"
#include "render/Bitmap.h"

#include <memory>

class FileLoader;

class RndTex : public virtual Yrn::Object {
    OBJECT_CLASS(RndTex, "Tex");

public:
    enum Type : int {
        kRegular = 1,
        kRendered = 2,
        kMovie = 4,
        kBackBuffer = 8,
        kFrontBuffer = 0x18,
        kRenderedNoZ = 0x22,
        kShadowMap = 0x42,
        kDepthVolumeMap = 0xA2,
        kDensityMap = 0x122,
        kDeviceTexture = 0x1000,
    };
    enum LockFlags { kLockRead = 1, kLockWrite = 4 };

    RndTex();
    ~RndTex() override;

    int Width() const { return mWidth; }
    int Height() const { return mHeight; }
    int Bpp() const { return mBpp; }
    Type GetType() const { return mType; }
    int NumMips() const { return mNumMips; }
    bool PowerOf2() const;
    const FilePath& File() const { return mFile; }

    // Another picture.
    void SetBitmap(const FilePath& file);
    void SetBitmap(FileLoader* loader); // waits for it and takes it over
    void SetBitmap(const RndBitmap& bitmap, const char* name, bool useMips);
    void SetBitmap(int width, int height, int bpp, Type type, bool useMips, const char* name);
    void TakeBitmap(RndBitmap bitmap); // as it is, not compressed; it has no file from then on

    // Lets pictures load in the background.
    static void RegisterLoaders();

    // The pixels, as a view that is good until the unlock.
    virtual void LockBitmap(RndBitmap& view, int flags);
    virtual void UnlockBitmap() {}
    virtual int TexelsPitch() const { return 0; }

    // Around drawing into it.
    virtual void MakeDrawTarget() {}
    virtual void FinishDrawTarget() {}

    // The bits and the order that the console wants for a picture; names ending in "_norm" are normal maps.
    static void PlatformBppOrder(const char* name, int& bpp, int& order, bool hasAlpha);

    // Its file, if it has one, is read between the two halves of a load.
    void SyncRecord(Record& record) override;
    void Load(BinStream& stream) override;
    void PreLoad(BinStream& stream) override;
    void PostLoad(BinStream& stream) override;
    void Copy(const Yrn::Object* from, CopyType type) override;

protected:
    virtual void PresyncBitmap() {} // size, type and bitmap are still the old ones
    virtual void SyncBitmap() {}

    RndBitmap mBitmap;
    FilePath mFile;
    int mWidth = 0, mHeight = 0, mBpp = 32;
    Type mType = kRegular;
    int mNumMips = 0;

private:
    const char* FileName() const { return mFile.c_str(); }
    void SetFileName(const char* name) { SetBitmap(FilePath(name)); }
    DataNode OnSetBitmap(Args args);

    std::unique_ptr<FileLoader> mLoader;
};
