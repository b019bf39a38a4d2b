#pragma once
// Streams to and from the bytes of inputs.

#include "core/MemStream.h"

#include <memory>
#include <string>

inline std::string BytesOf(const MemStream& stream) { return {stream.Buffer(), size_t(stream.Size())}; }

template <class... Order> std::unique_ptr<MemStream> StreamOf(const std::string& bytes, Order... order) {
    auto stream = std::make_unique<MemStream>(order...);
    stream->Write(bytes.data(), int(bytes.size()));
    stream->Seek(0, BinStream::kSeekBegin);
    return stream;
}
