#include "beatmatch/SongParser.h"

#include "beatmatch/ChartReport.h"
#include "beatmatch/MeasureMap.h"
#include "beatmatch/SongParserSink.h"
#include "core/BinStream.h"
#include "core/Config.h"
#include "core/DataArray.h"
#include "core/TempoMap.h"

#include <algorithm>
#include <cctype>
#include <cstring>

const char* const kHarmonyTracknameStem = "HARM";
const char* const kDefaultHarmonyTrackname = "HARM1";

namespace {

// The tempos of all tracks: programs write them where they like. The first track's hold over others of their ticks.
struct TempoLister : MidiReceiver {
    TempoLister(BinStream& stream, const char* fileName) {
        MidiReader reader(stream, *this, fileName);
        reader.ReadAllTracks();
        if (mTempos.empty() && !reader.Failed())
            ReportChart("%s: no tempo, so it plays at 120 beats a minute", fileName);
    }
    void OnNewTrack(unsigned char track) override { mTrack = track; }
    void OnEndOfTrack() override {}
    void OnAllTracksRead() override {}
    void OnMidiMessage(int, unsigned char, unsigned char, unsigned char) override {}
    void OnText(int, const char*, unsigned char) override {}
    void OnTempo(int tick, int microseconds) override {
        const auto [place, isNew] = mTempos.try_emplace(tick, microseconds);
        if (!isNew && mTrack == 0) place->second = microseconds;
    }

    std::map<int, int> mTempos; // microseconds a quarter note, by tick
    int mTrack = 0;
};

constexpr int kEventsPerPoll = 20;
constexpr char kPartStem[] = "PART ";
constexpr char kBeatTrack[] = "BEAT";
constexpr int kDownbeatNote = 12;
constexpr int kBeatNote = 13;

bool StartsWith(const char* text, const char* start) { return strncmp(text, start, strlen(start)) == 0; }

const char* SkipSpace(const char* text) {
    while (isspace(static_cast<unsigned char>(*text))) ++text;
    return text;
}

bool IsInstrumentTrack(const char* name) {
    return StartsWith(name, kPartStem) || StartsWith(name, kHarmonyTracknameStem);
}

// Whether a configuration entry (tag symbol ...) lists the symbol.
bool Lists(const DataArray* entry, Symbol symbol) {
    return entry && std::any_of(entry->begin() + 1, entry->end(), [=](const DataNode& node) {
               return node.Type() == kDataSymbol && node.LiteralSym() == symbol;
           });
}

int PlaceIn(const DataArray* songTracks, Symbol instrument) {
    for (int i = 0; i < songTracks->Size(); ++i) {
        const DataArray* track =
            songTracks->Node(i).Type() == kDataArray ? songTracks->LiteralArray(i) : nullptr;
        if (track && track->LiteralSym(0) == instrument) return i;
    }
    return -1;
}

} // namespace

SongParser::SongParser(InternalSongParserSink& sink, int numDifficulties, bool separateParts,
                       Symbol partSuffix, std::shared_ptr<TempoMap>& tempoMap,
                       std::shared_ptr<MeasureMap>& measureMap)
    : mSink(sink), mTempoMap(tempoMap), mMeasureMap(measureMap), mNumDifficulties(numDifficulties),
      mSeparateParts(separateParts), mPartSuffix(partSuffix) {
    if (const DataArray* watcher = SystemConfig("beatmatcher", "watcher"))
        watcher->FindData("ignore_durations", mIgnoreDurations);
    mSubmixes = SystemConfig("beatmatcher", "audio", "submixes");
    if (const DataArray* parser = SystemConfig("beatmatcher", "parser")) {
        parser->FindData("num_slots", mNumSlots);
        parser->FindData("player_slot", mPlayerSlot);
        parser->FindData("low_vocal_pitch", mLowVocalPitch);
        parser->FindData("high_vocal_pitch", mHighVocalPitch);
        mTrackMapping = parser->FindArray("track_mapping");
        mDrumStyleInstruments = parser->FindArray("drum_style_instruments");
        mVocalStyleInstruments = parser->FindArray("vocal_style_instruments");
    }
    mDifficulties.resize(mNumDifficulties);
    for (DifficultyInfo& difficulty : mDifficulties) difficulty.mGems.resize(mNumSlots);
    Reset();
}

SongParser::~SongParser() = default;

void SongParser::SetSectionBounds(int startTick, int endTick) {
    mBoundsStart = startTick;
    mBoundsEnd = endTick;
}

// ---- Choosing the tracks

void SongParser::ReadMidiFile(BinStream& stream, const char* fileName, const DataArray* songTracks) {
    mStream = &stream;
    mFileName = fileName;
    mDrumTrainer = strstr(fileName, "drum_trainer") != nullptr;
    std::vector<Symbol> trackNames;
    MidiTrackLister(trackNames, stream);
    mTempos = TempoLister(stream, fileName).mTempos;
    AnalyzeTrackList(trackNames, songTracks);
    mTrack = -1;
    mPass = Pass::kBeats;
    mPart = 0;
    StartPass();
}

// A name has one track. The parts are numbered in the order in which the song lists their instruments.
void SongParser::AnalyzeTrackList(const std::vector<Symbol>& trackNames, const DataArray* songTracks) {
    std::vector<PartInfo> candidates;
    for (auto name = trackNames.begin(); name != trackNames.end(); ++name) {
        if (std::find(trackNames.begin(), name, *name) != name) continue;
        if (const auto part = Candidate(*name, songTracks)) candidates.push_back(*part);
    }
    mParts.clear();
    for (const PartInfo& part : candidates)
        if (IsChosen(part, candidates) && mSink.UsePartTrack(part.mTrackName.Str())) mParts.push_back(part);
    std::stable_sort(mParts.begin(), mParts.end(), [=](const PartInfo& a, const PartInfo& b) {
        return PlaceIn(songTracks, a.mInstrument) < PlaceIn(songTracks, b.mInstrument);
    });
}

// "PART GUITAR EASY" is the part GUITAR with the suffix EASY; a harmony track's part is its whole name.
std::optional<PartInfo> SongParser::Candidate(Symbol trackName, const DataArray* songTracks) const {
    if (!IsInstrumentTrack(trackName.Str()) || !mTrackMapping) return std::nullopt;
    const bool harmony = StartsWith(trackName.Str(), kHarmonyTracknameStem);
    const String rest = trackName.Str() + (harmony ? 0 : strlen(kPartStem));
    const int blank = rest.find(' ');
    PartInfo part;
    part.mTrackName = trackName;
    part.mPart = blank == -1 ? rest.c_str() : rest.substr(0, blank).c_str();
    if (blank != -1) part.mSuffix = rest.c_str() + blank + 1;

    const DataArray* mapping = mTrackMapping->FindArray(part.mPart);
    if (!mapping) return std::nullopt;
    part.mInstrument = mapping->Sym(1);
    part.mType = InstrumentToTrackType(part.mInstrument);
    if (PlaceIn(songTracks, part.mInstrument) == -1) return std::nullopt;
    return part;
}

bool SongParser::MatchesSuffix(const PartInfo& part) const {
    return !mPartSuffix.Null() && !part.mSuffix.Null() && StartsWith(part.mSuffix.Str(), mPartSuffix.Str());
}

// The wanted version of a part, or the plain one where there is no such version.
bool SongParser::IsChosen(const PartInfo& part, const std::vector<PartInfo>& candidates) const {
    if (!part.mSuffix.Null()) return MatchesSuffix(part);
    return std::none_of(candidates.begin(), candidates.end(), [&](const PartInfo& other) {
        return other.mInstrument == part.mInstrument && MatchesSuffix(other);
    });
}

// ---- Passes

void SongParser::Poll() {
    if (!mMidiReader || !mMidiReader->ReadSomeEvents(kEventsPerPoll)) return;
    mFailed = mMidiReader->Failed() || !mTempoMap;
    mMidiReader.reset();
    if (!mFailed) AdvancePass();
}

void SongParser::AdvancePass() {
    if (mPass == Pass::kInstruments)
        ++mPart;
    else
        mPass = mPass == Pass::kBeats ? Pass::kOthers : Pass::kInstruments;
    if (mPass == Pass::kInstruments && mPart >= mParts.size()) {
        mPass = Pass::kDone;
        mStream = nullptr;
        return;
    }
    StartPass();
}

void SongParser::StartPass() {
    Reset();
    mPartRead = false;
    mStream->Seek(0, BinStream::kSeekBegin);
    mMidiReader = std::make_unique<MidiReader>(*mStream, *this, mFileName.c_str());
}

void SongParser::Reset() {
    for (DifficultyInfo& difficulty : mDifficulties) {
        std::fill(difficulty.mGems.begin(), difficulty.mGems.end(), GemInProgress());
        difficulty.mActivePlayers = 0;
        difficulty.mForcedHammerOn = difficulty.mForcedStrum = Window();
    }
    mEnergyStart = mSoloStart = mLastSoloEnd = mFillStart = mLastFillEnd = mRangeShiftStart = -1;
    mPlayerPhraseStarts.fill(-1);
    mFillLanes = 0;
    mReading = Reading::kNothing;
    mDrumStyle = false;
    mSung = {};
    mPendingLyric = {};
    mLastSung.reset();
}

void SongParser::SetMidiReader(MidiReader* reader) {
    MidiReceiver::SetMidiReader(reader);
    for (MidiReceiver* receiver : mReceivers) receiver->SetMidiReader(reader);
}

void SongParser::OnAcceptMaps(std::shared_ptr<TempoMap>, std::shared_ptr<MeasureMap> measureMap) {
    const auto tempoMap = std::make_shared<MultiTempoTempoMap>();
    for (const auto& [tick, microseconds] : mTempos) tempoMap->AddTempoInfoPoint(tick, microseconds);
    SetTheTempoMap(tempoMap.get());
    mTempoMap = tempoMap;
    mMeasureMap = std::move(measureMap);
}

// ---- Tracks

void SongParser::OnNewTrack(unsigned char track) {
    mMidiTrack = track;
    mTrackName = Symbol();
    mReading = Reading::kNothing;
    mIsHeard = track != 0 || mPass == Pass::kOthers;
}

bool SongParser::IsForThisPass(Symbol name) const {
    if (name == kBeatTrack) return mPass == Pass::kBeats;
    if (!IsInstrumentTrack(name.Str())) return mPass == Pass::kOthers;
    return mPass == Pass::kInstruments && !mPartRead && name == mParts[mPart].mTrackName;
}

// The first track, whose end brings the maps, is read in every pass, but heard in its own alone.
bool SongParser::OnTrackName(Symbol name) {
    mTrackName = name;
    mIsHeard = IsForThisPass(name);
    if (!mIsHeard) {
        if (mMidiTrack != 0) SkipCurrentTrack();
        return false;
    }
    if (mPass == Pass::kInstruments && name == mParts[mPart].mTrackName)
        StartInstrumentTrack(mParts[mPart]);
    else if (name == kBeatTrack && mPass == Pass::kBeats)
        mReading = Reading::kBeats;
    for (MidiReceiver* receiver : mReceivers) receiver->OnNewTrack(static_cast<unsigned char>(mTrack));
    return true;
}

void SongParser::StartInstrumentTrack(const PartInfo& part) {
    Reset();
    mPartRead = true;
    ++mTrack;
    mReading = Lists(mVocalStyleInstruments, part.mInstrument) ? Reading::kVocals : Reading::kInstrument;
    mDrumStyle = mDrumTrainer || Lists(mDrumStyleInstruments, part.mInstrument);
    mSink.AddTrack(mTrack, part.mTrackName, part.mInstrument, mDrumStyle);
}

void SongParser::OnEndOfTrack() {
    for (MidiReceiver* receiver : mReceivers) receiver->OnEndOfTrack();
}

void SongParser::OnAllTracksRead() {
    for (MidiReceiver* receiver : mReceivers) receiver->OnAllTracksRead();
}

// ---- Events

void SongParser::OnMidiMessage(int tick, unsigned char status, unsigned char data1, unsigned char data2) {
    const bool on = IsMidi(status, kMidiNoteOn), off = IsMidi(status, kMidiNoteOff);
    if (mReading == Reading::kVocals) {
        OnVocalMessage(tick, status, data1, data2);
    } else if (mReading == Reading::kInstrument && (on || off)) {
        OnInstrumentNote(tick, data1, on);
    } else if (mReading == Reading::kBeats && on && (data1 == kDownbeatNote || data1 == kBeatNote)) {
        mSink.AddBeat(tick, data1 == kDownbeatNote);
    }
    if (!mIsHeard) return;
    for (MidiReceiver* receiver : mReceivers) receiver->OnMidiMessage(tick, status, data1, data2);
}

void SongParser::OnText(int tick, const char* text, unsigned char type) {
    text = SkipSpace(text);
    const bool playable = mReading == Reading::kInstrument || mReading == Reading::kVocals;
    if (type == kMidiTrackName) {
        if (!mTrackName.Null() || !OnTrackName(text)) return; // only the first name counts
    } else if (playable && *text == '[') {
        OnCommand(tick, text + 1);
    } else if (playable && InBounds(tick)) {
        OnLyric(tick, text);
    }
    if (!mIsHeard) return;
    for (MidiReceiver* receiver : mReceivers) receiver->OnText(tick, text, type);
}

void SongParser::OnLyric(int tick, const char* text) {
    mSink.AddLyricEvent(mTrack, tick, text);
    if (mReading != Reading::kVocals) return;
    const Lyric lyric = {text, tick};
    StartSungNote(tick, 0, &lyric);
}

// Commands stand in brackets; those that this parser does not know are for others.
void SongParser::OnCommand(int tick, const char* command) {
    static constexpr struct {
        const char* mName;
        void (SongParser::*mRun)(int tick, const char* arguments);
    } kCommands[] = {{"mix ", &SongParser::OnMix}, {"range_shift", &SongParser::OnRangeShift}};
    for (const auto& entry : kCommands)
        if (StartsWith(command, entry.mName)) return (this->*entry.mRun)(tick, command + strlen(entry.mName));
}

// "DIFFICULTY NAME]", where the name may be followed by numbers.
void SongParser::OnMix(int tick, const char* text) {
    const int difficulty = ConsumeNumber(text);
    if (difficulty >= mNumDifficulties || !*text) return Error("a mix needs a difficulty and a name", tick);
    const String mix = String(text + 1).substr(0, strcspn(text + 1, "]"));
    const String name = mix.substr(0, strcspn(mix.c_str(), " "));
    if (!mSubmixes || name.empty() || !mSubmixes->FindArray(Symbol(name.c_str())))
        return Error("unknown mix", tick);
    mSink.AddMix(mTrack, tick, difficulty, mix.c_str());
}

void SongParser::OnRangeShift(int tick, const char* text) {
    if (*text == ']') return mSink.AddRangeShift(tick, 1.0f);
    if (*text) ++text;
    mSink.AddRangeShift(tick, ConsumeFloat(text));
}

float SongParser::Ms(int tick) const { return mTempoMap->TickToTime(static_cast<float>(tick)); }

// ---- The names of a chart's tracks

MidiTrackLister::MidiTrackLister(std::vector<Symbol>& names, BinStream& stream) : mNames(names) {
    MidiReader(stream, *this, "").ReadAllTracks();
}

void MidiTrackLister::OnText(int, const char* text, unsigned char type) {
    if (type != kMidiTrackName) return;
    mNames.push_back(SkipSpace(text));
    SkipCurrentTrack();
}
