// Labels that count and change with an animation, buttons and lists that move with the focus, ratings in
// stars.
#include "tests/ui/Interface.h"
#include "tests/ui/Words.h"

#include "core/DirLoader.h"
#include "core/Locale.h"
#include "core/MakeString.h"
#include "core/MemStream.h"
#include "game/RovuUser.h"
#include "meta/profile/SaveScreen.h"
#include "meta/shell/HelpBarWidget.h"
#include "meta/shell/Label3d.h"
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
    Frames(label, 32);
    EXPECT_STREQ(label->DisplayText(), "16,777,217 points");
    EXPECT_STREQ(DataVariable("counted").Str(), "label");
    label->SetDisplayText("and so on", true);
    Frames(label, 30);
    EXPECT_STREQ(label->DisplayText(), "and so on") << "the count has ended";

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

// Labels and buttons once kept their settings behind the base's record, and there were more of them.
class OldWidgets : public Widgets {
protected:
    template <class Base> void WriteBase(MemStream& stream, bool hasWords) {
        Record record(stream, Record::kSave);
        auto* const base = Make<RovuButton>("base");
        base->SetType("default");
        base->SetTextToken("stars_3");
        base->SetLocalXfm({{{2, 0, 0}, {0, 1, 0}, {0, 0, 1}}, {7, 0, 0}});
        if (hasWords) {
            base->Base::SyncRecord(record);
        } else {
            base->RndTransformable::SyncRecord(record);
            base->RndDrawable::SyncRecord(record);
        }
        delete base;
    }
    static void WriteUnused(MemStream& stream, int count) {
        while (count-- > 0) stream << 9;
    }
    static void WriteColors(MemStream& stream, int revision) {
        stream << revision;
        if (revision > 2) return;
        if (revision == 0) WriteUnused(stream, 4);
        stream << "custom_colors";
        if (revision == 2) stream << 6;
        WriteUnused(stream, revision == 2 ? 6 : 4);
    }

    struct Settings {
        bool fit, alignment, caps, size; // which of them the old record has
        bool straight;                   // a stretched text lost its turn
    };
    template <class T> void ExpectRead(MemStream& stream, const Settings& has) {
        stream.Seek(0, BinStream::kSeekBegin);
        auto* const read = Make<T>("read");
        read->Load(stream);
        EXPECT_TRUE(stream.Eof() && !stream.Fail());
        EXPECT_STREQ(read->DisplayText(), "***");
        EXPECT_EQ(read->Property("fit_type")->Int(), has.fit ? 1 : 0);
        EXPECT_EQ(read->Property("width")->Float(), has.fit ? 120 : 0);
        EXPECT_EQ(read->Property("alignment")->Int(), has.alignment ? 0x11 : 0x22);
        EXPECT_EQ(read->Property("caps_mode")->Int(), has.caps ? 2 : 0);
        EXPECT_EQ(read->Property("text_size")->Float(), has.size ? 50 : 30);
        EXPECT_EQ(read->LocalXfm().m.x.x, has.straight ? 1 : 2);
        EXPECT_EQ(read->LocalXfm().v.x, 7);
        delete read;
    }
};

TEST_F(OldWidgets, LabelsOfEveryRevisionAreRead) {
    for (int revision = 0; revision <= 17; ++revision) {
        for (int colors = 0; colors < (revision == 15 ? 4 : 1); ++colors) {
            SCOPED_TRACE(MakeString("%d with %d", revision, colors));
            MemStream stream(kBigEndian);
            stream << revision;
            WriteBase<UILabel>(stream, revision > 6);
            if (revision >= 6 && revision <= 9) stream << true << 120.0f << 40.0f;
            if (revision >= 10 && revision <= 13) stream << 1 << 120.0f << 40.0f;
            if (revision >= 5 && revision <= 12) stream << 1.5f;
            if (revision >= 4 && revision <= 12) stream << 0x11;
            if (revision < 2 || (revision >= 11 && revision <= 14)) WriteUnused(stream, 4);
            if (revision <= 6) stream << "default";
            if (revision >= 1 && revision <= 12) stream << true;
            if (revision <= 6) stream << "stars_3";
            if (revision < 10) WriteUnused(stream, 1);
            if (revision == 9 || revision == 10) stream << Yrn::Color();
            if (revision >= 10 && revision <= 12) stream << 0.25f << 50.0f;
            if (revision >= 11 && revision <= 13) WriteUnused(stream, 1);
            if (revision >= 11 && revision <= 14) stream << Yrn::Color();
            if (revision == 15) WriteColors(stream, colors);
            if (revision == 17)
                stream << ""
                       << "";
            ExpectRead<RovuLabel>(stream, {.fit = revision >= 6 && revision <= 13,
                                           .alignment = revision >= 4 && revision <= 12,
                                           .caps = revision >= 1 && revision <= 12,
                                           .size = revision >= 10 && revision <= 12,
                                           .straight = revision == 6 || revision == 7});
        }
    }
}

TEST_F(OldWidgets, ButtonsOfEveryRevisionAreRead) {
    for (int revision = 0; revision <= 16; ++revision) {
        SCOPED_TRACE(revision);
        MemStream stream(kBigEndian);
        stream << revision;
        WriteBase<UIButton>(stream, revision > 4);
        if (revision < 8) {
            if (revision > 2) WriteUnused(stream, 4);
            if (revision < 5) stream << "default";
            stream << true;
            if (revision > 0) stream << true;
            stream << 120.0f << 40.0f;
            if (revision < 5) stream << "stars_3";
            if (revision > 5) stream << 0x11;
        } else {
            if (revision < 12) stream << 1 << 120.0f << 40.0f;
            if (revision < 11) stream << 1.5f << 0x11;
            if (revision < 14) WriteUnused(stream, 4);
            if (revision < 11) stream << true;
            if (revision == 8) stream << Yrn::Color();
            if (revision < 11) stream << 0.25f << 50.0f;
        }
        if (revision < 12) WriteUnused(stream, 1);
        if (revision == 14) WriteColors(stream, 1);
        if (revision >= 13 && revision <= 15) stream << "box.mesh";
        ExpectRead<RovuButton>(stream, {.fit = revision < 12,
                                        .alignment = revision >= 6 && revision <= 10,
                                        .caps = revision >= 1 && revision <= 10,
                                        .size = revision >= 8 && revision <= 10,
                                        .straight = revision < 7});
    }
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

    swatch->Send(Message("set_colors", DataNode(palette)));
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

    // Once there it may pulse, over and over.
    auto* const pulse = Make<RndTransAnim>("pulse");
    pulse->SetRate(RndAnimatable::kRateUI);
    pulse->TransKeys().Add(Vector3(30, 0, 0), 0, false);
    pulse->TransKeys().Add(Vector3(60, 0, 0), 30, false);
    list->SetProperty("pulse_anim", DataNode(static_cast<Yrn::Object*>(pulse)));
    for (const int frames : {20, 60, 120}) {
        Interface::Frames(frames);
        EXPECT_NEAR(offset(0, true), 40, 0.1f);
    }
    EXPECT_NEAR(offset(0, false), 30, 0.1f);
}

// In a row, from the text's side outwards; nobody needs those of an instrument that is not there.
TEST_F(Widgets, HintsHaveIconsForEachInstrument) {
    const auto label = [&](const char* name, int alignment) {
        auto* const made = Make<RovuLabel>(name);
        made->SetType("default");
        made->SetProperty("alignment", alignment);
        made->SetLocalPos({5, 0, 0});
        return made;
    };
    for (const auto& [name, alignment, side] : {std::tuple("left", 0x21, 1), {"right", 0x24, -1}}) {
        RovuLabel* const text = label(MakeString("%s_text.lbl", name), alignment);
        RovuLabel* icons[3];
        for (const auto& [i, family] : {std::pair(0, "fret"), {1, "drum"}, {2, "vocal"}})
            icons[i] = label(MakeString("%s_icon_%s.lbl", name, family), 0x21);
        HelpBarWidget hint(name, 0, false, mMain);
        hint.PlaceIcons({.mShown = {true, false, true}, .mWidths = {10, 20, 30}, .mLabelSpace = 4});
        EXPECT_TRUE(icons[0]->Showing() && !icons[1]->Showing() && icons[2]->Showing());
        EXPECT_EQ(icons[0]->LocalXfm().v.x, 5);
        EXPECT_EQ(icons[2]->LocalXfm().v.x, 5 + side * 10);
        EXPECT_EQ(text->LocalXfm().v.x, 5 + side * 44);
    }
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

// A character is a mesh and what hangs on it, as wide as its box.
TEST_F(Widgets, LinesOfMeshesAreCentred) {
    Yrn::Object::Register<RndDir>();
    Yrn::Object::Register<RndTransformable>();
    RndDir letters;
    letters.SetName("letters", &letters);
    const auto part = [&](const char* name, float width) {
        auto* const mesh = new RndMesh;
        mesh->SetName(name, &letters);
        mesh->SetNumVerts(2);
        mesh->Verts()[1].pos.x = width;
        return mesh;
    };
    RndMesh* const a = part("41.mesh", 10);
    for (const char* const name : {"dot.mesh", "ring.mesh", "dash.mesh", "hook.mesh"})
        part(name, 1)->SetTransParent(a, false);
    part("41_box.mesh", 10), part("20_box.mesh", 4);
    ASSERT_TRUE(DirLoader::SaveObjects("letters.tolv", &letters));
    letters.DeleteObjects();

    auto* const line = Make<Label3d>("line");
    line->SetProperty("localize", 0);
    line->SetProperty("resource", "letters.tolv");
    line->SetProperty("all_caps", 1);
    const auto places = [&](Label3d* of) {
        std::string text;
        for (RndTransformable* const glyph : of->TransChildren().at(0)->TransChildren())
            text +=
                MakeString("%g:%d ", glyph->WorldXfm().v.x, static_cast<int>(glyph->TransChildren().size()));
        return text;
    };
    line->SetProperty("text", "a ba"); // 28 wide: there is no B, which leaves a space
    EXPECT_EQ(places(line), "-9:4 9:4 ");
    line->SetProperty("max_width", 14.0f);
    EXPECT_EQ(places(line), "-4.5:4 4.5:4 ");

    MemStream stream;
    line->Save(stream);
    stream.Seek(0, BinStream::kSeekBegin);
    auto* const read = Make<Label3d>("read");
    read->Load(stream);
    EXPECT_TRUE(stream.Eof() && !stream.Fail());
    EXPECT_EQ(places(read), "-4.5:4 4.5:4 ");
}
