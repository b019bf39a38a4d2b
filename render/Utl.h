#pragma once
// Drawing and measuring that editors, debug views and scene code share.

#include "core/Color.h"
#include "core/Geo.h"

class RndMesh;

// The name under which a picture or film is opened: that of its built form, "gen/name.bmp_wii" beside the
// source, unless it is one already or only the source exists.
const char* CacheResource(const char* path);

// Lines in the world, drawn at once with the current camera.
void UtilDrawLine(const Vector3& a, const Vector3& b, const Yrn::Color& color);
void UtilDrawBox(const Transform& xfm, const Box& box, const Yrn::Color& color, bool zBuffer);
void UtilDrawSphere(const Vector3& center, float radius, const Yrn::Color& color, int segments);
// A capsule along the transform's x axis.
void UtilDrawCigar(const Transform& xfm, float radius, float min, float max, const Yrn::Color& color,
                   int segments);
void UtilDrawAxes(const Transform& xfm, float size, const Yrn::Color& color);

// The box of a mesh's vertices in the world.
void CalcBox(RndMesh* mesh, Box& box);
// Somewhere on the mesh's faces, which it must have; zeros for a face with a vertex that does not exist.
void RandomPointOnMesh(const RndMesh* mesh, Vector3& position, Vector3& normal);
