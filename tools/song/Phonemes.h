#pragma once
// Speech sounds as a vocal tract makes them: where its resonances lie, how much the vocal cords, the breath
// and the teeth sound, and for how long. Pronunciations come from a word list (data/songs/words.txt), one
// word a line:
//     window  W IH N . D OW

#include <array>
#include <map>
#include <string>
#include <string_view>
#include <vector>

namespace song {

// One steady moment of a speech sound; a stop consonant is a closure, then a burst, then breath.
struct Sound {
    std::array<double, 4> formants; // hertz, for a man's voice; 0 takes over those of the sound beside it
    double voice, breath, hiss;     // levels, 0 to 1
    double hissHertz, hissWidth;    // 0: just above the second resonance, as for k and g
    double seconds;                 // 0 for a vowel, which lasts as long as its note
    double glide;                   // seconds in which the tract moves into it
    bool nasal = false;
};

struct Phoneme {
    std::vector<Sound> sounds;
    bool vowel = false; // with two sounds, the second is where a diphthong ends
};

const Phoneme& FindPhoneme(const std::string& name);

class Pronunciations {
public:
    // fileName is for complaints about what the text says.
    explicit Pronunciations(std::string_view text, const std::string& fileName = "words.txt");
    // From the list that lies beside a song's folder. Without a singer there need not be one.
    static Pronunciations BesideSong(const std::string& folder);

    int Syllables(const std::string& word) const; // 0 for a word that is not listed
    // The phonemes of one syllable; throws ScoreError when it is not listed.
    const std::vector<std::string>& Syllable(const std::string& word, int part) const;
    const std::string& FileName() const { return mFileName; }

private:
    std::string mFileName;
    std::map<std::string, std::vector<std::vector<std::string>>, std::less<>> mWords;
};

} // namespace song
