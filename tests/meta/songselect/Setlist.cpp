// The set that the band plays, and what is left of it afterwards.
#include "../Home.h"

#include "core/MemStream.h"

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
}

TEST_F(Setlist, CanBePlayedIfEverySongHasAPartOfTheBand) {
    Set().SetSongs({"a", "any", "b"});
    EXPECT_TRUE(Set().IsSetPlayableWithParts(true, true, false, false));
    EXPECT_FALSE(Set().IsSetPlayableWithParts(true, false, true, false)) << "b has neither";
    EXPECT_TRUE(Set().PartPlaysInSet("keys")) << "whatever comes may have it";
    Set().SetSongs({"any", "random"});
    EXPECT_TRUE(Set().IsSetPlayableWithParts(false, false, false, false));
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
