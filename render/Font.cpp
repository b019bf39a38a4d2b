#include "render/Font.h"

#include "core/Record.h"

#include <algorithm>
#include <vector>

namespace {

struct StoredGlyph {
    unsigned short mCharacter;
    RndFont::Glyph mGlyph;
};
struct StoredKerning {
    unsigned short mPrevious, mCharacter;
    float mKerning;
};

BinStream& operator<<(BinStream& stream, const StoredGlyph& stored) {
    const RndFont::Glyph& glyph = stored.mGlyph;
    return stream << stored.mCharacter << glyph.mCellX << glyph.mCellY << glyph.mWidth << glyph.mAdvance;
}
BinStream& operator>>(BinStream& stream, StoredGlyph& stored) {
    RndFont::Glyph& glyph = stored.mGlyph;
    return stream >> stored.mCharacter >> glyph.mCellX >> glyph.mCellY >> glyph.mWidth >> glyph.mAdvance;
}
BinStream& operator<<(BinStream& stream, const StoredKerning& stored) {
    return stream << stored.mPrevious << stored.mCharacter << stored.mKerning;
}
BinStream& operator>>(BinStream& stream, StoredKerning& stored) {
    return stream >> stored.mPrevious >> stored.mCharacter >> stored.mKerning;
}

} // namespace

const Messages<RndFont> RndFont::kMessages = {};

const Properties<RndFont> RndFont::kProperties = {
    {"mat", &RndFont::mMat},
    {"cell_width", &RndFont::mCellWidth},
    {"cell_height", &RndFont::mCellHeight},
    {"base_kerning", &RndFont::BaseKerning, &RndFont::SetBaseKerning},
    {"texture_owner", &RndFont::TextureOwner, &RndFont::SetTextureOwner},
    {"fallback_font", &RndFont::mFallback},
};

RndFont::RndFont() { mTextureOwner = this; }

const RndFont::Glyph* RndFont::FindGlyph(unsigned short ch) const {
    const auto found = mTextureOwner->mGlyphs.find(ch);
    return found == mTextureOwner->mGlyphs.end() ? nullptr : &found->second;
}

float RndFont::CharWidth(unsigned short ch) const {
    const Glyph* glyph = FindGlyph(ch);
    return glyph ? glyph->mWidth : 0;
}

float RndFont::CharAdvance(unsigned short ch) const {
    const Glyph* glyph = FindGlyph(ch);
    return glyph ? glyph->mAdvance + BaseKerning() : 0;
}

float RndFont::Kerning(unsigned short previous, unsigned short ch) const {
    const auto& kerning = mTextureOwner->mKerning;
    const auto found = kerning.find({previous, ch});
    return found == kerning.end() ? 0 : found->second;
}

void RndFont::SetKerning(unsigned short previous, unsigned short ch, float kerning) {
    mKerning[{previous, ch}] = kerning;
}

void RndFont::GetTexCoords(unsigned short ch, Vector2& topLeft, Vector2& bottomRight) const {
    const Glyph* glyph = FindGlyph(ch);
    const RndTex* tex = mMat ? mMat->DiffuseTex() : nullptr;
    topLeft.Zero();
    bottomRight.Zero();
    if (!glyph || !tex || tex->Width() <= 0 || tex->Height() <= 0) return;
    const float width = mCellWidth / tex->Width(), height = mCellHeight / tex->Height();
    topLeft.Set(glyph->mCellX * width, glyph->mCellY * height);
    bottomRight.Set(topLeft.x + glyph->mWidth * width, topLeft.y + height);
}

void RndFont::Replace(Yrn::Object* from, Yrn::Object* to) {
    if (from == mTextureOwner.Object()) SetTextureOwner(dynamic_cast<RndFont*>(to));
}

void RndFont::SyncFields(Record& record, int) {
    ObjPtr<RndFont> owner(this, mTextureOwner == this ? nullptr : mTextureOwner.Ptr());
    record(mMat, mCellWidth, mCellHeight, mDeprecatedSize, mBaseKerning, owner, mFallback);

    std::vector<StoredGlyph> glyphs;
    std::vector<StoredKerning> kerning;
    if (record.Saving()) {
        for (const auto& [ch, glyph] : mGlyphs) glyphs.push_back({ch, glyph});
        std::sort(glyphs.begin(), glyphs.end(),
                  [](const StoredGlyph& a, const StoredGlyph& b) { return a.mCharacter < b.mCharacter; });
        for (const auto& [pair, value] : mKerning) kerning.push_back({pair.first, pair.second, value});
    }
    record(glyphs, kerning);
    if (record.Saving()) return;
    SetTextureOwner(owner);
    mGlyphs.clear();
    mKerning.clear();
    for (const StoredGlyph& stored : glyphs) mGlyphs[stored.mCharacter] = stored.mGlyph;
    for (const StoredKerning& stored : kerning)
        mKerning[{stored.mPrevious, stored.mCharacter}] = stored.mKerning;
}
