#include "core/BSPTree.h"

#include "core/BinStream.h"
#include "core/Config.h"
#include "core/DataFunc.h"
#include "core/PoolAlloc.h"

#include <algorithm>
#include <cmath>
#include <utility>

// Trees are walked by recursion, so a file cannot have them as deep as it likes.
constexpr int kDeepestTree = 256;

static float sPosTol = 0.01f;
static float sDirTol = 0.985f;
static int sMaxDepth = 20;
static int sMaxCandidates = 40;
static float sCheckScale = 1.1f;

void* BSPNode::operator new(size_t size) { return PoolAlloc(static_cast<int>(size), static_cast<int>(size)); }
void BSPNode::operator delete(void* memory) { PoolFree(sizeof(BSPNode), memory); }

BSPNode::~BSPNode() {
    delete front;
    delete back;
}

bool Intersect(const Vector3& p, const BSPNode* tree) {
    while (true) {
        const bool inFront = tree->plane.Dot(p) > 0;
        const BSPNode* child = inFront ? tree->front : tree->back;
        if (!child) return !inFront;
        tree = child;
    }
}

bool Intersect(const Segment& segment, const BSPNode* tree, float& t, Plane& hit) {
    const Plane& plane = tree->plane;
    const float startSide = plane.Dot(segment.start), endSide = plane.Dot(segment.end);
    if (startSide >= 0 && endSide >= 0) return tree->front && Intersect(segment, tree->front, t, hit);
    if (startSide <= 0 && endSide <= 0) {
        if (tree->back) return Intersect(segment, tree->back, t, hit);
        t = 0;
        return true;
    }

    // It crosses the plane: first the part on this side, then the one beyond.
    const float crossing = startSide / (startSide - endSide);
    Vector3 middle;
    Interp(segment.start, segment.end, crossing, middle);
    const bool fromFront = startSide > 0;
    const auto enter = [&](const Vector3& start, const Vector3& end, bool inFront, float& part) {
        const BSPNode* child = inFront ? tree->front : tree->back;
        part = 0;
        return child ? Intersect({start, end}, child, part, hit) : !inFront;
    };
    float part;
    if (enter(segment.start, middle, fromFront, part))
        t = crossing * part;
    else if (enter(middle, segment.end, !fromFront, part))
        t = crossing + part * (1 - crossing);
    else
        return false;

    // Solid right from the crossing: this plane is the surface there.
    if (part == 0 && t != 0) hit = fromFront ? plane : Plane(-plane.a, -plane.b, -plane.c, -plane.d);
    return true;
}

bool Intersect(const Transform& frame, const Yrn::Polygon& polygon, const BSPNode* tree) {
    bool front = false, back = false;
    for (const Vector2& point : polygon.points) {
        Vector3 corner;
        Multiply(Vector3(point.x, point.y, 0), frame, corner);
        const float side = tree->plane.Dot(corner);
        front |= side > 0;
        back |= side < 0;
    }
    if (!back) return tree->front && Intersect(frame, polygon, tree->front);
    if (!tree->back) return true;
    if (!front) return Intersect(frame, polygon, tree->back);

    Yrn::Ray line;
    Yrn::Polygon piece;
    Intersect(frame, tree->plane, line);
    if (tree->front) {
        Clip(polygon, line, piece);
        if (Intersect(frame, piece, tree->front)) return true;
    }
    line.dir = -line.dir;
    Clip(polygon, line, piece);
    return Intersect(frame, piece, tree->back);
}

// ---- Faces

void BSPFace::Set(const Vector3& a, const Vector3& b, const Vector3& c) {
    frame.m.x = Normalized(b - a);
    const Vector3 toC = c - a;
    frame.m.z = Normalized(Cross(frame.m.x, toC));
    frame.m.y = Cross(frame.m.z, frame.m.x);
    frame.v = a;

    polygon.points.clear();
    for (const Vector3* corner : {&a, &b, &c}) {
        Vector3 local;
        Multiply(frame, *corner, local);
        polygon.points.emplace_back(local.x, local.y);
    }
    Update();
}

static Vector3 ToWorld(const Vector2& point, const Transform& frame) {
    Vector3 world;
    Multiply(Vector3(point.x, point.y, 0), frame, world);
    return world;
}

void BSPFace::Update() {
    const std::vector<Vector2>& p = polygon.points;
    area = 0;
    for (size_t i = 2; i < p.size(); ++i)
        area += 0.5f * (Cross(p[i - 1], p[i]) + Cross(p[0], p[i - 1]) + Cross(p[i], p[0]));

    planes.assign(1, Plane(frame.v, frame.m.z));
    if (p.empty()) return;
    Vector3 prev = ToWorld(p.back(), frame);
    for (const Vector2& point : p) {
        const Vector3 corner = ToWorld(point, frame);
        if (corner == prev) continue;
        Vector3 normal = corner - prev;
        normal = Normalized(Cross(normal, frame.m.z));
        planes.emplace_back(corner, normal);
        prev = corner;
    }
}

void BSPFace::OnSide(const Plane& plane, bool& front, bool& back) const {
    front = back = false;
    for (const Vector2& point : polygon.points) {
        const float side = plane.Dot(ToWorld(point, frame));
        front |= side > sPosTol;
        back |= side < -sPosTol;
    }
}

// ---- Building

// What a plane would do to the faces. It is tilted when a face counts as lying in it but is turned too far
// away; it divides when neither side gets all the faces.
struct Division {
    bool tilted = false, divides = false;
    double cost = 0;
};

// Area weighs on the side it falls to, and the more so the more faces are there; split faces count twice.
static Division Divide(const std::list<BSPFace>& faces, const Plane& plane) {
    int front = 0, back = 0, split = 0;
    float frontArea = 0, backArea = 0;
    for (const BSPFace& face : faces) {
        bool inFront, behind;
        face.OnSide(plane, inFront, behind);
        if (!inFront && !behind && std::fabs(Dot(plane.Normal(), face.frame.m.z)) < sDirTol)
            return {.tilted = true};
        front += inFront;
        back += behind;
        split += inFront && behind;
        frontArea += inFront ? face.area : 0;
        backArea += behind ? face.area : 0;
    }
    constexpr double crowding = 0.6f;
    const int count = static_cast<int>(faces.size());
    return {.divides = front < count && back < count,
            .cost =
                frontArea * std::pow(front + split, crowding) + backArea * std::pow(back + split, crowding)};
}

// The cheapest division among the planes of the first faces.
static bool ChoosePlane(const std::list<BSPFace>& faces, Plane& best) {
    if (faces.size() == 1) {
        best = faces.front().planes.front();
        return true;
    }
    bool found = false;
    double lowestCost = 0;
    int tried = 0;
    for (const BSPFace& face : faces) {
        if (tried >= sMaxCandidates) break;
        for (const Plane& plane : face.planes) {
            const Division division = Divide(faces, plane);
            if (division.tilted) --tried; // another face gets a turn for it
            if (!division.divides || (found && division.cost >= lowestCost)) continue;
            found = true;
            lowestCost = division.cost;
            best = plane;
        }
        ++tried;
    }
    return found;
}

// Cuts the face along the plane: what lies in front goes to the list, the face keeps the rest.
static void CutFace(BSPFace& face, const Plane& plane, std::list<BSPFace>& front) {
    Yrn::Ray line;
    Intersect(face.frame, plane, line);
    BSPFace piece;
    piece.frame = face.frame;
    Clip(face.polygon, line, piece.polygon);
    if (piece.polygon.points.size() > 2) {
        piece.Update();
        front.push_back(std::move(piece));
    }
    line.dir = -line.dir;
    Clip(face.polygon, line, face.polygon);
}

// Deals the faces out to the two sides. Those in the plane have done their duty and go.
static void Distribute(std::list<BSPFace>& faces, const Plane& plane, std::list<BSPFace>& front,
                       std::list<BSPFace>& back) {
    while (!faces.empty()) {
        BSPFace& face = faces.front();
        bool inFront, behind;
        face.OnSide(plane, inFront, behind);
        if (inFront && behind) {
            CutFace(face, plane, front);
            if (face.polygon.points.size() > 2) {
                face.Update();
                inFront = false;
            } else {
                face.OnSide(plane, inFront, behind); // a sliver belongs where its last corners are
            }
        }
        if (inFront == behind)
            faces.pop_front();
        else
            (inFront ? front : back).splice((inFront ? front : back).end(), faces, faces.begin());
    }
}

bool MakeBSPTree(BSPNode*& node, std::list<BSPFace>& faces, int depth) {
    node = nullptr;
    if (faces.empty()) return true;
    if (depth + 1 > sMaxDepth) return false;

    node = new BSPNode;
    faces.sort([](const BSPFace& a, const BSPFace& b) { return a.area > b.area; });
    if (!ChoosePlane(faces, node->plane)) return false;
    std::list<BSPFace> front, back;
    Distribute(faces, node->plane, front, back);
    return MakeBSPTree(node->front, front, depth + 1) && MakeBSPTree(node->back, back, depth + 1);
}

// The solid leaks where a side of the enlarged box touches it.
bool CheckBSPTree(const BSPNode* tree, const Box& box) {
    if (sCheckScale == 0) return true;

    Box grown;
    Multiply(box, sCheckScale, grown);
    Vector3 center;
    Interp(grown.min, grown.max, 0.5f, center);
    const float half[] = {grown.max.x - center.x, grown.max.y - center.y, grown.max.z - center.z};
    const Vector3 axes[] = {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}};
    for (int axis = 0; axis < 3; ++axis) {
        const int u = (axis + 1) % 3, v = (axis + 2) % 3;
        const Yrn::Polygon side = {
            {{half[u], half[v]}, {-half[u], half[v]}, {-half[u], -half[v]}, {half[u], -half[v]}}};
        for (const float distance : {-half[axis], half[axis]}) {
            Transform frame({axes[u], axes[v], axes[axis]}, center);
            frame.v += axes[axis] * distance;
            if (Intersect(frame, side, tree)) return false;
        }
    }
    return true;
}

static void CountNodes(const BSPNode* node, int level, int& count, int& depth) {
    if (!node) return;
    ++count;
    depth = std::max(depth, level);
    CountNodes(node->front, level + 1, count, depth);
    CountNodes(node->back, level + 1, count, depth);
}

void NumNodes(const BSPNode* tree, int& count, int& depth) {
    count = 0;
    depth = 1;
    CountNodes(tree, 1, count, depth);
}

// ---- Settings

void SetBSPParams(float posTol, float dirTol, int maxDepth, int maxCandidates, float checkScale) {
    sPosTol = posTol;
    sDirTol = dirTol;
    sMaxDepth = std::min(maxDepth, kDeepestTree);
    sMaxCandidates = maxCandidates;
    sCheckScale = checkScale;
}

static DataNode OnSetBSPParams(DataArray* command) {
    SetBSPParams(command->Float(1), command->Float(2), command->Int(3), command->Int(4), command->Float(5));
    return 0;
}

void GeoInit() {
    const DataArray* math = SystemConfig("math");
    SetBSPParams(math->FindFloat("bsp_pos_tol"), math->FindFloat("bsp_dir_tol"),
                 math->FindInt("bsp_max_depth"), math->FindInt("bsp_max_candidates"),
                 math->FindFloat("bsp_check_scale"));
    DataRegisterFunc("set_bsp_params", OnSetBSPParams);
}

// ---- Streams

BinStream& operator<<(BinStream& stream, const BSPNode* tree) {
    stream << (tree != nullptr);
    return tree ? stream << tree->plane << tree->front << tree->back : stream;
}

static BSPNode* ReadNode(BinStream& stream, int level) {
    bool present = false;
    stream >> present;
    if (!present) return nullptr;
    if (level > kDeepestTree) {
        stream.SetFail();
        return nullptr;
    }
    BSPNode* node = new BSPNode;
    stream >> node->plane;
    node->front = ReadNode(stream, level + 1);
    node->back = ReadNode(stream, level + 1);
    return node;
}

BinStream& operator>>(BinStream& stream, BSPNode*& tree) {
    tree = ReadNode(stream, 1);
    if (stream.Fail()) {
        delete tree;
        tree = nullptr;
    }
    return stream;
}
