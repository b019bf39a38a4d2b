#include "tools/song/Thinning.h"

#include <algorithm>
#include <numeric>
#include <set>

namespace song {

namespace {

constexpr size_t kStretchNotes = 4; // fewer cannot be shared out between four difficulties
constexpr double kRest = 2;         // seconds after a note that count as its own

struct Stretch {
    size_t notes = 0;
    double seconds = 0;
    int strongest = kAnywhere;
    int room = 0;
};

// Whole bars of one section, as many as hold the notes that a stretch needs: for each note, its stretch's
// place in the list.
std::vector<size_t> Divide(const Arrangement& song, const std::vector<Candidate>& played,
                           std::vector<Stretch>& stretches) {
    std::vector<size_t> places;
    int bar = -1, section = -1;
    for (size_t i = 0; i < played.size(); ++i) {
        const Candidate& note = played[i];
        const int itsBar = BarAt(song, note.tick).tick, itsSection = SectionAt(song, note.tick);
        const bool full = itsBar != bar && !stretches.empty() && stretches.back().notes >= kStretchNotes;
        if (stretches.empty() || full || itsSection != section) stretches.emplace_back();
        ++stretches.back().notes;
        stretches.back().strongest = std::max(stretches.back().strongest, StrengthAt(song, note.tick));
        const double start = song.clock.Seconds(note.tick);
        const double next = i + 1 < played.size() ? song.clock.Seconds(played[i + 1].tick) : start + kRest;
        stretches.back().seconds += std::min(next - start, kRest);
        places.push_back(stretches.size() - 1);
        bar = itsBar;
        section = itsSection;
    }
    return places;
}

} // namespace

const Arrangement::BarLine& BarAt(const Arrangement& song, int tick) {
    auto after = std::upper_bound(song.bars.begin(), song.bars.end(), tick,
                                  [](int t, const Arrangement::BarLine& bar) { return t < bar.tick; });
    return after == song.bars.begin() ? *after : *std::prev(after);
}

int SectionAt(const Arrangement& song, int tick) {
    return int(std::count_if(song.sections.begin(), song.sections.end(),
                             [&](const Arrangement::Mark& section) { return section.tick <= tick; })) -
           1;
}

int StrengthAt(const Arrangement& song, int tick) {
    const Arrangement::BarLine& bar = BarAt(song, tick);
    const int unit = 1920 / bar.metre.denominator;
    int beat = bar.tick;
    if (tick == beat) return kBarStart;
    for (int group : bar.metre.groups) {
        const int length = group * unit;
        if (tick == beat) return kBeat;
        if (tick == beat + 240 && length == 720)
            return kMidBeat; // of three eighths, the last is the stronger
        if (tick < beat + length) return (tick - beat) % 240 == 0 ? kHalfBeat : kAnywhere;
        beat += length;
    }
    return kAnywhere;
}

std::vector<size_t> Thin(const Arrangement& song, const std::vector<Candidate>& played, const Ease& ease) {
    std::vector<Stretch> stretches;
    const std::vector<size_t> places = Divide(song, played, stretches);
    for (Stretch& stretch : stretches)
        stretch.room = std::max(
            {int(ease.share * double(stretch.notes) + 0.25), int(ease.pace * stretch.seconds + 0.5), 1});

    std::vector<size_t> order(played.size()), stay;
    std::iota(order.begin(), order.end(), 0);
    std::stable_sort(order.begin(), order.end(),
                     [&](size_t a, size_t b) { return played[a].weight > played[b].weight; });
    std::set<int> kept; // ticks
    const auto apart = [&](int from, int to) {
        return to - from >= ease.ticks && song.clock.Seconds(to) - song.clock.Seconds(from) >= ease.seconds;
    };
    for (size_t i : order) {
        const int tick = played[i].tick;
        Stretch& stretch = stretches[places[i]];
        if (stretch.room == 0 || StrengthAt(song, tick) < std::min<int>(ease.weakest, stretch.strongest))
            continue;
        const auto next = kept.lower_bound(tick);
        if (next != kept.end() && !apart(tick, *next)) continue;
        if (next != kept.begin() && !apart(*std::prev(next), tick)) continue;
        kept.insert(tick);
        stay.push_back(i);
        --stretch.room;
    }
    std::sort(stay.begin(), stay.end());
    return stay;
}

} // namespace song
