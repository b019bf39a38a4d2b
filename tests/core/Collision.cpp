#include "core/Collision.h"

#include "core/MemStream.h"

#include <gtest/gtest.h>

TEST(Collision, SupportPoints) {
    const auto load = [](Collideable& shape, std::initializer_list<float> values) {
        MemStream stream(kBigEndian);
        stream << 1;
        for (const float value : values) stream << value;
        stream.Seek(0, BinStream::kSeekBegin);
        shape.Load(stream);
        EXPECT_FALSE(stream.Fail());
        EXPECT_EQ(stream.Remaining(), 0);
    };
    CollideableCapsule capsule;
    load(capsule, {0, 0, 0, 0, 0, 2, 1});
    CollideableCylinder cylinder, copy;
    load(cylinder, {0, 0, 0, 1, 0, 0, 1, 2});
    copy.Copy(&cylinder, Yrn::Object::kCopyFull);
    const struct {
        const Collideable& shape;
        Vector3 dir, support;
    } cases[] = {{capsule, {0, 0, 1}, {0, 0, 3}}, {capsule, {0, 0, -1}, {0, 0, -1}},
                 {capsule, {1, 0, 0}, {1, 0, 0}}, {capsule, {0, 0, 0}, {0, 0, 0}},
                 {copy, {1, 0, 1}, {1, 0, 2}},    {copy, {0, 0, -1}, {0, 0, -2}},
                 {copy, {1, 0, 0}, {1, 0, -2}}};
    for (const auto& c : cases) EXPECT_EQ(c.shape.GetLocalSupport(c.dir), c.support);
    EXPECT_EQ(capsule.GetLocalCenter(), Vector3(0, 0, 1));
}
