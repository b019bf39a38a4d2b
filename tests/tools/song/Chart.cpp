#include "tools/song/Chart.h"

#include "Songs.h"
#include "beatmatch/GameGemList.h"
#include "beatmatch/MeasureMap.h"
#include "beatmatch/SongParser.h"
#include "beatmatch/SongParserSink.h"
#include "core/BufStream.h"
#include "core/Config.h"
#include "core/DataFile.h"
#include "core/TempoMap.h"
#include "tools/song/Ratings.h"

#include <cmath>
#include <gtest/gtest.h>
#include <set>

namespace song {

namespace {

class EachSong : public testing::TestWithParam<std::string> {
protected:
    const Arrangement mSong = Arrange(ReadSong(GetParam()));
};
INSTANTIATE_TEST_SUITE_P(Songs, EachSong, testing::ValuesIn(SongNames({"guitar", "bass", "drums"})),
                         [](const auto& info) { return info.param; });

std::set<int> Ticks(const std::vector<Gem>& gems) {
    std::set<int> ticks;
    for (const Gem& gem : gems) ticks.insert(gem.tick);
    return ticks;
}

TEST_P(EachSong, ChartsOnlyWhatIsPlayed) {
    for (const std::string part : {"guitar", "bass"}) {
        std::set<int> played;
        for (const Note& note : mSong.parts.at(part)) played.insert(note.tick);
        for (const std::vector<Gem>& gems : ChartStrings(mSong, part))
            for (int tick : Ticks(gems)) EXPECT_TRUE(played.count(tick)) << part << " at " << tick;
    }
}

TEST_P(EachSong, GrowsHarderStepByStep) {
    for (const Rating& rating : Rate(mSong)) {
        if (rating.part == "vocals") continue;
        for (size_t i = 0; i + 1 < kDifficulties; ++i)
            EXPECT_LE(double(rating.notes[i]), 0.85 * double(rating.notes[i + 1])) << rating.part << " " << i;
        EXPECT_LE(double(rating.notes[0]), 1.6 * rating.seconds) << rating.part << " is easy on easy";
    }
}

TEST_P(EachSong, NeedsNoMoreThanThreeKeysAtOnce) {
    for (const auto& [gems, most] : {std::pair(ChartStrings(mSong, "guitar"), 2),
                                     {ChartStrings(mSong, "bass"), 2},
                                     {ChartDrums(mSong), 3}})
        for (const Gem& gem : gems[3]) EXPECT_LE(__builtin_popcount(gem.lanes), most) << "at " << gem.tick;
}

TEST_P(EachSong, IsEasyOnEasy) {
    for (const std::string part : {"guitar", "bass"}) {
        const std::vector<Gem> gems = ChartStrings(mSong, part)[0];
        for (size_t i = 0; i < gems.size(); ++i) {
            EXPECT_LT(gems[i].lanes, 8u) << "only three lanes";
            EXPECT_EQ(__builtin_popcount(gems[i].lanes), 1) << "no chords";
            if (i == 0) continue;
            EXPECT_GE(mSong.clock.Seconds(gems[i].tick) - mSong.clock.Seconds(gems[i - 1].tick), 0.49);
        }
    }
}

// Whoever plays on easy rests where the music does, and not for much longer.
TEST_P(EachSong, LeavesNobodyWaiting) {
    constexpr double kPatience = 4;
    const auto check = [&](const char* part, const GemsByDifficulty& gems) {
        const std::vector<Gem>&easy = gems[0], &expert = gems[3];
        for (size_t i = 1; i < easy.size(); ++i) {
            double rest = 0; // the longest that the part itself has in between
            for (size_t k = 1; k < expert.size(); ++k)
                if (expert[k].tick > easy[i - 1].tick && expert[k - 1].tick < easy[i].tick)
                    rest = std::max(rest, mSong.clock.Seconds(expert[k].tick) -
                                              mSong.clock.Seconds(expert[k - 1].tick));
            const double from = mSong.clock.Seconds(easy[i - 1].tick);
            EXPECT_LE(mSong.clock.Seconds(easy[i].tick) - from, std::max(kPatience, 2 * rest + 0.01))
                << part << " after " << from << " s";
        }
    };
    check("drum", ChartDrums(mSong));
    for (const char* part : {"guitar", "bass"}) check(part, ChartStrings(mSong, part));
}

TEST_P(EachSong, EndsEveryFillOnTheCrash) {
    const GemsByDifficulty gems = ChartDrums(mSong);
    for (const Span& fill : mSong.fills)
        for (const std::vector<Gem>& difficulty : gems)
            EXPECT_TRUE(std::any_of(difficulty.begin(), difficulty.end(),
                                    [&](const Gem& gem) { return gem.tick == fill.end && gem.lanes & 16; }))
                << "fill that ends at " << fill.end;
}

// How often somebody who hits everything can spend energy: half a meter is needed, and a full one lasts 32
// beats.
int ChancesToDeploy(std::vector<Span> phrases, std::vector<Span> chances) {
    const auto inOrder = [](const Span& a, const Span& b) { return a.tick < b.tick; };
    std::sort(phrases.begin(), phrases.end(), inOrder);
    std::sort(chances.begin(), chances.end(), inOrder);
    int deployed = 0, until = 0;
    size_t phrase = 0;
    double energy = 0;
    for (const Span& chance : chances) {
        for (; phrase < phrases.size() && phrases[phrase].end <= chance.tick; ++phrase)
            energy = std::min(energy + 0.25, 1.0);
        if (energy < 0.5 || chance.tick < until) continue;
        ++deployed;
        until = chance.tick + int(32 * 480 * energy);
        energy = 0;
    }
    return deployed;
}

TEST_P(EachSong, LetsDrummersAndSingersSpendTheirEnergy) {
    const int expected = std::max(int(mSong.clock.Seconds(mSong.end) / 60), 1);
    const auto drums = mSong.energy.find("drums");
    ASSERT_NE(drums, mSong.energy.end());
    EXPECT_GE(ChancesToDeploy(drums->second, mSong.fills), expected);
    if (!Has(mSong, "vocals")) return;

    constexpr double kRest = 1.1; // seconds, in which a shout counts
    const Voice& lead = mSong.voices.at("lead");
    std::vector<Span> lines, rests;
    for (const VocalPhrase& phrase : lead.phrases)
        if (phrase.energy) lines.push_back(phrase);
    for (size_t i = 1; i < lead.notes.size(); ++i) {
        const Span rest = {lead.notes[i - 1].End(), lead.notes[i].tick};
        if (mSong.clock.Seconds(rest.end) - mSong.clock.Seconds(rest.tick) > kRest) rests.push_back(rest);
    }
    EXPECT_GE(ChancesToDeploy(lines, rests), expected);
}

// Reads the chart as the game does.
class GameReader : public InternalSongParserSink {
public:
    explicit GameReader(const Arrangement& song) {
        SetSystemConfig(mConfig.LiteralArray());
        std::vector<uint8_t> file = MidiFile(WriteChart(song, "test"));
        BufStream stream(file.data(), int(file.size()), kBigEndian);
        SongParser parser(*this, kDifficulties, true, Symbol(), mTempoMap, mMeasureMap);
        const DataNode tracks = DataNode::Adopt(
            DataReadString("(drum (0)) (bass (1)) (guitar (2)) (vocals (3))", ScriptTrust::kDisc));
        parser.SetNumPlayers(2);
        parser.ReadMidiFile(stream, "test.mid", tracks.LiteralArray());
        while (!parser.IsDone()) parser.Poll();
        mFailed = parser.Failed();
        for (int tick = 0; tick <= song.end; tick += 240)
            mWorstDrift = std::max(
                mWorstDrift, std::fabs(mTempoMap->TickToTime(float(tick)) / 1000 - song.clock.Seconds(tick)));
    }
    ~GameReader() override {
        ResetTheTempoMap();
        SetSystemConfig(nullptr);
    }

    void AddTrack(int, Symbol name, Symbol, bool) override {
        mTracks.push_back(name.Str());
        mGems.emplace_back(kDifficulties, GameGemList(0, 170));
    }
    void AddMultiGem(int difficulty, const MultiGemInfo& gem) override {
        mRefused += !mGems.back()[size_t(difficulty)].AddMultiGem(gem);
    }
    void AddVocalNote(const VocalNote& note) override { mNotes.push_back(note); }
    void StartVocalPlayerPhrase(int tick, int player) override {
        if (mPhrases.empty() || mPhrases.back().tick != tick) {
            mPhrases.push_back({tick, -1});
            mSingers.push_back(0);
        }
        mSingers.back() |= 1 << player;
    }
    void EndVocalPlayerPhrase(int tick, int) override { mPhrases.back().end = tick; }
    void OnTambourineGem(int) override { ++mTambourine; }
    void AddPhrase(BeatmatchPhraseType type, int, int, float, int, float, int) override {
        ++mKinds[int(type)];
    }
    void AddDrumFill(int, int lanes, int, int) override { mFills += lanes == 31; }
    void AddMix(int, int, int, const char*) override { ++mMixes; }
    void AddBeat(int tick, int) override { mBeats.push_back(tick); }
    bool UsePartTrack(const char* name) override { return std::string_view(name).substr(0, 4) != "HARM"; }
    void AddPitchOffset(int, float) override {}
    void AddLyricShift(int) override {}
    void AddLyricEvent(int, int, const char*) override {}
    void DrumMapLane(int, int, int, bool) override {}
    void AddRangeShift(int tick, float ms) override { mRanges.push_back({tick, int(ms)}); }

    const DataNode mConfig = DataNode::Adopt(DataReadString(R"(
        (beatmatcher
            (parser
                (track_mapping (DRUMS drum) (BASS bass) (GUITAR guitar) (VOCALS vocals) (HARM1 vocals))
                (drum_style_instruments drum)
                (vocal_style_instruments vocals))
            (audio (submixes (drums1 (0 1 (2 3) (2 3) (2 3))))))
        )",
                                                            ScriptTrust::kDisc));
    std::shared_ptr<TempoMap> mTempoMap;
    std::shared_ptr<MeasureMap> mMeasureMap;
    std::vector<std::string> mTracks;
    std::vector<std::vector<GameGemList>> mGems;
    std::vector<VocalNote> mNotes;
    std::vector<Span> mPhrases, mRanges; // a range with its milliseconds
    std::vector<int> mSingers;           // of each phrase: bit n = player n
    std::vector<int> mBeats;
    std::map<int, int> mKinds;
    int mRefused = 0, mTambourine = 0, mFills = 0, mMixes = 0;
    double mWorstDrift = 0;
    bool mFailed = true;
};

TEST_P(EachSong, ReadsInTheGameAsItWasWritten) {
    GameReader game(mSong);
    EXPECT_FALSE(game.mFailed);
    std::vector<std::string> tracks = {"PART DRUMS", "PART BASS", "PART GUITAR"};
    if (!mSong.voices.empty()) tracks.push_back("PART VOCALS");
    EXPECT_EQ(game.mTracks, tracks);
    EXPECT_EQ(game.mRefused, 0);
    EXPECT_EQ(game.mMixes, kDifficulties);
    EXPECT_LT(game.mWorstDrift, 0.001);
    EXPECT_TRUE(std::is_sorted(game.mBeats.begin(), game.mBeats.end(), std::less_equal<>()));

    const GemsByDifficulty guitar = ChartStrings(mSong, "guitar");
    for (size_t difficulty = 0; difficulty < guitar.size(); ++difficulty) {
        const GameGemList& gems = game.mGems[2][difficulty];
        ASSERT_EQ(size_t(gems.NumGems()), guitar[difficulty].size());
        for (int i = 0; i < gems.NumGems(); ++i) {
            const Gem& written = guitar[difficulty][size_t(i)];
            EXPECT_EQ(gems.GetGem(i).mSlots, written.lanes) << "gem at " << written.tick;
            EXPECT_EQ(gems.GetGem(i).mNoStrum, written.hammered) << "gem at " << written.tick;
        }
    }
}

TEST_P(EachSong, SingsInsideItsPhrases) {
    GameReader game(mSong);
    for (size_t i = 0; i + 1 < game.mPhrases.size(); ++i)
        EXPECT_LE(game.mPhrases[i].end, game.mPhrases[i + 1].tick);
    for (const Span& phrase : game.mPhrases) EXPECT_GE(phrase.end - phrase.tick, 480);
    for (const VocalNote& note : game.mNotes)
        EXPECT_TRUE(std::any_of(game.mPhrases.begin(), game.mPhrases.end(),
                                [&](const Span& phrase) {
                                    return phrase.tick <= note.mTick &&
                                           note.mTick + note.mDurationTicks <= phrase.end;
                                }))
            << note.mLyric.c_str() << " at " << note.mTick;
}

// A duel in which players take turns: every few bars, and every other line.
TEST(ChartTest, DividesASongBetweenTwoPlayers) {
    const std::string line = "  lead | c4 . d4 - |\n         \"la la\"\n";
    GameReader game(Arrange(ParseScore("section a\n  chords | C | C | C | C |\n  bass | 1 . 3 . |\n" + line +
                                           line + line + line +
                                           "  second vocals 1\n"
                                           "section b like a\n  first bass 1\n  range 2\n",
                                       "x")));
    std::string players, singers;
    const GameGemList& bass = game.mGems.at(1)[3];
    for (int i = 0; i < bass.NumGems(); ++i) players += std::to_string(bass.GetGem(i).mPlayers);
    EXPECT_EQ(players, "1111222211000000") << "by hand in the second section, where the rest is for both";
    for (int singer : game.mSingers) singers += std::to_string(singer);
    EXPECT_EQ(singers, "22122212");
    ASSERT_EQ(game.mRanges.size(), 1u);
    EXPECT_EQ(game.mRanges[0].tick, 4 * 1920 + 1440) << "after the last note before";
    EXPECT_EQ(game.mRanges[0].end, 500);
}

TEST(ChartTest, RefusesAPartWhoseEnergyComesTooLateToHelp) {
    const auto check = [](const char* energy) {
        const std::string song =
            "section a\n  chords | C | C | C | C | C | C | C | C |\n  bass | 1 . 3 . |\n";
        CheckEnergy(Arrange(ParseScore(song + energy, "x")), "x");
    };
    EXPECT_NO_THROW(check(""));
    EXPECT_NO_THROW(check("  energy bass 2-3\n  energy bass 7-8\n"));
    EXPECT_THROW(check("  energy bass 4-5\n"), ScoreError);
}

TEST(ChartTest, RefusesAPartWhoseDifficultiesAreNoSteps) {
    const char* const kSong = "riff walk\n  | 1 . 3 . 5 . 3 . |\n"
                              "section a\n  chords | C | G | C | G |\n  bass walk\n";
    const auto ratings = [&](const std::string& more) {
        return Rate(Arrange(ParseScore(kSong + more, "x")));
    };
    EXPECT_NO_THROW(CheckSteps(ratings(""), "x"));
    try {
        CheckSteps(ratings("  hard bass | g . r . y . r . |\n"), "x");
        ADD_FAILURE() << "accepted";
    } catch (const ScoreError& error) {
        EXPECT_STREQ(error.what(),
                     "x: bass has 16 notes on hard and 16 on expert, which is no step: write fewer in "
                     "lines that begin with \"hard\"");
    }
}

// Between them the songs show everything that a chart can ask of the game.
TEST(AllSongs, UseWhatTheGameKnows) {
    std::set<std::string> solos, metres;
    size_t fills = 0, endings = 0, tambourine = 0, voices = 0, spoken = 0, slides = 0, tempos = 0,
           together = 0;
    for (const std::string& name : SongNames()) {
        const Arrangement song = Arrange(ReadSong(name));
        for (const auto& [part, spans] : song.solos) solos.insert(part);
        for (const auto& bar : song.bars)
            metres.insert(std::to_string(bar.metre.numerator) + "/" + std::to_string(bar.metre.denominator));
        for (const auto& [part, voice] : song.voices)
            for (const SungNote& note : voice.notes) {
                spoken += note.spoken;
                slides += note.Slides();
            }
        const auto energy = [&](const char* part) {
            const auto spans = song.energy.find(part);
            return spans == song.energy.end() ? std::vector<Span>() : spans->second;
        };
        for (const Span& a : energy("guitar"))
            for (const Span& b : energy("bass")) together += a.tick == b.tick;
        fills += song.fills.size();
        endings += song.ending.end > song.ending.tick;
        tambourine += song.tambourine.size();
        voices = std::max(voices, song.voices.size());
        tempos = std::max(tempos, song.clock.Changes().size());
    }
    EXPECT_EQ(solos, (std::set<std::string>{"bass", "drums", "guitar"}));
    EXPECT_GE(metres.size(), 4u);
    EXPECT_EQ(voices, 3u);
    for (size_t count : {fills, endings, tambourine, spoken, slides, together, tempos}) EXPECT_GT(count, 0u);
}

} // namespace

} // namespace song
