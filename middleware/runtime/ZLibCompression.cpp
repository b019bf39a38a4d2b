#include "middleware/runtime/ZLibCompression.h"

#include <zlib.h>

#include <algorithm>

namespace Nimbrel {

namespace {

void* AllocateForZLib(void*, unsigned count, unsigned size) {
    return MemoryManager::Allocate(std::size_t(count) * size);
}
void FreeForZLib(void*, void* block) { MemoryManager::Free(block); }

z_stream NewStream() {
    z_stream stream{};
    stream.zalloc = &AllocateForZLib;
    stream.zfree = &FreeForZLib;
    return stream;
}

void SetInput(z_stream& stream, std::span<const uint8_t> input) {
    stream.next_in = const_cast<Bytef*>(input.data()); // it is only read
    stream.avail_in = uInt(input.size());
}

} // namespace

struct ZLibCompression::Streams {
    Streams() {
        constexpr int kWindowBits = 15;
        constexpr int kMemoryLevel = 9;
        const bool ready = inflateInit2(&mInflate, kWindowBits) == Z_OK &&
                           deflateInit2(&mDeflate, Z_DEFAULT_COMPRESSION, Z_DEFLATED, kWindowBits,
                                        kMemoryLevel, Z_DEFAULT_STRATEGY) == Z_OK;
        if (!ready) throw std::bad_alloc();
    }
    ~Streams() {
        inflateEnd(&mInflate);
        deflateEnd(&mDeflate);
    }

    z_stream mInflate = NewStream();
    z_stream mDeflate = NewStream();
};

ZLibCompression::ZLibCompression() : mStreams(std::make_unique<Streams>()) {}
ZLibCompression::~ZLibCompression() = default;

void ZLibCompression::CompressImpl(std::span<const uint8_t> content, Buffer& out) {
    z_stream& stream = mStreams->mDeflate;
    deflateReset(&stream);
    SetInput(stream, content);
    out.SetContentSize(uint32_t(content.size()) + 1);
    stream.next_out = out.GetContentPtr() + 1;
    stream.avail_out = uInt(content.size());
    const bool shorter = deflate(&stream, Z_FINISH) == Z_STREAM_END && stream.total_out < content.size();
    if (shorter) {
        out.GetContentPtr()[0] = uint8_t(std::min<uLong>(1 + content.size() / stream.total_out, 255));
        out.SetContentSize(uint32_t(stream.total_out) + 1);
    } else {
        out.GetContentPtr()[0] = 0;
        out.AppendData(content.data(), uint32_t(content.size()), 1);
    }
}

bool ZLibCompression::DecompressImpl(std::span<const uint8_t> content, Buffer& out) {
    if (content.empty()) return false;
    const auto input = content.subspan(1);
    if (content[0] == 0) {
        out.AppendData(input.data(), uint32_t(input.size()));
        return true;
    }
    z_stream& stream = mStreams->mInflate;
    inflateReset(&stream);
    SetInput(stream, input);
    for (uint64_t room = std::max<uint64_t>(content[0] * content.size(), 64);; room *= 2) {
        out.SetContentSize(uint32_t(std::min<uint64_t>(room, kLongestContent)));
        stream.next_out = out.GetContentPtr() + stream.total_out;
        stream.avail_out = out.GetContentSize() - uInt(stream.total_out);
        const int result = inflate(&stream, Z_FINISH);
        if (result == Z_STREAM_END) break;
        const bool wantsRoom = (result == Z_OK || result == Z_BUF_ERROR) && stream.avail_out == 0;
        if (!wantsRoom || room >= kLongestContent) return false;
    }
    out.SetContentSize(uint32_t(stream.total_out));
    return true;
}

} // namespace Nimbrel
