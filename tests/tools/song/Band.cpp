// Every song, played without a fault by a whole band.
#include "tests/game/Band.h"
#include "Songs.h"
#include "beatmatch/MidiParserMgr.h"
#include "tools/song/Chart.h"

#include <gtest/gtest.h>

namespace {

class PerfectBand : public testing::TestWithParam<std::string> {};
INSTANTIATE_TEST_SUITE_P(Songs, PerfectBand,
                         testing::ValuesIn(song::SongNames({"guitar", "bass", "drums", "vocals"})),
                         [](const auto& info) { return info.param; });

TEST_P(PerfectBand, EarnsEverythingThereIs) {
    const song::Arrangement song = song::Arrange(song::ReadSong(GetParam()));
    const std::vector<uint8_t> chart = song::MidiFile(song::WriteChart(song, GetParam()));
    Band band({"guitar", "bass", "drum", "vocals"});
    band.Load({chart.begin(), chart.end()});

    const DataEventList& events = *band.mGame->GetMidiParserMgr()->GetEventsList();
    size_t sections = 0;
    for (int i = 0; i < events.Size(); ++i) sections += events.Event(i)->Msg()->Sym(1) == "section";
    EXPECT_EQ(sections, song.sections.size());

    band.Autoplay({true, true, true, true});
    band.PlayTo(TheSongDB->GetSongDurationMs() / kBeatMs + 1);
    for (Player* player : band.mGame->GetActivePlayers()) {
        const char* instrument = player->GetUser()->GetTrackSym().Str();
        EXPECT_FLOAT_EQ(player->GetNotesHitFraction(), 1) << instrument;
        EXPECT_EQ(player->GetLongestStreak(), player->GetTotalHits()) << instrument;
        EXPECT_GE(player->GetEnergy(), 0.5f) << instrument;
        EXPECT_FALSE(player->GetStats().mMissedUnisonPhrase) << instrument;
        EXPECT_TRUE(player->GetStats().mAllSolosPerfect) << instrument;
        EXPECT_TRUE(player->ReachedEnd()) << instrument;
        // Drummers play their fills in place of some gems, and singers' tambourines pay by the gem.
        const bool byGems = player->GetTrackType() == kTrackGuitar || player->GetTrackType() == kTrackBass;
        const int worth = player->GetBaseMaxStreakPoints() + player->GetBaseBonusPoints();
        EXPECT_GE(player->GetScore(), byGems ? worth : 1) << instrument;
    }
    EXPECT_EQ(band.Rovu().MainPerformer()->GetNumStars(), 6);
    EXPECT_EQ(band.Rovu().MainPerformer()->GetCrowd().GetExcitement(), kExcitementPeak);
}

} // namespace
