#pragma once
// Has the console's own screens (its menu, its keyboard) written in a font of the game, as long as this
// lives.

#include "core/ObjPtr.h"
#include "platform/OSLettering.h"
#include "render/Bitmap.h"
#include "render/Font.h"

class SystemLettering : public OSLettering {
public:
    explicit SystemLettering(RndFont* font);
    ~SystemLettering() override { OSSetLettering(nullptr); }

    float Advance(unsigned char character) const override;
    float Ink(unsigned char character, float x, float y) const override;

private:
    ObjPtr<RndFont> mFont;
    RndBitmap mSheet; // a view of the font's texture
};
