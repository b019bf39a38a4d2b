// Modifiers that work on clips: drivers that the song starts, weights, mirrors, and walks along a path.
#include "char/CharBone.h"
#include "char/CharClipGroup.h"
#include "char/CharDriverMidi.h"
#include "char/CharMirror.h"
#include "char/CharUtl.h"
#include "char/CharWalk.h"
#include "char/CharWeightSetter.h"
#include "char/Character.h"
#include "core/Trig.h"
#include "tests/char/Band.h"

namespace {

class Modifiers : public Band {
protected:
    template <class T> T* SetClips(T* driver) {
        auto* const clips = Add<CharClipSet>("clips");
        auto* const bones = Add<CharBonesAlloc>("bones");
        bones->AddBones(std::vector<CharBones::Bone>{{"bone_hip.pos"}});
        driver->SetClips(clips);
        driver->SetBones(bones);
        return driver;
    }
    CharClipSamples* ClipInSet(const char* name, float x) {
        CharClipSamples* const clip = AddClip(name, 8, x, x);
        clip->SetName(name, dir.Find<CharClipSet>("clips"));
        return clip;
    }
};

// ---- Weights

TEST_F(Modifiers, WeightsFollowTheirOwners) {
    auto *a = Add<CharWeightable>("a"), *b = Add<CharWeightable>("b"), *c = Add<CharWeightable>("c");
    a->SetWeightOwner(b);
    b->SetWeightOwner(c);
    b->SetWeight(0.5f);
    c->SetWeight(0.1f);
    a->SetWeight(0.9f);
    EXPECT_EQ(a->Weight(), 0.5f) << "one step up, no further";
    EXPECT_EQ(Run("{a get weight}").Float(), 0.9f);
    CharWeightable* const copy = Reloaded(a, "copy");
    EXPECT_EQ(copy->WeightOwner(), b);
    c->Copy(a, Yrn::Object::kCopyFull);
    EXPECT_EQ(c->Weight(), 0.5f);
    delete b;
    EXPECT_EQ(a->Weight(), 0.9f);
}

TEST_F(Modifiers, WeightsMoveWithTheSong) {
    auto *setter = Add<CharWeightSetter>("setter"), *least = Add<CharWeightSetter>("least");
    auto* const source = Add<CharWeightable>("source");
    for (const char* text : {"base source", "offset 1", "scale -1", "beats_per_weight 2"})
        Run((std::string("{setter set ") + text + "}").c_str());
    setter->SetWeight(0);
    source->SetWeight(0);
    Pass(0.5f);
    setter->Poll();
    EXPECT_FLOAT_EQ(setter->Weight(), 0.25f);
    Pass(0);
    setter->Poll();
    EXPECT_FLOAT_EQ(setter->Weight(), 0.25f);
    Pass(4);
    setter->Poll();
    EXPECT_FLOAT_EQ(setter->Weight(), 1);
    Run("{setter set min_weight least} ");
    Run("{setter set beats_per_weight 0}");
    least->SetWeight(0.3f);
    setter->Poll();
    EXPECT_FLOAT_EQ(setter->Weight(), 0.3f);

    MemStream stream(kBigEndian); // of the first revision, which lists its followers
    stream << 1;
    WriteObjectRecord(stream);
    stream << "" << 0 << 2 << "source"
           << "nobody";
    auto* const old = Loaded<CharWeightSetter>(stream, "old");
    EXPECT_EQ(source->WeightOwner(), old);
    std::list<Yrn::Object*> reads, changes;
    old->PollDeps(reads, changes);
    EXPECT_EQ(changes, std::list<Yrn::Object*>{source});
}

// ---- Clips that the song starts

TEST_F(Modifiers, ClipsStrikeWithTheNote) {
    auto* const driver = SetClips(Add<CharDriverMidi>("kick.dmidi"));
    auto* const parser = Add<MsgSource>("parser");
    CharClip *rest = ClipInSet("rest", 0), *hit = ClipInSet("hit", 4);
    hit->SetStart(-4);
    driver->SetProperty("inactive_clip", DataNode(rest));
    driver->SetProperty("blend_override_pct", DataNode(0.5f));
    driver->SetParser("parser");
    driver->TriggerClip(DataNode("hit"), 1, true);
    EXPECT_EQ(driver->FirstClip(), rest) << "it has not been entered";
    driver->Enter();
    Pass(1);
    driver->Poll();
    parser->Offer(Message("midi_parser", DataNode("hit"), DataNode(2.0f)));
    ASSERT_EQ(driver->FirstClip(), hit);
    EXPECT_FLOAT_EQ(driver->Stack().front().mBeat, -2);
    Pass(1);
    driver->Poll();
    EXPECT_EQ(driver->Stack().size(), 1u) << "wholly there after half of the lead-in";
    Pass(1);
    driver->Poll();
    EXPECT_FLOAT_EQ(driver->FirstPlaying()->mBeat, 0);

    driver->IgnoreTriggers(true);
    parser->Offer(Message("midi_parser", DataNode("rest"), DataNode(0.0f)));
    EXPECT_EQ(driver->FirstClip(), hit);
    driver->TriggerClip(DataNode("rest"), 0, true);
    EXPECT_EQ(driver->FirstClip(), rest);
    driver->Exit();
    driver->IgnoreTriggers(false);
    parser->Offer(Message("midi_parser", DataNode("hit"), DataNode(0.0f)));
    EXPECT_EQ(driver->FirstClip(), rest);

    CharDriverMidi* const copy = Reloaded(driver, "copy");
    EXPECT_EQ(copy->Parser(), "parser");
    copy->Enter();
    EXPECT_EQ(copy->FirstClip(), rest);
}

TEST_F(Modifiers, GroupsStrikeWithTheNoteToo) {
    auto* const driver = SetClips(Add<CharDriverMidi>("kick.dmidi"));
    auto* const parser = Add<MsgSource>("parser");
    CharClip *soft = ClipInSet("soft", 4), *hard = ClipInSet("hard", 4), *rest = ClipInSet("rest", 0);
    auto* const group = new CharClipGroup;
    group->SetName("hits", driver->GetClips());
    hard->SetFlags(2);
    for (CharClip* const clip : {soft, hard}) group->AddClip(clip);
    driver->SetParser("parser");
    Run("{kick.dmidi set_inactive_clip_name 'rest'}");
    Run("{kick.dmidi midi_parser_group 'hits' 0}");
    EXPECT_EQ(driver->FirstClip(), rest) << "whoever doesn't play, rests";
    driver->Enter();
    Run("{kick.dmidi midi_parser_flags 2}");
    for (int i = 0; i < 2; ++i) {
        parser->Offer(Message("midi_parser_group", DataNode("hits"), 0.0f));
        EXPECT_EQ(driver->FirstClip(), hard);
    }
}

// ---- Mirrors

TEST_F(Modifiers, MirrorOneSideToTheOther) {
    auto *left = Add<CharServoBone>("left"), *right = Add<CharServoBone>("right");
    left->AddBones(
        std::vector<CharBones::Bone>{{"bone_L.quat"}, {"bone_root.pos"}, {"bone_L.rotz"}, {"bone_kept.pos"}});
    auto* const mirror = Add<CharMirror>("mirror");
    const DataArrayPtr type(
        DataReadString("(both (mappings (bone_L.quat bone_R.quat mirror_x) (bone_root.pos "
                       "bone_root.pos x) (bone_L.rotz bone_R.rotz x) (bone_kept.pos bone_gone.pos)))",
                       ScriptTrust::kDisc));
    mirror->SetTypeDef(type->Array(0));
    mirror->SetServo(left);
    mirror->SetMirrorServo(right);
    right->AddBones(
        std::vector<CharBones::Bone>{{"bone_R.quat"}, {"bone_root.pos"}, {"bone_R.rotz"}}); // later
    Value<Yrn::Quat>(*right, "bone_R.quat") = {0.1f, 0.2f, 0.3f, 0.4f};
    Value<Vector3>(*right, "bone_root.pos") = {4, 5, 6};
    Value<float>(*right, "bone_R.rotz") = 0.5f;
    Value<Vector3>(*left, "bone_kept.pos") = {1, 1, 1};
    mirror->Poll();
    EXPECT_EQ(Value<Yrn::Quat>(*left, "bone_L.quat"), Yrn::Quat(0.3f, 0.4f, 0.1f, 0.2f));
    EXPECT_EQ(Value<Vector3>(*left, "bone_root.pos"), Vector3(-4, 5, 6));
    EXPECT_EQ(Value<float>(*left, "bone_L.rotz"), 0.5f);
    EXPECT_EQ(Value<Vector3>(*left, "bone_kept.pos"), Vector3(1, 1, 1)) << "it has no counterpart";
    mirror->SetWeight(0);
    Value<float>(*left, "bone_L.rotz") = 2;
    mirror->Poll();
    EXPECT_EQ(Value<float>(*left, "bone_L.rotz"), 2);
    mirror->SetTypeDef(nullptr);
}

// ---- Walks

// Five clips of four beats, which go two units a beat, along a path with a corner.
TEST_F(Modifiers, WalksArriveAtTheirGoal) {
    Yrn::Object::Register<RndTransformable>();
    auto* const figure = Add<Character>("figure");
    const auto part = [&]<class T>(T* object, const char* name) {
        object->SetName(name, figure);
        return object;
    };
    part(new RndTransformable, "bone_pelvis.trans")->SetTransParent(figure, false);
    auto* const servo = part(new CharServoBone, "body.servo");
    auto* const driver = part(new CharDriver, "main.drv");
    auto* const walk = part(new CharWalk, "walk");
    driver->SetBones(servo);
    CharWalk::Plan plan;
    for (int i = 0; i < 6; ++i) {
        CharClipSamples* const clip = AddClip(std::to_string(i).c_str(), 5, 0, 0);
        clip->Full().Set({{"bone_facing.pos"}, {"bone_facing.rotz"}, {"bone_pelvis.pos"}}, 2,
                         CharBones::kCompressionOff);
        Place(clip->Full(), "bone_facing.pos", 1, {0, 10, 0});
        clip->SyncFacing();
        clip->SetBlendWidth(1);
        clip->StuffBones(*servo);
        plan.clips.push_back({ObjectId(clip), 0, 4});
    }
    figure->SyncObjects();
    figure->Enter();
    auto* const mark = Add<Waypoint>("mark");
    plan.points = {{0, 0, 0}, {0, 25, 0}, {12, 45, 0}};
    plan.goal = plan.points.back();
    plan.goalHeading = -0.54f;
    plan.waypoint = mark;
    CharClip* const stand = AddClip("stand", 4, 0, 0);
    stand->SetBlendWidth(1);
    walk->Start(plan);
    EXPECT_TRUE(walk->Walking());
    float furthest = 0;
    for (int frame = 0; frame < 400 && walk->Walking(); ++frame) {
        Pass(0.1f);
        figure->Poll();
        furthest = std::max(furthest, figure->WorldXfm().v.x);
        if (driver->FirstPlayingClip()->Name() == std::string("5"))
            driver->Play(stand, CharClip::kBlendAtLastNode);
    }
    EXPECT_FALSE(walk->Walking());
    EXPECT_EQ(servo->Regulated(), mark);
    EXPECT_LT(Distance(figure->WorldXfm().v, plan.goal), 8);
    EXPECT_LT(furthest, 20) << "it keeps to its path";

    // Where a walk is broken off, the clip that goes on is the last one.
    walk->Start(plan);
    const auto waits = [&] { return driver->FirstClip() != driver->FirstPlayingClip(); };
    for (int frame = 0; frame < 400 && !waits(); ++frame) {
        Pass(0.1f);
        figure->Poll();
    }
    ASSERT_TRUE(waits());
    CharClip* const playing = driver->FirstPlayingClip();
    walk->Enter();
    EXPECT_FALSE(walk->Walking());
    EXPECT_EQ(driver->FirstClip(), playing);
}

// ---- Merging skeletons, and meshes as they were

TEST_F(Modifiers, SkeletonsGainEachOthersChannels) {
    ObjectDir from;
    from.SetName("from", &from);
    auto *source = new CharBone, *bone = Add<CharBone>("bone_arm.mesh");
    source->SetName("bone_arm.mesh", &from);
    source->AddScaleContext(2);
    source->AddRotation(CharBones::kChannelQuat, 2);
    CharUtlMergeBones(&from, &dir, 4);
    EXPECT_EQ(bone->ScaleContext(), 4);
    EXPECT_EQ(bone->PositionContext(), 0);
    EXPECT_EQ(bone->Rotation(), CharBones::kChannelQuat);
    source->AddRotation(CharBones::kChannelRotZ, 2);
    CharUtlMergeBones(&from, &dir, 8);
    EXPECT_EQ(bone->Rotation(), CharBones::kChannelQuat) << "it has a rotation of another kind";
    EXPECT_EQ(bone->RotationContext(), 4);
    from.DeleteObjects();
}

TEST_F(Modifiers, BentMeshesCanBeBentAnew) {
    auto *owner = Add<RndMesh>("owner"), *sharer = Add<RndMesh>("sharer");
    owner->SetNumVerts(3);
    owner->SetNumFaces(2);
    sharer->SetGeomOwner(owner);
    {
        MeshCacheMgr cache;
        cache.SyncMesh(owner, RndMesh::kSyncPos | RndMesh::kSyncFaces | RndMesh::kSyncKeepPatches);
        owner->Verts(1).pos = Vector3(1, 1, 1);
        cache.SyncMesh(sharer, RndMesh::kSyncPos);
        owner->Verts(1).pos = Vector3(2, 2, 2);
        owner->SetNumFaces(1);
        EXPECT_TRUE(cache.HasMesh(sharer));
    }
    EXPECT_EQ(owner->AllVerts()[1].pos.x, 0);
    EXPECT_EQ(owner->AllFaces().size(), 2u);
}

} // namespace
