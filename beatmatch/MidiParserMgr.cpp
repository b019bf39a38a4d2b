#include "beatmatch/MidiParserMgr.h"

#include "beatmatch/SongData.h"
#include "beatmatch/SongParser.h"
#include "beatmatch/TimeConversion.h"
#include "core/Config.h"
#include "core/DataFile.h"
#include "core/Dir.h"
#include "core/MakeString.h"
#include "core/MemMgr.h"

#include <algorithm>
#include <cstring>

MidiParserMgr* TheMidiParserMgr = nullptr;

MidiParserMgr::MidiParserMgr(SongData* songData) : mSongData(songData) {
    TheMidiParserMgr = this;
    mNoteOns.fill(-1);
    MidiParser::Init();
    if (DataArray* parsers = SystemConfig("beatmatcher", "midi_parsers"))
        parsers->ExecuteScript(1, ObjectDir::sMainDir, nullptr, 0);
}

MidiParserMgr::~MidiParserMgr() {
    MidiParser::ClearManagedParsers();
    if (TheMidiParserMgr == this) TheMidiParserMgr = nullptr;
}

// Of a song in harmonies, only those tracks are read: the first is the lead singer's then.
template <class Call> void MidiParserMgr::ForParsersOfTrack(Call call) const {
    static const Symbol kLead("PART VOCALS"), kLeadInHarmony(kDefaultHarmonyTrackname);
    const Symbol alias = mTrackName == kLeadInHarmony ? kLead : mTrackName;
    for (MidiParser* parser : MidiParser::Parsers())
        if (parser->TrackName() == mTrackName || parser->TrackName() == alias) call(parser);
}

// ---- Reading the chart

void MidiParserMgr::DropTrack() {
    mNoteOns.fill(-1);
    mTexts = std::vector<MidiParser::VocalEvent>(); // gives the memory back
    mTrackName = Symbol();
}

void MidiParserMgr::OnNewTrack(unsigned char) {
    constexpr int kUsualTexts = 1200;
    DropTrack();
    MemDoTempAllocations temporary;
    mTexts.reserve(kUsualTexts);
}

// "[words]" becomes an array of the words. A chart is outside input: its text is data and runs nothing.
void MidiParserMgr::OnText(int tick, const char* text, unsigned char type) {
    if (type == kMidiTrackName) mTrackName = text;
    if (type != kMidiText && type != kMidiLyric) return;
    MemDoTempAllocations temporary;
    if (*text != '[') {
        mTexts.push_back({text, tick});
        return;
    }
    const String words = String(text + 1).substr(0, strcspn(text + 1, "]"));
    DataArray* array = DataReadString(words.c_str(), ScriptTrust::kOutside);
    if (!array) return Error("a text that is no plain data", tick);
    mTexts.push_back({DataNode::Adopt(array), tick});
}

void MidiParserMgr::OnMidiMessage(int tick, unsigned char status, unsigned char data1, unsigned char) {
    int startTick;
    if (!CreateNote(tick, status, data1, startTick)) return;
    ForParsersOfTrack([&](MidiParser* parser) { parser->ParseNote(startTick, tick, data1); });
}

// True when the message ends a note, with the tick at which that began.
bool MidiParserMgr::CreateNote(int tick, unsigned char status, int note, int& startTick) {
    int& noteOn = mNoteOns[note];
    if (IsMidi(status, kMidiNoteOn)) {
        if (noteOn == -1)
            noteOn = tick;
        else
            Error(MakeString("Double note-on (%d)", note), tick);
        return false;
    }
    if (!IsMidi(status, kMidiNoteOff)) return false;
    if (noteOn == -1) {
        Error(MakeString("Double note-off (%d)", note), tick);
        return false;
    }
    startTick = std::exchange(noteOn, -1);
    return true;
}

void MidiParserMgr::OnEndOfTrack() {
    if (mTrackName.Null()) return;
    const int track = mSongData->TrackNamed(mTrackName);
    const GameGemList* gems =
        track == -1 ? nullptr : mSongData->GetGemListByDiff(mSongData->GetNumDifficulties() - 1, track);
    ForParsersOfTrack([&](MidiParser* parser) { parser->ParseAll(gems, mTexts); });
    DropTrack();
}

// ---- Playing

// A message may create or delete parsers.
void MidiParserMgr::Poll() {
    for (size_t i = 0; i < MidiParser::Parsers().size(); ++i) MidiParser::Parsers()[i]->Poll();
}

void MidiParserMgr::ResetParsers(float beat) {
    if (!mLoaded) return;
    for (MidiParser* parser : MidiParser::Parsers()) parser->Reset(beat);
}

void MidiParserMgr::Reset(int tick) { ResetParsers(TickToBeat(tick)); }
void MidiParserMgr::Reset() { ResetParsers(-2e30f); }

MidiParser* MidiParserMgr::GetParser(Symbol name) const {
    for (MidiParser* parser : MidiParser::Parsers())
        if (name == parser->Name()) return parser;
    return nullptr;
}

DataEventList* MidiParserMgr::GetEventsList() const {
    MidiParser* parser = GetParser("events_parser");
    return parser ? parser->Events() : nullptr;
}
