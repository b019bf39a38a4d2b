#include "tools/song/Syllables.h"

#include <set>

namespace song {

static Syllable ReadSyllable(const Clock& clock, const SungNote& note, const Pronunciations& words) {
    Syllable syllable{clock.Seconds(note.tick), clock.Seconds(note.End()), note.spoken, {}, {}, {}};
    for (const std::string& name : words.Syllable(note.word, note.part)) {
        if (FindPhoneme(name).vowel)
            syllable.vowel = name;
        else
            (syllable.vowel.empty() ? syllable.before : syllable.after).push_back(name);
    }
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

void CheckWords(const Score& score, const Arrangement& song, const Pronunciations& words) {
    std::string missing;
    int first = 0;
    std::set<std::string> told;
    for (const auto& [name, voice] : song.voices) {
        for (const SungNote& note : voice.notes) {
            const int syllables = words.Syllables(note.word);
            if (note.Slides() || note.part < syllables) continue;
            if (syllables > 0)
                score.Refuse(note.line,
                             "\"" + note.word + "\" has more syllables here than in " + words.FileName());
            if (!told.insert(note.word).second) continue;
            missing += " " + note.word;
            if (first == 0 || note.line < first) first = note.line;
        }
    }
    if (!missing.empty())
        score.Refuse(first, "how is this sung:" + missing + "? " + words.FileName() +
                                " needs a line for each word, such as \"window W IH N . D OW\"; "
                                "data/songs/README.md lists the sounds");
}

} // namespace song
