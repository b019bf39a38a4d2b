// Makes flat shapes for a scene's meshes. They lie in the plane y = 0 and look along -y, x to the right and z
// upwards, about the mesh's origin:
//
//     (Mesh card (mat card.mat) {draw_card 200 60 8})       a rectangle with round corners
//     (Mesh arrow (mat arrow.mat) {draw_shape (0 8) (6 0) (-6 0)})   corners of a convex shape, clockwise
//
// Their texture coordinates run from 0 to 1 over the whole shape. A last number is the width of an edge that
// fades out, for materials that are "prelit" and blend by alpha: it smooths what would be a row of steps.
#include "tools/disc/Disc.h"

#include "core/DataFunc.h"
#include "core/DataUtl.h"
#include "core/Debug.h"
#include "core/MakeString.h"
#include "render/Mesh.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <vector>

namespace {

constexpr float kSoftEdge = 1;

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

void MakeMesh(RndMesh& mesh, const Points& points, float edge) {
    const int count = int(points.size());
    Vector2 low = points[0], high = points[0];
    for (const Vector2& point : points) {
        low = {std::min(low.x, point.x), std::min(low.y, point.y)};
        high = {std::max(high.x, point.x), std::max(high.y, point.y)};
    }
    const auto vertex = [&](const Vector2& at, float alpha) {
        RndMesh::Vert made;
        made.pos = Vector3(at.x, 0, at.y);
        made.norm = Vector3(0, -1, 0);
        made.uv = {(at.x - low.x) / (high.x - low.x), (high.y - at.y) / (high.y - low.y)};
        made.color = Yrn::Color(1, 1, 1, alpha);
        return made;
    };
    mesh.SetNumVerts(edge > 0 ? 2 * count : count);
    mesh.SetNumFaces(count - 2 + (edge > 0 ? 2 * count : 0));
    for (int i = 0; i < count; ++i) {
        mesh.Verts(i) = vertex(edge > 0 ? Outwards(points, i, -edge / 2) : points[i], 1);
        if (edge > 0) mesh.Verts(count + i) = vertex(Outwards(points, i, edge / 2), 0);
    }
    for (int i = 0; i < count - 2; ++i) mesh.Faces(i).Set(0, i + 2, i + 1);
    for (int i = 0; edge > 0 && i < count; ++i) {
        const int next = (i + 1) % count, face = count - 2 + 2 * i;
        mesh.Faces(face).Set(i, count + next, count + i);
        mesh.Faces(face + 1).Set(i, next, count + next);
    }
    mesh.Sync(RndMesh::kSyncAll);
    mesh.UpdateSphere();
}

RndMesh* TheMesh(const DataArray* command) {
    auto* const mesh = dynamic_cast<RndMesh*>(gDataThis);
    if (!mesh) TheDebug.Fail(MakeString("%s:%d: shapes are for meshes", command->File(), command->Line()));
    return mesh;
}

// {draw_card width height [radius [edge]]}
DataNode DrawCard(DataArray* command) {
    RndMesh* const mesh = TheMesh(command);
    if (!mesh) return DataNode(0);
    const float width = command->Float(1) / 2, height = command->Float(2) / 2;
    const float radius = command->Size() > 3 ? std::min({command->Float(3), width, height}) : 0;
    const int steps = radius > 0 ? 2 + int(std::sqrt(radius) * 2) : 1;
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
    MakeMesh(*mesh, points, command->Size() > 4 ? command->Float(4) : kSoftEdge);
    return DataNode(0);
}

// {draw_shape (x z) (x z) (x z) ... [edge]}
DataNode DrawShape(DataArray* command) {
    RndMesh* const mesh = TheMesh(command);
    Points points;
    float edge = kSoftEdge;
    for (int i = 1; i < command->Size(); ++i) {
        const DataNode value = command->Value(i);
        if (value.Type() == kDataArray)
            points.emplace_back(value.LiteralArray()->Float(0), value.LiteralArray()->Float(1));
        else
            edge = value.Float();
    }
    if (mesh && points.size() > 2) MakeMesh(*mesh, points, edge);
    return DataNode(0);
}

} // namespace

void AddShapes() {
    DataRegisterFunc("draw_card", DrawCard);
    DataRegisterFunc("draw_shape", DrawShape);
}
