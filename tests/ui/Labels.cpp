// What labels show, and how they fit it into their box.
#include "tests/ui/Interface.h"
#include "tests/ui/Words.h"

#include "core/DirLoader.h"
#include "core/Locale.h"
#include "core/MemStream.h"
#include "render/Rnd.h"
#include "ui/UILabel.h"
#include "ui/UILabelDir.h"

namespace {

constexpr const char* kLabelConfig = R"(
    (ui (use_joypad 0) (enable_auto_repeat 1)
       (cam (fov 34.516) (near 10) (far 5000) (y -772.5) (z-range 0 1)) (env (ambient 1 1 1)))
    (joypad (hold_ms 400) (repeat_ms 100))
    (locale 'words.dta')
    (objects
       (UIComponent (select_frames 3))
       (UILabel (init {$this set_type default}) (types (default (resource_file 'look.tolv'))))))";

// A font whose every character is as wide as half the text's size.
class Labels : public Interface {
protected:
    Labels() : Interface(kLabelConfig) {}
    void SetUp() override {
        WriteWords(folder, "(score '%d points for %s') (gold 'Gold') (locale_separator ',')");
        Interface::SetUp();
        TheLocale.Init();
        TheLoadMgr.RegisterFactory("tolv", DirLoader::New);
        UILabelDir look;
        look.SetName("look", &look);
        auto* const font = new RndFont;
        font->SetName("font", &look);
        for (unsigned short ch = 32; ch < 256; ++ch) font->SetGlyph(ch, {0, 0, 0.5f, 0.5f});
        auto* const text = new RndText;
        text->SetName("text", &look);
        text->SetFont(font);
        look.SetProperty("text_obj", DataNode(static_cast<Yrn::Object*>(text)));
        look.SyncObjects();
        DirLoader::SaveObjects("look.tolv", &look);
        look.DeleteObjects();
        label = Make<UILabel>("label");
        label->SetType("default");
        label->SetProperty("text_size", DataNode(10.0f));
    }
    void TearDown() override {
        Interface::TearDown();
        TheLocale.Terminate();
    }
    const char* Shown() { return label->TextObj()->Text(); }

    TempFolder folder;
    UILabel* label;
};

TEST_F(Labels, ShowNumbersTokensAndFormats) {
    const struct {
        const char *script, *shown, *token;
    } kCases[] = {
        {"{label set text_token gold}", "Gold", "gold"},
        {"{label set text_token silver}", "silver", "silver"},
        {"{label set_int 1234567 1}", "1,234,567", ""},
        {"{label set_int 1234567}", "1234567", ""},
        {"{label set_float '%.1f' 2.25}", "2.2", ""},
        {"{label set_token_fmt score 7 gold}", "7 points for Gold", "score"},
        {"{label set_token_fmt (score 8 \"gold\")}", "8 points for gold", "score"},
        {"{label set_token_fmt nothing 8}", "nothing", "nothing"},
        {"{label set edit_text 'typed in'}", "typed in", ""},
        {"{label set text_token gold}", "Gold", "gold"},
        {"{label set edit_text ''}", "Gold", "gold"},
        {"{label set icon 'xyz'}", "x", ""},
        {"{label set edit_text 'hidden by the icon'}", "x", ""},
    };
    for (const auto& each : kCases) {
        Run(each.script);
        EXPECT_STREQ(Shown(), each.shown) << each.script;
        EXPECT_STREQ(label->TextToken().Str(), each.token) << each.script;
    }
}

TEST_F(Labels, LeaveOutWhatDoesNotFit) {
    const struct {
        const char* text;
        float width;
        const char* suffix;
        bool markup;
        const char* shown;
    } kCases[] = {
        {"Hello World", 56, "", false, "Hello World"},
        {"Hello World", 50, "", false, "Hello..."},
        {"Hello World", 36, "", false, "Hell..."},
        {"Unbreakable", 41, "", false, "Unbre..."},
        {"A long song (live)", 80, " (live)", false, "A lon... (live)"},
        {"xy\xC3\xA9zzzz", 31, "", false, "xy\xC3\xA9..."},
        {"xy\xC3\xA9zzzz", 26, "", false, "xy..."},
        {"ab<color 1 2 3>cdefgh", 31, "", true, "ab..."},
        {"Hello", 1, "", false, "..."},
    };
    label->SetProperty("fit_type", DataNode(3));
    for (const auto& each : kCases) {
        label->SetProperty("markup", DataNode(each.markup));
        label->SetProperty("width", DataNode(each.width));
        label->SetPreserveTruncText(each.suffix);
        label->SetDisplayText(each.text, true);
        EXPECT_STREQ(Shown(), each.shown);
    }
}

TEST_F(Labels, KnowTheFilesOfTheirLooks) {
    EXPECT_EQ(Run("{ui is_resource 'look.tolv' UILabel}").Int(), 1);
    EXPECT_EQ(Run("{ui is_resource 'label.tolv' UILabel}").Int(), 0);
}

TEST_F(Labels, ShrinkOrStretchToTheBox) {
    label->SetProperty("width", DataNode(25.0f));
    label->SetProperty("fit_type", DataNode(2));
    label->SetDisplayText("1234567890", true);
    EXPECT_LE(label->TextObj()->MaxLineWidth(), 25.0f);
    EXPECT_GT(label->TextObj()->Size(), 4.5f);
    label->SetDisplayText("12", true);
    EXPECT_EQ(label->TextObj()->Size(), 10.0f);
    label->SetProperty("fit_type", DataNode(1));
    label->SetProperty("height", DataNode(40.0f));
    EXPECT_FLOAT_EQ(label->TextObj()->LocalXfm().m.x.x, 2.5f);
    EXPECT_FLOAT_EQ(label->TextObj()->LocalXfm().m.z.z, 4);
}

TEST_F(Labels, StandBesideOneAnother) {
    UILabel* const other = Make<UILabel>("other");
    other->SetType("default");
    other->SetProperty("text_size", DataNode(10.0f));
    other->SetLocalPos({100, 3, 4});
    label->SetDisplayText("1234", true); // 20 wide
    other->SetDisplayText("12", true);   // 10 wide
    Run("{label center_with_label other 0 6}");
    EXPECT_FLOAT_EQ(label->LocalXfm().v.x, 108);
    EXPECT_FLOAT_EQ(other->LocalXfm().v.x, 87);
    Run("{label attach_to_label other 0 6}");
    EXPECT_FLOAT_EQ(label->LocalXfm().v.x, 100);
    EXPECT_EQ(other->LocalXfm().v.z, 4);
}

TEST_F(Labels, TakeTheHeightOfTheirLines) {
    const auto height = [&](const char* script) {
        Run(script);
        Run("{label adjust_height}");
        return label->Property("height")->Float();
    };
    const float one = height("{do {label set width 40} {label set edit_text 'one'}}");
    EXPECT_GT(one, 0);
    EXPECT_FLOAT_EQ(height("{label set edit_text 'one two three'}"), 2 * one);
    EXPECT_FLOAT_EQ(height("{label set reserve_lines 4}"), 4 * one) << "as many as it may get";
    EXPECT_FLOAT_EQ(height("{label set fit_type 1}"), 4 * one) << "of those that do not wrap it is their own";
}

// The mouse of an editor hits the letters, not the box. Its outline blinks red when the text breaks out.
TEST_F(Labels, AreHitAndOutlinedWhereTheyStand) {
    struct Outline : Rnd {
        void DrawLine(const Vector3& a, const Vector3& b, const Yrn::Color& color, bool) override {
            for (const Vector3& end : {a, b}) mBox.GrowToContain(end, mLines++ == 0);
            mGreen = color.g;
        }
        Box mBox;
        int mLines = 0;
        float mGreen = 0;
    };
    Run("{do {label set alignment 0x11} {label set width 40} {label set height 30} {label set edit_text "
        "'word'}}");
    label->SetLocalPos({100, 0, 0});
    float distance = 0;
    Plane plane;
    EXPECT_EQ(label->Collide({{115, -10, -5}, {115, 10, -5}}, distance, plane), label);
    EXPECT_EQ(label->Collide({{125, -10, -5}, {125, 10, -5}}, distance, plane), nullptr);
    EXPECT_EQ(label->CollidePlane(Plane(Vector3(121, 0, 0), Vector3(-1, 0, 0))), 1);
    Box letters({100, 0, 0}, {100, 0, 0});
    label->GrowBoundingBox(letters);
    EXPECT_EQ(letters.max.x, 120);
    EXPECT_EQ(letters.max.z, 0);
    EXPECT_EQ(letters.min.z, -10);

    const auto outline = [&](float seconds) {
        Outline drawn;
        TheRnd = &drawn;
        TheTaskMgr.SetUISeconds(seconds, false);
        Run("{label highlight}");
        TheRnd = nullptr;
        EXPECT_EQ(drawn.mBox.min.x, 100);
        EXPECT_EQ(drawn.mBox.max.x, 140);
        EXPECT_EQ(drawn.mBox.min.z, -30);
        return drawn.mGreen < 0.5f ? "red" : "yellow";
    };
    EXPECT_STREQ(outline(1.2f), "yellow");
    Run("{do {label set fixed_length 3} {label set_display_text 'longer'}}");
    EXPECT_STREQ(outline(1.2f), "red");
    EXPECT_STREQ(outline(1.7f), "yellow");
    Run("{do {label set fixed_length 0} {label set reserve_lines 1}}");
    Run("{label set_display_text 'one two six ten'}");
    EXPECT_STREQ(outline(2.2f), "red");
}

TEST_F(Labels, OldRecordsMoveToTheirAnchor) {
    MemStream stream(kBigEndian);
    stream << 3;
    UIComponent().Save(stream);
    stream << true << "gold" << 12.0f << 0x11 << 0 << 1.0f << 0.0f << 0 << 10.0f << 4.0f;
    stream.Seek(0, BinStream::kSeekBegin);
    label->Load(stream);
    EXPECT_TRUE(stream.Eof() && !stream.Fail());
    EXPECT_STREQ(label->DisplayText(), "Gold");
    EXPECT_EQ(label->LocalXfm().v.x, -5);
    EXPECT_EQ(label->LocalXfm().v.z, 2);

    MemStream now(kBigEndian);
    label->Save(now);
    now.Seek(0, BinStream::kSeekBegin);
    UILabel* const copy = Make<UILabel>("copy");
    copy->Load(now);
    EXPECT_TRUE(now.Eof() && !now.Fail());
    EXPECT_EQ(copy->LocalXfm().v.x, -5);
    EXPECT_STREQ(copy->DisplayText(), "Gold");
}

} // namespace
