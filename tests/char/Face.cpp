// Faces that sing in song time, blink and look about.
#include "char/CharEyes.h"
#include "char/CharLipSyncDriver.h"
#include "core/MakeString.h"
#include "core/Rand.h"
#include "core/Trig.h"
#include "tests/char/Band.h"

namespace {

using Key = CharLipSync::Key;

class Face : public Band {
protected:
    // A jaw at rest, and clips that open it and shut the lids.
    void SetUp() override {
        Band::SetUp();
        jaw = Add<RndTransformable>("bone_jaw.trans");
        jaw->SetLocalPos({0, 0, 3});
        clips = Add<CharClipSet>("face.clips");
        for (const auto& [name, z] :
             {std::pair("Base", 3.0f), std::pair("open", -1.0f), std::pair("wide", -0.5f),
              std::pair("Blink", 0.0f), std::pair("smile", 0.25f)})
            AddPose(name, z);
        servo = Add<CharFaceServo>("face.servo");
        Run("{face.servo set clips face.clips}");
        servo->AddBones(std::vector<CharBones::Bone>{{"bone_jaw.pos"}});
        servo->SetProperty("blink_clip_left", clips->FindObject("Blink"));
        track = Add<CharLipSync>("lead.lipsync");
        driver = Add<CharLipSyncDriver>("song.lipdrv");
        Run("{song.lipdrv set bones face.servo}"), Run("{song.lipdrv set clips face.clips}");
        Run("{song.lipdrv set lipsync lead.lipsync}");
    }
    CharClipSamples* AddPose(const char* name, float z) {
        auto* const clip = new CharClipSamples;
        clip->SetName(name, clips);
        clip->One().Set({{"bone_jaw.pos"}}, 1, CharBones::kCompressionOff);
        Place(clip->One(), "bone_jaw.pos", 0, {0, 0, z});
        return clip;
    }
    void Sing(std::initializer_list<std::vector<Key>> frames) {
        track->Clear({"open", "wide"});
        for (const std::vector<Key>& keys : frames) track->AddFrame(keys);
        driver->Enter();
    }
    float JawAt(float seconds) {
        TheTaskMgr.SetSecondsAndBeat(seconds, 2 * seconds, false);
        driver->Poll();
        servo->Poll();
        return jaw->LocalXfm().v.z;
    }

    RndTransformable* jaw;
    CharClipSet* clips;
    CharFaceServo* servo;
    CharLipSync* track;
    CharLipSyncDriver* driver;
};

constexpr float kFrame = 1.0f / 30;

TEST_F(Face, TheMouthFollowsItsTrack) {
    Sing({{}, {{0, 0}}, {{0, 255}}, {{0, 255}}, {{0, 0}}, {{0, 0}}});
    const std::pair<float, float> expected[] = {{0, 3},    {1.5f, 2.5f}, {2, 2}, {2.7f, 2}, {3.25f, 2.25f},
                                                {4.5f, 3}, {100, 3},     {2, 2}, // back in time
                                                {-5, 3}};
    for (const auto& [frame, z] : expected) EXPECT_NEAR(JawAt(frame * kFrame), z, 0.01f) << frame;
}

TEST_F(Face, DamagedTracksAreRefused) {
    Sing({{}, {{0, 9}, {1, 8}}, {{1, 7}}});
    EXPECT_EQ(Reloaded(track, "copy.lipsync")->Frame(1).size(), 2u);
    const auto load = [&](std::vector<uint8_t> data, int frames) {
        MemStream stream(kBigEndian);
        stream << 0;
        WriteObjectRecord(stream);
        stream << std::vector<String>{"open"} << frames << data;
        stream.Seek(0, BinStream::kSeekBegin);
        CharLipSync loaded;
        loaded.Load(stream);
        return !stream.Fail() && loaded.NumFrames() == frames;
    };
    EXPECT_TRUE(load({0, 1, 0, 255}, 2));
    EXPECT_FALSE(load({0, 1, 1, 255}, 2)); // there is no second viseme
    EXPECT_FALSE(load({0, 2, 0, 255}, 2)); // the frame ends early
    EXPECT_FALSE(load({0, 0}, 2'000'000'000));
}

TEST_F(Face, ExpressionsHideOrJoinWhatIsSung) {
    Sing({{}, {{0, 255}}, {{0, 255}}});
    CharClip* const smile = driver->FindOverrideClip("smile");
    const auto face = CharLipSyncDriver::kOverrideFace;
    driver->SetOverrideClip(face, CharLipSyncDriver::kOverrideClipA, smile);
    driver->SetOverrideClipWeight(face, 1);
    EXPECT_NEAR(JawAt(2 * kFrame), 3.25f, 1e-3f);
    for (const auto clip : {CharLipSyncDriver::kOverrideClipA, CharLipSyncDriver::kOverrideClipB})
        driver->SetApplyOverrideAdditively(face, clip, true);
    EXPECT_NEAR(JawAt(2 * kFrame), 2.25f, 1e-3f);
    driver->SetOverrideClipWeight(face, 7); // more than all
    EXPECT_NEAR(JawAt(2 * kFrame), 2.25f, 1e-3f);

    driver->Enter(); // forgets expressions
    EXPECT_NEAR(JawAt(2 * kFrame), 2, 1e-3f);
    Run("{song.lipdrv set_brow_visemes (open)}");
    driver->SetOverrideClipWeight(CharLipSyncDriver::kOverrideBrow, 0.75f);
    EXPECT_NEAR(JawAt(2 * kFrame), 2.75f, 1e-3f);

    EXPECT_EQ(
        driver->GetOverrideClip(CharLipSyncDriver::OverrideClipSlot(9), CharLipSyncDriver::kOverrideClipA),
        nullptr);
    for (const auto& [option, name, additive] :
         {std::tuple("ADD_smile", "smile", true), std::tuple("BLEND_smile", "smile", false),
          std::tuple("smile_ADD_", "smile_ADD_", false), std::tuple("ADD_", "", true)}) {
        String found;
        bool adds;
        CharLipSyncDriver::ParseOverrideClipString(option, found, adds);
        EXPECT_STREQ(found.c_str(), name);
        EXPECT_EQ(adds, additive);
    }
}

// The whole face's was part of the record.
TEST_F(Face, OldRecordsHadAnExpression) {
    const auto face = CharLipSyncDriver::kOverrideFace;
    const auto a = CharLipSyncDriver::kOverrideClipA, b = CharLipSyncDriver::kOverrideClipB;
    for (const int revision : {2, 3, 4, 5, 6, 7}) {
        SCOPED_TRACE(revision);
        MemStream stream(kBigEndian);
        Record record(stream, Record::kSave);
        stream << revision;
        WriteObjectRecord(stream);
        driver->CharWeightable::SyncRecord(record);
        stream << "face.servo"
               << "face.clips"
               << "lead.lipsync"
               << "open" << 0.5f;
        if (revision > 2) stream << "smile";
        if (revision > 6) stream << "wide";
        if (revision == 3 || revision == 4) stream << 0;
        if (revision > 2) stream << "face.clips";
        if (revision > 3) stream << true;
        if (revision > 6) stream << false;
        if (revision > 5) stream << 0.75f;
        if (revision > 6) stream << 0.25f;
        const auto* const old = Loaded<CharLipSyncDriver>(stream, "old.lipdrv");
        EXPECT_EQ(old->GetOverrideClip(face, a), revision > 2 ? driver->FindOverrideClip("smile") : nullptr);
        EXPECT_EQ(old->GetOverrideClip(face, b), revision > 6 ? driver->FindOverrideClip("wide") : nullptr);
        EXPECT_EQ(old->GetApplyOverrideAdditively(face, a), revision > 3);
        EXPECT_FALSE(old->GetApplyOverrideAdditively(face, b));
        EXPECT_EQ(old->GetOverrideClipWeight(face), revision > 5 ? 0.75f : 0);
        EXPECT_EQ(old->GetOverrideClipBalance(face), revision > 6 ? 0.25f : 1);
    }
}

TEST_F(Face, AnotherMayMouthTheSong) {
    Sing({{}, {{0, 255}}, {{0, 255}}});
    auto* const friendly = Add<CharLipSyncDriver>("friend.lipdrv");
    auto* const quiet = Add<CharLipSync>("quiet.lipsync");
    quiet->Clear({});
    Run("{friend.lipdrv set bones face.servo}"), Run("{friend.lipdrv set clips face.clips}");
    Run("{friend.lipdrv set lipsync quiet.lipsync}"), Run("{friend.lipdrv set song_owner song.lipdrv}");
    friendly->Enter();
    TheTaskMgr.SetSecondsAndBeat(2 * kFrame, 0, false);
    friendly->Poll();
    servo->Poll();
    EXPECT_NEAR(jaw->LocalXfm().v.z, 2, 1e-3f);
    delete track; // the song ends before the figures do
    friendly->Poll();
    driver->Poll();
}

TEST_F(Face, BlinksNeverAddUpToMoreThanOne) {
    auto* const blink = clips->TryFind<CharClip>("Blink");
    servo->ScaleAdd(blink, 0.7f, 0, 0);
    servo->ScaleAdd(blink, 0.7f, 0, 0);
    EXPECT_EQ(servo->BlinkWeightLeft(), 1);
    servo->Poll();
    EXPECT_EQ(servo->BlinkWeightLeft(), 1); // of the frame just shown
    servo->Poll();                          // in which nobody sang
    EXPECT_EQ(servo->BlinkWeightLeft(), 0);
}

// ---- Eyes

class Eyes : public Face {
protected:
    // A figure at the origin that looks along y.
    void SetUp() override {
        Face::SetUp();
        SeedRand(1);
        head = Add<RndTransformable>("head");
        head->SetLocalPos({0, 0, 66});
        eye = Add<RndTransformable>("eye");
        eye->SetTransParent(head, false);
        Add<RndTransformable>("goal");
        Add<CharLookAt>("eye.lookat");
        Run("{eye.lookat set pivot eye}"), Run("{eye.lookat set target goal}");
        eyes = Add<CharEyes>("CharEyes.eyes");
        Run("{CharEyes.eyes insert (eyes 0) ''}"), Run("{CharEyes.eyes set (eyes 0 eye) eye.lookat}");
        Run("{CharEyes.eyes set face_servo face.servo}");
        eyes->Enter();
    }
    CharInterest* AddInterest(const char* name, const Vector3& at) {
        auto* const interest = Add<CharInterest>(name);
        interest->SetLocalPos(at);
        eyes->AddInterestObject(interest);
        return interest;
    }
    void PassSeconds(float seconds) {
        for (const float end = now + seconds; now < end;) {
            now += 1.0f / 60;
            TheTaskMgr.SetSecondsAndBeat(now, 2 * now, false);
            eyes->Poll();
            servo->Poll();
        }
    }
    float Yaw() const { return std::atan2(eye->WorldXfm().m.y.x, eye->WorldXfm().m.y.y) * kDegreesPerRadian; }

    float now = 0;
    RndTransformable *head, *eye;
    CharEyes* eyes;
};

TEST_F(Eyes, TheyLookAtWhatInterestsThem) {
    CharInterest* const ahead = AddInterest("ahead", {20, 200, 66});
    AddInterest("behind", {0, -200, 66});
    PassSeconds(2);
    EXPECT_EQ(eyes->GetCurrentInterest(), ahead);
    EXPECT_NEAR(Yaw(), 5.7f, 3);
    delete ahead;
    PassSeconds(2);
    EXPECT_NE(eyes->GetCurrentInterest(), ahead);
}

TEST_F(Eyes, AFocusWinsOnceItIsInView) {
    AddInterest("ahead", {20, 200, 66});
    auto* const forced = Add<CharInterest>("forced");
    forced->SetLocalPos({-30, 200, 66});
    EXPECT_TRUE(eyes->SetFocusInterest(forced, 2));
    EXPECT_FALSE(eyes->SetFocusInterest(nullptr, 1));
    PassSeconds(1);
    EXPECT_NEAR(Yaw(), -8.5f, 3);
    EXPECT_TRUE(eyes->SetFocusInterest(nullptr, 2));
}

TEST_F(Eyes, TheyGoAheadOfAHeadThatBeginsToTurn) {
    AddInterest("ahead", {20, 200, 66});
    auto* const forced = Add<CharInterest>("forced");
    forced->SetLocalPos({-200, 20, 66}); // out of view
    auto* const turn = Add<CharLookAt>("head.lookat");
    turn->SetWeight(0.2f);
    Run("{CharEyes.eyes set head_lookat head.lookat}");
    PassSeconds(0.1f);
    eyes->SetFocusInterest(forced, 2);
    PassSeconds(1);
    EXPECT_NEAR(Yaw(), 5.7f, 3);
    turn->SetWeight(0.3f);
    PassSeconds(0.5f);
    EXPECT_LT(Yaw(), -15);
}

TEST_F(Eyes, AFarJumpIsHiddenByABlink) {
    AddInterest("left", {-70, 200, 66})->SetProperty("max_view_angle", 60.0f);
    PassSeconds(3);
    auto* const right = Add<CharInterest>("right");
    right->SetProperty("max_view_angle", 60.0f);
    right->SetLocalPos({70, 200, 66});
    eyes->SetFocusInterest(right, 0);
    float before = Yaw(), jump = 0, shutAtJump = 0, most = 0;
    for (int frame = 0; frame < 40; ++frame) {
        PassSeconds(0.01f);
        // The blink's clip moves the jaw in this face, by nothing: the weight itself tells.
        const float weight = servo->ProceduralBlinkWeight();
        most = std::max(most, weight);
        if (std::fabs(Yaw() - before) > jump) {
            jump = std::fabs(Yaw() - before);
            shutAtJump = weight;
        }
        before = Yaw();
    }
    EXPECT_GT(jump, 20);
    EXPECT_GT(shutAtJump, 0.6f);
    EXPECT_GT(most, 0.9f);
    EXPECT_EQ(servo->ProceduralBlinkWeight(), 0);
}

TEST_F(Eyes, AnEntryWithoutObjectIsPassedOver) {
    Run("{CharEyes.eyes insert (eyes 0) ''}");
    Run("{CharEyes.eyes insert (interests 0) ''}");
    PassSeconds(1);
    CharEyes* const loaded = Reloaded(eyes, "copy.eyes");
    loaded->Poll();
}

TEST_F(Eyes, ALookKeepsToItsLimitsAndItsPace) {
    auto* const look = Add<CharLookAt>("head.lookat");
    RndTransformable* const base = Add<RndTransformable>("base");
    // In the space above a pivot z is yaw and x is pitch.
    base->SetLocalRot({0, 0, 1, 0, 1, 0, -1, 0, 0});
    auto* const pivot = Add<RndTransformable>("pivot");
    pivot->SetTransParent(base, false);
    auto* const target = Add<RndTransformable>("there");
    for (const char* line : {"pivot pivot", "target there", "min_yaw -45.0", "max_yaw 45.0",
                             "min_pitch -30.0", "max_pitch 30.0"})
        Run(MakeString("{head.lookat set %s}", line));
    const auto yaw = [&] {
        return std::atan2(-pivot->WorldXfm().m.y.x, pivot->WorldXfm().m.y.y) * kDegreesPerRadian;
    };
    const auto turnTo = [&](const Vector3& place) {
        pivot->SetLocalRot({});
        target->SetLocalPos(place);
        PassSeconds(0.01f);
        look->Poll();
        return yaw();
    };
    EXPECT_NEAR(turnTo({-30, 100, 0}), 16.7f, 0.1f);
    EXPECT_FALSE(look->Clamped());
    EXPECT_LE(turnTo({-100, 10, 0}), 45.5f);
    EXPECT_TRUE(look->Clamped());
    EXPECT_TRUE(std::isfinite(turnTo({0, 0, 100})));

    look->Enter();
    Run("{head.lookat set half_time 0.1}");
    EXPECT_NEAR(turnTo({0, 100, 0}), 0, 0.1f);
    EXPECT_NEAR(turnTo({-30, 100, 0}), 16.7f / 7, 0.3f); // a seventh of the way in a sixtieth of a second
}

TEST_F(Eyes, CategoriesAreKnownByBitAndName) {
    auto* const interest = Add<CharInterest>("thing");
    DataSetMacro("kSinger", DataArrayPtr{DataNode(4)});
    Run("{thing set category_flags 6}");
    EXPECT_EQ(Run("{thing get (category_flags BIT_kSinger)}").Int(), 1);
    Run("{thing set (category_flags BIT_kSinger) 0}");
    EXPECT_EQ(interest->CategoryFlags(), 2);
    EXPECT_TRUE(interest->IsMatchingFilterFlags(3));
    EXPECT_FALSE(interest->IsMatchingFilterFlags(4));
    DataSetMacro("kSinger", nullptr);
}

} // namespace
