// What the story's screens list, and what they do with a press.
#include "StoryHome.h"

#include "meta/story/RovuSelectPanel.h"
#include "meta/story/StoryChapterListPanel.h"
#include "meta/story/StoryChapterSetCompletePanel.h"
#include "meta/story/StoryMemorabiliaPanel.h"
#include "meta/story/StoryPrizePanel.h"
#include "meta/story/UnlockableChapterProvider.h"
#include "render/PropAnim.h"
#include "ui/UIList.h"
#include "ui/UIListLabel.h"

namespace {

class StoryScreens : public StoryHome {
protected:
    // What a row shows in a slot of the list's look
    std::string Text(const UIListProvider& rows, int row, const char* slotName) {
        UIListLabel look, slot;
        look.SetName(slotName, &mMain);
        slot.ResourceCopy(&look);
        UILabel label;
        rows.Text(row, row, &slot, &label);
        return label.DisplayText();
    }
    static std::string Names(const UIListProvider& rows) {
        std::string names;
        for (int i = 0; i < rows.NumData(); ++i) names += std::string(rows.DataSymbol(i).Str()) + " ";
        return names;
    }
    template <class Panel> Panel* Open(const char* name, PanelDir& scene, const char* type = "") {
        Panel* const panel = Make<Panel>(name, type);
        panel->SetLoadedDir(&scene, true);
        panel->FinishLoad();
        panel->Enter();
        return panel;
    }
    template <class T> T* Add(PanelDir& scene, const char* name) {
        T* const object = new T;
        object->SetName(name, &scene);
        return object;
    }
    using StoryHome::Add;
};

// ---- Which band

TEST_F(StoryScreens, ListTheBandsAndBeginWithTheLatest) {
    RovuProvider bands;
    bands.Reload();
    EXPECT_EQ(bands.NumData(), 7) << "two blank rows, and the slots";
    EXPECT_EQ(bands.GetDefaultPos(), 0);
    EXPECT_FALSE(bands.IsActive(1));
    Begin(0);
    StoryProgress& third = Begin(2);
    third.AddCreditsEarned(12);
    bands.Reload();
    EXPECT_EQ(Text(bands, 3, "empty"), "story_saveselect_empty");
    EXPECT_EQ(Text(bands, 4, "slot_number"), "story_saveselect_slot3");
    EXPECT_EQ(Text(bands, 4, "empty"), "");
    bands.HandleNewSelection(4);
    EXPECT_EQ(bands.GetDefaultPos(), 4) << "the one that was chosen last";

    TheProfile().DeleteProgress(&third);
    EXPECT_EQ(bands.GetProgress(4), nullptr) << "before the list knows";
    EXPECT_EQ(Text(bands, 4, "chapternum"), "");
    EXPECT_EQ(bands.GetDefaultPos(), 2);
    TheProfile().SetSaveState(kSaveStateNone);
    bands.Reload();
    EXPECT_EQ(Text(bands, 3, "information"), "story_saveselect_guest");
}

TEST_F(StoryScreens, KnowWhoseSavesTheyAre) {
    Begin(0);
    RovuProvider bands;
    bands.Reload();
    const auto ask = [&](const char* question, Yrn::Object* user, int row) {
        return bands.Send(Message(question, DataNode(user), DataNode(row))).Int();
    };
    EXPECT_TRUE(ask("does_user_own_save", &Singer(), 2));
    EXPECT_FALSE(ask("does_user_own_save", &Singer(), 3));
    EXPECT_TRUE(ask("does_user_own_slot", &Singer(), 3));
    EXPECT_FALSE(ask("does_user_own_save", nullptr, 2));
}

TEST_F(StoryScreens, SayWhoBringsTheirProfile) {
    const DataArrayPtr instruments(DataReadString("(instrument_mapping (mic 2))", ScriptTrust::kDisc));
    SystemConfig("joypad")->Append(instruments->Node(0));
    JoypadData& pad = *JoypadGetPadData(Singer().GetPadNum());
    pad.mConnected = true;
    pad.mControllerType = "mic";
    PlayerEntryProvider players;
    players.Reload();
    ASSERT_EQ(players.NumData(), 1);
    EXPECT_EQ(Text(players, 0, "padnum"), std::to_string(Singer().GetPadNum()));
    EXPECT_EQ(Text(players, 0, "gamertag"), "rovu_chooser_profile_header");
    EXPECT_EQ(Text(players, 0, "instrument"), "V");
    EXPECT_EQ(Text(players, 0, "description"), "");
    pad.mConnected = false;
    EXPECT_EQ(Text(players, 0, "instrument"), "");
}

// ---- The credit store

TEST_F(StoryScreens, SellChallengesThatAreWithinReach) {
    Begin();
    UnlockableChapterProvider store;
    const auto ask = [&](const char* message, int row = 0) {
        return store.Send(Message(message, DataNode(row)));
    };
    store.InitData(nullptr);
    EXPECT_EQ(ask("num_locked_challenges").Int(), 2);
    EXPECT_EQ(Text(store, 0, "chapter"), "gauntlet");
    EXPECT_EQ(Text(store, 2, "chapter"), "story_cred_store_none");
    EXPECT_FALSE(ask("select_chapter", 0).Int());
    EXPECT_EQ(ask("get_denied_token").Sym(), "challenge_unlock_cred_denied");
    ask("set_curr_index", 1);
    EXPECT_EQ(ask("chapter_for_curr_challenge").Sym(), "marsh");
    EXPECT_EQ(store.ComponentStateOverride(0, 0, UIComponent::kNormal), UIComponent::kNormal);

    Progress().AddCreditsEarned(20);
    EXPECT_EQ(ask("get_denied_token").Sym(), "challenge_unlock_story_denied") << "credits alone won't do";
    EXPECT_TRUE(ask("select_chapter", 0).Int());
    EXPECT_FALSE(Progress().IsChapterLocked(Chapter("gauntlet")));
    EXPECT_EQ(Progress().GetCreditsBanked(), 20) << "they are only shown";
    ask("refresh_chapters");
    EXPECT_EQ(ask("get_token").Sym(), "marathon") << "the row before has gone";
    EXPECT_EQ(ask("get_price").Int(), 40);
    EXPECT_EQ(ask("get_lowest_price").Int(), 0) << "no credits open it yet";
    ask("set_curr_index", 1);
    EXPECT_TRUE(ask("is_exit_selected").Int());
    EXPECT_EQ(ask("get_token").Sym(), "marathon");
    EXPECT_TRUE(ask("select_chapter", 1).Int()) << "the way out";

    Progress().UnlockChapter(Chapter("marathon"));
    ask("refresh_chapters");
    for (const char* question : {"get_token", "get_venue", "get_challenge_criteria", "get_denied_token"})
        EXPECT_EQ(ask(question).Sym(), Symbol()) << question << ": nothing is left to open";
}

// ---- What a set has brought

TEST_F(StoryScreens, CountWhatTheBandHasEarnedAlready) {
    Begin().AddCreditsEarned(221);
    PanelDir scene;
    auto* const panel = Open<StoryChapterSetCompletePanel>(
        "set_complete", scene, "(credits_updated ($credits) {set $shown $credits})");
    const auto queue = [&](const char* name, float delay, int credits) {
        panel->Send(Message("queue_trigger", DataNode(Symbol(name)), DataNode(delay), DataNode(credits)));
    };
    const auto shown = [] { return DataVariable("shown").Int(); };
    const auto pollFor = [&](int frames) {
        for (int i = 0; i < frames; ++i) Frame(), panel->Poll();
    };
    queue("star", 0.5, 1);
    queue("card", 6, 10);
    queue("town", 6, 10);
    queue("last", 6, 100);
    pollFor(60);
    panel->Send(Message("start_triggers", DataNode(0.5f)));
    EXPECT_EQ(shown(), 100) << "before this set";
    pollFor(32);
    EXPECT_EQ(shown(), 101);
    pollFor(32);
    EXPECT_EQ(shown(), 111);
    panel->Send(Message("enable_fast_forward"));
    EXPECT_EQ(shown(), 111) << "what is shown now is not counted again";
    pollFor(62);
    EXPECT_EQ(shown(), 121) << "a sixth of the time";
    EXPECT_FALSE(panel->Send(Message("is_ready_to_continue")).Int());
    pollFor(62);
    EXPECT_EQ(shown(), 221);
    EXPECT_EQ(Progress().GetCreditsBanked(), 221);
    panel->SetLoadedDir(nullptr, true);
}

TEST_F(StoryScreens, TellNewItemsFromOldOnes) {
    Begin();
    PanelDir scene;
    auto* const panel = Open<StoryChapterSetCompletePanel>("set_complete", scene);
    const auto is = [&](const char* state, const char* item) {
        return panel->Send(Message("get_unlock_state", DataNode(Symbol(state)), DataNode(Symbol(item))))
            .Int();
    };
    PlaySong("harbour", "lanterns", 3);
    const DataNode unlocks = panel->Send(Message("last_unlocks"));
    ASSERT_EQ(unlocks.Array()->Size(), 1);
    EXPECT_EQ(unlocks.Array()->Sym(0), "memo_3star_lanterns");
    EXPECT_TRUE(is("new", "memo_3star_lanterns") && is("curr", "memo_3star_lanterns"));
    EXPECT_TRUE(is("not", "memo_5star_lanterns") && !is("new", "memo_5star_lanterns"));
    PlaySong("harbour", "lanterns", 5);
    EXPECT_TRUE(is("prev", "memo_3star_lanterns") && !is("new", "memo_3star_lanterns"));
    EXPECT_TRUE(is("prev", "harbour"));
    EXPECT_FALSE(is("sideways", "harbour"));
    const auto find = [&](const char* owner, const char* prefix) {
        return panel->Send(Message("find_memo_for", DataNode(Symbol(owner)), DataNode(prefix))).GetObj();
    };
    EXPECT_EQ(find("lanterns", "memo_5star"), mStory->FindMemorabilia("memo_5star_lanterns"));
    EXPECT_EQ(find("lanterns", "prize"), nullptr);
    EXPECT_EQ(find("nowhere", ""), nullptr);
    panel->SetLoadedDir(nullptr, true);
}

// ---- The album and the prizes

TEST_F(StoryScreens, PutKeepsakesUnderTheirChaptersAndPrizesInOrder) {
    Begin();
    const MemorabiliaProvider album;
    EXPECT_EQ(Names(album), "harbour memo_3star_lanterns memo_5star_lanterns memo_town_harbour marsh ");
    EXPECT_FALSE(album.IsActive(0));
    EXPECT_EQ(Text(album, 1, "memorabilia"), "story_photo_secret");
    EXPECT_EQ(album.ComponentStateOverride(1, 1, UIComponent::kNormal), UIComponent::kDisabled);
    PlaySong("harbour", "lanterns", 3);
    EXPECT_NE(Text(album, 1, "memorabilia"), "story_photo_secret");
    EXPECT_EQ(Text(album, 1, "new"), "story_memo_new");
    EXPECT_EQ(Names(PrizeProvider()), "story_prize_header prize_gauntlet prize_gauntlet_best ");
}

TEST_F(StoryScreens, LeafThroughWhatTheBandHas) {
    Begin();
    PlaySong("harbour", "lanterns", 5);
    PlaySong("harbour", "gaslight", 5); // which completes the harbour
    PanelDir scene;
    auto* const list = Add<UIList>(scene, "memorabilia.lst");
    auto* const panel = Open<StoryMemorabiliaPanel>("album", scene);
    EXPECT_EQ(list->SelectedSym(), "memo_3star_lanterns") << "the first new one";
    EXPECT_FALSE(Press(panel, kActionConfirm)) << "others may hear of it";
    const auto shown = [&] { return panel->Send(Message("is_showing_closeup")).Int(); };
    EXPECT_TRUE(shown());
    EXPECT_FALSE(Progress().IsBonusItemNew("memo_3star_lanterns")) << "it was seen";
    EXPECT_TRUE(Press(panel, kActionUp));
    EXPECT_EQ(list->SelectedSym(), "memo_town_harbour") << "round the end, past headers";
    EXPECT_TRUE(Press(panel, kActionDown));
    EXPECT_EQ(list->SelectedSym(), "memo_3star_lanterns");
    const auto words = [&] { return panel->Send(Message("is_showing_zoomed_info")).Int(); };
    for (const bool on : {false, true}) {
        EXPECT_TRUE(Press(panel, kActionOption));
        EXPECT_EQ(words(), on);
    }
    EXPECT_TRUE(Press(panel, kActionCancel));
    panel->Poll();
    EXPECT_FALSE(shown());
    const auto find = [&](const char* owner) {
        panel->Send(Message("select_associated_photo_for_song", DataNode(Symbol(owner))));
        return std::string(list->SelectedSym().Str());
    };
    for (const char* message : {"goto_next_category", "goto_previous_category"}) {
        EXPECT_EQ(find("harbour"), "memo_town_harbour");
        panel->Send(Message(message));
        EXPECT_EQ(list->SelectedSym(), "memo_3star_lanterns") << "the marsh has none yet";
    }
    EXPECT_EQ(find("lanterns"), "memo_3star_lanterns") << "the first of them";
    panel->Exit();
    panel->Unload();
}

// ---- The strip of chapters

TEST_F(StoryScreens, MoveFromCardToCard) {
    Begin();
    for (const char* song : {"lanterns", "gaslight"}) PlaySong("harbour", song, 3);
    Performer().SetChapter(&Chapter("harbour"));
    PanelDir scene;
    Add<RndPropAnim>(scene, "chaptercontrol.anim")->SetRate(RndAnimatable::kRateUI);
    auto* const panel = Open<StoryChapterListPanel>("story_chapter_panel", scene);
    const auto frame = [&] { return scene.Find<RndPropAnim>("chaptercontrol.anim")->GetFrame(); };
    const auto press = [&](JoypadAction action, int frames) {
        Press(panel, action);
        for (int i = 0; i < frames; ++i) Frame(), panel->Poll();
        panel->Offer(ButtonUpMsg(nullptr, kPadNoButton, action, 0));
        for (int i = 0; i < 90; ++i) Frame(), panel->Poll();
    };
    EXPECT_EQ(panel->SelectedChapter(), &Chapter("harbour"));
    press(kActionDown, 2);
    EXPECT_EQ(panel->SelectedChapter(), &Chapter("marsh"));
    EXPECT_EQ(frame(), 30) << "it rests on a card";
    press(kActionDown, 100);
    EXPECT_EQ(frame(), 30) << "the last one";
    press(kActionUp, 2);
    EXPECT_EQ(frame(), 0);
    press(kActionUp, 2);
    EXPECT_EQ(frame(), 0);
    for (const auto& [chapter, rests] :
         {std::pair(4, 30), {77, 30}, {1, 0}}) { // as the leader's console tells
        ChapterSelectMsg(chapter).Dispatch();
        for (int i = 0; i < 90; ++i) Frame(), panel->Poll();
        EXPECT_EQ(frame(), rests) << chapter;
    }
    press(kActionDown, 2);
    panel->Offer(Message("component_select"));
    EXPECT_EQ(Performer().CurChapter(), &Chapter("marsh"));
    press(kActionUp, 2);
    EXPECT_EQ(frame(), 30) << "a chapter was chosen";
    panel->SetLoadedDir(nullptr, true);
}

} // namespace
