#pragma once
// The console's instanced mesh: sends material and vertices once, and a place for every instance.

#include "render/MultiMesh.h"

class WiiMat;

class WiiMultiMesh : public RndMultiMesh {
public:
    static Yrn::Object* NewObject() { return new WiiMultiMesh; }

    void DrawShowing() override;

private:
    void SelectMat(WiiMat& mat);
    Transform Place(const Instance& instance, const Transform& camera) const;
};
