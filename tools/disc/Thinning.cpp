// Edges are drawn together, one point onto the other, as long as the surface stays where it was. How far it
// would move is what Garland and Heckbert's quadrics tell: the mean square distance of a place from the
// planes of all triangles that have met in a point so far. A place has the bones' weights as further
// dimensions, so that an elbow keeps the rings that it bends at.
#include "tools/disc/Thinning.h"

#include "core/Contains.h"

#include <algorithm>
#include <array>
#include <map>
#include <numeric>
#include <tuple>

namespace {

constexpr int kDimensions = 7;     // of space, and of four weights
constexpr float kWeighty = 4;      // so many inches is a vertex off that goes with the wrong bone
constexpr float kOverrated = 1.7f; // a round surface moves less than the planes around it tell
constexpr float kLeastTurn = 0.3f; // the cosine of how far a triangle may turn

using Position = std::array<double, kDimensions>;

Position operator-(const Position& a, const Position& b) {
    Position difference;
    for (int i = 0; i < kDimensions; ++i) difference[i] = a[i] - b[i];
    return difference;
}

double Dot(const Position& a, const Position& b) {
    return std::inner_product(a.begin(), a.end(), b.begin(), 0.0);
}

// Takes away what lies along the unit vector.
void Flatten(Position& place, const Position& unit) {
    const double along = Dot(place, unit);
    for (int i = 0; i < kDimensions; ++i) place[i] -= along * unit[i];
}

void Normalize(Position& place) {
    const double length = std::sqrt(Dot(place, place));
    for (double& each : place) each = length > 0 ? each / length : 0;
}

class Quadric {
public:
    // Distances from the plane through three places, or from the line through two when `c` is one of them.
    void Add(const Position& a, const Position& b, const Position& c, double weight) {
        Position along = b - a, across = c - a;
        Normalize(along);
        Flatten(across, along);
        Normalize(across);
        Position toOrigin = a;
        Flatten(toOrigin, along);
        Flatten(toOrigin, across);
        for (int i = 0; i < kDimensions; ++i) {
            for (int j = 0; j < kDimensions; ++j)
                mSquare[i][j] += weight * ((i == j) - along[i] * along[j] - across[i] * across[j]);
            mLinear[i] -= weight * toOrigin[i];
        }
        mConstant += weight * Dot(toOrigin, toOrigin);
        mWeight += weight;
    }
    void operator+=(const Quadric& other) {
        for (int i = 0; i < kDimensions; ++i) {
            for (int j = 0; j < kDimensions; ++j) mSquare[i][j] += other.mSquare[i][j];
            mLinear[i] += other.mLinear[i];
        }
        mConstant += other.mConstant;
        mWeight += other.mWeight;
    }
    double DistanceSquared(const Position& place) const {
        double sum = mConstant + 2 * Dot(mLinear, place);
        for (int i = 0; i < kDimensions; ++i) sum += place[i] * Dot(mSquare[i], place);
        return mWeight > 0 ? sum / mWeight : 0;
    }

private:
    std::array<Position, kDimensions> mSquare{};
    Position mLinear{};
    double mConstant = 0, mWeight = 0;
};

using Corners = std::array<int, 3>; // points of a triangle

struct Collapse {
    double mError;
    int mFrom, mTo;
};

class Thinner {
public:
    Thinner(const Shape& shape, float tolerance) : mShape(shape), mTolerance(tolerance) { Weld(); }

    void DropUnseen();
    void CollapseEdges();
    Shape Result() const;

private:
    struct Piece;

    void Weld();
    void MeasurePlanes();
    std::vector<int> FindPieces() const;
    void ListFaces();
    std::vector<Collapse> FindCollapses(double limit) const;
    bool LooksAlike(const Collapse& collapse) const;
    bool MayCollapse(const Collapse& collapse) const;
    bool TurnsOver(const Corners& face, const Collapse& collapse) const;
    Vector3 Normal(const Corners& face) const;
    Vector3 PosOf(int point) const { return mShape.mVerts[mVertsAt[point][0]].pos; }
    int VertexFor(int point, const Vector3& normal) const;

    const Shape& mShape;
    const float mTolerance;
    std::vector<std::vector<int>> mVertsAt; // of each point, which differ in their normals
    std::vector<Position> mPlaces;
    std::vector<Quadric> mQuadrics;
    std::vector<Corners> mFaces;
    std::vector<std::vector<int>> mFacesAt;
};

// ---- Points: vertices that stand in one place

void Thinner::Weld() {
    std::map<std::tuple<float, float, float>, int> known;
    std::vector<int> pointOf;
    for (int i = 0; i < std::ssize(mShape.mVerts); ++i) {
        const RndMesh::Vert& vertex = mShape.mVerts[i];
        const Vector3 pos = vertex.pos;
        const auto [found, isNew] = known.try_emplace({pos.x, pos.y, pos.z}, int(mPlaces.size()));
        if (isNew) {
            Position place{pos.x, pos.y, pos.z};
            for (int bone = 0; bone < RndMesh::kMaxBones; ++bone)
                place[3 + bone] = kWeighty * vertex.color.Weight(bone);
            mPlaces.push_back(place);
            mVertsAt.emplace_back();
        }
        pointOf.push_back(found->second);
        mVertsAt[found->second].push_back(i);
    }
    for (const RndMesh::Face& face : mShape.mFaces) {
        const Corners corners = {pointOf[face.v1], pointOf[face.v2], pointOf[face.v3]};
        if (corners[0] != corners[1] && corners[1] != corners[2] && corners[2] != corners[0])
            mFaces.push_back(corners);
    }
}

Vector3 Thinner::Normal(const Corners& face) const { // as long as twice the area
    const Vector3 a = PosOf(face[1]) - PosOf(face[0]);
    const Vector3 b = PosOf(face[2]) - PosOf(face[0]);
    const Vector3 normal = Cross(a, b);
    return normal;
}

void Thinner::MeasurePlanes() {
    mQuadrics.resize(mPlaces.size());
    std::map<std::pair<int, int>, int> edges; // and how many triangles each has
    for (const Corners& face : mFaces) {
        Quadric plane;
        plane.Add(mPlaces[face[0]], mPlaces[face[1]], mPlaces[face[2]], Length(Normal(face)));
        for (int i = 0; i < 3; ++i) {
            mQuadrics[face[i]] += plane;
            ++edges[std::minmax(face[i], face[(i + 1) % 3])];
        }
    }
    for (const auto& [edge, faces] : edges) { // where a surface ends, its rim stays
        if (faces != 1) continue;
        const Position &a = mPlaces[edge.first], &b = mPlaces[edge.second];
        Quadric rim;
        rim.Add(a, b, a, Dot(b - a, b - a));
        mQuadrics[edge.first] += rim;
        mQuadrics[edge.second] += rim;
    }
}

// ---- Pieces, which share no point with others

std::vector<int> Thinner::FindPieces() const {
    std::vector<int> piece(mPlaces.size());
    std::iota(piece.begin(), piece.end(), 0);
    const auto find = [&](int point) {
        while (piece[point] != point) point = piece[point] = piece[piece[point]];
        return point;
    };
    for (const Corners& face : mFaces)
        for (const int corner : face) piece[find(corner)] = find(face[0]);
    for (int& point : piece) point = find(point);
    return piece;
}

struct Thinner::Piece {
    Box mBox;
    std::vector<Triangle> mTriangles;

    bool IsThin(float tolerance) const {
        std::array<float, 3> size = {mBox.max.x - mBox.min.x, mBox.max.y - mBox.min.y,
                                     mBox.max.z - mBox.min.z};
        std::ranges::sort(size);
        return size[1] < tolerance;
    }
    // A way out crosses its surface an odd number of times.
    bool Encloses(const Vector3& point) const {
        Vector3 inside = point;
        if (mBox.Clamp(inside)) return false;
        const Segment way(point, {point.x + 13.7f, point.y + 17.1f, point.z + 1000});
        float t;
        return std::ranges::count_if(mTriangles,
                                     [&](const Triangle& each) { return Intersect(way, each, false, t); }) %
               2;
    }
};

// Those that are too thin, and what others cover.
void Thinner::DropUnseen() {
    const std::vector<int> pieceOf = FindPieces();
    std::map<int, Piece> pieces;
    for (const Corners& face : mFaces) {
        Piece& piece = pieces[pieceOf[face[0]]];
        for (const int corner : face)
            piece.mBox.GrowToContain(PosOf(corner), piece.mTriangles.empty() && corner == face[0]);
        piece.mTriangles.emplace_back().Set(PosOf(face[0]), PosOf(face[1]), PosOf(face[2]));
    }
    std::erase_if(mFaces, [&](const Corners& face) {
        const int own = pieceOf[face[0]];
        return pieces[own].IsThin(mTolerance / 2) || std::ranges::any_of(pieces, [&](const auto& other) {
                   return other.first != own && std::ranges::all_of(face, [&](int corner) {
                              return other.second.Encloses(PosOf(corner));
                          });
               });
    });
}

// ---- Edges

void Thinner::ListFaces() {
    mFacesAt.assign(mPlaces.size(), {});
    for (int i = 0; i < std::ssize(mFaces); ++i)
        for (const int corner : mFaces[i]) mFacesAt[corner].push_back(i);
}

std::vector<Collapse> Thinner::FindCollapses(double limit) const {
    std::vector<Collapse> found;
    const auto add = [&](int from, int to) {
        const double error = mQuadrics[from].DistanceSquared(mPlaces[to]);
        if (error < limit) found.push_back({error, from, to});
    };
    for (const Corners& face : mFaces)
        for (int i = 0; i < 3; ++i) {
            add(face[i], face[(i + 1) % 3]);
            add(face[(i + 1) % 3], face[i]);
        }
    std::ranges::sort(found, {}, [](const Collapse& c) { return std::tuple(c.mError, c.mFrom, c.mTo); });
    return found;
}

bool Thinner::TurnsOver(const Corners& face, const Collapse& collapse) const {
    Corners moved = face;
    std::ranges::replace(moved, collapse.mFrom, collapse.mTo);
    const Vector3 before = Normal(face), after = Normal(moved);
    return ::Dot(before, after) <= kLeastTurn * Length(before) * Length(after);
}

// Whether the light on the one point also suits the other. From farther away, more does.
bool Thinner::LooksAlike(const Collapse& collapse) const {
    const float leastCosine = 1 - 3 * mTolerance;
    const auto& there = mVertsAt[collapse.mTo];
    return std::ranges::all_of(mVertsAt[collapse.mFrom], [&](int from) {
        const Vector3 normal = mShape.mVerts[from].norm;
        return std::ranges::any_of(
            there, [&](int to) { return ::Dot(normal, Vector3(mShape.mVerts[to].norm)) >= leastCosine; });
    });
}

// The two points may have only those neighbours in common that stand across their edge, or the surface would
// be pinched there.
bool Thinner::MayCollapse(const Collapse& collapse) const {
    const auto neighbours = [&](int point) {
        std::vector<int> all;
        for (const int face : mFacesAt[point])
            for (const int corner : mFaces[face])
                if (corner != point) all.push_back(corner);
        std::ranges::sort(all);
        all.erase(std::unique(all.begin(), all.end()), all.end());
        return all;
    };
    const std::vector<int> a = neighbours(collapse.mFrom), b = neighbours(collapse.mTo);
    std::vector<int> common;
    std::ranges::set_intersection(a, b, std::back_inserter(common));
    int across = 0;
    for (const int i : mFacesAt[collapse.mFrom]) {
        const Corners& face = mFaces[i];
        if (Contains(face, collapse.mTo))
            ++across;
        else if (TurnsOver(face, collapse))
            return false;
    }
    return LooksAlike(collapse) && std::ssize(common) == across &&
           std::ssize(mFacesAt[collapse.mFrom]) > across;
}

// Pass after pass, the cheapest edges first. What a collapse has changed waits for the next pass.
void Thinner::CollapseEdges() {
    const double limit = kOverrated * mTolerance;
    MeasurePlanes();
    for (bool changed = true; changed;) {
        changed = false;
        ListFaces();
        std::vector<bool> touched(mPlaces.size());
        for (const Collapse& collapse : FindCollapses(limit * limit)) {
            const auto& around = mFacesAt[collapse.mFrom];
            const auto isTouched = [&](int face) {
                return std::ranges::any_of(mFaces[face], [&](int corner) { return touched[corner]; });
            };
            if (touched[collapse.mTo] || std::ranges::any_of(around, isTouched) || !MayCollapse(collapse))
                continue;
            for (const int face : around) {
                for (const int corner : mFaces[face]) touched[corner] = true;
                std::ranges::replace(mFaces[face], collapse.mFrom, collapse.mTo);
            }
            mQuadrics[collapse.mTo] += mQuadrics[collapse.mFrom];
            changed = true;
        }
        std::erase_if(mFaces, [](const Corners& face) {
            return face[0] == face[1] || face[1] == face[2] || face[2] == face[0];
        });
    }
}

// ---- What is left

int Thinner::VertexFor(int point, const Vector3& normal) const {
    return *std::ranges::max_element(
        mVertsAt[point], {}, [&](int vertex) { return ::Dot(Vector3(mShape.mVerts[vertex].norm), normal); });
}

Shape Thinner::Result() const {
    Shape result;
    std::map<int, int> newIndex;
    const auto keep = [&](int vertex) {
        const auto [found, isNew] = newIndex.try_emplace(vertex, int(result.mVerts.size()));
        if (isNew) result.mVerts.push_back(mShape.mVerts[vertex]);
        return found->second;
    };
    for (const Corners& face : mFaces) {
        const Vector3 normal = Normal(face);
        const auto corner = [&](int i) { return keep(VertexFor(face[i], normal)); };
        const int a = corner(0), b = corner(1), c = corner(2);
        result.mFaces.push_back({a, b, c});
    }
    return result;
}

} // namespace

Shape Thin(const Shape& shape, float tolerance) {
    Thinner thinner(shape, tolerance);
    thinner.DropUnseen();
    thinner.CollapseEdges();
    return thinner.Result();
}
