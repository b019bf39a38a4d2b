// falwen_trainer OUT BEATS: writes the chart of the drum trainer, and a few silent seconds for its sound,
// from patterns of 16 steps a bar of four quarters:
//
//     beat rock                  its name
//       bpm 90                   the tempo that it begins with
//       time 3 4                 its metre, in quarters; 4 4 when left out
//       speed 10                 how fast its notes come down the road
//       tom                      or "disco": what the pads sound like
//       fill 2.3                 from bar 2, beat 3, to the end
//       kick  x---x---x---x---   a row for each drum: kick snare hat tom ride crash
//
// Steps are those of the songs' patterns (data/songs/README.md): hard hits are notes like others, soft ones
// none.
//
// The game copies the chosen beat from the second track into the first, which therefore holds spare notes,
// far away. This is a program of its own so that a change here has no song recorded again.
#include "synth/MoggWriter.h"
#include "tools/song/MidiFile.h"
#include "tools/song/Text.h"

#include <algorithm>
#include <cstdio>
#include <functional>
#include <map>
#include <sstream>
#include <stdexcept>
#include <vector>

namespace {

constexpr int kQuarter = 480, kStep = kQuarter / 4;

struct Note {
    int step, lane;
};

struct Beat {
    std::string name;
    int quarters = 4; // a bar
    int steps = 0;    // in all
    int fillStep = -1;
    std::vector<std::string> settings; // events of the chart
    std::vector<Note> notes;

    int StepsABar() const { return 4 * quarters; }
    int Ticks() const { return steps * kStep; }
};

[[noreturn]] void Refuse(const Beat& beat, const std::string& why) {
    throw std::runtime_error("the beat " + beat.name + ": " + why);
}

int LaneOf(const std::string& drum) {
    static const std::map<std::string, int> kLanes = {{"kick", 0}, {"snare", 1}, {"hat", 2},
                                                      {"tom", 3},  {"ride", 3},  {"crash", 4}};
    const auto found = kLanes.find(drum);
    return found == kLanes.end() ? -1 : found->second;
}

void ReadRow(Beat& beat, int lane, const std::string& steps) {
    if (beat.steps != 0 && beat.steps != int(steps.size())) Refuse(beat, "its rows differ in length");
    if (const size_t slip = steps.find_first_not_of("xXo-"); slip != steps.npos)
        Refuse(beat, std::string("a step is x, X, o or -, not ") + steps[slip]);
    beat.steps = int(steps.size());
    for (int i = 0; i < beat.steps; ++i)
        if (steps[size_t(i)] == 'x' || steps[size_t(i)] == 'X') beat.notes.push_back({i, lane});
}

void ReadLine(Beat& beat, const std::string& word, std::istringstream& values) {
    const auto number = [&] {
        int value = 0;
        if (!(values >> value) || value <= 0) Refuse(beat, word + " needs a number above 0");
        return value;
    };
    const auto set = [&](const std::string& event) { beat.settings.push_back("[" + event + "]"); };
    const std::map<std::string, std::function<void()>> settings = {
        {"bpm", [&] { set("bpm " + std::to_string(number())); }},
        {"speed", [&] { set("drum_trainer_track_speed " + std::to_string(number()) + ".0"); }},
        {"tom", [&] { set("tom_beat"); }},
        {"disco", [&] { set("disco_beat"); }},
        {"time",
         [&] {
             beat.quarters = number();
             if (number() != 4) Refuse(beat, "its bars must have whole quarters");
             set("time_signature " + std::to_string(beat.quarters) + " 4");
         }},
        {"fill",
         [&] {
             const int bar = number();
             char point;
             const int quarter = values >> point ? number() : 1;
             beat.fillStep = (bar - 1) * beat.StepsABar() + (quarter - 1) * 4;
         }},
    };
    // A drum begins a row of steps; "tom" alone is a setting.
    std::string steps;
    if (const int lane = LaneOf(word); lane >= 0 && values >> steps) return ReadRow(beat, lane, steps);
    const auto setting = settings.find(word);
    if (setting == settings.end()) Refuse(beat, "what is " + word + "?");
    setting->second();
}

void Check(const Beat& beat) {
    if (beat.notes.empty()) Refuse(beat, "nobody plays");
    if (beat.steps % beat.StepsABar() != 0) Refuse(beat, "it has half a bar");
    if (beat.fillStep == 0 || beat.fillStep >= beat.steps) Refuse(beat, "its fill begins outside");
}

std::vector<Beat> ReadBeats(const std::string& fileName) {
    std::istringstream file(song::ReadTextFile(fileName));
    std::vector<Beat> beats;
    for (std::string row; std::getline(file, row);) {
        std::istringstream words(row);
        std::string word;
        if (!(words >> word) || word[0] == '#') continue;
        if (word == "beat") {
            beats.emplace_back();
            words >> beats.back().name;
        } else {
            if (beats.empty()) throw std::runtime_error(fileName + ": a beat begins with its name");
            ReadLine(beats.back(), word, words);
        }
    }
    for (const Beat& beat : beats) Check(beat);
    return beats;
}

// ---- The chart

constexpr int kFarAway = 1000000; // ticks: no practice gets there
constexpr int kPassesAhead = 4;   // that the game copies at once

void AddNote(song::MidiTrack& track, int tick, int lane) {
    constexpr int kNoteOfEasy = 60, kOctave = 12, kDifficulties = 4;
    for (int difficulty = 0; difficulty < kDifficulties; ++difficulty)
        track.Note(tick, kStep / 2, kNoteOfEasy + kOctave * difficulty + lane);
}

std::vector<song::MidiTrack> WriteChart(const std::vector<Beat>& beats) {
    song::MidiTrack tempo("drum_trainer"), pulse("BEAT"), events("EVENTS"), played("PART DRUMS"),
        authored("PART BASS");
    constexpr int kMicrosecondsABeat = 500000;
    tempo.Tempo(0, kMicrosecondsABeat);
    tempo.TimeSignature(0, 4, 4);
    int tick = 4 * kQuarter;
    size_t mostNotes = 0;
    for (const Beat& beat : beats) {
        events.Text(tick, "[start_drum_trainer_beat " + beat.name + "]");
        for (const std::string& setting : beat.settings) events.Text(tick + 1, setting);
        if (beat.fillStep > 0) {
            events.Text(tick + beat.fillStep * kStep, "[start_drum_trainer_fill]");
            events.Text(tick + beat.Ticks() - 1, "[end_drum_trainer_fill]");
        }
        events.Text(tick + beat.Ticks(), "[end_drum_trainer_beat]");
        for (const Note& note : beat.notes) AddNote(authored, tick + note.step * kStep, note.lane);
        mostNotes = std::max(mostNotes, beat.notes.size());
        tick += beat.Ticks() + 4 * kQuarter; // a bar apart
    }
    int spare = kFarAway;
    for (size_t i = 0; i <= kPassesAhead * mostNotes; ++i, spare += kStep) AddNote(played, spare, 1);
    const int end = spare + 4 * kQuarter;
    for (int beat = 0; beat <= end; beat += kQuarter)
        pulse.Note(beat, kStep / 2, beat % (4 * kQuarter) ? 13 : 12);
    events.Text(end, "[end]");
    return {tempo, pulse, events, played, authored};
}

} // namespace

int main(int count, char** arguments) {
    if (count != 3) {
        std::fputs("falwen_trainer OUT BEATS\n", stderr);
        return 2;
    }
    try {
        constexpr int kRate = 48000, kChannels = 5, kSeconds = 2;
        const std::string path = std::string(arguments[1]) + "/drum_trainer/drum_trainer";
        const std::vector<std::vector<float>> silence(kChannels, std::vector<float>(kRate * kSeconds));
        song::WriteFile(path + ".mogg", MakeMogg(silence, kRate));
        song::WriteFile(path + ".mid", song::MidiFile(WriteChart(ReadBeats(arguments[2]))));
    } catch (const std::exception& error) {
        std::fprintf(stderr, "%s\n", error.what());
        return 1;
    }
    return 0;
}
