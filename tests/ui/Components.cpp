// Focus and selection in a panel's scene, and the components that hold a value.
#include "tests/ui/Interface.h"

#include "core/MemStream.h"
#include "core/Record.h"
#include "ui/PanelDir.h"
#include "ui/UIButton.h"
#include "ui/UIMsgs.h"
#include "ui/UIPicture.h"
#include "ui/UISlider.h"
#include "ui/UITrigger.h"

#include <map>

namespace {

// A screen whose panel shows a scene made here. Its script writes down what components say.
class Components : public Interface {
protected:
    void SetUp() override {
        Interface::SetUp();
        panel = Make<UIPanel>("panel");
        scene.SetName("scene", &scene);
        screen = Screen("screen", "(panels panel)"
                                  "(component_select ($c) {set $log {sprint $log '!' {$c name}}})"
                                  "(component_select_done ($c) {set $log {sprint $log '.' {$c name}}})"
                                  "(component_scroll ($c) {set $log {sprint $log '~' {$c name}}})"
                                  "(component_focus ($c) {set $log {sprint $log '>' {$c name}}})");
        DataVariable("log") = DataNode("");
    }
    template <class T> T* Add(const char* name) {
        T* const component = new T;
        component->SetName(name, &scene);
        return component;
    }
    void Show() {
        scene.SyncObjects();
        mUI->GotoScreen(screen, false, false);
        Frame();
        panel->SetLoadedDir(&scene, false);
        Settle();
    }
    std::string Said() {
        const std::string said = DataVariable("log").Str();
        DataVariable("log") = DataNode("");
        return said;
    }
    const char* Focus() { return scene.FocusComponent() ? scene.FocusComponent()->Name() : ""; }

    PanelDir& scene = *new PanelDir; // the panel's, once it shows
    UIPanel* panel;
    UIScreen* screen;
};

void Link(UIComponent* from, const char* link, UIComponent* to) {
    from->SetProperty(Symbol(link), DataNode(static_cast<Yrn::Object*>(to)));
}

// a - b      "nav_right" from a to b, "nav_down" from a to c and from c to d
// c
// d
class Navigation : public Components {
protected:
    void SetUp() override {
        Components::SetUp();
        for (const char* name : {"a", "b", "c", "d"}) at[*name] = Add<UIComponent>(name);
        Link(at['a'], "nav_right", at['b']);
        Link(at['a'], "nav_down", at['c']);
        Link(at['c'], "nav_down", at['d']);
        Show();
        scene.SetFocusComponent(at['a'], Symbol());
        Said();
    }
    std::map<char, UIComponent*> at;
};

TEST_F(Navigation, DirectionsFollowTheLinksBothWays) {
    const struct {
        JoypadAction action;
        const char* to;
    } kWalk[] = {{kActionDown, "c"}, {kActionDown, "d"}, {kActionDown, "d"},  {kActionUp, "c"},
                 {kActionUp, "a"},   {kActionUp, "a"},   {kActionRight, "b"}, {kActionLeft, "a"}};
    for (const auto& step : kWalk) {
        Press(mUI.get(), step.action, JoypadButton(step.action + (int(kPadUp) - kActionUp)));
        EXPECT_STREQ(Focus(), step.to);
    }
    EXPECT_EQ(Said(), ">c>d>c>a>b>a");
}

TEST_F(Navigation, AStrumBarAlsoGoesSideways) {
    scene.SetFocusComponent(at['b'], Symbol());
    Press(mUI.get(), kActionUp, kPadNoButton);
    EXPECT_STREQ(Focus(), "a");
    Link(at['a'], "nav_down", nullptr);
    Press(mUI.get(), kActionDown, kPadNoButton);
    EXPECT_STREQ(Focus(), "b");
}

TEST_F(Navigation, DisabledComponentsArePassedBy) {
    scene.DisableComponent(at['c'], JoypadAction(-1));
    Press(mUI.get(), kActionDown, kPadDown);
    EXPECT_STREQ(Focus(), "d");
    scene.DisableComponent(at['d'], JoypadAction(-1)); // which gives the focus away, up past c
    EXPECT_STREQ(Focus(), "a");
    Link(at['d'], "nav_down", at['c']);
    Press(mUI.get(), kActionDown, kPadDown); // into a ring of disabled ones
    EXPECT_STREQ(Focus(), "a");
    for (const char name : {'b', 'a'}) scene.DisableComponent(at[name], JoypadAction(-1));
    EXPECT_STREQ(Focus(), "");
    scene.EnableComponent(at['d'], PanelDir::kFocusIfNone);
    EXPECT_STREQ(Focus(), "d");
    delete at['d'];
    EXPECT_NE(scene.FocusComponent(), nullptr) << "the first of the others";
}

// ---- Selecting

TEST_F(Components, ASelectionIsShownBeforeItIsDone) {
    auto* const button = Add<UIButton>("go");
    auto* const other = Add<UIButton>("other");
    Show();
    scene.SetFocusComponent(button, Symbol());
    Said();
    EXPECT_FALSE(Press(other, kActionConfirm));
    EXPECT_FALSE(Press(button, kActionCancel));
    EXPECT_TRUE(Press(mUI.get(), kActionConfirm));
    EXPECT_EQ(Said(), "!go");
    EXPECT_TRUE(mUI->InComponentSelect());
    Press(mUI.get(), kActionConfirm); // held back
    panel->SetPaused(true);           // which must not keep the screen waiting for ever
    Frames(2);
    EXPECT_EQ(Said(), "");
    Frame();
    EXPECT_EQ(Said(), ".go");
    EXPECT_EQ(button->GetState(), UIComponent::kFocused);
}

TEST_F(Components, AMockSelectionTellsNobodyAndChangesNothing) {
    auto* const button = Add<UIButton>("go");
    Show();
    const UIComponent::State states[] = {UIComponent::kNormal, UIComponent::kFocused, UIComponent::kDisabled};
    for (const UIComponent::State state : states) {
        button->SetState(state);
        button->MockSelect();
        EXPECT_EQ(button->GetState() == UIComponent::kSelecting, state != UIComponent::kDisabled);
        Frames(4);
        EXPECT_EQ(button->GetState(), state);
    }
    button->SetState(UIComponent::kFocused);
    Said();
    button->SendSelect(nullptr);
    button->MockSelect(); // both consoles at once: the real one counts
    Frames(4);
    EXPECT_EQ(Said(), "!go.go");
}

// ---- Sliders

TEST_F(Components, ASliderMovesByDirectionOrAfterItWasPicked) {
    auto* const slider = Add<UISlider>("volume");
    Show();
    slider->SetNumSteps(3);
    EXPECT_TRUE(Press(slider, kActionRight));
    EXPECT_TRUE(Press(slider, kActionRight));
    EXPECT_TRUE(Press(slider, kActionRight)) << "answered, though it is the last step";
    EXPECT_EQ(slider->Frame(), 1.0f);
    EXPECT_EQ(Said(), "~volume~volume");

    slider->SetProperty("select_to_scroll", DataNode(1));
    EXPECT_FALSE(Press(slider, kActionLeft));
    EXPECT_FALSE(Press(slider, kActionCancel));
    EXPECT_TRUE(Press(slider, kActionConfirm));
    EXPECT_TRUE(Press(slider, kActionLeft));
    EXPECT_TRUE(Press(slider, kActionUp, kPadUp)) << "the focus stays";
    EXPECT_EQ(slider->Current(), 1);
    EXPECT_TRUE(Press(slider, kActionCancel));
    EXPECT_EQ(slider->Current(), 2);
}

// ---- Triggers

class Fade : public RndAnimatable {
    OBJECT_CLASS(Fade, "Fade", RndAnimatable);

public:
    float EndFrame() override { return 30; }
};
const Messages<Fade> Fade::kMessages = {};
const Properties<Fade> Fade::kProperties = {};

// Triggers were components once, with one event and one animation.
TEST_F(Components, OldTriggersStillHoldTheScreen) {
    Add<Fade>("fade");
    MemStream stream(kBigEndian);
    Record record(stream, Record::kSave);
    stream << 0;
    UIComponent component;
    component.UIComponent::SyncRecord(record);
    stream << "ui_exit"
           << "fade" << true;
    stream.Seek(0, BinStream::kSeekBegin);
    auto* const trigger = Add<UITrigger>("leave.trig");
    trigger->Load(stream);
    EXPECT_TRUE(!stream.Fail() && stream.Eof());
    Show();
    Screen("next", "(panels)");
    Run("{ui goto_screen next}");
    Frames(45);
    EXPECT_EQ(mUI->CurrentScreen(), screen);
    Frames(20);
    EXPECT_NE(mUI->CurrentScreen(), screen);
}

TEST_F(Components, ABlockingTriggerHoldsTheScreen) {
    auto* const trigger = Add<UITrigger>("leave.trig");
    auto* const fade = Add<Fade>("fade");
    const auto set = [&](const char* path, const DataNode& value) {
        const DataArrayPtr names(DataReadString(path, ScriptTrust::kDisc));
        trigger->SetProperty(names->Array(0), value);
    };
    trigger->InsertProperty(DataArrayPtr(DataNode(Symbol("anims")), DataNode(0)), DataNode(0));
    set("(anims 0 anim)", DataNode(static_cast<Yrn::Object*>(fade)));
    trigger->InsertProperty(DataArrayPtr(DataNode(Symbol("trigger_events")), DataNode(0)),
                            DataNode(Symbol("ui_exit")));
    trigger->SetProperty("block_transition", DataNode(1));
    Show();
    Screen("next", "(panels)");
    Run("{ui goto_screen next}");
    Frames(45);
    EXPECT_EQ(mUI->CurrentScreen(), screen);
    EXPECT_GT(fade->GetFrame(), 20);
    Frames(20);
    EXPECT_NE(mUI->CurrentScreen(), screen);
}

} // namespace
