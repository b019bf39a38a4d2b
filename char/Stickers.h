#pragma once
// The stickers that can be put on outfits, in their categories, as the configuration lists them, and what
// draws them.

#include "char/ColorPalette.h"
#include "core/ObjPtrList.h"
#include "render/Dir.h"
#include "render/Mat.h"

struct Sticker {
    ObjPtr<RndTex> texture{nullptr}; // a category may promise stickers that are not here
    Symbol displayName;
    float sizeX = 0, sizeY = 0;
    int paletteIndex = 0; // its own colour
    bool allowColor = false;
};

// A category's number is its place in the configuration, which is the same on every machine.
class StickerLibrary {
public:
    // Everything is loaded when it is first asked for.
    static StickerLibrary& Get();
    static void Terminate();

    int FindCategory(Symbol name) const; // -1 when there is none
    Symbol CategoryName(int category) const;
    const Sticker* Find(Symbol category, int sticker) const;
    int NumStickers(Symbol category) const;

    // Draws one sticker when its material, place and frames are set.
    RndDir* Drawing() const { return mDrawing; }
    RndMat* Mat() const { return mMat; }
    RndAnimatable* SelectAnim() const { return mSelectAnim; }
    RndAnimatable* BendAnim() const { return mBendAnim; }
    ColorPalette* Palette() const { return mPalette; }

private:
    struct Category {
        Symbol name;
        ObjDirPtr<ObjectDir> dir;
        std::vector<Sticker> stickers;
    };

    void Load();
    void LoadCategory(const DataArray& entry);

    std::vector<Category> mCategories;
    ObjDirPtr<RndDir> mDrawing;
    ObjPtr<RndMat> mMat{nullptr};
    ObjPtr<RndAnimatable> mSelectAnim{nullptr}, mBendAnim{nullptr};
    ObjPtr<ColorPalette> mPalette{nullptr};
};
