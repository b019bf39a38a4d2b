// Draws the game's fonts from those of the system:
//
//     (Tex title.tex)
//     (Mat title.mat (diffuse_tex title.tex))
//     (Font title.font (mat title.mat) {draw_font "LeagueSpartan-Bold.otf" 48})
//
// fills the font and the texture of its material (data/common/look.scene has the game's own). The number is
// the height of the letters' square in texels. A font for a few words alone names their letters behind it:
// 140 "Falwen". A text of such a font is as high as its size says, from one line to the next.
#include "tools/disc/Disc.h"

#include "core/DataFunc.h"
#include "core/DataUtl.h"
#include "core/Debug.h"
#include "core/MakeString.h"
#include "render/Font.h"

#include <ft2build.h>
#include FT_FREETYPE_H

#include <algorithm>
#include <cmath>
#include <filesystem>
#include <vector>

namespace {

constexpr const char* kSystemFonts = "/usr/share/fonts";
constexpr int kTextureWidth = 1024;
constexpr int kMargin = 1; // texels that stay empty, so that letters don't bleed into one another

std::string FindFont(const std::string& name) {
    for (const auto& entry : std::filesystem::recursive_directory_iterator(kSystemFonts))
        if (entry.path().filename() == name) return entry.path();
    return {};
}

// What the game's languages are written with.
std::vector<unsigned short> Characters(const char* only) {
    std::vector<unsigned short> characters;
    for (const char* ch = only; *ch; ++ch)
        if (std::find(characters.begin(), characters.end(), *ch) == characters.end())
            characters.push_back(*ch);
    if (*only) return characters;
    for (unsigned short ch = ' '; ch <= '~'; ++ch) characters.push_back(ch);
    for (unsigned short ch = 0xA0; ch <= 0xFF; ++ch) characters.push_back(ch);
    // Dashes, quotation marks, a dot between words, an ellipsis, the euro sign and arrows.
    for (const int ch : {0x2013, 0x2014, 0x2018, 0x2019, 0x201C, 0x201D, 0x201E, 0x2022, 0x2026, 0x20AC,
                         0x2190, 0x2191, 0x2192, 0x2193})
        characters.push_back(static_cast<unsigned short>(ch));
    return characters;
}

class FontDrawer {
public:
    FontDrawer(const std::string& path, int size) {
        if (FT_Init_FreeType(&mLibrary) || FT_New_Face(mLibrary, path.c_str(), 0, &mFace)) return;
        FT_Set_Pixel_Sizes(mFace, 0, size);
        mAscent = int(mFace->size->metrics.ascender >> 6);
        mCell = mAscent - int(mFace->size->metrics.descender >> 6) + 2 * kMargin;
        mReady = true;
    }
    ~FontDrawer() {
        if (mFace) FT_Done_Face(mFace);
        if (mLibrary) FT_Done_FreeType(mLibrary);
    }
    FontDrawer(const FontDrawer&) = delete;
    FontDrawer& operator=(const FontDrawer&) = delete;

    bool Ready() const { return mReady; }

    void Draw(RndFont& font, RndTex& tex, std::vector<unsigned short> characters) {
        std::erase_if(characters, [this](unsigned short ch) { return !FT_Get_Char_Index(mFace, ch); });
        const int columns = kTextureWidth / mCell, rows = (int(characters.size()) + columns - 1) / columns;
        int height = 64;
        while (height < rows * mCell) height *= 2;
        tex.SetBitmap(kTextureWidth, height, 32, RndTex::kRegular, false, nullptr);
        font.SetCells(float(mCell), float(mCell));
        RndBitmap picture;
        tex.LockBitmap(picture, RndTex::kLockWrite);
        std::vector<GXColor> pixels(size_t(kTextureWidth) * height, GXColor{255, 255, 255, 0});
        for (int i = 0; i < int(characters.size()); ++i)
            font.SetGlyph(characters[i], DrawGlyph(characters[i], i % columns, i / columns, pixels));
        picture.SetPixels(pixels.data());
        tex.UnlockBitmap();
        ReadKerning(font, characters);
    }

private:
    RndFont::Glyph DrawGlyph(unsigned short ch, int cellX, int cellY, std::vector<GXColor>& pixels) {
        RndFont::Glyph glyph{.mCellX = cellX, .mCellY = cellY};
        if (FT_Load_Char(mFace, ch, FT_LOAD_RENDER | FT_LOAD_NO_HINTING)) return glyph;
        const FT_GlyphSlot slot = mFace->glyph;
        const FT_Bitmap& shape = slot->bitmap;
        const int left = std::max(0, slot->bitmap_left), top = kMargin + mAscent - slot->bitmap_top;
        const int width = std::min(int(shape.width), mCell - left - kMargin);
        for (int y = 0; y < int(shape.rows); ++y) {
            if (top + y < 0 || top + y >= mCell) continue;
            const size_t row = size_t(cellY * mCell + top + y) * kTextureWidth + cellX * mCell + left;
            for (int x = 0; x < width; ++x) pixels[row + x].a = shape.buffer[y * shape.pitch + x];
        }
        if (width > 0) glyph.mWidth = float(left + width + kMargin) / mCell;
        glyph.mAdvance = slot->linearHoriAdvance / 65536.0f / mCell;
        return glyph;
    }

    void ReadKerning(RndFont& font, const std::vector<unsigned short>& characters) {
        if (!FT_HAS_KERNING(mFace)) return;
        for (const unsigned short before : characters) {
            for (const unsigned short ch : characters) {
                FT_Vector kerning{};
                FT_Get_Kerning(mFace, FT_Get_Char_Index(mFace, before), FT_Get_Char_Index(mFace, ch),
                               FT_KERNING_UNFITTED, &kerning);
                if (kerning.x) font.SetKerning(before, ch, kerning.x / 64.0f / mCell);
            }
        }
    }

    FT_Library mLibrary = nullptr;
    FT_Face mFace = nullptr;
    int mAscent = 0;
    int mCell = 0; // a square's side: a line and its margins
    bool mReady = false;
};

DataNode DrawFont(DataArray* command) {
    auto* const font = dynamic_cast<RndFont*>(gDataThis);
    RndTex* const tex = font && font->GetMat() ? font->GetMat()->DiffuseTex() : nullptr;
    const std::string path = FindFont(command->Str(1));
    FontDrawer drawer(path, std::clamp(command->Int(2), 8, 200));
    if (tex && drawer.Ready())
        drawer.Draw(*font, *tex, Characters(command->Str(3)));
    else
        TheDebug.Fail(MakeString("%s:%d: no font %s, or no texture for it", command->File(), command->Line(),
                                 command->Str(1)));
    return DataNode(0);
}

} // namespace

void AddFonts() { DataRegisterFunc("draw_font", DrawFont); }
