// Song select in the story.
#include "StoryHome.h"

#include "meta/shell/StarDisplay.h"
#include "meta/songselect/SongPreview.h"
#include "meta/songselect/SongSortMgr.h"
#include "meta/songselect/StorySort.h"
#include "ui/UIListCustom.h"
#include "ui/UIListLabel.h"

namespace {

class SongList : public StoryHome {
protected:
    void SetUp() override {
        StoryHome::SetUp();
        TheSongPreview.Init();
        Yrn::Object::Register<Fader>();
        SongSortMgr::Init();
        Begin();
        Performer().SetVenue("ellisport");
        TheSongSortMgr->SetSort("by_chapter");
        TheSongSortMgr->OnEnter();
    }
    void TearDown() override {
        SongSortMgr::Terminate();
        TheSongPreview.Terminate();
        StoryHome::TearDown();
    }
    // Chapters in brackets
    static std::string Rows() {
        std::string rows;
        for (const SortNode* row : TheSongSortMgr->GetCurrentSort().GetSongList()) {
            const std::string token = row->GetToken().Str();
            rows += row->GetType() == kNodeHeader ? "[" + token + "] " : token + " ";
        }
        return rows;
    }
    static SortNode& Row(Symbol token) { return *TheSongSortMgr->GetCurrentSort().GetNode(token, false); }
    static void Refresh() { TheSongSortMgr->OnSetlistChanged(); }
    // How many stars the row shows
    int Stars(Symbol row) {
        UIListCustom look, slot;
        look.SetName("stars", &mMain);
        slot.ResourceCopy(&look);
        Yrn::Object::Register<RovuLabel>();
        StarDisplay stars;
        Row(row).Custom(slot, &stars);
        return stars.Showing() ? stars.Property("stars")->Int() : -1;
    }
    // What the row shows in a slot of the list's look
    std::string Text(Symbol row, const char* slotName) {
        UIListLabel look, slot;
        look.SetName(slotName, &mMain);
        slot.ResourceCopy(&look);
        UILabel label;
        Row(row).Text(slot, label);
        return label.DisplayText();
    }
};

TEST_F(SongList, GrowsWithTheRoad) {
    EXPECT_EQ(Rows(), "[harbour] lanterns gaslight [challenge_header] [challenge_unlock] ");
    EXPECT_EQ(TheSongSortMgr->GetHighlightItem(), &Row("lanterns")) << "a chapter is no choice";
    PlaySong("harbour", "lanterns", 3);
    PlaySong("harbour", "gaslight", 3);
    Refresh();
    EXPECT_EQ(Rows(), "[harbour] lanterns gaslight [marsh] oddsocks [challenge_header] [challenge_unlock] ");
    Performer().SetVenue("brackwane");
    TheSongSortMgr->OnEnter();
    EXPECT_EQ(Rows(), "[challenge_header] [challenge_unlock] ") << "another town";
}

TEST_F(SongList, TakesASongOrAWholeChallenge) {
    Row("gaslight").OnSelect();
    EXPECT_EQ(Performer().CurSongSet(), "gaslight");
    Progress().UnlockChapter(Chapter("gauntlet"));
    Refresh();
    EXPECT_EQ(Rows(), "[harbour] lanterns gaslight [challenge_header] [gauntlet] [challenge_unlock] ");
    SortNode& challenge = Row("gauntlet");
    EXPECT_TRUE(challenge.IsActive());
    challenge.OnSelect();
    EXPECT_EQ(Performer().CurSongSet(), "gauntlet");
    EXPECT_EQ(Performer().NumSongs(), 3);
    Progress().UnlockChapter(Chapter("marathon"));
    Refresh();
    EXPECT_EQ(Rows(), "[harbour] lanterns gaslight [challenge_header] [gauntlet] [marathon] ")
        << "there is nothing more to open";
}

TEST_F(SongList, HidesShortcutsThatLeadNowhere) {
    const auto shown = [](SongSort& sort) {
        std::string places;
        for (int i = 0; i < sort.NumData(); ++i) places += sort.IsHidden(i) ? '0' : '1';
        return places;
    };
    EXPECT_EQ(shown(TheSongSortMgr->GetCurrentSort()), "101") << "the marsh is still closed";
    PlaySong("harbour", "lanterns", 3);
    PlaySong("harbour", "gaslight", 3);
    Refresh();
    EXPECT_EQ(shown(TheSongSortMgr->GetCurrentSort()), "111");
}

// As titles list them that have no store of challenges
TEST_F(SongList, CanGiveEachChallengeAPlaceOfItsOwn) {
    Progress().UnlockChapter(Chapter("gauntlet"));
    SongSortByChapter sort;
    sort.BuildTree();
    sort.BuildSongList();
    std::string rows;
    for (const SortNode* row : sort.GetSongList()) rows += std::string(row->GetToken().Str()) + " ";
    EXPECT_EQ(rows, "harbour lanterns gaslight gauntlet ");
    EXPECT_EQ(sort.NumData(), 4);
}

TEST_F(SongList, ShowsHowASongWasPlayed) {
    PlaySong("harbour", "lanterns", 3);
    Refresh();
    EXPECT_EQ(Text("lanterns", "difficulty"), "medium_short");
    EXPECT_EQ(Text("lanterns", "players"), "story_select_screen_1player");
    EXPECT_EQ(Text("gaslight", "difficulty"), "");
    EXPECT_EQ(Stars("lanterns"), 3);
    EXPECT_EQ(Stars("gaslight"), -1);
    Singer().SetDifficulty(kDifficultyExpert);
    PlaySong("harbour", "lanterns", 2);
    Refresh();
    EXPECT_EQ(Stars("lanterns"), 2) << "those of the highest difficulty";
    EXPECT_EQ(Text("harbour", "song_count"), "") << "the chapter's postcards stand there";
}

TEST_F(SongList, ShowsWhetherAChallengesPrizeIsEarned) {
    Progress().UnlockChapter(Chapter("gauntlet"));
    Refresh();
    EXPECT_EQ(Text("gauntlet", "prize"), "award_icon_not_earned");
    // With the other two songs' ten stars: too few, enough for one prize, and for both
    for (const auto& [stars, icon] :
         {std::pair(2, "award_icon_not_earned"), {4, "award_icon_earned"}, {5, ""}}) {
        Performer().SetCurrentChallenge("gauntlet");
        for (const int song : {stars, 5, 5}) Play(song);
        Refresh();
        EXPECT_EQ(Text("gauntlet", "prize"), icon) << stars;
    }
}

} // namespace
