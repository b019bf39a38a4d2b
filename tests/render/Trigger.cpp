// Event triggers: what they set off, events, chains, resets, records and the tidying of a directory.
#include "core/Config.h"
#include "core/MakeString.h"
#include "render/AnimFilter.h"
#include "render/EventTrigger.h"
#include "render/TexMovie.h"
#include "render/TransAnim.h"
#include "tests/render/AnimScene.h"

#include <set>

namespace {

class Picture : public RndDrawable {
    OBJECT_CLASS(Picture, "Picture", RndDrawable);
};
const Messages<Picture> Picture::kMessages = {};
const Properties<Picture> Picture::kProperties = {};

class Trigger : public AnimScene {
protected:
    void SetUp() override {
        AnimScene::SetUp();
        EventTrigger::Init();
        DataVariable("fired") = DataNode("");
        type = DataArrayPtr(
            DataReadString("(note (trigger {set $fired {sprint $fired {$this name}}}))", ScriptTrust::kDisc));
    }
    // One that notes its name when it fires.
    EventTrigger* AddTrigger(const char* name) {
        EventTrigger* const trigger = Add<EventTrigger>(name);
        trigger->SetTypeDef(type->Array(0));
        return trigger;
    }
    std::string Fired() {
        const std::string fired = DataVariable("fired").Str();
        DataVariable("fired") = DataNode("");
        return fired;
    }
    void Send(const char* event) { dir.Export(Message(event), false); }

    DataArrayPtr type;
};

TEST_F(Trigger, ListensToItsDirectory) {
    AddTrigger("a");
    Run("{do {a insert (trigger_events 0) go} {a insert (enable_events 0) begin} {a insert (disable_events "
        "0) stop}}");
    const struct {
        const char* mEvent;
        const char* mFired;
    } cases[] = {{"go", "a"}, {"other", ""}, {"stop", ""}, {"go", ""}, {"begin", ""}, {"go", "a"}};
    for (const auto& c : cases) {
        Send(c.mEvent);
        EXPECT_EQ(Fired(), c.mFired) << c.mEvent;
    }
    Run("{a insert (wait_for_events 0) beat}");
    for (const char* event : {"beat", "go", "go", "go"}) Send(event);
    EXPECT_EQ(Fired(), "");
    Send("beat");
    Send("beat");
    EXPECT_EQ(Fired(), "a") << "once, with the beat";
}

TEST_F(Trigger, AChainPicksOne) {
    EventTrigger *const a = AddTrigger("a"), *const b = AddTrigger("b"), *const c = AddTrigger("c");
    Run("{do {a set next_link b trigger_order 1} {b set next_link c} {c set next_link a}}");
    EXPECT_EQ(c->NextLink(), nullptr) << "no way back";
    for (int i = 0; i < 4; ++i) a->Trigger();
    EXPECT_EQ(Fired(), "abca");
    a->SetProperty("trigger_order", 0);
    std::set<std::string> seen;
    for (int i = 0; i < 100; ++i) a->Trigger(), seen.insert(Fired());
    EXPECT_EQ(seen, (std::set<std::string>{"a", "b", "c"}));
    b->Trigger();
    EXPECT_NE(Fired(), "a");
}

TEST_F(Trigger, ShowsHidesAndTakesItBack) {
    auto *shown = Add<Picture>("shown"), *hidden = Add<Picture>("hidden"), *later = Add<Picture>("later"),
         *always = Add<Picture>("always");
    shown->SetShowing(false);
    EventTrigger* const a = AddTrigger("a");
    Run("{do {a insert (shows 0) shown} {a insert (shows 1) always}"
        " {a insert (hide_delays 0) 0} {a set (hide_delays 0 hide) hidden}"
        " {a insert (hide_delays 1) 0} {a set (hide_delays 1 hide) later (hide_delays 1 delay) 1.5}}");
    const auto state = [&] {
        std::string text;
        for (const Picture* picture : {shown, hidden, later, always}) text += picture->Showing() ? '1' : '0';
        return text;
    };
    a->Trigger();
    a->Trigger();
    EXPECT_EQ(state(), "1011");
    PollAt(1);
    EXPECT_EQ(state(), "1011");
    PollAt(2);
    EXPECT_EQ(state(), "1001");
    a->BasicReset();
    EXPECT_EQ(state(), "0111");
    a->Trigger();
    a->BasicReset();
    PollAt(9);
    EXPECT_EQ(state(), "0111") << "what was to come is off";
}

TEST_F(Trigger, StartsAnimations) {
    auto* anim = Add<RndTransAnim>("anim");
    anim->TransKeys().Add({}, 60, true);
    EventTrigger* const a = AddTrigger("a");
    Run("{do {a insert (anims 0) 0} {a set (anims 0 anim) anim}}");
    EXPECT_EQ(Run("{a get (anims 0 end)}").Float(), 60);
    a->Trigger();
    PollAt(1);
    EXPECT_EQ(anim->GetFrame(), 30);
    Run("{a set (anims 0 enable) 1 (anims 0 start) 60 (anims 0 end) 0 (anims 0 rate) 99}");
    a->Trigger();
    PollAt(1.5f);
    EXPECT_EQ(anim->GetFrame(), 45);
    a->BasicReset();
    PollAt(1.75f);
    EXPECT_EQ(anim->GetFrame(), 45);
    delete anim;
    EXPECT_EQ(Run("{a size (anims)}").Int(), 0);
}

TEST_F(Trigger, CallsOtherDirectories) {
    auto* proxy = Add<RndDir>("proxy");
    AddTrigger("b");
    const DataArrayPtr handlers(
        DataReadString("(kind (size 1) (cheer {set $fired {sprint $fired !}}))", ScriptTrust::kDisc));
    proxy->SetTypeDef(handlers->Array(0));
    EventTrigger* const a = AddTrigger("a");
    Run("{do {a insert (proxy_calls 0) 0} {a set (proxy_calls 0 event) b (proxy_calls 0 call) cheer}}");
    a->Trigger();
    EXPECT_EQ(Fired(), "a") << "nobody is called";
    Run("{a set (proxy_calls 0 proxy) proxy}");
    EXPECT_EQ(Run("{a get (proxy_calls 0 call)}").Sym(), Symbol());
    Run("{set $tolv_prop_path (proxy_calls 0 call)}");
    EXPECT_EQ(Run("{size {a proxy_calls}}").Int(), 2) << "none, or cheer";
    Run("{a set (proxy_calls 0 call) cheer}");
    Run("{do {b insert (proxy_calls 0) 0} {b set (proxy_calls 0 proxy) proxy (proxy_calls 0 event) a}}");
    a->Trigger(); // they fire each other
    EXPECT_EQ(Fired(), "!ba");
    a->BasicReset();

    const DataArrayPtr fatal(DataReadString("(kind (cheer {delete a}))", ScriptTrust::kDisc));
    proxy->SetTypeDef(fatal->Array(0));
    a->Trigger();
    EXPECT_EQ(Fired(), "");
    proxy->SetTypeDef(nullptr);
}

TEST_F(Trigger, OfAllFilmsOnlyTheNamedOnesPlayOn) {
    struct Film : TexMovie {
        DataNode Handle(DataArray* message, bool) override {
            mHeard += MakeString("%s %d", message->Sym(1), message->Int(2));
            return 0;
        }
        std::string mHeard;
    };
    auto *a = Add<Film>("a.mov"), *b = Add<Film>("b.mov");
    AddTrigger("t")->SetTypeDef(nullptr);
    Run("{do {t set (unpause_movies unpause_delay) 2} {t insert (unpause_movies movies 0) b.mov} {t "
        "trigger}}");
    PollAt(1);
    EXPECT_EQ(a->mHeard + b->mHeard, "");
    PollAt(3);
    EXPECT_EQ(a->mHeard, "set_paused 1");
    EXPECT_EQ(b->mHeard, "set_paused 0");
}

// Those of one type have a list of their own.
TEST_F(Trigger, TheConfigurationSaysWhatEventsThereAre) {
    EventTrigger* const trigger = AddTrigger("a");
    trigger->SetTypeDef(nullptr);
    EXPECT_EQ(Run("{size {a supported_events}}").Int(), 0);
    const DataArrayPtr config(DataReadString("(objects (EventTrigger (supported_events (cheer boo clap))"
                                             " (types (endgame_action (supported_events (win lose))))))",
                                             ScriptTrust::kDisc));
    SetSystemConfig(config);
    EXPECT_EQ(Run("{elem {a supported_events} 2}").Sym(), Symbol("clap"));
    const DataArrayPtr endgame(DataReadString("(endgame_action)", ScriptTrust::kDisc));
    trigger->SetTypeDef(endgame->Array(0));
    EXPECT_EQ(Run("{elem {a supported_events} 0}").Sym(), Symbol("win"));
    trigger->SetTypeDef(nullptr);
    SetSystemConfig(nullptr);
}

// ---- Records

TEST_F(Trigger, RecordsBringItBack) {
    auto* anim = Add<RndTransAnim>("anim");
    auto* picture = Add<Picture>("picture");
    EventTrigger* const a = AddTrigger("a");
    AddTrigger("b");
    a->SetTypeDef(nullptr);
    Run("{do {a insert (trigger_events 0) go} {a insert (anims 0) 0} {a set (anims 0 anim) anim (anims 0 "
        "type) dest}"
        " {a insert (hide_delays 0) 0} {a set (hide_delays 0 hide) picture (hide_delays 0 delay) 2}"
        " {a set next_link b trigger_order 1}}");
    EventTrigger* const read = Reloaded(a, "read");
    EXPECT_EQ(read->NextLink()->Name(), std::string("b"));
    EXPECT_EQ(Run("{read get (anims 0 anim)}").GetObj(), anim);
    EXPECT_EQ(Run("{read get (anims 0 type)}").Sym(), Symbol("dest"));
    EXPECT_EQ(Run("{read get (hide_delays 0 hide)}").GetObj(), picture);
    EXPECT_EQ(Run("{read get (hide_delays 0 delay)}").Float(), 2);
    EXPECT_EQ(Run("{read get trigger_order}").Int(), 1);
    Send("go");
    PollAt(3);
    EXPECT_FALSE(picture->Showing());
}

TEST_F(Trigger, OldRecordsSplitIntoOneTriggerForEachEvent) {
    auto* anim = Add<RndTransAnim>("anim");
    const auto writeAnim = [](BinStream& stream, float start) {
        stream << 0 << 0 << start << 30.0f << 0.0f << 0.0f << false << 0.0f;
    };
    MemStream stream(kBigEndian);
    stream << 5;
    WriteObjectRecord(stream);
    stream << "anim" << 2;
    stream << "cheer" << 3; // a choice of three animations
    for (float start : {1, 2, 3}) writeAnim(stream, start);
    stream << 0 << 0.5f << "unused";
    stream << "boo" << 0 << 0 << 0.0f << "unused";
    stream << 1 << "begin" << 1 << ""; // enabled by, disabled by
    auto* const first = Loaded<EventTrigger>(stream, "crowd.trig");
    EXPECT_STREQ(first->Name(), "crowd_cheer.trig");
    std::string chain;
    for (const EventTrigger* link = first; link; link = link->NextLink())
        chain += MakeString("%s ", link->Name());
    EXPECT_EQ(chain, "crowd_cheer.trig crowd_cheer_2.trig crowd_cheer_1.trig ");
    EXPECT_EQ(Run("{crowd_cheer_2.trig get (anims 0 start)}").Float(), 2);
    EXPECT_EQ(Run("{crowd_cheer.trig get (anims 0 delay)}").Float(), 0.5f);
    EXPECT_EQ(Run("{crowd_boo.trig get (enable_events 0)}").Sym(), Symbol("begin"));
    EXPECT_EQ(Run("{crowd_boo.trig size (disable_events)}").Int(), 0) << "empty names go";
    EXPECT_TRUE(anim);
}

TEST_F(Trigger, OldRecordsHideWithoutDelay) {
    auto* anim = Add<RndTransAnim>("anim");
    anim->TransKeys().Add({}, 40, true);
    auto *picture = Add<Picture>("picture"), *shown = Add<Picture>("shown");
    shown->SetShowing(false);
    MemStream stream(kBigEndian);
    stream << 8;
    WriteObjectRecord(stream);
    stream << "go" << 1 << "anim" << 0.5f << false << 0.25f; // blend, wait, delay
    stream << 0 << 1 << "shown" << 1 << "picture";           // no sounds
    stream << 0 << 1 << "" << 0 << "" << 0;                  // disabled by an empty name, no link, no calls
    Loaded<EventTrigger>(stream, "old");
    EXPECT_EQ(Run("{old get (anims 0 end)}").Float(), 40) << "as far as the animation goes";
    EXPECT_EQ(Run("{old get (anims 0 delay)}").Float(), 0.25f);
    EXPECT_EQ(Run("{old size (disable_events)}").Int(), 0);
    Send("go");
    EXPECT_FALSE(picture->Showing());
    EXPECT_TRUE(shown->Showing());
}

// ---- Tidying

TEST_F(Trigger, TidyingMergesTriggersAndFoldsFilters) {
    auto* anim = Add<RndTransAnim>("anim");
    auto* filter = Add<RndAnimFilter>("filter");
    EventTrigger *const a = AddTrigger("a"), *const b = AddTrigger("b"), *const c = AddTrigger("c");
    (void)filter;
    Run("{do {filter set anim anim type 1 start 10 end 40 scale 2}"
        " {a insert (trigger_events 0) \"Intro\\Start\"} {b insert (trigger_events 0) intro/start}"
        " {c insert (trigger_events 0) outro} {c set next_link b}"
        " {b insert (anims 0) 0} {b set (anims 0 anim) filter} {b insert (anims 1) 0} {b set (anims 1 anim) "
        "filter}}");
    Run("{cleanup_triggers scene}");
    EventTrigger* const left = dir.TryFind<EventTrigger>("a") ? a : b; // the first in the directory's order
    ASSERT_EQ(c->NextLink(), left);
    EXPECT_EQ(dir.TryFind<RndAnimFilter>("filter"), nullptr);
    const DataArrayPtr path(Symbol("anims"), 1, Symbol("anim"));
    EXPECT_EQ(left->Property(path)->GetObj(), anim);
    EXPECT_EQ(left->Property(DataArrayPtr(Symbol("anims"), 1, Symbol("end")))->Float(), 40);
    EXPECT_EQ(left->Property(DataArrayPtr(Symbol("anims"), 1, Symbol("type")))->Sym(), Symbol("loop"));
    Send("intro/start");
    EXPECT_EQ(Fired().size(), 1u) << "it listens once";
}

} // namespace
