#pragma once
// Solid volumes as binary space partition trees. A mesh builds one from its faces once and asks it often:
// whether a point lies inside, and where a segment or a polygon meets the solid.

#include "core/Geo.h"

#include <cstddef>
#include <list>

// Divides space by its plane. No front child is empty space, no back child is solid. Deleting a node deletes
// what hangs below it.
struct BSPNode {
    Plane plane;
    BSPNode* front = nullptr;
    BSPNode* back = nullptr;

    BSPNode() = default;
    ~BSPNode();
    BSPNode(const BSPNode&) = delete;
    BSPNode& operator=(const BSPNode&) = delete;

    static void* operator new(size_t size);
    static void operator delete(void* memory);
};

// One flat face of the surface that a tree is built from.
struct BSPFace {
    Yrn::Polygon polygon; // in the x-y plane of the frame
    Transform frame;      // x along the first edge, z the face's normal
    float area = 0;
    std::vector<Plane> planes; // the dividing planes it offers: its own, then one through each edge

    void Set(const Vector3& a, const Vector3& b, const Vector3& c);
    // Computes area and planes anew from polygon and frame.
    void Update();
    // Which sides of the plane its corners reach.
    void OnSide(const Plane& plane, bool& front, bool& back) const;
};

// Builds the tree of the volume that the faces enclose and uses the list up; callers pass depth 0. False when
// the volume needs too deep a tree or has no dividing plane: the caller then deletes what was built.
bool MakeBSPTree(BSPNode*& node, std::list<BSPFace>& faces, int depth);
// Whether the solid is closed and lies inside the box.
bool CheckBSPTree(const BSPNode* tree, const Box& box);
void NumNodes(const BSPNode* tree, int& count, int& depth);

// Whether a point lies in the solid; where a segment enters it, and through which plane; whether a polygon in
// the x-y plane of a frame touches it.
bool Intersect(const Vector3& p, const BSPNode* tree);
bool Intersect(const Segment& segment, const BSPNode* tree, float& t, Plane& hit);
bool Intersect(const Transform& frame, const Yrn::Polygon& polygon, const BSPNode* tree);

// How trees are built: the distance within which a corner counts as on a plane; the least cosine between a
// plane and a face that lies in it; the deepest level; how many faces' planes are tried at a node; how much
// `CheckBSPTree` grows the box (0 turns the check off).
void SetBSPParams(float posTol, float dirTol, int maxDepth, int maxCandidates, float checkScale);

// Reads these settings from the configuration and registers "set_bsp_params". Start-up calls it once.
void GeoInit();

// Nodes in pre-order, each behind a byte that says whether there is one.
BinStream& operator<<(BinStream& stream, const BSPNode* tree);
BinStream& operator>>(BinStream& stream, BSPNode*& tree);
