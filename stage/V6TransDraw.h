#pragma once
// Draws what is translucent on several figures, in its own place in the order: each in its own light. The
// figures themselves then draw only what is opaque.

#include "char/Character.h"

class V6TransDraw : public RndDrawable {
    OBJECT_CLASS(V6TransDraw, "V6TransDraw", RndDrawable);
    OBJECT_RECORD(V6TransDraw, 1, Yrn::Object, RndDrawable);

public:
    ~V6TransDraw() override { SetDrawModes(Character::kCharDrawAll); }

    void DrawShowing() override;
    void SetDrawModes(Character::DrawMode mode);

private:
    ObjPtrList<Character> mChars{this, kObjListKeepNull};
};
