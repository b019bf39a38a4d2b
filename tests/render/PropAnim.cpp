// Property animations: what each kind of track writes and when, events, scripts that edit them, records, and
// what happens when the things that they touch go away.
#include "render/PropAnim.h"

#include "core/MakeString.h"
#include "render/EventTrigger.h"
#include "tests/render/AnimScene.h"

#include <functional>

namespace {

// Notes what is written into it.
class Lamp : public virtual Yrn::Object {
    OBJECT_CLASS(Lamp, "Lamp");

public:
    void SetMood(Symbol mood) {
        mMood = mood;
        mLog += mood.Str();
        if (mThen) mThen();
    }
    Symbol Mood() const { return mMood; }
    void SetOn(bool on) {
        mOn = on;
        mLog += on ? '+' : '-';
    }
    bool On() const { return mOn; }

    std::string mLog;
    std::function<void()> mThen;
    float mWatts = 0;
    Yrn::Color mTint;
    ObjPtr<Yrn::Object> mPlug{this};
    Symbol mMood;
    bool mOn = false;
};
const Messages<Lamp> Lamp::kMessages = {
    {"mix",
     [](Lamp& lamp, Args args) {
         lamp.mLog += MakeString("%s>%s %.2f ", args.Sym(0), args.Sym(1), args.Float(2));
     }},
};
const Properties<Lamp> Lamp::kProperties = {
    {"watts", &Lamp::mWatts},
    {"tint", &Lamp::mTint},
    {"plug", &Lamp::mPlug},
    {"on", &Lamp::On, &Lamp::SetOn},
    {"mood", &Lamp::Mood, &Lamp::SetMood},
};

class PropAnim : public AnimScene {
protected:
    void SetUp() override {
        AnimScene::SetUp();
        lamp = Add<Lamp>("lamp");
        anim = Add<RndPropAnim>("anim");
    }
    PropKeys* Track(PropKeys::AnimKeysType type, const char* property) {
        return anim->AddKeys(lamp, DataArrayPtr(Symbol(property)), type);
    }

    Lamp* lamp;
    RndPropAnim* anim;
};

TEST_F(PropAnim, FloatsFollowTheirCurve) {
    PropKeys* const track = Track(PropKeys::kFloat, "watts");
    const float values[] = {0, 10, 0, 10};
    for (int i = 0; i < 4; ++i) track->AsFloatKeys()->Add(values[i], i * 10, true);
    const struct {
        PropKeys::Interpolation mKind;
        float mFrame, mWatts;
    } cases[] = {
        {PropKeys::kStep, 5, 0},     {PropKeys::kStep, 10, 10},      {PropKeys::kLinear, 5, 5},
        {PropKeys::kLinear, 99, 10}, {PropKeys::kSpline, 5, 5.625f}, {PropKeys::kSpline, 10, 10},
        {PropKeys::kSpline, -1, 0},  {PropKeys::kEase, 5, 5},        {PropKeys::kEase, 2.5f, 1.5625f},
        {PropKeys::kSlerp, 5, 0},
    };
    for (const auto& c : cases) {
        track->SetInterpolation(c.mKind);
        anim->SetFrame(c.mFrame, 1);
        EXPECT_FLOAT_EQ(lamp->mWatts, c.mWatts) << c.mKind << " at " << c.mFrame;
        int index = 0;
        EXPECT_FLOAT_EQ(track->FloatAt(c.mFrame, index), c.mWatts);
    }
    EXPECT_EQ(anim->EndFrame(), 30);
}

TEST_F(PropAnim, StepsAreWrittenWhenTheyAreReached) {
    Track(PropKeys::kBool, "on");
    PropKeys* const moods = Track(PropKeys::kSymbol, "mood");
    for (int i = 0; i < 4; ++i) {
        Run(MakeString("{anim set_key_val lamp (on) %d %d}", i * 10, i % 2));
        Run(MakeString("{anim set_key_val lamp (mood) %d %c}", i * 10, 'A' + i));
    }
    const struct {
        const char* mWhat;
        std::vector<float> mFrames;
        const char* mLog;
    } cases[] = {
        {"once for each", {1, 5, 9, 11, 12, 21}, "-A+B-C"},
        {"no symbol is passed over", {5, 35}, "-A+BCD"},
        {"not at the start either", {25}, "-ABC"},
        {"the last one on its own frame, and only then", {25, 30, 31, 40}, "-ABC+D"},
        {"one in the middle on its own frame", {5, 10, 11}, "-A+B"},
        {"back again", {25, 5}, "-ABC-A"},
    };
    for (const auto& c : cases) {
        lamp->mLog = "";
        anim->StartAnim();
        for (float frame : c.mFrames) anim->SetFrame(frame, 1);
        EXPECT_EQ(lamp->mLog, c.mLog) << c.mWhat;
    }
    moods->SetInterpHandler("mix");
    lamp->mLog = "";
    anim->SetFrame(12.5f, 1);
    EXPECT_EQ(lamp->mLog, "+B>C 0.25 ");
}

TEST_F(PropAnim, ColorsAndObjects) {
    PropKeys* const tint = Track(PropKeys::kColor, "tint");
    tint->AsColorKeys()->Add({1, 0.5f, 0, 0.2f}, 0, true);
    EXPECT_EQ(tint->KeyVal(0).Int(), 0x7FFF);
    Track(PropKeys::kObject, "plug");
    Run("{anim set_key_val lamp (plug) 0 anim}");
    anim->SetFrame(0, 1);
    EXPECT_EQ(lamp->mTint.Pack(), 0x7FFF);
    EXPECT_EQ(lamp->mPlug, anim);
}

TEST_F(PropAnim, PlacesAreWrittenStraightIntoTheObject) {
    auto* thing = Add<RndTransformable>("thing");
    Run("{do {anim add_keys thing (position) 5} {anim add_keys thing (scale) 5} {anim add_keys thing "
        "(rotation) 4}}");
    Run("{anim set_key_val thing (position) 0 (1 2 3)}");
    Run("{anim set_key_val thing (scale) 0 (2 2 2)}");
    Run("{anim set_key_val thing (rotation) 0 (0 0 0.70710678 0.70710678)}"); // a right angle
    for (int i = 0; i < 2; ++i) anim->SetFrame(0, 1);
    ExpectNear(thing->LocalXfm().v, {1, 2, 3});
    ExpectNear(thing->LocalXfm().m.x, {0, 2, 0});

    thing->SetLocalXfm({{}, {4, 5, 6}});
    anim->SetKey(10);
    thing->SetLocalPos({});
    anim->SetFrame(10.00005f, 1);
    ExpectNear(thing->LocalXfm().v, {4, 5, 6});
    anim->SetKey(10.00005f);
    EXPECT_EQ(anim->Tracks()[0]->NumKeys(), 2) << "a key that is close enough is the same";
}

// ---- Events and whatever they set off

TEST_F(PropAnim, TriggersFireAsTheyArePassed) {
    auto* counter = Add<Lamp>("counter");
    Run("{anim add_keys scene (event) 2}");
    for (int i = 0; i < 3; ++i) {
        auto* trigger = Add<EventTrigger>(MakeString("%d.trig", i));
        const DataArrayPtr type(
            DataReadString(MakeString("(note (trigger {counter set mood t%d}))", i), ScriptTrust::kDisc));
        trigger->SetTypeDef(type->Array(0));
        Run(MakeString("{anim set_key_val scene (event) %d %d.trig}", i * 10, i));
    }
    const struct {
        float mFrame;
        const char* mFired;
    } cases[] = {{0, ""}, {5, "t0"}, {10, "t1"}, {10, ""}, {15, "t1"}, {25, "t2"}, {5, ""}};
    for (const auto& c : cases) {
        counter->mLog = "";
        anim->SetFrame(c.mFrame, 1);
        EXPECT_EQ(counter->mLog, c.mFired) << c.mFrame;
    }
}

TEST_F(PropAnim, TracksMayRemoveWhatTheyAnimate) {
    Track(PropKeys::kSymbol, "mood");
    Track(PropKeys::kFloat, "watts");
    for (int i = 0; i < 3; ++i) Run(MakeString("{anim set_key_val lamp (mood) %d x}", i * 10));
    lamp->mThen = [&] { Run("{anim remove_keys lamp (mood)}"); };
    anim->SetFrame(25, 1);
    EXPECT_EQ(lamp->mLog, "x");
    EXPECT_EQ(anim->Tracks().size(), 1u);

    Track(PropKeys::kSymbol, "mood")->SetKeyVal(0, Symbol("y"));
    lamp->mThen = [&] { anim->SetFrame(7, 1); }; // asks for another frame meanwhile
    anim->SetFrame(25, 1);
    EXPECT_EQ(anim->GetFrame(), 25);
    auto* other = Add<Lamp>("other");
    lamp->ReplaceRefs(other);
    EXPECT_EQ(anim->Tracks()[0]->Target(), other);

    other->mThen = [&] { delete anim; };
    anim->StartAnim();
    anim->SetFrame(25, 1);
    EXPECT_EQ(other->mLog, "y");

    anim = Add<RndPropAnim>("anim");
    Track(PropKeys::kFloat, "watts");
    delete lamp;
    EXPECT_TRUE(anim->Tracks().empty());
}

// ---- Scripts

TEST_F(PropAnim, ScriptsEditKeys) {
    Track(PropKeys::kFloat, "watts");
    EXPECT_EQ(Track(PropKeys::kBool, "watts")->Type(), PropKeys::kFloat) << "one track for a property";
    Run("{do {anim add_keys lamp (mood) 6} {anim set_key_val lamp (mood) 15 calm}"
        " {anim set_key_val lamp (watts) 20 2} {anim set_key_val lamp (watts) 10 1}}");
    const auto seen = [&](const char* script) {
        DataVariable("seen") = DataNode("");
        Run(script);
        return std::string(DataVariable("seen").Str());
    };
    const char* const kAll = "{anim forall_keyframes $t $p $f $v {set $seen {sprint $seen $f $v \" \"}}}";
    EXPECT_EQ(seen(kAll), "10.001.00 15.00calm 20.002.00 ");
    EXPECT_EQ(seen("{anim foreach_target Lamp $t {set $seen {sprint $seen {$t name} \" \"}}}"), "lamp lamp ");
    Run("{anim foreach_target Lamp $t 1 word}"); // no commands
    Run("{anim foreach_keyframe lamp (watts) $f $v {anim replace_keyframe {* $v 5}}}");
    EXPECT_EQ(seen(kAll), "10.005.00 15.00calm 20.0010.00 ");
    Run("{anim foreach_keyframe lamp (watts) $f $v {anim remove_keys lamp (watts)}}");
    EXPECT_EQ(seen(kAll), "15.00calm ");
    Run("{anim get_nth_keyframe lamp (mood) -1 $f $v}");
    EXPECT_EQ(DataVariable("v").Int(), 0);
    int index = 0;
    EXPECT_EQ(anim->Tracks()[0]->SymbolAt(20, index), Symbol("calm"));
    EXPECT_EQ(index, 1);
    Run("{anim get_nth_keyframe lamp (watts) 0 $f $v}");
    EXPECT_EQ(DataVariable("f").Int(), -1);
    EXPECT_EQ(Run("{anim change_prop_path lamp (mood) ()}").Int(), 1);
    EXPECT_EQ(Run("{anim has_keys lamp (mood)}").Int(), 0);
}

TEST_F(PropAnim, AKeyIsWhatTheTargetShowed) {
    struct Case {
        PropKeys::AnimKeysType type;
        const char *property, *value, *another;
    };
    constexpr Case kCases[] = {{PropKeys::kFloat, "watts", "2.5", "9"},
                               {PropKeys::kColor, "tint", "0xFF8000", "255"},
                               {PropKeys::kObject, "plug", "lamp", "anim"},
                               {PropKeys::kBool, "on", "TRUE", "FALSE"},
                               {PropKeys::kSymbol, "mood", "calm", "wild"}};
    for (const Case& c : kCases) {
        SCOPED_TRACE(c.property);
        const PropKeys* const track = Track(c.type, c.property);
        const DataNode shown =
            Run(MakeString("{do {lamp set %s %s} {lamp get %s}}", c.property, c.value, c.property));
        Run(MakeString("{do {anim set_key lamp (%s) 7} {lamp set %s %s} {anim set_key lamp (%s) 9}"
                       " {anim set_frame 7}}",
                       c.property, c.property, c.another, c.property));
        EXPECT_EQ(track->NumKeys(), 2);
        EXPECT_TRUE(DataNode(*lamp->Property(c.property)) == shown);
        EXPECT_TRUE(track->KeyVal(0) == shown);
    }
    PropKeys* const watts = Track(PropKeys::kFloat, "watts");
    watts->CloneKey(0);
    EXPECT_EQ(watts->KeyVal(1).Float(), 2.5f);
    EXPECT_EQ(watts->RemoveKey(0), 2);
    EXPECT_EQ(watts->KeyVal(1).Float(), 9);
}

TEST_F(PropAnim, TracksAreDescribedInTheLog) {
    Track(PropKeys::kColor, "tint")->SetKeyVal(1, 0xFF);
    PropKeys* const mood = Track(PropKeys::kSymbol, "mood");
    mood->SetKeyVal(2, Symbol("calm"));
    Run("{anim set_interp_handler lamp (mood) mix}");
    EXPECT_EQ(Run("{anim interp_handler lamp (mood)}").Sym(), Symbol("mix"));
    EXPECT_EQ(Run("{anim interp_type lamp (tint)}").Int(), PropKeys::kLinear);
    EXPECT_EQ(Printed(anim), "   Keys 0\n"
                             "      target: lamp\n"
                             "      property: ('tint')\n"
                             "      interpolation: 1\n"
                             "      1.00 -> (r:1.00 g:0.00 b:0.00 a:1.00)\n"
                             "   Keys 1\n"
                             "      target: lamp\n"
                             "      property: ('mood')\n"
                             "      interpolation: 0\n"
                             "      2.00 -> calm\n");
}

// ---- Records

TEST_F(PropAnim, RecordsBringTracksBack) {
    Track(PropKeys::kObject, "plug")->AsObjectKeys()->Add(lamp, 3, true);
    PropKeys* const watts = Track(PropKeys::kFloat, "watts");
    watts->SetInterpolation(PropKeys::kEase);
    watts->SetKeyVal(10, 2);
    RndPropAnim* const read = Reloaded(anim, "read");
    ASSERT_EQ(read->Tracks().size(), 2u);
    EXPECT_EQ(read->Tracks()[0]->KeyVal(0).GetObj(), lamp);
    EXPECT_EQ(read->Tracks()[1]->GetInterpolation(), PropKeys::kEase);
    read->SetFrame(10, 1);
    EXPECT_EQ(lamp->mWatts, 2);
    EXPECT_EQ(lamp->mPlug, lamp);

    RndPropAnim copy;
    copy.Copy(read, Yrn::Object::kCopyShared);
    EXPECT_EQ(copy.Tracks()[1]->GetInterpolation(), PropKeys::kEase);
    EXPECT_EQ(copy.EndFrame(), 10);
}

TEST_F(PropAnim, PathsOfRecordsRunNothing) {
    const DataArrayPtr path(DataReadString("{lamp set watts 100}", ScriptTrust::kDisc));
    anim->AddKeys(lamp, path, PropKeys::kFloat)->SetKeyVal(0, 1);
    Track(PropKeys::kFloat, "watts")->SetKeyVal(0, 2);
    RndPropAnim* const read = Reloaded(anim, "read");
    ASSERT_EQ(read->Tracks().size(), 1u);
    read->SetFrame(0, 1);
    EXPECT_EQ(lamp->mWatts, 2);
}

TEST_F(PropAnim, OldTracksHeldAListForEachType) {
    MemStream stream(kBigEndian);
    stream << 6;
    WriteObjectRecord(stream);
    WriteAnimRecord(stream);
    stream << 1 << "lamp" << static_cast<const DataArray*>(DataArrayPtr(Symbol("on")));
    stream << int(PropKeys::kBool);
    stream << 1 << 5.0f << 0.0f << 0;             // floats, colours
    stream << 1 << "lamp" << 0.0f;                // objects
    stream << 2 << false << 0.0f << true << 9.0f; // booleans
    stream << 0;                                  // quaternions
    auto* read = Loaded<RndPropAnim>(stream, "old");
    ASSERT_EQ(read->Tracks().size(), 1u);
    read->SetFrame(9, 1);
    EXPECT_TRUE(lamp->mOn);
}

TEST_F(PropAnim, OldSymbolsThatEasedAreMacros) {
    DataSetMacro("DIM", DataArrayPtr(7));
    DataSetMacro("BRIGHT", DataArrayPtr(100));
    MemStream stream(kBigEndian);
    stream << 10;
    WriteObjectRecord(stream);
    WriteAnimRecord(stream);
    stream << 1 << int(PropKeys::kSymbol) << int(PropKeys::kSymbol) << "lamp";
    stream << static_cast<const DataArray*>(DataArrayPtr(Symbol("watts"))) << int(PropKeys::kEase) << "";
    stream << 2 << "DIM" << 0.0f << "BRIGHT" << 10.0f;
    auto* read = Loaded<RndPropAnim>(stream, "old");
    for (const auto& [frame, watts] : {std::pair(0.f, 7.f), {9.f, 7.f}, {10.f, 100.f}}) {
        read->SetFrame(frame, 1);
        EXPECT_EQ(lamp->mWatts, watts) << frame;
    }
    read->SetKey(12); // the number does not tell which one it was
    EXPECT_EQ(read->Tracks()[0]->KeyVal(2).Sym(), Symbol("BRIGHT"));
}

// A download's handler reaches what the target's type handles and nothing else.
TEST_F(PropAnim, DownloadsSendNoMessagesOfTheirOwn) {
    PropKeys* const mood = Track(PropKeys::kSymbol, "mood");
    mood->SetInterpHandler("mix");
    mood->SetKeyVal(0, Symbol("a"));
    const FilePath root = FilePath::sRoot;
    for (const bool downloaded : {false, true}) {
        if (downloaded) FilePath::sRoot = FilePath("dlc/song");
        RndPropAnim* const read = Reloaded(anim, "read");
        FilePath::sRoot = root;
        lamp->mLog = "";
        read->SetFrame(0, 1);
        EXPECT_EQ(lamp->mLog, downloaded ? "" : "a>a 0.00 ");
        const DataArrayPtr type(DataReadString("(typed (mix {$this set watts 7}))", ScriptTrust::kDisc));
        lamp->SetTypeDef(type->Array(0));
        lamp->mWatts = 0;
        read->SetFrame(0, 1);
        EXPECT_EQ(lamp->mWatts, downloaded ? 7 : 0);
        lamp->SetTypeDef(nullptr);
    }
}

} // namespace
