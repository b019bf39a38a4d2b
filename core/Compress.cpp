#include "core/Compress.h"

#include <zlib.h>

static constexpr int kRawDeflate = -15;

static z_stream Setup(const void* src, int srcLen, void* dst, int dstLen) {
    z_stream stream = {};
    stream.next_in = static_cast<Bytef*>(const_cast<void*>(src));
    stream.avail_in = srcLen;
    stream.next_out = static_cast<Bytef*>(dst);
    stream.avail_out = dstLen;
    return stream;
}

bool CompressMem(const void* src, int srcLen, void* dst, int& dstLen) {
    z_stream stream = Setup(src, srcLen, dst, dstLen);
    if (deflateInit2(&stream, Z_DEFAULT_COMPRESSION, Z_DEFLATED, kRawDeflate, 9, Z_DEFAULT_STRATEGY) !=
        Z_OK) {
        return false;
    }
    const int result = deflate(&stream, Z_FINISH);
    dstLen = static_cast<int>(stream.total_out);
    deflateEnd(&stream);
    return result == Z_STREAM_END;
}

bool DecompressMem(const void* src, int srcLen, void* dst, int& dstLen) {
    z_stream stream = Setup(src, srcLen, dst, dstLen);
    if (inflateInit2(&stream, kRawDeflate) != Z_OK) return false;
    const int result = inflate(&stream, Z_FINISH);
    dstLen = static_cast<int>(stream.total_out);
    inflateEnd(&stream);
    return result == Z_STREAM_END;
}
