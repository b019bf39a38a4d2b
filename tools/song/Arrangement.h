#pragma once
// A song as it is played: every note of every part at its tick, 480 ticks a quarter note. The audio and the
// chart are both made from this, which is why they always agree.

#include "tools/song/Score.h"
#include "tools/song/Theory.h"

#include <array>

namespace song {

// Ticks to seconds through the song's tempo changes, with the same whole microseconds that the chart stores.
class Clock {
public:
    struct Change {
        int tick;
        int microseconds; // a quarter note
        double seconds;
    };

    void Add(int tick, double beatsPerMinute);
    double Seconds(double tick) const;
    const std::vector<Change>& Changes() const { return mChanges; }

private:
    std::vector<Change> mChanges;
};

enum class Drum {
    Kick,
    Snare,
    Rim,
    Hat,
    OpenHat,
    Ride,
    Bell,
    Crash,
    Crash2,
    Tom1,
    Tom2,
    Tom3,
    Stick,
    Clap,
    Count
};
Drum ParseDrum(const std::string& name);

struct DrumHit {
    int tick;
    Drum drum;
    float velocity; // 0 to 1
};

struct Note {
    int tick, ticks;
    std::vector<int> pitches;
    float velocity = 0.8f;
    unsigned marks = 0;
    bool chord = false;
    bool dead = false; // muted strings, struck without a pitch

    int End() const { return tick + ticks; }
};

struct SungNote {
    int tick, ticks;
    int pitch;
    std::string syllable; // as shown; "+" slides on from the note before
    std::string word;     // the whole word in lower case, for its pronunciation
    int part = 0;         // which syllable of the word
    bool spoken = false;
    int line = 0; // of the song's text

    int End() const { return tick + ticks; }
    bool Slides() const { return syllable == "+"; }
};

struct Span {
    int tick, end;

    bool Contains(int at) const { return at >= tick && at < end; }
};

bool Contains(const std::vector<Span>& spans, int tick);

struct VocalPhrase : Span {
    bool energy;
};

struct Voice {
    std::vector<SungNote> notes;
    std::vector<VocalPhrase> phrases;
};

struct Override {
    std::string part;
    int difficulty;
    Span span;
    std::vector<std::pair<int, std::string>> gems; // tick and lane letters
};

struct Arrangement {
    struct BarLine {
        int tick;
        Metre metre;
    };
    struct Mark {
        int tick;
        std::string text;
    };

    Clock clock;
    std::vector<BarLine> bars;
    std::vector<Mark> sections, stage;
    int end = 0;

    std::map<std::string, std::vector<Note>> parts;
    std::vector<DrumHit> drums;
    std::map<std::string, Voice> voices; // lead, high, low
    std::vector<int> tambourine;
    std::vector<Span> tambourinePhrases;

    std::map<std::string, std::vector<Span>> energy, solos; // by part
    std::vector<Span> fills;
    std::array<std::map<std::string, std::vector<Span>>, 2> turns; // what each of two players has, by part
    std::vector<int> ranges;    // from where the singers' window shows other pitches
    std::vector<Span> audience; // where the audience sings along
    Span ending = {0, 0}; // the free part of the big ending; empty when there is none
    std::vector<Override> overrides;
};

Arrangement Arrange(const Score& score);

} // namespace song
