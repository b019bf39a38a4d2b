#pragma once
// A song as it is written down: the text form under data/songs, read into bars of tokens. Nothing is played
// yet; Arrangement turns a score into timed notes. data/songs/README.md explains the form to those who write
// songs.

#include "tools/song/Text.h"

#include <map>

namespace song {

// A bar is divided into this many units, which the usual numbers of steps divide without rest.
constexpr int kBarUnits = 20160;

enum Mark : unsigned {
    kAccent = 1,  // ! struck hard
    kMuted = 2,   // _ damped with the palm
    kLegato = 4,  // ' hammered on or pulled off, not picked
    kVibrato = 8, // ~
    kBend = 16,   // ^ bent up from a tone below
    kSoft = 32,   // , played softly
};

struct Token {
    int start = 0, length = 0; // in units of its bar
    std::string text;          // "." at a bar's start goes on with the note before the bar
    unsigned marks = 0;
    int line = 0; // of the file, as everywhere below
};

using Bar = std::vector<Token>;

struct DrumBar {
    struct Row {
        std::string piece;
        std::string steps; // x normal, X hard, o soft, anything else nothing
        int line = 0;
    };
    std::vector<Row> rows;
};

struct Metre {
    int numerator = 4, denominator = 4;
    std::vector<int> groups = {1, 1, 1, 1}; // beats as felt, in units of the denominator

    int Ticks() const { return numerator * 1920 / denominator; }
};

struct Melody {
    std::vector<Bar> bars;
    std::string lyrics;
    int line = 0;
};

// "energy guitar bass 1-2", "fill 8.3", "easy guitar 1-2 | g . r . |": something said about bars of a
// section.
struct Remark {
    std::vector<std::string> parts;
    int first = 1, last = 1; // bars of the section, from 1
    int beat = 1;            // where in the first bar it starts, from 1
    std::vector<Bar> bars;
    int line = 0;
};

struct Section {
    std::string name;
    int line = 0;
    double tempo = 0, tempoEnd = 0; // 0 = as before
    Metre metre;
    std::vector<Bar> chords;
    std::map<std::string, std::vector<Bar>> parts; // bass, guitar, keys ...: repeated to fill the section
    std::vector<DrumBar> drums;
    std::map<std::string, std::vector<Melody>> voices; // lead, high, low
    std::string tambourine;                            // steps as in a drum row, for every bar
    std::map<std::string, std::vector<Remark>> remarks;

    int Bars() const { return int(chords.size()); }
};

struct Score {
    std::string fileName;
    std::string shortName;                     // the folder's name
    std::map<std::string, std::string> header; // title, artist, ...
    std::map<std::string, std::string> sounds; // part -> preset and settings
    std::map<std::string, int> lines;          // of the header, and of the sounds as "sound guitar"
    std::vector<Section> sections;

    std::string Header(const std::string& key, const std::string& otherwise = "") const;
    double Number(const std::string& key, double otherwise) const;
    int LineOf(const std::string& key) const;
    [[noreturn]] void Refuse(int line, const std::string& what) const;
};

Score ParseScore(std::string_view text, std::string_view fileName);
Score ReadScore(const std::string& fileName);

// Bars written inline: "| e2 . g2 - | (a2 b2) . . . |".
std::vector<Bar> ParseBars(std::string_view text);

} // namespace song
