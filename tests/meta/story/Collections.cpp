// Collections: their record, and what the title makes of their criteria.
#include "StoryHome.h"

#include "core/MemStream.h"
#include "meta/story/CollectionTests.h"
#include "meta/story/DataDrivenAccomplishment.h"

namespace {

class Collections : public StoryHome {
protected:
    int Unlock(const UnlockedByNode& node) {
        return QLMDataDrivenCollectionHook::IsNodeUnlockable(
            *mCollections.Find<DataDrivenCollection>("marsh"), node);
    }
    bool Passes(const char* test, std::vector<Symbol> songs, const char* collection = "gauntlet") {
        return QLMDataDrivenCollectionHook::PassesCompletionTest(
            test, songs, *mCollections.Find<DataDrivenCollection>(collection));
    }
};

TEST_F(Collections, OpenByCreditsListsAndOtherCollections) {
    const UnlockedByNode rich = Credits(10), poor = Credits(50), none, dark = Element("harbour"),
                         lost = Element("nowhere");
    EXPECT_EQ(Unlock(rich), 0) << "nobody plays";
    Begin().AddCreditsEarned(30);
    const struct {
        UnlockedByNode mNode;
        int mResult;
    } kCases[] = {
        {rich, 0x01},
        {poor, 0x04},
        {none, 0x41},
        {dark, 0x08},
        {lost, 0x08},
        {List(2, {rich, poor, rich}), 0x01},
        {List(2, {rich, poor, dark}), 0x1C},
        {List(1, {poor, poor}), 0x14},
        {List(UnlockedByNode::kNeedAll, {rich, rich}), 0x01},
        {List(UnlockedByNode::kNeedAll, {}), 0x10},
        {List(2, {rich, none}), 0x51}, // which reads as if it could be opened
        {List(1, {List(1, {rich})}), 0x01},
    };
    for (const auto& [node, result] : kCases) EXPECT_EQ(Unlock(node), result);
    for (const char* challenge : {"gauntlet", "marathon"}) Progress().UnlockChapter(Chapter(challenge));
    EXPECT_EQ(Unlock(rich), 0x01);
    EXPECT_EQ(Unlock(Credits(11)), 0x04) << "with two challenges open it costs three times as much";
}

TEST_F(Collections, TestWhatEverybodyPlayed) {
    Begin();
    using Player = SetlistStatKeeper::CriteriaStats;
    // A guitarist who did everything right, and a drummer and a singer who did not.
    Player guitar, drums, vocals;
    guitar.mTrackType = kTrackGuitar;
    guitar.mWonEnding = guitar.mAllSolosPerfect = guitar.mHitAllHopos = guitar.mWhammiedAllSustains = true;
    guitar.mBestSolo = 100;
    drums.mTrackType = kTrackDrum;
    drums.mMissedKicks = 2;
    drums.mMissedFill = drums.mMissedUnison = true;
    vocals.mTrackType = kTrackVocals;
    vocals.mHitFraction = 0.985f;
    vocals.mMissedTambourine = vocals.mPerfectHarmonyPhrase = true;
    SetlistStatKeeper& stats = mStory->GetSetlistStats();
    stats.AddSongStats("gaslight", {.mPlayers = {guitar}, .mStars = 5});
    stats.AddSongStats("lanterns", {.mPlayers = {guitar, drums, vocals}, .mStars = 3, .mCrowdWasBad = true});

    const struct {
        const char* mTest;
        bool mAlone;    // of gaslight, where nobody else played
        bool mTogether; // of both songs
    } kCases[] = {
        {"3_star_all_songs", true, true},
        {"5_star_all_songs", true, false},
        {"13_stars_allow_overdrive", false, false},
        {"crowd_was_never_bad", true, false},
        {"never_fail_overdrive", true, true},
        {"never_pause_midsong", true, true},
        {"never_miss_bre", true, false},
        {"hit_all_unisons", true, false},
        {"hit_all_kick_notes", true, false},
        {"hit_all_drum_fills", true, false},
        {"perfect_all_drum_solos", true, false},
        {"perfect_all_guitar_solos", true, true},
        {"perfect_all_bass_grooves", true, true},
        {"hit_all_hopos", true, true},
        {"whammy_all_sustained_notes", true, true},
        {"hit_all_tambourines", true, false},
        {"99_percent_vocals", true, false},
        {"perfect_harmony_part", true, false},
        {"hit_solo_fill_harmony_bass_streak_300", false, true},
        {"currently_playing_med_or_higher", true, true},
        {"songs_are_played", false, false},
        {"no_such_test", false, false},
    };
    for (const auto& [test, alone, together] : kCases) {
        EXPECT_EQ(Passes(test, {"gaslight"}), alone) << test;
        EXPECT_EQ(Passes(test, {"gaslight", "lanterns"}), together) << test;
    }
    EXPECT_FALSE(Passes("never_pause_midsong", {"gauntlet"})) << "oddsocks was not played";
    EXPECT_FALSE(Passes("never_pause_midsong", {})) << "there is nothing to test";
}

// The marathon has a song of the gauntlet, and is none.
TEST_F(Collections, AwardForTheChallengeThatWasPlayed) {
    DataDrivenCollection& steady = Add("steady", "Accomplishment");
    steady.SetUnlockedBy(List(1, {Element("gauntlet")}));
    steady.AddCriterion({{"all_songs"}, {"crowd_was_never_bad"}});
    const DataDrivenAccomplishment award(steady);
    Begin();
    for (const char* song : {"gaslight", "lanterns", "oddsocks"})
        mStory->GetSetlistStats().AddSongStats(song, {.mPlayers = {{}}, .mStars = 3});
    for (const char* played : {"marathon", "gauntlet"}) {
        Progress().HandleCompleteSongSet(Chapter(played), played, 9, 1000, kDifficultyEasy, 1, 3);
        EXPECT_EQ(award.ShouldAwardAccomplishment(), played == std::string("gauntlet")) << played;
    }
}

TEST_F(Collections, MergeASongThatIsPlayedTwice) {
    SetlistStatKeeper::CriteriaStats first, again;
    first.mWonEnding = true;
    first.mHitFraction = 1;
    first.mMissedKicks = -1;
    again.mPaused = true;
    again.mHitFraction = 0.5f;
    again.mMissedKicks = 3;
    SetlistStatKeeper& stats = mStory->GetSetlistStats();
    stats.AddSongStats("gaslight", {.mPlayers = {first}, .mStars = 3});
    stats.AddSongStats("gaslight", {.mPlayers = {again}, .mStars = 4});
    const SetlistStatKeeper::RovuStats& song = *stats.GetSongStats("gaslight");
    ASSERT_EQ(song.mPlayers.size(), 1u);
    EXPECT_EQ(song.mStars, 7);
    EXPECT_EQ(song.mPlayers[0].mPlays, 2);
    EXPECT_FLOAT_EQ(song.mPlayers[0].mHitFraction, 0.75f);
    EXPECT_EQ(song.mPlayers[0].mMissedKicks, 3);
    EXPECT_TRUE(song.mPlayers[0].mPaused);
    EXPECT_FALSE(song.mPlayers[0].mWonEnding);
}

TEST_F(Collections, ComeOutOfTheirRecordAsTheyWere) {
    DataDrivenCollection& marathon = *mCollections.Find<DataDrivenCollection>("marathon");
    marathon.SetProperty("preunlock_visibility", 1);
    MemStream stream(kLittleEndian);
    marathon.Save(stream);
    for (const int revision : {1, 7}) {
        stream.Seek(0, BinStream::kSeekBegin);
        stream << revision;
        stream.Seek(0, BinStream::kSeekBegin);
        DataDrivenCollection read;
        read.Load(stream);
        EXPECT_FALSE(stream.Fail());
        EXPECT_EQ(read.Type(), "Song_Group");
        EXPECT_EQ(read.AssetsOfType("Song", 0), (std::vector<Symbol>{"oddsocks", "oddsocks", "gaslight"}));
        EXPECT_EQ(read.UnlockedBy().mNumber, UnlockedByNode::kNeedAll);
        EXPECT_EQ(read.UnlockedBy().mList[1].mElemName, "marsh");
        EXPECT_EQ(read.Property("preunlock_visibility")->Int(), 1);
    }
}

TEST_F(Collections, CountDeeperCollectionsBehindTheirOwn) {
    const DataDrivenCollection& harbour = *mCollections.Find<DataDrivenCollection>("harbour");
    EXPECT_EQ(harbour.AssetsOfType("Song", 0), (std::vector<Symbol>{"lanterns", "gaslight"}));
    EXPECT_EQ(harbour.AssetsOfType("Song", 1), (std::vector<Symbol>{"lanterns", "gaslight", "encore"}));
}

TEST_F(Collections, BecomeChaptersInTheirOrderWithItemsAndHints) {
    std::string chapters;
    for (const auto& chapter : mStory->GetChapterData())
        chapters += std::string(chapter->ChapterName().Str()) + " ";
    EXPECT_EQ(chapters, "harbour gauntlet marathon marsh ");
    EXPECT_EQ(mSongs->TryGetSongIDFromShortName("gauntlet"), 9002);
    const std::vector<StoryMemorabilia*> prizes = mStory->GetMemosForSymbol("gauntlet");
    ASSERT_EQ(prizes.size(), 2u);
    EXPECT_EQ(prizes[0]->GetName(), "prize_gauntlet_best");

    EXPECT_EQ(mStory->GetHints().size(), 2u) << "a name that comes twice ends the list";
    EXPECT_EQ(mStory->Offer(Message("has_hints_to_show")).Int(), 0);
    Begin();
    EXPECT_EQ(mStory->Offer(Message("get_first_hint")).Sym(), "welcome");
    mStory->Offer(Message("mark_hint_seen", Symbol("welcome")));
    EXPECT_EQ(mStory->Offer(Message("get_first_hint")).Sym(), Symbol());
}

// No download takes a chapter's number, or its name.
TEST_F(Collections, KeepTheirNumbers) {
    AddSongs("(thief (song_id 9002) (name \"Thief\")" SONG_SOUND ")"
             "(gauntlet (song_id 77) (name \"Gauntlet\")" SONG_SOUND ")",
             "pack");
    EXPECT_FALSE(mSongs->HasSong("thief"));
    EXPECT_FALSE(mSongs->HasSong("gauntlet"));
    EXPECT_EQ(mSongs->TryGetShortNameFromSongID(9002), "gauntlet");
}

} // namespace
