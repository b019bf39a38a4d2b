// A band on its way through the story, and its save at every step.
#include "StoryHome.h"

#include "game/PersistentGameData.h"

namespace {

class Road : public StoryHome {};

TEST_F(Road, LeadsFromTheFirstSongToTheEnd) {
    StoryProgress& save = Begin();
    EXPECT_EQ(mStory->GetSelectedChapter(), &Chapter("harbour"));
    EXPECT_EQ(save.ChapterStatus(Chapter("harbour")), StoryProgress::kChapterNew);
    EXPECT_EQ(save.ChapterStatus(Chapter("marsh")), StoryProgress::kChapterLocked);
    EXPECT_EQ(MetaPerformer::Current(), mStory->GetPerformer());

    PlaySong("harbour", "lanterns", 3);
    EXPECT_EQ(Unlocks(), "memo_3star_lanterns ");
    EXPECT_TRUE(mStory->ShouldSkipToSongSelect());
    EXPECT_TRUE(save.IsChapterLocked(Chapter("marsh")));
    EXPECT_FALSE(TheProfile().IsSongUnlocked("encore"));

    PlaySong("harbour", "gaslight", 4);
    EXPECT_EQ(Unlocks(), "memo_town_harbour harbour encore ");
    EXPECT_FALSE(mStory->ShouldSkipToSongSelect());
    EXPECT_TRUE(save.GetLastSet().mUnlockedChapter);
    EXPECT_EQ(save.ChapterStatus(Chapter("harbour")), StoryProgress::kChapterOpen);
    EXPECT_EQ(save.ChapterStatus(Chapter("marsh")), StoryProgress::kChapterNew);
    EXPECT_TRUE(TheProfile().IsSongUnlocked("encore"));
    EXPECT_TRUE(TheProfile().IsBonusOutfitUnlocked("ellisport"));
    EXPECT_EQ(save.GetUnlockedMedia(), (std::vector<Symbol>{"harbour_film", "intro_movie"}));

    Performer().SetChapter(&Chapter("marsh"));
    Performer().SelectDefaultChapterSong();
    EXPECT_EQ(Performer().Song(), "oddsocks");
    EXPECT_TRUE(Performer().SongEndsWithEndgameSequence());
    Play(5);
    EXPECT_TRUE(save.GetLastSet().mFinishedStory);
    EXPECT_TRUE(save.GetLastSet().mFinishedChapter);
    EXPECT_TRUE(save.IsFinaleComplete());

    PlaySong("marsh", "oddsocks", 5);
    EXPECT_FALSE(save.GetLastSet().mFinishedStory) << "it ends once";
    EXPECT_EQ(Unlocks(), "");
}

TEST_F(Road, KeepsTheBestOfEachDifficulty) {
    StoryProgress& save = Begin();
    const StoryChapter& harbour = Chapter("harbour");
    PlaySong("harbour", "lanterns", 3);
    Singer().SetDifficulty(kDifficultyEasy);
    PlaySong("harbour", "lanterns", 5);
    EXPECT_EQ(save.ChapterSongStars(harbour, "lanterns"), 5);
    EXPECT_EQ(save.ChapterSongStarsAtBest(harbour, "lanterns"), 3);
    EXPECT_EQ(save.GetDifficultyForSong(harbour, "lanterns"), kDifficultyMedium);
    EXPECT_EQ(save.GetNumPlayersForSong(harbour, "lanterns"), 1);
    Singer().SetDifficulty(kDifficultyMedium);
    Seat(kTrackDrum, kDifficultyMedium);
    PlaySong("harbour", "lanterns", 2);
    EXPECT_EQ(save.ChapterSongStarsAtBest(harbour, "lanterns"), 3);
    EXPECT_EQ(save.GetNumPlayersForSong(harbour, "lanterns"), 2);
}

TEST_F(Road, OpensChallengesForCreditsThatStay) {
    StoryProgress& save = Begin();
    auto& prices = dynamic_cast<StoryProgressFalwen&>(save);
    EXPECT_EQ(Chapter("gauntlet").UnlockableResult(), kUnlockNeedsCredits);
    EXPECT_EQ(prices.GetNextCredThreshold(), 20);
    save.AddCreditsEarned(25);
    save.AddCreditsEarned(-26);
    EXPECT_EQ(save.GetCreditsBanked(), 25) << "more than there is changes nothing";
    EXPECT_EQ(prices.GetNumChallengesForCurrentCred(), 1);
    EXPECT_EQ(Chapter("marathon").UnlockableResult(), kUnlockNeedsCompletion | kUnlockNeedsMore);
    EXPECT_FALSE(Chapter("marathon").CanUnlockWithCred());

    ASSERT_TRUE(Chapter("gauntlet").IsUnlockable());
    save.UnlockChapter(Chapter("gauntlet"));
    EXPECT_EQ(save.GetCreditsBanked(), 25);
    EXPECT_EQ(Chapter("gauntlet").UnlockableResult(), kUnlockedAlready);
    EXPECT_EQ(prices.GetNextCredThreshold(), 40) << "each one costs more";
    EXPECT_EQ(prices.GetNumChallengesForCurrentCred(), 0);
}

TEST_F(Road, KeepsChallengesApartFromEachOther) {
    StoryProgress& save = Begin();
    const StoryChapter& gauntlet = Chapter("gauntlet");
    save.UnlockChapter(gauntlet);
    EXPECT_EQ(save.ChapterStatus(gauntlet), StoryProgress::kChapterNew);

    Performer().SetCurrentChallenge("gauntlet");
    EXPECT_EQ(Performer().NumSongs(), 3);
    Play(5);
    TheSetlist->GetPersistentGameData()->mAccumulatedScore = 1000;
    TheSetlist->GetPersistentGameData()->mPlayers[0].mUser = &Singer();
    TheSetlist->SetAttemptedChapter(); // the second song is lost
    EXPECT_EQ(save.ChapterStatus(gauntlet), StoryProgress::kChapterOpen);
    EXPECT_FALSE(save.IsChapterCompleted(gauntlet));

    Performer().SetCurrentChallenge("gauntlet");
    TheSetlist->OnSongStarts();
    EXPECT_EQ(TheSetlist->GetPersistentGameData()->mAccumulatedScore, 0);
    EXPECT_EQ(TheSetlist->GetPersistentGameData()->mPlayers[0].mUser, nullptr);
    for (int stars : {5, 6, 4}) Play(stars);
    EXPECT_EQ(save.ChapterChallengeStars("gauntlet"), 14) << "a song counts five at most";
    EXPECT_EQ(save.GetLastSet().mScore, 3000);
    EXPECT_EQ(Unlocks(), "prize_gauntlet gauntlet ");
    EXPECT_TRUE(mStory->ShouldReturnToChallenges());
    EXPECT_EQ(save.GetNumPlayedSongs(Chapter("harbour")), 0) << "its songs are not the chapter's";
}

// Only the song that is missing brings the band away from the town.
TEST_F(Road, LeavesATownWithItsLastNewSong) {
    Begin().UnlockChapter(Chapter("gauntlet"));
    const auto leavesWith = [this](const char* song) {
        Performer().SetChapter(&Chapter("harbour"));
        Performer().SetCurrentSong(song);
        return Performer().ShouldPlayVenueOutro();
    };
    EXPECT_FALSE(leavesWith("lanterns")) << "two are left";
    PlaySong("harbour", "lanterns", 3);
    EXPECT_FALSE(leavesWith("lanterns"));
    EXPECT_TRUE(leavesWith("gaslight"));
    PlaySong("harbour", "gaslight", 3);
    EXPECT_FALSE(leavesWith("gaslight")) << "it has left before";

    Performer().SetCurrentChallenge("gauntlet");
    for (const bool leaves : {false, false, true}) {
        EXPECT_EQ(Performer().ShouldPlayVenueOutro(), leaves);
        Play(4);
    }
}

TEST_F(Road, ForgetsWhatAnUnfinishedSetDid) {
    Begin().UnlockChapter(Chapter("gauntlet"));
    Performer().SetCurrentChallenge("gauntlet");
    Play(5);
    PlaySong("harbour", "gaslight", 2);
    EXPECT_EQ(Progress().ChapterSongStars(Chapter("harbour"), "gaslight"), 2);
    EXPECT_EQ(mStory->GetSetlistStats().GetSongStats("gaslight"), nullptr);
}

// A band with a part that a song lacks is not held up by it. Another band, which could play the song, still
// sees the chapter finished once.
TEST_F(Road, DependsOnWhatTheBandCanPlay) {
    AddSongs("(drumless (song_id 50) (name \"Drumless\") (rank (vocals 1.0)) (venue ellisport)" SONG_SOUND
             ")");
    mCollections.Find<DataDrivenCollection>("marsh")->AddAsset({"Song", "drumless"});
    DirLoader::SaveObjects("story.tolv", &mCollections);
    ReadStory();
    StoryProgress& save = Begin();
    PlaySong("marsh", "oddsocks", 3);
    EXPECT_FALSE(save.GetLastSet().mFinishedChapter);
    Seat(kTrackDrum);
    PlaySong("marsh", "oddsocks", 3);
    EXPECT_TRUE(save.GetLastSet().mFinishedChapter);
    PlaySong("marsh", "oddsocks", 3);
    EXPECT_FALSE(save.GetLastSet().mFinishedChapter);
}

TEST_F(Road, IsAnotherOneForEachSave) {
    StoryProgress* const first = &Begin(0);
    EXPECT_EQ(mStory->CreateNewProgress(&Singer(), 0), nullptr) << "the slot is taken";
    EXPECT_EQ(mStory->CreateNewProgress(&Singer(), 5), nullptr) << "there are five";
    PlaySong("harbour", "lanterns", 5);
    StoryProgress* const second = &Begin(3);
    EXPECT_FALSE(second->IsMemorabiliaUnlocked("memo_5star_lanterns"));
    EXPECT_EQ(second->GetNumPlayedSongs(Chapter("harbour")), 0);
    PlaySong("harbour", "gaslight", 1);
    EXPECT_EQ(first->GetNumPlayedSongs(Chapter("harbour")), 1);

    TheProfile().DeleteProgress(first);
    EXPECT_EQ(mStory->GetProgress(), second) << "who plays on another save goes on";
    TheProfile().DeleteProgress(second);
    EXPECT_EQ(mStory->GetPerformer(), nullptr);
    EXPECT_EQ(mStory->GetMode(), Story::kNobodyPlays);
    EXPECT_NE(MetaPerformer::Current(), nullptr);
}

TEST_F(Road, GoesOnAfterANewStart) {
    Begin(2);
    PlaySong("harbour", "lanterns", 5);
    ASSERT_EQ(Save(), kMCNoError);
    EXPECT_FALSE(TheProfile().IsUnsaved());
    PlaySong("harbour", "lanterns", 2); // brings nothing new but two credits
    EXPECT_TRUE(TheProfile().IsUnsaved());
    ASSERT_EQ(Save(), kMCNoError);
    mStory->ClearPerformer();
    StartAgain();
    ASSERT_EQ(Load(), kMCNoError);
    mStory->SetProgress(TheProfile().GetProgress(2));
    EXPECT_EQ(Progress().GetCreditsBanked(), 27);
    EXPECT_EQ(Progress().ChapterSongStars(Chapter("harbour"), "lanterns"), 5);
    EXPECT_TRUE(Progress().IsMemorabiliaUnlocked("memo_5star_lanterns"));
}

// Whoever goes home right after a song has what it brought, and the credits another day.
TEST_F(Road, PaysForASetAsItEnds) {
    DataDrivenCollection& jar = Add("prize_rich", "Memorabilia");
    jar.SetProperty("award_number", 9);
    jar.SetUnlockedBy(Credits(33));
    DirLoader::SaveObjects("story.tolv", &mCollections);
    ReadStory();
    StoryProgress& save = Begin();
    PlaySong("harbour", "lanterns", 3);
    EXPECT_EQ(save.GetCreditsBanked(), 13);
    PlaySong("harbour", "lanterns", 5);
    EXPECT_EQ(save.GetCreditsBanked(), 13 + 15);
    PlaySong("harbour", "lanterns", 5);
    EXPECT_EQ(Unlocks(), "prize_rich ") << "with the set that makes the band rich enough";
    EXPECT_EQ(save.GetCreditsBanked(), 33 + 10);

    const auto credits = [this] { return mStory->Offer(Message("should_play_credits")).Int(); };
    for (const char* song : {"gaslight", "oddsocks"}) {
        EXPECT_FALSE(credits());
        PlaySong(song == std::string("gaslight") ? "harbour" : "marsh", song, 1);
    }
    PlaySong("harbour", "gaslight", 1);
    EXPECT_TRUE(credits());
    mStory->Offer(Message("handle_credits_finished"));
    EXPECT_FALSE(credits());
}

} // namespace
