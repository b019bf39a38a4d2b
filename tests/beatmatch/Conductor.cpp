// The conductor and those that it conducts: listeners, event parsers, recorded input.
#include "Song.h"
#include "beatmatch/BeatMasterSink.h"
#include "beatmatch/BeatMatchControllerSink.h"
#include "beatmatch/Playback.h"
#include "core/DataUtl.h"
#include "core/Loader.h"
#include "core/Task.h"

#include <gtest/gtest.h>

#include <functional>
#include <sstream>

namespace {

class Listener : public BeatMasterSink {
public:
    void Beat(int measure, int beat) override { mHeard << "beat " << measure << "." << beat << ", "; }
    void UpdateSongPos(const SongPos&) override { ++mFrames; }
    void ActivePlayersChanged(float, int players) override { mHeard << "players " << players << ", "; }
    void HandleSubmix(int track, const char* mix) override { mHeard << mix << " on " << track << ", "; }
    std::string Take() {
        std::string heard = mHeard.str();
        mHeard.str("");
        return heard;
    }
    std::ostringstream mHeard;
    int mFrames = 0;
};

TEST(BeatMaster, TellsItsListeners) {
    Song song;
    Listener listener;
    song.mMaster->RegisterSink(listener);
    song.mChart.Track("PART DRUMS").Note(960, 1000, 96).Text(0, "[mix 3 drums0]").Text(960, "[mix 3 drums1]");
    song.AddPlayer(1, "drum");
    song.Load();
    DataVariable("beats") = 0;
    song.mMaster->Reset();
    EXPECT_EQ(listener.Take(), "drums0 on 0, ") << "the first mix holds from the start";
    song.mMaster->Poll(0);
    song.mMaster->Poll(400);
    song.mMaster->Poll(1600); // passes several beats
    EXPECT_EQ(listener.Take(), "drums0 on 0, beat 0.3, drums1 on 0, players 0, ");
    EXPECT_EQ(listener.mFrames, 3);
    EXPECT_EQ(DataVariable("beats").Int(), 1);
    EXPECT_EQ(DataVariable("beat").Int(), 3);
    song.mMaster->Jump(500);
    song.mMaster->Poll(510);
    EXPECT_EQ(listener.Take(), "") << "a jump is no beat";
}

TEST(BeatMaster, LoadsThroughTheQueue) {
    for (const bool wait : {true, false}) {
        Song song;
        song.mChart.Track("PART GUITAR").Note(960, 1000, 96);
        song.AddPlayer(1, "guitar");
        DataArray* entry = song.WriteFiles();
        song.mMaster->Load(entry, 4, &song.mPlayers, wait, kSongDataNoValidation, nullptr);
        EXPECT_EQ(song.mMaster->IsLoaded(), wait);
        for (int frame = 0; frame < 1000 && !song.mMaster->IsLoaded(); ++frame) TheLoadMgr.Poll();
        EXPECT_TRUE(song.mMaster->IsLoaded());
        EXPECT_FALSE(song.mMaster->Failed());
        song.mMaster->Poll(1000);
    }
    EXPECT_EQ(TheLoadMgr.CurrentLoader(), nullptr);
}

TEST(BeatMaster, MayGoWhileItsSongStillLoads) {
    Song song;
    song.mChart.Track("PART GUITAR").Note(960, 1000, 96);
    DataArray* entry = song.WriteFiles();
    song.mMaster->Load(entry, 4, &song.mPlayers, false, kSongDataNoValidation, nullptr);
    song.mMaster.reset();
    song.mData.reset();
    EXPECT_EQ(TheLoadMgr.CurrentLoader(), nullptr);
    TheLoadMgr.Poll();
}

TEST(BeatMaster, EndsTheLoadOfABadSong) {
    Song song;
    song.mEntry.insert(0, "(pans (0))");
    song.mChart.Track("PART GUITAR").Note(960, 1000, 96);
    song.mMaster->Load(song.WriteFiles(), 4, &song.mPlayers, true, kSongDataNoValidation, nullptr);
    EXPECT_TRUE(song.mMaster->IsLoaded());
    EXPECT_TRUE(song.mMaster->Failed());
}

// Hears the parsers' messages.
class Stage : public Yrn::Object {
public:
    DataNode Handle(DataArray* message, bool) override {
        String text;
        for (int i = 1; i < message->Size(); ++i) message->Node(i).Print(text << (i > 1 ? " " : ""), true);
        mHeard += std::string(text.c_str()) + ", ";
        return 0;
    }
    std::string mHeard;
};

// Plays a song with one parser and answers the messages that it sends, each after its beat. The song may jump
// to where it begins.
std::string Send(const char* type, const std::function<void(MidiWriter&)>& write, float from = 0) {
    Song song;
    const std::string text = std::string("(track_name EVENTS) ") + type;
    const DataNode def = DataNode::Adopt(DataReadString(text.c_str(), ScriptTrust::kDisc));
    MidiParser parser;
    parser.SetTypeDef(def.LiteralArray());
    Stage stage;
    parser.AddSink(&stage);
    song.mChart.Track("EVENTS");
    write(song.mChart);
    song.mChart.Track("PART GUITAR").Note(0, 480, 96);
    song.Load();
    std::string heard;
    if (from > 0) parser.Reset(from);
    for (float beat = from; beat < 20; beat += 0.25f) {
        TheTaskMgr.SetSecondsAndBeat(beat / 2, beat, false);
        parser.Poll();
        if (stage.mHeard.empty()) continue;
        std::ostringstream line;
        line << beat << ": " << std::exchange(stage.mHeard, "");
        heard += line.str();
    }
    parser.SetTypeDef(nullptr);
    return heard;
}

TEST(MidiParser, SendsWhatTheChartSays) {
    const auto chart = [](MidiWriter& track) {
        track.Text(480, "[section verse 1] more")
            .Note(480, 960, 60)
            .Note(960, 1440, 62)
            .Text(1920, "[exit {run x}]");
        track.Lyric(1440, "la");
    };
    const struct {
        const char* what;
        const char* type;
        const char* heard;
    } kCases[] = {
        {"texts", "(text {$this add_message $mp.data})", "1: section verse 1, "},
        {"with a type", "(message_type go) (text {$this add_message $mp.val})", "1: go section, "},
        {"notes before the next", "(midi {$this add_message $mp.val})", "1: 60, 2: 62, "},
        {"chosen notes", "(allowed_notes 62) (midi {$this add_message $mp.val})", "2: 62, "},
        {"lyrics", "(lyric {$this add_message $mp.val})", "3: la, "},
        {"texts come first", "(text {$this add_message t}) (midi {$this add_message m})", "1: t, m, 2: m, "},
        {"lengths", "(append_length 1) (midi {$this add_message m})", "1: m 1.00, 2: m 1.00, "},
        {"compressed", "(compress 1) (message_type go) (midi {$this add_message $mp.val})",
         "1: go 60, 2: go 62, "},
        {"neighbours", "(midi {$this add_message {$this prev_val} {$this next_val}})", "1: 0 62, 2: 60 62, "},
        {"gaps", "(inverted 1) (midi {$this add_message_se {+ $mp.start 1} {+ $mp.end 1} $mp.val})",
         "0: 60, 3: 62, "},
    };
    for (const auto& test : kCases) EXPECT_EQ(Send(test.type, chart), test.heard) << test.what;
}

TEST(BeatMatch, LetsScriptsConvertTimes) {
    Song song;
    BeatMatchInit();
    song.mChart.Track("PART GUITAR").Note(0, 480, 96);
    song.Load(); // at 120 beats a minute
    const DataArrayPtr answers(DataReadString(
        "{beat_to_ms 3} {seconds_to_beat 2} {beat_to_seconds 5} {ms_to_tick 250}", ScriptTrust::kDisc));
    const float kExpected[] = {1500, 4, 2.5f, 240};
    for (int i = 0; i < 4; ++i) EXPECT_FLOAT_EQ(answers->Float(i), kExpected[i]);
}

TEST(MidiParser, SaysAgainAfterAJumpWhatStillHolds) {
    const auto chart = [](MidiWriter& track) {
        track.Text(480, "[shot far]").Text(960, "[light chorus]").Text(1440, "[shot drums]");
        track.Text(1920, "[hit]").Text(4800, "[shot bass]");
    };
    EXPECT_EQ(Send("(lasting shot light) (text {$this add_message $mp.data})", chart, 8),
              "8: light chorus, shot drums, 10: shot bass, ");
}

TEST(MidiParser, FillsGapsWithIdleEvents) {
    const char* type = "(midi {$this add_message $mp.val}) (idle {$this insert_idle rest 2 0.5 0.5})";
    EXPECT_EQ(
        Send(type,
             [](MidiWriter& track) { track.Note(0, 480, 60).Note(960, 1440, 62).Note(4800, 5280, 64); }),
        "0: rest, 60, 2: 62, 3.5: rest, 10: 64, 11.5: rest, ");
}

TEST(MidiParser, KeepsGapsInBounds) {
    for (const bool inSeconds : {false, true}) {
        Song song;
        const DataNode def =
            DataNode::Adopt(DataReadString("(track_name EVENTS) (init {$this set min_gap 0.25} {$this set "
                                           "max_gap 1}) (midi {$this add_message $mp.val})",
                                           ScriptTrust::kDisc));
        MidiParser parser;
        parser.SetTypeDef(def.LiteralArray());
        parser.SetProperty("use_realtime_gaps", DataNode(inSeconds));
        song.mChart.Track("EVENTS").Note(0, 912, 60).Note(960, 1440, 61).Note(4800, 5280, 62);
        song.mChart.Track("PART BASS");
        song.Load(); // two beats a second
        ASSERT_EQ(parser.Events()->Size(), 3);
        EXPECT_FLOAT_EQ(parser.Events()->End(0), inSeconds ? 1.5f : 1.75f);
        EXPECT_FLOAT_EQ(parser.Events()->End(1), inSeconds ? 8 : 9);
        parser.SetTypeDef(nullptr);
    }
}

// One note sounds in beats 1 to 2, one in 4 to 5 and one in 6 to 7; the script is asked at the second.
TEST(MidiParser, MeasuresTheSpaceAroundANote) {
    const std::pair<const char*, const char*> kCases[] = {
        {"{$this get_end 0} {$this get_end 2}", "2.00 7.00"},
        {"{$this delta}", "2.00"},
        {"{do {$this rt_compute_space} $mp.before_delta_sec} $mp.after_delta_sec", "1.00 0.50"},
        {"{$this has_space 2.5 1.5} {$this has_space 3.5 1.5} {$this has_space 2.5 2.5}", "1 0 0"},
        {"{$this sec_offset $mp.start 1} {$this sec_offset $mp.start -1}", "6.00 2.00"},
        {"{do {$this set index 9} $mp.out_of_bounds} $mp.val", "1 62"},
    };
    const auto chart = [](MidiWriter& track) {
        track.Note(480, 960, 60).Note(1920, 2400, 62).Note(2880, 3360, 64);
    };
    for (const auto& [question, answer] : kCases) {
        const std::string type =
            std::string("(midi {if {== $mp.val 62} {$this add_message ") + question + "}})";
        EXPECT_EQ(Send(type.c_str(), chart), std::string("4: ") + answer + ", ") << question;
    }
    EXPECT_EQ(Send("(midi {$this add_message $mp.val}) (term {$this sec_offset_all -0.5})", chart),
              "0: 60, 3: 62, 5: 64, ");
}

// Its own script asks while the song runs.
TEST(MidiParser, KnowsHowLongUntilTheNextEvent) {
    const auto asked = [](const char* question) {
        const std::string type =
            std::string("(message_self 1) (message_type now) (midi {$this add_message x})"
                        "(now {set $asked {sprintf '%s %.1f' $asked ") +
            question + "}})";
        DataVariable("asked") = DataNode("");
        Send(type.c_str(), [](MidiWriter& track) { track.Note(480, 960, 60).Note(1920, 2400, 62); });
        return std::string(DataVariable("asked").Str());
    };
    EXPECT_EQ(asked("{min 99 {$this next_start_delta}}"), " 3.0 99.0") << "nothing comes after the last";
    EXPECT_EQ(asked("{$this beat_to_sec_length 4}"), " 2.0 2.0");
}

class Pad : public BeatMatchControllerSink {
public:
    bool Swing(int slot, bool strum, bool, bool) override {
        mHeard << "swing " << slot << strum << ", ";
        return true;
    }
    void NonStrumSwing(int slot, bool) override { mHeard << "hammer " << slot << ", "; }
    void FretButtonDown(int slot) override { mHeard << "down " << slot << ", "; }
    void FretButtonUp(int slot) override { mHeard << "up " << slot << ", "; }
    void MercurySwitch(float tilt) override { mHeard << "tilt " << tilt << ", "; }
    void ForceMercurySwitch(bool on) override { mHeard << "force " << on << ", "; }
    void SetTrack(int track) override { mHeard << "track " << track << ", "; }
    std::string Take() {
        std::string heard = mHeard.str();
        mHeard.str("");
        return heard;
    }
    std::ostringstream mHeard;
};

TEST(Playback, PlaysRecordedInputAtItsTime) {
    TempFolder folder;
    folder.Write("a.rec", "( 0     105.0 DOWN\t3)\n( 0     112.0 SWING\t3 1)\n( 0     113.0 HIT\t1 0)\n"
                          "( 1     113.0 DOWN\t4)\n( 0     899.0 FLIP\t0.50)\n( 0     950.0 HOPO\t2 1)\n"
                          "( 0     950.0 UP\t3)\n( 0     950.0 FFLIP\t1)\n( 0     950.0 TRACK\t4)\n");
    Playback playback;
    Pad pad;
    playback.AddSink(&pad);
    EXPECT_FALSE(playback.LoadFile("b.rec"));
    ASSERT_TRUE(playback.LoadFile("a.rec"));
    const struct {
        float time;
        const char* heard;
    } kPolls[] = {{100, ""},
                  {116.7f, "down 3, "},
                  {133.4f, "swing 31, "},
                  {895, ""},
                  {905, "tilt 0.5, "},
                  {960, ""},
                  {977, "hammer 2, up 3, force 1, track 4, "}};
    for (const auto& poll : kPolls) {
        playback.Poll(poll.time);
        EXPECT_EQ(pad.Take(), poll.heard) << poll.time;
    }
    playback.Jump(110);
    playback.Poll(110);
    EXPECT_EQ(pad.Take(), "down 3, ") << "the event just before the jump comes again";
    playback.RemoveSink(&pad);
    playback.AddSink(&pad);
    EXPECT_EQ(playback.GetPlaybackNum(&pad), 0);
}

} // namespace
