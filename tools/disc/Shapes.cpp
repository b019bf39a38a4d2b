// Makes flat shapes for a scene's meshes. They lie in the plane y = 0 and look along -y, x to the right and z
// upwards, about the mesh's origin:
//
//     (Mesh card (mat dusk.mat) {draw_card 200 60 8})       a rectangle with round corners
//     (Mesh arrow (mat lamp.mat) {draw_shape (0 8) (6 0) (-6 0)})   corners, clockwise
//
// Every corner must be in sight of the middle. A last number is the width of the edge over which the shape
// fades out, 1 when it is left out. That needs a material whose texture {draw_edge} has filled. With an edge
// of 0 the texture covers the whole shape instead.
#include "tools/disc/Disc.h"

#include "core/DataFunc.h"
#include "core/DataUtl.h"
#include "render/Mesh.h"
#include "tools/disc/Faults.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <vector>

namespace {

constexpr float kSoftEdge = 1;
constexpr int kEdgeTexels = 64;
constexpr float kHalfTexel = 0.5f / kEdgeTexels;

using Points = std::vector<Vector2>; // clockwise as seen by the player

// The corner's place when every side moves outwards by the distance.
Vector2 Outwards(const Points& points, size_t i, float distance) {
    const Vector2 at = points[i], before = points[(i + points.size() - 1) % points.size()],
                  next = points[(i + 1) % points.size()];
    const auto normal = [](const Vector2& a, const Vector2& b) {
        const float x = b.x - a.x, y = b.y - a.y, length = std::max(1e-6f, std::hypot(x, y));
        return Vector2(-y / length, x / length);
    };
    const Vector2 a = normal(before, at), b = normal(at, next);
    const float scale = distance / std::max(0.25f, 1 + a.x * b.x + a.y * b.y);
    return {at.x + (a.x + b.x) * scale, at.y + (a.y + b.y) * scale};
}

Points Outwards(const Points& points, float distance) {
    Points moved;
    for (size_t i = 0; i < points.size(); ++i) moved.push_back(Outwards(points, i, distance));
    return moved;
}

void SetVert(RndMesh& mesh, int i, const Vector2& at, float u, float v) {
    mesh.Verts(i).pos = Vector3(at.x, 0, at.y);
    mesh.Verts(i).norm = Vector3(0, -1, 0);
    mesh.Verts(i).uv = {u, v};
}

// A fan about the middle of the inner points, and around it the edge out to the outer ones.
void MakeSoftMesh(RndMesh& mesh, const Points& inner, const Points& outer) {
    const int count = int(inner.size());
    mesh.SetNumVerts(1 + 2 * count);
    mesh.SetNumFaces(3 * count);
    Vector2 middle;
    for (const Vector2& point : inner) middle = {middle.x + point.x / count, middle.y + point.y / count};
    SetVert(mesh, 0, middle, kHalfTexel, 0.5f);
    for (int i = 0; i < count; ++i) {
        const int at = 1 + i, next = 1 + (i + 1) % count, face = count + 2 * i;
        SetVert(mesh, at, inner[i], kHalfTexel, 0.5f);
        SetVert(mesh, count + at, outer[i], 1 - kHalfTexel, 0.5f);
        mesh.Faces(i).Set(0, next, at);
        mesh.Faces(face).Set(at, count + next, count + at);
        mesh.Faces(face + 1).Set(at, next, count + next);
    }
}

// A fan that the texture covers.
void MakeMesh(RndMesh& mesh, const Points& points) {
    const int count = int(points.size());
    Vector2 low = points[0], high = points[0];
    for (const Vector2& point : points) {
        low = {std::min(low.x, point.x), std::min(low.y, point.y)};
        high = {std::max(high.x, point.x), std::max(high.y, point.y)};
    }
    const auto set = [&](int i, const Vector2& at) {
        SetVert(mesh, i, at, (at.x - low.x) / (high.x - low.x), (high.y - at.y) / (high.y - low.y));
    };
    mesh.SetNumVerts(1 + count);
    mesh.SetNumFaces(count);
    set(0, {(low.x + high.x) / 2, (low.y + high.y) / 2});
    for (int i = 0; i < count; ++i) {
        set(1 + i, points[i]);
        mesh.Faces(i).Set(0, 1 + (i + 1) % count, 1 + i);
    }
}

// A rectangle with round corners, each of so many points.
Points RoundedRect(float width, float height, float radius, int steps) {
    width = std::max(0.0f, width / 2);
    height = std::max(0.0f, height / 2);
    radius = std::clamp(radius, 0.0f, std::min(width, height));
    Points points;
    for (int corner = 0; corner < 4; ++corner) {
        const float x = (corner < 2 ? 1 : -1) * (width - radius),
                    y = (corner % 3 ? -1 : 1) * (height - radius);
        for (int i = 0; i < steps; ++i) {
            const float part = steps > 1 ? float(i) / (steps - 1) : 0.5f;
            const float angle = std::numbers::pi_v<float> / 2 * (1 - corner - part);
            points.emplace_back(x + radius * std::cos(angle), y + radius * std::sin(angle));
        }
    }
    return points;
}

void Finish(RndMesh& mesh) {
    mesh.Sync(RndMesh::kSyncAll);
    mesh.UpdateSphere();
}

// {draw_card width height [radius [edge]]}
DataNode DrawCard(DataArray* command) {
    RndMesh* const mesh = CommandTarget<RndMesh>(command);
    if (!mesh) return DataNode(0);
    const float width = command->Float(1), height = command->Float(2), radius = command->Float(3);
    const float edge = command->Size() > 4 ? command->Float(4) : kSoftEdge;
    const float unit = edge > 0 ? std::min(edge, kSoftEdge) : kSoftEdge; // about a dot
    const int steps = 2 + int(std::sqrt((std::max(0.0f, radius) + edge) / unit) * 2);
    if (edge > 0)
        MakeSoftMesh(*mesh, RoundedRect(width - edge, height - edge, radius - edge / 2, steps),
                     RoundedRect(width + edge, height + edge, radius + edge / 2, steps));
    else
        MakeMesh(*mesh, RoundedRect(width, height, radius, radius > 0 ? steps : 1));
    Finish(*mesh);
    return DataNode(0);
}

// {draw_shape (x z) (x z) (x z) ... [edge]}
DataNode DrawShape(DataArray* command) {
    RndMesh* const mesh = CommandTarget<RndMesh>(command);
    Points points;
    float edge = kSoftEdge;
    for (int i = 1; i < command->Size(); ++i) {
        const DataNode value = command->Value(i);
        if (value.Type() == kDataArray)
            points.emplace_back(value.LiteralArray()->Float(0), value.LiteralArray()->Float(1));
        else
            edge = value.Float();
    }
    if (!mesh) return DataNode(0);
    if (points.size() < 3) return Fault(command, "a shape has three corners at least");
    if (edge > 0)
        MakeSoftMesh(*mesh, Outwards(points, -edge / 2), Outwards(points, edge / 2));
    else
        MakeMesh(*mesh, points);
    Finish(*mesh);
    return DataNode(0);
}

// {draw_ring radius width}: the texture's width runs once around it, clockwise from the top.
DataNode DrawRing(DataArray* command) {
    RndMesh* const mesh = CommandTarget<RndMesh>(command);
    if (!mesh) return DataNode(0);
    constexpr int kSteps = 40;
    const float radius = command->Float(1), width = command->Float(2);
    mesh->SetNumVerts(2 * kSteps + 2);
    mesh->SetNumFaces(2 * kSteps);
    for (int i = 0; i < mesh->NumVerts(); ++i) {
        const float way = float(i / 2) / kSteps, inwards = float(i % 2);
        const float angle = 2 * std::numbers::pi_v<float> * way, out = radius + width * (0.5f - inwards);
        SetVert(*mesh, i, {out * std::sin(angle), out * std::cos(angle)}, way, inwards);
    }
    for (int i = 0; i < mesh->NumFaces(); ++i) mesh->Faces(i).Set(i + i % 2, i + 1 - i % 2, i + 2);
    Finish(*mesh);
    return DataNode(0);
}

// {draw_frame width height}: the mark on the chosen rows of a list, whose code moves the lower corners, 1
// and 3.
DataNode DrawFrame(DataArray* command) {
    RndMesh* const mesh = CommandTarget<RndMesh>(command);
    if (!mesh) return DataNode(0);
    const float x = command->Float(1) / 2, z = command->Float(2) / 2;
    mesh->SetNumVerts(4);
    mesh->SetNumFaces(2);
    for (int i = 0; i < 4; ++i) SetVert(*mesh, i, {i < 2 ? -x : x, i % 2 ? -z : z}, kHalfTexel, 0.5f);
    mesh->Faces(0).Set(0, 1, 2);
    mesh->Faces(1).Set(1, 3, 2);
    Finish(*mesh);
    return DataNode(0);
}

// {draw_edge}: white, from whole on the left to nothing on the right.
DataNode DrawEdge(DataArray* command) {
    auto* const tex = CommandTarget<RndTex>(command);
    if (!tex) return DataNode(0);
    tex->SetBitmap(kEdgeTexels, 4, 32, RndTex::kRegular, false, nullptr);
    RndBitmap picture;
    tex->LockBitmap(picture, RndTex::kLockWrite);
    for (int x = 0; x < kEdgeTexels; ++x) {
        const float part = 1 - x / (kEdgeTexels - 1.0f), alpha = part * part * (3 - 2 * part);
        for (int y = 0; y < 4; ++y)
            picture.SetPixel(x, y, {255, 255, 255, uint8_t(std::lround(alpha * 255))});
    }
    tex->UnlockBitmap();
    return DataNode(0);
}

} // namespace

void AddShapes() {
    DataRegisterFunc("draw_edge", DrawEdge);
    DataRegisterFunc("draw_card", WithArguments<DrawCard, 2>);
    DataRegisterFunc("draw_shape", DrawShape);
    DataRegisterFunc("draw_ring", WithArguments<DrawRing, 2>);
    DataRegisterFunc("draw_frame", WithArguments<DrawFrame, 2>);
}
