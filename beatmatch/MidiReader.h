#pragma once
// Reads a song chart, a standard MIDI file of several tracks, and tells one receiver what it finds: notes,
// control changes and texts, in order, at 480 ticks a quarter note. On the way it builds the song's tempo and
// measure maps. A chart may be read at once or a few events a frame.

#include "core/Str.h"

#include <cstdint>
#include <memory>
#include <vector>

class BinStream;
class DataArray;
class MeasureMap;
class MidiReader;
class MultiTempoTempoMap;
class TempoMap;

// The name of a piece of the file.
struct MidiChunkID {
    char mName[4];
    bool operator==(const MidiChunkID&) const = default;
};
constexpr MidiChunkID kMThd = {{'M', 'T', 'h', 'd'}};
constexpr MidiChunkID kMTrk = {{'M', 'T', 'r', 'k'}};

// A number of seven bits a byte; every byte but the last has its top bit set.
struct MidiVarLenNumber {
    explicit MidiVarLenNumber(BinStream& stream) { Read(stream); }
    void Read(BinStream& stream);

    uint32_t mValue;
};

// The kinds of text in a chart.
enum MidiTextType : unsigned char { kMidiText = 1, kMidiTrackName = 3, kMidiLyric = 5 };

// Status bytes of the messages that are delivered; the low half is the channel.
enum MidiStatus : unsigned char { kMidiNoteOff = 0x80, kMidiNoteOn = 0x90, kMidiControlChange = 0xB0 };
constexpr bool IsMidi(unsigned char status, MidiStatus kind) { return (status & 0xF0) == kind; }

// Whoever wants to know what is in a chart. At one tick, texts come first, then notes that end, control
// changes, and notes that begin.
class MidiReceiver {
public:
    virtual ~MidiReceiver() = default;
    virtual void OnNewTrack(unsigned char track) = 0;
    virtual void OnEndOfTrack() = 0;
    virtual void OnAllTracksRead() = 0;
    virtual void OnMidiMessage(int tick, unsigned char status, unsigned char data1, unsigned char data2) = 0;
    virtual void OnText(int tick, const char* text, unsigned char type) = 0;
    virtual void OnTempo(int /*tick*/, int /*microsecondsPerQuarter*/) {}
    virtual void OnTimeSig(int /*tick*/, int /*numerator*/, int /*denominator*/) {}
    // After the first track of several, for whoever keeps the maps. They still get what later tracks hold.
    virtual void OnAcceptMaps(std::shared_ptr<TempoMap> /*tempoMap*/,
                              std::shared_ptr<MeasureMap> /*measureMap*/) {}
    virtual void SetMidiReader(MidiReader* reader) { mReader = reader; }

protected:
    // Allowed inside OnText and OnMidiMessage: nothing more of this track is read.
    void SkipCurrentTrack();
    // Tells of a fault in the chart; tick -1 stands for no place.
    void Error(const char* message, int tick) const;

    MidiReader* mReader = nullptr;
};

class MidiReader {
public:
    MidiReader(BinStream& stream, MidiReceiver& receiver, const char* name);
    ~MidiReader();
    MidiReader(const MidiReader&) = delete;
    MidiReader& operator=(const MidiReader&) = delete;

    // Reading: everything; up to the end of a track (false at the end of the last); or so many steps at most
    // (true when the file is done).
    void ReadAllTracks();
    bool ReadTrack();
    bool ReadSomeEvents(int count);
    void SkipCurrentTrack();

    // A file that ends early or makes no sense is done at that point, and failed.
    bool Failed() const { return mFailed; }
    const char* GetFilename() const { return mName.c_str(); }
    const MeasureMap& GetMeasureMap() const { return *mMeasureMap; }

private:
    enum class State { kFileHeader, kTrackHeader, kEvents, kDone };
    struct Midi {
        unsigned char mStatus, mData1, mData2;
    };

    void Step();
    void ReadFileHeader();
    void ReadTrackHeader();
    void ReadEvent();
    void ReadChannelMessage(unsigned char status, unsigned char data1);
    void ReadSystemEvent(int tick, unsigned char status);
    void ReadMeta(int tick);
    void ReadText(int tick, unsigned char type, int length);
    void ReadTempo(int tick);
    void ReadTimeSignature(int tick);
    void EndTrack();
    void FinishTrack();
    void Fail(const char* message);

    void Queue(Midi message);
    static bool DefaultMidiLess(const Midi& a, const Midi& b);
    void DeliverPending();
    int SystemTick() const;

    unsigned char ReadByte();
    bool IsInFile(uint32_t length) const; // whether so many bytes follow

    BinStream& mStream;
    String mName;
    MidiReceiver& mReceiver;
    State mState = State::kFileHeader;
    bool mFailed = false;

    int mNumTracks = 0;
    int mTracksStarted = 0;
    int mFileDivision = 0; // ticks a quarter note in the file
    int mTrackEnd = 0;     // where the current track's data end in the stream
    int64_t mFileTime = 0; // since the track's start, in file ticks
    unsigned char mRunningStatus = 0;

    std::vector<Midi> mPending; // the channel messages of one tick, in the order of delivery
    int mPendingTick = -1;

    const std::shared_ptr<MultiTempoTempoMap> mTempoMap;
    const std::shared_ptr<MeasureMap> mMeasureMap;

    const DataArray* mKatakana = nullptr; // only in Japanese
};
