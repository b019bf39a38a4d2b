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

} // namespace

} // namespace song
