#include "beatmatch/SongData.h"

#include "Song.h"

#include <gtest/gtest.h>

#include <array>
#include <functional>

namespace {

TEST(SongData, GivesEveryPlayerATrack) {
    Song song;
    song.mChart.Track("PART GUITAR").Note(480, 960, 60).Note(480, 960, 96).Note(960, 1440, 97);
    song.mChart.Track("PART DRUMS").Note(480, 960, 96);
    song.AddPlayer(2, "guitar", 0);
    song.AddPlayer(1, "guitar", 3);
    const SongData& data = song.Load();
    ASSERT_FALSE(data.Failed());
    ASSERT_EQ(data.GetNumTracks(), 3);
    EXPECT_EQ(song.mPlayers.PlayerTrack(Song::User(1)), 1);
    EXPECT_EQ(song.mPlayers.PlayerTrack(Song::User(2)), 2);
    EXPECT_EQ(data.GetGemList(1)->NumGems(), 2);
    EXPECT_EQ(data.GetGemList(2)->NumGems(), 1);
    EXPECT_EQ(data.GetGemInfoList(Song::User(2), 2)->NumGems(), 1);
    EXPECT_EQ(data.GetGemInfoList(Song::User(9), 2), nullptr);
    EXPECT_EQ(data.TrackNamed("PART DRUMS"), 0);
    EXPECT_EQ(data.TrackNamed("PART BASS"), -1);
}

TEST(SongData, RefusesWhatCannotBePlayed) {
    const struct {
        const char* what;
        std::function<void(Song&)> damage;
    } kCases[] = {
        {"a player without a track", [](Song& song) { song.AddPlayer(1, "bass"); }},
        {"no chart", [](Song& song) { song.mEntry += "(midi_file \"songs/test/none.mid\")"; }},
        {"a chart outside", [](Song& song) { song.mEntry += "(midi_file \"../songs/test/test.mid\")"; }},
        {"no tracks", [](Song& song) { song.mEntry = "(name \"songs/test/test\")"; }},
        {"a broken chart", [](Song& song) { song.mChart.Raw(0, "\xFF\x01\xFF\xFF\xFF\x7F"); }},
    };
    for (const auto& test : kCases) {
        Song song;
        song.mChart.Track("PART GUITAR").Note(480, 960, 96);
        test.damage(song);
        const SongData& data = song.Load();
        EXPECT_TRUE(data.Failed()) << test.what;
        EXPECT_EQ(data.GetNumTracks(), 0) << test.what;
        data.CalcSongPos(1000);
    }
}

TEST(SongData, CountsSongTimeInBeats) {
    Song song;
    song.mChart.Track("BEAT")
        .On(0, 12)
        .On(480, 13)
        .On(1440, 13)
        .On(1920, 12)
        .Track("PART GUITAR")
        .Note(0, 480, 96);
    const SongPos pos = song.Load().CalcSongPos(1000);
    EXPECT_FLOAT_EQ(pos.mTotalTick, 960);
    EXPECT_FLOAT_EQ(pos.mTotalBeat, 1.5f);
    EXPECT_EQ(pos.mBeat, 2);
}

TEST(SongData, SwitchesOffGemsOutsideAWindow) {
    Song song;
    song.mChart.Track("PART GUITAR")
        .Note(959, 1100, 96)
        .Note(1200, 1300, 97)
        .Note(3840, 4800, 98)
        .Note(4790, 4810, 97);
    song.AddPlayer(1, "guitar");
    SongData& data = song.Load();
    const auto playable = [&](float startMs, float endMs) {
        data.EnableGems(0, startMs, endMs);
        std::vector<int> gems;
        for (int i = 0; i < 4; ++i)
            if (data.GetGemList(0)->GetGem(i).PlayableBy(0)) gems.push_back(i);
        return gems;
    };
    EXPECT_EQ(playable(1000, 5000), (std::vector{1, 3}));
    EXPECT_EQ(playable(0, 1200), (std::vector{0})) << "another window";
}

TEST(SongData, PutsFlippedMixesRight) {
    Song song;
    song.mPlayers.SetUnflip(true);
    song.mChart.Track("PART DRUMS").Text(0, "[mix 3 drums1_flip]").Text(3840, "[mix 3 drums1]");
    song.mChart.Note(0, 100, 97).Note(1920, 2000, 98).Note(3840, 4000, 97);
    song.AddPlayer(1, "drum");
    const SongData& data = song.Load();
    EXPECT_EQ(data.GetGemList(0)->GetGem(0).GetSlot(), 2);
    EXPECT_EQ(data.GetGemList(0)->GetGem(1).GetSlot(), 1);
    EXPECT_EQ(data.GetGemList(0)->GetGem(2).GetSlot(), 1);
    EXPECT_STREQ(data.GetSubmixes(0)->Infos()[0].mInfo.c_str(), "drums1");
}

// Sung notes are given as "start length pitch" with one syllable each.
void Sing(MidiWriter& chart, std::initializer_list<std::array<int, 3>> notes, const char* lyric = "la") {
    for (const auto& [start, length, pitch] : notes)
        chart.Note(start, start + length, pitch).Lyric(start, lyric);
}

TEST(VocalNoteList, PutsPhrasesInOrder) {
    Song song;
    song.mChart.Track("PART VOCALS").Note(1920, 3840, 105).Note(3840, 5760, 105).Note(9600, 11520, 105);
    Sing(song.mChart, {{1900, 480, 60}, {2880, 480, 64}, {4800, 480, 67}, {20000, 480, 67}});
    song.mChart.On(10000, 96).On(4000, 96).On(2880 + 480, 1);
    song.AddPlayer(1, "vocals");
    const SongData& data = song.Load();
    const VocalNoteList& list = *data.GetVocalNoteList(0);

    std::string phrases;
    for (const VocalPhrase& phrase : list.Phrases())
        phrases += std::to_string(phrase.mTick) + "-" + std::to_string(phrase.EndTick()) +
                   (phrase.mSinging ? " sung" : "") + (phrase.mTambourine ? " tambourine" : "") + ", ";
    // A phrase reaches back to the one before; only the long gap before the tambourine gets a phrase of its
    // own.
    EXPECT_EQ(phrases, "0-1280, 1280-3840 sung, 3840-5760 sung, 5760-8960, 8960-11520 tambourine, ");
    EXPECT_EQ(list.Notes().size(), 3u) << "the last note is in no phrase";
    EXPECT_EQ(list.Notes()[2].mPhrase, 2);
    EXPECT_TRUE(list.Notes()[2].PlayableBy(0));
    EXPECT_EQ(list.TambourineGems(), std::vector<int>{10000});
    EXPECT_FLOAT_EQ(list.Phrases()[1].mLowPitch, 60);
    EXPECT_FLOAT_EQ(list.Phrases()[1].mHighPitch, 67);
    ASSERT_EQ(list.LyricPhrases().size(), 5u) << "a lyric shift makes two lines";
    EXPECT_EQ(list.LyricPhrases()[2].mTick, 2880 + 480);
}

TEST(VocalNoteList, AnswersPitches) {
    Song song;
    song.mChart.Track("PART VOCALS").Note(0, 3840, 105);
    Sing(song.mChart, {{480, 480, 60}});
    Sing(song.mChart, {{1440, 480, 64}}, "+");
    song.AddPlayer(1, "vocals");
    const VocalNoteList& list = *song.Load().GetVocalNoteList(0);
    const struct {
        float ms, pitch;
    } kCases[] = {{499, 0}, {500, 60}, {1250, 62}, {1500, 64}, {2000, 64}, {2001, 0}};
    for (const auto& test : kCases) EXPECT_FLOAT_EQ(list.PitchAt(test.ms), test.pitch) << test.ms;
    EXPECT_EQ(list.NextNote(0)->mStartPitch, 60);
    EXPECT_EQ(list.NextNote(2001), nullptr);
}

// In a contest on one part, phrases say whose turn it is.
TEST(VocalNoteList, GivesEachPlayerTheTambourineOfTheirPhrases) {
    Song song;
    song.mChart.Track("PART VOCALS").Note(0, 1920, 105).Note(1920, 3840, 106);
    song.mChart.Note(3840, 5760, 105).Note(3840, 5760, 106);
    for (const int tick : {480, 1440, 2400, 4320}) song.mChart.On(tick, 96);
    song.AddPlayer(1, "vocals");
    const VocalNoteList& list = *song.Load().GetVocalNoteList(0);
    std::vector<int> gems;
    list.GetPlayerTambourineGems(0, gems);
    EXPECT_EQ(gems, std::vector({480, 1440, 4320}));
    list.GetPlayerTambourineGems(1, gems);
    EXPECT_EQ(gems, std::vector({2400, 4320}));
}

TEST(VocalNoteList, IsEverybodysWhereTheChartNamesOneSinger) {
    Song song;
    song.mChart.Track("PART VOCALS").Note(0, 1920, 105).Note(1920, 3840, 105);
    Sing(song.mChart, {{0, 480, 60}, {2400, 480, 60}});
    song.AddPlayer(1, "vocals");
    for (const VocalNote& note : song.Load().GetVocalNoteList(0)->Notes())
        EXPECT_TRUE(note.PlayableBy(0) && note.PlayableBy(1)) << note.mTick;
}

TEST(VocalNoteList, FindsRoomToImprovise) {
    Song song;
    song.mChart.Track("PART VOCALS").Note(0, 19200, 105);
    Sing(song.mChart, {{0, 480, 60}, {2400, 480, 60}, {4810, 480, 60}});
    song.AddPlayer(1, "vocals");
    const TimeSpans& sections = song.Load().GetVocalNoteList(0)->FreestyleSections();
    ASSERT_EQ(sections.size(), 2u) << "two seconds are too short, a little more is enough";
    EXPECT_FLOAT_EQ(sections[0].first, 3250);
    EXPECT_NEAR(sections[0].second, 4760.4f, 0.1f);
}

TEST(VocalNoteList, HarmonySharesTheMainPartsPhrases) {
    Song song;
    song.mPlayers.SetUseVocalHarmony(true);
    for (const char* name : {"HARM3", "HARM1", "HARM2"}) {
        song.mChart.Track(name);
        Sing(song.mChart, {{480, 480, 60 + name[4] - '0'}});
        if (name[4] != '3') song.mChart.Note(480, name[4] == '1' ? 1920 : 960, 105);
    }
    song.mChart.Track("PART VOCALS");
    song.AddPlayer(1, "vocals");
    const SongData& data = song.Load();
    ASSERT_EQ(data.GetVocalNoteListCount(), 3);
    EXPECT_EQ(data.TrackNamed("PART VOCALS"), -1);
    for (int part = 0; part < 3; ++part) {
        EXPECT_EQ(data.GetVocalNoteList(part)->Notes()[0].mStartPitch, 61 + part);
        EXPECT_EQ(data.GetVocalNoteList(part)->Phrases().size(), 2u);
    }
    EXPECT_EQ(data.GetVocalNoteList(1)->LyricPhrases()[0].EndTick(), 960);
    EXPECT_EQ(data.GetVocalNoteList(5), nullptr);
}

} // namespace
