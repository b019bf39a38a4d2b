#pragma once
// Turns a song's MIDI chart into gems, phrases, fills, drum maps, vocal notes, beats and texts, which go to
// its sink, the song data. The chart is read several times: its beats, then the tracks that only other
// receivers want, then one instrument track after the other in the song's own order, a few events at every
// poll.

#include "beatmatch/BeatMatchUtl.h"
#include "beatmatch/GameGem.h"
#include "beatmatch/MidiReader.h"
#include "beatmatch/PhraseDB.h"
#include "beatmatch/VocalNote.h"

#include <array>
#include <map>
#include <memory>
#include <optional>
#include <vector>

class InternalSongParserSink;

// Harmony parts are the tracks "HARM1" to "HARM3".
extern const char* const kHarmonyTracknameStem;
extern const char* const kDefaultHarmonyTrackname;

// A track of the chart that could be played.
struct PartInfo {
    Symbol mPart;   // "GUITAR" of "PART GUITAR EASY"
    Symbol mSuffix; // "EASY" of it
    Symbol mInstrument;
    Symbol mTrackName;
    BeatmatchTrackType mType = kBeatmatchOther;
};

class SongParser : public MidiReceiver {
public:
    // The parser keeps the caller's two maps up to date with the pass it is reading.
    SongParser(InternalSongParserSink& sink, int numDifficulties, bool separateParts, Symbol partSuffix,
               std::shared_ptr<TempoMap>& tempoMap, std::shared_ptr<MeasureMap>& measureMap);
    ~SongParser() override;

    // Before reading
    void AddReceiver(MidiReceiver* receiver) { mReceivers.push_back(receiver); } // hears every event read
    void SetNumPlayers(int players) { mNumPlayers = players; }
    void SetSectionBounds(int startTick, int endTick); // reports only what starts in there; -1: everything

    // Reading. The stream outlives it; songTracks lists (instrument ...) in the order the tracks shall have.
    void ReadMidiFile(BinStream& stream, const char* fileName, const DataArray* songTracks);
    void Poll();
    bool IsDone() const { return !mMidiReader; }
    bool Failed() const { return mFailed; }

    // As a receiver of the chart
    void OnNewTrack(unsigned char track) override;
    void OnEndOfTrack() override;
    void OnAllTracksRead() override;
    void OnMidiMessage(int tick, unsigned char status, unsigned char data1, unsigned char data2) override;
    void OnText(int tick, const char* text, unsigned char type) override;
    void OnAcceptMaps(std::shared_ptr<TempoMap> tempoMap, std::shared_ptr<MeasureMap> measureMap) override;
    void SetMidiReader(MidiReader* reader) override;

private:
    enum class Pass { kBeats, kOthers, kInstruments, kDone };
    enum class Reading { kNothing, kInstrument, kVocals, kBeats };

    struct GemInProgress {
        int mStartTick = -1; // -1 while no note is open
        int mChordEnd = -1;  // after the gem was reported, where it ended
        int mPlayers = 0;
    };
    struct Window { // of ticks; one that has not ended yet reaches beyond every song
        bool Holds(int tick) const { return mStart <= tick && tick < mEnd; }
        int mStart = kNever;
        int mEnd = kNever;
    };
    struct DifficultyInfo {
        std::vector<GemInProgress> mGems; // by lane
        int mActivePlayers = 0;
        Window mForcedHammerOn;
        Window mForcedStrum;
    };
    struct Lyric {
        String mText;
        int mTick = -1;
    };
    // A sung note is put together from a pitch and a lyric of the same tick.
    struct NoteInProgress {
        VocalNote mNote;
        bool mHasPitch = false;
        bool mHasLyric = false;
    };
    static constexpr int kNever = 0x10000000;
    static constexpr int kOctave = 12; // notes from one difficulty to the next
    static constexpr int kPlayerPhraseBase = 48;
    static constexpr int kNumPlayerPhrases = 2;

    // Choosing and reading tracks
    void AnalyzeTrackList(const std::vector<Symbol>& trackNames, const DataArray* songTracks);
    std::optional<PartInfo> Candidate(Symbol trackName, const DataArray* songTracks) const;
    bool MatchesSuffix(const PartInfo& part) const;
    bool IsChosen(const PartInfo& part, const std::vector<PartInfo>& candidates) const;
    void StartPass();
    void AdvancePass();
    bool IsForThisPass(Symbol name) const;
    bool OnTrackName(Symbol name); // false when the track is skipped
    void StartInstrumentTrack(const PartInfo& part);
    void Reset();
    bool InBounds(int tick) const {
        return mBoundsStart == -1 || (tick >= mBoundsStart && tick < mBoundsEnd);
    }
    float Ms(int tick) const;

    // Instrument tracks
    void OnInstrumentNote(int tick, int note, bool on);
    bool OnWindowNote(int tick, int note, bool on);
    bool OnFillNote(int tick, int note, bool on);
    bool OnPlayerPhraseNote(int tick, int note, bool on);
    bool OnDrumMapNote(int tick, int note, bool on);
    void OnEnergyNote(int tick, bool on);
    void OnSoloNote(int tick, bool on);
    void OnGemNote(int tick, int note, bool on);
    void EndFill(int tick);
    void EndPhrase(BeatmatchPhraseType type, int& startTick, int endTick);
    void EndGem(int difficulty, int slot, int tick);
    int CloseChord(DifficultyInfo& difficulty, int slot, int endTick);

    // Vocal tracks
    void OnVocalMessage(int tick, unsigned char status, int data1, int data2);
    void OnVocalNote(int tick, int note, bool on);
    void StartSungNote(int tick, int pitch, const Lyric* lyric);
    void EndSungNote(int tick);
    void TakeLyric(const Lyric& lyric);
    void AddGlide();

    // Texts
    void OnLyric(int tick, const char* text);
    void OnCommand(int tick, const char* command);
    void OnMix(int tick, const char* text);
    void OnRangeShift(int tick, const char* text);

    InternalSongParserSink& mSink;
    std::shared_ptr<TempoMap>& mTempoMap;
    std::map<int, int> mTempos; // of all tracks: microseconds a quarter note, by tick
    std::shared_ptr<MeasureMap>& mMeasureMap;
    std::vector<MidiReceiver*> mReceivers;

    // The file and how far it has been read
    BinStream* mStream = nullptr;
    String mFileName;
    std::unique_ptr<MidiReader> mMidiReader;
    bool mFailed = false;
    Pass mPass = Pass::kBeats;
    std::vector<PartInfo> mParts; // the tracks to play, in their order
    size_t mPart = 0;             // the one read in this pass
    bool mPartRead = false;
    bool mDrumTrainer = false; // its charts are drum charts throughout
    int mTrack = -1;           // counts the instrument tracks
    int mMidiTrack = -1;       // counts all tracks of the file
    bool mIsHeard = false;     // the receivers get what it holds, once in all passes

    // Configuration
    int mNumDifficulties;
    int mNumPlayers = 1;
    bool mSeparateParts;
    Symbol mPartSuffix;
    bool mIgnoreDurations = false;
    int mNumSlots = 5;
    int mPlayerSlot = 9;
    int mLowVocalPitch = 36;
    int mHighVocalPitch = 84;
    const DataArray* mTrackMapping = nullptr;
    const DataArray* mDrumStyleInstruments = nullptr;
    const DataArray* mVocalStyleInstruments = nullptr;
    const DataArray* mSubmixes = nullptr;
    int mBoundsStart = -1;
    int mBoundsEnd = -1;

    // The track being read; a tick of -1 stands for a marker that is not open
    Symbol mTrackName;
    Reading mReading = Reading::kNothing;
    bool mDrumStyle = false;
    std::vector<DifficultyInfo> mDifficulties;
    int mEnergyStart = -1;
    int mSoloStart = -1;
    int mLastSoloEnd = -1;
    int mFillStart = -1;
    int mLastFillEnd = -1;
    int mFillLanes = 0;
    std::array<int, kNumPlayerPhrases> mPlayerPhraseStarts;
    int mRangeShiftStart = -1;

    NoteInProgress mSung;
    Lyric mPendingLyric; // arrived before the note it belongs to; tick -1 for none
    std::optional<VocalNote> mLastSung;
};

// The names of a chart's tracks, in the file's order.
class MidiTrackLister : public MidiReceiver {
public:
    MidiTrackLister(std::vector<Symbol>& names, BinStream& stream);

private:
    void OnNewTrack(unsigned char) override {}
    void OnEndOfTrack() override {}
    void OnAllTracksRead() override {}
    void OnMidiMessage(int, unsigned char, unsigned char, unsigned char) override {}
    void OnText(int tick, const char* text, unsigned char type) override;

    std::vector<Symbol>& mNames;
};
