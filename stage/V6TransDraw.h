#pragma once
// Draws what is translucent on several figures, in its own place in the order: each in its own light. The
// figures themselves then draw only what is opaque.

#include "char/Character.h"

class V6TransDraw : public RndDrawable {
    OBJECT_CLASS(V6TransDraw, "V6TransDraw", RndDrawable);

public:
    ~V6TransDraw() override { SetDrawModes(Character::kCharDrawAll); }

    void DrawShowing() override;
    void SetDrawModes(Character::DrawMode mode);

    void SyncRecord(Record& record) override;
    void Copy(const Yrn::Object* from, CopyType type) override;

private:
    ObjPtrList<Character> mChars{this, kObjListKeepNull};
};
