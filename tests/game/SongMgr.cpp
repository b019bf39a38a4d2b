#include "game/SongMgr.h"

#include "Band.h"
#include "beatmatch/SlotChannelMapping.h"
#include "core/MemStream.h"

#include <gtest/gtest.h>

namespace {

class Catalogue : public testing::Test {
protected:
    void Add(const char* text, Symbol pack = Symbol()) {
        DataArray* catalogue = DataReadString(text, ScriptTrust::kOutside);
        if (!catalogue) return;
        mSongs.AddSongs(catalogue, pack);
        catalogue->Release();
    }

    MainDir mMainDir;
    GameRules mRules;
    SongMgr mSongs;
};

// What a sound entry needs, for others to break.
#define SOUND "(song (name \"songs/x/x\") (tracks ((drum (0)))))"

TEST_F(Catalogue, RefusesBrokenEntriesAndKeepsTheRest) {
    Add("(here (song_id 1) " SOUND ")");
    const std::string endless = "(broken (song_id 2) (name \"" + std::string(2000, 'M') + "\") " SOUND ")";
    const char* const kBroken[] = {
        endless.c_str(),
        "7",
        "broken",
        "()",
        "(7 (song_id 2) " SOUND ")",
        "(broken (song_id 2))",
        "(broken " SOUND ")",
        "(broken (song_id -2) " SOUND ")",
        "(broken (song_id 1) " SOUND ")",
        "(broken (song_id 2) (song))",
        "(broken (song_id 2) (song (name 5)))",
        "(broken (song_id 2) (song (name \"/etc/passwd\")))",
        "(broken (song_id 2) (song (name \"songs/../../save\")))",
        "(broken (song_id 2) (song (name \"songs\\..\\..\\save\")))",
        "(broken (song_id 2) (song (name \"\\save\")))",
        "(broken (song_id 2) (song (name \"songs/x/x\") (midi_file \"..\")))",
        "(broken (song_id 2) (song (name \"songs/x/x\") (name_alt \"c:x\")))",
        "(here (song_id 2) (name \"Impostor\") " SOUND ")",
    };
    int next = 10;
    for (const char* broken : kBroken) {
        SCOPED_TRACE(broken);
        const std::string good = "song" + std::to_string(next);
        Add((std::string(broken) + " (" + good + " (song_id " + std::to_string(next) + ") " SOUND ")")
                .c_str());
        EXPECT_FALSE(mSongs.HasSong("broken"));
        EXPECT_TRUE(mSongs.HasSong(good.c_str()));
        ++next;
    }
    EXPECT_STREQ(mSongs.SongName("here"), "");
    EXPECT_EQ(mSongs.GetSongs().size(), 1 + std::size(kBroken));
}

TEST_F(Catalogue, DownloadsStayInTheirPack) {
    Add("(there (song_id 5) (video \"v/film\") (cheers \"yes\" \"../../../../nand/save\") " SOUND ")",
        "pack");
    EXPECT_STREQ(mSongs.SongVideo("there").c_str(), "dlc/content/v/film");
    EXPECT_STREQ(mSongs.GetSoundCategoryEntry("there", "cheers", 0).c_str(), "dlc/content/songs/x/yes");
    EXPECT_STREQ(mSongs.GetSoundCategoryEntry("there", "cheers", 1).c_str(), "");
    EXPECT_STREQ(mSongs.ContentName("there"), "pack");
    EXPECT_STREQ(mSongs.MidiFile("there").c_str(), "dlc/content/songs/x/x.mid");
    EXPECT_STREQ(mSongs.GetAlbumArtPath("there").c_str(), "dlc/content/songs/x/x_keep.png");

    // Another machine of the session has none of it, until it leaves.
    struct Online : SessionHost {
        Online() { TheSession.Provide(this); }
        ~Online() override { TheSession.Provide(nullptr); }
        bool IsLocal() const override { return false; }
    };
    {
        const Online others;
        EXPECT_TRUE(mSongs.IsSongShared("there"));
        mSongs.ProcessRemoteSharedSongs({});
        EXPECT_FALSE(mSongs.IsSongShared("there"));
    }
    EXPECT_TRUE(mSongs.IsSongShared("there"));

    // A result keeps its song's name after the pack is gone.
    EXPECT_TRUE(mSongs.SongCacheNeedsWrite());
    MemStream stream;
    mSongs.SaveCachedSongInfo(stream);
    EXPECT_FALSE(mSongs.SongCacheNeedsWrite());
    SongMgr later;
    stream.Seek(0, BinStream::kSeekBegin);
    later.LoadCachedSongInfo(stream);
    EXPECT_EQ(later.TryGetShortNameFromSongID(5), "there");
    EXPECT_FALSE(later.HasSong("there"));
}

TEST_F(Catalogue, TellsMusiciansWhatTheyMistook) {
    const struct {
        const char *mEntry, *mComplaint;
    } kCases[] = {
        {"(a (song_id 1) (rank (drum 9)) " SOUND ")", ""},
        {"(b (song_id 2) (rank (drums 9)) " SOUND ")",
         "the song \"b\" names a part \"drums\"; parts are drum, bass, guitar and vocals"},
        {"(e (song_id 5) (name \u201CMy Tune\u201D) " SOUND ")",
         "the song \"e\" has curly quotes around its name, which takes straight ones: \"\""},
        {"(f (song_id 6) (name \"Caf\xC3\xA9\") " SOUND ")", ""},
        {"(g (song_id 7) (name \"Caf\xE9\") " SOUND ")",
         "the song \"g\" has letters in its name that are no UTF-8: save the list as that"},
        {"(h (song_id 7) " SOUND ")", "the song \"h\" is left out: its song_id 7 belongs to \"g\""},
        {"(c (song_id 3) (rank (drum 9)) " SOUND "\n(d (song_id 4) " SOUND ")",
         "the song \"c\" lacks a closing bracket: \"d\" in line 2 lies inside it"},
    };
    for (const auto& [entry, complaint] : kCases) {
        testing::internal::CaptureStderr();
        Add(entry, "mine");
        const std::string terminal = testing::internal::GetCapturedStderr();
        EXPECT_EQ(terminal, *complaint ? std::string("The download \"mine\": ") + complaint + "\n" : "");
    }
}

// A recording without tracks of its own is everybody's.
TEST_F(Catalogue, GivesEveryPartATrackInTheSound) {
    Add("(stereo (song_id 1) (rank (guitar 9) (drum 9)) (song (name \"x\") (vols (0 0))))"
        "(partly (song_id 2) (rank (guitar 9) (drum 9) (rovu 9))"
        " (song (name \"x\") (tracks ((drum (0)))) (vols (0 0 0))))",
        "mine");
    const auto channels = [this](const char* song, const char* part) {
        std::vector<int> list;
        const DataArray* const tracks = mSongs.SongAudioData(song)->FindArray("tracks")->LiteralArray(1);
        if (const DataArray* const track = tracks->FindArray(Symbol(part)))
            CollectIntegers(track->Node(1), list);
        return list;
    };
    EXPECT_EQ(channels("stereo", "guitar"), (std::vector{0, 1}));
    EXPECT_EQ(channels("stereo", "drum"), (std::vector{0, 1}));
    EXPECT_EQ(channels("partly", "drum"), std::vector{0});
    EXPECT_EQ(channels("partly", "guitar"), (std::vector{1, 2}));
    EXPECT_TRUE(channels("partly", "rovu").empty());
}

TEST_F(Catalogue, KnowsWhatABandCanPlay) {
    Add("(duo (song_id 1) (rank (drum 90) (guitar 300) (rovu 200)) " SOUND ")"
        "(solo (song_id 2) (rank (guitar 150) (rovu 150)) " SOUND ")"
        "(secret (song_id 3) (private 1) (rank (guitar 150)) " SOUND ")");
    EXPECT_EQ(mSongs.MissingPartsCount("duo"), 2);
    RovuUserMgr users;
    for (int slot = 0; slot < 2; ++slot) {
        auto user = std::make_unique<RemoteRovuUser>();
        user->SetTrackType(slot == 0 ? kTrackGuitar : kTrackDrum);
        user->SetSlot(slot);
        users.AddUser(std::move(user));
    }
    const struct {
        MissingPartType rule;
        float minRank, maxRank;
        std::list<Symbol> songs;
    } kCases[] = {
        {kEveryPartNeeded, -1, -1, {"duo"}}, {kSomePartNeeded, -1, -1, {"duo", "solo"}},
        {kNoPartNeeded, 160, -1, {"duo"}},   {kNoPartNeeded, -1, 160, {"solo"}},
        {kEveryPartNeeded, -1, 160, {}},
    };
    for (const auto& test : kCases) {
        std::list<Symbol> songs;
        mSongs.GetValidSongs(users, test.rule, true, songs, test.minRank, test.maxRank);
        EXPECT_EQ(songs, test.songs) << test.rule << ' ' << test.minRank << ' ' << test.maxRank;
    }
}

TEST_F(Catalogue, KnowsWhatKindASongIs) {
    Add("(one (song_id 1) (singer female) (songtype fast short) (new_qm_console 1) " SOUND ")"
        "(both (song_id 2) (medley one two) " SOUND ")");
    EXPECT_TRUE(mSongs.IsSinger("one", "female"));
    EXPECT_FALSE(mSongs.IsSinger("one", "male"));
    EXPECT_TRUE(mSongs.IsSongType("one", "short"));
    EXPECT_FALSE(mSongs.IsSongType("both", "short"));
    EXPECT_TRUE(mSongs.UsesNewQuillmereConsole("one"));
    EXPECT_FALSE(mSongs.UsesNewQuillmereConsole("both"));
    EXPECT_TRUE(mSongs.IsMedley("both"));
    EXPECT_TRUE(mSongs.IsInMedley("one", "both"));
    EXPECT_FALSE(mSongs.IsInMedley("both", "one"));
}

TEST_F(Catalogue, DrawsASongThatWasNotDrawnForLong) {
    for (const char* song : {"(a (song_id 1) ", "(b (song_id 2) ", "(c (song_id 3) ", "(d (song_id 4) "})
        Add((std::string(song) + "(rank (band 100)) " SOUND ")").c_str());
    const RovuUserMgr users;
    const auto draw = [&](const std::vector<Symbol>& taken) {
        return mSongs.GetRandomSong(users, kNoPartNeeded, true, -1, -1, taken);
    };
    std::set<Symbol> drawn;
    for (Symbol last; drawn.size() < 3;) {
        const Symbol song = draw({"d"});
        EXPECT_TRUE(song != last && song != "d") << song.Str();
        drawn.insert(last = song);
    }
    EXPECT_EQ(draw(mSongs.GetSongs()), Symbol());
}

} // namespace
