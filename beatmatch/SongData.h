#pragma once
// Everything known about the current song's chart: the tracks with their gems, phrases, fills and mixes at
// every difficulty, the vocal parts, and the tempo, measure and beat maps. It loads the chart through the
// song parser, a little at every poll, fits the tracks to the players and announces them; during play it
// answers look-ups.

#include "beatmatch/DrumMixDB.h"
#include "beatmatch/FillInfo.h"
#include "beatmatch/GameGemDB.h"
#include "beatmatch/GameGemInfo.h"
#include "beatmatch/PhraseDB.h"
#include "beatmatch/SongParserSink.h"
#include "beatmatch/TickedInfo.h"
#include "beatmatch/VocalNoteList.h"
#include "core/MemStream.h"
#include "core/Task.h"

#include <map>
#include <memory>
#include <vector>

class BeatMap;
class BeatMatcher;
class DataArray;
class MeasureMap;
class MidiReceiver;
class PlayerTrackConfigList;
class SongParser;
class TempoMap;

// Whether the chart file is checked against the disc's table of checksums, and against which part of it.
enum SongDataValidate { kSongDataNoValidation = 0, kSongDataValidate = 1, kSongDataValidateOther = 2 };

class SongData : public InternalSongParserSink {
public:
    struct TrackInfo {
        Symbol mName;
        TickedInfoCollection<String> mTexts;
        Symbol mInstrument;
        bool mDrumStyle;
    };
    struct PitchOffset {
        int mTick;
        float mOffset; // cents
    };
    struct RangeSection {
        int mStartTick;
        float mShift;
        float mLowPitch;
        float mHighPitch;
    };

    SongData();
    ~SongData() override;

    // Loading. `song` is the song's entry in the catalogue; it, the configuration and the receivers must stay
    // until the load is done. A chart that cannot be played is reported by name and leaves a song without
    // tracks: whoever loads must ask Failed().
    void AddSink(SongParserSink* sink) { mSinks.push_back(sink); }
    void SetBeatMatcher(BeatMatcher* matcher) { mBeatMatchers.push_back(matcher); } // adds one
    void SetSeparateParts(bool separate) { mSeparateParts = separate; }
    void SetSectionBounds(int startTick, int endTick);
    void Load(const DataArray* song, int numDifficulties, PlayerTrackConfigList* config,
              std::vector<MidiReceiver*>& receivers, bool wait, SongDataValidate validate, Symbol partSuffix);
    void Load(const char* file, const DataArray* song, int numDifficulties, PlayerTrackConfigList* config,
              std::vector<MidiReceiver*>& receivers, bool wait, Symbol partSuffix);
    bool Poll(); // true when loading is done
    bool Failed() const { return mFailed; }
    const char* Name() const { return SongName(mSong); }

    static const char* MidiFile(const DataArray* song); // valid until the next call
    static const char* SongName(const DataArray* song); // the same without folders

    // Tracks. Each is looked up at its own difficulty unless one is given.
    int GetNumTracks() const { return static_cast<int>(mTracks.size()); }
    int GetNumDifficulties() const { return mNumDifficulties; }
    int TrackDifficulty(int track) const { return mTrackDifficulties[track]; }
    const TrackInfo& GetTrackInfo(int track) const { return *mTracks[track]; }
    int TrackNamed(Symbol name) const; // -1 when there is none
    GameGemList* GetGemList(int track) const { return GetGemListByDiff(TrackDifficulty(track), track); }
    GameGemList* GetGemListByDiff(int difficulty, int track) const;
    GameGemInfoList* GetGemInfoList(const UserGuid& player,
                                    int track) const; // null for a player not configured
    const PhraseList& GetPhraseList(int track, BeatmatchPhraseType type) const;
    DrumMixDB::MixList* GetSubmixes(int track) const;
    DrumFillInfo* GetDrumFillInfo(int track) const { return mDrumFills[track].get(); }
    FillInfo* GetFillInfo(int track) const { return mDrumFills[track].get(); }
    DrumMap* GetDrumMap(int track) const { return mDrumMaps[track].get(); }

    // Vocals
    int GetVocalNoteListCount() const { return static_cast<int>(mVocalNoteLists.size()); }
    VocalNoteList* GetVocalNoteList(int part) const; // null for a part that does not exist
    const std::vector<PitchOffset>& GetPitchOffsets() const { return mPitchOffsets; }
    const std::vector<RangeSection>& GetRangeSections() const { return mRangeSections; }

    // Time
    SongPos CalcSongPos(float ms) const;
    float GetLatestGemEnd() const { return mLatestGemEnd; } // milliseconds
    TempoMap* GetTempoMap() const { return mTempoMap.get(); }
    MeasureMap* GetMeasureMap() const { return mMeasureMap.get(); }
    BeatMap* GetBeatMap() const { return mBeatMap.get(); }

    // Changing a loaded song
    void RecalculateGemTimes(int track);
    void CopyGems(int difficulty, int startTick, int endTick, int destTick, int count, int destTrack,
                  int sourceTrack, int limitTick, const UserGuid& player);
    void EnableGems(int track, float startMs, float endMs); // nobody plays the gems outside
    void SetFakeHitGemsInFill(bool fake) { mFakeHitGemsInFill = fake; }
    bool GetFakeHitGemsInFill() const { return mFakeHitGemsInFill; }

private:
    struct DifficultyData {
        std::unique_ptr<GameGemDB> mGems;
        std::unique_ptr<GameGemInfoDB> mGemInfos;
        std::unique_ptr<DrumMixDB> mMixes;
        std::unique_ptr<PhraseDB> mPhrases;
    };

    // What the parser reports
    void AddTrack(int track, Symbol trackName, Symbol instrument, bool drumStyle) override;
    void AddMultiGem(int difficulty, const MultiGemInfo& info) override;
    void AddVocalNote(const VocalNote& note) override;
    void AddPitchOffset(int tick, float offset) override;
    void AddLyricShift(int tick) override;
    void OnTambourineGem(int tick) override;
    void StartVocalPlayerPhrase(int tick, int player) override;
    void EndVocalPlayerPhrase(int tick, int player) override;
    void AddPhrase(BeatmatchPhraseType type, int difficulty, int track, float ms, int tick, float durationMs,
                   int durationTicks) override;
    void AddDrumFill(int track, int lanes, int startTick, int endTick) override;
    void AddMix(int track, int tick, int difficulty, const char* mixName) override;
    void AddLyricEvent(int track, int tick, const char* text) override;
    void DrumMapLane(int track, int tick, int lane, bool on) override;
    void AddBeat(int tick, int downbeat) override;
    bool UsePartTrack(const char* trackName) override;
    void AddRangeShift(int tick, float value) override { mRangeShifts[tick] = value; }
    void CheckAdded(bool added, const char* what, int tick) const;

    void ReadChart(const char* file, SongDataValidate validate);
    void PostLoad();
    bool FixUpTracks();
    void DuplicateTrack(int source);
    void ReportMissingDifficulty(int track) const;
    void PostLoadTrack(int track);
    void UnflipGems(int track);
    void PostLoadVocals();
    void CombineFreestyleSections();
    void FindPitchRanges();
    void CheckVocalPhrases() const;
    void Refuse(const char* reason);
    VocalNoteList& CurrentVocals() const { return *mVocalNoteLists[mVocalPart]; }

    const DataArray* mSong = nullptr;
    int mNumDifficulties = 0;
    bool mSeparateParts = true;
    int mBoundsStart = -1;
    int mBoundsEnd = -1;
    bool mFakeHitGemsInFill = false;
    std::vector<SongParserSink*> mSinks;
    std::vector<BeatMatcher*> mBeatMatchers;

    // By track
    std::vector<std::unique_ptr<TrackInfo>> mTracks;
    std::vector<int> mTrackDifficulties;
    std::vector<std::unique_ptr<DrumFillInfo>> mDrumFills;
    std::vector<std::unique_ptr<DrumMap>> mDrumMaps;

    std::vector<DifficultyData> mDifficulties;
    float mLatestGemEnd = 0;

    int mVocalPart = 0; // the one that is being read
    std::vector<std::unique_ptr<VocalNoteList>> mVocalNoteLists;
    std::vector<PitchOffset> mPitchOffsets; // in the order of time
    std::map<int, float> mRangeShifts;      // by tick
    std::vector<RangeSection> mRangeSections;

    std::shared_ptr<TempoMap> mTempoMap; // the parser replaces these two
    std::shared_ptr<MeasureMap> mMeasureMap;
    std::unique_ptr<BeatMap> mBeatMap;

    // Only while loading
    std::unique_ptr<MemStream> mChart;
    std::unique_ptr<SongParser> mParser;
    PlayerTrackConfigList* mPlayers = nullptr;
    bool mFailed = false;
};

// The stretches that lie in both lists; each is in order and without overlaps.
void IntersectTimeSpans(const TimeSpans& a, const TimeSpans& b, TimeSpans& out);
