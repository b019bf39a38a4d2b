#pragma once
// A shape on a figure's bone that hair stays out of, or within (char/CharHair.h): a sphere, or a cigar along
// its x axis. Strands meet the shapes that share a flag with them.

#include "render/Draw.h"
#include "render/Trans.h"

class CharCollide : public RndHighlightable, public RndTransformable {
    OBJECT_CLASS(CharCollide, "CharCollide", RndTransformable);
    OBJECT_RECORD(CharCollide, 5, Yrn::Object, RndTransformable);

public:
    enum Shape : int { kNone, kSphere, kInsideSphere, kCigar, kInsideCigar };

    Shape GetShape() const { return mShape; }
    bool IsCigar() const { return mShape == kCigar || mShape == kInsideCigar; }
    bool KeepsInside() const { return mShape == kInsideSphere || mShape == kInsideCigar; }
    // Along x, in its lengths.
    float MinLength() const { return mMinLength; }
    float MaxLength() const { return mMaxLength; }
    float WorldRadius() const { return mWorldRadius; }
    int Flags() const { return mFlags; }
    void ComputeRadius(); // the world radius, after the figure was reshaped

    void Highlight() override;

private:
    void ResetRadius() { mWorldRadius = mRadius; }

    Shape mShape = kSphere;
    float mRadius = 0;
    float mMinLength = 0, mMaxLength = 0;
    float mWorldRadius = 0;
    int mFlags = 0;
};
