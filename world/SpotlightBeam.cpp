#include "world/SpotlightBeam.h"

#include "core/Record.h"
#include "core/Trig.h"
#include "world/SpotlightDrawer.h"

#include <algorithm>
#include <cmath>

BeamDef::BeamDef(Yrn::Object* spotlight) : mMat(spotlight), mCutouts(spotlight), mXSection(spotlight) {}

void BeamDef::OnSetMat() {
    if (mMesh) mMesh->SetMat(mMat);
}

void BeamDef::SyncRecord(Record& record, int revision) {
    record(mIsCone, mLength, mBottomRadius, mTopRadius, mTopSideBorder, mBottomSideBorder, mBottomBorder,
           mMat);
    if (revision == 18) record.Skip<String>();
    record(mOffset);
    if (revision < 10) record.Skip<Yrn::Color>();
    record(mAngleOffset);
    if (revision > 20) record(mBrighten, mXSection);
    if (revision > 23) record(mExpand);
    if (revision > 26) record(mShape);
    if (revision > 24) record(mCutouts);
    if (revision > 31) record(mSections, mSegments);
}

// ---- Shapes

namespace {

// Vertices and faces on their way into a mesh. The light at a vertex is its colour and its alpha.
struct Shape {
    std::vector<RndMesh::Vert> verts;
    std::vector<RndMesh::Face> faces;

    void Add(const Vector3& place, const Vector2& uv, float light) {
        RndMesh::Vert vert;
        vert.pos = place;
        vert.uv = uv;
        vert.color = Yrn::Color(light, light, light, light);
        verts.push_back(vert);
    }
    // Two triangles over the corners a, b in one row and c, d in the next.
    void Join(int a, int b, int c, int d) {
        faces.emplace_back(a, c, d);
        faces.emplace_back(a, d, b);
    }
};

std::unique_ptr<RndMesh> MakeMesh(const Shape& shape) {
    std::unique_ptr<RndMesh> mesh(Yrn::Object::New<RndMesh>());
    if (!mesh) return nullptr;
    mesh->Verts().resize(static_cast<int>(shape.verts.size()), false);
    std::copy(shape.verts.begin(), shape.verts.end(), mesh->Verts().begin());
    mesh->Faces() = shape.faces;
    mesh->UpdateSphere();
    mesh->Sync(RndMesh::kSyncAll | RndMesh::kSyncOrderedFaces);
    return mesh;
}

// Three rings: lit at the lamp and where the end begins to fade, dark at the end.
Shape BuildCone(const BeamDef& beam) {
    constexpr int kSides = 15, kRing = kSides + 1; // the seam has vertices of its own
    const float fade = std::min(beam.mBottomBorder * beam.mLength, beam.mLength), lit = beam.mLength - fade;
    const struct {
        float radius, y, light;
    } kRings[] = {{beam.mTopRadius, 0, 1},
                  {Interp(beam.mTopRadius, beam.mBottomRadius, lit / beam.mLength), lit, 1},
                  {beam.mBottomRadius, beam.mLength, 0}};
    Shape shape;
    for (const auto& ring : kRings) {
        for (int i = 0; i <= kSides; ++i) {
            const float angle = i % kSides * 2 * kPi / kSides;
            shape.Add({ring.radius * std::cos(angle), ring.y, ring.radius * std::sin(angle)},
                      {float(i) / kSides, ring.y / beam.mLength}, ring.light);
        }
    }
    for (int i = 0; i < kSides; ++i)
        for (const int ring : {0, kRing})
            shape.Join(ring + i, ring + i + 1, ring + kRing + i, ring + kRing + i + 1);
    return shape;
}

// Rows across the beam, each with a bright middle between two soft sides.
class Strip {
public:
    explicit Strip(const BeamDef& beam) : mBeam(beam) {
        const float fade = std::min(beam.mBottomBorder * beam.mLength, beam.mLength);
        mSolid = beam.mLength - fade;
        mSolidRows = RowsFor(mSolid, 4);
        mFadeRows = RowsFor(fade, 1);
    }

    Shape Build() const {
        const int rows = mSolidRows + mFadeRows;
        const float middle = Interp(mBeam.mTopRadius, mBeam.mBottomRadius, mSolid / mBeam.mLength);
        float halfWidth = mBeam.mTopRadius;
        Shape shape;
        for (int row = 0; row < rows; ++row) {
            AddRow(shape, row, halfWidth);
            halfWidth += row < mSolidRows ? (middle - mBeam.mTopRadius) / mSolidRows
                                          : (mBeam.mBottomRadius - middle) / mFadeRows;
        }
        for (int row = 0; row + 1 < rows; ++row) JoinRow(shape, row, row == rows - 2);
        shape.faces.resize(6 * rows);
        return shape;
    }

private:
    // One every 15 units, and as many as a mesh can hold.
    static int RowsFor(float length, int least) {
        constexpr int kMost = RndMesh::kMaxVerts / 4 / 2;
        return Clamp(least, kMost, Truncate(length / 15));
    }

    void AddRow(Shape& shape, int row, float halfWidth) const {
        const float fading = float(row - mSolidRows) / mFadeRows;
        float distance = row * mSolid / mSolidRows, light = 1;
        if (row == mSolidRows + mFadeRows - 1)
            distance = mBeam.mLength, light = 0;
        else if (row >= mSolidRows)
            distance = Interp(mSolid, mBeam.mLength, fading), light = 1 - fading;

        const float v = distance / mBeam.mLength;
        const float border =
            Interp(mBeam.mTopSideBorder * mBeam.mTopRadius, mBeam.mBottomSideBorder * mBeam.mBottomRadius, v);
        const float u = halfWidth > 0 ? border / (2 * halfWidth) : 0;
        const float inner = std::max(halfWidth - border, 0.0f);
        shape.Add({-halfWidth, 0, -distance}, {0, v}, 0);
        shape.Add({-inner, 0, -distance}, {u, v}, light);
        shape.Add({inner, 0, -distance}, {1 - u, v}, light);
        shape.Add({halfWidth, 0, -distance}, {1, v}, 0);
    }

    // The diagonals alternate from row to row. At the end they run towards the dark corners, so that the
    // light goes out evenly.
    static void JoinRow(Shape& shape, int row, bool last) {
        const int a = 4 * row, b = a + 4;
        using Face = RndMesh::Face;
        const Face kEven[6] = {{a, b, a + 1},         {a + 1, b, b + 1},     {a + 1, b + 2, a + 2},
                               {a + 1, b + 1, b + 2}, {a + 2, b + 2, a + 3}, {a + 3, b + 2, b + 3}};
        const Face kOdd[6] = {{a, b, b + 1},         {a, b + 1, a + 1},     {a + 1, b + 1, a + 2},
                              {a + 2, b + 1, b + 2}, {a + 2, b + 3, a + 3}, {a + 2, b + 2, b + 3}};
        const Face* const faces = row % 2 ? kOdd : kEven;
        const Face kLast[6] = {{a, b, a + 1}, {a + 1, b, b + 1},     faces[2],
                               faces[3],      {a + 2, b + 2, b + 3}, {a + 3, a + 2, b + 3}};
        shape.faces.insert(shape.faces.end(), last ? kLast : faces, (last ? kLast : faces) + 6);
    }

    const BeamDef& mBeam;
    float mSolid;
    int mSolidRows, mFadeRows;
};

// ---- Finer shapes, for a drawer that lights them by itself

enum BeamShape { kBox = 1, kSheet, kQuad, kUprightQuad }; // a cone for any other number

constexpr int kMaxGrid = 255; // of a side: a mesh holds no more

// A closed cone with a ring in the middle. Its corners stand far enough out to enclose the round beam.
Shape BuildNGCone(const BeamDef& beam, int sides) {
    sides = std::min(sides, kMaxGrid);
    const auto [top, bottom] = SpotlightDrawer::NGRadii(beam);
    const auto place = [&](float x, float along, float z) {
        return beam.mIsCone ? Vector3(x, along, z) : Vector3(x, z, -along);
    };
    Shape shape;
    for (int ring = 0; ring < 3; ++ring) {
        const float part = ring / 2.0f, radius = Interp(top, bottom, part) / std::cos(kPi / sides);
        for (int i = 0; i < sides; ++i) {
            const float angle = (i + 0.5f) * 2 * kPi / sides;
            shape.Add(place(radius * std::cos(angle), part * beam.mLength, radius * std::sin(angle)),
                      {float(i) / sides, part}, 1 - part);
        }
    }
    const int topMiddle = 3 * sides, bottomMiddle = topMiddle + 1;
    shape.Add(place(0, 0, 0), {0.5f, 0}, 1);
    shape.Add(place(0, beam.mLength, 0), {0.5f, 1}, 0);
    for (int i = 0; i < sides; ++i) {
        const int next = (i + 1) % sides;
        for (const int ring : {0, sides})
            shape.Join(ring + i, ring + next, ring + sides + i, ring + sides + next);
        shape.faces.emplace_back(topMiddle, i, next);
        shape.faces.emplace_back(bottomMiddle, 2 * sides + next, 2 * sides + i);
    }
    return shape;
}

// Rows of `segments` squares from the lamp to the end; `bow` lifts the middle towards the viewer.
Shape BuildGrid(const BeamDef& beam, int sections, int segments, float bow) {
    const auto [top, bottom] = SpotlightDrawer::NGRadii(beam);
    Shape shape;
    for (int row = 0; row <= sections; ++row) {
        const float along = float(row) / sections, radius = Interp(top, bottom, along);
        for (int column = 0; column <= segments; ++column) {
            const float part = float(column) / segments, across = 2 * part - 1;
            shape.Add({across * radius, bow * radius * (1 - std::abs(across)), -along * beam.mLength},
                      {part, along}, 1 - along);
        }
    }
    const int width = segments + 1;
    for (int row = 0; row < sections; ++row)
        for (int at = row * width; at < row * width + segments; ++at)
            shape.Join(at, at + 1, at + width, at + width + 1);
    return shape;
}

Shape BuildNGSheet(const BeamDef& beam) {
    const int sections = beam.mSections > 1 ? std::min(beam.mSections, kMaxGrid) : 5;
    const int segments = beam.mSegments > 2 ? std::min(beam.mSegments, kMaxGrid) : 10;
    return BuildGrid(beam, sections, segments, 1);
}

// All quads are as fine as the first one.
Shape BuildNGQuad(const BeamDef& beam) {
    static const int sSide = Clamp(1, kMaxGrid, std::max(beam.mSections, beam.mSegments));
    return BuildGrid(beam, sSide, sSide, 0);
}

Shape BuildNGShaft(const BeamDef& beam) {
    switch (beam.mShape) {
    case kBox:
        return BuildNGCone(beam, 4);
    case kSheet:
        return BuildNGSheet(beam);
    case kQuad:
    case kUprightQuad:
        return BuildNGQuad(beam);
    default:
        return BuildNGCone(beam, beam.mSegments < 4 ? 10 : beam.mSegments);
    }
}

// How the shape keeps turning to the camera.
RndTransformable::Constraint ConstraintOf(const BeamDef& beam, bool fine) {
    if (!fine)
        return beam.mIsCone ? RndTransformable::kConstraintNone : RndTransformable::kConstraintBillboardZ;
    if (beam.mShape == kQuad) return RndTransformable::kConstraintBillboardXYZ;
    return beam.mShape == kUprightQuad ? RndTransformable::kConstraintBillboardZ
                                       : RndTransformable::kConstraintNone;
}

} // namespace

void BeamDef::Generate(RndTransformable& spotlight) {
    mMesh.reset();
    if (!(mLength > 0)) return;
    const bool fine = SpotlightDrawer::sCurrent && SpotlightDrawer::sCurrent->IsNG();
    mMesh = MakeMesh(fine ? BuildNGShaft(*this) : mIsCone ? BuildCone(*this) : Strip(*this).Build());
    if (!mMesh) return;
    mMesh->SetTransParent(&spotlight, false);
    mMesh->SetMat(mMat);
    mMesh->SetTransConstraint(ConstraintOf(*this, fine), nullptr, false);
}

std::unique_ptr<RndMesh> BuildBoard() {
    Shape shape;
    for (const float y : {0.0f, 1.0f})
        for (const float x : {0.0f, 1.0f}) shape.Add({x - 0.5f, y - 0.5f, 0}, {x, y}, 1);
    shape.faces = {{0, 1, 2}, {1, 3, 2}};
    return MakeMesh(shape);
}
