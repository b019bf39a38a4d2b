#pragma once
// Finds up to 256 colours that stand for many: the space that they fill is cut in two where most is to be
// gained, over and over. Channels run from 0 to 255.

#include "core/Color.h"
#include "core/Geo.h"

#include <vector>

class Palettizer {
public:
    void MakePalette(Yrn::Color* begin, Yrn::Color* end); // which puts them in another order
    // Gives the colour the nearest one of the palette, and answers which.
    int Quantize(Yrn::Color& color) const;
    int Size() const { return static_cast<int>(mRegions.size()); }

private:
    // Some of the colours, and the one that stands for them.
    struct SubRegion {
        Yrn::Color* begin;
        Yrn::Color* end;
        Box bounds;
        float key; // what a cut is worth
        Yrn::Color color;

        SubRegion(Yrn::Color* begin, Yrn::Color* end);
        Yrn::Color* FindCut();
        void ComputeColor();
    };

    std::vector<SubRegion> mRegions;
};
