// Scrolling: which rows a window shows and which one is selected; and lists that draw them.
#include "tests/TempFolder.h"
#include "tests/ui/Interface.h"

#include "core/DirLoader.h"
#include "core/MemStream.h"
#include "core/Record.h"
#include "ui/PanelDir.h"
#include "ui/UIList.h"
#include "ui/UIListCustom.h"
#include "ui/UIListLabel.h"
#include "ui/UIListSubList.h"

#include <cmath>
#include <sstream>

namespace {

// Rows "0", "1" and so on. Letters in the pattern say what each is: "." plain, "x" inactive, "h" hidden.
class Rows : public UIListProvider {
public:
    explicit Rows(std::string pattern) : mPattern(std::move(pattern)) {}
    int NumData() const override { return static_cast<int>(mPattern.size()); }
    Symbol DataSymbol(int data) const override { return Symbol(std::to_string(data).c_str()); }
    bool IsActive(int data) const override { return mPattern.at(data) != 'x'; }
    bool IsHidden(int data) const override { return mPattern.at(data) == 'h'; }

    std::string mPattern;
};

class Steps : public UIListStateCallback {
public:
    void StartScroll(const UIListState&, int direction, bool moving) override {
        mLog << (moving ? "start" : "jump") << direction << ' ';
    }
    void CompleteScroll(const UIListState& state) override { mLog << "at" << state.SelectedData() << ' '; }
    std::string Take() { return std::exchange(mLog, std::ostringstream()).str(); }

private:
    std::ostringstream mLog;
};

// The rows in the window from its top, "_" for none, the selected one in brackets.
std::string Window(const UIListState& state) {
    std::string window;
    for (int i = 0; i < state.NumDisplay(); ++i) {
        const int data = state.Display2Data(i);
        const std::string row = data == -1 ? "_" : std::to_string(data);
        window += i == state.SelectedDisplay() ? "[" + row + "]" : row;
    }
    return window;
}

struct ListState : testing::Test {
    void Use(const char* pattern, int places) {
        rows = Rows(pattern);
        state.SetNumDisplay(places, false);
        state.SetProvider(&rows, nullptr);
    }
    void Finish() {
        for (int i = 0; i < 100 && state.IsScrolling(); ++i) state.Poll(now += 0.3f);
        ASSERT_FALSE(state.IsScrolling());
    }

    Rows rows{""};
    Steps steps;
    UIListState state{&rows, &steps};
    float now = 0;
};

TEST_F(ListState, AStepMovesTheSelectionOrTheWindow) {
    Use("..........", 5);
    state.SetSelected(3, 0, true);
    EXPECT_TRUE(state.Scroll(1, false));
    EXPECT_EQ(steps.Take(), "jump1 at4 ");
    EXPECT_TRUE(state.Scroll(1, false));
    EXPECT_TRUE(state.IsScrolling());
    EXPECT_TRUE(state.Scroll(-1, false)) << "taken, but one step at a time";
    state.Poll(7);
    state.Poll(7.1f);
    EXPECT_NEAR(state.StepPercent(), 0.4f, 1e-4f);
    EXPECT_EQ(steps.Take(), "start1 ");
    state.Poll(7.25f);
    EXPECT_EQ(steps.Take(), "at5 ");
    EXPECT_EQ(Window(state), "1234[5]");
    state.SetSelected(9, -1, true);
    EXPECT_FALSE(state.Scroll(1, false)) << "so the focus may move on";
}

TEST_F(ListState, SettingsPlaceTheSelection) {
    const struct {
        const char* rows;
        int places;
        void (*set)(UIListState&);
        int selected;
        const char* window;
    } kCases[] = {
        {"..........", 5, [](UIListState&) {}, 9, "5678[9]"},
        {"..........", 5, [](UIListState& s) { s.SetCircular(true, true); }, 0, "89[0]12"},
        {"...", 5, [](UIListState&) {}, 2, "01[2]__"},
        {"..hh..", 4, [](UIListState&) {}, 2, "01[4]5"},
        {"..........", 5, [](UIListState& s) { s.SetMinDisplay(1); }, 4, "3[4]567"},
        {"..........", 5, [](UIListState& s) { s.SetMinDisplay(2), s.SetScrollPastMinDisplay(true); }, 0,
         "__[0]12"},
        {"..........", 5, [](UIListState& s) { s.SetMaxDisplay(0); }, 9, "[9]____"},
        {"..x.", 4, [](UIListState&) {}, 2, "012[3]"},
        {"", 3, [](UIListState&) {}, 0, "[_]__"},
        {"", 3, [](UIListState& s) { s.SetCircular(true, true); }, 0, "_[_]_"},
    };
    for (const auto& each : kCases) {
        state = UIListState(&rows, &steps);
        Use(each.rows, each.places);
        each.set(state);
        state.SetSelected(each.selected, -1, true);
        EXPECT_EQ(Window(state), each.window);
    }
}

TEST_F(ListState, PagesGoToTheEdgeFirst) {
    Use("............", 5);
    state.SetSelected(1, 0, true);
    for (const char* window : {"0123[4]", "5678[9]", "78910[11]"}) {
        EXPECT_TRUE(state.PageScroll(1));
        Finish();
        EXPECT_EQ(Window(state), window);
    }
    EXPECT_TRUE(state.PageScroll(-1));
    EXPECT_EQ(Window(state), "[7]891011");
}

TEST_F(ListState, ARowThatIsNotInTheWindowIsPlacedAnew) {
    Use("..........", 5);
    state.SetSelected(8, 0, true); // remembered from another list
    EXPECT_EQ(state.Selected(), 8);
    EXPECT_LT(state.SelectedDisplay(), 5);
    rows.mPattern = "...";
    state.RefreshProvider(&rows, nullptr);
    EXPECT_EQ(Window(state), "01[2]__");
}

// Whatever the settings, a list of few rows answers every move, comes to rest and has a row selected.
TEST_F(ListState, NoMoveLeavesTheRows) {
    for (const char* pattern :
         {".", "x", "..", ".x", "x.", "...", ".x.", "..x", "x..", ".....", "...xx", "h..h."}) {
        for (int setting = 0; setting < 3 * 2 * 4 * 2 * 2; ++setting) {
            int rest = setting;
            const auto choose = [&](int count) { return std::exchange(rest, rest / count) % count; };
            state = UIListState(&rows, &steps);
            Use(pattern, 3);
            state.SetMinDisplay(choose(3));
            state.SetScrollPastMinDisplay(choose(2));
            state.SetMaxDisplay(choose(4) - 1);
            state.SetScrollPastMaxDisplay(choose(2));
            state.SetCircular(choose(2), true);
            for (const char move : std::string("ddddduuuuuDDUUduDUdU")) {
                const int before = state.SelectedData();
                if (move == 'd' || move == 'u')
                    state.Scroll(move == 'd' ? 1 : -1, false);
                else
                    state.PageScroll(move == 'D' ? 1 : -1);
                Finish();
                const int selected = state.SelectedData();
                ASSERT_GE(selected, 0) << pattern << " setting " << setting << " move " << move;
                ASSERT_TRUE(rows.IsActive(selected) || selected == before) << pattern << " " << setting;
            }
        }
    }
}

TEST_F(ListState, JumpsByStepsEndWhereStepsWould) {
    for (const bool circular : {false, true}) {
        Use(".....................", 5);
        state.SetCircular(circular, true);
        for (const int row : {20, 3, 4, 0, 11}) {
            steps.Take();
            state.SetSelectedSimulateScroll(row);
            EXPECT_EQ(state.Selected(), row);
            EXPECT_EQ(steps.Take(), "at" + std::to_string(row) + " ");
        }
    }
}

// ---- Lists with a look. Its rows are objects that write down the row they stand for where they are drawn.

class Mark : public RndTransformable, public RndDrawable, public UIListCustomTemplate {
    OBJECT_CLASS(Mark, "Mark", RndTransformable, RndDrawable);

public:
    void DrawShowing() override {
        std::ostringstream text;
        text << mRow << "@" << std::lround(-WorldXfm().v.z) << (mAlpha < 1 ? "~ " : " ");
        gLog += text.str();
    }
    void SetAlphaColor(float alpha, UIColor*) override { mAlpha = alpha; }
    void GrowBoundingBox(Box& box) const override {
        for (const float side : {-10.f, 10.f}) {
            Vector3 corner = const_cast<Mark*>(this)->WorldXfm().v;
            corner.x += side;
            box.GrowToContain(corner, false);
        }
    }
    void SyncRecord(Record& record) override {
        Yrn::Object::SyncRecord(record);
        RndTransformable::SyncRecord(record);
        RndDrawable::SyncRecord(record);
    }
    void Copy(const Yrn::Object*, CopyType) override {}

    int mRow = -1;
    float mAlpha = 1;
};
const Messages<Mark> Mark::kMessages = {};
const Properties<Mark> Mark::kProperties = {};

class MarkedRows : public Rows {
public:
    using Rows::Rows;
    void Custom(int, int data, UIListCustom*, Yrn::Object* object) const override {
        dynamic_cast<Mark*>(object)->mRow = data;
    }
};

constexpr const char* kListConfig = R"(
    (ui (use_joypad 0) (enable_auto_repeat 1)
       (cam (fov 34.516) (near 10) (far 5000) (y -772.5) (z-range 0 1)) (env (ambient 1 1 1)))
    (joypad (hold_ms 400) (repeat_ms 100))
    (objects (UIComponent (select_frames 3)) (UIList (types 
       (default (resource_file 'look.tolv')) (nested (resource_file 'nested.tolv'))))))";

class Lists : public Interface {
protected:
    Lists() : Interface(kListConfig) {}
    void SetUp() override {
        Interface::SetUp();
        TheLoadMgr.RegisterFactory("tolv", DirLoader::New);
        Yrn::Object::Register<Mark>();
        UIListDir look;
        look.SetName("look", &look);
        auto* const mark = new Mark;
        mark->SetName("row", &look);
        auto* const slot = new UIListCustom;
        slot->SetName("row.slot", &look);
        slot->SetObject(mark);
        look.SyncObjects();
        DirLoader::SaveObjects("look.tolv", &look);
        look.DeleteObjects();
    }
    UIList* MakeList(const char* name, UIListProvider* provider) {
        UIList* const list = Make<UIList>(name);
        list->SetType("default");
        list->SetNumDisplay(3);
        list->SetProvider(provider);
        return list;
    }
    std::string Drawn(UIList* list) {
        list->DrawShowing();
        return Log();
    }
    // `seconds` on, as the interface's clock says.
    void PollAt(float seconds, std::initializer_list<UIList*> lists) {
        TheTaskMgr.SetUISeconds(seconds, false);
        for (UIList* list : lists) list->Poll();
    }

    TempFolder folder;
};

TEST_F(Lists, TwoListsOfOneLookScrollOppositeWays) {
    MarkedRows rows("......");
    UIList *const down = MakeList("down", &rows), *const up = MakeList("up", &rows);
    up->SetSelected(5, 3);
    EXPECT_EQ(Drawn(down), "0@0 1@50 2@100 ");
    EXPECT_EQ(Drawn(up), "3@0 4@50 5@100 ");
    down->SetSelected(2, 0);
    up->SetSelected(3, 3);
    Press(down, kActionDown);
    Press(up, kActionUp);
    PollAt(1, {down, up});
    PollAt(1.1f, {down, up});
    EXPECT_EQ(Drawn(down), "0@-20~ 1@30 2@80 3@130~ ");
    EXPECT_EQ(Drawn(up), "2@-30~ 3@20 4@70 5@120~ ");
    for (UIList* list : {down, up}) list->Refresh(); // in the middle of the step
    EXPECT_EQ(Drawn(up), "2@-30~ 3@20 4@70 5@120~ ");
    PollAt(1.25f, {down, up});
    EXPECT_EQ(Drawn(down), "1@0 2@50 3@100 ");
    EXPECT_EQ(Drawn(up), "2@0 3@50 4@100 ");
}

TEST_F(Lists, RowsHoldListsAndTheBoxHoldsThemAll) {
    UIListDir look;
    look.SetName("nested", &look);
    look.SetProperty("element_spacing", DataNode(200.0f));
    auto* const pattern = new UIList;
    pattern->SetName("inner", &look);
    pattern->SetType("default");
    auto* const slot = new UIListSubList;
    slot->SetName("inner.slot", &look);
    slot->SetProperty("list", DataNode(static_cast<Yrn::Object*>(pattern)));
    look.SyncObjects();
    DirLoader::SaveObjects("nested.tolv", &look);
    look.DeleteObjects();

    struct Outer : Rows {
        Outer() : Rows("...") {}
        UIListProvider* Provider(int, int data, UIListSubList*) const override {
            return data == 1 ? nullptr : &mInner;
        }
        mutable MarkedRows mInner{".."};
    } rows;
    UIList* const list = Make<UIList>("list");
    list->SetType("nested");
    list->SetProvider(&rows);
    EXPECT_EQ(Drawn(list), "0@0 1@50 0@400 1@450 ");
    EXPECT_EQ(list->CollidePlane(Plane(0, 0, 1, 451)), 1);
    EXPECT_EQ(list->CollidePlane(Plane(0, 0, 1, 449)), 0);
    EXPECT_EQ(list->CollidePlane(Plane(0, 0, 1, -1)), -1);
    float distance = 0;
    Plane plane;
    EXPECT_EQ(list->Collide({{3, -10, -430}, {3, 30, -430}}, distance, plane), list);
    EXPECT_FLOAT_EQ(distance, 0.25f);
    EXPECT_EQ(list->Collide({{13, -10, -430}, {13, 30, -430}}, distance, plane), nullptr);

    PanelDir scene;
    scene.SetName("scene", &mMain);
    list->SetName("list", &scene);
    scene.SetFocusComponent(list, Symbol());
    Press(list, kActionConfirm);
    UIComponent* const inner = scene.FocusComponent();
    ASSERT_NE(inner, list) << "into the row";
    Press(inner, kActionDown);
    EXPECT_EQ(dynamic_cast<UIList&>(*inner).SelectedData(), 1);
    Press(inner, kActionCancel);
    EXPECT_EQ(scene.FocusComponent(), list);
    Press(list, kActionDown);
    Press(list, kActionConfirm);
    EXPECT_EQ(scene.FocusComponent(), list) << "that row has nothing to select";
    delete list;
}

TEST_F(Lists, NewRowsInTheMiddleOfAStep) {
    MarkedRows rows("......");
    UIList* const list = MakeList("list", &rows);
    list->SetSelected(2, 0);
    Press(list, kActionDown);
    PollAt(1, {list});
    Run("{list set_data (a b c d e)}");
    EXPECT_EQ(Run("{list selected_sym}").Sym(), "a");
    list->SetProvider(&rows);
    list->SetSelected(2, 0);
    for (int i = 0; i < 3; ++i) {
        Press(list, kActionDown);
        PollAt(2 + i, {list});
        PollAt(2.5f + i, {list});
    }
    EXPECT_EQ(Drawn(list), "3@0 4@50 5@100 ");

    list->SetSelected(3, 3);
    Press(list, kActionUp);
    PollAt(6, {list});
    rows.mPattern = "...."; // two friends have just gone
    list->RefreshProvider(&rows);
    Press(list, kActionDown);
    EXPECT_EQ(Drawn(list), "1@0 2@50 3@100 ");
    EXPECT_EQ(list->SelectedData(), 3);
}

TEST_F(Lists, AListScrollsToAndFroByItself) {
    MarkedRows rows(".....");
    UIList* const list = MakeList("list", &rows);
    list->SetProperty("max_display", DataNode(0));
    list->AutoScroll();
    std::string seen;
    for (int i = 0; i < 120; ++i) {
        PollAt(i * 0.1f, {list});
        const std::string first = std::to_string(list->FirstShowing());
        if (seen.empty() || seen.back() != first[0]) seen += first;
    }
    EXPECT_EQ(seen, "012101210");
}

TEST_F(Lists, ScriptsFillAListAndReadIt) {
    Rows none("");
    MakeList("list", &none);
    Run("{list set_data (songs first (second 2) third) 1}");
    Run("{list disable_data third}");
    const struct {
        const char* script;
        int answer;
    } kCases[] = {
        {"{list num_data}", 3},
        {"{list set_selected second}", 1},
        {"{list selected_pos}", 1},
        {"{list set_selected nobody}", 0},
        {"{list set_selected 0.5}", 0},
        {"{list selected_data}", 1},
        {"{list scroll 1}", 1}, // to nowhere: the last row is disabled
        {"{list selected_pos}", 1},
        {"{list set_selected 0}", 1},
        {"{== {list selected_sym} first}", 1},
    };
    for (const auto& each : kCases) EXPECT_EQ(Run(each.script).Int(), each.answer) << each.script;
}

TEST_F(Lists, RecordsOfEveryAgeAreRead) {
    MemStream old(kBigEndian);
    old << 5;
    UIComponent().Save(old);
    old << 1 << 2 << true << 3; // settings that are gone
    old << 7 << true << 0.5f << true << true;
    old.Seek(0, BinStream::kSeekBegin);
    UIList list;
    list.Load(old);
    EXPECT_TRUE(old.Eof() && !old.Fail());
    EXPECT_EQ(list.NumDisplay(), 7);
    EXPECT_TRUE(list.GetListState().Circular());
    EXPECT_EQ(list.GetListState().MaxDisplay(), -1);

    MemStream stream(kBigEndian);
    list.Save(stream);
    stream.Seek(0, BinStream::kSeekBegin);
    UIList copy;
    copy.Load(stream);
    EXPECT_TRUE(stream.Eof() && !stream.Fail());
    EXPECT_EQ(copy.NumDisplay(), 7);
    EXPECT_EQ(copy.GetListState().Speed(), 0.5f);
}

} // namespace
