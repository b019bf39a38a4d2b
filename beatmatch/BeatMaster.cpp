#include "beatmatch/BeatMaster.h"

#include "beatmatch/BeatMasterSink.h"
#include "beatmatch/MasterAudio.h"
#include "beatmatch/MidiParserMgr.h"
#include "beatmatch/Playback.h"
#include "core/Config.h"
#include "core/DataUtl.h"
#include "core/Loader.h"
#include "core/TempoMap.h"

// Stands in the load queue for as long as the song loads, and is deleted by its conductor.
class BeatMasterLoader : public Loader {
public:
    explicit BeatMasterLoader(BeatMaster* master) : Loader(FilePath(), kLoadFrontStayBack), mMaster(master) {}
    bool IsLoaded() const override { return false; }
    void PollLoading() override { mMaster->LoaderPoll(); }

private:
    BeatMaster* mMaster;
};

BeatMaster::BeatMaster(SongData* songData, int participants) : mSongData(songData) {
    mSongData->AddSink(this);
    DataArray* config = SystemConfig("beatmatcher");
    config->FindData("recording", mRecording);
    mCallbacks = config->FindArray("callbacks");
    mMidiParserMgr = std::make_unique<MidiParserMgr>(mSongData);
    TheBeatMatchOutput.mEnabled = mRecording;
    const char* record;
    if (config->FindData("playback", record)) TheBeatMatchPlayback.LoadFile(record);
    Reset();
    mAudio = std::make_unique<MasterAudio>(config->FindArray("audio"), participants, this, mSongData);
}

// The loader leaves the queue first: it would poll a conductor that is gone.
BeatMaster::~BeatMaster() { mLoader.reset(); }

// ---- Loading

void BeatMaster::Load(DataArray* song, int numDifficulties, PlayerTrackConfigList* config, bool wait,
                      SongDataValidate validate, std::vector<MidiReceiver*>* extraReceivers) {
    mSong = song;
    mConfig = config;
    std::vector<MidiReceiver*> receivers;
    if (extraReceivers) receivers = *extraReceivers;
    receivers.push_back(mMidiParserMgr.get());
    mLoaded = false;
    mSongData->Load(song, numDifficulties, config, receivers, wait, validate, Symbol());
    mLoader = std::make_unique<BeatMasterLoader>(this);
    if (wait) TheLoadMgr.PollUntilLoaded(mLoader.get());
}

void BeatMaster::LoaderPoll() {
    if (!mSongData->Poll()) return;
    mFailed = mSongData->Failed() || !mAudio->Load(mSong, mConfig);
    mMidiParserMgr->FinishLoad();
    mLoaded = true;
    mLoader.reset();
}

// ---- Playing

void BeatMaster::Poll(float ms) {
    TheBeatMatchPlayback.Poll(ms);
    mSongPos = mSongData->CalcSongPos(ms);
    for (BeatMasterSink* sink : mSinks) sink->UpdateSongPos(mSongPos);
    mMidiParserMgr->Poll();
    CheckBeat();
    CheckSubmixes(WholeTick(mSongPos.mTotalTick));
    CheckActivePlayers(ms);
    mAudio->Poll();
}

// A frame that passes several beats tells of the last one only.
void BeatMaster::CheckBeat() {
    static const Symbol kBeat("beat"), kDownbeat("downbeat"), kEighth("eighth_note"),
        kSixteenth("sixteenth_note");
    static DataNode& sBeat = DataVariable("beat");
    static DataNode& sMeasure = DataVariable("measure");
    constexpr int kEighthTicks = kTicksPerBeat / 2, kSixteenthTicks = kTicksPerBeat / 4;

    const int beat = WholeTick(mSongPos.mTotalBeat);
    if (beat != WholeTick(mLastPos.mTotalBeat)) {
        sBeat = beat;
        RunCallback(kBeat);
        for (BeatMasterSink* sink : mSinks) sink->Beat(mSongPos.mMeasure, mSongPos.mBeat);
    }
    if (mSongPos.mMeasure != mLastPos.mMeasure) {
        sMeasure = mSongPos.mMeasure;
        RunCallback(kDownbeat);
    }
    if (mSongPos.mTick / kEighthTicks != mLastPos.mTick / kEighthTicks) RunCallback(kEighth);
    if (mSongPos.mTick / kSixteenthTicks != mLastPos.mTick / kSixteenthTicks) RunCallback(kSixteenth);
    mLastPos = mSongPos;
}

void BeatMaster::RunCallback(Symbol name) const {
    if (!mCallbacks) return;
    if (DataArray* script = mCallbacks->FindArray(name)) script->ExecuteScript(1, nullptr, nullptr, 0);
}

void BeatMaster::CheckSubmixes(int tick) {
    for (size_t track = 0; track < mSubmixCursors.size(); ++track) {
        const auto& mixes = mSongData->GetSubmixes(static_cast<int>(track))->Infos();
        int& cursor = mSubmixCursors[track];
        for (; cursor < static_cast<int>(mixes.size()) && mixes[cursor].mTick <= tick; ++cursor)
            for (BeatMasterSink* sink : mSinks)
                sink->HandleSubmix(static_cast<int>(track), mixes[cursor].mInfo.c_str());
    }
}

// Every track starts in its first mix, wherever in the song that stands.
void BeatMaster::ExportInitialSubmixes() {
    for (size_t track = 0; track < mSubmixCursors.size(); ++track) {
        const auto& mixes = mSongData->GetSubmixes(static_cast<int>(track))->Infos();
        if (mixes.empty()) continue;
        for (BeatMasterSink* sink : mSinks)
            sink->HandleSubmix(static_cast<int>(track), mixes[0].mInfo.c_str());
    }
}

void BeatMaster::CheckActivePlayers(float ms) {
    if (mWatchedTrack < 0 || mWatchedTrack >= mSongData->GetNumTracks()) return;
    const GameGemList& gems = *mSongData->GetGemList(mWatchedTrack);
    for (; mGemCursor < gems.NumGems() && gems.TimeAt(mGemCursor) <= ms; ++mGemCursor) {
        const int players = gems.GetGem(mGemCursor).mPlayers;
        if (players == mLastPlayers) continue;
        mLastPlayers = players;
        for (BeatMasterSink* sink : mSinks) sink->ActivePlayersChanged(ms, players);
    }
}

void BeatMaster::Jump(float ms) {
    mSongPos = mLastPos = mSongData->CalcSongPos(ms);
    mLastPlayers = -1;
    mGemCursor = 0;
    mMidiParserMgr->Reset(WholeTick(mSongPos.mTotalTick));
    TheBeatMatchPlayback.Jump(ms);
    mAudio->Jump(ms);
}

void BeatMaster::Reset() {
    mLastPos = SongPos();
    mLastPlayers = -1;
    mGemCursor = 0;
    std::fill(mSubmixCursors.begin(), mSubmixCursors.end(), 0);
    ExportInitialSubmixes();
    mMidiParserMgr->Reset();
    if (mRecording) TheBeatMatchOutput.Reset();
    TheBeatMatchPlayback.Jump(0);
    RunCallback("reset");
    ResetAudio();
}

void BeatMaster::ResetAudio() {
    if (mAudio && mAudio->GetTime() != 0) mAudio->Jump(0);
}
