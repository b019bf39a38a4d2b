#pragma once

// The bytes that key a cipher or a keyed checksum.

#include "middleware/runtime/Buffer.h"
#include "middleware/runtime/String.h"

namespace Nimbrel {

class Key {
public:
    Key() = default;
    Key(const void* bytes, std::size_t length)
        : mBytes(static_cast<const uint8_t*>(bytes), static_cast<const uint8_t*>(bytes) + length) {}
    explicit Key(std::span<const uint8_t> bytes) : mBytes(bytes.begin(), bytes.end()) {}

    uint32_t GetLength() const { return uint32_t(mBytes.size()); }
    const uint8_t* GetContentPtr() const { return mBytes.data(); }
    std::span<const uint8_t> GetContent() const { return mBytes; }
    bool operator==(const Key&) const = default;

    String ToString() const; // two lower-case hexadecimal digits a byte
    static Key FromString(std::string_view hexadecimal); // empty when the text is nothing of the kind

private:
    qVector<uint8_t> mBytes;
};

} // namespace Nimbrel
