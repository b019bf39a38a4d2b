#include "middleware/runtime/Buffer.h"

#include "middleware/runtime/SystemError.h"

#include <algorithm>
#include <numeric>

namespace Nimbrel {

void Buffer::AppendData(const void* data, uint32_t length, uint32_t position) {
    if (length == 0) return;
    if (position == kAtEnd) position = GetContentSize();
    const std::size_t end = std::size_t(position) + length;

    auto* source = static_cast<const uint8_t*>(data);
    const bool within = !mContent.empty() && std::less_equal<>()(mContent.data(), source) &&
                        std::less<>()(source, mContent.data() + mContent.size());
    const std::size_t offset = within ? std::size_t(source - mContent.data()) : 0;
    if (end > mContent.size()) mContent.resize(end);
    if (within) source = mContent.data() + offset; // growing may have moved it
    std::memmove(mContent.data() + position, source, length);
}

Buffer& Buffer::operator+=(const Buffer& other) {
    AppendData(other.GetContentPtr(), other.GetContentSize());
    return *this;
}

bool Buffer::CopyContent(void* destination, uint32_t length, uint32_t offset) const {
    if (offset > GetContentSize() || length > GetContentSize() - offset) {
        SystemError::SignalError(SystemError::kExtractionOverflow);
        return false;
    }
    std::copy_n(GetContentPtr() + offset, length, static_cast<uint8_t*>(destination));
    return true;
}

// ---- Checksum

uint8_t Buffer::ComputeCheckSum(std::span<const uint8_t> bytes, uint8_t key) {
    const std::size_t whole = bytes.size() / 4 * 4;
    uint32_t sum = 0;
    for (std::size_t i = 0; i < whole; i += 4) {
        uint32_t word;
        std::memcpy(&word, &bytes[i], 4);
        sum += word;
    }
    const auto rest = bytes.subspan(whole);
    key = std::accumulate(rest.begin(), rest.end(), key);
    return uint8_t(key + sum + (sum >> 8) + (sum >> 16) + (sum >> 24));
}

void Buffer::AppendCheckSum(uint8_t key) { mContent.push_back(ComputeCheckSum(mContent, key)); }

bool Buffer::IsCheckSumValid(uint8_t key) const {
    return !mContent.empty() &&
           ComputeCheckSum(GetContent().first(mContent.size() - 1), key) == mContent.back();
}

void Buffer::StripCheckSum() {
    if (!mContent.empty()) mContent.pop_back();
}

} // namespace Nimbrel
