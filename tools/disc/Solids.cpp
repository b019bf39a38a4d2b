// Scenes build their meshes out of solid shapes. Each command adds one to the mesh that it stands in:
//
//     (Mesh lantern (mat glass)
//        {cylinder (size 0.6 0.6 1) (at 0 0 2) (sides 8) (color "FFB347")}
//        {lathe (outline (0 0) (0.4 0) (0.1 0.3)) (at 0 0 2.5)}
//        {copies 5 (step 2 0 0)})
//
// A shape fills a box of `size` (x y z) about the point `at`:
//
//     plane      one of the three sizes is 0; it faces the viewer, up or to the right
//                (cells 4 4) divides it
//     box        (bevel 0.05) takes the edges off
//     cylinder   stands upright: (sides 24), (top 0.5) for a narrower or pointed one,
//                (open TRUE) without ends
//     sphere     (sides 24)
//     lathe      turns an (outline (x z) ...) about the upright axis, from the bottom up
//     extrude    gives an (outline (x z) ...), seen from in front, the depth of size y;
//                (polygon 6) and (star 5 0.4) are outlines too, (bevel 0.05) as for a box
//     tube       runs along a (path (x y z) ...), (radius 0.1) thick
//                (closed TRUE) joins its ends
//     loft       a skin over (rings (x y z width depth) ...), ovals square to the way from one to the next;
//                the width lies level, and (steps 4) rounds the way
//
// The size is 1 each way unless given, and outlines and paths grow with it. Every shape also knows
//
//     (turn x y z)           in degrees, about its middle
//     (color "FFB347")       of its vertices; a second colour is that of its top
//     (uv left top right bottom)   the part of the texture that covers it; more than 1 repeats it
//     (smooth 40)            the sharpest edge, in degrees, that still looks round
//
// {copies n (step x y z) (turn x y z)} repeats all that is there n times in all, and {mirror x} adds the
// mesh's reflection.
#include "core/Contains.h"
#include "tools/disc/Disc.h"

#include "core/DataFunc.h"
#include "core/DataUtl.h"
#include "core/MakeString.h"
#include "core/Rot.h"
#include "core/Trig.h"
#include "render/Mesh.h"
#include "tools/disc/Faults.h"
#include "tools/disc/Settings.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstring>
#include <functional>
#include <map>

namespace {

struct Corner {
    Vector3 pos;
    Vector2 uv;
};
using Polygon = std::vector<Corner>; // flat and convex, counter-clockwise from outside
using Surface = std::vector<Polygon>;
using Outline = std::vector<Vector2>; // x and z

// ---- Reading a command's settings

Vector3 ReadVector(const DataArray* command, const char* tag, const Vector3& absent) {
    const DataArray* const found = command->FindArray(Symbol(tag));
    return found ? Vector3(found->Float(1), found->Float(2), found->Float(3)) : absent;
}

template <class T> T Read(const DataArray* command, const char* tag, T absent) {
    command->FindData(tag, absent);
    return absent;
}

// A word that no shape knows is a slip of the pen.
void CheckWords(const DataArray* command) {
    constexpr std::string_view kWords[] = {"at",   "bevel",   "cells",  "closed", "color", "open", "outline",
                                           "path", "polygon", "radius", "rings",  "sides", "size", "smooth",
                                           "star", "step",    "steps",  "top",    "turn",  "uv"};
    for (const DataNode& node : *command) {
        const char* const word = node.Type() == kDataArray ? node.LiteralArray()->Str(0) : nullptr;
        if (word && !Contains(kWords, word)) Fault(command, MakeString("shapes have no %s", word));
    }
}

Outline ReadOutline(const DataArray* command) {
    Outline outline;
    const auto round = [&](int corners, float inner) {
        for (int i = 0; i < corners; ++i) {
            const float angle = 2 * kPi * i / corners, radius = i % 2 ? inner : 0.5f;
            outline.push_back({radius * std::sin(angle), radius * std::cos(angle)});
        }
    };
    if (const DataArray* points = command->FindArray("outline")) {
        for (int i = 1; i < points->Size(); ++i)
            outline.push_back({points->Array(i)->Float(0), points->Array(i)->Float(1)});
    } else if (const DataArray* star = command->FindArray("star")) {
        round(2 * star->Int(1), star->Float(2) / 2);
    } else {
        round(Read(command, "polygon", 24), 0.5f);
    }
    return outline;
}

// ---- Surfaces

// A grid of points whose cells become quads. Each comes with its texture coordinates, v downwards, and is put
// where it belongs.
void AddGrid(Surface& surface, int columns, int rows, const std::function<void(Corner& corner)>& place) {
    const auto corner = [&](int x, int y) {
        Corner result{{}, {float(x) / columns, float(y) / rows}};
        place(result);
        return result;
    };
    for (int y = 0; y < rows; ++y)
        for (int x = 0; x < columns; ++x)
            surface.push_back({corner(x, y), corner(x, y + 1), corner(x + 1, y + 1), corner(x + 1, y)});
}

Surface MakePlane(const DataArray* command) {
    const Vector3 size = ReadVector(command, "size", {1, 0, 1});
    const DataArray* const cells = command->FindArray("cells");
    const int columns = cells ? std::max(cells->Int(1), 1) : 1;
    const int rows = cells ? std::max(cells->Int(cells->Size() - 1), 1) : 1;
    Surface surface;
    AddGrid(surface, columns, rows, [&](Corner& corner) {
        const float right = corner.uv.x - 0.5f, up = 0.5f - corner.uv.y;
        if (size.z == 0)
            corner.pos = {right, up, 0};
        else
            corner.pos = size.x == 0 ? Vector3(0, right, up) : Vector3(right, 0, up);
    });
    return surface;
}

// What lies between two outlines of as many points, counter-clockwise as seen from the first one's side.
void AddBand(Surface& surface, const std::vector<Vector3>& from, const std::vector<Vector3>& to, float v0,
             float v1, bool closed) {
    const int count = static_cast<int>(from.size()), spans = closed ? count : count - 1;
    for (int i = 0; i < spans; ++i) {
        const int next = (i + 1) % count;
        const float u0 = float(i) / spans, u1 = float(i + 1) / spans;
        surface.push_back(
            {{from[i], {u0, v0}}, {to[i], {u0, v1}}, {to[next], {u1, v1}}, {from[next], {u1, v0}}});
    }
}

float Area(const Outline& outline) {
    float area = 0;
    for (size_t i = 0; i < outline.size(); ++i) area += Cross(outline[i], outline[(i + 1) % outline.size()]);
    return area / 2;
}

bool Inside(const Vector2& p, const Vector2& a, const Vector2& b, const Vector2& c) {
    const auto left = [&](const Vector2& from, const Vector2& to) {
        return (to.x - from.x) * (p.y - from.y) - (to.y - from.y) * (p.x - from.x) >= 0;
    };
    return left(a, b) && left(b, c) && left(c, a);
}

// Cuts an outline that runs counter-clockwise into triangles, ear by ear.
std::vector<std::array<int, 3>> Triangulate(const Outline& outline) {
    std::vector<int> rest(outline.size());
    for (size_t i = 0; i < rest.size(); ++i) rest[i] = static_cast<int>(i);
    std::vector<std::array<int, 3>> triangles;
    while (rest.size() > 3) {
        const size_t count = rest.size();
        size_t ear = 0;
        for (; ear < count; ++ear) {
            const int a = rest[(ear + count - 1) % count], b = rest[ear], c = rest[(ear + 1) % count];
            const Vector2 ab = outline[b] - outline[a];
            const Vector2 bc = outline[c] - outline[b];
            const auto blocks = [&](int p) {
                return p != a && p != b && p != c && Inside(outline[p], outline[a], outline[b], outline[c]);
            };
            if (Cross(ab, bc) > 0 && std::none_of(rest.begin(), rest.end(), blocks)) break;
        }
        if (ear == count) ear = 0; // it crosses itself
        triangles.push_back({rest[(ear + count - 1) % count], rest[ear], rest[(ear + 1) % count]});
        rest.erase(rest.begin() + ear);
    }
    if (rest.size() == 3) triangles.push_back({rest[0], rest[1], rest[2]});
    return triangles;
}

// The outline drawn in by a distance on every side.
Outline Inset(const Outline& outline, float distance) {
    Outline result;
    const size_t count = outline.size();
    for (size_t i = 0; i < count; ++i) {
        Vector2 in = outline[i] - outline[(i + count - 1) % count];
        Vector2 out = outline[(i + 1) % count] - outline[i];
        in = Normalized(in);
        out = Normalized(out);
        const float turn = 1 + Dot(in, out); // sharp corners do not run away
        const Vector2 inwards(-in.y - out.y, in.x + out.x);
        const Vector2 point = outline[i] + inwards * (distance / std::max(turn, 0.3f));
        result.push_back(point);
    }
    return result;
}

std::vector<Vector3> At(const Outline& outline, float y) {
    std::vector<Vector3> points;
    for (const Vector2& p : outline) points.push_back({p.x, y, p.y});
    return points;
}

// From in front to the back, with edges that are cut off by `bevel`.
Surface Extrude(Outline outline, float depth, float bevel) {
    if (Area(outline) < 0) std::reverse(outline.begin(), outline.end());
    const Outline face = bevel > 0 ? Inset(outline, bevel) : outline;
    const float y = depth / 2;
    Surface surface;
    if (bevel > 0) AddBand(surface, At(face, -y), At(outline, -y + bevel), 0, 1, true);
    AddBand(surface, At(outline, -y + bevel), At(outline, y - bevel), 0, 1, true);
    if (bevel > 0) AddBand(surface, At(outline, y - bevel), At(face, y), 0, 1, true);

    Box box;
    for (size_t i = 0; i < outline.size(); ++i) box.GrowToContain({outline[i].x, 0, outline[i].y}, i == 0);
    const auto corner = [&](int i, float side) {
        const Vector2& p = face[i];
        const float u = (p.x - box.min.x) / (box.max.x - box.min.x);
        return Corner{{p.x, side, p.y}, {u, (box.max.z - p.y) / (box.max.z - box.min.z)}};
    };
    for (const auto& [a, b, c] : Triangulate(face)) {
        surface.push_back({corner(a, -y), corner(b, -y), corner(c, -y)});
        surface.push_back({corner(c, y), corner(b, y), corner(a, y)});
    }
    return surface;
}

// The bevel is as wide as it says, whatever the size: so the outline takes its size first.
Surface MakeExtrusion(const DataArray* command) {
    const Vector3 size = ReadVector(command, "size", {1, 1, 1});
    Outline outline = ReadOutline(command);
    for (Vector2& point : outline) point = {point.x * size.x, point.y * size.z};
    return Extrude(std::move(outline), size.y, Read(command, "bevel", 0.0f));
}

// A box about the origin. With a bevel each side is a grid whose outer points are drawn in.
struct BevelledBox {
    Vector3 half, flat; // from the middle to the edges, and to where the bevels begin
    float bevel;

    static float Reach(const Vector3& axis, const Vector3& extent) { return std::abs(Dot(axis, extent)); }

    // From one edge of a side, at 0, to the other, at 1, by way of where the bevels begin.
    float Stop(const Vector3& axis, float t) const {
        const float end = Reach(axis, half), inner = Reach(axis, flat);
        return t == 0 ? -end : t == 1 ? end : t < 0.5f ? -inner : inner;
    }

    // No farther than the bevel's radius from the flat parts.
    void Round(Vector3& point) const {
        const Vector3 core(Clamp(-flat.x, flat.x, point.x), Clamp(-flat.y, flat.y, point.y),
                           Clamp(-flat.z, flat.z, point.z));
        point -= core;
        point = WithLength(point, bevel);
        point += core;
    }

    // Of the side whose texture runs that way.
    void Place(const Vector3& right, const Vector3& up, Corner& corner) const {
        const Vector3 out = Cross(right, up);
        const float a = Stop(right, corner.uv.x), b = -Stop(up, corner.uv.y);
        corner.uv = {0.5f + a / (2 * Reach(right, half)), 0.5f - b / (2 * Reach(up, half))};
        corner.pos = out * Reach(out, half) + right * a + up * b;
        if (bevel > 0) Round(corner.pos);
    }
};

// Each side shows the whole texture.
Surface MakeBox(const DataArray* command) {
    const Vector3 size = ReadVector(command, "size", {1, 1, 1}), half(size.x / 2, size.y / 2, size.z / 2);
    const float bevel = Read(command, "bevel", 0.0f);
    const BevelledBox box{half, {half.x - bevel, half.y - bevel, half.z - bevel}, bevel};
    const int cells = bevel > 0 ? 3 : 1;
    const Vector3 x(1, 0, 0), y(0, 1, 0), z(0, 0, 1), left(-1, 0, 0), towards(0, -1, 0);
    const std::pair<Vector3, Vector3> sides[6] = {{x, z},       {y, z}, {left, z},
                                                  {towards, z}, {x, y}, {x, towards}};
    Surface surface;
    for (const auto& side : sides)
        AddGrid(surface, cells, cells, [&](Corner& corner) { box.Place(side.first, side.second, corner); });
    return surface;
}

// Turns a profile, from the bottom up, about the upright axis.
Surface Revolve(const Outline& profile, int sides) {
    const int rows = static_cast<int>(profile.size()) - 1;
    Surface surface;
    AddGrid(surface, sides, rows, [&](Corner& corner) {
        const Vector2& p = profile[rows - std::lround(corner.uv.y * rows)];
        const float angle = 2 * kPi * corner.uv.x;
        corner.pos = {-std::sin(angle) * p.x, std::cos(angle) * p.x, p.y};
    });
    return surface;
}

Surface MakeCylinder(const DataArray* command) {
    const float top = Read(command, "top", 1.0f) / 2;
    Outline profile = {{0.5f, -0.5f}, {top, 0.5f}};
    if (!Read(command, "open", false)) {
        profile.insert(profile.begin(), {0, -0.5f});
        if (top > 0) profile.push_back({0, 0.5f});
    }
    return Revolve(profile, Read(command, "sides", 24));
}

Surface MakeSphere(const DataArray* command) {
    const int sides = Read(command, "sides", 24), rows = std::max(sides / 2, 2);
    Outline profile;
    for (int i = 0; i <= rows; ++i) {
        const float angle = kPi * i / rows;
        profile.push_back({std::sin(angle) / 2, -std::cos(angle) / 2});
    }
    return Revolve(profile, sides);
}

Surface MakeLathe(const DataArray* command) {
    return Revolve(ReadOutline(command), Read(command, "sides", 24));
}

std::vector<Vector3> ReadPath(const DataArray* command) {
    std::vector<Vector3> path;
    const DataArray* const points = command->FindArray("path");
    for (int i = 1; points && i < points->Size(); ++i) path.push_back(ReadPoint(*points->Array(i)));
    return path;
}

// An oval with the radii a and b along two directions.
std::vector<Vector3> RingAbout(const Vector3& middle, const Vector3& right, float a, const Vector3& up,
                               float b, int sides) {
    std::vector<Vector3> ring;
    for (int s = 0; s < sides; ++s) {
        const float angle = 2 * kPi * s / sides;
        Vector3& point = ring.emplace_back(middle);
        point += right * (a * std::cos(angle));
        point += up * (b * std::sin(angle));
    }
    return ring;
}

// A ring about each point, square to the way there. Its frame turns no more than the path does.
std::vector<std::vector<Vector3>> RingsAlong(const std::vector<Vector3>& path, bool closed, int sides,
                                             float radius) {
    const int count = static_cast<int>(path.size());
    std::vector<std::vector<Vector3>> rings;
    Vector3 up(0, 0, 1);
    for (int i = 0; i < count; ++i) {
        const Vector3& before = path[i > 0 ? i - 1 : closed ? count - 1 : 0];
        const Vector3& after = path[i + 1 < count ? i + 1 : closed ? 0 : i];
        const Vector3 along = Normalized(after - before);
        Vector3 side = Cross(along, up);
        if (LengthSquared(side) < 1e-4f) side = Cross(along, {1, 0, 0});
        side = Normalized(side);
        up = Cross(side, along);
        rings.push_back(RingAbout(path[i], side, radius, up, radius, sides));
    }
    return rings;
}

void AddCap(Surface& surface, const std::vector<Vector3>& ring, bool atEnd) {
    Polygon cap;
    for (const Vector3& p : ring) cap.push_back({p, {0.5f, 0.5f}});
    if (atEnd) std::reverse(cap.begin(), cap.end());
    surface.push_back(cap);
}

// Over the rings, from the first to the last; one that is closed goes on to the first again.
Surface Skin(const std::vector<std::vector<Vector3>>& rings, bool closed) {
    Surface surface;
    const int count = static_cast<int>(rings.size()), spans = closed ? count : count - 1;
    for (int i = 0; i < spans; ++i)
        AddBand(surface, rings[i], rings[(i + 1) % count], float(i) / spans, float(i + 1) / spans, true);
    if (closed) return surface;
    AddCap(surface, rings.front(), false);
    AddCap(surface, rings.back(), true);
    return surface;
}

Surface MakeTube(const DataArray* command) {
    const std::vector<Vector3> path = ReadPath(command);
    if (path.size() < 2) return {};
    const bool closed = Read(command, "closed", false);
    return Skin(RingsAlong(path, closed, Read(command, "sides", 12), Read(command, "radius", 0.1f)), closed);
}

// ---- Skins over rings

struct Ring {
    Vector3 middle;
    float width = 0, depth = 0;
};

// Catmull and Rom's curve through b and c.
float Curve(float a, float b, float c, float d, float t) {
    return b + t * (c - a + t * (2 * a - 5 * b + 4 * c - d + t * (3 * (b - c) + d - a))) / 2;
}

std::vector<Ring> ReadRings(const DataArray* command) {
    std::vector<Ring> given;
    const DataArray* const rings = command->FindArray("rings");
    for (int i = 1; rings && i < rings->Size(); ++i) {
        const DataArray* const ring = rings->Array(i);
        const float width = ring->Float(3);
        given.push_back({ReadPoint(*ring), width, ring->Size() > 4 ? ring->Float(4) : width});
    }
    const int count = static_cast<int>(given.size()), steps = std::max(Read(command, "steps", 1), 1);
    std::vector<Ring> all;
    for (int i = 0; i + 1 < count; ++i) {
        const Ring &a = given[std::max(i - 1, 0)], &b = given[i], &c = given[i + 1],
                   &d = given[std::min(i + 2, count - 1)];
        for (int step = 0; step < steps; ++step) {
            const float t = float(step) / steps;
            all.push_back({{Curve(a.middle.x, b.middle.x, c.middle.x, d.middle.x, t),
                            Curve(a.middle.y, b.middle.y, c.middle.y, d.middle.y, t),
                            Curve(a.middle.z, b.middle.z, c.middle.z, d.middle.z, t)},
                           std::max(Curve(a.width, b.width, c.width, d.width, t), 0.0f),
                           std::max(Curve(a.depth, b.depth, c.depth, d.depth, t), 0.0f)});
        }
    }
    if (count > 0) all.push_back(given.back());
    return all;
}

// The ovals, square to the way from one to the next.
std::vector<std::vector<Vector3>> PlaceRings(const std::vector<Ring>& rings, int sides) {
    const int count = static_cast<int>(rings.size());
    const Vector3 whole = rings.back().middle - rings.front().middle;
    const bool upright = std::abs(whole.z) > std::hypot(whole.x, whole.y);
    std::vector<std::vector<Vector3>> placed;
    for (int i = 0; i < count; ++i) {
        Vector3 side, other;
        Vector3 along = rings[std::min(i + 1, count - 1)].middle - rings[std::max(i - 1, 0)].middle;
        if (LengthSquared(along) < 1e-9f) along = whole;
        along = Normalized(along);
        if (upright)
            side = Vector3(1, 0, 0) + along * -along.x;
        else
            side = Normalized(Cross(along, {0, 0, 1}));
        other = Cross(side, along);
        const Ring& ring = rings[i];
        placed.push_back(RingAbout(ring.middle, side, ring.width / 2, other, ring.depth / 2, sides));
    }
    return placed;
}

Surface MakeLoft(const DataArray* command) {
    const std::vector<Ring> rings = ReadRings(command);
    if (rings.size() < 2) return {};
    return Skin(PlaceRings(rings, Read(command, "sides", 16)), false);
}

// ---- Into the mesh

Vector3 Normal(const Polygon& polygon) { // as long as twice the area
    Vector3 sum;
    for (size_t i = 2; i < polygon.size(); ++i) {
        const Vector3 a = polygon[i - 1].pos - polygon[0].pos;
        const Vector3 b = polygon[i].pos - polygon[0].pos;
        const Vector3 normal = Cross(a, b);
        sum += normal;
    }
    return sum;
}

// Points that fall together, by place in steps of a hundredth of a millimetre.
std::tuple<int, int, int> PlaceOf(const Vector3& p) {
    constexpr float kSteps = 1e4f;
    return {Round(p.x * kSteps), Round(p.y * kSteps), Round(p.z * kSteps)};
}

Box BoundsOf(const Surface& surface) {
    Box box;
    bool first = true;
    for (const Polygon& polygon : surface)
        for (const Corner& corner : polygon) {
            box.GrowToContain(corner.pos, first);
            first = false;
        }
    return box;
}

// Vertices with the same place, normal, colour and texture coordinates become one.
class Welder {
public:
    explicit Welder(RndMesh& mesh) : mMesh(mesh) {
        for (const RndMesh::Vert& vertex : mesh.Verts()) mVerts.push_back(vertex);
    }

    int Add(const RndMesh::Vert& vertex) {
        const auto [x, y, z] = PlaceOf(vertex.pos);
        const Normal3s8& n = vertex.norm;
        const Color4u16& c = vertex.color;
        const Key key{x,   y,   z,   n.x, n.y, n.z, Round(vertex.uv.x * 4096), Round(vertex.uv.y * 4096),
                      c.r, c.g, c.b, c.a};
        const auto [found, isNew] = mKnown.try_emplace(key, static_cast<int>(mVerts.size()));
        if (isNew) mVerts.push_back(vertex);
        return found->second;
    }

    bool Finish() {
        if (mVerts.size() > 0x10000) return false;
        mMesh.Verts().resize(static_cast<int>(mVerts.size()), true);
        std::copy(mVerts.begin(), mVerts.end(), mMesh.Verts().begin());
        mMesh.Sync(RndMesh::kSyncAll);
        mMesh.UpdateSphere();
        return true;
    }

private:
    using Key = std::array<int, 12>;
    RndMesh& mMesh;
    std::vector<RndMesh::Vert> mVerts;
    std::map<Key, int> mKnown;
};

struct Coat {
    Yrn::Color bottom{1, 1, 1, 1}, top{1, 1, 1, 1};
    float low = 0, high = 1;

    explicit Coat(const DataArray* command) {
        const DataArray* const color = command->FindArray("color");
        if (!color) return;
        bottom = ReadColor(color->Str(1));
        top = ReadColor(color->Str(color->Size() - 1));
    }
    Color4u16 At(float z) const {
        Yrn::Color color;
        Interp(bottom, top, high > low ? (z - low) / (high - low) : 0, color);
        return color;
    }
};

// A vertex's normal is that of all faces around it that are not too far from its own.
class Smoother {
public:
    Smoother(const Surface& surface, float degrees)
        : mLeastCosine(std::cos(degrees * kRadiansPerDegree) - 1e-4f) {
        for (const Polygon& polygon : surface)
            for (const Corner& corner : polygon) mAround.emplace(PlaceOf(corner.pos), Normal(polygon));
    }

    Vector3 NormalAt(const Vector3& pos, const Vector3& own) const {
        Vector3 sum;
        const auto [begin, end] = mAround.equal_range(PlaceOf(pos));
        for (auto at = begin; at != end; ++at)
            if (Dot(at->second, own) >= mLeastCosine * Length(at->second)) sum += at->second;
        sum = Normalized(sum);
        return sum;
    }

private:
    float mLeastCosine;
    std::multimap<std::tuple<int, int, int>, Vector3> mAround;
};

void AddToMesh(RndMesh& mesh, const Surface& surface, const Coat& paint, float smooth) {
    const Smoother smoother(surface, smooth);
    Welder welder(mesh);
    for (const Polygon& polygon : surface) {
        const Vector3 own = Normalized(Normal(polygon));
        std::vector<int> verts;
        for (const Corner& corner : polygon) {
            RndMesh::Vert vertex;
            vertex.pos = corner.pos;
            vertex.norm = smoother.NormalAt(corner.pos, own);
            vertex.uv = corner.uv;
            vertex.color = paint.At(corner.pos.z);
            verts.push_back(welder.Add(vertex));
        }
        for (size_t i = 2; i < verts.size(); ++i) {
            if (Length(Normal({polygon[0], polygon[i - 1], polygon[i]})) > 1e-9f) // as at the poles
                mesh.Faces().push_back({verts[0], verts[i - 1], verts[i]});
        }
    }
    if (!welder.Finish()) Fault(nullptr, MakeString("%s has more than 65536 vertices", mesh.Name()));
}

RndMesh* MeshHere(const DataArray* command) {
    CheckWords(command);
    return CommandTarget<RndMesh>(command);
}

Transform ReadPlace(const DataArray* command, const char* offset) {
    Transform place;
    Vector3 turn = ReadVector(command, "turn", {});
    turn *= kRadiansPerDegree;
    MakeRotMatrix(turn, place.m, false);
    place.v = ReadVector(command, offset, {});
    return place;
}

// Gives it its size, place, texture and colours. Outlines with a size are taken to its box; what is made of
// sizes has them already.
template <Surface (*Make)(const DataArray*), bool kSized> DataNode AddShape(DataArray* command) {
    RndMesh* const mesh = MeshHere(command);
    if (!mesh) return 0;
    Surface surface = Make(command);
    const Vector3 size = kSized ? Vector3(1, 1, 1) : ReadVector(command, "size", {1, 1, 1});
    const Transform place = ReadPlace(command, "at");
    const DataArray* const part = command->FindArray("uv");
    const Vector2 from = part ? Vector2(part->Float(1), part->Float(2)) : Vector2(0, 0);
    const Vector2 to = part ? Vector2(part->Float(3), part->Float(4)) : Vector2(1, 1);

    Coat paint(command);
    for (Polygon& polygon : surface)
        for (Corner& corner : polygon) {
            corner.pos = Scaled(corner.pos, size);
            Multiply(corner.pos, place, corner.pos);
            corner.uv = {Interp(from.x, to.x, corner.uv.x), Interp(from.y, to.y, corner.uv.y)};
        }
    const Box bounds = BoundsOf(surface);
    paint.low = bounds.min.z;
    paint.high = bounds.max.z;
    AddToMesh(*mesh, surface, paint, Read(command, "smooth", 40.0f));
    return 0;
}

// Adds the mesh as it is now once more, changed by the transform.
void AddCopy(RndMesh& mesh, int verts, int faces, const Transform& change, bool mirrored) {
    const int first = mesh.NumVerts();
    mesh.Verts().resize(first + verts, true);
    for (int i = 0; i < verts; ++i) {
        RndMesh::Vert vertex = mesh.Verts(i);
        Vector3 normal;
        Multiply(Vector3(vertex.norm), change.m, normal);
        Multiply(vertex.pos, change, vertex.pos);
        vertex.norm = normal;
        mesh.Verts(first + i) = vertex;
    }
    for (int i = 0; i < faces; ++i) {
        const RndMesh::Face face = mesh.Faces(i);
        const int a = first + face.v1, b = first + face.v2, c = first + face.v3;
        mesh.Faces().push_back(mirrored ? RndMesh::Face(a, c, b) : RndMesh::Face(a, b, c));
    }
}

DataNode AddCopies(DataArray* command) {
    RndMesh* const mesh = MeshHere(command);
    if (!mesh) return 0;
    const int verts = mesh->NumVerts(), faces = mesh->NumFaces(), copies = command->Int(1);
    if (int64_t(verts) * copies > 0x10000) {
        Fault(nullptr, MakeString("%s has more than 65536 vertices", mesh->Name()));
        return 0;
    }
    const Transform step = ReadPlace(command, "step");
    Transform change;
    for (int i = 1; i < copies; ++i) {
        Multiply(change, step, change);
        AddCopy(*mesh, verts, faces, change, false);
    }
    mesh->Sync(RndMesh::kSyncAll);
    mesh->UpdateSphere();
    return 0;
}

DataNode Mirror(DataArray* command) {
    RndMesh* const mesh = MeshHere(command);
    if (!mesh) return 0;
    const Symbol axis = command->ForceSym(1);
    Transform change;
    (axis == "x" ? change.m.x.x : axis == "y" ? change.m.y.y : change.m.z.z) = -1;
    AddCopy(*mesh, mesh->NumVerts(), mesh->NumFaces(), change, true);
    mesh->Sync(RndMesh::kSyncAll);
    mesh->UpdateSphere();
    return 0;
}

} // namespace

void AddSolids() {
    DataRegisterFuncs({
        {"plane", AddShape<MakePlane, false>},
        {"box", AddShape<MakeBox, true>},
        {"cylinder", AddShape<MakeCylinder, false>},
        {"sphere", AddShape<MakeSphere, false>},
        {"lathe", AddShape<MakeLathe, false>},
        {"extrude", AddShape<MakeExtrusion, true>},
        {"tube", AddShape<MakeTube, false>},
        {"loft", AddShape<MakeLoft, false>},
        {"copies", AddCopies},
        {"mirror", Mirror},
    });
}
