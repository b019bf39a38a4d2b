// Skeletons, which all figures share, and the marks that tools draw around figures.
#include "char/CharBone.h"
#include "char/CharBoneDir.h"
#include "char/CharCollide.h"
#include "char/CharCuff.h"
#include "char/CharEyeDartRuleset.h"
#include "char/CharInterest.h"
#include "char/CharUtl.h"
#include "char/ClipPredict.h"
#include "core/Config.h"
#include "core/DirLoader.h"
#include "core/MakeString.h"
#include "render/Cam.h"
#include "render/Graph.h"
#include "render/Rnd.h"
#include "tests/TempFolder.h"
#include "tests/char/Band.h"

namespace {

class Skeletons : public Band {
protected:
    void SetUp() override {
        Band::SetUp();
        skeleton.SetName("figure.bones", &skeleton);
    }
    void TearDown() override {
        skeleton.DeleteObjects();
        Band::TearDown();
    }
    CharBone* Bone(const char* name) {
        auto* const bone = new CharBone;
        bone->SetName(name, &skeleton);
        return bone;
    }
    std::string List(const char* property) {
        std::string names;
        const int size = skeleton.PropertySize(DataArrayPtr(Symbol(property)));
        for (int i = 0; i < size; ++i) {
            const DataNode name = *skeleton.Property(DataArrayPtr(Symbol(property), i));
            names += std::string(name.Type() == kDataObject ? name.GetObj()->Name() : name.Str()) + " ";
        }
        return names;
    }
    CharBoneDir skeleton;
};

TEST_F(Skeletons, ShowWhatAContextUses) {
    CharBone *hip = Bone("bone_hip.mesh"), *arm = Bone("bone_arm.mesh"), *tip = Bone("bone_tip.mesh");
    hip->AddPositionContext(1);
    hip->AddRotation(CharBones::kChannelQuat, 2);
    arm->AddRotation(CharBones::kChannelRotZ, 3);
    arm->SetTransParent(hip, false);
    tip->SetTransParent(arm, false);
    skeleton.SetProperty("move_context", 4);
    for (const auto& [context, bones, channels] :
         {std::tuple(1, "bone_arm.mesh bone_hip.mesh ", "bone_arm.rotz bone_hip.pos "),
          {2, "bone_arm.mesh bone_hip.mesh ", "bone_arm.rotz bone_hip.quat "},
          {4, "", "bone_facing.pos bone_facing.rotz bone_facing_delta.pos bone_facing_delta.rotz "}}) {
        skeleton.SetProperty("filter_context", context);
        EXPECT_EQ(List("filter_bones"), bones);
        EXPECT_EQ(List("filter_names"), channels);
    }
    EXPECT_FALSE(tip->UsedRecurse());
    arm->SetTarget(tip);
    EXPECT_TRUE(tip->UsedRecurse()) << "the arm aims at it";
    hip->ClearContext(3);
    EXPECT_FALSE(hip->Used());
    EXPECT_TRUE(hip->UsedRecurse()) << "the arm hangs on it";
}

// As the types of clips name them that are made for the skeleton.
TEST_F(Skeletons, KnowTheirContexts) {
    const DataArrayPtr config(DataReadString(
        "#define kContextWalk (4)\n"
        "(objects (CharClipSamples (types (run (resource figure.bones kContextWalk))"
        " (walk (resource figure.bones kContextWalk)) (plain (scale 1))"
        " (face (resource figure.bones kContextFace)) (kit (resource kit.bones kContextKit)))))",
        ScriptTrust::kDisc));
    SetSystemConfig(config);
    const auto contexts = [](Yrn::Object* object) {
        std::string names;
        const DataNode answer = object->Send(Message("get_context_flags"));
        for (const DataNode& name : *answer.Array()) names += std::string(name.Str()) + " ";
        return names;
    };
    EXPECT_EQ(contexts(Bone("bone_hip.mesh")), "kContextFace kContextWalk ");
    SetSystemConfig(nullptr);
    EXPECT_EQ(contexts(&skeleton), "kContextFace kContextWalk ");
    EXPECT_EQ(contexts(Add<CharBone>("bone_prop.mesh")), "kV6ContextViseme ");
}

TEST_F(Skeletons, TakeTheBonesOfAFigure) {
    const TempFolder folder;
    TheLoadMgr.Init();
    TheLoadMgr.RegisterFactory("tolv", DirLoader::New);
    for (const auto registerClass :
         {&Yrn::Object::Register<RndDir>, &Yrn::Object::Register<RndCam>,
          &Yrn::Object::Register<RndTransformable>, &Yrn::Object::Register<CharBone>})
        registerClass();
    DirLoader::SetCacheMode(false);
    RndDir figure;
    figure.SetName("figure", &figure);
    RndTransformable* parent = nullptr;
    for (const char* const name : {"bone_hip.mesh", "bone_arm.mesh", "spot_hand.mesh"}) {
        auto* const part = new RndTransformable;
        part->SetName(name, &figure);
        part->SetTransParent(parent, false);
        part->SetLocalPos({1, 2, 3});
        parent = part;
    }
    (new RndCam)->SetName("face.cam", &figure);
    auto* const leg = new CharBone;
    leg->SetName("bone_leg.mesh", &figure);
    leg->AddScaleContext(2);
    ASSERT_TRUE(DirLoader::SaveObjects("figure.tolv", &figure));
    figure.DeleteObjects();

    CharBone* const hip = Bone("bone_hip.mesh");
    hip->AddPositionContext(1);
    skeleton.SetProperty("merge_character", "figure.tolv");
    CharUtlInit();
    Add<CharBone>("bone_leg.trans");
    Run("{char_merge_bones 'figure.tolv' {bone_leg.trans dir} 8}");
    EXPECT_EQ(dir.Find<CharBone>("bone_leg.trans")->ScaleContext(), 8);
    DirLoader::SetCacheMode(true);
    auto* const arm = skeleton.Find<CharBone>("bone_arm.mesh");
    ASSERT_TRUE(arm);
    EXPECT_EQ(arm->TransParent(), hip);
    ExpectNear(arm->WorldXfm().v, {2, 4, 6});
    EXPECT_EQ(hip->PositionContext(), 1);
    for (const char* const name : {"spot_hand.mesh", "face.cam"})
        EXPECT_EQ(skeleton.FindObject(name), nullptr) << name;
}

TEST_F(Skeletons, TellWhereAClipWillBringABone) {
    CharBone *hip = Bone("bone_hip.mesh"), *arm = Bone("bone_arm.mesh");
    hip->AddPositionContext(1);
    arm->SetTransParent(hip, false);
    arm->SetLocalPos({0, 0, 5});
    skeleton.SetProperty("move_context", 1);
    auto* const clip = Add<CharClipSamples>("walk");
    clip->SetEnd(4);
    clip->Full().Set({{"bone_facing.pos"}, {"bone_hip.pos"}}, 2, CharBones::kCompressionOff);
    Place(clip->Full(), "bone_facing.pos", 1, {0, 16, 0});
    Place(clip->Full(), "bone_hip.pos", 1, {8, 0, 0});
    clip->SyncFacing();
    ClipBonePredict predict(&skeleton, 1);
    predict.Predict(*clip, 2);
    ExpectNear(predict.Root().v, {0, 8, 0});
    ExpectNear(predict.BoneXfm("bone_arm").v, {4, 0, 5});
    ExpectNear(predict.BoneXfm("bone_nose").v, {0, 0, 0});
}

// There was one context once.
TEST_F(Skeletons, ReadOldBones) {
    constexpr int kFields = 6 * 4; // behind the records of the bases
    MemStream today(kBigEndian);
    CharBone().Save(today);
    for (const int revision : {1, 6}) {
        MemStream stream(kBigEndian);
        stream << revision;
        stream.Write(today.Buffer() + 4, today.Size() - 4 - kFields);
        stream << true;
        if (revision > 1) stream << false;
        stream << (revision == 1 ? 1 : 2); // the number that a quaternion had
        if (revision == 1) stream << 0;
        if (revision == 6) stream << 0 << "" << 4;
        const auto* const bone = Loaded<CharBone>(stream, "old");
        const int context = revision == 6 ? 4 : 1;
        EXPECT_EQ(bone->PositionContext(), context);
        EXPECT_EQ(bone->ScaleContext(), 0);
        EXPECT_EQ(bone->Rotation(), CharBones::kChannelQuat);
        EXPECT_EQ(bone->RotationContext(), context);
    }
}

// ---- Marks

TEST_F(Skeletons, ToolsSeeHowFarThingsReach) {
    struct Marks : Rnd {
        void DrawLine(const Vector3& a, const Vector3& b, const Yrn::Color&, bool) override {
            for (const Vector3& end : {a, b}) box.GrowToContain(end, lines++ == 0);
        }
        Box box;
        int lines = 0;
    };
    Add<CharCollide>("ball"), Add<CharCollide>("limb"), Add<CharCuff>("cuff"), Add<CharInterest>("face");
    Add<CharEyeDartRuleset>("rules");
    Run("{ball set shape 1}"), Run("{ball set radius 3}");
    Run("{limb set shape 3}"), Run("{limb set radius 2}");
    Run("{limb set min_length -1}"), Run("{limb set max_length 5}");
    Run("{face set dart_ruleset_override rules}"), Run("{rules set max_radius 6}");
    struct Case {
        const char* name;
        Vector3 min, max;
    };
    for (const Case& each :
         {Case{"ball", {-3, -3, -3}, {3, 3, 3}}, Case{"limb", {-3, -2, -2}, {7, 2, 2}},
          Case{"cuff", {-3.5f, -3.5f, -2.9f}, {3.5f, 3.5f, 2}}, Case{"face", {-6, -6, -6}, {6, 6, 6}}}) {
        SCOPED_TRACE(each.name);
        dir.Find<RndTransformable>(each.name)->SetLocalPos({10, 20, 30});
        Marks marks;
        TheRnd = &marks;
        dir.Find<RndHighlightable>(each.name)->Highlight();
        RndGraph::DrawAll();
        TheRnd = nullptr;
        ASSERT_GT(marks.lines, 0);
        Vector3 min, max;
        min = marks.box.min - Vector3(10, 20, 30);
        max = marks.box.max - Vector3(10, 20, 30);
        ExpectNear(min, each.min);
        ExpectNear(max, each.max);
    }
}

} // namespace
