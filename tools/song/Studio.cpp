#include "tools/song/Studio.h"

#include "tools/song/Crowd.h"
#include "tools/song/Drums.h"
#include "tools/song/Keys.h"
#include "tools/song/Singer.h"
#include "tools/song/Strings.h"
#include "tools/song/Workers.h"

#include <algorithm>
#include <cmath>
#include <mutex>

namespace song {

namespace {

constexpr double kTail = 2.8;     // seconds after the last bar for everything to ring out
constexpr double kCeiling = 0.72; // leaves room for the crowd and the game's own sounds
constexpr double kMixLevel = -16; // loudness of the whole song

// Where each part sits when the score says nothing else, in loudness.
const std::map<std::string, double> kLevels = {{"drums", -17},   {"bass", -20.5}, {"guitar", -19.5},
                                               {"solo", -18.5},  {"lead", -20.5}, {"harmony", -21.5},
                                               {"audience", -22}};
constexpr double kBackingLevel = -23.5;

// "crunch -2 0.3" after "sound guitar": a preset, then decibels and a place between left and right.
struct SoundLine {
    std::string preset;
    double level = 0, pan = 0;
};

SoundLine FindSound(const Score& score, const std::string& part, const std::string& preset) {
    SoundLine line{preset};
    const auto found = score.sounds.find(part);
    if (found == score.sounds.end()) return line;
    const std::vector<std::string> words = Words(found->second);
    if (!words.empty()) line.preset = words[0];
    if (words.size() > 1) line.level = ParseNumber(words[1]);
    if (words.size() > 2) line.pan = ParseNumber(words[2]);
    return line;
}

std::string PresetsFor(const std::string& part) {
    if (part == "drums") return "room hall";
    if (part == "lead" || part == "high" || part == "low") return SingerNames();
    if (part == "guitar" || part == "solo" || part == "bass") return StringPresetNames();
    return StringPresetNames() + " " + KeyPresetNames();
}

// Rounds off what sticks out above the limit and leaves the rest alone: the first instant of a plucked
// string.
void RoundPeaks(Buffer& buffer, float limit) {
    const float knee = limit / 2;
    for (float& x : buffer) {
        const float over = std::fabs(x) - knee;
        if (over > 0) x = std::copysign(knee + knee * SoftClip(over / knee), x);
    }
}

void SetLoudness(Stereo& sound, double level) {
    constexpr double kHeadroom = 13; // decibels from a part's loudness to its highest peaks
    const double now = Loudness(sound);
    if (now < -90) return;
    for (Buffer* side : {&sound.left, &sound.right}) {
        Scale(*side, DbToGain(level - now));
        RoundPeaks(*side, float(DbToGain(level + kHeadroom)));
    }
}

double LevelOf(const std::string& part) {
    const auto found = kLevels.find(part);
    return found == kLevels.end() ? kBackingLevel : found->second;
}

class Session {
public:
    Session(const Score& score, const Arrangement& song, const Pronunciations& words)
        : mScore(score), mSong(song), mWords(words), mFrames(Frames(song.clock.Seconds(song.end) + kTail)) {}

    Recording Run(int threads) {
        std::vector<std::function<void()>> takes = {[this] { Drums(); }};
        if (mSong.parts.count("bass")) takes.push_back([this] { Bass(); });
        if (mSong.parts.count("guitar")) takes.push_back([this] { Guitar(); });
        if (mSong.voices.count("lead")) takes.push_back([this] { Lead(); });
        if (mSong.voices.size() > 1) takes.push_back([this] { Harmony(); });
        for (const auto& [part, notes] : mSong.parts)
            if (part != "bass" && part != "guitar") takes.push_back([this, &part = part] { Backing(part); });
        if (!mSong.audience.empty()) takes.push_back([this] { Audience(); });
        if (!mSong.tambourine.empty()) takes.push_back([this] { Tambourine(); });
        RunAll(takes, threads);

        Stereo backing(mFrames);
        for (const auto& [part, sound] : mBackings) backing.Add(sound);
        KeepPair("backing", "", std::move(backing));

        Recording recording;
        for (const char* place : {"drums", "bass", "guitar", "lead", "harmony", "backing", "audience"})
            for (Channel& channel : mChannels[place]) recording.channels.push_back(std::move(channel));
        return recording;
    }

private:
    void Keep(const std::string& place, Channel channel) {
        const std::lock_guard guard(mLock);
        mChannels[place].push_back(std::move(channel));
    }

    void KeepPair(const std::string& place, const std::string& instrument, Stereo sound) {
        Keep(place, {place + " left", instrument, -1, std::move(sound.left)});
        Keep(place, {place + " right", instrument, 1, std::move(sound.right)});
    }

    void Drums() {
        const SoundLine line = FindSound(mScore, "drums", "room");
        constexpr double kKick = 0.62, kSnare = 1.0;
        const bool big = line.preset == "hall";
        DrumChannels drums = PlayDrums(mSong, big ? DrumSound{0.5, 1.3} : DrumSound{0.34, 0.6}, mFrames);
        Compressor{-16, 2.5, 0.012, 0.1, 2}.Run(drums.snare);
        Stereo all = drums.kit;
        all.Add(drums.kick, 0, kKick, 0);
        all.Add(drums.snare, 0, kSnare, 0);
        const double gain = DbToGain(LevelOf("drums") + line.level - Loudness(all));
        Scale(drums.kick, kKick * gain);
        Scale(drums.snare, kSnare * gain);
        Scale(drums.kit.left, gain);
        Scale(drums.kit.right, gain);
        Keep("drums", {"kick", "drum", 0, std::move(drums.kick)});
        Keep("drums", {"snare", "drum", 0, std::move(drums.snare)});
        Keep("drums", {"kit left", "drum", -1, std::move(drums.kit.left)});
        Keep("drums", {"kit right", "drum", 1, std::move(drums.kit.right)});
    }

    void Bass() {
        const SoundLine line = FindSound(mScore, "bass", "pick");
        Stereo bass(mFrames);
        bass.Add(PlayStrings(mSong, mSong.parts.at("bass"), *FindStringPreset(line.preset), 0, mFrames), 0, 1,
                 0);
        SetLoudness(bass, LevelOf("bass") + line.level);
        Scale(bass.left, std::sqrt(2.0));
        Keep("bass", {"bass", "bass", 0, std::move(bass.left)});
    }

    // Two takes side by side; a solo is one take in the middle, with a sound of its own.
    void Guitar() {
        const SoundLine line = FindSound(mScore, "guitar", "crunch"),
                        solo = FindSound(mScore, "solo", line.preset);
        std::vector<Note> rhythm, alone;
        for (const Note& note : mSong.parts.at("guitar"))
            (InSolo(note.tick) ? alone : rhythm).push_back(note);

        Stereo guitar(mFrames);
        guitar.left = PlayStrings(mSong, rhythm, *FindStringPreset(line.preset), 1, mFrames);
        guitar.right = PlayStrings(mSong, rhythm, *FindStringPreset(line.preset), 2, mFrames);
        guitar.Add(Reverb{0.5, 0.35, 4000, 0.004}.Run(guitar), 0.16);
        SetLoudness(guitar, LevelOf("guitar") + line.level);
        if (!alone.empty()) {
            Stereo lead(mFrames);
            lead.Add(PlayStrings(mSong, alone, *FindStringPreset(solo.preset), 3, mFrames), 0, 1, 0);
            lead.Add(Reverb{1.5, 0.8, 4500, 0.03}.Run(lead), 0.3);
            SetLoudness(lead, LevelOf("solo") + solo.level);
            guitar.Add(lead);
        }
        KeepPair("guitar", "guitar", std::move(guitar));
    }

    bool InSolo(int tick) const {
        const auto solos = mSong.solos.find("guitar");
        return solos != mSong.solos.end() && Contains(solos->second, tick);
    }

    Buffer Voice(const std::string& name, const SoundLine& line, int take, double detune) const {
        Buffer voice =
            Sing(mSong, mSong.voices.at(name), mWords, FindSinger(line.preset), take, detune, mFrames);
        Filter(voice, {Biquad::HighPass(95), Biquad::Peak(320, 0.9, -2), Biquad::Peak(3300, 0.6, 4.5),
                       Biquad::HighShelf(7000, 5)});
        Scale(voice, 0.25 / std::max(Peak(voice), 1e-6f));
        Compressor{-32, 2.5, 0.04, 0.4, 6}.Run(voice); // the level of whole words
        Compressor{-20, 4, 0.003, 0.1, 3}.Run(voice);  // their peaks
        return voice;
    }

    void Lead() {
        const SoundLine line = FindSound(mScore, "lead", "tenor");
        Buffer voice = Voice("lead", line, 1, 0);
        AddInto(voice, Voice("lead", line, 2, 7), Frames(0.017), 0.22);
        const Stereo plate = Reverb{1.9, 0.8, 5500, 0.03}.Run(voice);
        AddEcho(voice, mSong.clock.Seconds(480), 0.2, 0.09, 2800);
        Stereo lead(mFrames);
        lead.Add(voice, 0, 1, 0);
        AddInto(lead.left, plate.left, 0, 0.15);
        AddInto(lead.left, plate.right, 0, 0.15);
        lead.right = lead.left;
        SetLoudness(lead, LevelOf("lead") + line.level);
        Scale(lead.left, std::sqrt(2.0));
        Keep("lead", {"lead", "vocals", 0, std::move(lead.left)});
    }

    void Harmony() {
        Stereo choir(mFrames);
        for (const std::string name : {"high", "low"}) {
            if (!mSong.voices.count(name)) continue;
            const SoundLine line = FindSound(mScore, name, "alto");
            const double side = name == "high" ? 0.55 : -0.55;
            const int take = name == "high" ? 3 : 5;
            choir.Add(Voice(name, line, take, -4), 0, DbToGain(line.level), side);
            choir.Add(Voice(name, line, take + 1, 6), Frames(0.021), 0.6 * DbToGain(line.level), -side);
        }
        choir.Add(Reverb{2.2, 0.9, 5000, 0.03}.Run(choir), 0.35);
        SetLoudness(choir, LevelOf("harmony"));
        KeepPair("harmony", "vocals", std::move(choir));
    }

    void Audience() {
        Stereo hall = SingAlong(mSong, mWords, mFrames);
        SetLoudness(hall, LevelOf("audience"));
        KeepPair("audience", kAudience, std::move(hall));
    }

    void KeepBacking(const std::string& part, Stereo sound) {
        const std::lock_guard guard(mLock);
        mBackings.emplace(part, std::move(sound));
    }

    void Backing(const std::string& part) {
        const SoundLine line = FindSound(mScore, part, "organ");
        Stereo sound(mFrames);
        if (const StringPreset* strings = FindStringPreset(line.preset)) {
            sound.Add(PlayStrings(mSong, mSong.parts.at(part), *strings, 4, mFrames), 0, 1, line.pan);
        } else {
            const Stereo keys = PlayKeys(mSong, mSong.parts.at(part), line.preset, mFrames);
            sound.Add(keys.left, 0, 1, std::clamp(line.pan - 0.6, -1.0, 1.0));
            sound.Add(keys.right, 0, 1, std::clamp(line.pan + 0.6, -1.0, 1.0));
        }
        sound.Add(Reverb{1.8, 0.85, 4500, 0.02}.Run(sound), 0.2);
        SetLoudness(sound, LevelOf(part) + line.level);
        KeepBacking(part, std::move(sound));
    }

    void Tambourine() {
        Stereo sound(mFrames);
        int take = 0;
        for (int tick : mSong.tambourine)
            sound.Add(ShakeTambourine(0.8, take++ % 5), Frames(mSong.clock.Seconds(tick)), 0.3, 0.35);
        SetLoudness(sound, kBackingLevel - 4);
        KeepBacking("tambourine", std::move(sound));
    }

    const Score& mScore;
    const Arrangement& mSong;
    const Pronunciations& mWords;
    const size_t mFrames;
    std::mutex mLock;
    std::map<std::string, std::vector<Channel>> mChannels;
    std::map<std::string, Stereo> mBackings;
};

// The gain that brings the whole mix to its loudness and keeps it below the ceiling, shared by all channels:
// what the game adds up again is the mastered song.
void Master(Recording& recording) {
    Stereo mix = recording.Mix();
    const double gain = DbToGain(kMixLevel - Loudness(mix));
    Scale(mix.left, gain);
    Scale(mix.right, gain);
    const Buffer limit = MasterGain(mix.left, mix.right, kCeiling);
    for (Channel& channel : recording.channels)
        for (size_t i = 0; i < channel.sound.size(); ++i) channel.sound[i] *= float(gain) * limit[i];
}

} // namespace

Stereo Recording::Mix() const {
    Stereo mix(channels.empty() ? 0 : channels[0].sound.size());
    for (const Channel& channel : channels)
        if (channel.instrument != kAudience) mix.Add(channel.sound, 0, 1, channel.pan);
    return mix;
}

void CheckSounds(const Score& score) {
    for (const auto& [part, text] : score.sounds) {
        const int line = score.LineOf("sound " + part);
        const std::vector<std::string> words = Words(text), presets = Words(PresetsFor(part));
        if (words.empty() || std::find(presets.begin(), presets.end(), words[0]) == presets.end())
            score.Refuse(line, "no sound \"" + text + "\" for " + part + "; there are " + PresetsFor(part));
        try {
            FindSound(score, part, "");
        } catch (const std::invalid_argument& error) {
            score.Refuse(line, "after the sound come decibels and a place from -1 to 1, but " +
                                   std::string(error.what()));
        }
    }
}

Recording Record(const Score& score, const Arrangement& song, const Pronunciations& words, int threads) {
    Recording recording = Session(score, song, words).Run(threads);
    Master(recording);
    return recording;
}

// The power of each moment, a tenth of a second apart, as the ear weighs it.
static std::vector<double> Moments(Stereo sound) {
    Filter(sound, {Biquad::HighPass(38, 0.5), Biquad::HighShelf(1500, 4)});
    const size_t window = Frames(0.4), step = Frames(0.1);
    std::vector<double> powers;
    for (size_t at = 0; at + window <= sound.left.size(); at += step) {
        double sum = 0;
        for (size_t i = at; i < at + window; ++i)
            sum += double(sound.left[i]) * sound.left[i] + double(sound.right[i]) * sound.right[i];
        powers.push_back(sum / double(window));
    }
    return powers;
}

static double Level(double power) { return 10 * std::log10(power + 1e-12) - 0.7; }

double LoudestMoment(Stereo sound) {
    for (Buffer* side : {&sound.left, &sound.right}) side->resize(side->size() + Frames(0.4));
    const std::vector<double> powers = Moments(std::move(sound));
    return Level(*std::max_element(powers.begin(), powers.end()));
}

double Loudness(const Stereo& sound) {
    const std::vector<double> powers = Moments(sound);
    // Silence does not count, nor what lies ten decibels below the rest.
    double gate = 1e-7, mean = 0;
    for (int pass = 0; pass < 2; ++pass) {
        double sum = 0, count = 1e-9;
        for (double power : powers) {
            if (power < gate) continue;
            sum += power;
            ++count;
        }
        mean = sum / count;
        gate = std::max(gate, mean / 10);
    }
    return Level(mean);
}

Stereo Loop(const Recording& recording, double seconds) {
    Stereo loop = recording.Mix();
    const size_t end = std::min(Frames(seconds), loop.left.size());
    for (Buffer* side : {&loop.left, &loop.right}) {
        for (size_t i = end; i < side->size(); ++i) (*side)[(i - end) % end] += (*side)[i];
        side->resize(end);
    }
    const double peak = std::max(Peak(loop.left), Peak(loop.right));
    for (Buffer* side : {&loop.left, &loop.right}) Scale(*side, kCeiling / std::max(peak, kCeiling));
    return loop;
}

Stereo Preview(const Recording& recording, double start) {
    constexpr double kSeconds = 15, kFade = 0.8;
    const Stereo mix = recording.Mix();
    Stereo preview(Frames(kSeconds));
    const size_t from = Frames(start);
    for (size_t i = 0; i < preview.left.size() && from + i < mix.left.size(); ++i) {
        const double t = double(i) / kRate;
        const float fade = float(std::min({1.0, t / kFade, (kSeconds - t) / kFade}));
        preview.left[i] = fade * mix.left[from + i];
        preview.right[i] = fade * mix.right[from + i];
    }
    return preview;
}

} // namespace song
