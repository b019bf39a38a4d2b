#pragma once
// The console's environment: chooses which of its lights occupy the eight lights of the graphics processor.
// Point lights and directional ones never mix; the first in the list win.

#include "render/Env.h"

struct Sphere;
class WiiLight;

class WiiEnviron : public RndEnviron {
public:
    static constexpr int kMaxProjected = 3; // lights at a time

    static Yrn::Object* NewObject() { return new WiiEnviron; }
    static WiiEnviron* Current() { return static_cast<WiiEnviron*>(sCurrent); }

    void Select(const Vector3* position) override;
    bool DirLights() const override { return mDirLights; }

    void SelectLights();
    unsigned DiffuseLightMask() const { return mDiffuseLightMask; }
    unsigned SpecularLightMask() const { return mSpecularLightMask; }
    bool HasProjectedLights() const { return mProjLightSelected; }
    // The next projected light of the list, shown or not.
    template <class Iterator> static Iterator FindProjLight(Iterator from, Iterator end) {
        while (from != end && !(*from && (*from)->GetType() == RndLight::kProjected)) ++from;
        return from;
    }

    // For shiny materials. From the first one on, every light is paired with one for its highlight, which
    // halves how many fit.
    void SetSpecularFactor(float power);
    void SetSpecularTarget(const Sphere& sphere);
    void CommitChanges();

private:
    template <class F> void ForLights(F function);
};
