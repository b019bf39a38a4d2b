#include "core/BSPTree.h"
#include "core/MemStream.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <memory>

// A box with corners at -size and size about a centre, its faces outwards, without the last `missing` ones.
static void AddBox(std::list<BSPFace>& faces, const Vector3& center, const Vector3& size, int missing = 0) {
    const int sides[][4] = {{0, 4, 6, 2}, {1, 3, 7, 5}, {0, 1, 5, 4},
                            {2, 6, 7, 3}, {0, 2, 3, 1}, {4, 5, 7, 6}};
    const auto corner = [&](int i) {
        return Vector3(center.x + (i & 1 ? size.x : -size.x), center.y + (i & 2 ? size.y : -size.y),
                       center.z + (i & 4 ? size.z : -size.z));
    };
    for (int side = 0; side < 6 - missing; ++side) {
        const int* c = sides[side];
        faces.emplace_back().Set(corner(c[0]), corner(c[1]), corner(c[2]));
        faces.emplace_back().Set(corner(c[0]), corner(c[2]), corner(c[3]));
    }
}

static std::unique_ptr<BSPNode> Build(std::list<BSPFace>& faces, bool& built) {
    BSPNode* tree = nullptr;
    built = MakeBSPTree(tree, faces, 0);
    return std::unique_ptr<BSPNode>(tree);
}

// Two boxes that stand apart: (0, 0, 0) with half a side of 1, and (5, 0, 0) with 1, 1, 2.
struct BSPTreeTest : testing::Test {
    BSPTreeTest() {
        std::list<BSPFace> faces;
        AddBox(faces, {0, 0, 0}, {1, 1, 1});
        AddBox(faces, {5, 0, 0}, {1, 1, 2});
        bool built;
        tree = Build(faces, built);
        EXPECT_TRUE(built);
        EXPECT_TRUE(faces.empty());
    }
    std::unique_ptr<BSPNode> tree;
};

static bool IsInside(const Vector3& p) {
    const auto within = [](float a, float limit) { return std::fabs(a) < limit; };
    return (within(p.x, 1) && within(p.y, 1) && within(p.z, 1)) ||
           (within(p.x - 5, 1) && within(p.y, 1) && within(p.z, 2));
}

TEST_F(BSPTreeTest, KnowsInsideFromOutside) {
    for (float x = -2.1f; x < 7; x += 0.4f)
        for (float y = -2.1f; y < 2.5f; y += 0.4f)
            for (float z = -2.7f; z < 3; z += 0.4f)
                EXPECT_EQ(Intersect(Vector3(x, y, z), tree.get()), IsInside({x, y, z}))
                    << x << ' ' << y << ' ' << z;
}

TEST_F(BSPTreeTest, SegmentsHitTheNearestSurface) {
    struct {
        Segment segment;
        float t; // -1 for a miss
        Vector3 normal;
    } cases[] = {{{{-3, 0, 0}, {7, 0, 0}}, 0.2f, {-1, 0, 0}},
                 {{{9, 0.5f, 1.5f}, {-1, 0.5f, 1.5f}}, 0.3f, {1, 0, 0}},
                 {{{5, 0, 6}, {5, 0, -2}}, 0.5f, {0, 0, 1}},
                 {{{2.5f, -3, 0}, {2.5f, 3, 0}}, -1, {}},
                 {{{0, 0, 3}, {0, 0, 1.5f}}, -1, {}}};
    for (const auto& c : cases) {
        float t = -1;
        Plane hit;
        EXPECT_EQ(Intersect(c.segment, tree.get(), t, hit), c.t >= 0);
        EXPECT_NEAR(t, c.t, 1e-4f);
        if (c.t >= 0) {
            const Vector3 difference = hit.Normal() - c.normal;
            EXPECT_LT(Length(difference), 1e-4f) << hit.a << ' ' << hit.b << ' ' << hit.c;
        }
    }
    float t = -1;
    Plane hit;
    EXPECT_TRUE(Intersect(Segment{{0, 0, 0}, {9, 0, 0}}, tree.get(), t, hit));
    EXPECT_EQ(t, 0) << "it starts inside";
}

TEST_F(BSPTreeTest, PolygonsTouchTheSolid) {
    const auto touches = [this](const Vector3& center, float size) {
        const Yrn::Polygon square = {{{-size, -size}, {size, -size}, {size, size}, {-size, size}}};
        return Intersect(Transform({}, center), square, tree.get());
    };
    EXPECT_TRUE(touches({0, 0, 0}, 0.1f));
    EXPECT_TRUE(touches({2.5f, 0, 0}, 2));
    EXPECT_FALSE(touches({2.5f, 0, 0}, 1));
    EXPECT_FALSE(touches({0, 0, 1.2f}, 3));
    EXPECT_TRUE(touches({0, 0, 1.2f}, 4.5f));
}

TEST_F(BSPTreeTest, ClosedSolidsPassTheCheck) {
    EXPECT_TRUE(CheckBSPTree(tree.get(), {{-1, -1, -2}, {6, 1, 2}}));
    EXPECT_FALSE(CheckBSPTree(tree.get(), {{-1, -1, -2}, {5, 1, 2}})) << "reaches out of the box";
    std::list<BSPFace> open;
    AddBox(open, {0, 0, 0}, {1, 1, 1}, 1);
    bool built;
    const auto leaking = Build(open, built);
    EXPECT_FALSE(built && CheckBSPTree(leaking.get(), {{-1, -1, -1}, {1, 1, 1}}));
}

// Four boxes about a gap, each in the way of the next one's walls.
TEST_F(BSPTreeTest, FacesInTheWayOfAPlaneAreCut) {
    const struct {
        Vector3 center, size;
    } boxes[] = {{{1.5f, 0.5f, 0}, {1.5f, 0.5f, 1}},
                 {{4, 1.5f, 0}, {0.5f, 1.5f, 1}},
                 {{3, 4, 0}, {1.5f, 0.5f, 1}},
                 {{0.5f, 3, 0}, {0.5f, 1.5f, 1}}};
    std::list<BSPFace> faces;
    for (const auto& box : boxes) AddBox(faces, box.center, box.size);
    bool built;
    const auto ring = Build(faces, built);
    ASSERT_TRUE(built);
    for (float x = -0.33f; x < 5; x += 0.2f)
        for (float y = -0.33f; y < 5; y += 0.2f) {
            const bool inside = std::any_of(std::begin(boxes), std::end(boxes), [&](const auto& box) {
                return std::fabs(x - box.center.x) < box.size.x && std::fabs(y - box.center.y) < box.size.y;
            });
            EXPECT_EQ(Intersect(Vector3(x, y, 0.1f), ring.get()), inside) << x << ' ' << y;
        }
}

TEST_F(BSPTreeTest, SmallTrees) {
    std::list<BSPFace> faces;
    BSPNode* none = nullptr;
    EXPECT_TRUE(MakeBSPTree(none, faces, 1000));
    EXPECT_EQ(none, nullptr);
    faces.emplace_back().Set({0, 0, 1}, {1, 0, 1}, {0, 1, 1});
    EXPECT_FALSE(MakeBSPTree(none, faces, 1000)) << "too deep";
    bool built;
    const auto one = Build(faces, built);
    EXPECT_TRUE(built);
    EXPECT_EQ(one->plane, Plane(0, 0, 1, -1));
    int count, depth;
    NumNodes(one.get(), count, depth);
    EXPECT_EQ(std::pair(count, depth), std::pair(1, 1));
}

TEST_F(BSPTreeTest, StoredTrees) {
    MemStream stream(kBigEndian);
    stream << static_cast<const BSPNode*>(tree.get()) << static_cast<const BSPNode*>(nullptr);
    stream.Seek(0, BinStream::kSeekBegin);
    BSPNode *back, *none;
    stream >> back >> none;
    EXPECT_FALSE(stream.Fail());
    EXPECT_EQ(none, nullptr);
    int count, depth, countBack, depthBack;
    NumNodes(tree.get(), count, depth);
    NumNodes(back, countBack, depthBack);
    EXPECT_EQ(std::pair(count, depth), std::pair(countBack, depthBack));
    EXPECT_TRUE(Intersect(Vector3(5, 0, 1.5f), back));
    EXPECT_FALSE(Intersect(Vector3(3, 0, 0), back));
    delete back;

    // A file cannot make the reader recurse without end, nor stop in the middle of a tree.
    for (const int nodes : {100000, 3}) {
        MemStream broken(kBigEndian);
        for (int i = 0; i < nodes; ++i) broken << true << Plane(0, 0, 1, 0);
        broken.Seek(0, BinStream::kSeekBegin);
        broken >> back;
        EXPECT_TRUE(broken.Fail());
        EXPECT_EQ(back, nullptr);
    }
}
