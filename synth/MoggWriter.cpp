#include "synth/MoggWriter.h"

#include <algorithm>
#include <stdexcept>
#include <vorbis/vorbisenc.h>

static constexpr int kSerialNumber = 1;
static constexpr int kWriteStep = 4096; // samples handed to the encoder at a time

struct MoggWriter::Encoder {
    vorbis_info info;
    vorbis_comment comment;
    vorbis_dsp_state dsp;
    vorbis_block block;
    ogg_stream_state stream;

    Encoder(int channels, int sampleRate, float quality) {
        vorbis_info_init(&info);
        // Channels are separate instruments: joining them as stereo or surround would let one bleed into
        // another, and the sixth of six would be taken for a subwoofer.
        int coupled = 0;
        if (vorbis_encode_setup_vbr(&info, channels, sampleRate, quality) != 0 ||
            vorbis_encode_ctl(&info, OV_ECTL_COUPLING_SET, &coupled) != 0 ||
            vorbis_encode_setup_init(&info) != 0) {
            vorbis_info_clear(&info);
            throw std::invalid_argument("Vorbis cannot hold this number of channels at this sample rate");
        }
        vorbis_comment_init(&comment);
        vorbis_analysis_init(&dsp, &info);
        vorbis_block_init(&dsp, &block);
        ogg_stream_init(&stream, kSerialNumber);
    }

    ~Encoder() {
        ogg_stream_clear(&stream);
        vorbis_block_clear(&block);
        vorbis_dsp_clear(&dsp);
        vorbis_comment_clear(&comment);
        vorbis_info_clear(&info);
    }

    Encoder(const Encoder&) = delete;
    Encoder& operator=(const Encoder&) = delete;
};

MoggWriter::MoggWriter(int channels, int sampleRate, const Options& options)
    : mOptions(options), mSampleRate(sampleRate) {
    if (channels < 1 || channels > 255 || options.granularityMs < 1)
        throw std::invalid_argument("no such song audio file");
    mEncoder = std::make_unique<Encoder>(channels, sampleRate, options.quality);
    mHeader.granularityMs = uint32_t(options.granularityMs);

    ogg_packet identification, comment, setup;
    vorbis_analysis_headerout(&mEncoder->dsp, &mEncoder->comment, &identification, &comment, &setup);
    for (ogg_packet* packet : {&identification, &comment, &setup})
        ogg_stream_packetin(&mEncoder->stream, packet);
    TakePages(true);
}

MoggWriter::~MoggWriter() = default;

void MoggWriter::Write(std::span<const float* const> channels, int count) {
    if (int(channels.size()) != mEncoder->info.channels)
        throw std::invalid_argument("wrong number of channels");
    for (int done = 0; done < count; done += kWriteStep) {
        const int step = std::min(kWriteStep, count - done);
        float** buffer = vorbis_analysis_buffer(&mEncoder->dsp, step);
        for (size_t i = 0; i < channels.size(); i++) std::copy_n(channels[i] + done, step, buffer[i]);
        vorbis_analysis_wrote(&mEncoder->dsp, step);
        TakePackets();
    }
}

// A packet opens a page of its own, and a seek point, when the last point lies a granule behind. Decoding
// from there uses up the first packet to prime the overlap, so sound begins where that packet ends: at its
// granule position.
void MoggWriter::TakePackets() {
    Encoder& encoder = *mEncoder;
    const int64_t spacing = std::max<int64_t>(1, int64_t(mSampleRate) * mOptions.granularityMs / 1000);
    while (vorbis_analysis_blockout(&encoder.dsp, &encoder.block) == 1) {
        vorbis_analysis(&encoder.block, nullptr);
        vorbis_bitrate_addblock(&encoder.block);
        ogg_packet packet;
        while (vorbis_bitrate_flushpacket(&encoder.dsp, &packet)) {
            std::vector<MoggSeekPoint>& points = mHeader.points;
            if (points.empty() || packet.granulepos >= points.back().sample + spacing) {
                TakePages(true);
                points.push_back({uint32_t(mData.size()), points.empty() ? 0 : uint32_t(packet.granulepos)});
            }
            ogg_stream_packetin(&encoder.stream, &packet);
            TakePages(false);
        }
    }
}

void MoggWriter::TakePages(bool all) {
    ogg_page page;
    while (all ? ogg_stream_flush(&mEncoder->stream, &page) : ogg_stream_pageout(&mEncoder->stream, &page)) {
        mData.insert(mData.end(), page.header, page.header + page.header_len);
        mData.insert(mData.end(), page.body, page.body + page.body_len);
    }
}

std::vector<uint8_t> MoggWriter::Finish() {
    vorbis_analysis_wrote(&mEncoder->dsp, 0);
    TakePackets();
    TakePages(true);
    if (mHeader.points.empty()) throw std::logic_error("a song audio file needs samples");

    if (mOptions.key) {
        mHeader.version = MoggHeader::kEnciphered;
        mHeader.nonce = MakeMoggNonce(*mOptions.key, mData);
        MoggCipher(*mOptions.key, mHeader.nonce).Apply(mData);
    }
    std::vector<uint8_t> file = mHeader.Write();
    file.insert(file.end(), mData.begin(), mData.end());
    return file;
}

std::vector<uint8_t> MakeMogg(const std::vector<std::vector<float>>& channels, int sampleRate,
                              const MoggWriter::Options& options) {
    MoggWriter writer(int(channels.size()), sampleRate, options);
    std::vector<const float*> pointers;
    size_t length = channels.empty() ? 0 : channels[0].size();
    for (const std::vector<float>& channel : channels) {
        pointers.push_back(channel.data());
        length = std::min(length, channel.size());
    }
    writer.Write(pointers, int(length));
    return writer.Finish();
}
