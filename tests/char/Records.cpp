// The classes of figures by name, and records that older versions wrote.
#include "char/Char.h"
#include "char/Character.h"
#include "char/OutfitCoordinator.h"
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
    for (const char* name :
         {"Character", "CharBonesObject", "CharBoneOffset", "CharBlendBone", "CharBone", "CharBonesBlender",
          "CharClipSet", "CharClipGroup", "CharCollide", "CharCuff", "CharDriver", "CharDriverMidi",
          "CharEyes", "CharInterest", "CharEyeDartRuleset", "CharFaceServo", "CharForeTwist", "CharHair",
          "CharIKFoot", "CharIKHand", "CharIKHead", "CharIKMidi", "CharIKRod", "CharIKScale", "CharLipSync",
          "CharLipSyncDriver", "CharLookAt", "CharMirror", "CharNeckTwist", "CharPollGroup",
          "CharPosConstraint", "CharServoBone", "CharSleeve", "CharTransCopy", "CharUpperTwist", "CharWalk",
          "CharWeightable", "CharWeightSetter", "OutfitLoader", "CharGuitarString", "CollideablePercussion",
          "CollideableMidiOverride", "CharClipSamples", "CharMeshHide", "Waypoint", "CharBoneDir",
          "ColorPalette", "OutfitConfig", "LayerDir", "PatchRenderer", "CompositeCharacter"}) {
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
    stream << "";                                        // no environment
    stream << 1 << 1 << 0.75f << 2 << "arm.mesh" << "leg.mesh"; // one set of one level
    const auto figure = Read(stream);
    ASSERT_EQ(figure->Lods().size(), 1u);
    EXPECT_FLOAT_EQ(figure->Lods()[0].screenSize, 1);
    EXPECT_STREQ(figure->Lods()[0].group->Name(), "lod0.grp");
    EXPECT_EQ(figure->Lods()[0].group->Objects().size(), 1);
}

} // namespace
