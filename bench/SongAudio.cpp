// A song of ten channels, enciphered, read, decoded and mixed as in the game, against libvorbis alone
// decoding the same sound. The first should take no more than 1.2 times as long as the second.
#include "synth/StandardStream.h"
#include "synth/VorbisReader.h"
#include "tests/synth/Sound.h"

#include <benchmark/benchmark.h>
#include <vorbis/codec.h>

#include <algorithm>
#include <random>

namespace {

constexpr int kSeconds = 20;
constexpr int kChannels = 10;

// Chords and noise that come and go, so that the encoder has the work of real music.
std::vector<uint8_t> MakeSong(bool enciphered) {
    std::minstd_rand random(1);
    Channels sound(kChannels, Samples(kSeconds * kRate));
    for (int c = 0; c < kChannels; c++)
        for (int i = 0; i < kSeconds * kRate; i++) {
            const double t = double(i) / kRate, beat = t * 2 - std::floor(t * 2);
            double sample = 0;
            for (int harmonic = 1; harmonic < 12; harmonic++)
                sample += std::sin(2 * std::numbers::pi * 110 * (c + 2) * harmonic * t) / harmonic;
            const double noise = double(random()) / std::minstd_rand::max() - 0.5;
            sound[c][i] = float((0.2 * sample + 0.3 * noise) * std::exp(-3 * beat));
        }
    MoggWriter::Options options;
    if (enciphered) options.key = kKey;
    return MakeMogg(sound, kRate, options);
}

void GamePlaysTheSong(benchmark::State& state) {
    ClockSetStepped(true);
    const auto file = std::make_shared<const std::vector<char>>([] {
        const std::vector<uint8_t> song = MakeSong(true);
        return std::vector<char>(song.begin(), song.end());
    }());
    for (auto _ : state) {
        StandardStream song(VorbisReader::OpenMogg(std::make_unique<MemFile>(file), kKey), 0, 0);
        while (!song.IsReady()) song.SynthPoll();
        song.Play();
        std::vector<float> frame(2 * 800);
        while (!song.IsFinished()) {
            song.SynthPoll();
            const int64_t before = OSGetTime();
            ClockNextFrame();
            AXMix(frame.data(), 800, before);
        }
        benchmark::DoNotOptimize(frame.data());
    }
}

void LibvorbisDecodesTheSong(benchmark::State& state) {
    const std::vector<uint8_t> song = MakeSong(false);
    MoggHeader head;
    head.Read(song, song.size());
    const std::span<const uint8_t> data = std::span(song).subspan(head.dataOffset);
    for (auto _ : state) {
        ogg_sync_state sync;
        ogg_stream_state stream;
        ogg_page page;
        ogg_packet packet;
        vorbis_info info;
        vorbis_comment comment;
        vorbis_dsp_state dsp;
        vorbis_block block;
        ogg_sync_init(&sync);
        vorbis_info_init(&info);
        vorbis_comment_init(&comment);
        int packets = 0;
        int64_t samples = 0;
        for (size_t at = 0; at < data.size();) {
            const size_t step = std::min<size_t>(32768, data.size() - at);
            std::copy_n(data.data() + at, step, ogg_sync_buffer(&sync, long(step)));
            ogg_sync_wrote(&sync, long(step));
            at += step;
            while (ogg_sync_pageout(&sync, &page) == 1) {
                if (ogg_page_bos(&page)) ogg_stream_init(&stream, ogg_page_serialno(&page));
                ogg_stream_pagein(&stream, &page);
                while (ogg_stream_packetout(&stream, &packet) == 1) {
                    if (packets++ < 3) {
                        vorbis_synthesis_headerin(&info, &comment, &packet);
                        if (packets < 3) continue;
                        vorbis_synthesis_init(&dsp, &info);
                        vorbis_block_init(&dsp, &block);
                        continue;
                    }
                    if (vorbis_synthesis(&block, &packet) == 0) vorbis_synthesis_blockin(&dsp, &block);
                    float** pcm;
                    while (const int count = vorbis_synthesis_pcmout(&dsp, &pcm)) {
                        benchmark::DoNotOptimize(pcm[0]);
                        samples += count;
                        vorbis_synthesis_read(&dsp, count);
                    }
                }
            }
        }
        if (samples != kSeconds * kRate) state.SkipWithError("the sound has another length");
        vorbis_block_clear(&block);
        vorbis_dsp_clear(&dsp);
        vorbis_comment_clear(&comment);
        vorbis_info_clear(&info);
        ogg_stream_clear(&stream);
        ogg_sync_clear(&sync);
    }
}

BENCHMARK(LibvorbisDecodesTheSong)->Unit(benchmark::kMillisecond);
BENCHMARK(GamePlaysTheSong)->Unit(benchmark::kMillisecond);

} // namespace
