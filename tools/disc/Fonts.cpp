// Draws the game's fonts from those of the system:
//
//     (Tex title.tex)
//     (Mat title.mat (diffuse_tex title.tex))
//     (Font title.font (mat title.mat) {draw_font "LeagueSpartan-Bold.otf" 48})
//
// fills the font and the texture of its material (data/common/look.scene has the game's own). The number is
// the letters' size in texels. Behind it stand the characters, by the name of their set or one by one; those
// of western Europe when there are none:
//
//     {draw_font "Inter-SemiBold.otf" 40 west greek}    {draw_font "LeagueSpartan-Bold.otf" 160 "Falwen"}
//
// A font of very many characters has no kerning and few shades, which keeps it small.
//
// A text of such a font is as high as its size says, from the tops of its letters to their tails. Accents on
// capitals may need more: then there is as much room below as above.
#include "tools/disc/Disc.h"

#include "core/DataFunc.h"
#include "core/DataUtl.h"
#include "core/MakeString.h"
#include "core/UTF8.h"
#include "render/Font.h"
#include "tools/disc/Faults.h"

#include <ft2build.h>
#include FT_FREETYPE_H
#include <hb-ft.h>

#include <algorithm>
#include <bit>
#include <cstring>
#include <filesystem>
#include <set>
#include <vector>

namespace {

constexpr const char* kSystemFonts = "/usr/share/fonts";
constexpr size_t kVeryMany = 1000; // characters
constexpr int kMargin = 1; // texels that stay empty, so that letters don't bleed into one another

struct CharacterSet {
    const char* mName;
    std::vector<std::pair<int, int>> mRanges;
};
const CharacterSet kSets[] = {
    {"ascii", {{' ', '~'}}},
    // With dashes, quotation marks, a dot between words, an ellipsis, the euro sign and arrows.
    {"west",
     {{' ', '~'},
      {0xA0, 0xFF},
      {0x2013, 0x2014},
      {0x2018, 0x2019},
      {0x201C, 0x201E},
      {0x2022, 0x2022},
      {0x2026, 0x2026},
      {0x20AC, 0x20AC},
      {0x2190, 0x2193}}},
    {"east", {{0x100, 0x17F}, {0x218, 0x21B}}}, // Latin letters of central and eastern Europe
    {"greek", {{0x386, 0x3CE}}},
    {"cyrillic", {{0x400, 0x45F}, {0x490, 0x491}}},
    {"vietnamese", {{0x1A0, 0x1A1}, {0x1AF, 0x1B0}, {0x1EA0, 0x1EF9}}},
    // Whatever else is written in these alphabets, and signs. Accents by themselves would stand beside their letters.
    {"rare", {{0x180, 0x2FF}, {0x370, 0x482}, {0x48A, 0x52F}, {0x1E00, 0x1FFF}, {0x2010, 0x2BFF}}},
    {"kana",
     {{0x3000, 0x3002},
      {0x300C, 0x300F},
      {0x3041, 0x3096},
      {0x30A1, 0x30FE},
      {0xFF01, 0xFF01},
      {0xFF1F, 0xFF1F}}},
    {"kanji", {{0x3003, 0x300B}, {0x3010, 0x301F}, {0x3220, 0x33FF}, {0x4E00, 0x9FFF}, {0xFF00, 0xFFEF}}},
};

void AddSet(const char* name, std::set<unsigned short>& characters) {
    for (const CharacterSet& set : kSets) {
        if (std::strcmp(set.mName, name) != 0) continue;
        for (const auto& [low, high] : set.mRanges)
            for (int ch = low; ch <= high; ++ch) characters.insert(static_cast<unsigned short>(ch));
        return;
    }
    Fault(nullptr, MakeString("there are no characters called %s", name));
}

// Those that the command names, from argument `first` on.
std::set<unsigned short> ReadCharacters(const DataArray* command, int first) {
    std::set<unsigned short> characters;
    if (command->Size() <= first) AddSet("west", characters);
    for (int i = first; i < command->Size(); ++i) {
        const DataNode& node = command->Node(i);
        if (node.Type() == kDataSymbol) {
            AddSet(node.LiteralSym().Str(), characters);
            continue;
        }
        unsigned short ch;
        for (const char* text = node.Str(); *text; characters.insert(ch)) text += DecodeUTF8(ch, text);
    }
    return characters;
}

class FontDrawer {
public:
    FontDrawer(const std::string& path, int size, const std::set<unsigned short>& wanted) : mSize(size) {
        if (FT_Init_FreeType(&mLibrary) || FT_New_Face(mLibrary, path.c_str(), 0, &mFace)) return;
        FT_Set_Pixel_Sizes(mFace, 0, size);
        for (const unsigned short ch : wanted)
            if (FT_Get_Char_Index(mFace, ch)) mCharacters.push_back(ch);
        mIsHuge = mCharacters.size() > kVeryMany;
        mWidth = mIsHuge ? 2048 : 1024;
        PlaceLine();
    }
    ~FontDrawer() {
        if (mFace) FT_Done_Face(mFace);
        if (mLibrary) FT_Done_FreeType(mLibrary);
    }
    FontDrawer(const FontDrawer&) = delete;
    FontDrawer& operator=(const FontDrawer&) = delete;

    bool Ready() const { return !mCharacters.empty(); }

    void Draw(RndFont& font, RndTex& tex) const {
        const int columns = mWidth / mCell, count = int(mCharacters.size());
        const int rows = (count + columns - 1) / columns;
        const int height = int(std::bit_ceil(unsigned(rows * mHeight)));
        font.SetCells(float(mCell), float(mHeight));
        std::vector<GXColor> pixels(size_t(mWidth) * height, GXColor{255, 255, 255, 0});
        for (int i = 0; i < count; ++i)
            font.SetGlyph(mCharacters[i], DrawGlyph(mCharacters[i], i % columns, i / columns, pixels));
        if (mIsHuge) return SetShades(tex, height, pixels.data());
        SetTexels(tex, mWidth, height, pixels.data());
        ReadKerning(font);
    }

private:
    void SetShades(RndTex& tex, int height, const GXColor* pixels) const {
        RndBitmap drawn, shades;
        drawn.Create(mWidth, height, 0, 32, RndBitmap::kOrderRows, nullptr, nullptr);
        drawn.SetPixels(pixels);
        shades.Create(drawn, 4, RndBitmap::kOrderTiled);
        tex.TakeBitmap(std::move(shades));
    }

    FT_GlyphSlot Load(unsigned short ch) const {
        const bool loaded = !FT_Load_Char(mFace, ch, FT_LOAD_RENDER | FT_LOAD_NO_HINTING);
        return loaded ? mFace->glyph : nullptr;
    }

    // A cell is as wide as the line is high, and higher only where that is too little. Other scripts
    // stand beside the letters for reading, so they take the same room.
    void PlaceLine() {
        constexpr float kReadingLine = 1.21f; // in sizes
        const FT_Size_Metrics& metrics = mFace->size->metrics;
        int ascent = int(metrics.ascender >> 6), descent = -int(metrics.descender >> 6);
        if (!mCharacters.empty() && mCharacters.front() > '~') {
            const int more = std::max(int(kReadingLine * mSize) - ascent - descent, 0);
            ascent += more / 2;
            descent += more - more / 2;
        }
        int beyond = 0;
        for (const unsigned short ch : mCharacters) {
            const FT_GlyphSlot slot = Load(ch);
            if (slot)
                beyond = std::max(
                    {beyond, slot->bitmap_top - ascent, int(slot->bitmap.rows) - slot->bitmap_top - descent});
        }
        mCell = ascent + descent + 2 * kMargin;
        mHeight = mCell + 2 * beyond;
        mBaseline = kMargin + beyond + ascent;
    }

    RndFont::Glyph DrawGlyph(unsigned short ch, int cellX, int cellY, std::vector<GXColor>& pixels) const {
        RndFont::Glyph glyph{.mCellX = cellX, .mCellY = cellY};
        const FT_GlyphSlot slot = Load(ch);
        if (!slot) return glyph;
        const FT_Bitmap& shape = slot->bitmap;
        const int left = std::max(0, slot->bitmap_left), top = mBaseline - slot->bitmap_top;
        const int width = std::min(int(shape.width), mCell - left - kMargin);
        for (int y = 0; y < int(shape.rows); ++y) {
            const size_t row = size_t(cellY * mHeight + top + y) * mWidth + cellX * mCell + left;
            for (int x = 0; x < width; ++x) pixels[row + x].a = shape.buffer[y * shape.pitch + x];
        }
        if (width > 0) glyph.mWidth = float(left + width + kMargin) / mCell;
        glyph.mAdvance = slot->linearHoriAdvance / 65536.0f / mCell;
        return glyph;
    }

    // What a pair is wider or narrower by than without kerning, as a typesetter would have it. One line
    // holds a character in front of each of the others.
    void ReadKerning(RndFont& font) const {
        hb_font_t* const shaper = hb_ft_font_create(mFace, nullptr);
        hb_buffer_t* const buffer = hb_buffer_create();
        for (const unsigned short a : mCharacters) {
            std::vector<uint16_t> line;
            for (const unsigned short b : mCharacters) line.insert(line.end(), {a, b, '\n'});
            const std::vector<int> kerned = Advances(shaper, buffer, line, true);
            const std::vector<int> plain = Advances(shaper, buffer, line, false);
            for (size_t i = 0; i < line.size(); i += 3)
                if (kerned[i] != plain[i])
                    font.SetKerning(a, line[i + 1], (kerned[i] - plain[i]) / 64.0f / mCell);
        }
        hb_buffer_destroy(buffer);
        hb_font_destroy(shaper);
    }

    // Of each character of the line, in 64ths of a texel.
    static std::vector<int> Advances(hb_font_t* shaper, hb_buffer_t* buffer,
                                     const std::vector<uint16_t>& line, bool kerned) {
        const hb_feature_t features[] = {{HB_TAG('k', 'e', 'r', 'n'), kerned, 0, ~0u},
                                         {HB_TAG('l', 'i', 'g', 'a'), 0, 0, ~0u}};
        hb_buffer_clear_contents(buffer);
        hb_buffer_add_utf16(buffer, line.data(), int(line.size()), 0, -1);
        hb_buffer_guess_segment_properties(buffer);
        hb_shape(shaper, buffer, features, 2);
        unsigned count;
        const hb_glyph_info_t* const glyphs = hb_buffer_get_glyph_infos(buffer, &count);
        const hb_glyph_position_t* const places = hb_buffer_get_glyph_positions(buffer, nullptr);
        std::vector<int> advances(line.size());
        for (unsigned i = 0; i < count; ++i) advances[glyphs[i].cluster] += places[i].x_advance;
        return advances;
    }

    FT_Library mLibrary = nullptr;
    FT_Face mFace = nullptr;
    int mSize;
    std::vector<unsigned short> mCharacters; // those that the face has, in order
    bool mIsHuge = false;
    int mWidth = 0;                          // of the texture
    int mCell = 0, mHeight = 0;              // of a cell
    int mBaseline = 0;                       // from its top
};

DataNode DrawFont(DataArray* command) {
    auto* const font = dynamic_cast<RndFont*>(DataThis());
    RndTex* const tex = font && font->GetMat() ? font->GetMat()->DiffuseTex() : nullptr;
    const std::string path = FindFont(command->Str(1));
    const FontDrawer drawer(path, std::clamp(command->Int(2), 8, 200), ReadCharacters(command, 3));
    if (tex && drawer.Ready())
        drawer.Draw(*font, *tex);
    else
        Fault(command, MakeString("no font %s, or no texture for it", command->Str(1)));
    return DataNode(0);
}

} // namespace

std::string FindFont(const std::string& name) {
    for (const auto& entry : std::filesystem::recursive_directory_iterator(kSystemFonts))
        if (entry.path().filename() == name) return entry.path();
    return {};
}

void AddFonts() { DataRegisterFunc("draw_font", DrawFont); }
