#pragma once
// Patches: the runs of faces into which a mesh is divided, each small enough in vertices and faces for the
// back end to take as one.

#include "render/Mesh.h"

// The number of faces of each patch. Faces whose neighbours in the list use neighbouring vertices are
// `ordered` and stay where they are; others are moved so that patches share as few vertices as possible.
std::vector<uint8_t> MakePatches(const RndMesh::VertVector& verts, std::vector<RndMesh::Face>& faces,
                                 bool ordered);
