#pragma once
// A font: a texture of equal cells, one a character, with the room that each character takes. Distances are
// in font units, whose one is the text's size.

#include "core/Geo.h"
#include "core/ObjPtr.h"
#include "render/Mat.h"

#include <map>
#include <unordered_map>

class RndFont : public virtual Yrn::Object {
    OBJECT_CLASS(RndFont, "Font");
    OBJECT_RECORD(RndFont, 1, Yrn::Object);

public:
    struct Glyph {
        int mCellX = 0, mCellY = 0; // the cell in the texture, counted in cells
        float mWidth = 0;           // of the picture, in cell widths; 0 for a space
        float mAdvance = 0;         // to the next character, in cell widths
    };

    RndFont();

    RndMat* GetMat() const { return mMat; }
    void SetMat(RndMat* mat) { mMat = mat; }
    float CellWidth() const { return mCellWidth; }
    float CellHeight() const { return mCellHeight; }
    float DeprecatedSize() const { return mDeprecatedSize; }
    // Asked for characters that this font lacks; null when there is none.
    RndFont* FallbackFont() const { return mFallback; }

    bool CharDefined(unsigned short ch) const { return FindGlyph(ch); }
    float CharWidth(unsigned short ch) const;
    float CharAdvance(unsigned short ch) const;
    float CharAdvance(unsigned short previous, unsigned short ch) const {
        return CharAdvance(ch) + Kerning(previous, ch);
    }
    float Kerning(unsigned short previous, unsigned short ch) const;
    void GetTexCoords(unsigned short ch, Vector2& topLeft, Vector2& bottomRight) const;

    // Added to every advance; kept by the font that owns the texture.
    float BaseKerning() const { return mTextureOwner->mBaseKerning; }
    void SetBaseKerning(float kerning) { mTextureOwner->mBaseKerning = kerning; }

    // Whose glyphs, kerning and texture are used: the font itself unless set.
    RndFont* TextureOwner() const { return mTextureOwner; }
    void SetTextureOwner(RndFont* owner) { mTextureOwner = owner ? owner : this; }

    // For the tools that make fonts.
    void SetCells(float width, float height) { mCellWidth = width, mCellHeight = height; }
    void SetGlyph(unsigned short ch, const Glyph& glyph) { mGlyphs[ch] = glyph; }
    void SetKerning(unsigned short previous, unsigned short ch, float kerning);

    void Replace(Yrn::Object* from, Yrn::Object* to) override;

private:
    const Glyph* FindGlyph(unsigned short ch) const;

    ObjPtr<RndMat> mMat{this};
    float mCellWidth = 16, mCellHeight = 16; // texels
    float mDeprecatedSize = 0;
    float mBaseKerning = 0;
    ObjOwnerPtr<RndFont> mTextureOwner{this};
    ObjPtr<RndFont> mFallback{this};
    std::unordered_map<unsigned short, Glyph> mGlyphs;
    std::map<std::pair<unsigned short, unsigned short>, float> mKerning;
};
