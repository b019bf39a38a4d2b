// Text: how it is divided and placed, markup, fallback fonts, lines of fixed length, records.
#include "render/Text.h"

#include "core/MemStream.h"
#include "core/Record.h"
#include "tests/render/AnimScene.h"

namespace {

// Letters are one unit wide, blanks half of one, and lines are two units high.
class Texts : public AnimScene {
protected:
    void SetUp() override {
        AnimScene::SetUp();
        Yrn::Object::Register<RndMesh>();
        font = MakeFont("font", " abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ<>/.");
        text = Add<RndText>("text");
        text->SetFont(font);
    }

    RndFont* MakeFont(const char* name, const char* characters) {
        auto* made = Add<RndFont>(name);
        made->SetCells(10, 20);
        for (; *characters; ++characters) {
            const bool blank = *characters == ' ';
            made->SetGlyph(*characters, {0, 0, blank ? 0 : 1.0f, blank ? 0.5f : 1.0f});
        }
        return made;
    }
    std::string Lines() const {
        std::string lines;
        for (const RndText::Line& line : text->Lines()) lines += std::string(line.start, line.end) + "|";
        return lines;
    }
    // What the quads of a page show, by their left edges.
    std::vector<float> Lefts(int page) const {
        std::vector<float> lefts;
        for (RndTransformable* child : text->TransChildren()) {
            auto* mesh = dynamic_cast<RndMesh*>(child);
            if (page-- == 0)
                for (int v = 0; v < mesh->NumVerts(); v += 4) lefts.push_back(mesh->Verts(v).pos.x);
        }
        return lefts;
    }
    RndMesh* Page(int page) const { return dynamic_cast<RndMesh*>(text->TransChildren()[page]); }

    RndFont* font;
    RndText* text;
};

TEST_F(Texts, AreDividedWhereItCostsLeast) {
    struct Case {
        const char* text;
        float width;
        const char* lines;
    };
    const Case cases[] = {
        {"", 5, "|"},
        {"one two", 0, "one two|"},
        {"one\ntwo", 0, "one\ntwo|"}, // without a width nothing is divided
        {"one two", 3, "one|two|"},
        {"one two", 7, "one two|"},
        {"one two ", 6.5f, "one two|"}, // a blank at the end takes no room
        {"unbreakable word", 5, "unbreakable|word|"},
        {"one\ntwo three", 20, "one|\ntwo three|"},
        {"a b c d e f g h", 4, "a b c|d e f|g h|"},
        {"aaa <nobreak>bbb ccc</nobreak> ddd", 7, "aaa <nobreak>|bbb ccc</nobreak>|ddd|"},
    };
    text->SetMarkup(true);
    for (const Case& c : cases) {
        text->SetWrapWidth(c.width);
        text->SetText(c.text);
        EXPECT_EQ(Lines(), c.lines) << c.text;
    }
}

// Each of these would take minutes if every word were tried as the start of every line.
TEST_F(Texts, OfAnyLengthAreDividedInGoodTime) {
    std::string words;
    for (int i = 0; i < 8000; ++i) words += "a ";
    for (const float width : {1e30f, NAN}) {
        text->SetText("");
        text->SetWrapWidth(width);
        text->SetText(words.c_str());
        EXPECT_LT(text->NumLines(), 100) << width;
        EXPECT_EQ(Page(0)->NumVerts(), 4 * 16000) << width;
    }
}

TEST_F(Texts, MayEndInABrokenCharacter) {
    for (const float width : {0, 5}) {
        text->SetWrapWidth(width);
        text->SetText("\xE0  "); // the blanks count as its second and third byte
        EXPECT_EQ(text->MaxLineWidth(), 0);
    }
}

TEST_F(Texts, StandWhereTheyAreAligned) {
    struct Case {
        RndText::Alignment alignment;
        float x, top;
    };
    const Case cases[] = {{RndText::kTopLeft, 0, 0},
                          {RndText::kTopRight, -3, 0},
                          {RndText::kMiddleCenter, -1.5f, 3},
                          {RndText::kBottomLeft, 0, 6}};
    text->SetWrapWidth(3);
    text->SetText("one two six");
    for (const Case& c : cases) {
        text->SetAlignment(c.alignment);
        ASSERT_EQ(text->NumLines(), 3);
        EXPECT_EQ(text->Lines()[0].x, c.x) << c.alignment;
        EXPECT_EQ(text->Lines()[0].y, c.top) << c.alignment;
        EXPECT_EQ(text->Lines()[2].y, c.top - 4) << c.alignment;
    }
    const RndMesh::Vert& corner = Page(0)->Verts(2); // the first letter's bottom right
    EXPECT_EQ(Vector3(corner.pos), Vector3(1, 0, 4));
}

TEST_F(Texts, AreHitAndSeenWhereTheirLettersAre) {
    text->SetText("word");
    text->SetLocalPos({0, 10, 0});
    for (RndTransformable* page : text->TransChildren())
        dynamic_cast<RndMesh*>(page)->SetVolume(RndMesh::kVolumeTriangles);
    float distance = 0;
    Plane plane;
    EXPECT_EQ(text->Collide({{3.5f, 0, -1}, {3.5f, 20, -1}}, distance, plane), text);
    EXPECT_NEAR(distance, 0.5f, 1e-4f);
    EXPECT_EQ(text->Collide({{4.5f, 0, -1}, {4.5f, 20, -1}}, distance, plane), nullptr);
    for (const auto& [y, side] : {std::pair(5, 1), {15, -1}})
        EXPECT_EQ(text->CollidePlane(Plane(Vector3(0, y, 0), Vector3(0, 1, 0))), side) << y;

    text->UpdateSphere();
    Sphere sphere;
    EXPECT_TRUE(text->MakeWorldSphere(sphere, false));
    ExpectNear(sphere.center, {2, 10, -1});
    EXPECT_NEAR(sphere.radius, std::hypot(2, 1), 1e-4f);
}

TEST_F(Texts, ScriptsWriteAndMeasureThem) {
    Run("{do {text set_text 'one two'} {text set_size 2} {text set_wrap_width 7} {text set_align 0x14}"
        " {text set_color 1 0.5 0 0.25}}");
    EXPECT_EQ(Lines(), "one|two|");
    EXPECT_EQ(text->Lines()[1].x, -6) << "to the right";
    EXPECT_EQ(Run("{text get_text_size}").Int(), 7);
    EXPECT_EQ(Run("{text get_string_width 'four'}").Float(), 8);
    EXPECT_EQ(Run("{text get alpha}").Float(), 0.25f);
    Run("{text set_fixed_length 9}");
    EXPECT_EQ(Run("{text get_text_size}").Int(), 9);
}

// Those that are not may come from older tools.
TEST_F(Texts, TakeNarrowLetters) {
    text->SetTextASCII("caf\xE9");
    EXPECT_STREQ(text->Text(), "caf\u00E9");
    EXPECT_STREQ(text->TextASCII().c_str(), "caf\xE9");
    text->SetText("a \u266B");
    EXPECT_STREQ(text->TextASCII().c_str(), "a *");
}

TEST_F(Texts, TagsChangeTheStyleOnTheWay) {
    text->SetText("a<b>");
    EXPECT_EQ(text->MaxLineWidth(), 4) << "without markup they are characters";
    text->SetMarkup(true);
    const std::pair<const char*, float> widths[] = {
        {"a<unknown>b", 2}, {"a<SUP>b</sup>c", 2.7f},        {"a<sup><sup>b</sup>c", 2.7f},
        {"a<sup", 1},       {"<it>a</it><color 1 2 3>b", 2}, {"<\xC3\xA9\xC3\xA9\xC3\xA9\xC3\xA9>a", 1}};
    for (const auto& [string, width] : widths) {
        text->SetText(string);
        EXPECT_NEAR(text->MaxLineWidth(), width, 1e-5f) << string;
        EXPECT_NEAR(text->GetStringWidthUTF8(string, nullptr, false, nullptr), width, 1e-5f) << string;
    }
    text->SetText("a<COLOR 255 0 0 128>b</color>c");
    EXPECT_EQ(Page(0)->Verts(4).color.g, 0);
    EXPECT_NEAR(Page(0)->Verts(4).color.a / 65536.0f, 128 / 255.0f, 1e-4f);
    EXPECT_EQ(Page(0)->Verts(8).color.g, 0xFFFF);
}

TEST_F(Texts, KnowTheirCase) {
    const std::tuple<RndText::CapsMode, const char*, const char*> cases[] = {
        {RndText::kCapsUpper, "gro\xC3\x9F", "GROSS"},
        {RndText::kCapsUpper, "my wii", "MY Wii"},
        {RndText::kCapsLower, "MY WII", "my Wii"},
        {RndText::kCapsUpper, "żółć ľuď ελλάς ёжик ÿþ 6÷2 かな", "ŻÓŁĆ ĽUĎ ΕΛΛΆΣ ЁЖИК ŸÞ 6÷2 かな"},
        {RndText::kCapsLower, "ŻÓŁĆ ĽUĎ ΣΏΜΑ ЁЖИК ŸÞ 4×", "żółć ľuď σώμα ёжик ÿþ 4×"},
        {RndText::kCapsKeep, "As It Is", "As It Is"}};
    for (const auto& [mode, given, shown] : cases) {
        text->SetCapsMode(mode);
        text->SetText(given);
        EXPECT_STREQ(text->Text(), shown);
    }
    text->SetCapsMode(RndText::kCapsUpper);
    text->SetFixedLength(4);
    text->SetText("\xC3\x9F\xC3\x9F\xC3\x9F");
    EXPECT_STREQ(text->Text(), "SSSS") << "cut after the change";
    EXPECT_EQ(Page(0)->NumVerts(), 16);
}

TEST_F(Texts, FallbackFontsHaveMeshesOfTheirOwn) {
    RndFont* const other = MakeFont("other", "0123");
    font->SetProperty("fallback_font", other);
    other->SetProperty("fallback_font", font); // round and round
    text->SetText("a1b?");
    EXPECT_EQ(text->MaxLineWidth(), 3);
    EXPECT_EQ(Lefts(0), (std::vector<float>{0, 2}));
    EXPECT_EQ(Lefts(1), (std::vector<float>{1}));
    EXPECT_EQ(text->GetFont(100), nullptr);

    delete other;
    text->SetText("b1a"); // nobody has the digit now
    EXPECT_EQ(text->MaxLineWidth(), 2);
    EXPECT_FALSE(Page(1)->Showing());
    delete font;
    EXPECT_FALSE(Page(0)->Showing());
}

TEST_F(Texts, ManyChangesAreOneLayout) {
    text->SetText("before");
    text->DeferUpdateText();
    text->SetData(RndText::kTopLeft, "after", font, 1, 0, 2, 0, {1, 1, 1, 1}, false, RndText::kCapsKeep, 0);
    EXPECT_EQ(text->MaxLineWidth(), 6);
    text->ResolveUpdateText();
    EXPECT_EQ(text->MaxLineWidth(), 10);
}

TEST_F(Texts, LinesOfFixedLengthAreAddedAndRecoloured) {
    font->SetProperty("fallback_font", MakeFont("other", "0123"));
    text->SetFixedLength(6);
    text->SetText("");
    const RndText::Style style{{1, 1, 1, 1}, 1};
    float width = 0;
    EXPECT_EQ(text->AddLineUTF8("a1b ", 10, 0, style, &width, nullptr), 0);
    EXPECT_EQ(width, 3.5f);
    EXPECT_EQ(text->AddLineUTF8("cdefgh", 0, -2, style, nullptr, nullptr), 1);
    EXPECT_EQ(text->AddLineUTF8("i", 0, -4, style, nullptr, nullptr), -1) << "full";
    EXPECT_STREQ(text->Text(), "a1bcde");
    EXPECT_EQ(Lefts(0), (std::vector<float>{10, 0, 12, 0, 1, 2})) << "each character has its quad";
    EXPECT_EQ(Lefts(1), (std::vector<float>{0, 11, 0, 0, 0, 0}));

    bool pending = false;
    text->UpdateLineColor(0, {0, 0, 0, 1}, &pending);
    EXPECT_TRUE(pending);
    const auto dark = [&](int page, int quad) { return Page(page)->Verts(4 * quad).color.r == 0; };
    EXPECT_TRUE(dark(0, 0) && dark(1, 1) && dark(0, 2));
    EXPECT_FALSE(dark(0, 3));
}

TEST_F(Texts, ColoursNeedNoNewLayout) {
    text->SetFixedLength(4);
    text->SetText("ab");
    text->SetProperty("color", 0x0000FF);
    EXPECT_EQ(Page(0)->Verts(0).color.r, 0xFFFF);
    EXPECT_EQ(Page(0)->Verts(0).color.g, 0);
    EXPECT_EQ(text->Property("color")->Int(), 0x0000FF);
    text->SetProperty("alpha", 0.5f);
    EXPECT_EQ(Page(0)->Verts(0).color.a, 0x8000);
}

TEST_F(Texts, RecordsOfEveryAge) {
    text->SetText("caf\xC3\xA9");
    text->SetAlignment(RndText::kBottomRight);
    text->SetItalics(0.25f);
    text->SetWrapWidth(9);
    MemStream stream(kBigEndian);
    text->Save(stream);
    stream.Seek(0, BinStream::kSeekBegin);
    RndText copy;
    copy.SetName("copy", &dir);
    copy.Load(stream);
    EXPECT_TRUE(!stream.Fail() && stream.Eof());
    EXPECT_STREQ(copy.Text(), "caf\xC3\xA9");
    EXPECT_EQ(copy.GetFont(), font);
    EXPECT_EQ(copy.GetAlignment(), RndText::kBottomRight);
    EXPECT_EQ(copy.Italics(), 0.25f);
    EXPECT_EQ(copy.WrapWidth(), 9);

    // 2: corners by number, no colour of the place, and the size is the font's.
    MemStream old(kBigEndian);
    Record record(old, Record::kSave);
    old << 2;
    copy.RndDrawable::SyncRecord(record);
    old << 0 << 0;
    copy.RndTransformable::SyncRecord(record);
    old << "font" << 4 << "caf\xE9" << Yrn::Color(0, 1, 0, 1);
    old.Seek(0, BinStream::kSeekBegin);
    copy.Load(old);
    EXPECT_TRUE(!old.Fail() && old.Eof());
    EXPECT_EQ(copy.GetAlignment(), RndText::kBottomCenter);
    EXPECT_STREQ(copy.Text(), "caf\xC3\xA9");
    EXPECT_EQ(copy.GetColor().g, 1);
}

} // namespace
