#include "beatmatch/SongParser.h"

#include "MidiWriter.h"
#include "beatmatch/MeasureMap.h"
#include "beatmatch/SongParserSink.h"
#include "core/BufStream.h"
#include "core/Config.h"
#include "core/DataFile.h"
#include "core/TempoMap.h"

#include <gtest/gtest.h>

namespace {

constexpr char kConfig[] = R"(
(beatmatcher
    (parser
        (track_mapping (DRUMS drum) (BASS bass) (GUITAR guitar) (VOCALS vocals) (HARM1 vocals) (HARM2 vocals))
        (drum_style_instruments drum)
        (vocal_style_instruments vocals))
    (audio (submixes (drums0 (0 1)))))
)";
constexpr char kTracks[] = "(drum (0)) (bass (1)) (guitar (2)) (vocals (3))";

// Writes down what the parser reports, a line an item.
class Sink : public InternalSongParserSink {
public:
    void AddTrack(int track, Symbol name, Symbol instrument, bool drumStyle) override {
        Add("track %d %s %s%s", track, name.Str(), instrument.Str(), drumStyle ? " drums" : "");
    }
    void AddMultiGem(int difficulty, const MultiGemInfo& gem) override {
        Add("gem %d %d %d+%d p%d s%d%s", difficulty, gem.mSlots, gem.mTick, gem.mDurationTicks, gem.mPlayers,
            gem.mStrumMode, gem.mIgnoreDuration ? " short" : "");
    }
    void AddVocalNote(const VocalNote& note) override {
        Add("note %d+%d %d-%d '%s'%s%s", note.mTick, note.mDurationTicks, note.mStartPitch, note.mEndPitch,
            note.mLyric.c_str(), note.mUnpitched ? " spoken" : "", note.mContinuation ? " on" : "");
    }
    void AddPitchOffset(int tick, float offset) override { Add("offset %d %g", tick, offset); }
    void AddLyricShift(int tick) override { Add("shift %d", tick); }
    void OnTambourineGem(int tick) override { Add("tambourine %d", tick); }
    void StartVocalPlayerPhrase(int tick, int player) override { Add("phrase %d %d", player, tick); }
    void EndVocalPlayerPhrase(int tick, int player) override { Add("phrase end %d %d", player, tick); }
    void AddPhrase(BeatmatchPhraseType type, int, int track, float ms, int tick, float, int length) override {
        Add("phrase type %d track %d %g %d+%d", type, track, ms, tick, length);
    }
    void AddDrumFill(int, int lanes, int start, int end) override { Add("fill %d %d-%d", lanes, start, end); }
    void AddMix(int, int tick, int difficulty, const char* name) override {
        Add("mix %d %d %s", tick, difficulty, name);
    }
    void AddLyricEvent(int, int tick, const char* text) override { Add("text %d %s", tick, text); }
    void DrumMapLane(int, int tick, int lane, bool on) override { Add("map %d %d %d", tick, lane, on); }
    void AddBeat(int tick, int downbeat) override { Add("beat %d %d", tick, downbeat); }
    bool UsePartTrack(const char* name) override { return mRefused != name; }
    void AddRangeShift(int tick, float value) override { Add("range %d %g", tick, value); }

    template <class... Values> void Add(const char* format, Values... values) {
        char text[200];
        snprintf(text, sizeof text, format, values...);
        mLines.push_back(text);
    }
    std::string mRefused;
    std::vector<std::string> mLines;
};

// Whoever else listens to the chart.
struct Receiver : MidiReceiver {
    void OnNewTrack(unsigned char) override {}
    void OnEndOfTrack() override {}
    void OnAllTracksRead() override {}
    void OnMidiMessage(int, unsigned char, unsigned char, unsigned char) override {}
    void OnText(int, const char* text, unsigned char) override { mTexts.push_back(text); }

    std::vector<std::string> mTexts;
};

class SongParserTest : public testing::Test {
protected:
    SongParserTest() {
        SetSystemConfig(mConfig.LiteralArray());
        mChart.Track("tempo").Tempo(0, 500000).TimeSig(0, 4, 2);
    }
    ~SongParserTest() override {
        ResetTheTempoMap();
        SetSystemConfig(nullptr);
    }

    using Lines = std::vector<std::string>;
    Lines Parse(int players = 1, Symbol suffix = Symbol()) {
        std::string file = mChart.File();
        BufStream stream(file.data(), int(file.size()), kBigEndian);
        SongParser parser(mSink, 4, true, suffix, mTempoMap, mMeasureMap);
        parser.SetNumPlayers(players);
        parser.AddReceiver(&mReceiver);
        parser.SetSectionBounds(mBoundsStart, mBoundsEnd);
        const DataNode tracks = DataNode::Adopt(DataReadString(kTracks, ScriptTrust::kDisc));
        parser.ReadMidiFile(stream, "test.mid", tracks.LiteralArray());
        while (!parser.IsDone()) parser.Poll();
        mFailed = parser.Failed();
        return mSink.mLines;
    }

    DataNode mConfig = DataNode::Adopt(DataReadString(kConfig, ScriptTrust::kDisc));
    MidiWriter mChart;
    Sink mSink;
    Receiver mReceiver;
    int mBoundsStart = -1, mBoundsEnd = -1;
    bool mFailed = false;
    std::shared_ptr<TempoMap> mTempoMap;
    std::shared_ptr<MeasureMap> mMeasureMap;
};

TEST_F(SongParserTest, NumbersThePartsInTheSongsOrder) {
    mChart.Track("PART VOCALS").Track("PART GUITAR").Track("EVENTS").Track("PART GUITAR").Track("PART KEYS");
    mChart.Track("PART GUITAR EASY").Track("PART DRUMS").Track("BEAT").On(0, 12).On(480, 13);
    EXPECT_EQ(Parse(), (Lines{"beat 0 1", "beat 480 0", "track 0 PART DRUMS drum drums",
                              "track 1 PART GUITAR guitar", "track 2 PART VOCALS vocals"}));
}

TEST_F(SongParserTest, TakesTheWaysOfOtherPrograms) {
    mChart = MidiWriter(); // without a track for the tempo at its beginning
    mChart.Track("EVENTS").Text(0, "[section a]").Text(10, "events", kMidiTrackName).Text(960, "[end]");
    mChart.Track("PART VOCALS").Note(0, 1920, 105).Note(960, 1440, 60).Lyric(960, "żółć-");
    mChart.Track("conductor").Tempo(480, 1000000).Tempo(0, 500000);
    EXPECT_EQ(Parse(), (Lines{"track 0 PART VOCALS vocals", "phrase 0 0", "text 960 żółć-",
                              "note 960+480 60-60 'żółć-'", "phrase end 0 1920"}));
    EXPECT_EQ(mReceiver.mTexts, (Lines{"EVENTS", "[section a]", "[end]", "conductor", "PART VOCALS", "żółć-"}));
    EXPECT_EQ(mTempoMap->TickToTime(960), 1500);
}

TEST_F(SongParserTest, PrefersThePartsWithTheWantedSuffix) {
    mChart.Track("PART GUITAR").Track("PART BASS").Track("PART GUITAR EASY");
    EXPECT_EQ(Parse(1, "EASY"), (Lines{"track 0 PART BASS bass", "track 1 PART GUITAR EASY guitar"}));
}

TEST_F(SongParserTest, LeavesOutRefusedParts) {
    mSink.mRefused = "PART VOCALS";
    mChart.Track("PART VOCALS").Track("HARM2").Track("HARM1");
    EXPECT_EQ(Parse(), (Lines{"track 0 HARM2 vocals", "track 1 HARM1 vocals"}));
}

TEST_F(SongParserTest, JoinsNotesToChords) {
    mChart.Track("PART GUITAR").Note(0, 480, 60).Note(5, 480, 61).Note(10, 482, 62).Note(960, 1120, 96);
    EXPECT_EQ(Parse(),
              (Lines{"track 0 PART GUITAR guitar", "gem 0 7 0+480 p0 s2", "gem 3 1 960+160 p0 s2 short"}));
}

TEST_F(SongParserTest, KeepsDrumsApart) {
    mChart.Track("PART DRUMS").Note(0, 480, 60).Note(0, 480, 61).Note(480, 960, 110).Note(0, 1920, 122);
    mChart.Note(0, 1920, 124);
    EXPECT_EQ(Parse(), (Lines{"track 0 PART DRUMS drum drums", "gem 0 1 0+480 p0 s2", "gem 0 2 0+480 p0 s2",
                              "map 480 2 1", "map 960 2 0", "fill 20 0-1920"}));
}

TEST_F(SongParserTest, ForcesStrumsInWindows) {
    mChart.Track("PART GUITAR").Note(480, 960, 65).Note(960, 1440, 66);
    mChart.Note(480, 700, 60).Note(960, 1200, 60).Note(1440, 1700, 60);
    EXPECT_EQ(Parse(), (Lines{"track 0 PART GUITAR guitar", "gem 0 1 480+220 p0 s0", "gem 0 1 960+240 p0 s1",
                              "gem 0 1 1440+260 p0 s2"}));
}

TEST_F(SongParserTest, GivesGemsToThePlayersOfAPart) {
    mChart.Track("PART GUITAR").Note(0, 480, 60).Note(480, 960, 105).Note(480, 960, 60).Note(960, 1440, 60);
    EXPECT_EQ(Parse(2),
              (Lines{"track 0 PART GUITAR guitar", "gem 0 1 0+480 p0 s2", "phrase type 2 track 0 500 480+480",
                     "gem 0 1 480+480 p1 s2", "gem 0 1 960+480 p0 s2"}));
}

TEST_F(SongParserTest, ReportsPhrasesMixesAndTexts) {
    mChart.Track("PART DRUMS")
        .Note(0, 1920, 116)
        .Note(1920, 3840, 103)
        .Text(0, "  [mix 3 drums0]")
        .Text(9, "[mix 9 drums0]");
    mChart.Text(10, "[mix 3]")
        .Text(11, "[mix 0 other]")
        .Text(12, "[mix 0 drums0 1 2]")
        .Text(13, "[range_shift 2.5]")
        .Text(14, "[play]");
    mChart.Text(15, "hello");
    EXPECT_EQ(Parse(), (Lines{"track 0 PART DRUMS drum drums", "mix 0 3 drums0", "mix 12 0 drums0 1 2",
                              "range 13 2.5", "text 15 hello", "phrase type 0 track 0 0 0+1920",
                              "phrase type 1 track 0 2000 1920+1920"}));
}

TEST_F(SongParserTest, PutsSungNotesTogether) {
    mChart.Track("PART VOCALS").Note(0, 1920, 105).Note(480, 720, 60).Lyric(480, "ho#").Note(960, 1200, 64);
    mChart.Lyric(960, "+")
        .Note(1200, 1440, 62)
        .Lyric(1200, "\xE9t\xE9$")
        .Control(0, 8, 60)
        .Control(1, 8, 101)
        .On(2, 96);
    mChart.On(1440, 1).Note(0, 480, 0);
    EXPECT_EQ(Parse(),
              (Lines{"track 0 PART VOCALS vocals", "offset 0 10", "phrase 0 0", "tambourine 2",
                     "text 480 ho#", "range 0 500", "note 480+240 60-60 'ho' spoken", "text 960 +",
                     "note 720+240 60-64 '' spoken on", "text 1200 \xE9t\xE9$", "note 960+240 64-64 '' on",
                     "note 1200+240 62-62 'été'", "shift 1440", "phrase end 0 1920"}));
}

TEST_F(SongParserTest, ReportsOnlyWhatBeginsInTheSection) {
    mBoundsStart = 480;
    mBoundsEnd = 960;
    mChart.Track("PART GUITAR")
        .Note(0, 400, 60)
        .Note(480, 800, 60)
        .Note(960, 1200, 60)
        .Note(0, 480, 116)
        .Text(0, "x");
    EXPECT_EQ(Parse(), (Lines{"track 0 PART GUITAR guitar", "gem 0 1 480+320 p0 s2"}));
}

TEST_F(SongParserTest, FailsWithoutATempoTrackOfItsOwn) {
    mChart = MidiWriter().Track("PART GUITAR").Note(0, 480, 60);
    Parse();
    EXPECT_TRUE(mFailed);
}

TEST_F(SongParserTest, BearsNotesThatNeverEndOrBegin) {
    mChart.Track("PART GUITAR")
        .Off(0, 60)
        .Off(10, 116)
        .Off(20, 105)
        .Off(30, 120)
        .On(40, 61)
        .On(50, 61)
        .Off(300, 61);
    mChart.Track("PART VOCALS")
        .Off(0, 60)
        .Lyric(10, "a")
        .Lyric(20, "b")
        .Lyric(30, "c")
        .On(40, 60)
        .Off(600, 60);
    const Lines lines = Parse(2);
    EXPECT_FALSE(mFailed);
    EXPECT_EQ(lines[1], "gem 0 2 50+250 p0 s2");
}

} // namespace
