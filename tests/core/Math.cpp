#include "core/Color.h"
#include "core/Config.h"
#include "core/DataFile.h"
#include "core/Decibels.h"
#include "core/Interp.h"
#include "core/Primes.h"
#include "core/Rand.h"
#include "core/Rand2.h"
#include "core/Rot.h"
#include "core/Str.h"
#include "core/Trig.h"

#include <gtest/gtest.h>

#include <climits>
#include <limits>

constexpr float kTol = 1e-5f;

static void ExpectNear(const Vector3& a, const Vector3& b, float tolerance = kTol) {
    EXPECT_LE(Distance(a, b), tolerance)
        << a.x << ' ' << a.y << ' ' << a.z << " is not " << b.x << ' ' << b.y << ' ' << b.z;
}

static void ExpectNear(const Yrn::Matrix3& a, const Yrn::Matrix3& b, float tolerance = kTol) {
    ExpectNear(a.x, b.x, tolerance);
    ExpectNear(a.y, b.y, tolerance);
    ExpectNear(a.z, b.z, tolerance);
}

static Yrn::Matrix3 Rotation(const Vector3& euler) {
    Yrn::Matrix3 m;
    MakeRotMatrix(euler, m, false);
    return m;
}

// ---- Numbers

TEST(Math, HashPrimes) {
    const int cases[][2] = {{0, 29},        {25, 29},         {29, 29},          {30, 37},
                            {80000, 92681}, {881743, 881743}, {1000000, 1000000}};
    for (const auto& [size, prime] : cases) EXPECT_EQ(NextHashPrime(size), prime);
}

TEST(Math, MinimalStandardGenerator) {
    Rand2 one(1);
    EXPECT_EQ(one.Int(), 16807);
    for (int i = 1; i < 9999; ++i) one.Int();
    EXPECT_EQ(one.Int(), 1043618065); // the value its authors give for checking

    for (const int seed : {0, INT_MAX, INT_MIN}) EXPECT_EQ(Rand2(seed).Int(), 16807) << seed;
    EXPECT_EQ(Rand2(-7).Int(), Rand2(7).Int());
}

TEST(Math, RandomNumbers) {
    Rand a(666), b(1);
    b.Int();
    b.Seed(666);
    double sum = 0, squares = 0;
    for (int i = 0; i < 10000; ++i) {
        const int value = a.Int();
        ASSERT_EQ(value, b.Int());
        ASSERT_GE(value, 0);
        const float f = a.Float(-2, 3), g = a.Gaussian();
        ASSERT_TRUE(f >= -2 && f < 3) << f;
        sum += g, squares += g * g;
        b.Float(0, 1), b.Gaussian();
    }
    EXPECT_NEAR(sum / 10000, 0, 0.05);
    EXPECT_NEAR(squares / 10000, 1, 0.05);
    EXPECT_EQ(a.Int(5, 6), 5);
    EXPECT_EQ(a.Int(5, 5), 5);
}

TEST(Math, ScalarFunctions) {
    const float inf = std::numeric_limits<float>::infinity(), nan = std::numeric_limits<float>::quiet_NaN();
    EXPECT_EQ(Clamp(0, 1, 2), 1);
    EXPECT_EQ(Clamp(3, 1, 2), 1) << "the upper bound wins";
    EXPECT_EQ(Limit(0, 360, 370), 10);
    EXPECT_EQ(Limit(0, 360, -10), 350);
    EXPECT_EQ(Limit(4, 4, 9), 4);
    EXPECT_EQ(Mod(-1, 4), 3);
    EXPECT_EQ(Mod(1, 0), 0);
    const std::pair<float, int> rounded[] = {{-2.5f, -3},     {2.5f, 3},      {2.4f, 2}, {1e20f, INT_MAX},
                                             {-inf, INT_MIN}, {inf, INT_MAX}, {nan, 0}};
    for (const auto& [x, expected] : rounded) EXPECT_EQ(Round(x), expected) << x;
    EXPECT_EQ(DbToRatio(-96), 0);
    EXPECT_EQ(DbToRatio(0), 1);
    EXPECT_NEAR(RatioToDb(0.5f), -6.0206f, 1e-3f);
    EXPECT_EQ(RatioToDb(-1), -96);
}

TEST(Math, Interpolators) {
    LinearInterpolator empty(0, 10, 5, 5);
    EXPECT_EQ(empty.Eval(7), 0);
    EXPECT_NEAR(ExpInterpolator(0, 1, 0, 1, 2).Eval(0.5f), 0.25f, kTol);
    EXPECT_NEAR(InvExpInterpolator(0, 1, 0, 1, 2).Eval(0.5f), 0.75f, kTol);
    ATanInterpolator steep(0, 1, 0, 1, 10);
    EXPECT_NEAR(steep.Eval(0), 0, kTol);
    EXPECT_NEAR(steep.Eval(0.5f), 0.5f, kTol);
    EXPECT_NEAR(steep.Eval(1), 1, kTol);
    EXPECT_GT(steep.Eval(0.6f), 0.75f);

    const DataArrayPtr range(DataReadString("fade 0 1 0 1", ScriptTrust::kDisc));
    const DataArrayPtr shaped(DataReadString("fade 0 1 0 1 3", ScriptTrust::kDisc));
    ExpInterpolator curve;
    curve.Reset(range);
    EXPECT_NEAR(curve.Eval(0.5f), 0.25f, kTol);
    curve.Reset(shaped);
    EXPECT_NEAR(curve.Eval(0.5f), 0.125f, kTol);

    const DataArrayPtr sloped(DataReadString("fade 10 20 4 8", ScriptTrust::kDisc));
    LinearInterpolator line;
    line.Reset(sloped);
    EXPECT_NEAR(line.Eval(5), 12.5f, kTol);
    ATanInterpolator bend, same(10, 20, 4, 8, 10);
    bend.Reset(sloped);
    EXPECT_NEAR(bend.Eval(8), 20, kTol);
    EXPECT_NEAR(bend.Eval(5), same.Eval(5), kTol) << "ten is the usual severity";
}

TEST(Math, Colors) {
    const Yrn::Color packed(0x00FF8000);
    EXPECT_EQ(packed, Yrn::Color(0, 128 / 255.0f, 1, 1));
    EXPECT_EQ(Yrn::Color(1, 0.5f, 0).Pack(), 0x00007FFF);
    const Yrn::Color cases[] = {
        {1, 0.5f, 0}, {0.2f, 0.2f, 0.2f}, {0.1f, 0.3f, 0.9f}, {0.7f, 0, 0.6f}, {0, 1, 0}};
    for (const Yrn::Color& color : cases) {
        float h, s, l;
        MakeHSL(color, h, s, l);
        Yrn::Color back(0, 0, 0);
        MakeColor(h, s, l, back);
        EXPECT_NEAR(back.r, color.r, kTol);
        EXPECT_NEAR(back.g, color.g, kTol);
        EXPECT_NEAR(back.b, color.b, kTol);
    }
}

TEST(Math, TableSines) {
    const DataArrayPtr config(DataReadString("(math (sin_table_size 256))", ScriptTrust::kDisc));
    SetSystemConfig(config);
    TrigTableInit();
    SetSystemConfig(nullptr);
    for (float angle = -20; angle < 20; angle += 0.0137f) {
        ASSERT_NEAR(Sine(angle), std::sin(angle), 1e-4f) << angle;
        ASSERT_NEAR(Cosine(angle), std::cos(angle), 1e-4f) << angle;
        ASSERT_NEAR(FastSin(angle), std::sin(angle), 0.013f) << angle;
    }
    for (const float angle : {1e8f, -1e30f}) EXPECT_LE(std::fabs(Sine(angle)), 1) << angle;
    TrigTableTerminate();
    EXPECT_EQ(Sine(0.1f), std::sin(0.1f));
}

// ---- Vectors and shapes

TEST(Math, ZeroVectorsHaveNoDirection) {
    Vector3 v(1, 2, 3);
    v = Normalized(Vector3());
    EXPECT_EQ(v, Vector3());
    v = WithLength(Vector3(0, 3, 4), 10);
    ExpectNear(v, {0, 6, 8});
}

TEST(Math, TransformsComposeAndInvert) {
    const Transform a(Rotation({0.3f, -1, 2}), {1, 2, 3}), b(Rotation({-2, 0.4f, 0.1f}), {-4, 5, 6});
    const Vector3 p(0.5f, -3, 2);
    Transform both;
    Vector3 stepwise, once, back;
    Multiply(a, b, both);
    Multiply(p, a, stepwise);
    Multiply(stepwise, b, stepwise);
    Multiply(p, both, once);
    ExpectNear(once, stepwise);
    Multiply(both, once, back);
    ExpectNear(back, p);

    Transform inPlace = a;
    Multiply(inPlace, b, inPlace);
    EXPECT_EQ(inPlace, both);
    inPlace = b;
    Multiply(a, inPlace, inPlace);
    EXPECT_EQ(inPlace, both);

    Transform scaled = both, inverse;
    Scale(Vector3(2, 3, 0.5f), scaled.m, scaled.m);
    Multiply(p, scaled, once);
    for (const auto invert : {static_cast<void (*)(const Transform&, Transform&)>(Invert), FastInvert}) {
        invert(scaled, inverse);
        Multiply(once, inverse, back);
        ExpectNear(back, p, 1e-4f);
    }
    Yrn::Matrix3 flat(1, 2, 3, 2, 4, 6, 0, 0, 1);
    Invert(flat, flat);
    EXPECT_EQ(flat, Yrn::Matrix3(0, 0, 0, 0, 0, 0, 0, 0, 0));
}

TEST(Math, LookAtFacesTheTarget) {
    Transform t;
    t.v = {1, 1, 1};
    t.LookAt({1, 5, 1}, {0, 0, 1});
    ExpectNear(t.m, Yrn::Matrix3());
}

TEST(Math, PlanesFollowTransforms) {
    Transform t(Rotation({1, 2, 3}), {3, 2, 1});
    Scale(Vector3(1, 2, 4), t.m, t.m);
    const Plane plane({1, 2, 3}, {1, -1, 2});
    Plane moved;
    Multiply(plane, t, moved);
    for (const Vector3 p : {Vector3(1, 2, 3), Vector3(2, 3, 3), Vector3(3, 2, 2)}) {
        ASSERT_NEAR(plane.Dot(p), 0, kTol);
        Vector3 q;
        Multiply(p, t, q);
        EXPECT_NEAR(moved.Dot(q), 0, 1e-4f);
    }
}

TEST(Math, SpheresGrow) {
    Sphere s;
    s.GrowToContain({{1, 0, 0}, 2});
    EXPECT_EQ(s.radius, 2);
    s.GrowToContain({{9, 9, 9}, 0});
    EXPECT_EQ(s.radius, 2);
    s.GrowToContain({{1.5f, 0, 0}, 1});
    EXPECT_EQ(s.radius, 2);
    s.GrowToContain({{7, 0, 0}, 2}); // from -1 to 9
    EXPECT_NEAR(s.radius, 5, kTol);
    ExpectNear(s.center, {4, 0, 0});
}

TEST(Math, FrustumKeepsWhatTheCameraSees) {
    Frustum f;
    f.Set(1, 100, kPi / 2, 0.5f); // top and bottom at 45 degrees, the sides at tan(45) / 0.5
    const std::pair<Sphere, bool> cases[] = {
        {{{0, 10, 0}, 1}, false},  {{{0, -5, 0}, 1}, true},   {{{0, 0.5f, 0}, 1}, false},
        {{{0, 102, 0}, 1}, true},  {{{0, 10, 12}, 1}, true},  {{{0, 10, -12}, 1}, true},
        {{{0, 10, 10}, 1}, false}, {{{18, 10, 0}, 1}, false}, {{{-18, 10, 0}, 1}, false},
        {{{24, 10, 0}, 1}, true},  {{{-24, 10, 0}, 1}, true}};
    for (const auto& [sphere, outside] : cases)
        EXPECT_EQ(sphere > f, outside) << sphere.center.x << ' ' << sphere.center.y << ' ' << sphere.center.z;

    f.Set(1, 100, 0, 0.5f);
    EXPECT_FALSE(Sphere({0.9f, 50, 0.4f}, 0.01f) > f);
    EXPECT_TRUE(Sphere({1.1f, 50, 0}, 0.01f) > f);
    EXPECT_TRUE(Sphere({0, 50, -0.6f}, 0.01f) > f);
}

TEST(Math, SegmentsMeetSpheres) {
    const Sphere ball{{0, 0, 5}, 1};
    const struct {
        Segment segment;
        bool meets;
    } cases[] = {{{{-3, 0, 5}, {3, 0, 5}}, true},    {{{-3, 0, 6.1f}, {3, 0, 6.1f}}, false},
                 {{{0, 0, 0}, {0, 0, 3.9f}}, false}, {{{0, 0, 0}, {0, 0, 4.1f}}, true},
                 {{{0, 0, 9}, {0, 0, 6.1f}}, false}, {{{0.2f, 0, 5}, {0.1f, 0, 5}}, true}};
    for (const auto& [segment, meets] : cases)
        EXPECT_EQ(Intersect(segment, ball), meets) << segment.start.x << ' ' << segment.end.z;
}

TEST(Math, SegmentsMeetTriangles) {
    Triangle triangle;
    float t = -1;
    for (const int axis : {0, 1, 2}) { // facing each way
        const auto turn = [axis](float x, float y, float z) {
            return axis == 0 ? Vector3(x, y, z) : axis == 1 ? Vector3(z, x, y) : Vector3(y, z, x);
        };
        triangle.Set(turn(0, 0, 1), turn(2, 0, 1), turn(0, 2, 1));
        const Segment down{turn(0.5f, 0.5f, 3), turn(0.5f, 0.5f, -1)}, up{down.end, down.start};
        EXPECT_TRUE(Intersect(down, triangle, true, t));
        EXPECT_NEAR(t, 0.5f, kTol);
        EXPECT_FALSE(Intersect(up, triangle, true, t));
        EXPECT_TRUE(Intersect(up, triangle, false, t));
        EXPECT_FALSE(Intersect({turn(1.5f, 1.5f, 3), turn(1.5f, 1.5f, -1)}, triangle, false, t));
        EXPECT_FALSE(Intersect({turn(0, 0, 1), turn(1, 0, 1)}, triangle, false, t)) << "along the plane";
        EXPECT_FALSE(Intersect({turn(0.5f, 0.5f, 3), turn(0.5f, 0.5f, 2)}, triangle, false, t));
        EXPECT_NEAR(t, 2, kTol) << "where the plane would be met";
    }
}

TEST(Math, ClippingKeepsTheFront) {
    const Yrn::Polygon square{{{0, 0}, {2, 0}, {2, 2}, {0, 2}}};
    Yrn::Polygon out;
    Clip(square, {{1, 0}, {1, 0}}, out);
    EXPECT_EQ(out.points, (std::vector<Vector2>{{1, 0}, {2, 0}, {2, 2}, {1, 2}}));
    Clip(square, {{0, 0}, {1, 0}}, out);
    EXPECT_EQ(out.points, square.points);
    Clip(out, {{3, 0}, {1, 0}}, out);
    EXPECT_TRUE(out.points.empty());
}

// ---- Rotations

TEST(Math, RotationFormsAgree) {
    for (const Vector3 e : {Vector3(0, 0, 0), Vector3(0.5f, 0, 0), Vector3(0, 2.9f, 0), Vector3(0, 0, -3),
                            Vector3(1.5f, -2, 1), Vector3(-0.7f, 3, -2.5f)}) {
        const Yrn::Matrix3 m = Rotation(e);
        Vector3 euler;
        MakeEuler(m, euler);
        ExpectNear(euler, e, 1e-4f);

        Yrn::Quat fromEuler, fromMatrix(m);
        fromEuler.Set(e);
        EXPECT_NEAR(std::fabs(fromEuler * fromMatrix), 1, kTol);
        Yrn::Matrix3 back;
        MakeRotMatrix(fromMatrix, back);
        ExpectNear(back, m);

        Yrn::Matrix3 scaled;
        Vector3 scale;
        Scale(Vector3(2, 3, -4), m, scaled);
        MakeEulerScale(scaled, euler, scale);
        ExpectNear(scale, {2, 3, -4});
        ExpectNear(euler, e, 1e-4f);
    }
}

TEST(Math, TurnsAboutOneAxis) {
    for (const float angle : {-2.5f, -0.4f, 0.0f, 1.2f, 3.0f}) {
        EXPECT_NEAR(GetXAngle(Rotation({angle, 0, 0})), angle, 1e-4f);
        EXPECT_NEAR(GetYAngle(Rotation({0, angle, 0})), angle, 1e-4f);
        EXPECT_NEAR(GetZAngle(Rotation({0, 0, angle})), angle, 1e-4f);
        for (const Vector3 axis : {Vector3(1, 0, 0), Vector3(0, 1, 0), Vector3(0, 0, 1)}) {
            Vector3 euler;
            const Vector3 expected = axis * angle;
            Yrn::Quat turn;
            turn.Set(axis, angle);
            Yrn::Matrix3 matrix;
            MakeRotMatrix(turn, matrix);
            ExpectNear(matrix, Rotation(expected));
            MakeEuler(turn, euler);
            ExpectNear(Rotation(euler), matrix, 1e-4f);
        }
    }
}

TEST(Math, QuaternionsMultiplyFromTheRight) {
    const Yrn::Matrix3 a = Rotation({1, 0.5f, -1}), b = Rotation({-0.3f, 2, 0.2f});
    Yrn::Quat q;
    Multiply(Yrn::Quat(a), Yrn::Quat(b), q);
    Yrn::Matrix3 product, matrices;
    MakeRotMatrix(q, product);
    Multiply(b, a, matrices);
    ExpectNear(product, matrices);
}

TEST(Math, DirectionOntoDirection) {
    const Vector3 directions[] = {{1, 0, 0}, {-1, 0, 0}, {0, 0, 1},   {0, 0, -1},
                                  {0, 2, 0}, {1, 2, 3},  {-2, -4, -6}};
    for (const Vector3& a : directions)
        for (const Vector3& b : directions) {
            Yrn::Quat q;
            MakeRotQuat(a, b, q);
            Vector3 turned, expected;
            Multiply(a, q, turned);
            expected = WithLength(b, Length(a));
            ExpectNear(turned, expected, 0.005f);
        }
    Yrn::Quat q;
    MakeRotQuat({1, 1, 0}, {-1, -1, 0}, q);
    EXPECT_EQ(q, Yrn::Quat(0, 0, 1, 0));
    MakeRotQuatUnitX({0, 1, 0}, q);
    Vector3 turned;
    Multiply(Vector3(0, 1, 0), q, turned);
    ExpectNear(turned, {1, 0, 0});
}

TEST(Math, BlendingTakesTheShorterWay) {
    const Yrn::Quat a(Rotation({1, 0, 0})), minusA(-a.x, -a.y, -a.z, -a.w);
    Yrn::Quat q;
    Interp(a, minusA, 0.5f, q);
    EXPECT_NEAR(std::fabs(q * a), 1, kTol);
    IdentityInterp(minusA, 1, q);
    EXPECT_EQ(q, Yrn::Quat(0, 0, 0, 1));
    Normalize({0.001f, 0, 0, 0}, q);
    EXPECT_EQ(q, Yrn::Quat());

    EXPECT_NEAR(std::fabs(InterpAng(3, -3, 0.5f)), kPi, kTol);
    EXPECT_EQ(LimitAng(kPi), -kPi);
    EXPECT_EQ(LimitAng(-kPi), -kPi);
    EXPECT_EQ(MakeShortAng(0.0006103515625f * 2.5f), 3);
}

// ---- Keyframes

TEST(Math, KeysAreFoundByFrame) {
    Keys<float, float> keys;
    float value = 7;
    EXPECT_EQ(keys.AtFrame(1, value), 0);
    EXPECT_EQ(value, 7);
    for (const int frame : {10, 0, 20}) keys.Add(static_cast<float>(frame), static_cast<float>(frame), false);
    struct {
        float frame;
        int index;
        float value;
    } cases[] = {{-5, 0, 0}, {0, 0, 0}, {10, 1, 10}, {15, 2, 15}, {20, 2, 20}, {25, 3, 20}};
    for (const auto& c : cases) {
        EXPECT_EQ(keys.AtFrame(c.frame, value), c.index) << c.frame;
        EXPECT_EQ(value, c.value) << c.frame;
    }
    EXPECT_EQ(keys.Add(1, 10, true), 1);
    EXPECT_EQ(keys.size(), 3u);
    EXPECT_EQ(keys.Add(2, 10, false), 2);
    EXPECT_EQ(keys[1].value, 1);
}

TEST(Math, VectorSplines) {
    Keys<Vector3, Vector3> line;
    Vector3 out(9, 9, 9), tangent(9, 9, 9);
    InterpVector(line, true, 0, out, &tangent);
    EXPECT_EQ(out, Vector3(9, 9, 9));
    for (int i = 0; i < 4; ++i) line.Add(Vector3(2.0f * i, 0, 0), 10.0f * i, false);
    for (const bool spline : {false, true})
        for (const float frame : {-5.0f, 0.0f, 3.0f, 10.0f, 27.0f, 30.0f, 40.0f}) {
            InterpVector(line, spline, frame, out, &tangent);
            ExpectNear(out, {Clamp(0, 6, frame / 5), 0, 0});
            ExpectNear(tangent, {2, 0, 0});
        }

    // The tangent is the curve's derivative from key to key.
    line[1].value = {1, 5, -2};
    Vector3 before, after;
    InterpVector(line, true, 14.9f, before, nullptr);
    InterpVector(line, true, 15.1f, after, nullptr);
    InterpVector(line, true, 15, out, &tangent);
    after -= before;
    after *= 50;
    ExpectNear(after, tangent, 0.01f);
}

TEST(Math, QuaternionSplinePassesThroughItsKeys) {
    Keys<Yrn::Quat, Yrn::Quat> keys;
    for (int i = 0; i < 4; ++i) keys.Add(Yrn::Quat(Rotation({0, 0, 0.4f * i})), 10.0f * i, false);
    keys[2].value = {0, 0, -2 * keys[2].value.z, -2 * keys[2].value.w};
    Yrn::Quat q;
    QuatSpline(keys, 20, q);
    EXPECT_EQ(q, keys[2].value) << "as it is, not normalised";
    keys[2].value = {0, 0, keys[2].value.z / 2, keys[2].value.w / 2};
    QuatSpline(keys, 15, q);
    Yrn::Matrix3 m;
    MakeRotMatrix(q, m);
    ExpectNear(m, Rotation({0, 0, 0.6f}), 1e-3f);
}

TEST(Math, PrintsAsText) {
    String text;
    Transform t;
    text << t << Yrn::Color(1, 0.5f, 0) << Vector2(1, 2);
    EXPECT_STREQ(text.c_str(),
                 "\n\t(x:1.00 y:0.00 z:0.00)\n\t(x:0.00 y:1.00 z:0.00)\n\t(x:0.00 y:0.00 z:1.00)"
                 "\n\t(x:0.00 y:0.00 z:0.00)(r:1.00 g:0.50 b:0.00 a:1.00)(x:1.00 y:2.00)");
}
