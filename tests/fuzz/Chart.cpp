// Song charts, all the way to what is played by them.
#include "beatmatch/BeatMaster.h"
#include "beatmatch/MidiParserMgr.h"
#include "beatmatch/PlayerTrackConfig.h"
#include "core/Config.h"
#include "core/DataFile.h"
#include "tests/MemoryFile.h"
#include "tests/beatmatch/MidiWriter.h"
#include "tests/fuzz/driver/Driver.h"

static const DataNode& Config() {
    static const DataNode sConfig = DataNode::Adopt(DataReadString(R"(
        (beatmatcher
            (parser (hopo_threshold 170) (track_mapping (DRUMS drum) (GUITAR guitar) (VOCALS vocals))
                (drum_style_instruments drum) (vocal_style_instruments vocals))
            (audio (multiplayer_scale 0.5) (multiplayer_attenuation 2) (multiplayer_common_attenuation 3)
                (background_attenuation 2) (submixes (drums0 (0 1)))))
        (song (name "a") (tracks ((drum (0 1)) (guitar (2)) (vocals (3))))))",
                                                                   ScriptTrust::kDisc));
    return sConfig;
}

std::vector<std::string> FuzzSeeds() {
    MidiWriter chart;
    chart.Track("tempo").Tempo(0, 500000).Tempo(960, 400000).TimeSig(0, 4, 2).TimeSig(3840, 3, 2);
    chart.Track("BEAT").On(0, 12).On(480, 13).Track("EVENTS").Text(0, "[section a 1]").Note(0, 480, 60);
    chart.Track("PART DRUMS")
        .Text(0, "[mix 3 drums0]")
        .Note(0, 1920, 120)
        .Note(480, 960, 96)
        .Note(480, 960, 110);
    chart.Track("PART GUITAR")
        .Note(0, 480, 96)
        .Note(0, 480, 97)
        .Note(0, 1920, 116)
        .Note(960, 1920, 103)
        .Note(0, 9, 65);
    chart.Track("PART VOCALS").Note(0, 1920, 105).Note(480, 960, 60).Lyric(480, "la").Note(960, 1440, 62);
    chart.Lyric(960, "+").On(1920, 96).Control(0, 8, 60).On(1500, 1).Note(0, 480, 0).Text(
        0, "[range_shift 1.5]");
    return {chart.File()};
}

void FuzzRead(const std::string& input) {
    SetSystemConfig(Config().LiteralArray());
    MemoryFile file(input);
    SongData song;
    BeatMaster master(&song, 1);
    PlayerTrackConfigList players(1);
    std::vector<MidiReceiver*> receivers = {master.GetMidiParserMgr()};
    song.Load(SystemConfig("song"), 4, &players, receivers, true, kSongDataNoValidation, Symbol());
    for (float ms = 0; ms < 5000; ms += 500) master.Poll(ms);
    master.Jump(1e30f);
}
