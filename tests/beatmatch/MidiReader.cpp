#include "beatmatch/MidiReader.h"

#include "MidiWriter.h"
#include "beatmatch/MeasureMap.h"
#include "core/BufStream.h"
#include "core/Config.h"
#include "core/DataFile.h"
#include "core/TempoMap.h"

#include <gtest/gtest.h>

namespace {

// Writes down what it hears, a word an event.
class Recorder : public MidiReceiver {
public:
    void OnNewTrack(unsigned char track) override { Add("track" + std::to_string(track)); }
    void OnEndOfTrack() override { Add("end"); }
    void OnAllTracksRead() override { Add("done"); }
    void OnMidiMessage(int tick, unsigned char status, unsigned char data1, unsigned char data2) override {
        char text[40];
        snprintf(text, sizeof text, "%d:%02X/%d/%d", tick, status, data1, data2);
        Add(text);
    }
    void OnText(int tick, const char* text, unsigned char) override {
        Add(std::to_string(tick) + ":" + text);
        if (mSkipAt == text) SkipCurrentTrack();
    }
    void OnTimeSig(int tick, int numerator, int denominator) override {
        Add(std::to_string(tick) + ":" + std::to_string(numerator) + "/" + std::to_string(denominator));
    }
    void OnAcceptMaps(std::shared_ptr<TempoMap> tempoMap, std::shared_ptr<MeasureMap> measureMap) override {
        Add("maps");
        mTempoMap = std::move(tempoMap);
        mMeasureMap = std::move(measureMap);
    }

    void Add(const std::string& word) { mHeard += (mHeard.empty() ? "" : " ") + word; }

    std::string mHeard;
    std::string mSkipAt = "-";
    std::shared_ptr<TempoMap> mTempoMap;
    std::shared_ptr<MeasureMap> mMeasureMap;
};

std::string Read(std::string file, Recorder& recorder) {
    BufStream stream(file.data(), int(file.size()), kBigEndian);
    MidiReader reader(stream, recorder, "test.mid");
    reader.ReadAllTracks();
    return recorder.mHeard + (reader.Failed() ? " failed" : "");
}
std::string Read(const std::string& file) {
    Recorder recorder;
    return Read(file, recorder);
}

TEST(MidiReader, DeliversEachTickInOrder) {
    const auto file = MidiWriter()
                          .Track("a")
                          .On(480, 60)
                          .Bytes(480, {0xC0, 5})
                          .Bytes(480, {0xE0, 1, 2})
                          .Control(480, 8, 60)
                          .Bytes(480, {0x91, 62, 0})
                          .Lyric(480, "la")
                          .Track("b")
                          .File();
    EXPECT_EQ(Read(file),
              "track0 0:a 480:la 480:81/62/0 480:B0/8/60 480:90/60/100 maps end track1 0:b end done");
}

TEST(MidiReader, FollowsRunningStatusAcrossOtherEvents) {
    const auto file = MidiWriter()
                          .Track(nullptr)
                          .On(0, 60)
                          .Bytes(10, {62, 90})
                          .Text(20, "x")
                          .Bytes(30, {0xF0, 2, 1, 2})
                          .Bytes(40, {64, 80})
                          .Bytes(50, {0x90, 200, 80}) // no note
                          .File();
    EXPECT_EQ(Read(file), "track0 0:90/60/100 10:90/62/90 20:x 40:90/64/80 end done");
}

TEST(MidiReader, ConvertsTheFilesTime) {
    EXPECT_EQ(Read(MidiWriter(960).Track(nullptr).Text(960, "x").File()), "track0 480:x end done");
    EXPECT_EQ(Read(MidiWriter(96).Track(nullptr).Text(1, "x").File()), "track0 5:x end done");
}

TEST(MidiReader, SkipsTheRestOfATrack) {
    Recorder recorder;
    recorder.mSkipAt = "skip";
    const auto file = MidiWriter().Track("a").On(0, 60).Text(1, "skip").On(9, 62).Track("b").File();
    EXPECT_EQ(Read(file, recorder), "track0 0:a 0:90/60/100 1:skip end track1 0:b end done");
}

TEST(MidiReader, BuildsTheMaps) {
    Recorder recorder;
    Read(MidiWriter()
             .Track(nullptr)
             .Tempo(0, 500000)
             .Tempo(960, 0)
             .Tempo(1200, 3)
             .TimeSig(0, 4, 2)
             .TimeSig(2 * 1920 + 100, 3, 2) // holds from the start of its measure
             .TimeSig(8000, 0, 2)
             .TimeSig(8000, 4, 40)
             .Track(nullptr)
             .File(),
         recorder);
    EXPECT_FLOAT_EQ(recorder.mTempoMap->TickToTime(1920), 2000);
    EXPECT_STREQ(TickFormat(5280, *recorder.mMeasureMap).c_str(), "4:1:000");
    EXPECT_EQ(recorder.mHeard, "track0 0:4/4 3940:3/4 maps end track1 end done") << "impossible signatures";
}

TEST(MidiReader, RefusesBrokenFiles) {
    const std::string good = MidiWriter().Track("a").Note(0, 480, 60).Track("b").File();
    EXPECT_EQ(Read("MThd" + MidiWriter::Number(6, 4) + MidiWriter::Number(1, 2) + std::string(4, '\0')),
              "done");
    EXPECT_EQ(Read(""), "done failed");
    EXPECT_EQ(Read("RIFF" + good), "done failed");
    for (size_t length = 0; length < good.size(); ++length)
        EXPECT_TRUE(Read(good.substr(0, length)).ends_with("done failed")) << length;
    EXPECT_EQ(Read(MidiWriter(0).Track("a").File()), "done failed");
    EXPECT_EQ(Read(MidiWriter().Track(nullptr).Raw(5, "\xFF\x01\x83\xFF\x7F").File()),
              "track0 end done failed");
}

TEST(MidiReader, KeepsWhatFitsOfLongTexts) {
    const std::string text(300, 'x');
    EXPECT_EQ(Read(MidiWriter().Track(nullptr).Text(0, text).Text(1, "y").File()),
              "track0 0:" + text.substr(0, 255) + " 1:y end done");
}

TEST(MidiReader, WritesJapaneseLyricsInKatakana) {
    DataArray* config = DataReadString("(katakana (ka \"カ\") (n \"ン\") (~ \"ー\"))", ScriptTrust::kDisc);
    SetSystemConfig(config);
    SetSystemLanguage("jpn");
    const auto lyric = [](const char* text) {
        return Read(MidiWriter().Track(nullptr).Lyric(0, text).File());
    };
    EXPECT_EQ(lyric("x@ka~#"), "track0 0:カー# end done");
    EXPECT_EQ(lyric("ka"), "track0 0:ka end done");
    EXPECT_EQ(lyric("@kaxo-ka"), "track0 0:カMISSINGカ end done");
    SetSystemLanguage("eng");
    SetSystemConfig(nullptr);
    config->Release();
}

TEST(MeasureMap, CountsMeasures) {
    MeasureMap map;
    int measure, beat, tick;
    map.TickToMeasureBeatTick(1919, measure, beat, tick);
    EXPECT_EQ(measure * 10000 + beat * 1000 + tick, 3479);
    EXPECT_STREQ(TickFormat(1920, map).c_str(), "2:1:000");
    EXPECT_STREQ(TickFormat(-1, map).c_str(), "negative tick");
    EXPECT_TRUE(map.AddTimeSignature(2, 6, 8, false));
    EXPECT_FALSE(map.AddTimeSignature(2, 3, 4, false));
    EXPECT_FALSE(map.AddTimeSignature(0, 3, 4, false));
    int beats;
    map.TickToMeasureBeatTick(3840 + 1440 + 960, measure, beat, tick, beats);
    EXPECT_EQ(measure, 3);
    EXPECT_EQ(beat, 2);
    EXPECT_EQ(beats, 3);
}

} // namespace
