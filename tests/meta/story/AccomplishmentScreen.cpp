// What the screen of accomplishments lists, and which pictures it keeps.
#include "StoryHome.h"

#include "core/FileStream.h"
#include "core/MakeString.h"
#include "meta/shell/MeterDisplay.h"
#include "meta/story/AccomplishmentManager.h"
#include "meta/story/AccomplishmentPanel.h"
#include "ui/UIList.h"
#include "ui/UIListCustom.h"
#include "ui/UIListLabel.h"

namespace {

class AccomplishmentScreen : public StoryHome {
protected:
    void SetUp() override {
        StoryHome::SetUp();
        Yrn::Object::Register<RovuLabel>();
        Singer();
    }
    void TearDown() override {
        TheAccomplishmentMgr.SetName(nullptr, nullptr); // it outlives the directory
        StoryHome::TearDown();
    }
    static void Define(const std::string& definitions) {
        const DataArrayPtr config(
            DataReadString(("(accomplishments " + definitions + ")").c_str(), ScriptTrust::kDisc));
        SystemConfig()->Insert(0, config->Node(0));
        TheAccomplishmentMgr.Init();
    }

    template <class Slot> Slot& MakeSlot(Slot& look, Slot& slot, const char* name) {
        look.SetName(name, &mMain);
        slot.ResourceCopy(&look);
        return slot;
    }
    std::string Text(const UIListProvider& rows, int row, const char* slotName) {
        UIListLabel look, slot;
        UILabel label;
        rows.Text(row, row, &MakeSlot(look, slot, slotName), &label);
        return label.DisplayText();
    }
    std::string Meter(const UIListProvider& rows, int row) {
        UIListCustom look, slot;
        MeterDisplay meter;
        rows.Custom(row, row, &MakeSlot(look, slot, "progress"), &meter);
        const auto value = [&](const char* name) { return std::to_string(meter.Property(name)->Int()); };
        return meter.Showing() ? value("current_value") + "/" + value("max_value") : "";
    }
    // The names in order, each with its picture where that has another one
    static std::string Rows(const AccomplishmentProvider& rows) {
        std::string text;
        for (int i = 0; i < rows.NumData(); ++i)
            text += std::string(rows.DataSymbol(i).Str()) + ":" + rows.GetAccompImage(i).Str() + " ";
        return text;
    }
    static RndMat* NoIcons(Symbol) { return nullptr; }
};

TEST_F(AccomplishmentScreen, ListsWhatIsToBeDoneBeforeSecretsAndDeeds) {
    Define("(a (accomplishment_type 0)) (b (accomplishment_type 0))"
           "(c (accomplishment_type 0) (reveal_prereq a)) (d (accomplishment_type 0) (reveal_prereq b))");
    TheProfile().EarnAccomplishment("b");
    const AccomplishmentProvider rows(&TheProfile(), NoIcons);
    EXPECT_EQ(Rows(rows), "a:a_gray d:d_gray c:acc_secret b:b ");
    EXPECT_EQ(Text(rows, 0, "description"), "a_howto");
    EXPECT_EQ(Text(rows, 2, "name"), "accomplishment_secret_title");
    EXPECT_EQ(Text(rows, 3, "description"), "b_desc");
    EXPECT_EQ(rows.ComponentStateOverride(0, 0, UIComponent::kFocused), UIComponent::kDisabled);
    EXPECT_EQ(rows.ComponentStateOverride(3, 3, UIComponent::kFocused), UIComponent::kFocused);
    EXPECT_EQ(Rows(AccomplishmentProvider(nullptr, NoIcons)), "a:a_gray b:b_gray c:acc_secret d:acc_secret ")
        << "a guest has earned nothing";
}

TEST_F(AccomplishmentScreen, TellsHowFarThingsHaveCome) {
    Define("(a (accomplishment_type 2) (conditions (kicks 10) (jumps 2)) (show_best_after_earn TRUE))"
           "(b (accomplishment_type 0)) (c (accomplishment_type 2) (conditions (kicks)) (reveal_prereq b))");
    TheProfile().AccessAccomplishmentProgress().ImproveProgress("kicks", 11);
    const AccomplishmentProvider rows(&TheProfile(), NoIcons);
    EXPECT_EQ(Meter(rows, 0), "11/12");
    EXPECT_EQ(Meter(rows, 1), "");
    EXPECT_EQ(Meter(rows, 2), "") << "a secret";
    EXPECT_EQ(Meter(AccomplishmentProvider(nullptr, NoIcons), 0), "0/12");
    EXPECT_EQ(Text(rows, 0, "best_score"), "");
    TheProfile().EarnAccomplishment("a");
    EXPECT_EQ(Text(rows, 0, "best_score"), "accomplishment_bestscore");

    const AccomplishmentEntryProvider entries(&TheProfile(), rows.Get(0), false);
    ASSERT_EQ(entries.NumData(), 2);
    EXPECT_EQ(Text(entries, 0, "check") + Text(entries, 1, "check"), "+i");
    EXPECT_EQ(Text(entries, 1, "name"), "jumps");
    const AccomplishmentEntryProvider ofGuest(nullptr, rows.Get(0), false);
    EXPECT_EQ(Text(ofGuest, 0, "check"), "i");
    EXPECT_EQ(AccomplishmentEntryProvider(&TheProfile(), rows.Get(0), true).NumData(), 0);
}

TEST_F(AccomplishmentScreen, KeepsThePicturesAroundTheVisibleRows) {
    struct Panel : AccomplishmentPanel {
        std::string Loaded() const {
            std::string rows;
            for (int i = 0; i < 30; ++i)
                if (FindTex(MakeString("a%d_gray", i))) rows += std::to_string(i) + " ";
            return rows + (FindTex("acc_secret") ? "secret" : "");
        }
    };
    std::string definitions;
    const auto draw = [this](const std::string& name) {
        RndBitmap picture;
        picture.Create(8, 8, 0, 32, RndBitmap::kOrderTiled, nullptr, nullptr);
        const std::string folder = "ui/accomplishments/accomplishment_art/gen";
        mFolder.Write(folder + "/" + name + "_keep.png_wii", "");
        FileStream file((folder + "/" + name + "_keep.png_wii").c_str(), FileStream::kWrite, kLittleEndian);
        picture.Save(file);
    };
    draw("acc_secret");
    for (int i = 0; i < 30; ++i) {
        const std::string name = "a" + std::to_string(i);
        definitions +=
            "(" + name + " (accomplishment_type 4) (entries x y z) (conditions (complete_lesson)))";
        draw(name + "_gray");
    }
    Define(definitions);

    PanelDir scene;
    const auto add = [&](const char* name, int numDisplay) {
        auto* const list = new UIList;
        list->SetName(name, &scene);
        list->SetNumDisplay(numDisplay);
        return list;
    };
    UIList* const list = add("accomplishments.lst", 5);
    UIList* const small = add("entries.lst", 2);
    Panel panel;
    panel.SetProperty("user", DataNode(static_cast<Yrn::Object*>(&Singer())));
    panel.Load();
    EXPECT_EQ(panel.Loaded(), "0 1 2 3 4 secret");
    panel.SetLoadedDir(&scene, true);
    panel.FinishLoad();
    panel.Enter();
    EXPECT_EQ(panel.Loaded(), "0 1 2 3 4 5 secret");
    list->SetSelected(12, 10);
    panel.Handle(Message("component_scroll", DataNode(static_cast<Yrn::Object*>(list))), false);
    EXPECT_EQ(panel.Loaded(), "9 10 11 12 13 14 15 secret");

    const auto ask = [&](const char* question) { return panel.Handle(Message(question), true).Int(); };
    EXPECT_TRUE(ask("can_navigate_list")) << "three entries in two rows";
    ask("start_navigating_list");
    EXPECT_TRUE(ask("is_navigating_list") && !ask("can_navigate_list"));
    EXPECT_EQ(panel.FocusComponent(), small);
    ask("stop_navigating_list");
    small->SetNumDisplay(3);
    EXPECT_FALSE(ask("can_navigate_list"));
    panel.Exit();
    panel.Unload();
}

} // namespace
