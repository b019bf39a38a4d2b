#pragma once
// The console's particle system: one quad for each particle, turned to the camera, all in one draw.

#include "render/Part.h"

class WiiParticleSys : public RndParticleSys {
public:
    static Yrn::Object* NewObject() { return new WiiParticleSys; }

    void DrawShowing() override;
    void DrawNothing(); // as it would draw its particles: see WarmUp.h

private:
    struct Quad {
        Vector3 mCorner[4];
    };
    // The camera's directions as the particles' space has them.
    struct View {
        Vector3 mRight, mUp;
    };

    void BeginQuads(int count);
    static void Send(const Quad& quad, const Yrn::Color& color);
    Quad MakeSprite(const RndParticle& particle, const View& view) const;
    Quad MakeStretched(const RndParticle& particle, const View& view) const;
};
