#include "render/Utl.h"

#include "core/File.h"
#include "core/FileUtil.h"
#include "core/MakeString.h"
#include "core/Rand.h"
#include "core/Str.h"
#include "core/Trig.h"
#include "render/Cam.h"
#include "render/Mesh.h"
#include "render/Rnd.h"

#include <algorithm>
#include <cmath>
#include <cstring>

const char* CacheResource(const char* path) {
    if (std::strstr(path, "/gen/")) return path;
    const char* const slash = std::strrchr(path, '/');
    const char* const built =
        slash ? MakeString("%s/gen/%s_wii", FileGetPath(path), slash + 1) : MakeString("gen/%s_wii", path);
    return FileExists(built) ? built : path;
}

// ---- Marks in the world

void UtilDrawLine(const Vector3& a, const Vector3& b, const Yrn::Color& color) {
    TheRnd->DrawLine(a, b, color, true);
}

// The twelve edges run between corners that differ in one coordinate.
void UtilDrawBox(const Transform& xfm, const Box& box, const Yrn::Color& color, bool zBuffer) {
    const auto corner = [&](int i) {
        const Vector3 local(i & 1 ? box.max.x : box.min.x, i & 2 ? box.max.y : box.min.y,
                            i & 4 ? box.max.z : box.min.z);
        Vector3 world;
        Multiply(local, xfm, world);
        return world;
    };
    for (int i = 0; i < 8; ++i)
        for (int bit = 1; bit < 8; bit <<= 1)
            if (!(i & bit)) TheRnd->DrawLine(corner(i), corner(i | bit), color, zBuffer);
}

namespace {

// Part of a circle about `center`, from the direction `from` through `to`.
void DrawArc(const Vector3& center, const Vector3& from, const Vector3& to, float turns,
             const Yrn::Color& color, int segments) {
    Vector3 last = center + from;
    for (int i = 1; i <= segments; ++i) {
        const float angle = 2 * kPi * turns * i / segments;
        Vector3 next = center + from * std::cos(angle) + to * std::sin(angle);
        UtilDrawLine(last, next, color);
        last = next;
    }
}

} // namespace

void UtilDrawSphere(const Vector3& center, float radius, const Yrn::Color& color, int segments) {
    const Vector3 x(radius, 0, 0), y(0, radius, 0), z(0, 0, radius);
    DrawArc(center, x, y, 1, color, segments);
    DrawArc(center, y, z, 1, color, segments);
    DrawArc(center, z, x, 1, color, segments);
}

void UtilDrawCigar(const Transform& xfm, float radius, float min, float max, const Yrn::Color& color,
                   int segments) {
    Vector3 along, sides[4], ends[2];
    along = Normalized(xfm.m.x);
    sides[0] = WithLength(xfm.m.y, radius);
    sides[1] = WithLength(xfm.m.z, radius);
    sides[2] = -sides[0];
    sides[3] = -sides[1];
    ends[0] = xfm.v + along * min;
    ends[1] = xfm.v + along * max;
    for (int end = 0; end < 2; ++end) {
        const Vector3 cap = along * (end ? radius : -radius);
        DrawArc(ends[end], sides[0], sides[1], 1, color, segments);
        DrawArc(ends[end], sides[0], cap, 0.5f, color, segments);
        DrawArc(ends[end], sides[1], cap, 0.5f, color, segments);
    }
    for (const Vector3& side : sides) {
        const Vector3 a = ends[0] + side;
        const Vector3 b = ends[1] + side;
        UtilDrawLine(a, b, color);
    }
}

void UtilDrawAxes(const Transform& xfm, float size, const Yrn::Color& color) {
    const Vector3* const axes[3] = {&xfm.m.x, &xfm.m.y, &xfm.m.z};
    for (int i = 0; i < 3; ++i) {
        const Vector3 end = xfm.v + *axes[i] * size;
        UtilDrawLine(xfm.v, end, {i == 0 ? 1 : color.r, i == 1 ? 1 : color.g, i == 2 ? 1 : color.b});
    }
}

// ---- Meshes

void CalcBox(RndMesh* mesh, Box& box) {
    const Transform& xfm = mesh->WorldXfm();
    box = Box();
    bool first = true;
    for (const RndMesh::Vert& vertex : mesh->AllVerts()) {
        Vector3 place;
        Multiply(vertex.pos, xfm, place);
        box.GrowToContain(place, first);
        first = false;
    }
}

void RandomPointOnMesh(const RndMesh* mesh, Vector3& position, Vector3& normal) {
    position.Zero();
    normal.Zero();
    const RndMesh::Face& face = mesh->Faces(RandomInt(0, mesh->NumFaces()));
    float a = RandomFloat(), b = RandomFloat();
    if (a + b > 1) {
        a = 1 - a;
        b = 1 - b;
    }
    if (std::max({face.v1, face.v2, face.v3}) >= mesh->NumVerts()) return;
    const std::pair<int, float> corners[] = {{face.v1, a}, {face.v2, b}, {face.v3, 1 - a - b}};
    for (const auto& [corner, weight] : corners) {
        position += mesh->Verts(corner).pos * weight;
        normal += mesh->Verts(corner).norm * weight;
    }
    normal = Normalized(normal);
}
