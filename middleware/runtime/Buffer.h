#pragma once

// A growable array of bytes that several owners may share: every packet and message of the middleware.

#include "middleware/runtime/RootObject.h"

#include <bit>
#include <cstring>
#include <span>
#include <type_traits>

namespace Nimbrel {

using qBuffer = qVector<uint8_t>; // a plain vector of bytes, not shared

// What goes on the wire as its own bytes, least significant first, which is how this machine keeps it.
template <class T>
concept WireValue = std::is_arithmetic_v<T> || std::is_enum_v<T>;
static_assert(std::endian::native == std::endian::little);

class Buffer : public RefCountedObject {
public:
    static constexpr uint32_t kAtEnd = 0xFFFFFFFF;

    explicit Buffer(uint32_t capacity = 1024) { mContent.reserve(capacity); }
    explicit Buffer(std::span<const uint8_t> content) : mContent(content.begin(), content.end()) {}

    // ---- Content. Whatever makes it longer fills the gap with zeros.

    uint8_t* GetContentPtr() { return mContent.data(); }
    const uint8_t* GetContentPtr() const { return mContent.data(); }
    uint32_t GetContentSize() const { return uint32_t(mContent.size()); }
    std::span<const uint8_t> GetContent() const { return mContent; }
    void SetContentSize(uint32_t size) { mContent.resize(size); }
    void Clear() { mContent.clear(); }

    // The source may lie within this buffer.
    void AppendData(const void* data, uint32_t length, uint32_t position = kAtEnd);
    Buffer& operator+=(const Buffer& other);

    // False, with nothing copied, when the content ends before.
    bool CopyContent(void* destination, uint32_t length, uint32_t offset = 0) const;

    bool operator==(const Buffer& other) const { return mContent == other.mContent; }

    // ---- The one-byte checksum that ends a packet. The key depends on the kind of stream.

    static uint8_t ComputeCheckSum(std::span<const uint8_t> bytes, uint8_t key);
    void AppendCheckSum(uint8_t key);
    bool IsCheckSumValid(uint8_t key) const; // false for an empty buffer
    void StripCheckSum();

private:
    qVector<uint8_t> mContent;
};

} // namespace Nimbrel
