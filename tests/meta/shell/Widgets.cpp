// Labels that count and change with an animation, buttons and lists that move with the focus, ratings in
// stars.
#include "tests/ui/Interface.h"
#include "tests/ui/Words.h"

#include "core/DirLoader.h"
#include "core/Locale.h"
#include "core/MemStream.h"
#include "game/RovuUser.h"
#include "meta/profile/SaveScreen.h"
#include "meta/shell/RovuButton.h"
#include "meta/shell/RovuInit.h"
#include "meta/shell/RovuList.h"
#include "meta/shell/RovuSwatch.h"
#include "meta/shell/StarDisplay.h"
#include "meta/shell/V6Label.h"
#include "online/Invitations.h"
#include "render/TransAnim.h"
#include "system/PlatformMgr.h"
#include "ui/UILabelDir.h"

namespace {

constexpr const char* kWidgetConfig = R"(
    (ui (use_joypad 0) (enable_auto_repeat 1)
       (cam (fov 34.516) (near 10) (far 5000) (y -772.5) (z-range 0 1)) (env (ambient 1 1 1)))
    (joypad (hold_ms 400) (repeat_ms 100))
    (locale 'words.dta')
    (objects
       (UIComponent (select_frames 3))
       (RovuLabel (init {$this set_type default}) (types (default (resource_file 'look.tolv'))))
       (RovuButton (init {$this set_type default}) (types (default (resource_file 'look.tolv'))))
       (StarDisplay (types (default (resource_file 'look.tolv'))))))";

class Widgets : public Interface {
protected:
    Widgets() : Interface(kWidgetConfig) {}

    void SetUp() override {
        WriteWords(folder, "(points '%s points') (stars_3 '***') (story_stars_fmt '%d/%d')"
                           "(story_stars_fmt_diff_alpha '%s') (star_display_stars_char 'X')"
                           "(star_display_max_diff_stars_char 'x') (star_display_empty_stars_char 'o')"
                           "(locale_separator ',')");
        Interface::SetUp();
        TheLocale.Init();
        TheLoadMgr.RegisterFactory("tolv", DirLoader::New);
        DataSetMacro("INIT_ROVU", DataArrayPtr());
        Yrn::Object::Register<RndPropAnim>();
        Yrn::Object::Register<RndTransAnim>();
        RovuInit();
        SaveLook();
    }
    void TearDown() override {
        Interface::TearDown();
        TheLocale.Terminate();
        DataSetMacro("INIT_ROVU", nullptr);
    }

    // Within 10 frames
    static void AnimateFloat(RndPropAnim& anim, Yrn::Object* target, DataArray* path, float from, float to) {
        anim.SetRate(RndAnimatable::kRateUI);
        anim.AddKeys(target, path, PropKeys::kFloat);
        anim.SetKeyVal(target, path, 0, DataNode(from));
        anim.SetKeyVal(target, path, 10, DataNode(to));
    }

    // A font, and a focus animation that makes the text twice as wide within 10 frames.
    static void SaveLook() {
        UILabelDir look;
        look.SetName("look", &look);
        auto* const font = new RndFont;
        font->SetName("font", &look);
        auto* const text = new RndText;
        text->SetName("text", &look);
        text->SetFont(font);
        auto* const focus = new RndPropAnim;
        focus->SetName("focus.anim", &look);
        AnimateFloat(*focus, text, DataArrayPtr(DataNode(Symbol("local_xfm")), DataNode(Symbol("x_scale"))),
                     1, 2);
        look.SetProperty("text_obj", DataNode(static_cast<Yrn::Object*>(text)));
        look.SetProperty("focus_anim", DataNode(static_cast<Yrn::Object*>(focus)));
        look.SyncObjects();
        DirLoader::SaveObjects("look.tolv", &look);
        look.DeleteObjects();
    }

    // Polls the widget together with the interface.
    void Frames(RndPollable* widget, int count) {
        while (count-- > 0) {
            Frame();
            widget->Poll();
        }
    }

    TempFolder folder;
};

TEST_F(Widgets, LabelsCountToExactlyTheirNumber) {
    auto* const label = Make<RovuLabel>("label");
    SetType(mUI.get(), "(count_done ($label) {set $counted {$label name}} 1)");
    Run("{label start_count 0 16777217 1000 points}");
    Frames(label, 1);
    EXPECT_STREQ(label->DisplayText(), "279,620 points"); // a sixtieth of the way
    Frames(label, 29);
    EXPECT_STREQ(label->DisplayText(), "8,388,608 points");
    EXPECT_TRUE(label->IsCounting());
    Frames(label, 32);
    EXPECT_STREQ(label->DisplayText(), "16,777,217 points");
    EXPECT_FALSE(label->IsCounting());
    EXPECT_STREQ(DataVariable("counted").Str(), "label");

    Run("{set $counted 0}");
    Run("{label start_count 5 70000 1000 points}");
    Run("{label finish_count}");
    EXPECT_STREQ(label->DisplayText(), "70,000 points");
    Frames(label, 90);
    EXPECT_EQ(DataVariable("counted").Int(), 0);
}

TEST_F(Widgets, LabelsHideTheOldTextBeforeTheNewOneComes) {
    auto* const label = Make<RovuLabel>("label");
    auto* const hide = Make<RndPropAnim>("hide");
    AnimateFloat(*hide, label, DataArrayPtr(DataNode(Symbol("alpha"))), 1, 0);
    label->SetInAnim(hide);
    label->SetDisplayText("first", true); // nothing was shown, so there is nothing to hide
    EXPECT_STREQ(label->DisplayText(), "first");
    label->SetDisplayText("second", true);
    label->SetDisplayText("third", true);
    Frames(label, 3);
    EXPECT_STREQ(label->DisplayText(), "first");
    Frames(label, 20);
    EXPECT_STREQ(label->DisplayText(), "third");
}

TEST_F(Widgets, LabelsTellFriendsApartByTheirCodes) {
    auto* const label = Make<V6Label>("label");
    const std::pair<Friend, const char*> kCases[] = {
        {{.mName = "Robin", .mKey = 123456789012}, "Robin (1234-5678-9012)"},
        {{.mName = "Robin", .mKey = 12345}, "Robin (0000-0001-2345)"},
        {{.mName = "100%s", .mKey = 1}, "100%s (0000-0000-0001)"},
        {{.mName = "add FRIEND", .mKey = 12345}, "add FRIEND"},
    };
    for (const auto& [who, text] : kCases) {
        label->SetFriendName(who);
        EXPECT_STREQ(label->DisplayText(), text);
    }
    label->SetFriendGame({.mName = "Robin", .mGame = "Story"});
    EXPECT_STREQ(label->DisplayText(), "Story");
    Make<SaveScreen>("save_screen");
    Run("{label set_dialog_title save_screen}");
    EXPECT_STREQ(label->DisplayText(), "") << "what the last dialog was called";
}

TEST_F(Widgets, LabelsNameUsersAndScores) {
    auto* const label = Make<V6Label>("label");
    MemStream stream; // as another machine tells of its user
    stream << 1 << "Robin" << OnlineID();
    stream.Seek(0, BinStream::kSeekBegin);
    Make<RemoteRovuUser>("robin")->SyncLoad(stream, 0);
    Run("{label set_user_name robin}");
    EXPECT_STREQ(label->DisplayText(), "Robin");
    Run("{label set_user_name 0}");
    EXPECT_STREQ(label->DisplayText(), ThePlatformMgr.GetName(0));
    Run("{label set_intro_name robin}");
    EXPECT_STREQ(label->DisplayText(), "Robin");
    Run("{label set_score_or_stars '' 12345}");
    EXPECT_STREQ(label->DisplayText(), "12,345");
    label->SetSubtitle(DataArrayPtr(DataNode(0), DataNode(9), DataNode(Symbol("stars_3"))));
    EXPECT_STREQ(label->DisplayText(), "***");
    label->SetSubtitle(DataArrayPtr(DataNode(0), DataNode(9), DataNode(Symbol("no such line"))));
    EXPECT_STREQ(label->DisplayText(), "") << "a missing line is no token on the film";
}

// From before the label's settings were the base's own
TEST_F(Widgets, LabelsReadTheirOldestRecords) {
    MemStream stream(kBigEndian);
    stream << 5;
    Record base(stream, Record::kSave);
    RovuLabel blank;
    blank.RndTransformable::SyncRecord(base);
    blank.RndDrawable::SyncRecord(base);
    stream << 1.5f << 0x11 << "default" << true << "stars_3" << 0;
    stream.Seek(0, BinStream::kSeekBegin);
    auto* const label = Make<RovuLabel>("old");
    label->Load(stream);
    EXPECT_TRUE(stream.Eof() && !stream.Fail());
    EXPECT_STREQ(label->DisplayText(), "***");
    EXPECT_EQ(label->Property("alignment")->Int(), 0x11);
    EXPECT_EQ(label->Property("caps_mode")->Int(), 2);
}

TEST_F(Widgets, ButtonsMoveTheirOwnTextWithTheFocus) {
    auto* const button = Make<RovuButton>("button");
    auto* const other = Make<RovuButton>("other");
    for (RovuButton* each : {button, other}) {
        each->SetType("default");
        each->SetDisplayText("Play", true);
    }
    const auto width = [](const RovuButton* each) { return each->TextObj()->LocalXfm().m.x.x; };
    button->SetState(UIComponent::kFocused);
    Frames(button, 10);
    EXPECT_GT(width(button), 1.1f);
    EXPECT_LT(width(button), 1.9f);
    Frames(button, 30);
    EXPECT_FLOAT_EQ(width(button), 2);
    EXPECT_FLOAT_EQ(width(other), 1);
    button->SetState(UIComponent::kNormal);
    Frames(button, 40);
    EXPECT_FLOAT_EQ(width(button), 1);
}

TEST_F(Widgets, ASwatchHasARowForEachColour) {
    auto* const palette = Make<ColorPalette>("paint.pal");
    auto* const swatch = Make<RovuSwatch>("swatch");
    UIColor plain;
    EXPECT_EQ(swatch->NumData(), 0);
    EXPECT_EQ(swatch->SlotColorOverride(0, 0, nullptr, &plain), &plain);

    swatch->Handle(Message("set_colors", DataNode(palette)), true);
    const DataArrayPtr colors(DataReadString(
        "{paint.pal insert (colors 0) 0xFF} {paint.pal insert (colors 1) 0xFF00}", ScriptTrust::kDisc));
    for (int i = 0; i < 2; ++i) colors->Command(i)->Execute();
    EXPECT_EQ(swatch->NumData(), 2);
    EXPECT_EQ(swatch->SlotColorOverride(1, 1, nullptr, &plain)->GetColor(), palette->Color(1));
    EXPECT_EQ(swatch->SlotColorOverride(2, 2, nullptr, &plain), &plain);
}

TEST_F(Widgets, ListsMoveTheSelectedRowAndTurnRoundHalfway) {
    auto* const list = Make<RovuList>("list");
    auto* const anim = Make<RndTransAnim>("anim");
    anim->SetRate(RndAnimatable::kRateUI);
    anim->TransKeys().Add(Vector3(0, 0, 0), 0, false);
    anim->TransKeys().Add(Vector3(30, 0, 0), 30, false);
    list->SetProperty("focus_anim", DataNode(static_cast<Yrn::Object*>(anim)));
    const auto offset = [&](int row, bool selected) {
        UIListElementDrawState state;
        state.mDisplay = row;
        state.mWidgetState = selected ? kUIListWidgetHighlight : kUIListWidgetActive;
        Transform xfm;
        list->AdjustTrans(xfm, state);
        return xfm.v.x;
    };
    Frame();
    list->Enter();
    EXPECT_FLOAT_EQ(offset(0, true), 30); // there already
    EXPECT_FLOAT_EQ(offset(1, false), 0);
    offset(0, false);
    offset(1, true);
    Interface::Frames(20); // a third of a second: 10 of 30 frames
    EXPECT_NEAR(offset(0, false), 20, 0.1f);
    EXPECT_NEAR(offset(1, true), 10, 0.1f);
    offset(0, true);
    Interface::Frames(10);
    EXPECT_NEAR(offset(0, true), 25, 0.1f);
    Interface::Frames(20);
    EXPECT_FLOAT_EQ(offset(0, true), 30);
}

TEST_F(Widgets, RatingsAreRowsOfStarsOrCounts) {
    auto* const display = Make<StarDisplay>("display");
    const auto shows = [&] {
        std::string texts;
        for (RndTransformable* child : display->TransChildren())
            if (auto* const label = dynamic_cast<RovuLabel*>(child); label && label->Showing())
                texts += std::string(label->DisplayText()) + " ";
        return texts;
    };
    display->DrawShowing(); // takes the labels as children
    display->SetValues(3, 5);
    EXPECT_EQ(shows(), "*** ");
    display->SetValues(12, 40);
    EXPECT_EQ(shows(), "12/40 * ");
    Run("{display set other_difficulty_stars 1}");
    display->SetValues(2, 5, 4);
    EXPECT_EQ(shows(), "----- "); // its signs come with its look
    display->SetValues(7, 5);
    EXPECT_EQ(shows(), " ");
}

} // namespace
