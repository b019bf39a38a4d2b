#pragma once
// Feeds the MIDI event parsers from the song's chart while it loads and polls them while the song runs. One
// manager lives as long as the song's conductor; it creates the parsers that the configuration lists.

#include "beatmatch/MidiParser.h"
#include "beatmatch/MidiReader.h"

#include <array>
#include <vector>

class SongData;

class MidiParserMgr : public MidiReceiver {
public:
    explicit MidiParserMgr(SongData* songData);
    ~MidiParserMgr() override;

    void FinishLoad() { mLoaded = true; }
    void Poll();
    void Reset(int tick); // after a jump in song time
    void Reset();         // back to the first events

    MidiParser* GetParser(Symbol name) const; // null when there is none
    DataEventList* GetEventsList() const; // the song's sections and other markers; null without their parser

private:
    void OnNewTrack(unsigned char track) override;
    void OnEndOfTrack() override;
    void OnAllTracksRead() override {}
    void OnMidiMessage(int tick, unsigned char status, unsigned char data1, unsigned char data2) override;
    void OnText(int tick, const char* text, unsigned char type) override;
    bool CreateNote(int tick, unsigned char status, int note, int& startTick);
    void DropTrack();
    void ResetParsers(float beat);
    template <class Call> void ForParsersOfTrack(Call call) const;

    static constexpr int kNumNotes = 128;
    std::array<int, kNumNotes> mNoteOns; // ticks, -1 for notes that do not sound
    std::vector<MidiParser::VocalEvent> mTexts;
    SongData* mSongData;
    bool mLoaded = false;
    Symbol mTrackName; // empty outside a named track
};

extern MidiParserMgr* TheMidiParserMgr;
