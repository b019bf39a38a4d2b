// Every song, loaded and played as the game does it, with the game's own configuration.
#include <gtest/gtest.h>

#include "../TempFolder.h"
#include "Songs.h"
#include "beatmatch/BeatMaster.h"
#include "beatmatch/BeatMatchSink.h"
#include "beatmatch/BeatMatcher.h"
#include "beatmatch/MidiParserMgr.h"
#include "beatmatch/PlayerTrackConfig.h"
#include "core/Config.h"
#include "core/DataFile.h"
#include "core/DataUtl.h"
#include "core/Debug.h"
#include "core/Dir.h"
#include "tools/song/Chart.h"

namespace song {

namespace {

DataNode ReadConfig() {
    std::ostringstream text;
    for (const char* name : {"beatmatcher", "objects"})
        text << std::ifstream(std::string(FALWEN_SOURCE_DIR) + "/data/config/" + name + ".dta").rdbuf();
    return DataNode::Adopt(DataReadString(text.str().c_str(), ScriptTrust::kDisc));
}

// What the readers have to say about the chart.
class Reports {
public:
    Reports() : mBefore(TheDebug.SetLog(&mText)) {}
    ~Reports() { TheDebug.SetLog(mBefore); }
    String mText;

private:
    TextStream* mBefore;
};

class Counter : public BeatMatchSink {
public:
    void SeeGem(int, float, int) override { ++mSeen; }
    void Hit(int, float, int, bool, bool) override { ++mHits; }
    void Pass(int, float, int, bool) override { ++mPassed; }
    void Ignore(int, float, int, const UserGuid&) override { ++mIgnored; }
    void Swing(int, int, float, bool, bool) override {}
    void Miss(int, int, float, int) override {}
    void ImplicitGem(int, float, int, const UserGuid&) override {}
    void PlayGem(int, float, int) override {}
    void Capture(int, const PhraseInfo&, bool) override {}
    void Capturing(int, bool) override {}
    void ChangeTrack(const UserGuid&, int, int) override {}
    void FretButtonDown(int, float) override {}
    void FretButtonUp(int, float) override {}
    void MercurySwitch(bool, float) override {}
    void FilteredWhammyBar(float) override {}
    void SwingAtHopo(int, float, int) override {}
    void Hopo(int, float, int) override {}
    void ReleaseGem(int, float, int, float) override {}
    void SetCurrentPhrase(int, const PhraseInfo&) override {}
    void NoCurrentPhrase(int) override {}
    void FillSwing(int, int, int, int, bool, bool) override {}
    void FillReset() override {}
    void FillComplete(int, int) override {}

    int mSeen = 0, mHits = 0, mPassed = 0, mIgnored = 0;
};

class PlayedSong : public testing::TestWithParam<std::string> {};
INSTANTIATE_TEST_SUITE_P(Songs, PlayedSong, testing::ValuesIn(SongNames()),
                         [](const auto& info) { return info.param; });

TEST_P(PlayedSong, LoadsWithoutAWordAndPlaysToTheEnd) {
    if (!ObjectDir::sMainDir) DataInit();
    const DataNode config = ReadConfig();
    SetSystemConfig(config.LiteralArray());
    const Arrangement song = Arrange(ReadSong(GetParam()));
    const std::vector<uint8_t> chart = MidiFile(WriteChart(song, GetParam()));
    TempFolder folder;
    folder.Write("song.mid", {chart.begin(), chart.end()});
    const DataNode entry = DataNode::Adopt(DataReadString(
        "(name song) (tracks ((drum (0)) (bass (1)) (guitar (2)) (vocals (3))))", ScriptTrust::kDisc));
    const Reports reports;
    {
        SongData data;
        BeatMaster master(&data, 3);
        PlayerTrackConfigList players(4);
        std::vector<std::unique_ptr<BeatMatcher>> band;
        Counter counters[3];
        const char* const kInstruments[] = {"drum", "bass", "guitar"};
        for (int i = 0; i < 3; ++i) {
            const UserGuid user(YrGuid::Generate());
            players.AddConfig(user, -1, kInstruments[i], 3, i, false);
            band.push_back(std::make_unique<BeatMatcher>(user, i, 3, i == 0 ? "key_drums" : "key_guitar",
                                                         &data, nullptr, SystemConfig("beatmatcher"),
                                                         &master));
            band.back()->RegisterSink(counters[i]);
        }
        std::vector<MidiReceiver*> receivers = {master.GetMidiParserMgr()};
        data.Load(entry.LiteralArray(), 4, &players, receivers, true, kSongDataNoValidation, Symbol());
        ASSERT_FALSE(data.Failed());
        ASSERT_EQ(data.GetNumTracks(), 4);
        for (int i = 0; i < 3; ++i) {
            band[i]->SetTrack(i);
            band[i]->SetAutoplay(true);
        }
        const float end = float(1000 * song.clock.Seconds(song.end));
        for (float ms = 0; ms < end + 1000; ms += 1000.0f / 60) {
            master.Poll(ms);
            for (auto& matcher : band) matcher->Poll(ms);
        }
        for (int i = 0; i < 3; ++i) {
            const int gems = data.GetGemList(i)->NumGems();
            EXPECT_EQ(counters[i].mSeen, gems) << kInstruments[i];
            EXPECT_EQ(counters[i].mHits + counters[i].mIgnored, gems) << kInstruments[i];
            EXPECT_EQ(counters[i].mPassed, 0) << kInstruments[i];
        }
        const DataEventList* events = master.GetMidiParserMgr()->GetEventsList();
        ASSERT_NE(events, nullptr);
        int sections = 0;
        for (int i = 0; i < events->Size(); ++i) sections += events->Event(i)->Msg()->Sym(1) == "section";
        EXPECT_EQ(sections, int(song.sections.size()));
    }
    EXPECT_STREQ(reports.mText.c_str(), "");
    SetSystemConfig(nullptr);
}

} // namespace

} // namespace song
