#include "tools/song/Phonemes.h"

#include "tools/song/Text.h"

#include <filesystem>
#include <sstream>

namespace song {

namespace {

Phoneme Vowel(double f1, double f2, double f3) {
    return {{{{f1, f2, f3, 3500}, 1, 0.03, 0, 0, 0, 0, 0.06}}, true};
}

Phoneme Diphthong(double f1, double f2, double f3, double g1, double g2, double g3) {
    Phoneme phoneme = Vowel(f1, f2, f3);
    phoneme.sounds.push_back({{g1, g2, g3, 3500}, 1, 0.03, 0, 0, 0, 0, 0.13});
    return phoneme;
}

Phoneme Liquid(double f1, double f2, double f3, double level, double seconds, double glide) {
    return {{{{f1, f2, f3, 3400}, level, 0.02, 0, 0, 0, seconds, glide}}};
}

Phoneme Nasal(double f2, double f3, double seconds) {
    return {{{{270, f2, f3, 3400}, 0.5, 0, 0, 0, 0, seconds, 0.035, true}}};
}

Phoneme Hiss(double f1, double f2, double f3, double voice, double hiss, double hertz, double width,
             double seconds) {
    return {{{{f1, f2, f3, 3500}, voice, 0, hiss, hertz, width, seconds, 0.045}}};
}

// Closure, burst, and for p, t and k the breath that follows.
Phoneme Stop(double f2, double f3, bool voiced, double burst, double hertz, double width) {
    const std::array<double, 4> tract = {voiced ? 220.0 : 300.0, f2, f3, 3500};
    Phoneme phoneme;
    phoneme.sounds.push_back({tract, voiced ? 0.16 : 0, 0, 0, hertz, width, voiced ? 0.042 : 0.052, 0.045});
    phoneme.sounds.push_back({tract, voiced ? 0.3 : 0, 0, burst, hertz, width, voiced ? 0.009 : 0.014, 0.03});
    if (!voiced) phoneme.sounds.push_back({{0, 0, 0, 0}, 0, 0.55, burst * 0.12, hertz, width, 0.032, 0.04});
    return phoneme;
}

Phoneme Affricate(bool voiced) {
    const std::array<double, 4> tract = {260, 1800, 2820, 3600};
    return {{{tract, voiced ? 0.14 : 0, 0, 0, 3000, 1500, 0.04, 0.045},
             {tract, voiced ? 0.3 : 0, 0, voiced ? 0.42 : 0.6, 3100, 1700, voiced ? 0.045 : 0.075, 0.03}}};
}

const std::map<std::string, Phoneme> kPhonemes = {
    {"AA", Vowel(730, 1090, 2440)},
    {"AE", Vowel(690, 1680, 2420)},
    {"AH", Vowel(600, 1290, 2550)},
    {"AO", Vowel(590, 880, 2500)},
    {"EH", Vowel(550, 1780, 2500)},
    {"ER", Vowel(470, 1330, 1690)},
    {"IH", Vowel(430, 1880, 2560)},
    {"IY", Vowel(265, 2330, 3080)},
    {"UH", Vowel(440, 1040, 2300)},
    {"UW", Vowel(310, 1050, 2300)},
    {"AX", Vowel(500, 1400, 2500)},
    {"AY", Diphthong(730, 1150, 2450, 390, 2000, 2600)},
    {"AW", Diphthong(740, 1180, 2450, 420, 900, 2350)},
    {"OY", Diphthong(560, 860, 2450, 380, 1950, 2550)},
    {"EY", Diphthong(500, 1880, 2550, 310, 2280, 2950)},
    {"OW", Diphthong(520, 1000, 2450, 350, 830, 2350)},
    {"W", Liquid(290, 640, 2200, 0.6, 0.065, 0.08)},
    {"Y", Liquid(265, 2150, 3000, 0.6, 0.06, 0.08)},
    {"R", Liquid(330, 1080, 1420, 0.6, 0.07, 0.075)},
    {"L", Liquid(340, 1080, 2850, 0.62, 0.065, 0.05)},
    {"M", Nasal(1000, 2200, 0.07)},
    {"N", Nasal(1450, 2500, 0.062)},
    {"NG", Nasal(2000, 2650, 0.075)},
    {"V", Hiss(260, 1100, 2080, 0.38, 0.05, 6500, 7000, 0.055)},
    {"DH", Hiss(280, 1290, 2540, 0.42, 0.04, 6000, 6000, 0.04)},
    {"Z", Hiss(260, 1390, 2530, 0.32, 0.30, 6800, 2600, 0.07)},
    {"ZH", Hiss(290, 1840, 2750, 0.32, 0.32, 3100, 1700, 0.07)},
    {"F", Hiss(340, 1100, 2080, 0, 0.13, 7000, 8000, 0.085)},
    {"TH", Hiss(320, 1290, 2540, 0, 0.10, 6500, 6500, 0.075)},
    {"S", Hiss(320, 1390, 2530, 0, 0.52, 6900, 2400, 0.095)},
    {"SH", Hiss(300, 1840, 2750, 0, 0.60, 3100, 1600, 0.095)},
    {"HH", {{{{0, 0, 0, 0}, 0, 0.7, 0, 0, 0, 0.06, 0.05}}}},
    {"P", Stop(1050, 2150, false, 0.35, 1100, 1400)},
    {"T", Stop(1650, 2600, false, 0.75, 4600, 2600)},
    {"K", Stop(1900, 2500, false, 0.8, 0, 0)},
    {"B", Stop(1000, 2150, true, 0.22, 900, 1200)},
    {"D", Stop(1650, 2600, true, 0.45, 4000, 2600)},
    {"G", Stop(1900, 2500, true, 0.5, 0, 0)},
    {"CH", Affricate(false)},
    {"JH", Affricate(true)},
};

} // namespace

const Phoneme& FindPhoneme(const std::string& name) {
    const auto found = kPhonemes.find(name);
    if (found == kPhonemes.end()) throw ScoreError("no phoneme " + name);
    return found->second;
}

// "window  W IH N . D OW": what a syllable lacks to be sung, or nothing.
static std::string FaultOf(const std::vector<std::string>& syllable) {
    bool vowel = false;
    for (const std::string& name : syllable) {
        const auto phoneme = kPhonemes.find(name);
        if (phoneme == kPhonemes.end()) return "no sound \"" + name + "\"; there are " + KeysOf(kPhonemes);
        vowel |= phoneme->second.vowel;
    }
    return vowel ? "" : "every syllable needs a vowel";
}

Pronunciations::Pronunciations(std::string_view text, const std::string& fileName) : mFileName(fileName) {
    std::istringstream lines{std::string(text)};
    int number = 0;
    for (std::string line; std::getline(lines, line);) {
        ++number;
        const std::vector<std::string> words = Words(line);
        if (words.size() < 2 || words[0][0] == '#') continue;
        std::vector<std::vector<std::string>>& syllables = mWords[Letters(words[0])];
        syllables.assign(1, {});
        for (size_t i = 1; i < words.size(); ++i) {
            if (words[i] == ".")
                syllables.emplace_back();
            else
                syllables.back().push_back(words[i]);
        }
        for (const std::vector<std::string>& syllable : syllables)
            if (const std::string fault = FaultOf(syllable); !fault.empty())
                throw ScoreError(fileName + ":" + std::to_string(number) + ": " + fault);
    }
}

Pronunciations Pronunciations::BesideSong(const std::string& folder) {
    const std::filesystem::path list = (std::filesystem::path(folder) / "../words.txt").lexically_normal();
    return Pronunciations(std::filesystem::exists(list) ? ReadTextFile(list.string()) : "", list.string());
}

int Pronunciations::Syllables(const std::string& word) const {
    const auto found = mWords.find(word);
    return found == mWords.end() ? 0 : int(found->second.size());
}

const std::vector<std::string>& Pronunciations::Syllable(const std::string& word, int part) const {
    if (part >= Syllables(word)) throw ScoreError("no pronunciation of \"" + word + "\"");
    return mWords.find(word)->second[size_t(part)];
}

} // namespace song
