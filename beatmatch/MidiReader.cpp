#include "beatmatch/MidiReader.h"

#include "beatmatch/ChartReport.h"
#include "beatmatch/Katakana.h"
#include "beatmatch/MeasureMap.h"
#include "core/BinStream.h"
#include "core/Config.h"
#include "core/TempoMap.h"

#include <algorithm>
#include <climits>
#include <cstring>

namespace {

constexpr int kMaxText = 255;
// Days of music; what lies beyond is no chart, and sums of two such ticks still fit an int.
constexpr int64_t kLastTick = 0x0FFFFFFF;
// In microseconds. Something is done for every beat, so there must not be more of them than frames.
constexpr int kShortestBeat = 20000;

enum MetaType : unsigned char {
    kMetaFirstText = 1,
    kMetaLastText = 7,
    kMetaEndOfTrack = 0x2F,
    kMetaTempo = 0x51,
    kMetaTimeSignature = 0x58,
};

bool MidiIsSystem(unsigned char status) { return status >= 0xF0; }

// Notes end before others begin, so that a repeated note is two notes.
int MidiRank(unsigned char status) {
    switch (status & 0xF0) {
    case 0x80:
        return 1;
    case 0xB0:
        return 2;
    case 0xC0:
        return 3;
    case 0xD0:
        return 4;
    case 0xE0:
        return 5;
    case 0xA0:
        return 6;
    case 0x90:
        return 7;
    default:
        return 8;
    }
}

} // namespace

void MidiVarLenNumber::Read(BinStream& stream) {
    mValue = 0;
    unsigned char byte;
    do {
        stream >> byte;
        mValue = mValue << 7 | (byte & 0x7F);
    } while (byte & 0x80);
}

void MidiReceiver::SkipCurrentTrack() { mReader->SkipCurrentTrack(); }

void MidiReceiver::Error(const char* message, int tick) const {
    if (tick == -1) return ReportChart("%s: %s", mReader->GetFilename(), message);
    ReportChart("%s: %s at %s", mReader->GetFilename(), message,
                TickFormat(tick, mReader->GetMeasureMap()).c_str());
}

MidiReader::MidiReader(BinStream& stream, MidiReceiver& receiver, const char* name)
    : mStream(stream), mName(name), mReceiver(receiver), mTempoMap(std::make_shared<MultiTempoTempoMap>()),
      mMeasureMap(std::make_shared<MeasureMap>()) {
    if (SystemLanguage() == "jpn") mKatakana = SystemConfig("katakana");
    mReceiver.SetMidiReader(this);
}

MidiReader::~MidiReader() = default;

void MidiReader::ReadAllTracks() {
    if (mStream.Tell() != 0) mStream.Seek(0, BinStream::kSeekBegin);
    while (ReadTrack()) {
    }
}

bool MidiReader::ReadTrack() {
    do Step();
    while (mState != State::kTrackHeader && mState != State::kDone);
    return mState != State::kDone;
}

bool MidiReader::ReadSomeEvents(int count) {
    while (count-- > 0) {
        Step();
        if (mState == State::kDone) return true;
    }
    return false;
}

// A stream that has run out reads zeros; the step that met its end is the last.
void MidiReader::Step() {
    switch (mState) {
    case State::kFileHeader:
        ReadFileHeader();
        break;
    case State::kTrackHeader:
        ReadTrackHeader();
        break;
    case State::kEvents:
        ReadEvent();
        break;
    case State::kDone:
        return;
    }
    if (mStream.Fail() && mState != State::kDone) Fail("the file ends early");
}

void MidiReader::ReadFileHeader() {
    MidiChunkID name = {};
    uint32_t length;
    uint16_t format;
    int16_t tracks, division;
    mStream.Read(name.mName, sizeof name.mName);
    mStream >> length >> format >> tracks >> division;
    if (name != kMThd) return Fail("this is no MIDI file");
    if (mStream.Fail()) return;
    if (format == 0)
        ReportChart("%s: everything lies in one track; save it as type 1, with a track for each part",
                    GetFilename());
    mNumTracks = tracks;
    mFileDivision = division;
    if (mNumTracks == 0) {
        mState = State::kDone;
        mReceiver.OnAllTracksRead();
    } else if (mFileDivision <= 0) {
        Fail("time is not counted in ticks a quarter note");
    } else {
        mState = State::kTrackHeader;
    }
}

void MidiReader::ReadTrackHeader() {
    MidiChunkID name;
    uint32_t length;
    mStream.Read(name.mName, sizeof name.mName);
    mStream >> length;
    if (!IsInFile(length)) return Fail("a track is longer than the file");
    mTrackEnd = mStream.Tell() + static_cast<int>(length);
    ++mTracksStarted;
    mRunningStatus = 0;
    mFileTime = 0;
    mPendingTick = -1;
    mState = State::kEvents;
    mReceiver.OnNewTrack(static_cast<unsigned char>(mTracksStarted - 1));
}

int MidiReader::SystemTick() const {
    return static_cast<int>(std::min(mFileTime * kTicksPerBeat / mFileDivision, kLastTick));
}

void MidiReader::ReadEvent() {
    mFileTime = std::min<int64_t>(mFileTime + MidiVarLenNumber(mStream).mValue, kLastTick * mFileDivision);
    const int tick = SystemTick();
    if (tick != mPendingTick) {
        DeliverPending();
        if (mState != State::kEvents) return;
        mPendingTick = tick;
    }
    const unsigned char first = ReadByte();
    if (MidiIsSystem(first)) return ReadSystemEvent(tick, first);
    if (!(first & 0x80)) return ReadChannelMessage(mRunningStatus, first);
    mRunningStatus = first;
    ReadChannelMessage(first, ReadByte());
}

// Only notes and control changes are of use to the game; of the others the data are passed over.
void MidiReader::ReadChannelMessage(unsigned char status, unsigned char data1) {
    switch (status & 0xF0) {
    case kMidiNoteOn: {
        const unsigned char velocity = ReadByte();
        const int ended = velocity == 0 ? kMidiNoteOn - kMidiNoteOff : 0;
        return Queue({static_cast<unsigned char>(status - ended), data1, velocity});
    }
    case kMidiNoteOff:
    case kMidiControlChange:
        return Queue({status, data1, ReadByte()});
    case 0xA0:
    case 0xE0:
        ReadByte();
        return;
    default:
        return;
    }
}

void MidiReader::Queue(Midi message) {
    if ((message.mData1 | message.mData2) & 0x80) return; // no MIDI
    mPending.insert(std::upper_bound(mPending.begin(), mPending.end(), message, DefaultMidiLess), message);
}

bool MidiReader::DefaultMidiLess(const Midi& a, const Midi& b) {
    return MidiRank(a.mStatus) < MidiRank(b.mStatus);
}

// A receiver may skip the track at any message, which empties the list.
void MidiReader::DeliverPending() {
    for (size_t i = 0; i < mPending.size(); ++i) {
        const Midi message = mPending[i];
        mReceiver.OnMidiMessage(mPendingTick, message.mStatus, message.mData1, message.mData2);
    }
    mPending.clear();
}

void MidiReader::ReadSystemEvent(int tick, unsigned char status) {
    if (status == 0xFF) return ReadMeta(tick);
    const bool exclusive = status == 0xF0 || status == 0xF7;
    if (!exclusive) return;
    const uint32_t length = MidiVarLenNumber(mStream).mValue;
    if (!IsInFile(length)) return Fail("a message is longer than the file");
    mStream.Skip(static_cast<int>(length));
}

void MidiReader::ReadMeta(int tick) {
    const unsigned char type = ReadByte();
    const uint32_t length = MidiVarLenNumber(mStream).mValue;
    if (!IsInFile(length)) return Fail("an event is longer than the file");
    const int end = mStream.Tell() + static_cast<int>(length);

    if (type >= kMetaFirstText && type <= kMetaLastText) ReadText(tick, type, static_cast<int>(length));
    if (type == kMetaTempo) ReadTempo(tick);
    if (type == kMetaTimeSignature) ReadTimeSignature(tick);
    if (type == kMetaEndOfTrack) EndTrack();

    if (mState == State::kEvents) mStream.Seek(end, BinStream::kSeekBegin);
}

void MidiReader::ReadText(int tick, unsigned char type, int length) {
    char text[kMaxText + 1] = {};
    mStream.Read(text, std::min(length, kMaxText));
    if (mKatakana && (type == kMidiText || type == kMidiLyric) && strchr(text, '@'))
        mReceiver.OnText(tick, RomajiToKatakana(text, *mKatakana).c_str(), type);
    else
        mReceiver.OnText(tick, text, type);
}

void MidiReader::ReadTempo(int tick) {
    int microseconds = 0;
    for (int byte = 0; byte < 3; ++byte) microseconds = microseconds << 8 | ReadByte();
    if (microseconds < kShortestBeat)
        return ReportChart("%s: an impossible tempo is left out", GetFilename());
    mTempoMap->AddTempoInfoPoint(tick, microseconds);
    mReceiver.OnTempo(tick, microseconds);
}

// A signature holds from the start of its measure.
void MidiReader::ReadTimeSignature(int tick) {
    const int numerator = ReadByte();
    const int power = ReadByte();
    const int denominator = power < 31 ? 1 << power : 0;
    if (MeasureMap::TicksPerMeasure(numerator, denominator) <= 0)
        return ReportChart("%s: a time signature without length is left out", GetFilename());
    int measure, beat, tickInBeat;
    mMeasureMap->TickToMeasureBeatTick(tick, measure, beat, tickInBeat);
    mMeasureMap->AddTimeSignature(measure, numerator, denominator, false);
    mReceiver.OnTimeSig(tick, numerator, denominator);
}

void MidiReader::EndTrack() {
    DeliverPending();
    if (mState != State::kEvents) return;
    if (mTracksStarted == 1 && mNumTracks != 1) mReceiver.OnAcceptMaps(mTempoMap, mMeasureMap);
    FinishTrack();
}

void MidiReader::SkipCurrentTrack() {
    if (mState != State::kEvents) return;
    mPending.clear();
    mStream.Seek(mTrackEnd, BinStream::kSeekBegin);
    FinishTrack();
}

void MidiReader::FinishTrack() {
    mState = mTracksStarted == mNumTracks ? State::kDone : State::kTrackHeader;
    mReceiver.OnEndOfTrack();
    if (mState == State::kDone) mReceiver.OnAllTracksRead();
}

void MidiReader::Fail(const char* message) {
    ReportChart("%s: %s", GetFilename(), message);
    const bool inTrack = mState == State::kEvents;
    mFailed = true;
    mPending.clear();
    mState = State::kDone;
    if (inTrack) mReceiver.OnEndOfTrack();
    mReceiver.OnAllTracksRead();
}

unsigned char MidiReader::ReadByte() {
    unsigned char byte;
    mStream >> byte;
    return byte;
}

bool MidiReader::IsInFile(uint32_t length) const {
    return length <= static_cast<uint32_t>(std::min(mStream.Remaining(), INT_MAX - mStream.Tell()));
}
