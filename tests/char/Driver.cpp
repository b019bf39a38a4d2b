// How clips are played: what begins when, how they fade into one another, and what their events may do.
#include "char/CharBoneDir.h"
#include "char/CharClipGroup.h"
#include "char/CharDriver.h"
#include "core/DirLoader.h"
#include "tests/TempFolder.h"
#include "tests/char/Band.h"

namespace {

// A driver that plays from a set onto a buffer, both in the scene.
class Driver : public Band {
protected:
    void SetUp() override {
        Band::SetUp();
        Begin();
    }
    void Begin() {
        clips = Add<CharClipSet>("clips");
        bones = Add<CharBonesAlloc>("bones");
        bones->AddBones(std::vector<CharBones::Bone>{{"bone_hip.pos"}});
        driver = Add<CharDriver>("main.drv");
        driver->SetClips(clips);
        driver->SetBones(bones);
        driver->Enter();
    }
    // The hip stands at x all through the clip.
    CharClipSamples* Clip(const char* name, float x, int playFlags = 0, float blendWidth = 0) {
        CharClipSamples* const clip = AddClip(name, 8, x, x);
        clip->SetPlayFlags(playFlags);
        clip->SetBlendWidth(blendWidth);
        clip->SetName(name, clips);
        return clip;
    }
    void Poll(float beats) {
        Pass(beats);
        driver->Poll();
    }
    std::string Stack() {
        std::string names;
        for (const CharClipDriver& entry : driver->Stack()) names += entry.mClip->Name();
        return names;
    }
    // Gives the clips a type whose handlers note their events, and run more.
    void ListenTo(std::initializer_list<CharClip*> heard, const char* more = "") {
        const std::string text =
            std::string("(noisy (name_ '') (enter {set $log {sprint $log [name_] 'in '}}) "
                        "(stomp {set $log {sprint $log 'stomp' $clip.instant ' '}}) "
                        "(exit {set $log {sprint $log [name_] 'out '}} ") +
            more + "))";
        type = DataArrayPtr(DataReadString(text.c_str(), ScriptTrust::kDisc));
        DataVariable("log") = DataNode("");
        for (CharClip* clip : heard) {
            clip->SetTypeDef(type->Array(0));
            clip->SetProperty("name_", DataNode(clip->Name()));
        }
    }
    static std::string Log() { return DataVariable("log").Str(); }

    CharClipSet* clips;
    CharBonesAlloc* bones;
    CharDriver* driver;
    DataArrayPtr type;
};

TEST_F(Driver, FadesAClipInOverAnother) {
    CharClip *a = Clip("a", 1), *b = Clip("b", 3, 0, 2);
    driver->Play(a, 0);
    Poll(1);
    EXPECT_FLOAT_EQ(HipX(*bones), 1) << "alone it is there at once";
    driver->Play(b, CharClip::kBlendNow);
    Poll(1);
    EXPECT_FLOAT_EQ(HipX(*bones), 2) << "halfway";
    EXPECT_EQ(Stack(), "ba");
    Poll(1);
    EXPECT_FLOAT_EQ(HipX(*bones), 3);
    EXPECT_EQ(Stack(), "b");
}

TEST_F(Driver, FadesInFromNothingWhenAskedTo) {
    CharClip* const a = Clip("a", 2, 0, 2);
    for (const float start : {CharDriver::kStackStart, 0.0f}) {
        driver->Clear();
        bones->Zero();
        driver->Play(a, CharClip::kBlendFromZero, start);
        EXPECT_EQ(driver->FirstPlayingClip(), a) << "it has begun";
        Poll(1);
        EXPECT_NEAR(HipX(*bones), 1, 0.001f);
    }
}

TEST_F(Driver, WaitsForThePlaceThatLeadsOver) {
    CharClip *a = Clip("a", 1), *b = Clip("b", 3);
    driver->Play(a, 0);
    Poll(1);
    driver->Play(b, CharClip::kBlendAtLastNode); // a ends at beat 8
    Poll(6.5f);
    EXPECT_EQ(driver->FirstPlayingClip(), a);
    Poll(1);
    EXPECT_EQ(driver->FirstPlayingClip(), b);
    EXPECT_EQ(Stack(), "b");
}

TEST_F(Driver, ANewerWishReplacesWhatHasNotBegun) {
    CharClip *a = Clip("a", 1), *b = Clip("b", 2), *c = Clip("c", 3);
    ListenTo({a, b, c});
    driver->Play(a, 0);
    Poll(1);
    driver->Play(b, CharClip::kBlendAtLastNode);
    driver->Play(c, CharClip::kBlendAtLastNode);
    EXPECT_EQ(Stack(), "ca");
    EXPECT_EQ(Log(), "ain bout ");
    driver->Play(b, CharClip::kNoBlend);
    EXPECT_EQ(Stack(), "b");
    EXPECT_EQ(Log(), "ain bout cout aout ");
}

TEST_F(Driver, KeepsClipsInPhaseWithTheSong) {
    CharClip* const clip = Clip("a", 1, CharClip::kBeatAlign4);
    Pass(5.25f);
    driver->Play(clip, 0);
    Poll(0.25f);
    EXPECT_FLOAT_EQ(driver->FirstPlaying()->mBeat, 1.5f);
    Poll(2);
    EXPECT_FLOAT_EQ(driver->FirstPlaying()->mBeat, 3.5f);
}

TEST_F(Driver, WrapsAndReplays) {
    CharClip *loop = Clip("loop", 1, CharClip::kLoopWrap),
             *again = Clip("again", 2, CharClip::kLoopReplay, 1);
    ListenTo({loop});
    loop->AddEvent({"stomp", 1});
    driver->Play(loop, 0);
    Poll(8.5f);
    EXPECT_FLOAT_EQ(driver->FirstPlaying()->mBeat, 0.5f);
    Poll(1);
    EXPECT_EQ(Log(), "loopin stomp1 stomp1 ");

    driver->Play(again, CharClip::kNoBlend);
    for (int i = 0; i < 40; ++i) Poll(0.5f);
    EXPECT_EQ(driver->FirstPlayingClip(), again);
    EXPECT_LT(driver->FirstPlaying()->mBeat, 8);
    EXPECT_FLOAT_EQ(HipX(*bones), 2);
}

TEST_F(Driver, StandsStillWithTheSong) {
    driver->Play(AddClip("a", 4, 0, 4), 0);
    Poll(1);
    Poll(0);
    Poll(0);
    EXPECT_FLOAT_EQ(HipX(*bones), 1);
}

TEST_F(Driver, ClipsThatBeginLateHaveTheirEventsBehindThem) {
    CharClip* const clip = Clip("a", 1);
    ListenTo({clip});
    clip->AddEvent({"stomp", 1});
    clip->AddEvent({"stomp", 3});
    driver->Play(clip, 0, 2, 0);
    Poll(1.5f);
    EXPECT_EQ(Log(), "ain stomp0 stomp1 ");
}

// What an event does to the stack must not pull it away from under whoever raised the event.
TEST_F(Driver, EventsMayDoAnythingToTheStack) {
    for (const char* deed : {"{main.drv play b 2}", "{delete b}", "{delete a}", "{main.drv set_clips ''}",
                             "{main.drv play c 1}", "{delete main.drv}"}) {
        SCOPED_TRACE(deed);
        Begin();
        CharClip *a = Clip("a", 1), *b = Clip("b", 2), *c = Clip("c", 3);
        for (CharClip* clip : {a, b, c}) clip->SetName(clip->Name(), &dir); // where the deeds find them
        ListenTo({a}, deed);
        const ObjectId alive(driver);
        driver->Play(a, 0);
        Poll(1);
        driver->Play(b, CharClip::kBlendNow);
        for (int i = 0; i < 3 && alive; ++i) Poll(1);
    }
}

TEST_F(Driver, LeavesNoDeadClipBehind) {
    CharClip *a = Clip("a", 1, 0, 4), *b = Clip("b", 2, 0, 4);
    driver->Play(a, 0);
    Poll(1);
    driver->Play(b, CharClip::kBlendNow);
    Poll(1);
    EXPECT_EQ(Stack(), "ba");
    driver->Play(a, CharClip::kBlendNow);
    Poll(1);
    delete a;
    EXPECT_EQ(Stack(), "b");
    Poll(1);
}

// The skeleton that the clips' type names has the channels that the driver's buffers take.
TEST_F(Driver, AppliesInFourWays) {
    CharBoneDir::Init();
    auto* const skeleton = new CharBoneDir;
    skeleton->SetName("skeleton", main.Find<ObjectDir>("char_resources"));
    auto* const hip = new CharBone;
    hip->SetName("bone_hip.mesh", skeleton);
    hip->AddPositionContext(2);
    const DataArrayPtr type(DataReadString("(body (resource skeleton 2))", ScriptTrust::kDisc));
    CharClipSamples* const clip = Clip("a", 4);
    clip->SetTypeDef(type->Array(0));
    const std::pair<CharDriver::ApplyMode, float> kCases[] = {
        {CharDriver::kApplyBlendWeights, 7}, // half of 10 and of 4
        {CharDriver::kApplyBlend, 7},
        {CharDriver::kApplyAdd, 12}, // and half of 4
        {CharDriver::kApplyRotateTo, 12},
    };
    for (const auto& [mode, x] : kCases) {
        driver->SetApply(mode);
        driver->SetWeight(0.5f);
        driver->Play(clip, 0);
        Value<Vector3>(*bones, "bone_hip.pos") = {10, 0, 0};
        Poll(0.5f);
        EXPECT_FLOAT_EQ(HipX(*bones), x) << mode;
    }
    clip->SetTypeDef(nullptr);
    CharBoneDir::Terminate();
}

TEST_F(Driver, RestartsAlignedClipsAfterAJump) {
    CharClip* const clip = Clip("a", 1, CharClip::kBeatAlign4);
    driver->Play(clip, 0);
    Run("{main.drv set realign 1}");
    const auto pollAt = [&](int beat) {
        TheTaskMgr.SetSongPos({0, 0, 0, beat, 0});
        Poll(1);
    };
    for (const int beat : {0, 1, 2, 3, 0, 1}) pollAt(beat);
    EXPECT_EQ(driver->Stack().size(), 1u);
    EXPECT_EQ(driver->FirstPlaying()->AlignPeriod(), 4);
    pollAt(3);
    EXPECT_EQ(driver->FirstPlaying()->LoopMode(), CharClip::kLoopReplay) << "it was played anew";
}

TEST_F(Driver, GroupsMayOverrideHowTheyArePlayed) {
    auto* const group = new CharClipGroup;
    group->SetName("group", clips);
    group->AddClip(Clip("a", 1));
    group->SetProperty("should_override_clip_time_scale", DataNode(1));
    group->SetProperty("override_clip_time_scale", DataNode(2.0f));
    CharClipDriver* const entry = driver->PlayGroup("group", 0);
    ASSERT_TRUE(entry);
    EXPECT_EQ(entry->LoopMode(), CharClip::kLoopWrap);
    Poll(1);
    EXPECT_FLOAT_EQ(driver->FirstPlaying()->mBeat, 2);
    EXPECT_EQ(driver->PlayGroup("nobody", 0), nullptr);
    driver->SetBeatScale(0); // and no division by it
    EXPECT_TRUE(std::isfinite(driver->FirstPlaying()->mTimeScale));
}

TEST_F(Driver, ScriptsPlayFromGroupsByFlags) {
    auto* const group = new CharClipGroup;
    group->SetName("moves", clips);
    for (const auto& [name, flags] : {std::pair("a", 1), {"b", 2}, {"c", 2}}) {
        CharClip* const clip = Clip(name, 0);
        clip->SetFlags(flags);
        group->AddClip(clip);
    }
    EXPECT_TRUE(Run("{main.drv play_group_flags 'moves' 2}").Int());
    EXPECT_EQ(Stack(), "b");
    EXPECT_EQ(Run("{main.drv get_first_flags}").Int(), 2);
    EXPECT_FALSE(Run("{main.drv play_group_flags 'moves' 4}").Int());
    EXPECT_TRUE(Run("{main.drv play_group 'moves'}").Int());
    Poll(1);
    EXPECT_EQ(Stack(), "cb");

    // Another figure goes on in the same place, and from there by itself.
    auto* const other = Add<CharDriver>("other.drv");
    other->SetClips(clips);
    other->SetBones(bones);
    Run("{other.drv transfer main.drv}");
    ASSERT_EQ(other->FirstClip(), driver->FirstClip());
    EXPECT_EQ(other->Stack().front().mBeat, driver->Stack().front().mBeat);
    Run("{other.drv offset 2 3}");
    EXPECT_GE(other->Stack().front().mBeat, driver->Stack().front().mBeat + 2);
    EXPECT_LE(other->Stack().front().mBeat, driver->Stack().front().mBeat + 3);
}

TEST_F(Driver, ReadsBackWithItsClips) {
    Clip("a", 1);
    driver->SetProperty("realign", DataNode(1));
    CharDriver* const copy = Reloaded(driver, "copy");
    EXPECT_EQ(copy->GetClips(), clips);
    EXPECT_EQ(copy->Bones(), bones);
    EXPECT_TRUE(copy->Play(DataNode("a"), 0));
    copy->Transfer(*driver);
    EXPECT_TRUE(copy->Starved());
}

TEST_F(Driver, ScriptsLoadItsClips) {
    const TempFolder folder;
    TheLoadMgr.Init();
    TheLoadMgr.RegisterFactory("tolv", DirLoader::New);
    Yrn::Object::Register<CharClipSet>();
    Yrn::Object::Register<CharClipSamples>();
    DirLoader::SetCacheMode(false);
    CharClipSet set;
    set.SetName("moves", &set);
    AddClip("jump", 4, 3, 3)->SetName("jump", &set);
    ASSERT_TRUE(DirLoader::SaveObjects("moves.tolv", &set));
    set.DeleteObjects();

    Run("{main.drv load_clips 'moves.tolv' 1}");
    for (int i = 0; i < 100 && driver->GetClips() == clips; ++i) {
        TheLoadMgr.Poll();
        Poll(0);
    }
    DirLoader::SetCacheMode(true);
    EXPECT_STREQ(driver->Property("clips")->Str(), "moves.tolv");
    EXPECT_TRUE(Run("{main.drv play 'jump' 0}").Int());
    Poll(1);
    EXPECT_FLOAT_EQ(HipX(*bones), 3);
    driver->SetClips(clips);
    EXPECT_STREQ(driver->Property("clips")->Str(), "") << "these are no file's";
}

} // namespace
