#include "tools/song/Syllables.h"

namespace song {

static Syllable ReadSyllable(const Clock& clock, const SungNote& note, const Pronunciations& words) {
    Syllable syllable{clock.Seconds(note.tick), clock.Seconds(note.End()), note.spoken, {}, {}, {}};
    for (const std::string& name : words.Syllable(note.word, note.part)) {
        if (FindPhoneme(name).vowel)
            syllable.vowel = name;
        else
            (syllable.vowel.empty() ? syllable.before : syllable.after).push_back(name);
    }
    if (syllable.vowel.empty()) throw ScoreError("\"" + note.word + "\" has a syllable without a vowel");
    return syllable;
}

std::vector<Syllable> Pronounce(const Clock& clock, const Voice& voice, const Pronunciations& words) {
    std::vector<Syllable> syllables;
    for (const SungNote& note : voice.notes) {
        if (note.Slides() && !syllables.empty())
            syllables.back().end = clock.Seconds(note.End());
        else
            syllables.push_back(ReadSyllable(clock, note, words));
    }
    return syllables;
}

} // namespace song
