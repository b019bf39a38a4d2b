#include "platform/Film.h"

#include <theora/theoradec.h>
#include <theora/theoraenc.h>

#include <algorithm>
#include <string_view>
#include <vector>

namespace {

uint8_t Byte(int value) { return uint8_t(std::clamp(value, 0, 255)); }

// Brightness runs from 16 to 235, the colour differences around 128; factors are in 65536ths.
GXColor ToRgb(int y, int cb, int cr) {
    const int grey = 76309 * (y - 16) + 32768;
    cb -= 128;
    cr -= 128;
    return {Byte((grey + 104597 * cr) >> 16), Byte((grey - 25675 * cb - 53279 * cr) >> 16),
            Byte((grey + 132201 * cb) >> 16), 255};
}

struct Ycbcr {
    uint8_t y, cb, cr;
};
Ycbcr FromRgb(GXColor c) {
    return {Byte((16829 * c.r + 33039 * c.g + 6416 * c.b + (16 << 16) + 32768) >> 16),
            Byte((-9714 * c.r - 19071 * c.g + 28784 * c.b + (128 << 16) + 32768) >> 16),
            Byte((28784 * c.r - 24103 * c.g - 4681 * c.b + (128 << 16) + 32768) >> 16)};
}

} // namespace

// ---- Reading

struct FilmReader::State {
    Source mSource;
    ogg_sync_state mSync;
    ogg_stream_state mStream;
    bool mStreamOpen = false;
    th_info mInfo;
    th_comment mComment;
    th_setup_info* mSetup = nullptr;
    th_dec_ctx* mDecoder = nullptr;
    th_ycbcr_buffer mFrame;

    State() {
        ogg_sync_init(&mSync);
        th_info_init(&mInfo);
        th_comment_init(&mComment);
    }
    ~State() {
        th_decode_free(mDecoder);
        th_setup_free(mSetup);
        th_comment_clear(&mComment);
        th_info_clear(&mInfo);
        if (mStreamOpen) ogg_stream_clear(&mStream);
        ogg_sync_clear(&mSync);
    }

    static bool BeginsPictures(const ogg_page& page) {
        constexpr std::string_view kHead = "\x80theora";
        const std::string_view body(reinterpret_cast<const char*>(page.body), size_t(page.body_len));
        return ogg_page_bos(&page) && body.starts_with(kHead);
    }

    bool NextPage(ogg_page& page) {
        while (ogg_sync_pageout(&mSync, &page) != 1) {
            constexpr int kBytes = 16384;
            const int got = mSource(ogg_sync_buffer(&mSync, kBytes), kBytes);
            if (got <= 0) return false;
            ogg_sync_wrote(&mSync, got);
        }
        return true;
    }

    // The first stream of pictures is the film's; pages of others, such as its sound, are passed over.
    bool NextPacket(ogg_packet& packet) {
        while (!mStreamOpen || ogg_stream_packetout(&mStream, &packet) != 1) {
            ogg_page page;
            if (!NextPage(page)) return false;
            if (!mStreamOpen && !BeginsPictures(page)) continue;
            if (!mStreamOpen) mStreamOpen = ogg_stream_init(&mStream, ogg_page_serialno(&page)) == 0;
            ogg_stream_pagein(&mStream, &page);
        }
        return true;
    }
};

FilmReader::FilmReader() = default;
FilmReader::~FilmReader() = default;

bool FilmReader::Open(Source source) {
    constexpr unsigned kLargestSide = 2048; // the decoder takes room for whatever size a file claims
    mState = std::make_unique<State>();
    State& film = *mState;
    film.mSource = std::move(source);
    ogg_packet packet;
    int result = 1;
    while (result > 0 && film.NextPacket(packet)) {
        result = th_decode_headerin(&film.mInfo, &film.mComment, &film.mSetup, &packet);
        if (result != 0) continue; // one more header, or an error
        if (film.mInfo.frame_width > kLargestSide || film.mInfo.frame_height > kLargestSide) break;
        film.mDecoder = th_decode_alloc(&film.mInfo, film.mSetup);
        // The packet that ended the headers is the first frame.
        if (film.mDecoder && th_decode_packetin(film.mDecoder, &packet, nullptr) == 0)
            th_decode_ycbcr_out(film.mDecoder, film.mFrame);
        else
            break;
        return true;
    }
    mState.reset();
    return false;
}

int FilmReader::Width() const { return int(mState->mInfo.pic_width); }
int FilmReader::Height() const { return int(mState->mInfo.pic_height); }

double FilmReader::FrameRate() const {
    const th_info& info = mState->mInfo;
    return info.fps_numerator && info.fps_denominator ? double(info.fps_numerator) / info.fps_denominator
                                                      : 30;
}

double FilmReader::Aspect() const {
    const th_info& info = mState->mInfo;
    const double dot = info.aspect_numerator && info.aspect_denominator
                           ? double(info.aspect_numerator) / info.aspect_denominator
                           : 1;
    return dot * Width() / std::max(Height(), 1);
}

bool FilmReader::NextFrame() {
    ogg_packet packet;
    if (!mState || !mState->NextPacket(packet)) return false;
    // A damaged frame leaves the last picture standing.
    if (th_decode_packetin(mState->mDecoder, &packet, nullptr) == 0)
        th_decode_ycbcr_out(mState->mDecoder, mState->mFrame);
    return true;
}

void FilmReader::GetPixels(GXColor* pixels) const {
    const th_info& info = mState->mInfo;
    const auto& planes = mState->mFrame;
    const int acrossShift = info.pixel_fmt == TH_PF_444 ? 0 : 1,
              downShift = info.pixel_fmt == TH_PF_420 ? 1 : 0;
    for (int y = 0; y < Height(); ++y) {
        const int row = y + int(info.pic_y);
        const uint8_t* light = planes[0].data + row * planes[0].stride;
        const uint8_t* blue = planes[1].data + (row >> downShift) * planes[1].stride;
        const uint8_t* red = planes[2].data + (row >> downShift) * planes[2].stride;
        for (int x = 0; x < Width(); ++x) {
            const int column = x + int(info.pic_x);
            *pixels++ = ToRgb(light[column], blue[column >> acrossShift], red[column >> acrossShift]);
        }
    }
}

// ---- Writing

struct FilmWriter::State {
    Target mTarget;
    ogg_stream_state mStream;
    th_enc_ctx* mEncoder;
    int mWidth, mHeight; // in whole blocks
    int mPictureWidth, mPictureHeight;
    std::vector<uint8_t> mPlanes[3];

    void WritePages(bool flush) {
        ogg_page page;
        while ((flush ? ogg_stream_flush(&mStream, &page) : ogg_stream_pageout(&mStream, &page)) != 0) {
            mTarget(page.header, int(page.header_len));
            mTarget(page.body, int(page.body_len));
        }
    }
};

FilmWriter::FilmWriter(Target target, int width, int height, int framesPerSecond, int quality)
    : mState(std::make_unique<State>()) {
    State& film = *mState;
    film.mTarget = std::move(target);
    film.mPictureWidth = width;
    film.mPictureHeight = height;
    film.mWidth = (width + 15) & ~15;
    film.mHeight = (height + 15) & ~15;
    for (std::vector<uint8_t>& plane : film.mPlanes) plane.resize(size_t(film.mWidth) * film.mHeight);
    ogg_stream_init(&film.mStream, 1);

    th_info info;
    th_info_init(&info);
    info.frame_width = film.mWidth;
    info.frame_height = film.mHeight;
    info.pic_width = width;
    info.pic_height = height;
    info.fps_numerator = framesPerSecond;
    info.fps_denominator = 1;
    info.aspect_numerator = info.aspect_denominator = 1;
    info.pixel_fmt = TH_PF_444;
    info.quality = quality;
    film.mEncoder = th_encode_alloc(&info);
    th_info_clear(&info);

    th_comment comment;
    th_comment_init(&comment);
    ogg_packet packet;
    bool first = true;
    while (th_encode_flushheader(film.mEncoder, &comment, &packet) > 0) {
        ogg_stream_packetin(&film.mStream, &packet);
        if (first) film.WritePages(true); // the first header has a page to itself
        first = false;
    }
    film.WritePages(true);
    th_comment_clear(&comment);
}

FilmWriter::~FilmWriter() {
    mState->WritePages(true);
    th_encode_free(mState->mEncoder);
    ogg_stream_clear(&mState->mStream);
}

void FilmWriter::AddFrame(const GXColor* pixels, bool last) {
    State& film = *mState;
    for (int y = 0; y < film.mHeight; ++y)
        for (int x = 0; x < film.mWidth; ++x) {
            const int row = std::min(y, film.mPictureHeight - 1),
                      column = std::min(x, film.mPictureWidth - 1);
            const Ycbcr color = FromRgb(pixels[row * film.mPictureWidth + column]);
            const size_t at = size_t(y) * film.mWidth + x;
            film.mPlanes[0][at] = color.y;
            film.mPlanes[1][at] = color.cb;
            film.mPlanes[2][at] = color.cr;
        }
    th_ycbcr_buffer frame;
    for (int i = 0; i < 3; ++i) frame[i] = {film.mWidth, film.mHeight, film.mWidth, film.mPlanes[i].data()};
    th_encode_ycbcr_in(film.mEncoder, frame);
    ogg_packet packet;
    while (th_encode_packetout(film.mEncoder, last, &packet) > 0) ogg_stream_packetin(&film.mStream, &packet);
    film.WritePages(false);
}
