#pragma once
// The console's particle system: one quad for each particle, turned to the camera, all in one draw.

#include "render/Part.h"

class WiiParticleSys : public RndParticleSys {
public:
    static Yrn::Object* NewObject() { return new WiiParticleSys; }

    void DrawShowing() override;

private:
    struct Quad {
        Vector3 mCorner[4];
    };
    // The camera's directions as the particles' space has them.
    struct View {
        Vector3 mRight, mUp;
    };

    Quad MakeSprite(const RndParticle& particle, const View& view) const;
    Quad MakeStretched(const RndParticle& particle, const View& view) const;
};
