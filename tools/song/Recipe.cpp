#include "tools/song/Recipe.h"

#include "tools/song/Crowd.h"
#include "tools/song/Drums.h"
#include "tools/song/Keys.h"
#include "tools/song/Strings.h"
#include "tools/song/Studio.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <optional>
#include <set>

namespace song {

namespace {

// "tone sine 440 > 220 for 0.2 at 0.1 level -6": a kind, what it is made of, and how it is placed.
struct Layer {
    std::string kind;
    std::vector<std::string> words;
    std::map<std::string, double> settings;

    double Get(const std::string& setting, double otherwise) const {
        const auto found = settings.find(setting);
        return found == settings.end() ? otherwise : found->second;
    }
    const std::string& Word(size_t i) const {
        if (i >= words.size()) throw std::invalid_argument(kind + " needs more words");
        return words[i];
    }
    double Number(size_t i) const { return std::stod(Word(i)); }
};

Layer ReadLayer(const std::vector<std::string>& words) {
    static const std::set<std::string> kSettings = {"for", "at", "level", "pan", "rise", "fall"};
    Layer layer{words[0], {}, {}};
    for (size_t i = 1; i < words.size(); ++i) {
        const std::string& word = words[i];
        const bool setting = kSettings.contains(word);
        if (setting && i + 1 == words.size()) throw std::invalid_argument(word + " needs a number");
        if (setting)
            layer.settings[word] = std::stod(words[++i]);
        else
            layer.words.push_back(word);
    }
    return layer;
}

// "300 > 2000" from word i on; without an arrow both are the same.
std::pair<double, double> Range(const Layer& layer, size_t i) {
    const double from = layer.Number(i);
    return {from, i + 2 < layer.words.size() && layer.words[i + 1] == ">" ? layer.Number(i + 2) : from};
}

void Shape(Buffer& sound, const Layer& layer, double seconds) {
    const double rise = layer.Get("rise", 0.002), fall = layer.Get("fall", seconds / 4);
    for (size_t i = 0; i < sound.size(); ++i) {
        const double t = double(i) / kRate;
        const double end = std::min(1.0, (seconds - t) / 0.004);
        sound[i] *= float((t < rise ? t / rise : std::exp(-(t - rise) / fall)) * std::max(end, 0.0));
    }
}

Stereo Centre(const Buffer& sound) {
    Stereo out(sound.size());
    out.Add(sound, 0, 1, 0);
    return out;
}

Stereo Tone(const Layer& layer, Random&) {
    const std::string& wave = layer.Word(0);
    const auto [from, to] = Range(layer, 1);
    const double seconds = layer.Get("for", 0.2);
    const int overtones = wave == "sine" ? 1 : wave == "soft" ? 5 : wave == "bright" ? 14 : 0;
    if (overtones == 0) throw std::invalid_argument("no wave " + wave);
    Buffer tone(Frames(seconds));
    double phase = 0;
    for (size_t i = 0; i < tone.size(); ++i) {
        const double hertz = from * std::pow(to / from, double(i) / double(tone.size()));
        phase += 2 * kPi * hertz / kRate;
        for (int k = 1; k <= overtones && k * hertz < 16000; ++k)
            tone[i] += float(std::sin(k * phase) / (k * k));
    }
    Shape(tone, layer, seconds);
    return Centre(tone);
}

Stereo Wind(const Layer& layer, Random& random) {
    const auto [from, to] = Range(layer, 0);
    const double seconds = layer.Get("for", 0.3);
    Stereo wind(Frames(seconds));
    for (Buffer* side : {&wind.left, &wind.right}) {
        double low = 0, middle = 0; // a filter whose pitch may move while it sounds
        for (size_t i = 0; i < side->size(); ++i) {
            const double hertz = from * std::pow(to / from, double(i) / double(side->size()));
            const double f = 2 * std::sin(kPi * std::min(hertz, 7000.0) / kRate);
            low += f * middle;
            middle += f * (random.Signed() - low - 0.7 * middle);
            (*side)[i] = float(middle);
        }
        Shape(*side, layer, seconds);
    }
    return wind;
}

Stereo DrumLayer(const Layer& layer, Random& random) {
    const double velocity = layer.words.size() > 1 ? layer.Number(1) : 1;
    const int take = int(3 * random.Unit());
    if (layer.Word(0) == "tambourine") return Centre(ShakeTambourine(velocity, take));
    return Centre(StrikeDrum(ParseDrum(layer.words[0]), velocity, take));
}

// "string crunch x e2" or "key organ e4 g4 b4": a preset and its notes, an x for muted strings.
Note ReadNotes(const Layer& layer, int ticks) {
    Note note{0, ticks, {}};
    for (size_t i = 1; i < layer.words.size(); ++i) {
        if (layer.words[i] == "x")
            note.dead = true;
        else if (layer.words[i] == "bend")
            note.marks |= kBend;
        else
            note.pitches.push_back(ParsePitch(layer.words[i]));
    }
    if (note.pitches.empty()) throw std::invalid_argument(layer.kind + " needs notes");
    return note;
}

Stereo Played(const Layer& layer, Random&) {
    Arrangement scene;
    scene.clock.Add(0, 60);
    const double seconds = layer.Get("for", 0.5);
    const Note note = ReadNotes(layer, int(seconds * 480));
    const size_t frames = Frames(seconds + 0.6);
    if (layer.kind == "key") return PlayKeys(scene, {note}, layer.Word(0), frames);
    const StringPreset* preset = FindStringPreset(layer.Word(0));
    if (!preset) throw std::invalid_argument("no string sound " + layer.words[0]);
    return Centre(PlayStrings(scene, {note}, *preset, 1, frames));
}

Stereo People(const Layer& layer, Random& random) {
    const std::string seed = std::to_string(random.Unit());
    if (layer.kind == "claps") return ClapTogether(int(layer.Number(0)), seed);
    Stereo crowd = Cheer(layer.Number(0), layer.Get("for", 3), seed);
    if (!layer.settings.count("rise") && !layer.settings.count("fall")) return crowd;
    for (Buffer* side : {&crowd.left, &crowd.right}) Shape(*side, layer, layer.Get("for", 3));
    return crowd;
}

using Maker = Stereo (*)(const Layer&, Random&);
const std::map<std::string, Maker> kMakers = {
    {"tone", Tone},  {"wind", Wind},    {"drum", DrumLayer}, {"string", Played},
    {"key", Played}, {"crowd", People}, {"claps", People},
};

class RecipeReader {
public:
    std::vector<Effect> Run(std::string_view recipes, std::string_view fileName) {
        int number = 0;
        try {
            while (!recipes.empty()) {
                ++number;
                const size_t end = std::min(recipes.find('\n'), recipes.size());
                Line(recipes.substr(0, end));
                recipes.remove_prefix(std::min(end + 1, recipes.size()));
            }
            Finish();
        } catch (const std::logic_error& error) {
            throw ScoreError(std::string(fileName) + ":" + std::to_string(number) + ": " + error.what());
        }
        return std::move(mEffects);
    }

private:
    void Line(std::string_view line) {
        const std::vector<std::string> words = Words(line);
        if (words.empty() || line[0] == '#') return;
        if (line[0] != ' ') {
            Finish();
            if (words[0] != "sound" || words.size() != 2)
                throw std::invalid_argument("expected \"sound NAME\"");
            mEffects.push_back({words[1], Stereo()});
            mRandom.emplace(words[1]);
            return;
        }
        if (mEffects.empty()) throw std::invalid_argument("a layer without a sound");
        Add(ReadLayer(words));
    }

    void Add(const Layer& layer) {
        if (layer.kind == "room") {
            mRoom = {layer.Number(0), layer.Number(1)};
        } else if (layer.kind == "peak") {
            mPeak = layer.Number(0);
        } else if (layer.kind == "loud") {
            mLoud = layer.Number(0);
        } else if (layer.kind == "loop") {
            mEffects.back().loops = true;
        } else {
            const auto maker = kMakers.find(layer.kind);
            if (maker == kMakers.end()) throw std::invalid_argument("no layer " + layer.kind);
            Mix(maker->second(layer, *mRandom), layer);
        }
    }

    void Mix(const Stereo& layer, const Layer& settings) {
        Stereo& sound = mEffects.back().sound;
        const size_t at = Frames(settings.Get("at", 0));
        const size_t needed = std::max(sound.left.size(), at + layer.left.size());
        sound.left.resize(needed);
        sound.right.resize(needed);
        const double gain = DbToGain(settings.Get("level", 0)), pan = settings.Get("pan", 0);
        AddInto(sound.left, layer.left, at, gain * std::min(1.0, 1 - pan));
        AddInto(sound.right, layer.right, at, gain * std::min(1.0, 1 + pan));
    }

    void Finish() {
        if (mEffects.empty()) return;
        Effect& effect = mEffects.back();
        Stereo& sound = effect.sound;
        if (mRoom.first > 0) {
            const size_t longer = sound.left.size() + (effect.loops ? 0 : Frames(mRoom.first * 0.9));
            sound.left.resize(longer);
            sound.right.resize(longer);
            sound.Add(Reverb{mRoom.first, 0.7, 5000, 0.01}.Run(sound), mRoom.second);
        }
        const double peak = std::max({Peak(sound.left), Peak(sound.right), 1e-6f});
        if (effect.loops)
            Close(sound);
        else
            End(sound, 0.0004 * peak);
        double gain = DbToGain(mPeak) / peak;
        if (mLoud) gain = std::min(gain, DbToGain(*mLoud - LoudestMoment(sound)));
        Scale(sound.left, gain);
        Scale(sound.right, gain);
        mRoom = {0, 0};
        mPeak = -3;
        mLoud.reset();
    }

    // Cuts off the silence, and fades what may still ring there, or it would click.
    static void End(Stereo& sound, double silence) {
        size_t end = sound.left.size();
        while (end > 1 && std::fabs(sound.left[end - 1]) + std::fabs(sound.right[end - 1]) < silence) --end;
        const size_t fade = std::min(Frames(0.004), end);
        for (Buffer* side : {&sound.left, &sound.right}) {
            side->resize(end);
            for (size_t i = 0; i < fade; ++i) (*side)[end - 1 - i] *= float(i) / float(fade);
        }
    }

    // Blends the last second into the first, so that the end runs on into the beginning.
    static void Close(Stereo& sound) {
        const size_t blend = std::min(Frames(1), sound.left.size() / 2), kept = sound.left.size() - blend;
        for (Buffer* side : {&sound.left, &sound.right}) {
            for (size_t i = 0; i < blend; ++i) {
                const double x = kPi / 2 * double(i) / double(blend);
                (*side)[i] = float((*side)[i] * std::sin(x) + (*side)[kept + i] * std::cos(x));
            }
            side->resize(kept);
        }
    }

    std::vector<Effect> mEffects;
    std::optional<Random> mRandom;
    std::pair<double, double> mRoom = {0, 0};
    double mPeak = -3;
    std::optional<double> mLoud;
};

} // namespace

std::vector<Effect> MakeEffects(std::string_view recipes, std::string_view fileName) {
    return RecipeReader().Run(recipes, fileName);
}

} // namespace song
