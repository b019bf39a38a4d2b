// falwen_speech [--clips | --songs] OUT LINES...: speaks the lines of text files. Each has a name, then what
// is said:
//
//     # a remark
//     g_strum  Hold the green fret, and strum as the note arrives.
//
// Of data/speech/lessons.txt it makes, below OUT:
//   sfx/streams/vo/NAME.mogg      the sound of each line
//   speech/lessons_events.dta     (NAME "NAME") for each, as "streaming_vo" wants its events
//   speech/lessons_captions.dta   (vo_NAME "text") for each, to be shown while it is heard
// With --clips, lines for panels that speak (meta/shell/VoiceoverPanel.h):
//   sfx/streams/vo/NAME.bik       the sound, in the form of clips
//   speech/retry_events.dta       (vo_NAME "sfx/streams/vo/NAME.bik") for each, as "voiceovers" wants them
// With --songs, clips that belong to songs, which the lines are named after:
//   songs/NAME/intro.bik          of the file intro.txt; the song lists it as (loading_sounds "intro.mogg")
// and the captions go by the names that the game has for such clips (meta/shell/ContextChecker.h).
//
// The voice is espeak-ng's, which runs as a program. This is a program of its own so that a change here has
// no song recorded again.
#include "synth/MoggWriter.h"
#include "tools/song/Text.h"

#include <sys/wait.h>

#include <spawn.h>
#include <unistd.h>

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstring>
#include <filesystem>
#include <set>
#include <sstream>
#include <stdexcept>

namespace {

struct Line {
    std::string name, text;
};

std::vector<Line> ReadLines(const std::string& fileName) {
    std::istringstream file(song::ReadTextFile(fileName));
    std::vector<Line> lines;
    std::set<std::string> names;
    for (std::string row; std::getline(file, row);) {
        std::istringstream words(row);
        Line line;
        if (!(words >> line.name) || line.name[0] == '#') continue;
        std::getline(words >> std::ws, line.text);
        if (line.text.empty()) throw std::runtime_error(fileName + ": " + line.name + " says nothing");
        if (!names.insert(line.name).second)
            throw std::runtime_error(fileName + ": two lines are called " + line.name);
        lines.push_back(line);
    }
    return lines;
}

void RunVoice(const std::string& text, const std::string& waveFile) {
    const char* const arguments[] = {"espeak-ng",      "-v", "en-gb",      "-s",   "150", "-w",
                                     waveFile.c_str(), "--", text.c_str(), nullptr};
    pid_t voice;
    const int error =
        posix_spawnp(&voice, arguments[0], nullptr, nullptr, const_cast<char* const*>(arguments), environ);
    if (error) throw std::runtime_error(std::string("espeak-ng: ") + std::strerror(error));
    int status = 0;
    if (waitpid(voice, &status, 0) < 0 || status != 0)
        throw std::runtime_error("espeak-ng cannot say: " + text);
}

struct Speech {
    int rate;
    std::vector<float> samples;
};

// The voice writes a plain head of 44 bytes, then 16-bit samples of one channel.
Speech ReadWave(const std::string& fileName) {
    constexpr size_t kRateAt = 24, kHead = 44;
    const std::string bytes = song::ReadTextFile(fileName);
    if (bytes.size() <= kHead || bytes.compare(36, 4, "data") != 0)
        throw std::runtime_error(fileName + " is not the wave file that was expected");
    Speech speech;
    std::memcpy(&speech.rate, bytes.data() + kRateAt, sizeof speech.rate);
    for (size_t at = kHead; at + 2 <= bytes.size(); at += 2) {
        int16_t sample;
        std::memcpy(&sample, bytes.data() + at, sizeof sample);
        speech.samples.push_back(float(sample) / 32768);
    }
    return speech;
}

constexpr float kSilence = 0.003f;

// How loud the voice is while it speaks: pauses between words don't count.
float Loudness(const Speech& speech) {
    const size_t block = speech.rate / 20;
    double sum = 0;
    size_t count = 0;
    for (size_t at = 0; at + block <= speech.samples.size(); at += block) {
        double energy = 0;
        for (size_t i = at; i < at + block; ++i) energy += speech.samples[i] * speech.samples[i];
        constexpr double kPause = 0.02 * 0.02;
        if (energy < kPause * block) continue;
        sum += energy;
        count += block;
    }
    return count > 0 ? static_cast<float>(std::sqrt(sum / count)) : 0;
}

// All lines are equally loud, and none begins or ends with silence.
void Level(Speech& speech) {
    constexpr float kLoudness = 0.105f, kPeak = 0.98f;
    std::vector<float>& samples = speech.samples;
    const auto heard = [](float sample) { return std::abs(sample) > kSilence; };
    samples.erase(std::find_if(samples.rbegin(), samples.rend(), heard).base(), samples.end());
    samples.erase(samples.begin(), std::find_if(samples.begin(), samples.end(), heard));
    float peak = kSilence;
    for (float sample : samples) peak = std::max(peak, std::abs(sample));
    const float gain = std::min(kLoudness / std::max(Loudness(speech), kSilence), kPeak / peak);
    for (float& sample : samples) sample *= gain;
}

// A clip is the song audio file without its head.
void Speak(const std::string& text, const std::filesystem::path& file) {
    std::filesystem::create_directories(file.parent_path());
    const std::string wave = file.string() + ".wav";
    RunVoice(text, wave);
    Speech speech = ReadWave(wave);
    std::filesystem::remove(wave);
    Level(speech);
    std::vector<uint8_t> mogg = MakeMogg({speech.samples}, speech.rate);
    if (file.extension() == ".bik")
        mogg.erase(mogg.begin(), mogg.begin() + MoggHeader::SizeFrom(mogg, mogg.size()));
    song::WriteFile(file.string(), mogg);
}

enum class Kind { kEvents, kClips, kSongs };

void SpeakFile(const std::string& fileName, const std::filesystem::path& out, Kind kind) {
    const std::string stem = std::filesystem::path(fileName).stem().string();
    std::string events, captions;
    for (const auto& [name, text] : ReadLines(fileName)) {
        std::string sound = "sfx/streams/vo/" + name, token = "vo_" + name;
        if (kind == Kind::kSongs) {
            sound = "songs/" + name + "/" + stem;
            token = "'ctx|" + name + "|loading_sounds|0'";
        }
        sound += kind == Kind::kEvents ? ".mogg" : ".bik";
        Speak(text, out / sound);
        captions += "(" + token + " " + song::Quoted(text) + ")\n";
        if (kind == Kind::kEvents) events += "(" + name + " " + song::Quoted(name) + ")\n";
        if (kind == Kind::kClips) events += "(" + token + " " + song::Quoted(sound) + ")\n";
    }
    const std::string lists = (out / "speech" / stem).string();
    if (!events.empty()) song::WriteFile(lists + "_events.dta", events);
    song::WriteFile(lists + "_captions.dta", captions);
}

} // namespace

int main(int count, char** arguments) {
    const std::string option = count > 1 ? arguments[1] : "";
    const Kind kind = option == "--clips" ? Kind::kClips : option == "--songs" ? Kind::kSongs : Kind::kEvents;
    const int out = kind == Kind::kEvents ? 1 : 2;
    if (count < out + 2) {
        std::fprintf(stderr, "usage: %s [--clips | --songs] OUT LINES...\n", arguments[0]);
        return 2;
    }
    try {
        for (int i = out + 1; i < count; ++i) SpeakFile(arguments[i], arguments[out], kind);
    } catch (const std::exception& error) {
        std::fprintf(stderr, "%s\n", error.what());
        return 1;
    }
    return 0;
}
