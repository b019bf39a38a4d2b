// falwen_song: turns the songs under data/songs into what the game reads, a chart and the sound of every
// channel.
#include "synth/MoggWriter.h"
#include "tools/song/Catalogue.h"
#include "tools/song/Chart.h"
#include "tools/song/Wave.h"

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <filesystem>
#include <thread>

namespace {

using namespace song;

struct Options {
    std::string out;
    std::vector<std::string> folders;
    int threads = int(std::thread::hardware_concurrency());
    bool sound = true, waves = false;
};

constexpr const char* kUsage =
    "falwen_song [--threads N] [--chart] [--waves] OUT SONG...\n"
    "  writes OUT/songs.dta and, for each song folder, its chart, its sound and a preview under OUT/songs\n"
    "  --chart leaves the sound out, --waves adds the mix and every channel as wave files\n";

bool ReadOptions(int count, char** arguments, Options& options) {
    for (int i = 1; i < count; ++i) {
        const std::string argument = arguments[i];
        if (argument == "--chart")
            options.sound = false;
        else if (argument == "--waves")
            options.waves = true;
        else if (argument == "--threads" && i + 1 < count)
            options.threads = std::max(1, std::atoi(arguments[++i]));
        else if (argument.starts_with("--"))
            return false;
        else if (options.out.empty())
            options.out = argument;
        else
            options.folders.push_back(argument);
    }
    return !options.folders.empty();
}

void WriteBytes(const std::string& fileName, const std::vector<uint8_t>& bytes) {
    WriteFile(fileName, {reinterpret_cast<const char*>(bytes.data()), bytes.size()});
}

void WriteMogg(const std::string& fileName, const std::vector<const Buffer*>& channels) {
    MoggWriter writer(int(channels.size()), int(kRate));
    std::vector<const float*> samples;
    for (const Buffer* channel : channels) samples.push_back(channel->data());
    writer.Write(samples, int(channels[0]->size()));
    WriteBytes(fileName, writer.Finish());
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

// Answers the song's catalogue entry, empty when only the chart was asked for.
std::string MakeSong(const std::string& folder, const Options& options) {
    const std::filesystem::path source = std::filesystem::path(folder) / "";
    const Score score = ReadScore((source / "song.txt").string());
    const Arrangement arrangement = Arrange(score);
    const std::string path = options.out + "/songs/" + score.shortName + "/" + score.shortName;
    WriteBytes(path + ".mid", MidiFile(WriteChart(arrangement, score.shortName)));
    if (!options.sound) return {};

    const Pronunciations words(ReadTextFile((source.parent_path().parent_path() / "words.txt").string()));
    const Recording recording = Record(score, arrangement, words, options.threads);
    std::vector<const Buffer*> channels;
    for (const Channel& channel : recording.channels) channels.push_back(&channel.sound);
    WriteMogg(path + ".mogg", channels);
    const Stereo preview = Preview(recording, PreviewStart(score, arrangement));
    WriteMogg(path + "_prev.mogg", {&preview.left, &preview.right});
    if (options.waves) WriteWaves(path, recording);
    return CatalogueEntry(score, arrangement, recording.channels);
}

} // namespace

int main(int count, char** arguments) {
    Options options;
    if (!ReadOptions(count, arguments, options)) {
        std::fputs(kUsage, stderr);
        return 2;
    }
    try {
        std::string catalogue;
        for (const std::string& folder : options.folders) {
            const auto start = std::chrono::steady_clock::now();
            catalogue += MakeSong(folder, options);
            const std::chrono::duration<double> seconds = std::chrono::steady_clock::now() - start;
            std::printf("%s: %.1f s\n", folder.c_str(), seconds.count());
        }
        if (options.sound) song::WriteFile(options.out + "/songs.dta", catalogue);
    } catch (const std::exception& error) {
        std::fprintf(stderr, "%s\n", error.what());
        return 1;
    }
    return 0;
}
