#pragma once
// The console's light: one light of the graphics processor for surfaces, and if wanted a second one for the
// highlights of shiny materials.

#include "platform/GXTypes.h"
#include "render/Lit.h"

struct Sphere;

class WiiLight : public RndLight {
public:
    static Yrn::Object* NewObject() { return new WiiLight; }
    // The configured strength of highlights, and the script function that changes it.
    static void Init();

    // Takes these slots until the next selection.
    void Select(GXLightID diffuse, GXLightID specular);
    void Unselect() { mSpecularId = GX_LIGHT_NULL; }

    // The highlight of the next material, and where it is seen. CommitChanges loads it.
    void SetSpecularFactor(float power);
    void SetSpecularTarget(const Sphere& sphere);
    void CommitChanges();

    // The cone of a projected light: where its sides meet, behind the light, and the angle between them in
    // degrees.
    Vector3 CalcAdjustedPos();
    float GetLightFieldOfView() const;

private:
    void SelectPosition();
    float ApexDistance() const;

    GXLightObj mDiffuse, mSpecular;
    GXLightID mSpecularId = GX_LIGHT_NULL;
    bool mSpecularChanged = false;
};
