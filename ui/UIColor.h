#pragma once
// A colour with a name, which several looks can share and an author changes in one place.

#include "core/Color.h"
#include "core/Object.h"

class UIColor : public Yrn::Object {
    OBJECT_CLASS(UIColor, "UIColor");
    OBJECT_RECORD(UIColor, 0, Yrn::Object);

public:
    const Yrn::Color& GetColor() const { return mColor; }
    void SetColor(const Yrn::Color& color) { mColor = color; }

private:
    Yrn::Color mColor{1, 1, 1};
};
