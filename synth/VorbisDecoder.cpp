#include "synth/VorbisDecoder.h"

#include <algorithm>
#include <cstring>
#include <vorbis/codec.h>

static constexpr int kHeaders = 3;
static constexpr int kMaxSampleRate = 192000;

struct VorbisDecoder::State {
    ogg_sync_state sync;
    ogg_stream_state stream;
    ogg_packet packet;
    vorbis_info info;
    vorbis_comment comment;
    vorbis_dsp_state dsp;
    vorbis_block block;
    bool hasStream = false;
    bool hasDsp = false;
    bool lastPage = false;

    State() {
        ogg_sync_init(&sync);
        vorbis_info_init(&info);
        vorbis_comment_init(&comment);
    }

    ~State() {
        if (hasDsp) {
            vorbis_block_clear(&block);
            vorbis_dsp_clear(&dsp);
        }
        vorbis_comment_clear(&comment);
        vorbis_info_clear(&info);
        if (hasStream) ogg_stream_clear(&stream);
        ogg_sync_clear(&sync);
    }
};

VorbisDecoder::VorbisDecoder() : mState(std::make_unique<State>()) {}
VorbisDecoder::~VorbisDecoder() = default;

std::span<uint8_t> VorbisDecoder::Buffer(size_t size) {
    return {reinterpret_cast<uint8_t*>(ogg_sync_buffer(&mState->sync, long(size))), size};
}

void VorbisDecoder::Feed(size_t size) { ogg_sync_wrote(&mState->sync, long(size)); }

int VorbisDecoder::Channels() const { return mState->info.channels; }
int VorbisDecoder::SampleRate() const { return int(mState->info.rate); }

// ---- Pages and packets

static bool BeginsVorbis(const ogg_page& page) {
    return ogg_page_bos(&page) && page.body_len > 7 && std::memcmp(page.body, "\x01vorbis", 7) == 0;
}

bool VorbisDecoder::NextPacket() {
    State& state = *mState;
    while (true) {
        // A gap answers -1: the sound goes on behind it.
        while (state.hasStream) {
            const int found = ogg_stream_packetout(&state.stream, &state.packet);
            if (found == 1) return true;
            if (found == 0) break;
        }
        if (state.lastPage) return false;
        ogg_page page;
        int found;
        while ((found = ogg_sync_pageout(&state.sync, &page)) < 0) { // skipped what is no page
        }
        if (found == 0) return false;
        if (!state.hasStream && BeginsVorbis(page)) {
            ogg_stream_init(&state.stream, ogg_page_serialno(&page));
            state.hasStream = true;
        }
        if (state.hasStream && ogg_stream_pagein(&state.stream, &page) == 0)
            state.lastPage = ogg_page_eos(&page);
    }
}

bool VorbisDecoder::ReadHeaders() {
    State& state = *mState;
    while (mHeaders < kHeaders && !mFailed && NextPacket()) {
        mFailed = vorbis_synthesis_headerin(&state.info, &state.comment, &state.packet) != 0;
        if (!mFailed && ++mHeaders == kHeaders) mFailed = !StartStream();
    }
    return mHeaders == kHeaders && !mFailed;
}

bool VorbisDecoder::StartStream() {
    State& state = *mState;
    if (state.info.channels < 1 || state.info.rate < 1 || state.info.rate > kMaxSampleRate) return false;
    if (vorbis_synthesis_init(&state.dsp, &state.info) != 0) return false;
    vorbis_block_init(&state.dsp, &state.block);
    return state.hasDsp = true;
}

void VorbisDecoder::Restart() {
    State& state = *mState;
    ogg_sync_reset(&state.sync);
    if (state.hasStream) ogg_stream_reset(&state.stream);
    if (state.hasDsp) vorbis_synthesis_restart(&state.dsp);
    state.lastPage = false;
    mEnded = false;
}

// ---- Samples

// Points at decoded samples, at most `count`; the caller uses them up.
int VorbisDecoder::Decode(float**& samples, int count) {
    State& state = *mState;
    while (true) {
        const int ready = vorbis_synthesis_pcmout(&state.dsp, &samples);
        if (ready > 0) return std::min(ready, count);
        if (!NextPacket()) {
            mEnded = state.lastPage;
            return 0;
        }
        if (vorbis_synthesis(&state.block, &state.packet) == 0)
            vorbis_synthesis_blockin(&state.dsp, &state.block);
    }
}

int VorbisDecoder::Read(std::span<float* const> channels, int offset, int count) {
    if (mHeaders < kHeaders || mFailed) return 0;
    int done = 0;
    while (done < count) {
        float** samples;
        const int step = Decode(samples, count - done);
        if (step == 0) break;
        const size_t shared = std::min(channels.size(), size_t(Channels()));
        for (size_t i = 0; i < shared; i++) std::copy_n(samples[i], step, channels[i] + offset + done);
        vorbis_synthesis_read(&mState->dsp, step);
        done += step;
    }
    return done;
}

int VorbisDecoder::Skip(int count) { return Read({}, 0, count); }
