#include "tools/song/Lanes.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <map>
#include <set>

namespace song {

namespace {

using Map = std::map<int, int>; // pitch to slot, both ascending

struct Stretch {
    size_t first, last;
    std::set<int> pitches;
    bool fresh;
};

// Cuts the notes into stretches with no more different pitches than slots, at bar lines where that is
// possible.
std::vector<Stretch> Cut(const std::vector<LanePlace>& notes, int slots) {
    std::vector<Stretch> stretches;
    for (size_t start = 0; start < notes.size();) {
        size_t end = start;
        std::set<int> bar;
        while (end < notes.size() && notes[end].bar == notes[start].bar) bar.insert(notes[end++].pitch);
        std::set<int> together = bar;
        if (!stretches.empty())
            together.insert(stretches.back().pitches.begin(), stretches.back().pitches.end());

        if (!stretches.empty() && !notes[start].fresh && int(together.size()) <= slots) {
            stretches.back().last = end;
            stretches.back().pitches = together;
        } else if (int(bar.size()) <= slots) {
            stretches.push_back({start, end, bar, notes[start].fresh});
        } else {
            stretches.push_back({start, start, {}, notes[start].fresh});
            for (size_t i = start; i < end; ++i) {
                const bool full = int(stretches.back().pitches.size()) == slots;
                if (full && !stretches.back().pitches.count(notes[i].pitch))
                    stretches.push_back({i, i, {}, false});
                stretches.back().pitches.insert(notes[i].pitch);
                stretches.back().last = i + 1;
            }
        }
        start = end;
    }
    return stretches;
}

double Cost(const Map& map, const Map& before, int lastPitch, int firstPitch) {
    double cost = 0;
    const std::pair<const int, int>* previous = nullptr;
    for (const auto& entry : map) {
        cost += 0.1 * entry.second;
        if (const auto kept = before.find(entry.first); kept != before.end())
            cost += 3 * std::abs(kept->second - entry.second);
        if (previous) {
            const double wide = std::min(1 + (entry.first - previous->first) / 5.0, 3.0);
            cost += 0.5 * std::abs(entry.second - previous->second - wide);
        }
        previous = &entry;
    }
    if (!before.empty()) {
        const int moved = map.at(firstPitch) - before.at(lastPitch);
        const int rises = (firstPitch > lastPitch) - (firstPitch < lastPitch);
        if ((moved > 0) - (moved < 0) != rises) cost += 4;
    }
    return cost;
}

// Tries every ascending choice of slots for the stretch's pitches.
Map BestMap(const Stretch& stretch, int slots, const Map& before, int lastPitch, int firstPitch) {
    Map best;
    double bestCost = 1e9;
    const int count = int(stretch.pitches.size());
    for (unsigned choice = 0; choice < 1u << slots; ++choice) {
        if (std::popcount(choice) != count) continue;
        Map map;
        int slot = 0;
        for (int pitch : stretch.pitches) {
            while (!(choice >> slot & 1)) ++slot;
            map[pitch] = slot++;
        }
        const double cost = Cost(map, before, lastPitch, firstPitch);
        if (cost >= bestCost) continue;
        bestCost = cost;
        best = map;
    }
    return best;
}

} // namespace

std::vector<int> ChooseLanes(const std::vector<LanePlace>& notes, int slots) {
    std::vector<int> lanes;
    Map before;
    for (const Stretch& stretch : Cut(notes, slots)) {
        if (stretch.fresh) before.clear();
        const int lastPitch = stretch.first ? notes[stretch.first - 1].pitch : 0;
        before = BestMap(stretch, slots, before, lastPitch, notes[stretch.first].pitch);
        for (size_t i = stretch.first; i < stretch.last; ++i) lanes.push_back(before.at(notes[i].pitch));
    }
    return lanes;
}

} // namespace song
