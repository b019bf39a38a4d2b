// The song list: its order, its rows, and what choosing one does.
#include "../Home.h"

#include "meta/shell/StarDisplay.h"
#include "meta/shell/V6Label.h"
#include "meta/songselect/SongPreview.h"
#include "meta/songselect/SongSelectPanel.h"
#include "meta/songselect/SongSortMgr.h"
#include "ui/UIListCustom.h"

#include <chrono>

namespace {

class Sorts : public Home {
protected:
    void SetUp() override {
        Home::SetUp();
        TheSongPreview.Init();
        SongSortMgr::Init();
        Yrn::Object::Register<Fader>();
    }
    void TearDown() override {
        SongSortMgr::Terminate();
        TheSongPreview.Terminate();
        Home::TearDown();
    }

    void AddFour() {
        AddSongs("(lanterns (song_id 1) (name \"Lanterns\") (rank (guitar 100.0) (vocals 50.0) (rovu 50.0))"
                 " (album_name \"Lights\") (album_track_number 2) (date_released \"3/1/2009\") (venue "
                 "ellisport)" SONG_SOUND ")"
                 "(gaslight (song_id 2) (name \"Gaslight\") (rank (guitar 200.0) (rovu 250.0))"
                 " (album_name \"Lights\") (album_track_number 1) (date_released \"3/1/2009\") (venue "
                 "brackwane)" SONG_SOUND ")"
                 "(oddsocks (song_id 3) (name \"99 Odd Socks\") (rank (bass 20.0) (rovu 120.0))"
                 " (date_released \"1/1/2012\") (venue brackwane)" SONG_SOUND ")"
                 "(glow (song_id 4) (name \"Glow\") (rank (drum 30.0) (rovu 251.0))"
                 " (date_released \"1/1/2011\") (venue nowhere)" SONG_SOUND ")");
    }
    // The rows as they stand: headers in brackets, functions in angle brackets.
    static std::string Rows() {
        std::string rows;
        for (const SortNode* row : TheSongSortMgr->GetCurrentSort().GetSongList()) {
            const std::string token = row->GetToken().Str();
            rows += row->GetType() == kNodeHeader     ? "[" + token + "] "
                    : row->GetType() == kNodeFunction ? "<" + token + "> "
                                                      : token + " ";
        }
        return rows;
    }
    static std::string Highlight() {
        const SortNode* const row = TheSongSortMgr->GetHighlightItem();
        return row ? row->GetToken().Str() : "";
    }
    static void HighlightSong(Symbol song) {
        TheSongSortMgr->GetCurrentSort().SetHighlightedIx(TheSongSortMgr->DataIndex(song));
    }
    static MetaPerformer& Set() { return *MetaPerformer::Current(); }
};

TEST_F(Sorts, PutTheSongsInOrder) {
    AddFour();
    Seat(kTrackGuitar);
    TheSongSortMgr->OnEnter();
    const std::pair<const char*, const char*> kOrders[] = {
        {"by_song", "[123] oddsocks [G] gaslight glow [L] lanterns "},
        {"by_album", "[all_singles] glow oddsocks [Lights, 2009] gaslight lanterns "},
        {"by_vocal_parts", "[vocal_parts_1] lanterns [vocal_parts_0] oddsocks gaslight glow "},
        {"by_venue", "[nowhere] glow [brackwane] oddsocks gaslight [ellisport] lanterns "},
        {"by_difficulty", "[tier_gentle] lanterns [tier_easygoing] oddsocks [tier_demanding] gaslight glow "},
    };
    for (const auto& [sort, rows] : kOrders) {
        TheSongSortMgr->SetSort(Symbol(sort));
        EXPECT_EQ(Rows(), std::string("<random_song> <make_a_setlist> ") + rows);
    }
    std::string tiers; // of ever harder songs
    for (int rank = 1, last = -1; rank <= 400; ++rank)
        if (const int tier = mSongs->RankTier(float(rank), "guitar"); tier != std::exchange(last, tier))
            tiers += mSongs->RankTierToken(tier).Str() + std::string(" ");
    EXPECT_EQ(tiers,
              "tier_gentle tier_easygoing tier_steady tier_busy tier_demanding tier_fierce tier_merciless ");
}

TEST_F(Sorts, ShowTheirRowsInLabels) {
    AddFour();
    TheSongSortMgr->OnEnter();
    TheSongSortMgr->SetSort(Symbol("by_album"));
    struct Case {
        const char *mMessage, *mRow, *mText, *mToken;
    };
    constexpr Case kCases[] = {
        {"set_from_song_select_node", "all_singles", "all_singles", "all_singles"},
        {"set_from_song_select_node", "Lights, 2009", "Lights, 2009", ""}, // no token, but the text itself
        {"set_from_song_select_node", "random_song", "random_song", "random_song"},
        {"set_album_name", "gaslight", "Lights", ""},
        {"set_album_name", "glow", "", ""},
        {"set_album_name", "all_singles", "before", ""}, // no song
    };
    V6Label label;
    for (const auto& [message, token, text, textToken] : kCases) {
        label.SetDisplayText("before", true);
        const int index = TheSongSortMgr->DataIndex(token);
        ASSERT_GE(index, 0) << token;
        SortNode* const row = TheSongSortMgr->GetCurrentSort().GetSongList()[index];
        label.Send(Message(message, DataNode(row)));
        EXPECT_STREQ(label.DisplayText(), text) << message << " " << token;
        EXPECT_EQ(label.TextToken(), Symbol(textToken)) << message << " " << token;
    }
}

// Where songs are played for them
TEST_F(Sorts, ShowTheStarsOfASong) {
    AddFour();
    Seat(kTrackGuitar);
    Yrn::Object::Register<RovuLabel>();
    for (const ScoreType type : {kScoreGuitar, kScoreBass, kScoreRovu})
        TheProfile().UpdateScore(2, type, kDifficultyExpert, 1000, 4, 1, false);
    UIListCustom look, slot;
    look.SetName("stars", &mMain);
    slot.ResourceCopy(&look);
    for (const auto& [mode, shows] : {std::pair("qp_coop", true),
                                      {"qp_online", true},
                                      {"h2h_score_duel_local", true},
                                      {"h2h_turns_local", true},
                                      {"h2h_score_duel_online", true},
                                      {"practice", false}}) {
        mMode->SetMode(mode);
        TheSongSortMgr->OnEnter();
        StarDisplay stars;
        TheSongSortMgr->GetCurrentSort().GetNode("gaslight", false)->Custom(slot, &stars);
        EXPECT_EQ(stars.Showing(), shows) << mode;
        EXPECT_EQ(shows ? stars.Property("stars")->Int() : 4, 4) << mode;
    }
}

TEST_F(Sorts, KeepTheHighlightedSong) {
    AddFour();
    TheSongSortMgr->OnEnter();
    EXPECT_EQ(Highlight(), "random_song");
    HighlightSong("glow");
    for (int i = 0; i < 5; ++i) {
        TheSongSortMgr->NextSort();
        EXPECT_EQ(Highlight(), "glow");
    }
    EXPECT_EQ(TheSongSortMgr->GetCurrentSort().SortName(), "by_difficulty") << "once round";
    TheSongSortMgr->OnExit();
    TheSongSortMgr->OnUnload();
    TheSongSortMgr->OnEnter();
    EXPECT_EQ(Highlight(), "glow") << "also when the players come back";
    HighlightSong("tier_gentle");
    TheSongSortMgr->NextSort();
    EXPECT_EQ(Highlight(), "random_song") << "groups differ from sort to sort";
}

TEST_F(Sorts, GoFromGroupToGroup) {
    AddFour();
    TheSongSortMgr->OnEnter();
    TheSongSortMgr->SetSetlistMode(true); // songs alone can be highlighted
    TheSongSortMgr->SetSort(Symbol("by_song"));
    SongSort& sort = TheSongSortMgr->GetCurrentSort();
    HighlightSong("glow");
    sort.HighlightPrevHeader();
    EXPECT_EQ(Highlight(), "gaslight") << "to the beginning of the group first";
    sort.HighlightPrevHeader();
    EXPECT_EQ(Highlight(), "oddsocks");
    sort.HighlightPrevHeader();
    EXPECT_EQ(Highlight(), "lanterns") << "and round";
    sort.HighlightNextHeader();
    EXPECT_EQ(Highlight(), "oddsocks");
    sort.OnSelectShortcut(5);
    EXPECT_EQ(Highlight(), "oddsocks") << "no song begins with E";
}

TEST_F(Sorts, MakeASetlistOfTheChosenSongs) {
    AddFour();
    TheSongSortMgr->OnEnter();
    TheSongSortMgr->SetSort(Symbol("by_song"));
    HighlightSong("make_a_setlist");
    TheSongSortMgr->GetHighlightItem()->OnSelect();
    EXPECT_EQ(Set().NumSongs(), 4);
    EXPECT_TRUE(TheSongSortMgr->GetSetlistMode());
    EXPECT_FALSE(TheSongSortMgr->IsActive(TheSongSortMgr->DataIndex("play_setlist")))
        << "nothing is in it yet";
    for (const char* song : {"glow", "lanterns"}) {
        HighlightSong(song);
        TheSongSortMgr->GetHighlightItem()->OnSelect();
        EXPECT_FALSE(TheSongSortMgr->IsActive(TheSongSortMgr->DataIndex(song))) << "once is enough";
    }
    EXPECT_EQ(Set().NextAnyIndex(), 2);
    EXPECT_EQ(TheSongSortMgr->OnCancel().Int(), 0);
    EXPECT_EQ(Set().NextAnyIndex(), 1) << "the last choice is taken back";
    HighlightSong("play_setlist");
    TheSongSortMgr->GetHighlightItem()->OnSelect();
    EXPECT_EQ(Set().NumSongs(), 1);
    EXPECT_EQ(Set().Song(), "glow");
}

TEST_F(Sorts, TakeAWholeGroup) {
    AddFour();
    TheSongSortMgr->OnEnter();
    TheSongSortMgr->SetSort(Symbol("by_album"));
    HighlightSong("Lights, 2009");
    EXPECT_TRUE(TheSongSortMgr->SelectionIs("header"));
    TheSongSortMgr->GetHighlightItem()->OnSelect();
    EXPECT_EQ(Set().GetSong(0), "gaslight");
    EXPECT_EQ(Set().GetSong(1), "lanterns");
    EXPECT_EQ(Set().NumSongs(), 2);

    const int row = TheSongSortMgr->GetHighlightItem()->GetIndex();
    EXPECT_FALSE(TheSongSortMgr->IsActive(row)) << "once is enough";
    const auto lookOf = [](int data) {
        return TheSongSortMgr->ElementStateOverride(0, data, kUIListWidgetInactive);
    };
    EXPECT_EQ(lookOf(row), kUIListWidgetHighlight) << "its text is still read on the lit sign";
    EXPECT_EQ(lookOf(row + 1), kUIListWidgetInactive);
}

TEST_F(Sorts, RefuseWhatTheBandCannotPlay) {
    AddFour();
    Seat(kTrackDrum);
    TheSongSortMgr->OnEnter();
    TheSongSortMgr->SetSort(Symbol("by_album"));
    const auto choose = [](Symbol row) {
        return TheSongSortMgr->GetCurrentSort().GetNode(row, false)->Select();
    };
    EXPECT_EQ(choose("gaslight"), "missing_parts_screen");
    EXPECT_EQ(choose("Lights, 2009"), "missing_parts_screen");
    EXPECT_EQ(choose("all_singles"), "incomplete_add_header_screen") << "one of the two has drums";
    EXPECT_FALSE(TheSongSortMgr->IsEnabled(TheSongSortMgr->DataIndex("gaslight")));
}

// Guitar or bass, and one voice or several: who plays alone, or a duel, chooses.
TEST_F(Sorts, ShowTheOtherScoreOfTheInstrument) {
    const DataArrayPtr instruments(
        DataReadString("(instrument_mapping (drums 0) (guitar 1) (mic 2))", ScriptTrust::kDisc));
    SystemConfig("joypad")->Append(instruments->Node(0));
    auto* const panel = Make<SongSelectPanel>("song_select_panel");
    JoypadData& pad = *JoypadGetPadData(Seat(kTrackGuitar).GetPadNum());
    pad.mConnected = true;
    const auto scoreAfterSwitch = [&](const char* controller, TrackType track) {
        pad.mControllerType = controller;
        mUsers->GetLocalParticipants()[0]->SetControllerType(TrackTypeToControllerType(track));
        panel->Send(Message("toggle_leaderboard_scoretype"));
        return TheSongSortMgr->ScoreTypeOfPlayers();
    };
    EXPECT_EQ(scoreAfterSwitch("guitar", kTrackGuitar), kScoreBass);
    EXPECT_EQ(scoreAfterSwitch("drums", kTrackDrum), kScoreDrum);
    EXPECT_EQ(scoreAfterSwitch("mic", kTrackVocals), kScoreVocals);
    EXPECT_EQ(scoreAfterSwitch("mic", kTrackVocals), kScoreHarmony);
    Seat(kTrackDrum);
    EXPECT_EQ(scoreAfterSwitch("guitar", kTrackGuitar), kScoreRovu);
    EXPECT_TRUE(panel->Send(Message("get_prefer_bass_leaderboard")).Int()) << "a band changes nothing";
    mMode->SetMode("h2h_score_duel");
    EXPECT_EQ(scoreAfterSwitch("guitar", kTrackGuitar), kScoreGuitar);
    pad.mConnected = false;
}

TEST_F(Sorts, StandInEmptyCatalogues) {
    TheSongSortMgr->OnEnter();
    for (int i = 0; i < 6; ++i) {
        TheSongSortMgr->NextSort();
        TheSongSortMgr->GetCurrentSort().HighlightNextHeader();
        TheSongSortMgr->GetCurrentSort().HighlightPrevHeader();
        HighlightSong("random_song");
        TheSongSortMgr->GetHighlightItem()->OnSelect();
    }
    EXPECT_EQ(Set().NumSongs(), 0);
}

// Entering and sorting anew stay below a tenth of a second, with air for slower machines than a developer's.
TEST_F(Sorts, AreQuickWithThousandsOfSongs) {
    std::string songs;
    for (int i = 0; i < 2000; ++i)
        songs += "(s" + std::to_string(i) + " (song_id " + std::to_string(i + 1) + ") (name \"" +
                 char('A' + i * 7 % 26) + " song " + std::to_string(i * 37 % 2000) + "\") (rank (guitar " +
                 std::to_string(i % 400 + 1) + ".0) (rovu " + std::to_string(i % 390 + 1) +
                 ".0)) (album_name \"Album " + std::to_string(i / 10) + "\") (album_track_number " +
                 std::to_string(i % 10) + ") " SONG_SOUND ")";
    AddSongs(songs.c_str());
    const auto begin = std::chrono::steady_clock::now();
    TheSongSortMgr->OnEnter();
    TheSongSortMgr->NextSort();
    const std::chrono::duration<double, std::milli> ms = std::chrono::steady_clock::now() - begin;
    EXPECT_EQ(TheSongSortMgr->GetRecords().size(), 2000u);
    RecordProperty("ms", std::to_string(ms.count()));
#ifndef FALWEN_SANITIZE
    EXPECT_LT(ms.count(), 500);
#endif
}

} // namespace
