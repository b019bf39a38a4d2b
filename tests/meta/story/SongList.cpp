// Song select in the story.
#include "StoryHome.h"

#include "meta/songselect/SongPreview.h"
#include "meta/songselect/SongSortMgr.h"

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

} // namespace
