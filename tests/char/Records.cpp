// The classes of figures by name, and records that older versions wrote.
#include "char/Char.h"
#include "char/CharClipSet.h"
#include "char/CharEyes.h"
#include "char/Character.h"
#include "char/OutfitCoordinator.h"
#include "core/MakeString.h"
#include "render/Mesh.h"
#include "tests/char/Band.h"

namespace {

class Records : public Band {
protected:
    void SetUp() override {
        Band::SetUp();
        Yrn::Object::Register<RndTransformable>();
        CharRegister();
    }
    void TearDown() override {
        CharTerminate();
        delete std::exchange(TheOutfitCoordinator, nullptr);
        Band::TearDown();
    }
};

TEST_F(Records, EveryClassIsMadeByNameAndReadsWhatItWrote) {
    for (const char* name : {"Character",
                             "CharBonesObject",
                             "CharBoneOffset",
                             "CharBlendBone",
                             "CharBone",
                             "CharBonesBlender",
                             "CharClipSet",
                             "CharClipGroup",
                             "CharCollide",
                             "CharCuff",
                             "CharDriver",
                             "CharDriverMidi",
                             "CharEyes",
                             "CharInterest",
                             "CharEyeDartRuleset",
                             "CharFaceServo",
                             "CharForeTwist",
                             "CharHair",
                             "CharIKFoot",
                             "CharIKHand",
                             "CharIKHead",
                             "CharIKMidi",
                             "CharIKRod",
                             "CharIKScale",
                             "CharLipSync",
                             "CharLipSyncDriver",
                             "CharLookAt",
                             "CharMirror",
                             "CharNeckTwist",
                             "CharPollGroup",
                             "CharPosConstraint",
                             "CharServoBone",
                             "CharSleeve",
                             "CharTransCopy",
                             "CharUpperTwist",
                             "CharWalk",
                             "CharWeightable",
                             "CharWeightSetter",
                             "OutfitLoader",
                             "CharGuitarString",
                             "CollideablePercussion",
                             "CollideableMidiOverride",
                             "CharClipSamples",
                             "CharMeshHide",
                             "Waypoint",
                             "CharBoneDir",
                             "ColorPalette",
                             "OutfitConfig",
                             "LayerDir",
                             "PatchRenderer",
                             "CompositeCharacter"}) {
        SCOPED_TRACE(name);
        Yrn::Object *const written = Yrn::Object::NewObject(name), *const read = Yrn::Object::NewObject(name);
        ASSERT_TRUE(written && read);
        EXPECT_EQ(written->ClassName(), name);
        written->SetName("written", &dir);
        read->SetName("read", &dir);
        MemStream stream(kBigEndian);
        written->Save(stream);
        stream.Seek(0, BinStream::kSeekBegin);
        read->Load(stream);
        EXPECT_FALSE(stream.Fail());
        EXPECT_TRUE(stream.Eof());
        read->Copy(written, Yrn::Object::kCopyFull);
        delete written;
        delete read;
    }
}

// ---- Figures of former days

class OldFigures : public Records {
protected:
    // A figure at the head of its file reads what there is.
    std::unique_ptr<Character> Read(MemStream& stream) {
        auto figure = std::make_unique<Character>();
        figure->SetName("figure", figure.get());
        (new RndGroup)->SetName("near.grp", figure.get());
        (new RndMesh)->SetName("arm.mesh", figure.get());
        stream.Seek(0, BinStream::kSeekBegin);
        figure->Load(stream);
        EXPECT_FALSE(stream.Fail());
        EXPECT_TRUE(stream.Eof());
        return figure;
    }
};

// Sizes were counted in the figure's radius, and levels came in sets.
TEST_F(OldFigures, SizesWereCountedInTheirRadius) {
    MemStream stream(kBigEndian);
    RndDir scene;
    scene.SetSphere({{0, 0, 3}, 2});
    stream << 7;
    scene.Save(stream);
    stream << 1 << 1 << 0.5f << "near.grp";
    stream << "" << true << "nobody";
    const auto figure = Read(stream);
    ASSERT_EQ(figure->Lods().size(), 1u);
    EXPECT_FLOAT_EQ(figure->Lods()[0].screenSize, 0.25f);
    EXPECT_STREQ(figure->Lods()[0].group->Name(), "near.grp");
    EXPECT_EQ(figure->SphereBase(), figure.get());
    EXPECT_EQ(figure->Bounding().radius, 2);
}

// Levels listed what they draw.
TEST_F(OldFigures, TheOldestHadNoGroups) {
    MemStream stream(kBigEndian);
    stream << 1 << 5;
    RndDir place;
    Record record(stream, Record::kSave);
    place.RndTransformable::SyncRecord(record);
    place.RndDrawable::SyncRecord(record);
    ObjectDir().Save(stream);
    stream << ""; // no environment
    stream << 1 << 1 << 0.75f << 2 << "arm.mesh"
           << "leg.mesh"; // one set of one level
    const auto figure = Read(stream);
    ASSERT_EQ(figure->Lods().size(), 1u);
    EXPECT_FLOAT_EQ(figure->Lods()[0].screenSize, 1);
    EXPECT_STREQ(figure->Lods()[0].group->Name(), "lod0.grp");
    EXPECT_EQ(figure->Lods()[0].group->Objects().size(), 1);
}

// ---- Eyes and clips of former days

TEST_F(Records, EyesOfEveryRevisionAreRead) {
    for (const char* const name : {"left.lookat", "right.lookat", "head.lookat"}) Add<CharLookAt>(name);
    for (const char* const name : {"upper", "lower", "view"}) Add<RndTransformable>(name);
    Add<CharInterest>("crowd");
    Add<CharFaceServo>("face");
    Add<CharWeightSetter>("camera");
    for (int revision = 0; revision <= 17; ++revision) {
        SCOPED_TRACE(revision);
        MemStream stream(kBigEndian);
        stream << revision;
        WriteObjectRecord(stream);
        Record record(stream, Record::kSave);
        if (revision > 5) CharWeightable().SyncRecord(record);
        stream << 3;
        for (const char* const name : {"gone.lookat", "left.lookat", "right.lookat"}) {
            stream << name;
            if (revision > 4) stream << "upper";
            if (revision > 6) stream << "lower";
        }
        if (revision == 3 || revision == 4) stream << "head";
        if (revision > 8)
            stream << 1 << "crowd";
        else if (revision > 3)
            stream << 2 << "here" << 1 << "there" << 2;
        if (revision > 4) stream << "face";
        if (revision > 7) stream << "camera";
        if (revision > 9) stream << 5;
        if (revision > 10) stream << "view";
        if (revision > 11) stream << "head.lookat";
        if (revision > 12) stream << 30.0f;
        if (revision > 13) stream << 20.0f;
        if (revision > 14) stream << 1.0f << 2.0f << 3.0f << 4.0f << 5.0f << 6.0f;
        if (revision > 15) stream << 7.0f << 8.0f;
        if (revision > 16) stream << true;

        auto* const eyes = Loaded<CharEyes>(stream, "eyes");
        const auto name = [&](const char* property) {
            const Yrn::Object* const named = Run(MakeString("{eyes get %s}", property)).GetObj();
            return std::string(named ? named->Name() : "");
        };
        // Eyes were look-ats alone once, and only those that were there counted.
        const bool hasLids = revision > 4;
        EXPECT_EQ(eyes->PropertySize(DataArrayPtr(Symbol("eyes"))), hasLids ? 3 : 2);
        EXPECT_EQ(name(hasLids ? "(eyes 1 eye)" : "(eyes 0 eye)"), "left.lookat");
        EXPECT_EQ(name("(eyes 1 upper_lid)"), hasLids ? "upper" : "");
        EXPECT_EQ(name("(eyes 1 lower_lid)"), revision > 6 ? "lower" : "");
        EXPECT_EQ(eyes->PropertySize(DataArrayPtr(Symbol("interests"))), revision > 8 ? 1 : 0);
        EXPECT_EQ(name("face_servo"), revision > 4 ? "face" : "");
        EXPECT_EQ(name("camera_weight"), revision > 7 ? "camera" : "");
        EXPECT_EQ(name("view_direction"), revision > 10 ? "view" : "");
        EXPECT_EQ(name("head_lookat"), revision > 11 ? "head.lookat" : "");
        EXPECT_FLOAT_EQ(Run("{eyes get max_extrapolation}").Float(), revision > 12 ? 30 : 58.5f);
        EXPECT_EQ(eyes->mMinTargetDist, revision > 13 ? 20 : 35);
        EXPECT_EQ(eyes->mTuning.lowerLidGainNegY, revision > 14 ? 6 : 0);
        EXPECT_EQ(eyes->mTuning.interestSideCorrection, revision > 15 ? 8 : 0);
        EXPECT_EQ(eyes->mTuning.scaleHeightWithDistance, revision > 16);
    }
}

// A set that heads its file ends with settings that nobody needs any more: all of them are read over.
TEST_F(Records, SetsOfClipsOfEveryRevisionAreReadToTheirEnd) {
    const auto paths = [](BinStream& stream, int count) {
        stream << count;
        for (int i = 0; i < count; ++i) stream << "clips/walk.tolv";
    };
    for (int revision = 0; revision <= 25; ++revision) {
        SCOPED_TRACE(revision);
        CharClipSet set;
        set.SetName("set", &set);
        for (const char* const name : {"walk", "wave"}) (new CharClipSamples)->SetName(name, &set);
        MemStream stream(kBigEndian);
        stream << revision;
        ObjectDir().Save(stream);
        if (revision < 17) stream << 1 << 2;
        if (revision == 15 || revision == 16) stream << 3;
        if (revision < 9) stream << "figure.tolv";
        if (revision < 6) stream << "text";
        if (revision < 7) stream << 4;
        if (revision < 24) stream << "walk" << 5 << 6 << "wave" << 7 << 8;
        if (revision > 13 && revision < 24) stream << true;
        if (revision > 18 && revision < 24) stream << true;
        if (revision < 14) paths(stream, 3);
        if (revision > 4 && revision < 24) {
            paths(stream, 1);
            paths(stream, 2);
            stream << true;
        }
        if (revision > 9 && revision < 24) stream << "kind" << 9;
        if (revision == 11) stream << true;
        if (revision > 17)
            stream << "figure.tolv"
                   << "walk";
        if (revision > 19) stream << 10;
        if (revision > 20) stream << 11;
        if (revision > 21) stream << true;
        if (revision > 22) stream << "wave";
        if (revision > 24) stream << 0.5f;
        stream.Seek(0, BinStream::kSeekBegin);
        set.Load(stream);
        EXPECT_FALSE(stream.Fail());
        EXPECT_TRUE(stream.Eof());
        EXPECT_TRUE(set.FindClip("walk"));
    }
}

} // namespace
