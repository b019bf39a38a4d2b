#pragma once
// A pass over the finished picture: drawn without depth, light or fog, with the picture's own texture
// coordinates. While it lives the screen's projection and viewport are in force.

#include "platform/MTX.h"
#include "render/console/Rnd.h"
#include "render/console/TevStage.h"

class ScreenPass {
public:
    ScreenPass();

    // Gives a coordinate a matrix of its own, and says how many there are.
    void SetCoord(int coord, const Mtx matrix);
    void SetCoords(int count);
    // Over the whole picture, or a corner of it.
    void Draw(std::initializer_list<TevStage> stages, GXBlendFactor source, GXBlendFactor destination,
              int width = 0, int height = 0);

private:
    WiiOrthoProj mProjection;
    WiiWholeViewport mViewport;
};
