#pragma once
// Conducts one song. It loads the chart and then the song's audio, turns the song clock into a musical
// position every frame, and tells everybody: listeners, event parsers, the callbacks of the configuration,
// and last the audio mixer. Jumps and restarts go through it too.

#include "beatmatch/SongData.h"
#include "beatmatch/SongParserSink.h"
#include "core/Task.h"

#include <memory>
#include <vector>

class BeatMasterLoader;
class BeatMasterSink;
class DataArray;
class MasterAudio;
class MidiParserMgr;
class MidiReceiver;
class PlayerTrackConfigList;

class BeatMaster : public SongParserSink {
public:
    BeatMaster(SongData* songData, int participants);
    ~BeatMaster() override;

    void RegisterSink(BeatMasterSink& sink) { mSinks.push_back(&sink); }
    // The track whose gems say which players are active.
    void SetWatchedTrack(int track) { mWatchedTrack = track; }

    // Loading, through the load queue. A song that cannot be played ends loaded and failed.
    void Load(DataArray* song, int numDifficulties, PlayerTrackConfigList* config, bool wait,
              SongDataValidate validate, std::vector<MidiReceiver*>* extraReceivers);
    void LoaderPoll();
    bool IsLoaded() const { return mLoaded; }
    bool Failed() const { return mFailed; }

    // Playing; song times are never negative here
    void Poll(float ms);
    void Jump(float ms);
    void Reset();
    void ResetAudio();

    const SongPos& GetSongPos() const { return mSongPos; }
    MasterAudio* GetAudio() const { return mAudio.get(); }
    MidiParserMgr* GetMidiParserMgr() const { return mMidiParserMgr.get(); }

private:
    void SetNumTracks(int) override {}
    void AddTrack(int, Symbol, Symbol, bool) override { mSubmixCursors.push_back(0); }
    void AddMultiGem(int, const GameGem&) override {}
    void AddPhrase(BeatmatchPhraseType, int, const Phrase&) override {}

    void CheckBeat();
    void CheckSubmixes(int tick);
    void CheckActivePlayers(float ms);
    void ExportInitialSubmixes();
    void RunCallback(Symbol name) const;

    SongData* mSongData;
    std::vector<BeatMasterSink*> mSinks;
    std::unique_ptr<MidiParserMgr> mMidiParserMgr;
    std::unique_ptr<MasterAudio> mAudio;
    const DataArray* mCallbacks = nullptr; // (event command ...) entries
    bool mRecording = false;

    DataArray* mSong = nullptr;
    PlayerTrackConfigList* mConfig = nullptr;
    std::unique_ptr<BeatMasterLoader> mLoader; // while loading
    bool mLoaded = false;
    bool mFailed = false;

    SongPos mSongPos;
    SongPos mLastPos;                // of the beat check before
    std::vector<int> mSubmixCursors; // by track, the next mix to hand out
    int mWatchedTrack = 0;
    int mLastPlayers = -1; // the mask last told, -1 for none yet
    int mGemCursor = 0;    // the next gem of the watched track to look at
};
