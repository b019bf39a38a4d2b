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

// ---- The two lists, over thirty accomplishments

class AccomplishmentLists : public AccomplishmentScreen {
protected:
    static constexpr int kAccomplishments = 30;

    struct Panel : AccomplishmentPanel {
        std::string Loaded() const {
            std::string rows;
            for (int i = 0; i < kAccomplishments; ++i)
                if (FindTex(MakeString("a%d_gray", i))) rows += std::to_string(i) + " ";
            return rows + (FindTex("acc_secret") ? "secret" : "");
        }
    };

    void SetUp() override {
        AccomplishmentScreen::SetUp();
        std::string definitions;
        WritePicture("acc_secret");
        for (int i = 0; i < kAccomplishments; ++i) {
            const std::string name = "a" + std::to_string(i);
            definitions +=
                "(" + name + " (accomplishment_type 4) (entries x y z) (conditions (complete_lesson)))";
            WritePicture(name + "_gray");
        }
        Define(definitions);
        mScene = std::make_unique<PanelDir>();
        mList = AddList("accomplishments.lst", 5);
        mEntries = AddList("entries.lst", 2);
        mPanel = std::make_unique<Panel>();
        mPanel->SetProperty("user", DataNode(static_cast<Yrn::Object*>(&Singer())));
        mPanel->Load();
    }
    void TearDown() override {
        mPanel->Exit();
        mPanel->Unload();
        mPanel.reset();
        mScene.reset();
        AccomplishmentScreen::TearDown();
    }
    void WritePicture(const std::string& name) {
        const std::string path = "ui/accomplishments/accomplishment_art/gen/" + name + "_keep.png_wii";
        RndBitmap picture;
        picture.Create(8, 8, 0, 32, RndBitmap::kOrderTiled, nullptr, nullptr);
        mFolder.Write(path, "");
        FileStream file(path.c_str(), FileStream::kWrite, kLittleEndian);
        picture.Save(file);
    }
    UIList* AddList(const char* name, int numDisplay) {
        auto* const list = new UIList;
        list->SetName(name, mScene.get());
        list->SetNumDisplay(numDisplay);
        return list;
    }
    void Enter() {
        mPanel->SetLoadedDir(mScene.get(), true);
        mPanel->FinishLoad();
        mPanel->Enter();
    }

    std::unique_ptr<PanelDir> mScene;
    std::unique_ptr<Panel> mPanel;
    UIList *mList, *mEntries;
};

TEST_F(AccomplishmentLists, KeepThePicturesAroundTheVisibleRows) {
    EXPECT_EQ(mPanel->Loaded(), "0 1 2 3 4 secret");
    Enter();
    EXPECT_EQ(mPanel->Loaded(), "0 1 2 3 4 5 secret");
    mList->SetSelected(12, 10);
    mPanel->Offer(Message("component_scroll", DataNode(static_cast<Yrn::Object*>(mList))));
    EXPECT_EQ(mPanel->Loaded(), "9 10 11 12 13 14 15 secret");
}

TEST_F(AccomplishmentLists, LeadIntoEntriesThatDoNotAllShow) {
    Enter();
    const auto ask = [&](const char* question) { return mPanel->Send(Message(question)).Int(); };
    EXPECT_TRUE(ask("can_navigate_list")) << "three entries in two rows";
    ask("start_navigating_list");
    EXPECT_TRUE(ask("is_navigating_list") && !ask("can_navigate_list"));
    EXPECT_EQ(mPanel->FocusComponent(), mEntries);
    ask("stop_navigating_list");
    mEntries->SetNumDisplay(3);
    EXPECT_FALSE(ask("can_navigate_list"));
}

} // namespace
