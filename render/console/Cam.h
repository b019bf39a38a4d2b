#pragma once
// The console's camera: selecting it sends projection, viewport and scissor to the graphics processor.

#include "render/Cam.h"

class WiiCam : public RndCam {
public:
    static Yrn::Object* NewObject() { return new WiiCam; }

    void Select() override;

    // From the world to what the graphics processor sees of the current camera: x right, y up, looking along
    // -z.
    static const Transform& CurrentView() { return sView; }
    static bool sMirrored; // it shows the image in a mirror, in which faces run the other way round

    // Textures up to this width are drawn beside the picture, where they can be made while it is.
    static constexpr int kSmallTarget = 32;
    static constexpr int kSmallTargetLeft = 608;

private:
    void SetProjection() const;
    void SetViewport() const;

    // From the engine's view space, which has y forward and z up.
    static constexpr Transform sWiiXfm{{1, 0, 0, 0, 0, -1, 0, 1, 0}, {}};
    static Transform sView;
};
