#include "tools/song/Chart.h"

#include "tools/song/Lanes.h"
#include "tools/song/Thinning.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <map>
#include <numeric>

namespace song {

namespace {

// How a difficulty differs from what is played.
struct Difficulty {
    Ease strings, drums;
    int lanes;
    bool chords, hammers;
};

constexpr std::array<Difficulty, kDifficulties> kEase = {{
    {{0.55, 0.6, 0.60, 0, kBeat}, {0.60, 0.6, 0.50, 0, kBeat}, 3, false, false},
    {{0.67, 0.9, 0.27, 0, kHalfBeat}, {0.67, 0.9, 0.28, 0, kHalfBeat}, 4, true, false},
    {{0.75, 0, 0.15, 240, kAnywhere}, {0.80, 0, 0.11, 0, kAnywhere}, 5, true, true},
    {{1, 0, 0, 0, kAnywhere}, {1, 0, 0, 0, kAnywhere}, 5, true, true},
}};

constexpr int kHammerThreshold = 170; // ticks within which the game makes a hammer-on by itself
constexpr int kShortGem = 120;
constexpr int kSustainGap = 60;

// Where in the bar a note lies, on a finer scale: the second and the last off-beat lead on to stronger beats.
double MetreWeight(const Arrangement& song, int tick) {
    const Arrangement::BarLine& bar = BarAt(song, tick);
    const int into = tick - bar.tick, half = bar.metre.Ticks() / 2;
    double weight = StrengthAt(song, tick);
    if (into == half) weight += 0.4;
    if (into % half > half / 2) weight += 0.2;
    return weight;
}

// A big ending is won by what comes after its free part, so the last note of all stays on every difficulty.
constexpr double kStays = 10;
bool WinsEnding(const Arrangement& song, int tick, int last) {
    return song.ending.end > song.ending.tick && tick == last && tick > song.ending.end;
}

// ---- guitar and bass

class StringCharter {
public:
    StringCharter(const Arrangement& song, const std::string& part)
        : mSong(song), mPart(part), mNotes(song.parts.at(part)), mKept(mNotes.size()) {
        std::iota(mKept.begin(), mKept.end(), 0);
        std::erase_if(mKept, [&](size_t i) { return song.ending.Contains(mNotes[i].tick); });
    }

    // To be called for expert first and then for one difficulty after the other: each takes from the one
    // above.
    std::vector<Gem> Run(int difficulty) {
        mDifficulty = difficulty;
        mEase = kEase[size_t(difficulty)];
        mGems.clear();
        ChooseNotes();
        PlaceSingles();
        PlaceChords();
        for (size_t i = 0; i < mKept.size(); ++i) SetLength(i);
        ApplyOverrides();
        return mGems;
    }

private:
    void ChooseNotes() {
        std::vector<Candidate> candidates;
        for (size_t index : mKept) {
            const Note& note = mNotes[index];
            const double length = std::min(note.ticks, 960) / 1920.0;
            const double weight = MetreWeight(mSong, note.tick) + length + (note.marks & kAccent ? 0.6 : 0);
            const bool wins = WinsEnding(mSong, note.tick, mNotes[mKept.back()].tick);
            candidates.push_back({note.tick, wins ? kStays : weight});
        }
        std::vector<size_t> kept;
        for (size_t i : Thin(mSong, candidates, mEase.strings)) kept.push_back(mKept[i]);
        mKept = std::move(kept);
        for (size_t index : mKept) mGems.push_back({mNotes[index].tick, kShortGem, 0});
    }

    bool IsChord(const Note& note) const {
        return note.chord && mEase.chords && (mDifficulty > 1 || note.ticks >= 240);
    }

    // Chords and single notes take their places independently: each kind has its own shapes.
    template <class Chosen> void Place(Chosen chosen, const std::vector<unsigned>& shapes) {
        std::vector<LanePlace> places;
        std::vector<size_t> gems;
        int section = -1;
        for (size_t i = 0; i < mKept.size(); ++i) {
            const Note& note = mNotes[mKept[i]];
            if (!chosen(note)) continue;
            const int now = SectionAt(mSong, note.tick);
            places.push_back({note.pitches[0], BarAt(mSong, note.tick).tick, now != section});
            gems.push_back(i);
            section = now;
        }
        const std::vector<int> slots = ChooseLanes(places, int(shapes.size()));
        for (size_t i = 0; i < gems.size(); ++i) mGems[gems[i]].lanes = shapes[size_t(slots[i])];
    }

    void PlaceSingles() {
        std::vector<unsigned> shapes;
        for (int lane = 0; lane < mEase.lanes; ++lane) shapes.push_back(1u << lane);
        Place([&](const Note& note) { return !IsChord(note); }, shapes);

        for (size_t i = 1; i < mKept.size() && mEase.hammers; ++i) {
            const Note& note = mNotes[mKept[i]];
            const bool follows = mKept[i] == mKept[i - 1] + 1;
            mGems[i].hammered =
                note.marks & kLegato && follows && !IsChord(note) && !(mGems[i].lanes & mGems[i - 1].lanes);
        }
    }

    // Two notes lie side by side, fuller chords spread. None takes three lanes: with the strum that makes
    // four keys, more than many keyboards can tell apart.
    void PlaceChords() {
        std::vector<unsigned> narrow, wide;
        for (int lane = 0; lane + 1 < mEase.lanes; ++lane) narrow.push_back(3u << lane);
        for (int lane = 0; lane + 2 < mEase.lanes; ++lane) wide.push_back(5u << lane);
        const auto isWide = [](const Note& note) { return note.pitches.size() > 3; };
        Place([&](const Note& note) { return IsChord(note) && !isWide(note); }, narrow);
        Place([&](const Note& note) { return IsChord(note) && isWide(note); }, wide);
    }

    // Notes shorter than this are played as mere hits; a longer one ends before the next gem begins.
    void SetLength(size_t i) {
        const Note& note = mNotes[mKept[i]];
        Gem& gem = mGems[i];
        const int room = i + 1 < mGems.size() ? mGems[i + 1].tick - gem.tick : 1 << 20;
        const double seconds = mSong.clock.Seconds(note.End()) - mSong.clock.Seconds(note.tick);
        const bool sustained = note.ticks >= 360 && seconds > 0.45 && !note.dead && !(note.marks & kMuted);
        gem.ticks = sustained ? std::min(note.ticks, room) - kSustainGap : std::min(kShortGem, room / 2);
    }

    void ApplyOverrides() {
        for (const Override& hand : mSong.overrides) {
            if (hand.part != mPart || hand.difficulty != mDifficulty) continue;
            std::erase_if(mGems, [&](const Gem& gem) { return hand.span.Contains(gem.tick); });
            for (size_t i = 0; i < hand.gems.size(); ++i) AddByHand(hand, i);
            std::sort(mGems.begin(), mGems.end(), [](const Gem& a, const Gem& b) { return a.tick < b.tick; });
        }
    }

    void AddByHand(const Override& hand, size_t i) {
        const auto& [tick, letters] = hand.gems[i];
        const auto note =
            std::find_if(mNotes.begin(), mNotes.end(), [&](const Note& n) { return n.tick == tick; });
        if (note == mNotes.end()) throw ScoreError("a gem by hand where no " + mPart + " sounds: " + letters);
        Gem gem{tick, kShortGem, 0};
        for (char letter : letters) {
            const size_t lane = std::string_view("grybo").find(letter);
            if (lane == std::string_view::npos) throw ScoreError("lanes are g r y b o, not " + letters);
            gem.lanes |= 1u << lane;
        }
        const int next = i + 1 < hand.gems.size() ? hand.gems[i + 1].first : hand.span.end;
        if (note->ticks >= 360) gem.ticks = std::min(note->ticks, next - tick) - kSustainGap;
        mGems.push_back(gem);
    }

    const Arrangement& mSong;
    const std::string& mPart;
    const std::vector<Note>& mNotes;
    Difficulty mEase{};
    int mDifficulty = 0;
    std::vector<size_t> mKept; // indices into the notes
    std::vector<Gem> mGems;    // one for each kept note
};

// ---- drums

struct Pad {
    int lane;
    bool tom;
};

constexpr std::array<Pad, size_t(Drum::Count)> kPads = {{
    {0, false},  // kick
    {1, false},  // snare
    {1, false},  // rim
    {2, false},  // hat
    {2, false},  // open hat
    {3, false},  // ride
    {3, false},  // bell
    {4, false},  // crash
    {3, false},  // second crash
    {2, true},   // first tom
    {3, true},   // second tom
    {4, true},   // third tom
    {-1, false}, // the sticks that count in
    {-1, false}, // claps
}};

constexpr unsigned kKick = 1, kSnare = 2, kYellow = 4, kBlue = 8, kGreen = 16;

std::vector<Gem> Strikes(const Arrangement& song) {
    std::map<int, unsigned> strikes;
    for (const DrumHit& hit : song.drums) {
        const int lane = kPads[size_t(hit.drum)].lane;
        const bool ghost = hit.velocity < 0.5f;
        if (lane >= 0 && !ghost && !song.ending.Contains(hit.tick)) strikes[hit.tick] |= 1u << lane;
    }
    std::vector<Gem> list;
    for (auto [tick, lanes] : strikes) list.push_back({tick, kShortGem / 2, lanes});
    return list;
}

// What is left of a strike, which may be nothing. Below expert the foot no longer plays against the hands;
// then one hand rests, and at last only one limb moves at a time.
unsigned EasierStrike(unsigned lanes, int strength, int difficulty) {
    if (difficulty == 3) return lanes;
    const unsigned hands = lanes & ~kKick, accent = lanes & (kSnare | kGreen);
    if (strength < (hands ? kBeat : kHalfBeat)) lanes = hands;
    if (difficulty == 2) return lanes;
    if (difficulty == 1) return lanes & kSnare ? accent : lanes;
    if (accent) return accent & kGreen ? kGreen : kSnare;
    if (lanes & kKick) return kKick;
    return lanes & (kYellow | kBlue) ? kYellow : lanes;
}

// What matters most in a beat. Where a fast song leaves time for every second beat alone, the foot begins and
// the snare answers in the next bar.
double DrumWeight(const Arrangement& song, const Gem& strike) {
    const Arrangement::BarLine& bar = BarAt(song, strike.tick);
    const int section = song.sections[size_t(SectionAt(song, strike.tick))].tick, length = bar.metre.Ticks();
    const bool answers = (bar.tick - section) / length % 2 == 1 && strike.tick - bar.tick <= length / 2;
    double weight = MetreWeight(song, strike.tick);
    if (strike.lanes & kSnare) weight += answers ? 2.4 : 1.2;
    if (strike.lanes & kGreen) weight += 1;
    return weight;
}

// From the strikes of the difficulty above.
std::vector<Gem> EaseDrums(const Arrangement& song, std::vector<Gem> strikes, int difficulty) {
    for (Gem& strike : strikes)
        strike.lanes = EasierStrike(strike.lanes, StrengthAt(song, strike.tick), difficulty);
    std::erase_if(strikes, [](const Gem& strike) { return strike.lanes == 0; });

    std::vector<Candidate> candidates;
    for (const Gem& strike : strikes) {
        const bool endsFill = std::any_of(song.fills.begin(), song.fills.end(),
                                          [&](const Span& fill) { return fill.end == strike.tick; });
        const bool stays = endsFill || WinsEnding(song, strike.tick, strikes.back().tick);
        candidates.push_back({strike.tick, stays ? kStays : DrumWeight(song, strike)});
    }
    std::vector<Gem> gems;
    for (size_t i : Thin(song, candidates, kEase[size_t(difficulty)].drums)) gems.push_back(strikes[i]);
    return gems;
}

// ---- the tracks

constexpr int kEnergyNote = 116, kSoloNote = 103, kFillNote = 120, kDrumMapNote = 108;
constexpr int kPlayerNote = 105; // and the next for the second of two players
constexpr int kTambourineNote = 96, kRangeNote = 0;

int GemNote(int difficulty) { return 60 + 12 * difficulty; }

bool HammersByItself(const Gem& gem, const Gem& before) {
    return gem.tick - before.tick <= kHammerThreshold && std::popcount(gem.lanes) == 1 &&
           !(gem.lanes & before.lanes);
}

void WriteGems(MidiTrack& track, const GemsByDifficulty& difficulties, bool strummed) {
    for (int difficulty = 0; difficulty < kDifficulties; ++difficulty) {
        const std::vector<Gem>& gems = difficulties[size_t(difficulty)];
        for (size_t i = 0; i < gems.size(); ++i) {
            for (int lane = 0; lane < 5; ++lane)
                if (gems[i].lanes >> lane & 1)
                    track.Note(gems[i].tick, gems[i].ticks, GemNote(difficulty) + lane);
            if (!strummed || gems[i].hammered == (i > 0 && HammersByItself(gems[i], gems[i - 1]))) continue;
            track.Note(gems[i].tick, 20, GemNote(difficulty) + (gems[i].hammered ? 5 : 6));
        }
    }
}

void WriteSpans(MidiTrack& track, const std::map<std::string, std::vector<Span>>& spans,
                const std::string& part, int note) {
    const auto found = spans.find(part);
    if (found == spans.end()) return;
    for (const Span& span : found->second) track.Note(span.tick, span.end - span.tick - 1, note);
}

void WriteFill(MidiTrack& track, const Span& span) {
    for (int lane = 0; lane < 5; ++lane) track.Note(span.tick, span.end - span.tick, kFillNote + lane);
}

// The characters rest while their part does: a text where the playing starts, and one where a bar or more is
// silent.
void WriteMoods(MidiTrack& track, const std::vector<Gem>& gems, const Arrangement& song) {
    int end = -1 << 20;
    for (const Gem& gem : gems) {
        const bool freely =
            end <= song.ending.tick && gem.tick >= song.ending.end && end >= 0 && song.ending.end > 0;
        if (gem.tick - end > 1920 && !freely) {
            if (end >= 0) track.Text(end + 240, "[idle]");
            track.Text(std::max(gem.tick - 480, 0), "[play]");
        }
        end = gem.tick + gem.ticks;
    }
    for (const Arrangement::Mark& mark : song.stage)
        if (mark.text.starts_with("band_")) track.Text(mark.tick, "[" + mark.text.substr(5) + "]");
}

MidiTrack InstrumentTrack(const Arrangement& song, const std::string& part, const std::string& name) {
    MidiTrack track(name);
    const bool drums = part == "drums";
    const GemsByDifficulty gems = drums ? ChartDrums(song) : ChartStrings(song, part);
    WriteGems(track, gems, !drums);
    WriteSpans(track, song.energy, part, kEnergyNote);
    WriteSpans(track, song.solos, part, kSoloNote);
    for (size_t player = 0; player < song.turns.size(); ++player)
        WriteSpans(track, song.turns[player], part, kPlayerNote + int(player));
    if (song.ending.end > song.ending.tick) WriteFill(track, song.ending);
    WriteMoods(track, gems[3], song);
    if (!drums) return track;

    for (int difficulty = 0; difficulty < kDifficulties; ++difficulty)
        track.Text(0, "[mix " + std::to_string(difficulty) + " drums1]");
    for (const Span& fill : song.fills) WriteFill(track, fill);
    int last = -1;
    for (const DrumHit& hit : song.drums) {
        const Pad pad = kPads[size_t(hit.drum)];
        if (pad.tom && hit.tick * 8 + pad.lane != last) track.Note(hit.tick, 30, kDrumMapNote + pad.lane);
        if (pad.tom) last = hit.tick * 8 + pad.lane;
    }
    return track;
}

// A phrase is marked from the beat before its first note to the beat after its last, as far as there is room.
Span Marked(const Arrangement& song, const std::vector<VocalPhrase>& phrases, size_t i) {
    const int from = phrases[i].tick, to = phrases[i].end;
    const int before = i > 0 ? phrases[i - 1].end : 0;
    const int after = i + 1 < phrases.size() ? phrases[i + 1].tick : song.end;
    return {std::max(from - 240, (from + before) / 2),
            std::min(std::max(to + 240, from + 480), (after + to) / 2)};
}

// The two singers of a duel have every other line, unless the song's text gives it to one of them. A
// tambourine both play.
bool Sings(const Arrangement& song, int player, int tick, size_t phrase) {
    if (Contains(song.tambourinePhrases, tick)) return true;
    for (size_t i = 0; i < song.turns.size(); ++i) {
        const auto spans = song.turns[i].find("vocals");
        if (spans != song.turns[i].end() && Contains(spans->second, tick)) return player == int(i);
    }
    return player == int(phrase % 2);
}

// The pitches in the window change while nobody sings: after the last note before, and before the next.
Span RangeShift(const Arrangement& song, int tick) {
    constexpr int kLongest = 1920;
    Span rest = {0, song.end};
    for (const auto& [name, voice] : song.voices)
        for (const SungNote& note : voice.notes) {
            if (note.tick < tick) rest.tick = std::max(rest.tick, note.End());
            if (note.tick >= tick) rest.end = std::min(rest.end, note.tick);
        }
    rest.end = std::clamp(rest.end, rest.tick + kShortGem, rest.tick + kLongest);
    return rest;
}

MidiTrack VocalTrack(const Arrangement& song, const std::string& voiceName, const std::string& trackName) {
    MidiTrack track(trackName);
    for (const SungNote& note : song.voices.at(voiceName).notes) {
        track.Text(note.tick, note.syllable, MidiTrack::kLyric);
        track.Note(note.tick, note.ticks, note.pitch);
    }
    std::vector<VocalPhrase> phrases = song.voices.at("lead").phrases;
    for (const Span& span : song.tambourinePhrases) phrases.push_back({span, false});
    std::sort(phrases.begin(), phrases.end(), [](const Span& a, const Span& b) { return a.tick < b.tick; });
    for (size_t i = 0; i < phrases.size(); ++i) {
        const Span span = Marked(song, phrases, i);
        for (int player = 0; player < 2; ++player)
            if (Sings(song, player, phrases[i].tick, i))
                track.Note(span.tick, span.end - span.tick, kPlayerNote + player);
        if (phrases[i].energy) track.Note(span.tick, span.end - span.tick, kEnergyNote);
    }
    for (int tick : song.tambourine) track.Note(tick, 60, kTambourineNote);
    for (int tick : song.ranges) {
        const Span shift = RangeShift(song, tick);
        track.Note(shift.tick, shift.end - shift.tick, kRangeNote);
    }
    return track;
}

MidiTrack TempoTrack(const Arrangement& song, const std::string& name) {
    MidiTrack track(name);
    for (const Clock::Change& change : song.clock.Changes()) track.Tempo(change.tick, change.microseconds);
    int numerator = 0, denominator = 0;
    for (const Arrangement::BarLine& bar : song.bars) {
        if (bar.metre.numerator == numerator && bar.metre.denominator == denominator) continue;
        numerator = bar.metre.numerator;
        denominator = bar.metre.denominator;
        track.TimeSignature(bar.tick, numerator, denominator);
    }
    return track;
}

MidiTrack BeatTrack(const Arrangement& song) {
    MidiTrack track("BEAT");
    for (const Arrangement::BarLine& bar : song.bars) {
        int tick = bar.tick;
        for (int group : bar.metre.groups) {
            track.Note(tick, 60, tick == bar.tick ? 12 : 13);
            tick += group * 1920 / bar.metre.denominator;
        }
    }
    track.Note(song.end, 60, 12);
    return track;
}

MidiTrack EventsTrack(const Arrangement& song) {
    MidiTrack track("EVENTS");
    track.Text(0, "[music_start]");
    for (const Arrangement::Mark& section : song.sections)
        track.Text(section.tick, "[section " + section.text + "]");
    for (const Arrangement::Mark& mark : song.stage)
        if (mark.text.starts_with("crowd_")) track.Text(mark.tick, "[" + mark.text + "]");
    if (song.ending.end > song.ending.tick) track.Text(song.ending.tick, "[coda]");
    track.Text(song.end - 1, "[music_end]");
    track.Text(song.end + 960, "[end]");
    return track;
}

// Cameras, lights and looks: "shot_far" is the text "[shot far]".
MidiTrack VenueTrack(const Arrangement& song) {
    static const std::pair<std::string, std::string> kKinds[] = {
        {"shot_", "shot"}, {"light_", "light"}, {"look_", "postproc"}};
    MidiTrack track("VENUE");
    for (const Arrangement::Mark& mark : song.stage)
        for (const auto& [word, event] : kKinds)
            if (mark.text.starts_with(word))
                track.Text(mark.tick, "[" + event + " " + mark.text.substr(word.size()) + "]");
    return track;
}

} // namespace

GemsByDifficulty ChartStrings(const Arrangement& song, const std::string& part) {
    GemsByDifficulty gems;
    StringCharter charter(song, part);
    for (int difficulty = kDifficulties - 1; difficulty >= 0; --difficulty)
        gems[size_t(difficulty)] = charter.Run(difficulty);
    return gems;
}

GemsByDifficulty ChartDrums(const Arrangement& song) {
    GemsByDifficulty gems;
    gems.back() = Strikes(song);
    for (int difficulty = kDifficulties - 2; difficulty >= 0; --difficulty)
        gems[size_t(difficulty)] = EaseDrums(song, gems[size_t(difficulty) + 1], difficulty);
    return gems;
}

std::vector<MidiTrack> WriteChart(const Arrangement& song, const std::string& name) {
    std::vector<MidiTrack> tracks = {TempoTrack(song, name), BeatTrack(song), EventsTrack(song),
                                     VenueTrack(song), InstrumentTrack(song, "drums", "PART DRUMS")};
    if (song.parts.count("bass")) tracks.push_back(InstrumentTrack(song, "bass", "PART BASS"));
    if (song.parts.count("guitar")) tracks.push_back(InstrumentTrack(song, "guitar", "PART GUITAR"));
    if (!song.voices.count("lead")) return tracks;
    tracks.push_back(VocalTrack(song, "lead", "PART VOCALS"));
    if (song.voices.size() == 1) return tracks;
    tracks.push_back(VocalTrack(song, "lead", "HARM1"));
    if (song.voices.count("high")) tracks.push_back(VocalTrack(song, "high", "HARM2"));
    if (song.voices.count("low"))
        tracks.push_back(VocalTrack(song, "low", song.voices.count("high") ? "HARM3" : "HARM2"));
    return tracks;
}

} // namespace song
