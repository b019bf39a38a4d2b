// Buffers of bone channels: their layout, compression and mixing, the bones that they pose, and samples.
#include "char/CharBonesBlender.h"
#include "char/CharBonesMeshes.h"
#include "char/CharBonesSamples.h"
#include "core/Trig.h"
#include "tests/char/Band.h"

namespace {

class Channels : public Band {};

constexpr CharBones::CompressionType kCompressions[] = {
    CharBones::kCompressionOff, CharBones::kCompressionRotations, CharBones::kCompressionVectors,
    CharBones::kCompressionBytes};

TEST_F(Channels, NamesTellTheKind) {
    const std::pair<const char*, CharBones::Type> kCases[] = {
        {"bone_head.quat", CharBones::kChannelQuat}, {"a.b.scale", CharBones::kChannelScale},
        {"bone.position", CharBones::kChannelPos},   {"bone.roty", CharBones::kChannelRotY},
        {"bone.rot", CharBones::kChannelUnknown},    {"bone", CharBones::kChannelUnknown},
        {"bone.r", CharBones::kChannelUnknown},
    };
    for (const auto& [name, type] : kCases) EXPECT_EQ(CharBones::TypeOf(name), type) << name;
    EXPECT_EQ(CharBones::ChannelName("bone_head.mesh", CharBones::kChannelQuat), "bone_head.quat");
    EXPECT_TRUE(CharBones::ChannelName("bone_head", CharBones::kChannelQuat).Null());
}

TEST_F(Channels, LieByKindAndName) {
    CharBonesAlloc bones;
    bones.AddBones(
        std::vector<CharBones::Bone>{{"b.pos"}, {"a.pos", 0.5f}, {"a.quat"}, {"a.pos"}, {"nothing"}});
    ASSERT_EQ(bones.NumBones(), 3);
    EXPECT_EQ(bones.Bones()[0].name, "a.pos");
    EXPECT_EQ(bones.Bones()[0].weight, 0.5f) << "the first one stays";
    EXPECT_EQ(bones.FindOffset("b.pos"), 16);
    EXPECT_EQ(bones.FindOffset("a.quat"), 32);
    EXPECT_EQ(bones.FindOffset("c.quat"), -1);
    EXPECT_EQ(bones.TotalSize(), 48);

    const CharClipSamples clip;
    CharBonesSamples small(clip);
    small.Set({{"a.pos"}, {"a.quat"}}, 1, CharBones::kCompressionBytes);
    EXPECT_EQ(small.FindOffset("a.quat"), 6);
    EXPECT_EQ(small.TypeOffset(CharBones::kChannelEnd), 10);
    EXPECT_EQ(small.TotalSize(), 16);
}

TEST_F(Channels, CompressedValuesStayInRange) {
    EXPECT_EQ(ByteQuat({0, 0, 0, -1}).w, -127);
    EXPECT_EQ(ByteQuat({0, 0, 0, 1}).ToQuat().w, 1);
    EXPECT_EQ(ShortVector3::ToShort(1300), 32767);
    EXPECT_EQ(ShortVector3::ToShort(2000), 32767);
    EXPECT_EQ(ShortVector3::ToShort(-1300), -32767);
    EXPECT_EQ(ShortVector3::ToShort(std::nanf("")), 0);
    EXPECT_NEAR(ShortVector3({100, -7, 0}).ToVector3().x, 100, 0.02f);
}

// A buffer with a position, a rotation and an angle, in every compression.
TEST_F(Channels, AddUpWeightedInEveryCompression) {
    const Yrn::Quat turn(0, 0, 0.6f, 0.8f);
    const float angle = 0.5f;
    for (const auto compression : kCompressions) {
        SCOPED_TRACE(compression);
        const CharClipSamples clip;
        CharBonesSamples from(clip);
        from.Set({{"a.pos"}, {"a.quat"}, {"b.rotz"}, {"gone.rotz"}}, 1, compression);
        Place(from, "a.pos", 0, {10, 0, -4});
        from.SetChannel(&turn, from.FindOffset("a.quat"), 0);
        from.SetChannel(&angle, from.FindOffset("b.rotz"), 0);

        CharBonesAlloc to;
        to.AddBones(std::vector<CharBones::Bone>{
            {"0.pos", 0}, {"a.pos", 0}, {"a.quat", 0}, {"b.rotz", 0}, {"z.rotz", 0}});
        from.ScaleAddSample(to, 0.5f, 0, 0);
        EXPECT_NEAR(Value<Vector3>(to, "a.pos").x, 5, 0.03f);
        EXPECT_NEAR(Value<Vector3>(to, "a.pos").z, -2, 0.03f);
        EXPECT_NEAR(Value<Yrn::Quat>(to, "a.quat").z, 0.3f, 0.005f);
        EXPECT_NEAR(Value<float>(to, "b.rotz"), 0.25f, 0.001f);
        EXPECT_EQ(to.Bones()[1].weight, 0.5f);
        EXPECT_EQ(to.Bones()[0].weight, 0) << "nothing came to it";

        const Yrn::Quat same(0, 0, -0.6f, -0.8f); // the same turn from the other side
        from.SetChannel(&same, from.FindOffset("a.quat"), 0);
        from.ScaleAddSample(to, 0.5f, 0, 0);
        EXPECT_NEAR(Value<Yrn::Quat>(to, "a.quat").w, 0.8f, 0.01f);
    }
}

TEST_F(Channels, MixInFourWays) {
    const std::vector<CharBones::Bone> bones = {{"a.pos"}, {"a.quat"}, {"a.rotx"}};
    const Yrn::Quat quarter(0, 0, 0.70710678f, 0.70710678f);
    const auto fill = [&](CharBones& buffer, float x, const Yrn::Quat& q, float angle) {
        Value<Vector3>(buffer, "a.pos") = {x, 0, 0};
        Value<Yrn::Quat>(buffer, "a.quat") = q;
        Value<float>(buffer, "a.rotx") = angle;
    };
    CharBonesAlloc from, to;
    from.AddBones(bones);
    to.AddBones(bones);

    fill(from, 2, quarter, 1);
    fill(to, 4, quarter, 1);
    from.SetWeights(0.5f);
    from.Blend(to);
    EXPECT_FLOAT_EQ(Value<Vector3>(to, "a.pos").x, 4) << "the layer's positions have their weight in them";
    EXPECT_FLOAT_EQ(Value<float>(to, "a.rotx"), 1);
    ExpectTurn(Value<Yrn::Quat>(to, "a.quat"), quarter);

    from.RotateBy(to);
    EXPECT_FLOAT_EQ(Value<Vector3>(to, "a.pos").x, 6);
    ExpectTurn(Value<Yrn::Quat>(to, "a.quat"), {0, 0, 1, 0});

    fill(to, 1, quarter, 1);
    from.RotateTo(to, 0);
    EXPECT_FLOAT_EQ(Value<Vector3>(to, "a.pos").x, 1);
    ExpectTurn(Value<Yrn::Quat>(to, "a.quat"), quarter);

    from.ScaleDown(to, 0.5f);
    EXPECT_FLOAT_EQ(Value<float>(to, "a.rotx"), 0.5f);
    EXPECT_EQ(to.Bones()[0].weight, 1);
    from.ScaleDown(to, 0);
    EXPECT_EQ(Value<float>(to, "a.rotx"), 0);
    EXPECT_EQ(to.Bones()[0].weight, 0);
}

TEST_F(Channels, BlendersLayTheirWeightOverTheirDestination) {
    auto *blender = Add<CharBonesBlender>("layer"), *back = Add<CharBonesBlender>("back");
    auto* const dest = Add<CharBonesAlloc>("dest");
    blender->SetDest(dest);
    blender->AddBones(std::vector<CharBones::Bone>{{"a.pos"}});
    ASSERT_TRUE(dest->FindPtr("a.pos")) << "it takes the layer's channels";
    Value<Vector3>(*dest, "a.pos") = {4, 0, 0};

    CharBonesAlloc source;
    source.AddBones(std::vector<CharBones::Bone>{{"a.pos"}});
    Value<Vector3>(source, "a.pos") = {2, 0, 0};
    source.ScaleAdd(*blender, 0.5f);
    blender->Poll();
    EXPECT_FLOAT_EQ(Value<Vector3>(*dest, "a.pos").x, 3);
    blender->Poll();
    EXPECT_FLOAT_EQ(Value<Vector3>(*dest, "a.pos").x, 3) << "it begins empty again";

    blender->SetDest(back);
    back->SetDest(blender); // round in a circle
    back->AddBones(std::vector<CharBones::Bone>{{"b.pos"}});
    EXPECT_TRUE(blender->FindPtr("b.pos"));
}

TEST_F(Channels, ScriptsEditTheList) {
    auto* const bones = Add<CharBonesAlloc>("bones");
    bones->AddBones(std::vector<CharBones::Bone>{{"b.pos"}});
    Run("{bones insert (bones 0) 0}");
    EXPECT_FALSE(bones->FindPtr("b.pos")) << "a channel without a name is no kind of channel";
    Run("{bones set (bones 0 name) a.rotx}");
    EXPECT_EQ(bones->FindOffset("a.rotx"), 16);
    EXPECT_STREQ(Run("{bones get (bones 1 preview_val)}").Str(), "deg 0 rad 0");
    Run("{bones remove (bones 0)}");
    EXPECT_EQ(Run("{bones size (bones)}").Int(), 1);
}

// ---- Bones

TEST_F(Channels, PoseTheBonesOfTheirDirectory) {
    auto *hip = Add<RndTransformable>("bone_hip.mesh"), *arm = Add<RndTransformable>("bone_arm.trans");
    hip->SetLocalPos({1, 2, 3});
    auto* const bones = Add<CharBonesMeshes>("servo");
    bones->AddBones(std::vector<CharBones::Bone>{
        {"bone_hip.pos"}, {"bone_hip.quat"}, {"bone_hip.scale"}, {"bone_arm.rotz"}, {"bone_gone.rotz"}});
    EXPECT_EQ(Value<Vector3>(*bones, "bone_hip.pos"), Vector3(1, 2, 3))
        << "it begins with the pose that there is";
    EXPECT_EQ(Value<Yrn::Quat>(*bones, "bone_hip.quat").w, 1);

    Value<Yrn::Quat>(*bones, "bone_hip.quat") = {0, 0, 0, 2};
    Value<Vector3>(*bones, "bone_hip.scale") = {2, 2, 2};
    Value<float>(*bones, "bone_arm.rotz") = kPi / 2;
    Value<float>(*bones, "bone_gone.rotz") = 1;
    bones->PoseMeshes();
    ExpectNear(hip->LocalXfm().m.x, {2, 0, 0});
    ExpectNear(arm->LocalXfm().m.x, {0, 1, 0});
    ExpectNear(arm->LocalXfm().m.y, {-1, 0, 0});

    std::list<Yrn::Object*> posed;
    delete hip;
    bones->StuffMeshes(posed);
    EXPECT_EQ(posed, std::list<Yrn::Object*>{arm});
    bones->PoseMeshes();
}

// ---- Samples

TEST_F(Channels, ATimeFallsBetweenTwoSamples) {
    struct Case {
        int samples;
        std::vector<float> frames;
        float frac;
        int sample;
        float rest;
    };
    const Case kCases[] = {
        {1, {}, 0.7f, 0, 0},
        {5, {}, 0.5f, 2, 0},
        {5, {}, 0.55f, 2, 0.2f},
        {5, {}, 1, 4, 0},
        {5, {}, 1.3f, 4, 0},
        {5, {}, std::nanf(""), 0, 0},
        {3, {0, 0.5f, 2}, 0.75f, 1, 0.25f},
        {3, {0, 0.5f}, 0.75f, 1, 0.5f}, // too short to count
    };
    for (const Case& each : kCases) {
        const CharClipSamples clip;
        CharBonesSamples samples(clip);
        samples.Set({{"a.pos"}}, each.samples, CharBones::kCompressionOff);
        samples.SetFrames(each.frames);
        float frac = each.frac;
        EXPECT_EQ(samples.FracToSample(frac), each.sample) << each.samples << " samples at " << each.frac;
        EXPECT_NEAR(frac, each.rest, 1e-5f);
    }
}

// Samples of every kind of channel, which differ from one another.
void FillSamples(CharBonesSamples& samples, CharBones::CompressionType compression) {
    samples.Set({{"a.pos", 0.5f}, {"b.pos"}, {"a.quat"}, {"a.rotx"}}, 3, compression);
    for (int i = 0; i < 3; ++i) {
        const Vector3 position(i, 10.0f * i, 0);
        const Yrn::Quat quat(0, 0, 0.6f, 0.8f);
        const float angle = 0.1f * i;
        samples.SetChannel(&position, samples.FindOffset("b.pos"), i);
        samples.SetChannel(&quat, samples.FindOffset("a.quat"), i);
        samples.SetChannel(&angle, samples.FindOffset("a.rotx"), i);
    }
}

TEST_F(Channels, SamplesReadBackAsTheyWereWritten) {
    for (const auto compression : kCompressions) {
        const CharClipSamples clip;
        CharBonesSamples written(clip), read(clip);
        FillSamples(written, compression);
        written.SetFrames({0, 0.5f, 2});
        MemStream stream(kBigEndian);
        Record save(stream, Record::kSave), load(stream, Record::kLoad);
        written.SyncRecord(save);
        stream.Seek(0, BinStream::kSeekBegin);
        read.SyncRecord(load);
        ASSERT_FALSE(stream.Fail());
        EXPECT_TRUE(stream.Eof());
        EXPECT_EQ(read.Bones()[0].weight, 0.5f);
        EXPECT_EQ(read.Frames().size(), 3u);
        for (const CharBones::Bone& bone : written.Bones()) {
            Yrn::Quat wanted, got;
            written.EvaluateChannel(&wanted, written.FindOffset(bone.name), 1, 0.5f);
            read.EvaluateChannel(&got, read.FindOffset(bone.name), 1, 0.5f);
            EXPECT_EQ(wanted, got) << bone.name.Str() << " compressed by " << compression;
        }
    }
}

// A header as files have it, with one thing wrong.
TEST_F(Channels, DamagedSamplesAreRefused) {
    struct Header {
        std::vector<const char*> channels = {"a.pos", "b.pos", "a.quat"};
        std::vector<int> starts = {0, 2, 2, 3, 3, 3, 3};
        int compression = 0, samples = 1;
        std::vector<float> frames = {};
    };
    const auto read = [](const Header& header) {
        MemStream stream(kBigEndian);
        stream << 16 << int(header.channels.size());
        for (const char* channel : header.channels) stream << channel << 1.0f;
        for (const int start : header.starts) stream << start;
        stream << header.compression << header.samples << header.frames;
        for (int i = 0; i < 10; ++i) stream << 0.0f; // one sample
        stream.Seek(0, BinStream::kSeekBegin);
        const CharClipSamples clip;
        CharBonesSamples samples(clip);
        Record record(stream, Record::kLoad);
        samples.SyncRecord(record);
        return !stream.Fail();
    };
    EXPECT_TRUE(read({}));
    EXPECT_FALSE(read({.channels = {"b.pos", "a.pos", "a.quat"}}));
    EXPECT_FALSE(read({.channels = {"a.pos", "a.quat", "b.pos"}}));
    EXPECT_FALSE(read({.channels = {"a.pos", "b", "a.quat"}}));
    EXPECT_FALSE(read({.starts = {0, 2, 2, 3, 3, 3, 300}}));
    EXPECT_FALSE(read({.compression = 4}));
    EXPECT_FALSE(read({.samples = -1}));
    EXPECT_FALSE(read({.samples = 0x40000000}));
    EXPECT_FALSE(read({.frames = {7}}));
    EXPECT_FALSE(read({.samples = 2, .frames = {0}}));
}

TEST_F(Channels, OldSamplesCountTheirKindsAnew) {
    MemStream stream(kBigEndian);
    stream << 9 << 3 << "a.pos"
           << "a.quat"
           << "b.quat";
    for (int i = 0; i < 9; ++i) stream << 77;
    stream << 0 << 0; // neither compression nor samples
    stream.Seek(0, BinStream::kSeekBegin);
    const CharClipSamples clip;
    CharBonesSamples samples(clip);
    Record record(stream, Record::kLoad);
    samples.SyncRecord(record);
    EXPECT_FALSE(stream.Fail());
    EXPECT_EQ(samples.TypeStart(CharBones::kChannelQuat), 1);
    EXPECT_EQ(samples.TypeStart(CharBones::kChannelEnd), 3);
}

} // namespace
