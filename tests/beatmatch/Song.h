#pragma once
// A small song for the tests: its chart is written by the test, everything else stands here. It loads through
// the real song data and the real conductor.
#include "../TempFolder.h"
#include "MidiWriter.h"
#include "beatmatch/BeatMaster.h"
#include "beatmatch/MidiParserMgr.h"
#include "beatmatch/PlayerTrackConfig.h"
#include "beatmatch/SongData.h"
#include "core/Config.h"
#include "core/DataFile.h"
#include "core/DataUtl.h"
#include "core/Dir.h"

#include <memory>
#include <string>

class Song {
public:
    static constexpr char kConfig[] = R"(
        (beatmatcher
            (parser
                (hopo_threshold 170)
                (track_mapping (DRUMS drum) (BASS bass) (GUITAR guitar) (VOCALS vocals) (HARM1 vocals)
                    (HARM2 vocals) (HARM3 vocals))
                (drum_style_instruments drum)
                (vocal_style_instruments vocals))
            (watcher (slop 100))
            (audio
                (multiplayer_scale 0.5) (multiplayer_attenuation 2) (multiplayer_common_attenuation 3)
                (background_attenuation 2) (drum_sample_attenuation 3) (remote_attenuation 5)
                (submixes (drums0 (0 0)) (drums1 (0 1 (2 3))) (drums1_flip (0 1 (2 3))))
                (flipped_submixes (drums1_flip drums1)))
            (controllers (beatmatch_controller_mapping (guitar guitar) (drum joypad) (keys joypad)))
            (callbacks (beat {set $beats {+ $beats 1}})))
        (scoring (vocals (freestyle_min_duration 1500) (freestyle_pad 250))))";

    Song() {
        if (!ObjectDir::sMainDir) DataInit();
        SetSystemConfig(mConfig.LiteralArray());
        mChart.Track("tempo").Tempo(0, 500000).TimeSig(0, 4, 2);
        mMaster = std::make_unique<BeatMaster>(mData.get(), 1);
    }
    ~Song() {
        mMaster.reset();
        mData.reset();
        SetSystemConfig(nullptr);
    }

    // Tests may change these before the song is loaded.
    MidiWriter mChart;
    PlayerTrackConfigList mPlayers{4};
    std::string mEntry = R"(
        (name "songs/test/test")
        (tracks ((drum (0 1 2 3)) (bass (4)) (guitar (5 6)) (vocals (7))))
        (pans (0 0 0 0 0 -1 1 0 0 0)) (vols (0 0 0 0 0 0 0 -3 0 0)) (cores (-1 -1 -1 -1 1 1 1 -1 -1 -1))
        (crowd_channels (9)))";

    static UserGuid User(int number) {
        MemStream stream;
        UserGuid user;
        stream << 0 << 0 << 0 << number;
        stream.Seek(0, BinStream::kSeekBegin);
        stream >> user;
        return user;
    }
    void AddPlayer(int number, const char* instrument, int difficulty = 3) {
        mPlayers.AddConfig(User(number), -1, instrument, difficulty, number - 1, false);
    }

    // Writes the chart and answers the song's entry of the catalogue.
    DataArray* WriteFiles() {
        mFolder.Write("songs/test/test.mid", mChart.File());
        mSong = DataNode::Adopt(DataReadString(mEntry.c_str(), ScriptTrust::kOutside));
        return mSong.LiteralArray();
    }
    SongData& Load() {
        WriteFiles();
        std::vector<MidiReceiver*> receivers = {mMaster->GetMidiParserMgr()};
        mData->Load(mSong.LiteralArray(), 4, &mPlayers, receivers, true, kSongDataNoValidation, Symbol());
        return *mData;
    }

    TempFolder mFolder;
    DataNode mConfig = DataNode::Adopt(DataReadString(kConfig, ScriptTrust::kDisc));
    DataNode mSong;
    std::unique_ptr<SongData> mData = std::make_unique<SongData>();
    std::unique_ptr<BeatMaster> mMaster;
};
