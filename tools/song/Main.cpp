// falwen_song: turns the songs, sound effects and menu music under data into what the game reads.
#include "synth/MoggWriter.h"
#include "tools/song/Catalogue.h"
#include "tools/song/Chart.h"
#include "tools/song/Ratings.h"
#include "tools/song/Recipe.h"
#include "tools/song/Syllables.h"
#include "tools/song/Wave.h"
#include "tools/song/Workers.h"

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <filesystem>
#include <malloc.h>
#include <map>
#include <thread>

namespace {

using namespace song;

constexpr const char* kUsage = R"(falwen_song [OPTIONS] OUT [SONG...] [--effects FILE...] [--music FILE...]
  SONG      a folder such as data/songs/gaslight: writes its chart, its sound, a preview and its entry in the
            catalogue into a folder of its name under OUT/songs
  --effects recipes: writes each sound as OUT/sfx/FILE/NAME.wav
  --music   scores without a singer: writes each as a loop, OUT/sfx/streams/NAME.mogg
options:
  --threads N
  --key DIGITS enciphers the sound of songs and loops
  --pack    lists the songs in OUT/songs.dta, beside those that it has: the game plays them once OUT lies in its
            folder content/
  --chart   leaves the sound of the songs out
  --waves   adds their mix and every channel as wave files
)";

struct Options {
    std::string out;
    std::vector<std::string> songs, effects, music;
    int threads = int(std::thread::hardware_concurrency());
    bool chartOnly = false, waves = false, pack = false;
    std::optional<MoggKey> key;
};

bool ReadOptions(int count, char** arguments, Options& options) {
    const std::map<std::string, bool*> switches = {
        {"--chart", &options.chartOnly}, {"--waves", &options.waves}, {"--pack", &options.pack}};
    const std::map<std::string, std::vector<std::string>*> lists = {{"--effects", &options.effects},
                                                                    {"--music", &options.music}};
    std::vector<std::string>* inputs = &options.songs;
    for (int i = 1; i < count; ++i) {
        const std::string argument = arguments[i];
        if (switches.contains(argument))
            *switches.at(argument) = true;
        else if (lists.contains(argument))
            inputs = lists.at(argument);
        else if (argument == "--threads" && i + 1 < count)
            options.threads = std::max(1, std::atoi(arguments[++i]));
        else if (argument == "--key" && i + 1 < count)
            options.key = ParseMoggKey(arguments[++i]);
        else if (argument.starts_with("--"))
            return false;
        else if (options.out.empty())
            options.out = argument;
        else
            inputs->push_back(argument);
    }
    return !options.songs.empty() || !options.effects.empty() || !options.music.empty();
}

void WriteMogg(const std::string& fileName, const std::vector<const Buffer*>& channels,
               const Options& options) {
    MoggWriter writer(int(channels.size()), int(kRate), {.key = options.key});
    std::vector<const float*> samples;
    for (const Buffer* channel : channels) samples.push_back(channel->data());
    writer.Write(samples, int(channels[0]->size()));
    WriteFile(fileName, writer.Finish());
}

void WriteWaves(const std::string& path, const Recording& recording) {
    for (const Channel& channel : recording.channels) {
        std::string name = channel.name;
        std::replace(name.begin(), name.end(), ' ', '_');
        WriteWave(path + "." + name + ".wav", {&channel.sound});
    }
    const Stereo mix = recording.Mix();
    WriteWave(path + ".mix.wav", {&mix.left, &mix.right});
}

void MakeSong(const std::string& folder, const Options& options) {
    const std::string file = (std::filesystem::path(folder) / "song.txt").string();
    const Score score = ReadScore(file);
    CheckEntry(score);
    CheckSounds(score);
    const Arrangement arrangement = Arrange(score);
    const Pronunciations words = Pronunciations::BesideSong(folder);
    CheckWords(score, arrangement, words);
    if (!IsLesson(score)) {
        const std::vector<Rating> ratings = Rate(arrangement);
        CheckSteps(ratings, file);
        CheckEnergy(arrangement, file);
        std::printf("%s\n%s", score.shortName.c_str(), RatingTable(ratings).c_str());
    }
    const std::string path = options.out + "/songs/" + score.shortName + "/" + score.shortName;
    WriteFile(path + ".mid", MidiFile(WriteChart(arrangement, score.shortName)));
    if (options.chartOnly) return;

    const Recording recording = Record(score, arrangement, words, options.threads);
    std::vector<const Buffer*> channels;
    for (const Channel& channel : recording.channels) channels.push_back(&channel.sound);
    WriteMogg(path + ".mogg", channels, options);
    const Stereo preview = Preview(recording, PreviewStart(score, arrangement));
    WriteMogg(path + "_prev.mogg", {&preview.left, &preview.right}, options);
    if (options.waves) WriteWaves(path, recording);
    WriteFile(path + ".dta", CatalogueEntry(score, arrangement, recording.channels));
}

void MakeEffectFile(const std::string& fileName, const Options& options) {
    const std::string folder = options.out + "/sfx/" + std::filesystem::path(fileName).stem().string() + "/";
    for (const Effect& effect : MakeEffects(ReadTextFile(fileName), fileName))
        WriteWave(folder + effect.name + ".wav", {&effect.sound.left, &effect.sound.right});
}

void MakeMusic(const std::string& fileName, const Options& options) {
    const Score score = ReadScore(fileName);
    CheckSounds(score);
    const Arrangement arrangement = Arrange(score);
    const Recording recording = Record(score, arrangement, Pronunciations(""), options.threads);
    const Stereo loop = Loop(recording, arrangement.clock.Seconds(arrangement.end));
    const std::string path = options.out + "/sfx/streams/" + std::filesystem::path(fileName).stem().string();
    WriteMogg(path + ".mogg", {&loop.left, &loop.right}, options);
    if (options.waves) WriteWave(path + ".wav", {&loop.left, &loop.right});
}

void ListSongs(const Options& options) {
    const std::string list = options.out + "/songs.dta";
    Entries entries;
    for (const std::string& folder : options.songs) {
        const std::string name = std::filesystem::path(folder).lexically_normal().filename().string();
        std::string entry = ReadTextFile(options.out + "/songs/" + name + "/" + name + ".dta");
        entry.erase(entry.find_last_not_of('\n') + 1);
        entries.emplace_back(name, entry);
    }
    WriteFile(list, UpdateCatalogue(std::filesystem::exists(list) ? ReadTextFile(list) : "", entries));
}

void MakeAll(const Options& options) {
    std::vector<std::function<void()>> tasks;
    const auto add = [&](const std::string& input, std::function<void()> task) {
        tasks.push_back([=] {
            const auto start = std::chrono::steady_clock::now();
            task();
            const std::chrono::duration<double> seconds = std::chrono::steady_clock::now() - start;
            std::printf("%s: %.1f s\n", input.c_str(), seconds.count());
        });
    };
    for (const std::string& folder : options.songs) add(folder, [&] { MakeSong(folder, options); });
    for (const std::string& file : options.music) add(file, [&] { MakeMusic(file, options); });
    for (const std::string& file : options.effects) add(file, [&] { MakeEffectFile(file, options); });
    RunAll(tasks, options.threads);
    if (options.pack) ListSongs(options);
}

} // namespace

int main(int count, char** arguments) {
    Options options;
    if (!ReadOptions(count, arguments, options)) {
        std::fputs(kUsage, stderr);
        return 2;
    }
    // Every take is a buffer as long as its song. Taken from the system anew each time, they cost a quarter
    // of all.
    mallopt(M_MMAP_THRESHOLD, 1 << 30);
    mallopt(M_TRIM_THRESHOLD, 1 << 30);
    try {
        MakeAll(options);
    } catch (const std::exception& error) {
        std::fprintf(stderr, "%s\n", error.what());
        return 1;
    }
    return 0;
}
