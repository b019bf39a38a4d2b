#pragma once
// A rectangle of the screen, drawn flat over whatever is there.

#include "core/Color.h"
#include "core/ObjPtr.h"
#include "render/Draw.h"
#include "render/Mat.h"

class RndScreenMask : public RndDrawable {
    OBJECT_CLASS(RndScreenMask, "ScreenMask", RndDrawable);
    OBJECT_RECORD(RndScreenMask, 1, Yrn::Object, RndDrawable);

public:
    void DrawShowing() override;
    void Mats(std::list<RndMat*>& mats, bool forShaders) override;

private:
    ObjPtr<RndMat> mMat{this};
    Yrn::Color mColor{1, 1, 1, 1};
    Yrn::Rect mRect{0, 0, 1, 1}; // in fractions of the screen
};
