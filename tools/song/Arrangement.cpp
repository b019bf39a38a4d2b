#include "tools/song/Arrangement.h"

#include <algorithm>
#include <array>
#include <cctype>
#include <cmath>
#include <optional>

namespace song {

namespace {

constexpr std::array<const char*, size_t(Drum::Count)> kDrumNames = {
    "kick",  "snare",  "rim",  "hat",  "open", "ride",  "bell",
    "crash", "crash2", "tom1", "tom2", "tom3", "stick", "clap"};

int LowestPitch(const std::string& part) {
    if (part == "bass") return 28;
    return part == "guitar" || part == "rhythm" ? 40 : 57;
}

// Splits "win- dow, / * we're go- ing + home" into syllables with the word each belongs to. A slash begins a
// new phrase, a star one that fills the band's energy, and a # one that is spoken.
struct Syllable {
    std::string text, word;
    int part = 0;
    bool startsPhrase = false, energy = false;
};

std::vector<Syllable> SplitLyrics(const std::string& lyrics) {
    std::vector<Syllable> syllables;
    bool newPhrase = true, energy = false, spoken = false;
    size_t wordStart = 0;
    std::string word;
    const auto finishWord = [&] {
        for (size_t i = wordStart; i < syllables.size(); ++i) syllables[i].word = word;
        wordStart = syllables.size();
        word.clear();
    };
    int part = 0;
    for (std::string text : Words(lyrics)) {
        if (text == "/") {
            newPhrase = true;
            energy = spoken = false;
            continue;
        }
        if (text == "*" || text == "#") {
            (text == "*" ? energy : spoken) = true;
            continue;
        }
        std::erase_if(text, [](char c) { return c == ',' || c == '.' || c == ';' || c == '"'; });
        word += Letters(text);
        if (spoken) text += '#';
        syllables.push_back(
            {text, "", text == "+" ? std::max(part - 1, 0) : part, newPhrase, newPhrase && energy});
        newPhrase = false;
        if (text == "+") continue;
        const bool goesOn = text.find('-') != std::string::npos;
        part = goesOn ? part + 1 : 0;
        if (!goesOn) finishWord();
    }
    finishWord();
    return syllables;
}

class Arranger {
public:
    explicit Arranger(const Score& score) : mScore(score), mTranspose(int(score.Number("transpose", 0))) {}

    // Whatever cannot be read is refused with the line that it stands in.
    Arrangement Run() {
        try {
            return Play();
        } catch (const std::invalid_argument& error) {
            Refuse(error.what());
        }
    }

private:
    Arrangement Play() {
        double tempo = mScore.Number("tempo", 120);
        mSong.clock.Add(0, tempo);
        for (const Section& section : mScore.sections) {
            mSection = &section;
            mLine = section.line;
            mStart = mSong.end;
            mBarTicks = section.metre.Ticks();
            mSong.sections.push_back({mStart, section.name});
            for (int bar = 0; bar < section.Bars(); ++bar)
                mSong.bars.push_back({mStart + bar * mBarTicks, section.metre});
            mSong.end = mStart + section.Bars() * mBarTicks;
            AddTempo(tempo);
            AddChords();
            for (const auto& [part, bars] : section.parts) AddPart(part, bars);
            AddDrums();
            for (const auto& [voice, melodies] : section.voices) AddVoice(voice, melodies);
            AddTambourine();
            AddRemarks();
            DivideTurns();
        }
        std::stable_sort(mSong.drums.begin(), mSong.drums.end(),
                         [](const DrumHit& a, const DrumHit& b) { return a.tick < b.tick; });
        return std::move(mSong);
    }

    [[noreturn]] void Refuse(const std::string& what) const { mScore.Refuse(mLine, what); }

    int Tick(int bar, int units) const {
        return mStart + bar * mBarTicks + int(std::lround(double(units) * mBarTicks / kBarUnits));
    }

    void AddTempo(double& tempo) {
        if (mSection->tempo <= 0) return;
        const double from = mSection->tempo, to = mSection->tempoEnd;
        if (from == to) {
            if (from != tempo || mStart == 0) mSong.clock.Add(mStart, from);
        } else {
            for (int tick = mStart; tick < mSong.end; tick += 480)
                mSong.clock.Add(tick, from + (to - from) * (tick - mStart) / (mSong.end - mStart));
        }
        tempo = to;
    }

    void AddChords() {
        for (size_t bar = 0; bar < mSection->chords.size(); ++bar)
            for (const Token& token : mSection->chords[bar]) {
                mLine = token.line;
                if (token.text != ".")
                    mChords.emplace_back(Tick(int(bar), token.start), ReadChord(token.text));
            }
    }

    Chord ReadChord(const std::string& name) const {
        Chord chord = ParseChord(name);
        chord.root = PitchClass(chord.root + mTranspose);
        chord.bass = PitchClass(chord.bass + mTranspose);
        return chord;
    }

    const Chord& ChordAt(int tick) const {
        auto after = std::upper_bound(mChords.begin(), mChords.end(), tick,
                                      [](int t, const auto& change) { return t < change.first; });
        if (after == mChords.begin()) Refuse("no chord yet");
        return std::prev(after)->second;
    }

    void AddPart(const std::string& part, const std::vector<Bar>& bars) {
        std::vector<Note>& notes = mSong.parts[part];
        bool sounding = false;
        for (int bar = 0; bar < mSection->Bars() && !bars.empty(); ++bar) {
            for (const Token& token : bars[size_t(bar) % bars.size()]) {
                const int from = Tick(bar, token.start), to = Tick(bar, token.start + token.length);
                mLine = token.line;
                if (token.text == ".") {
                    if (sounding) notes.back().ticks = to - notes.back().tick;
                    continue;
                }
                const std::optional<Note> note = ReadNote(part, token, from, to - from);
                sounding = note.has_value();
                if (note) notes.push_back(*note);
            }
        }
    }

    std::optional<Note> ReadNote(const std::string& part, const Token& token, int tick, int ticks) {
        if (token.text == "-") return std::nullopt;
        Note note{tick, ticks, {}};
        note.marks = token.marks;
        note.velocity = token.marks & kAccent ? 1.0f : token.marks & kSoft ? 0.55f : 0.8f;
        const char first = token.text[0];
        if (first == 'x') {
            note.dead = true;
            note.pitches = {ChordStep(ChordAt(tick), 1, LowestPitch(part))};
        } else if (first == '@' || std::isupper(static_cast<unsigned char>(first))) {
            Chord chord = first == '@' ? ChordAt(tick) : ReadChord(token.text);
            if (token.text == "@5") chord.steps = {0, 7};
            const bool frets = part == "guitar" || part == "rhythm";
            note.chord = true;
            note.pitches = frets ? GuitarVoicing(chord) : KeyboardVoicing(chord, mVoicing[part]);
            if (!frets) mVoicing[part] = note.pitches;
        } else if (std::isdigit(static_cast<unsigned char>(first))) {
            note.pitches = {ChordStep(ChordAt(tick), int(ParseNumber(token.text)), LowestPitch(part))};
        } else {
            for (size_t start = 0; start != std::string::npos;) {
                const size_t plus = token.text.find('+', start);
                note.pitches.push_back(mTranspose +
                                       ParsePitch(std::string_view(token.text).substr(start, plus - start)));
                start = plus == std::string::npos ? plus : plus + 1;
            }
            note.chord = note.pitches.size() > 1;
        }
        return note;
    }

    void AddDrums() {
        const std::vector<DrumBar>& drums = mSection->drums;
        for (int bar = 0; bar < mSection->Bars() && !drums.empty(); ++bar) {
            for (const DrumBar::Row& row : drums[size_t(bar) % drums.size()].rows) {
                mLine = row.line;
                const Drum drum = ParseDrum(row.piece);
                const int count = int(row.steps.size());
                for (int i = 0; i < count; ++i) {
                    const char step = row.steps[size_t(i)];
                    const float velocity = step == 'X' ? 1.0f : step == 'x' ? 0.78f : step == 'o' ? 0.35f : 0;
                    if (velocity > 0)
                        mSong.drums.push_back({Tick(bar, kBarUnits * i / count), drum, velocity});
                }
            }
        }
    }

    // Where only the lead sings, the others have rests and no words.
    static bool Sounds(const Melody& melody) {
        return std::any_of(melody.bars.begin(), melody.bars.end(), [](const Bar& bar) {
            return std::any_of(bar.begin(), bar.end(), [](const Token& token) { return token.text != "-"; });
        });
    }

    void AddVoice(const std::string& name, const std::vector<Melody>& melodies) {
        Voice& voice = mSong.voices[name];
        int bar = 0;
        for (size_t i = 0; i < melodies.size(); ++i) {
            const Melody& melody = melodies[i];
            mLine = melody.line;
            std::string lyrics = melody.lyrics;
            const auto lead = mSection->voices.find("lead");
            if (lyrics.empty() && Sounds(melody) && lead != mSection->voices.end() && i < lead->second.size())
                lyrics = lead->second[i].lyrics;
            AddMelody(voice, melody.bars, bar, SplitLyrics(lyrics));
            bar += int(melody.bars.size());
        }
        if (bar > mSection->Bars()) Refuse(name + " sings on after the section");
    }

    void AddMelody(Voice& voice, const std::vector<Bar>& bars, int firstBar,
                   const std::vector<Syllable>& words) {
        size_t used = 0;
        bool sounding = false;
        for (size_t bar = 0; bar < bars.size(); ++bar) {
            for (const Token& token : bars[bar]) {
                const int from = Tick(firstBar + int(bar), token.start);
                const int to = Tick(firstBar + int(bar), token.start + token.length);
                if (token.text == "." && sounding) voice.notes.back().ticks = to - voice.notes.back().tick;
                if (token.text == ".") continue;
                sounding = token.text != "-";
                if (!sounding) continue;
                mLine = token.line;
                if (used == words.size()) Refuse("more notes than syllables, from \"" + token.text + "\" on");
                const Syllable& syllable = words[used++];
                const bool spoken = syllable.text.find('#') != std::string::npos;
                if (spoken && syllable.energy)
                    Refuse("what is spoken fills no energy: mark a line that is sung");
                if (syllable.startsPhrase) voice.phrases.push_back({{from, to}, syllable.energy});
                voice.notes.push_back({from, to - from, mTranspose + ParsePitch(token.text), syllable.text,
                                       syllable.word, syllable.part, spoken, token.line});
            }
        }
        if (used != words.size()) Refuse("more syllables than notes, from \"" + words[used].text + "\" on");
        LeaveRoomToSlide(voice.notes);
        ClosePhrases(voice);
    }

    // A slide is what lies between two notes: the first ends early, and the pitch moves until the second
    // starts.
    static void LeaveRoomToSlide(std::vector<SungNote>& notes) {
        constexpr int kSlideTicks = 80;
        for (size_t i = 1; i < notes.size(); ++i) {
            SungNote& before = notes[i - 1];
            if (notes[i].Slides()) before.ticks = std::max(notes[i].tick - before.tick - kSlideTicks, 40);
        }
    }

    static void ClosePhrases(Voice& voice) {
        for (size_t i = 0; i < voice.phrases.size(); ++i) {
            const int next = i + 1 < voice.phrases.size() ? voice.phrases[i + 1].tick : 1 << 30;
            for (const SungNote& note : voice.notes)
                if (note.tick >= voice.phrases[i].tick && note.tick < next) voice.phrases[i].end = note.End();
        }
    }

    void AddTambourine() {
        const std::string& steps = mSection->tambourine;
        if (steps.empty()) return;
        if (mSection->voices.count("lead")) Refuse("the singer cannot play the tambourine while singing");
        for (int bar = 0; bar < mSection->Bars(); ++bar)
            for (size_t i = 0; i < steps.size(); ++i)
                if (steps[i] == 'x')
                    mSong.tambourine.push_back(Tick(bar, int(size_t(kBarUnits) * i / steps.size())));
        mSong.tambourinePhrases.push_back({mStart, mSong.end});
    }

    Span BarsOf(const Remark& remark) const {
        int beats = 0;
        for (int i = 0; i + 1 < remark.beat && i < int(mSection->metre.groups.size()); ++i)
            beats += mSection->metre.groups[size_t(i)];
        return {mStart + (remark.first - 1) * mBarTicks + beats * 1920 / mSection->metre.denominator,
                mStart + remark.last * mBarTicks};
    }

    void AddRemarks() {
        for (const auto& [kind, remarks] : mSection->remarks) {
            for (const Remark& remark : remarks) {
                const Span span = BarsOf(remark);
                mLine = remark.line;
                if (kind == "fill")
                    mSong.fills.push_back(span);
                else if (kind == "ending")
                    mSong.ending = span;
                else if (kind == "stage")
                    AddStage(remark, span);
                else if (kind == "range")
                    mSong.ranges.push_back(span.tick);
                else if (kind == "audience")
                    mSong.audience.push_back(span);
                else if (kind == "energy" || kind == "solo")
                    AddPhrases(kind == "solo" ? mSong.solos : mSong.energy, remark, span);
                else if (kind == "first" || kind == "second")
                    AddPhrases(mSong.turns[kind == "second"], remark, span);
                else
                    AddOverride(kind, remark, span);
            }
        }
    }

    void AddStage(const Remark& remark, const Span& span) {
        for (const std::string& word : remark.parts) mSong.stage.push_back({span.tick, word});
    }

    static void AddPhrases(std::map<std::string, std::vector<Span>>& phrases, const Remark& remark,
                           const Span& span) {
        for (const std::string& part : remark.parts) phrases[part].push_back(span);
    }

    // Where the text does not say who plays, two players change every few bars. Short sections they play
    // together, and the big ending.
    void DivideTurns() {
        const int bars = mSection->Bars(), turn = bars < 8 ? 2 : 4;
        if (bars < 4 || mSong.ending.end > mStart) return;
        for (const std::string part : {"drums", "bass", "guitar"}) {
            if (HasTurns(part)) continue;
            for (int bar = 0, player = 0; bar < bars; bar += turn, player = 1 - player)
                mSong.turns[size_t(player)][part].push_back(
                    {mStart + bar * mBarTicks, mStart + std::min(bar + turn, bars) * mBarTicks});
        }
    }

    bool HasTurns(const std::string& part) {
        return std::any_of(mSong.turns.begin(), mSong.turns.end(), [&](auto& player) {
            return !player[part].empty() && player[part].back().tick >= mStart;
        });
    }

    void AddOverride(const std::string& difficulty, const Remark& remark, const Span& span) {
        constexpr std::array<std::string_view, 4> kDifficulties = {"easy", "medium", "hard", "expert"};
        if (remark.parts.size() != 1 || remark.bars.empty())
            Refuse(difficulty + " needs one part and its bars");
        Override hand{remark.parts[0], 0, span, {}};
        hand.difficulty =
            int(std::find(kDifficulties.begin(), kDifficulties.end(), difficulty) - kDifficulties.begin());
        for (int bar = 0; bar <= remark.last - remark.first; ++bar)
            for (const Token& token : remark.bars[size_t(bar) % remark.bars.size()])
                if (token.text != "-" && token.text != ".")
                    hand.gems.emplace_back(Tick(remark.first - 1 + bar, token.start), token.text);
        mSong.overrides.push_back(hand);
    }

    const Score& mScore;
    const int mTranspose; // semitones from what is written to what sounds
    Arrangement mSong;
    const Section* mSection = nullptr;
    int mLine = 1; // of the score, where it is being read
    int mStart = 0, mBarTicks = 1920;
    std::vector<std::pair<int, Chord>> mChords;
    std::map<std::string, std::vector<int>> mVoicing;
};

} // namespace

void Clock::Add(int tick, double beatsPerMinute) {
    const int microseconds = int(std::lround(60e6 / std::clamp(beatsPerMinute, 20.0, 400.0)));
    const double seconds = mChanges.empty() ? 0 : Seconds(tick);
    if (!mChanges.empty() && mChanges.back().tick == tick) mChanges.pop_back();
    mChanges.push_back({tick, microseconds, seconds});
}

double Clock::Seconds(double tick) const {
    auto after = std::upper_bound(mChanges.begin(), mChanges.end(), tick,
                                  [](double t, const Change& change) { return t < change.tick; });
    const Change& change = after == mChanges.begin() ? *after : *std::prev(after);
    return change.seconds + (tick - change.tick) * change.microseconds / 480e6;
}

bool Contains(const std::vector<Span>& spans, int tick) {
    return std::any_of(spans.begin(), spans.end(), [&](const Span& span) { return span.Contains(tick); });
}

Drum ParseDrum(const std::string& name) {
    const auto found = std::find(kDrumNames.begin(), kDrumNames.end(), name);
    if (found == kDrumNames.end()) throw std::invalid_argument("no drum \"" + name + "\"");
    return Drum(found - kDrumNames.begin());
}

Arrangement Arrange(const Score& score) { return Arranger(score).Run(); }

} // namespace song
