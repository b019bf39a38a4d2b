// The set that the band plays, and what is left of it afterwards.
#include "../Home.h"

#include "core/MemStream.h"
#include "net/MenuHost.h"

namespace {

class Setlist : public Home {
protected:
    void SetUp() override {
        Home::SetUp();
        AddSongs("(a (song_id 1) (venue saltmarrowfen) (rank (drum 100.0) (guitar 100.0)) " SONG_SOUND ")"
                 "(b (song_id 2) (venue brackwane) (rank (bass 100.0) (vocals 100.0)) " SONG_SOUND ")"
                 "(c (song_id 3) (rank (drum 100.0) (vocals 100.0)) " SONG_SOUND ")");
    }
    static QuickplayPerformer& Set() { return static_cast<QuickplayPerformer&>(*MetaPerformer::Current()); }
    static std::string Songs() {
        std::string songs;
        for (int i = 0; i < Set().NumSongs(); ++i) songs += std::string(Set().GetSong(i).Str()) + " ";
        return songs;
    }
};

TEST_F(Setlist, IsChosenSongBySong) {
    Set().SelectSong(0, "a");
    Set().SelectSong(2, "b");
    Set().SelectSong(-1, "b");
    EXPECT_EQ(Songs(), "a ") << "no gaps";
    Set().SetSongs({"a", "any", "b", "any"});
    EXPECT_EQ(Set().NextAnyIndex(), 1);
    EXPECT_EQ(Set().PreviousSongSelection(), 2);
    Set().RevertSongSelection();
    EXPECT_EQ(Songs(), "a any any any ");
    Set().SetAnySong("c");
    Set().OnFinalizeSetlist();
    EXPECT_EQ(Songs(), "a c ");
    Set().SetAnySong("b");
    EXPECT_EQ(Songs(), "a c ") << "nothing is open";
}

TEST_F(Setlist, IsPlayedFromTheFirstSongToTheLast) {
    Set().SetSongs({"a", "b", "c"});
    EXPECT_TRUE(Set().IsFirstSong());
    EXPECT_EQ(TheSetlist->Song(), "a") << "the game asks through its host";
    for (int stars : {6, 3}) Set().AdvanceSong(stars);
    EXPECT_TRUE(Set().IsLastSong());
    EXPECT_EQ(Set().GetCompletedSong(), "b");
    Set().AdvanceSong(5);
    EXPECT_TRUE(Set().IsSetComplete());
    EXPECT_EQ(Set().GetTotalStarsCapped(), 13);
    EXPECT_EQ(Set().Song(), Symbol());
    Set().Restart();
    EXPECT_EQ(Set().Song(), "a");
}

TEST_F(Setlist, GoesToTheFirstSongsVenueUnlessOneIsChosen) {
    Set().SelectSong(0, "a");
    Set().SelectSong(1, "b");
    EXPECT_EQ(Set().GetVenue(), "saltmarrowfen");
    EXPECT_FALSE(Set().IsNextSongInDifferentVenue(true));
    EXPECT_TRUE(Set().IsNextSongInDifferentVenue(false));
    Set().ResetSongs();
    EXPECT_EQ(Set().GetVenue(), Symbol());
    Set().SetVenue("ellisport");
    Set().ResetSongs();
    Set().SelectSong(0, "a");
    EXPECT_EQ(Set().GetVenue(), "ellisport");
    Set().Clear();
    EXPECT_EQ(Set().GetVenue(), Symbol());
    Set().SetSongs({"a", "b"});
    Set().AdvanceSong(5);
    Set().ChooseVenueForNextSong();
    EXPECT_EQ(Set().GetVenue(), "brackwane");
}

TEST_F(Setlist, CanBePlayedIfEverySongHasAPartOfTheBand) {
    Set().SetSongs({"a", "any", "b"});
    EXPECT_TRUE(Set().IsSetPlayableWithParts(true, true, false, false));
    EXPECT_FALSE(Set().IsSetPlayableWithParts(true, false, true, false)) << "b has neither";
    EXPECT_TRUE(Set().PartPlaysInSet("keys")) << "whatever comes may have it";
    Set().SetSongs({"any", "random"});
    EXPECT_TRUE(Set().IsSetPlayableWithParts(false, false, false, false));
}

// Whoever holds a guitar and has not chosen a part yet may still take the one that is missing.
TEST_F(Setlist, BreaksABandUpThatCannotPlayIt) {
    struct Menus : MenuHost {
        Menus() { TheMenus.Provide(this); }
        ~Menus() override { TheMenus.Provide(nullptr); }
        void TriggerDisbandEvent(DisbandError error) override { mError = error; }
        int mError = -1;
    } menus;
    const struct {
        std::vector<TrackType> band;
        std::vector<Symbol> songs;
        bool plays;
    } kCases[] = {
        {{kTrackDrum, kTrackBass, kTrackBass, kTrackBass}, {"a", "b"}, true},
        {{kTrackDrum, kTrackDrum, kTrackDrum, kTrackDrum}, {"a", "b"}, false},
        {{kTrackDrum, kTrackDrum, kTrackDrum, kTrackDrum}, {"a", "any"}, true},
        {{kTrackNone, kTrackDrum, kTrackDrum, kTrackDrum}, {"a", "b"}, true},
        {{kTrackNone, kTrackBass, kTrackBass, kTrackBass}, {"a", "b"}, true},
        {{kTrackNone, kTrackGuitar, kTrackGuitar, kTrackGuitar}, {"b", "c"}, false},
        {{kTrackNone, kTrackNone, kTrackGuitar, kTrackGuitar}, {"a", "b"}, true},
        {{kTrackNone, kTrackNone, kTrackGuitar, kTrackGuitar}, {"c"}, false},
    };
    for (const auto& each : kCases) {
        SCOPED_TRACE(&each - kCases);
        for (int i = 0; i < 4; ++i) mUsers->GetRovuUsers()[i]->SetTrackType(each.band[i]);
        Set().SetSongs(each.songs);
        menus.mError = -1;
        EXPECT_EQ(Set().DisbandIfBadConfiguration(), !each.plays);
        EXPECT_EQ(menus.mError, each.plays ? -1 : kDisbandUnplayableSet);
    }
}

TEST_F(Setlist, CanBeFailedByAnybodyAboveEasy) {
    Set().SetSongs({"a"});
    EXPECT_FALSE(Set().IsPossibleToFail()) << "nobody plays";
    Seat(kTrackGuitar, kDifficultyEasy);
    EXPECT_FALSE(Set().IsPossibleToFail());
    Seat(kTrackDrum, kDifficultyMedium);
    EXPECT_TRUE(Set().IsPossibleToFail());
    Set().SetUseNoFail(true);
    EXPECT_FALSE(Set().IsPossibleToFail());
}

TEST_F(Setlist, KnowsWhetherASongHasHarmonies) {
    AddSongs("(choir (song_id 4) (rank (vocals 100.0)) (song (name \"songs/x/x\") (tracks ((drum (0))))"
             " (vocal_parts 3)))");
    Set().SetSongs({"a", "b", "any"});
    EXPECT_FALSE(Set().SetHasVocalHarmony());
    EXPECT_TRUE(Set().PartPlaysInSong("drum"));
    EXPECT_FALSE(Set().PartPlaysInSong("vocals"));
    Set().SetSongs({"a", "choir"});
    EXPECT_TRUE(Set().SetHasVocalHarmony());
}

TEST_F(Setlist, TravelsWholeOrNotAtAll) {
    Set().SetSongs({"a", "b"});
    Set().SetVenue("ellisport");
    Set().AdvanceSong(4);
    Set().SetUseNoFail(true);
    MemStream whole;
    Set().SyncSave(whole, ~0u);
    EXPECT_EQ(whole.Size(), 4 + 9 + 4 + 2 * 5 + 4 + 4 + 1 + 1 + 4);

    struct Listener : Yrn::Object {
        DataNode Handle(DataArray* message, bool) override {
            mCount += message->Sym(1) == "update_no_fail";
            return 0;
        }
        int mCount = 0;
    } listener;
    Set().AddSink(&listener);
    const auto receive = [&](int size, int damagedAt = -1) {
        MemStream part;
        part.Write(whole.Buffer(), size);
        if (damagedAt >= 0) part.Buffer()[damagedAt] = 0x7F;
        part.Seek(0, BinStream::kSeekBegin);
        Set().SyncLoad(part, ~0u);
    };
    Set().Clear();
    Set().SetUseNoFail(false);
    for (int size = 0; size < whole.Size(); ++size) receive(size);
    receive(whole.Size(), whole.Size() - 1); // nobody has that slot
    EXPECT_EQ(Songs(), "");
    EXPECT_EQ(listener.mCount, 0);
    receive(whole.Size());
    EXPECT_EQ(Songs(), "a b ");
    EXPECT_EQ(Set().NumCompleted(), 1);
    EXPECT_EQ(Set().GetVenue(), "ellisport");
    receive(whole.Size());
    EXPECT_EQ(listener.mCount, 1) << "told once";
    receive(whole.Size(), 4); // another venue's name, which leads to no files of ours
    EXPECT_EQ(Set().GetVenue(), Symbol());
}

} // namespace
