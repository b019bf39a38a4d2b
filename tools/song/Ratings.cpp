#include "tools/song/Ratings.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstdio>

namespace song {

namespace {

constexpr double kRest = 2;         // seconds without a note, after which a part rests
constexpr double kRush = 6;         // seconds of the busiest stretch
constexpr double kStep = 0.9;       // of its notes is the most that the next easier difficulty may have
constexpr size_t kEnoughNotes = 12; // for four difficulties to differ at all
constexpr const char* kNames[kDifficulties] = {"easy", "medium", "hard", "expert"};

using Times = std::vector<double>; // of the notes, in seconds

double Playing(const Times& notes) {
    double seconds = 1;
    for (size_t i = 1; i < notes.size(); ++i) seconds += std::min(notes[i] - notes[i - 1], kRest);
    return seconds;
}

double Busiest(const Times& notes) {
    size_t most = 0;
    for (size_t first = 0, last = 0; last < notes.size(); ++last) {
        while (notes[last] - notes[first] > kRush) ++first;
        most = std::max(most, last - first + 1);
    }
    return double(most) / kRush;
}

// Half of what makes a part hard is its usual pace, half its busiest stretch.
int Rank(const Times& notes, double rankOfOneNote) {
    const double pace = double(notes.size()) / Playing(notes);
    return std::max(int(std::lround(rankOfOneNote * (pace + Busiest(notes)) / 2)), 1);
}

Rating RateInstrument(const Arrangement& song, const std::string& name, const GemsByDifficulty& gems) {
    Times times;
    for (const Gem& gem : gems.back()) // a drummer's limbs each have work of their own
        times.insert(times.end(), name == "drum" ? size_t(std::popcount(gem.lanes)) : 1,
                     song.clock.Seconds(gem.tick));
    const double rankOfOneNote = name == "drum" ? 30 : name == "bass" ? 44 : 52;
    Rating rating{name, {}, Playing(times), Rank(times, rankOfOneNote)};
    for (size_t i = 0; i < gems.size(); ++i) rating.notes[i] = gems[i].size();
    return rating;
}

// A wide melody is harder than one on a few notes.
Rating RateSinger(const Arrangement& song) {
    Times times;
    int low = 127, high = 0;
    for (const SungNote& note : song.voices.at("lead").notes) {
        times.push_back(song.clock.Seconds(note.tick));
        if (note.spoken) continue;
        low = std::min(low, note.pitch);
        high = std::max(high, note.pitch);
    }
    Rating rating{"vocals", {}, Playing(times), Rank(times, 55) + 4 * std::max(high - low, 0)};
    rating.notes.fill(times.size());
    return rating;
}

} // namespace

std::vector<Rating> Rate(const Arrangement& song) {
    std::vector<Rating> ratings;
    if (!song.drums.empty()) ratings.push_back(RateInstrument(song, "drum", ChartDrums(song)));
    for (const std::string part : {"bass", "guitar"})
        if (song.parts.contains(part))
            ratings.push_back(RateInstrument(song, part, ChartStrings(song, part)));
    if (song.voices.contains("lead")) ratings.push_back(RateSinger(song));
    std::erase_if(ratings, [](const Rating& rating) { return rating.notes.back() == 0; });
    return ratings;
}

void CheckSteps(const std::vector<Rating>& ratings, const std::string& fileName) {
    for (const Rating& rating : ratings) {
        if (rating.part == "vocals") continue;
        for (size_t i = 1; i < kDifficulties; ++i) {
            const size_t easier = rating.notes[i - 1], harder = rating.notes[i];
            if (harder < kEnoughNotes || double(easier) <= kStep * double(harder)) continue;
            throw ScoreError(fileName + ": " + rating.part + " has " + std::to_string(easier) + " notes on " +
                             kNames[i - 1] + " and " + std::to_string(harder) + " on " + kNames[i] +
                             ", which is no step: write fewer in lines that begin with \"" + kNames[i - 1] +
                             "\"");
        }
    }
}

// A band mate who plays nothing fails long before the middle of a song, and ends it if nobody can help.
void CheckEnergy(const Arrangement& song, const std::string& fileName) {
    constexpr double kInTime = 0.4; // of the song
    std::map<std::string, std::vector<Span>> phrases = song.energy;
    if (song.voices.contains("lead"))
        for (const VocalPhrase& phrase : song.voices.at("lead").phrases)
            if (phrase.energy) phrases["vocals"].push_back(phrase);
    const double whole = song.clock.Seconds(song.end);
    for (const auto& [part, spans] : phrases) {
        if (spans.empty()) continue;
        const double first = song.clock.Seconds(std::ranges::min(spans, {}, &Span::end).end);
        if (first <= kInTime * whole) continue;
        throw ScoreError(fileName + ": " + part + " gets its first energy after " +
                         std::to_string(std::lround(first)) + " of " + std::to_string(std::lround(whole)) +
                         " seconds, too late to bring anybody back: mark an earlier phrase");
    }
}

std::string RatingTable(const std::vector<Rating>& ratings) {
    std::string table = "  notes a second   easy medium   hard expert   rank\n";
    for (const Rating& rating : ratings) {
        char line[80];
        const auto pace = [&](size_t i) { return double(rating.notes[i]) / rating.seconds; };
        std::snprintf(line, sizeof line, "  %-14s %6.2f %6.2f %6.2f %6.2f %6d\n", rating.part.c_str(),
                      pace(0), pace(1), pace(2), pace(3), rating.rank);
        table += line;
    }
    return table;
}

} // namespace song
