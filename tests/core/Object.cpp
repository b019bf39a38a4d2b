// Objects as scripts and other objects see them: messages, properties, references, records and listeners.
#include "core/Config.h"
#include "core/DataFile.h"
#include "core/DataFunc.h"
#include "core/DataUtl.h"
#include "core/Dir.h"
#include "core/MemStream.h"
#include "core/Msg.h"
#include "core/ObjPtrList.h"
#include "core/Record.h"
#include "core/Utl.h"

#include <gtest/gtest.h>

#include <functional>

namespace {

// A class as any other is written, with one of each kind of message and property.
class Lamp : public virtual Yrn::Object {
    OBJECT_CLASS(Lamp, "Lamp");

public:
    Lamp() : mPowers(this), mChain(this) {}

    void SetLight(float watts, bool on) { mWatts = on ? watts : 0.0f; }
    int Half() const { return mSwitches / 2; }
    void SetHalf(int half) { mSwitches = half * 2; }
    void Switched() { ++mSwitches; }
    const char* Maker() const { return "us"; }
    Lamp* Next() const { return mPowers; }

    void SyncRecord(Record& record) override {
        const int revision = record.Revision(3);
        Yrn::Object::SyncRecord(record);
        record(mWatts, mPowers);
        if (revision < 2) record.Skip<int>();
        if (revision > 2) record(mChain);
    }

    float mWatts = 10.0f;
    bool mLit = false;
    int mSwitches = 0;
    ObjPtr<Lamp> mPowers;
    ObjPtrList<Lamp> mChain;
    std::vector<float> mLevels;
};

const Messages<Lamp> Lamp::kMessages = {
    {"set_light", &Lamp::SetLight},
    {"sum", [](Lamp&, Args args) { return args.Int(0) + args.Int(1); }},
    {"maybe", [](Lamp&, Args args) { return args.Int(0) ? DataNode("mine") : DataNode::Unhandled(); }},
    {"next", &Lamp::Next},
    {"maker", &Lamp::Maker},
};
const Properties<Lamp> Lamp::kProperties = {
    {"watts", &Lamp::mWatts},
    {"lit", &Lamp::mLit, &Lamp::Switched},
    {"half", &Lamp::Half, &Lamp::SetHalf},
    {"maker", &Lamp::Maker},
    {"powers", &Lamp::mPowers},
    {"chain", &Lamp::mChain},
    {"levels", &Lamp::mLevels},
};

// Answers for itself first, then for both its bases.
class Stage : public Lamp, public MsgSource {
    OBJECT_CLASS(Stage, "Stage", Lamp, MsgSource);

public:
    void Replace(Yrn::Object* from, Yrn::Object* to) override {
        Lamp::Replace(from, to);
        MsgSource::Replace(from, to);
    }
    const char* Maker() const { return "them"; }
    int mWidth = 4;
};

const Messages<Stage> Stage::kMessages = {{"maker", &Stage::Maker}};
const Properties<Stage> Stage::kProperties = {{"width", &Stage::mWidth}};

class Objects : public testing::Test {
protected:
    static void SetUpTestSuite() {
        DataInitFuncs();
        Yrn::Object::Register<Lamp>();
        Yrn::Object::Register<Stage>();
    }
    void SetUp() override {
        DataArray* const config = DataReadString("(objects (Lamp (types (red (heat 7) (size_of (1 2 3))"
                                                 "(greet ($who) {sprint hello $who}) (maker 'never'))))"
                                                 "(Stage (superclasses Lamp)))",
                                                 ScriptTrust::kDisc);
        SetSystemConfig(config);
        config->Release();
        dir.SetName("scene", &dir);
        lamp->SetName("lamp", &dir);
        stage->SetName("stage", &dir);
    }
    void TearDown() override { SetSystemConfig(nullptr); }

    DataNode Run(const char* text) {
        const DataArrayPtr script(DataReadString(text, ScriptTrust::kDisc));
        const DataThisScope scope(&dir);
        return script->Value(0);
    }
    String Print(const char* text) {
        String printed;
        Run(text).Print(printed, true);
        return printed;
    }

    ObjectDir dir;
    Lamp* lamp = new Lamp;
    Stage* stage = new Stage;
};

TEST_F(Objects, AnswerScripts) {
    const struct {
        const char* script;
        const char* printed;
    } cases[] = {
        {"{lamp set_light 60.0 1}", "0"},
        {"{lamp get watts}", "60.00"},
        {"{lamp sum 2 {+ 1 2}}", "5"},
        {"{lamp maybe 1}", "mine"},
        {"{lamp maybe 0}", "invalid"},
        {"{lamp class_name}", "Lamp"},
        {"{stage maker}", "them"},
        {"{stage sum 1 1}", "2"},
        {"{stage get width}", "4"},
        {"{stage is_a Lamp}", "1"},
        // properties: fields, watched fields, computed and read-only ones
        {"{lamp set lit 1 half 4}", "0"},
        {"{lamp get half}", "4"},
        {"{lamp set maker nobody}", "0"},
        {"{lamp get maker}", "us"},
        {"{lamp get gone 12}", "12"},
        {"{lamp has gone}", "0"},
        // paths into sequences and references
        {"{lamp insert (levels 0) 1.5}", "0"},
        {"{lamp insert (levels 1) 2.5}", "0"},
        {"{lamp get (levels 1)}", "2.50"},
        {"{lamp remove (levels 0)}", "0"},
        {"{lamp size (levels)}", "1"},
        {"{lamp get (levels 4) none}", "none"},
        {"{lamp size (watts)}", "0"},
        {"{lamp get watts}", "60.00"},
        {"{lamp set powers stage}", "0"},
        {"{lamp next}", "stage"},
        {"{lamp insert (chain 0) stage}", "0"},
        {"{lamp get (chain 0)}", "stage"},
        // types
        {"{lamp set_type red}", "0"},
        {"{lamp get heat}", "7"},
        {"{lamp set heat 8}", "0"},
        {"{lamp get heat}", "8"},
        {"{lamp set (size_of 1) 9}", "0"},
        {"{lamp get_array size_of}", "(1 9 3)"},
        {"{lamp insert (size_of 1) 4}", "0"},
        {"{lamp insert (size_of 7) 4}", "0"},
        {"{lamp remove (size_of 0)}", "0"},
        {"{lamp get_array size_of}", "(4 9 3)"},
        {"{lamp greet you}", "helloyou"},
        {"{lamp maker}", "us"},
        {"{lamp set_type blue}", "0"},
        {"{lamp get_type}", ""},
        {"{lamp get heat none}", "none"},
    };
    for (const auto& c : cases) EXPECT_STREQ(Print(c.script).c_str(), c.printed) << c.script;
}

TEST_F(Objects, ReferencesFollowAndLetGo) {
    Lamp* const other = new Lamp;
    other->SetName("other", &dir);
    lamp->mPowers = other;
    for (Lamp* each : {other, static_cast<Lamp*>(stage), other}) lamp->mChain.push_back(each);
    ObjPtrList<Yrn::Object> kept(nullptr, kObjListKeepNull);
    kept.push_back(other);
    EXPECT_EQ(other->Refs().size(), 4u);

    Lamp* const heir = new Lamp;
    ReplaceObject(other, heir, true, false);
    EXPECT_EQ(lamp->mPowers, heir);
    EXPECT_EQ(lamp->mChain.front(), heir);
    EXPECT_STREQ(heir->Name(), "other");
    EXPECT_EQ(dir.FindObject("other"), heir);

    delete heir;
    EXPECT_EQ(lamp->mPowers, nullptr);
    EXPECT_EQ(lamp->mChain.size(), 1);
    EXPECT_EQ(kept.size(), 1);
    EXPECT_EQ(kept.front(), nullptr);
    EXPECT_EQ(dir.FindObject("other"), nullptr);
}

TEST_F(Objects, TypedPropertiesHoldObjectsSafely) {
    Run("{lamp set_type red}");
    Run("{lamp set heat stage}");
    lamp->SetProperty("heat", DataNode(stage));
    lamp->SetProperty("size_of", DataNode(DataArrayPtr(DataNode(stage), DataNode(1))));
    const size_t refs = stage->Refs().size();
    const DataArrayPtr last(DataNode(Symbol("size_of")), DataNode(2));
    lamp->InsertProperty(last, DataNode(stage));
    EXPECT_EQ(stage->Refs().size(), refs + 1);
    lamp->RemoveProperty(last);
    EXPECT_EQ(stage->Refs().size(), refs);
    delete stage;
    EXPECT_EQ(lamp->Property("heat")->GetObj(), nullptr);
    EXPECT_STREQ(Print("{lamp get size_of}").c_str(), "(<null> 1)");

    // A script takes an object out of the array behind the property's back.
    Lamp heir;
    const DataArrayPtr shared{DataNode(&heir)};
    lamp->SetProperty("size_of", shared);
    shared->Resize(0);
    delete lamp;
    EXPECT_TRUE(heir.Refs().empty());
}

TEST_F(Objects, AnotherClassTakesOverWhatBothTypesKnow) {
    DataArray* const config = DataReadString(
        R"((objects
              (Lamp (types (red (editor (heat int) (goal symbol) (rates (array int)) (more (indent (depth int)))
                                        (alone int))
                                (heat 7) (goal lamp) (rates (1 2 3)) (depth 5) (alone 6))))
              (Stage (superclasses Lamp) (init {set [width] 12})
                     (editor (width int) (go script {}))
                     (types (wide (editor (heat int) (goal object) (rates (array int)) (depth int))
                                  (heat 1) (goal "") (rates (9 9)) (depth "deep"))))))",
        ScriptTrust::kDisc);
    SetSystemConfig(config);
    config->Release();
    std::vector<Symbol> values, arrays;
    ListProperties(values, "Stage", "wide", &arrays);
    EXPECT_EQ(values, (std::vector<Symbol>{"heat", "goal", "depth", "width"}));
    EXPECT_EQ(arrays, std::vector<Symbol>{"rates"});

    Run("{lamp set_type red}");
    Run("{stage set_type wide}");
    stage->SetProperty("goal", DataNode(stage));
    CopyTypeProperties(lamp, stage);
    EXPECT_STREQ(Print("{stage get heat}").c_str(), "7");
    EXPECT_STREQ(Print("{stage get goal}").c_str(), "lamp") << "the object of that name";
    EXPECT_STREQ(Print("{stage get_array rates}").c_str(), "(1 2 3)");
    EXPECT_STREQ(Print("{stage get depth}").c_str(), "deep") << "that is another kind of value";
    InitObject(stage);
    EXPECT_EQ(stage->mWidth, 12);
}

TEST_F(Objects, AScriptWalksOverADirectory) {
    Run("{lamp set_type red}");
    const struct {
        const char* script;
        const char* printed;
    } cases[] = {
        {"{do ($n 0) {scene iterate Lamp $each {++ $n}} $n}", "2"},
        {"{do ($n 0) {scene iterate Stage $each {++ $n}} $n}", "1"},
        {"{do ($n 0) {scene iterate_self (Lamp red) $each {++ $n}} $n}", "1"},
        {"{do ($n 0) {scene iterate Lamp $each {++ $n} {delete lamp} {delete stage}} $n}", "1"},
    };
    for (const auto& c : cases) EXPECT_STREQ(Print(c.script).c_str(), c.printed) << c.script;
}

TEST_F(Objects, NamesGoToTheLatest) {
    Lamp* const second = new Lamp;
    second->SetName("lamp", &dir);
    EXPECT_EQ(dir.FindObject("lamp"), second);
    delete lamp; // the older one, which no longer has the name
    EXPECT_EQ(dir.FindObject("lamp"), second);
    EXPECT_STREQ(NextName("lamp", &dir), "lamp01");
    EXPECT_STREQ(NextName("new", &dir), "new");
}

TEST_F(Objects, RecordsReadEveryRevision) {
    lamp->mPowers = stage;
    lamp->mWatts = 33.0f;
    lamp->mChain.push_back(stage);
    Run("{lamp set_type red}");
    Run("{lamp set heat 5}");
    MemStream stream;
    lamp->Save(stream);

    Lamp* const copy = new Lamp;
    copy->SetName("copy", &dir);
    stream.Seek(0, BinStream::kSeekBegin);
    copy->Load(stream);
    EXPECT_TRUE(stream.Eof());
    EXPECT_FALSE(stream.Fail());
    EXPECT_EQ(copy->mWatts, 33.0f);
    EXPECT_EQ(copy->mPowers, stage);
    EXPECT_EQ(copy->mChain.size(), 1);
    EXPECT_EQ(copy->Property("heat")->Int(), 5);

    MemStream old; // revision 1: a plain object, two fields and a number that is gone
    old << 1 << 2 << "" << false << "" << 5.0f << "stage" << 99;
    old.Seek(0, BinStream::kSeekBegin);
    copy->Load(old);
    EXPECT_EQ(copy->mWatts, 5.0f);
    EXPECT_TRUE(old.Eof());

    MemStream newer;
    newer << 4;
    newer.Seek(0, BinStream::kSeekBegin);
    copy->Load(newer);
    EXPECT_TRUE(newer.Fail());
}

// Writes down what it hears, and may do something about it.
class Listener : public virtual Yrn::Object {
public:
    DataNode Handle(DataArray* message, bool) override {
        heard += message->Str(1);
        heard += ' ';
        if (act) act();
        return DataNode::Unhandled();
    }
    String heard;
    std::function<void()> act;
};

TEST_F(Objects, SourcesTellTheirListeners) {
    Listener all, some;
    stage->AddSink(&all);
    stage->AddSink(&some, "start", "begin");
    stage->Offer(Message("start"));
    stage->Offer(Message("stop"));
    stage->Offer(Message("sum", DataNode(1), DataNode(1))); // answered, so nobody else hears it
    EXPECT_STREQ(all.heard.c_str(), "start stop ");
    EXPECT_STREQ(some.heard.c_str(), "begin ");

    // One that comes during a message hears the next; one that goes hears nothing more.
    Listener late;
    all.act = [&] {
        stage->AddSink(&late);
        stage->RemoveSink(&some);
    };
    stage->Offer(Message("start"));
    all.act = nullptr;
    stage->Offer(Message("start"));
    EXPECT_STREQ(late.heard.c_str(), "start ");
    EXPECT_STREQ(some.heard.c_str(), "begin ");

    // A source may die of what it says.
    late.act = [&] { delete stage; };
    stage->Send(Message("stop"));
    EXPECT_EQ(dir.FindObject("stage"), nullptr);
}

} // namespace
