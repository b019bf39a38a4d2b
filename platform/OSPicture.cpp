#include "platform/OSPicture.h"

#include "platform/GX.h"
#include "platform/OSFont.h"
#include "platform/OSLettering.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr float kLineHeight = 1.75f; // in widths of a character

const OSLettering* sLettering = nullptr;
constexpr float kLetteringHeight = 1.5f; // of its lines, in the same measure

// The font has ASCII only. From 0xC0 on, a letter is written as another with a small mark.
constexpr unsigned char kFirstMarked = 0xC0;
constexpr char kLetters[] = "AAAAAAACEEEEIIIIDNOOOOOxOUUUUYPBaaaaaaaceeeeiiiidnooooo/ouuuuypy";
constexpr char kMarks[] = "`'^~\"o ,`'^\"`'^\" ~`'^~\"  `'^\"'  `'^~\"o ,`'^\"`'^\" ~`'^~\"  `'^\"' \"";
static_assert(sizeof kLetters == 65 && sizeof kMarks == 65);

// The grid has no room under the line, so letters with a tail stand too high on it: they are pulled down.
float RowOnLine(char character, int row) {
    if (character == 'g') return 2 + (row - 1) * 1.2f;
    return character == 'p' || character == 'q' || character == 'y' ? 2 + (row - 2) * 1.5f : row;
}

constexpr GXColor kNight = {11, 14, 35, 255};
constexpr GXColor kInkColors[OSPicture::kNumInks] = {
    {42, 50, 104, 255}, {255, 179, 71, 255}, {61, 220, 107, 255}, {255, 77, 94, 255}, {244, 239, 226, 255}};

// One colour, as dense as the texels are bright
void SelectInk(const unsigned char* texels, int width, int height, GXColor color) {
    GXTexObj texture;
    GXInitTexObj(texture, texels, width, height, GX_TF_I8, GX_CLAMP, GX_CLAMP, false);
    GXLoadTexObj(texture, GX_TEXMAP0);
    GXSetNumChans(0);
    GXSetNumTexGens(1);
    GXSetTexCoordGen2(GX_TEXCOORD0, GX_TG_MTX2x4, GX_TG_TEX0, GX_IDENTITY);
    GXSetNumTevStages(1);
    GXSetTevOrder(GX_TEVSTAGE0, GX_TEXCOORD0, GX_TEXMAP0, GX_COLOR_NULL);
    GXSetTevColor(GX_TEVREG0, color);
    GXSetTevColorIn(GX_TEVSTAGE0, GX_CC_ZERO, GX_CC_ZERO, GX_CC_ZERO, GX_CC_C0);
    GXSetTevAlphaIn(GX_TEVSTAGE0, GX_CA_ZERO, GX_CA_ZERO, GX_CA_ZERO, GX_CA_TEXA);
    GXSetTevColorOp(GX_TEVSTAGE0, GX_TEV_ADD, GX_CS_SCALE_1, true, GX_TEVPREV);
    GXSetTevAlphaOp(GX_TEVSTAGE0, GX_TEV_ADD, GX_CS_SCALE_1, true, GX_TEVPREV);
}

void SelectQuads() {
    GXSetAlphaCompare(GX_ALWAYS, 0);
    GXSetZMode(false, GX_ALWAYS, false);
    GXSetCullMode(GX_CULL_NONE);
    GXSetFog(GX_FOG_NONE, 0, 0, 0, 0, {});

    Mtx identity;
    PSMTXIdentity(identity);
    GXLoadPosMtxImm(identity, GX_PNMTX0);
    GXSetCurrentMtx(GX_PNMTX0);

    GXClearVtxDesc();
    GXSetVtxDesc(GX_VA_POS, GX_DIRECT);
    GXSetVtxDesc(GX_VA_TEX0, GX_DIRECT);
    GXSetVtxAttrFmt(GX_VTXFMT6, GX_VA_POS, 3, GX_F32, 0);
    GXSetVtxAttrFmt(GX_VTXFMT6, GX_VA_TEX0, 2, GX_U8, 0);
}

// Around the origin, with the texture from its corner as far as `extent`.
void DrawQuad(float right, float top, uint8_t extent) {
    GXBegin(GX_QUADS, GX_VTXFMT6, 4);
    for (const auto& [s, t] : {std::pair(0, 0), {1, 0}, {1, 1}, {0, 1}}) {
        GXPosition3f32(s ? right : -right, t ? -top : top, 0);
        GXTexCoord2u8(s * extent, t * extent);
    }
    GXEnd();
}

} // namespace

void OSSetLettering(const OSLettering* lettering) { sLettering = lettering; }

OSPicture::OSPicture(int width, int height) : mWidth(width), mHeight(height) {
    mInks[kWords].resize(width * height);
}
OSPicture::~OSPicture() {
    for (auto& texels : mInks)
        if (!texels.empty()) GXReleaseMemory(texels.data(), mWidth * mHeight);
}

// ---- Shapes

void OSPicture::Clear() {
    for (auto& texels : mInks) std::ranges::fill(texels, 0);
}

// `distance` tells how far a point lies outside the shape, and is negative inside.
template <class Distance>
void OSPicture::Paint(const Box& bounds, unsigned char brightness, Distance distance) {
    std::vector<unsigned char>& texels = mInks[mInk];
    if (texels.empty()) texels.resize(mWidth * mHeight);
    const int right = std::min(mWidth, int(bounds.mX + bounds.mWidth) + 2);
    const int bottom = std::min(mHeight, int(bounds.mY + bounds.mHeight) + 2);
    for (int y = std::max(0, int(bounds.mY) - 1); y < bottom; y++) {
        for (int x = std::max(0, int(bounds.mX) - 1); x < right; x++) {
            const float cover = std::clamp(0.5f - distance(x + 0.5f, y + 0.5f), 0.0f, 1.0f);
            unsigned char& texel = texels[OSTexelIndex(mWidth, x, y)];
            texel = static_cast<unsigned char>(texel + cover * (brightness - texel) + 0.5f);
        }
    }
}

void OSPicture::Line(float x1, float y1, float x2, float y2, float thickness, unsigned char brightness) {
    const float dx = x2 - x1, dy = y2 - y1, radius = thickness / 2;
    const float squaredLength = std::max(dx * dx + dy * dy, 1e-6f);
    const Box bounds = {std::min(x1, x2) - radius, std::min(y1, y2) - radius, std::abs(dx) + thickness,
                        std::abs(dy) + thickness};
    Paint(bounds, brightness, [&](float x, float y) {
        const float along = std::clamp(((x - x1) * dx + (y - y1) * dy) / squaredLength, 0.0f, 1.0f);
        return std::hypot(x - x1 - along * dx, y - y1 - along * dy) - radius;
    });
}

void OSPicture::Fill(const Box& box, float cornerRadius, unsigned char brightness) {
    const auto beyond = [=](float place, float start, float length) {
        return std::abs(place - start - length / 2) - length / 2 + cornerRadius;
    };
    Paint(box, brightness, [&](float x, float y) {
        const float right = beyond(x, box.mX, box.mWidth), below = beyond(y, box.mY, box.mHeight);
        const float inside = std::min(std::max(right, below), 0.0f);
        return std::hypot(std::max(right, 0.0f), std::max(below, 0.0f)) + inside - cornerRadius;
    });
}

// ---- Text

// A pen joins the glyph's dots. Across a corner that is drawn anyway it takes no short cut.
void OSPicture::WriteGlyph(float x, float y, char character, const Pen& pen) {
    const float across = pen.mSize / 6;
    const auto height = [&](int row) { return y + (1.6f + RowOnLine(character, row)) * pen.mSize / 5.5f; };
    for (int row = 0; row < 7; row++) {
        for (int column = 0; column < 5; column++) {
            const auto dot = [&](int right, int below) {
                return OSFontHasDot(character, column + right, row + below);
            };
            if (!dot(0, 0)) continue;
            const float from = x + (column + 1) * across;
            for (const auto& [right, below] : {std::pair(0, 0), {1, 0}, {0, 1}, {1, 1}, {-1, 1}}) {
                const bool shortCut = right && below && (dot(right, 0) || dot(0, below));
                if (!dot(right, below) || shortCut) continue;
                Line(from, height(row), from + right * across, height(row + below), 0.85f * across,
                     pen.mBrightness);
            }
        }
    }
}

void OSPicture::Write(float x, float y, std::string_view text, const Pen& pen) {
    if (sLettering) {
        const float height = kLetteringHeight * pen.mSize;
        y += (kLineHeight * pen.mSize - height) / 2;
        for (const char character : text) {
            const float width = sLettering->Advance(character) * height;
            Paint({x, y, width, height}, pen.mBrightness, [&](float column, float row) {
                return 0.5f - sLettering->Ink(character, (column - x) / height, (row - y) / height);
            });
            x += width;
        }
        return;
    }
    for (const char character : text) {
        const int marked = static_cast<unsigned char>(character) - kFirstMarked;
        WriteGlyph(x, y, marked < 0 ? character : kLetters[marked], pen);
        if (marked >= 0) {
            const float height = kMarks[marked] == ',' ? 0.8f : kLetters[marked] >= 'a' ? 0 : -0.35f;
            WriteGlyph(x + pen.mSize / 4, y + height * pen.mSize, kMarks[marked],
                       {pen.mSize / 2, pen.mBrightness});
        }
        x += pen.mSize;
    }
}

float OSPicture::Width(std::string_view text, const Pen& pen) {
    if (!sLettering) return text.size() * pen.mSize;
    float width = 0;
    for (const char character : text) width += sLettering->Advance(character);
    return width * kLetteringHeight * pen.mSize;
}

void OSPicture::Label(const Box& box, std::string_view text, const Pen& pen) {
    Write(box.mX + (box.mWidth - Width(text, pen)) / 2, box.mY + (box.mHeight - kLineHeight * pen.mSize) / 2,
          text, pen);
}

void OSPicture::Paragraph(const Box& box, std::string_view text, const Pen& pen) {
    const size_t columns = std::max<size_t>(1, size_t(box.mWidth / pen.mSize));
    for (float y = box.mY; !text.empty(); y += kLineHeight * pen.mSize) {
        size_t length = std::min(text.find('\n'), text.size());
        if (length > columns) length = std::min(text.rfind(' ', columns), columns);
        Write(box.mX, y, text.substr(0, length), pen);
        const bool atGap = length < text.size() && (text[length] == ' ' || text[length] == '\n');
        text.remove_prefix(length + atGap);
    }
}

// ---- Showing it

void OSPicture::Finish() {
    for (auto& texels : mInks)
        if (!texels.empty()) DCStoreRange(texels.data(), mWidth * mHeight);
}

void OSPicture::Draw() const {
    constexpr float kBeyondEveryScreen = 512;
    SelectQuads();
    GXSetBlendMode(GX_BM_BLEND, GX_BL_ONE, GX_BL_ZERO);
    SelectInk(Texels(), mWidth, mHeight, kNight);
    DrawQuad(kBeyondEveryScreen, kBeyondEveryScreen, 0);
    GXSetBlendMode(GX_BM_BLEND, GX_BL_SRCALPHA, GX_BL_INVSRCALPHA);
    for (int ink = 0; ink < kNumInks; ++ink) {
        if (mInks[ink].empty()) continue;
        SelectInk(mInks[ink].data(), mWidth, mHeight, kInkColors[ink]);
        DrawQuad(mWidth / 4.0f, mHeight / 4.0f, 1);
    }
}
