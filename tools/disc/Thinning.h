#pragma once
// The same shape out of fewer triangles, for what is seen from afar.

#include "render/Mesh.h"

#include <vector>

struct Shape {
    std::vector<RndMesh::Vert> mVerts; // their colours are the weights of bones
    std::vector<RndMesh::Face> mFaces;
};

// What is left lies no farther from the surface than about the tolerance, also where bones bend it. Pieces
// that are thinner than that are gone.
Shape Thin(const Shape& shape, float tolerance);
