#include "tools/song/Catalogue.h"

#include "Songs.h"
#include "core/DataArray.h"
#include "core/DataFile.h"

#include <gtest/gtest.h>

namespace song {

namespace {

TEST(CatalogueTest, GivesEachPartItsChannels) {
    const std::vector<Channel> channels = {
        {"kick", "drum", 0, {}},           {"snare", "drum", 0, {}},          {"bass", "bass", 0, {}},
        {"guitar left", "guitar", -1, {}}, {"guitar right", "guitar", 1, {}}, {"backing", "", 0, {}}};
    const Score score = ReadSong("gaslight");
    const std::string text = CatalogueEntry(score, Arrange(score), channels);
    const DataNode read = DataNode::Adopt(DataReadString(text.c_str(), ScriptTrust::kDisc));
    const DataArray* const entry = read.LiteralArray()->LiteralArray(0);
    EXPECT_EQ(entry->LiteralSym(0), Symbol("gaslight"));
    EXPECT_STREQ(entry->FindArray("name")->LiteralStr(1), "Gaslight Runaway");

    const DataArray* const audio = entry->FindArray("song");
    for (const char* list : {"pans", "vols", "cores"})
        EXPECT_EQ(audio->FindArray(list)->LiteralArray(1)->Size(), int(channels.size())) << list;
    const DataArray* const tracks = audio->FindArray("tracks")->LiteralArray(1);
    ASSERT_EQ(tracks->Size(), 3);
    EXPECT_EQ(tracks->LiteralArray(2)->LiteralSym(0), Symbol("guitar"));
    EXPECT_EQ(tracks->LiteralArray(2)->LiteralArray(1)->LiteralInt(1), 4);
}

// What stands there was written by hand, or by an earlier call.
TEST(CatalogueTest, ChangesNoOtherSongOfAPack) {
    const std::string one = "; mine (the first\n(one (name \"One; (1\")) ; keep\n",
                      two = "('two' (song (a)))";
    EXPECT_EQ(UpdateCatalogue("", {{"a", "(a 1)"}, {"b", "(b 2)"}}), "(a 1)\n(b 2)\n");
    EXPECT_EQ(UpdateCatalogue(one + two, {{"new", "(new)"}}), one + two + "\n(new)\n");
    EXPECT_EQ(UpdateCatalogue(one + two + "\n", {{"two", "(two 2)"}}), one + "(two 2)\n");
    EXPECT_EQ(UpdateCatalogue(one + two, {{"one", "(one 1)"}}), "; mine (the first\n(one 1) ; keep\n" + two);
    EXPECT_THROW(UpdateCatalogue(one + "(open (", {{"new", "(new)"}}), ScoreError);
}

TEST(CatalogueTest, RefusesByLineWhatTheGameWouldLeaveOut) {
    const auto refusal = [](const char* header) -> std::string {
        const std::string text = std::string(header) + "\nsection one\n  chords | C |\n";
        try {
            CheckEntry(ParseScore(text, "song.txt"));
            return "";
        } catch (const ScoreError& error) {
            return error.what();
        }
    };
    EXPECT_EQ(refusal("id 7\nrank guitar 100 drum 80\ntempo 120"), "");
    EXPECT_EQ(refusal("id 7\nrank none\ntempo 120"), "") << "a lesson";
    EXPECT_EQ(refusal("rank guitar 100\ntempo 120"), "song.txt:1: the song needs a line \"id\"");
    EXPECT_EQ(refusal("id 7\ntempo 120"), "") << "rated by its notes";
    EXPECT_EQ(refusal("id 7\ntempo 120\nrank guitar"), "song.txt:3: rank guitar needs a number from 1 up");
    EXPECT_EQ(refusal("id 7\nrank flute 9\ntempo 120"),
              "song.txt:2: rank knows drum, bass, guitar, vocals and rovu, but no flute");
    EXPECT_EQ(refusal("id 7\nrank bass 9\ntempo 0"), "song.txt:3: tempo 0 is no number from 1 up");
    EXPECT_EQ(refusal("id 7\ntempo 120\ngenre #autorun {exit}"),
              "song.txt:3: genre takes plain words and numbers")
        << "the game would do that";
}

} // namespace

} // namespace song
