#include "middleware/runtime/CompressionAlgorithm.h"

namespace Nimbrel {

void CompressionAlgorithm::Compress(const Buffer& content, Buffer& out) {
    ScopedCS lock(mLock);
    const ProfilingUnit::Scope time(mCompression);
    out.Clear();
    CompressImpl(content.GetContent(), out);
    mBytesIn += content.GetContentSize();
    mBytesOut += out.GetContentSize();
}

bool CompressionAlgorithm::Decompress(Buffer& content) {
    ScopedCS lock(mLock);
    const ProfilingUnit::Scope time(mDecompression);
    Buffer out;
    const bool whole = DecompressImpl(content.GetContent(), out);
    if (!whole) out.Clear();
    content = out;
    return whole;
}

} // namespace Nimbrel
