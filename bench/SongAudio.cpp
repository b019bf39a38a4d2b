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

// Nothing but the library, used as its own examples do.
class BareDecoder {
public:
    BareDecoder() {
        ogg_sync_init(&mSync);
        vorbis_info_init(&mInfo);
        vorbis_comment_init(&mComment);
    }
    ~BareDecoder() {
        vorbis_block_clear(&mBlock);
        vorbis_dsp_clear(&mDsp);
        vorbis_comment_clear(&mComment);
        vorbis_info_clear(&mInfo);
        ogg_stream_clear(&mStream);
        ogg_sync_clear(&mSync);
    }

    // The number of samples.
    int64_t Decode(std::span<const uint8_t> data) {
        constexpr size_t kStep = 32768;
        for (; !data.empty(); data = data.subspan(std::min(kStep, data.size()))) {
            const std::span<const uint8_t> step = data.first(std::min(kStep, data.size()));
            std::ranges::copy(step, ogg_sync_buffer(&mSync, long(step.size())));
            ogg_sync_wrote(&mSync, long(step.size()));
            for (ogg_page page; ogg_sync_pageout(&mSync, &page) == 1;) TakePage(page);
        }
        return mSamples;
    }

private:
    void TakePage(ogg_page& page) {
        if (ogg_page_bos(&page)) ogg_stream_init(&mStream, ogg_page_serialno(&page));
        ogg_stream_pagein(&mStream, &page);
        for (ogg_packet packet; ogg_stream_packetout(&mStream, &packet) == 1;) {
            if (mHeaders < 3)
                TakeHeader(packet);
            else
                TakeSound(packet);
        }
    }
    void TakeHeader(ogg_packet& packet) {
        vorbis_synthesis_headerin(&mInfo, &mComment, &packet);
        if (++mHeaders < 3) return;
        vorbis_synthesis_init(&mDsp, &mInfo);
        vorbis_block_init(&mDsp, &mBlock);
    }
    void TakeSound(ogg_packet& packet) {
        if (vorbis_synthesis(&mBlock, &packet) == 0) vorbis_synthesis_blockin(&mDsp, &mBlock);
        float** samples;
        while (const int count = vorbis_synthesis_pcmout(&mDsp, &samples)) {
            benchmark::DoNotOptimize(samples[0]);
            mSamples += count;
            vorbis_synthesis_read(&mDsp, count);
        }
    }

    ogg_sync_state mSync;
    ogg_stream_state mStream;
    vorbis_info mInfo;
    vorbis_comment mComment;
    vorbis_dsp_state mDsp;
    vorbis_block mBlock;
    int mHeaders = 0;
    int64_t mSamples = 0;
};

void LibvorbisDecodesTheSong(benchmark::State& state) {
    const std::vector<uint8_t> song = MakeSong(false);
    MoggHeader head;
    head.Read(song, song.size());
    for (auto _ : state) {
        if (BareDecoder().Decode(std::span(song).subspan(head.dataOffset)) != kSeconds * kRate)
            state.SkipWithError("the sound has another length");
    }
}

BENCHMARK(LibvorbisDecodesTheSong)->Unit(benchmark::kMillisecond);
BENCHMARK(GamePlaysTheSong)->Unit(benchmark::kMillisecond);

} // namespace
