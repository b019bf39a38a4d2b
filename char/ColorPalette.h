#pragma once
// Colours to choose from, shared by everything that can have one of them.

#include "core/Color.h"
#include "core/Object.h"

class ColorPalette : public Yrn::Object {
    OBJECT_CLASS(ColorPalette, "ColorPalette");
    OBJECT_RECORD(ColorPalette, 1, Yrn::Object);

public:
    // An object that refers to a palette and shows its colours hears when they change.
    class User {
    public:
        virtual ~User() = default;
        virtual void PaletteChanged(ColorPalette& palette) = 0;
    };

    int NumColors() const { return static_cast<int>(mColors.size()); }
    const Yrn::Color& Color(int i) const { return mColors[i]; }
    void Sync(); // tells them

private:
    static bool SyncColors(ColorPalette& self, DataNode& value, DataArray* path, int index, PropOp op);

    std::vector<Yrn::Color> mColors;
};
