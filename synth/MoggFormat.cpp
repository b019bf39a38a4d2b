#include "synth/MoggFormat.h"

#include <algorithm>
#include <charconv>
#include <stdexcept>
#include <tomcrypt.h>

std::optional<MoggKey> ParseMoggKey(std::string_view digits) {
    MoggKey key;
    if (digits.size() != 2 * key.size()) return std::nullopt;
    for (size_t i = 0; i < key.size(); i++) {
        const char* const byte = digits.data() + 2 * i;
        if (std::from_chars(byte, byte + 2, key[i], 16).ptr != byte + 2) return std::nullopt;
    }
    return key;
}

static constexpr size_t kPointSize = 8;

static uint32_t Load32(const uint8_t* p) {
    return uint32_t(p[0]) | uint32_t(p[1]) << 8 | uint32_t(p[2]) << 16 | uint32_t(p[3]) << 24;
}

static void Append32(std::vector<uint8_t>& bytes, uint32_t value) {
    for (int shift = 0; shift < 32; shift += 8) bytes.push_back(uint8_t(value >> shift));
}

static size_t HeadSize(uint32_t version, size_t points) {
    return MoggHeader::kFixedSize + points * kPointSize + (version == MoggHeader::kEnciphered ? 16 : 0);
}

size_t MoggHeader::Size() const { return HeadSize(version, points.size()); }

std::vector<uint8_t> MoggHeader::Write() {
    dataOffset = uint32_t(Size());
    std::vector<uint8_t> bytes;
    bytes.reserve(dataOffset);
    for (uint32_t value : {version, dataOffset, kMapVersion, granularityMs, uint32_t(points.size())})
        Append32(bytes, value);
    for (const MoggSeekPoint& point : points) {
        Append32(bytes, point.byte);
        Append32(bytes, point.sample);
    }
    if (version == kEnciphered) bytes.insert(bytes.end(), nonce.begin(), nonce.end());
    return bytes;
}

size_t MoggHeader::SizeFrom(std::span<const uint8_t> start, size_t fileSize) {
    if (start.size() < kFixedSize) return 0;
    const uint32_t version = Load32(&start[0]);
    if (version != kPlain && version != kEnciphered) return 0;
    if (Load32(&start[8]) != kMapVersion) return 0;
    const uint32_t count = Load32(&start[16]);
    if (count == 0 || count > fileSize / kPointSize) return 0;
    const size_t size = HeadSize(version, count);
    return size <= Load32(&start[4]) && Load32(&start[4]) < fileSize ? size : 0;
}

bool MoggHeader::Read(std::span<const uint8_t> head, size_t fileSize) {
    const size_t size = SizeFrom(head, fileSize);
    if (size == 0 || head.size() < size) return false;
    version = Load32(&head[0]);
    dataOffset = Load32(&head[4]);
    granularityMs = Load32(&head[12]);
    points.resize(Load32(&head[16]));
    const uint8_t* p = &head[kFixedSize];
    for (MoggSeekPoint& point : points) {
        point = {Load32(p), Load32(p + 4)};
        p += kPointSize;
    }
    if (version == kEnciphered) std::copy_n(p, nonce.size(), nonce.begin());

    const auto outOfOrder = [](const MoggSeekPoint& a, const MoggSeekPoint& b) {
        return b.byte <= a.byte || b.sample <= a.sample;
    };
    return points.front().sample == 0 && points.back().byte < fileSize - dataOffset &&
           std::adjacent_find(points.begin(), points.end(), outOfOrder) == points.end();
}

const MoggSeekPoint& MoggHeader::PointBefore(uint32_t sample) const {
    const auto after =
        std::upper_bound(points.begin(), points.end(), sample,
                         [](uint32_t s, const MoggSeekPoint& point) { return s < point.sample; });
    return after == points.begin() ? points.front() : *(after - 1);
}

MoggNonce MakeMoggNonce(const MoggKey& key, std::span<const uint8_t> data) {
    static const int sHash = register_hash(&sha256_desc);
    std::array<uint8_t, 32> digest{};
    unsigned long size = digest.size();
    if (hmac_memory(sHash, key.data(), key.size(), data.data(), data.size(), digest.data(), &size) !=
        CRYPT_OK)
        throw std::runtime_error("the song's digest cannot be made");
    MoggNonce nonce;
    std::copy_n(digest.begin(), nonce.size(), nonce.begin());
    return nonce;
}

struct MoggCipher::State {
    symmetric_CTR ctr;
};

MoggCipher::MoggCipher(const MoggKey& key, const MoggNonce& nonce)
    : mState(std::make_unique<State>()), mNonce(nonce) {
    static const int sAes = register_cipher(&aes_desc);
    if (ctr_start(sAes, nonce.data(), key.data(), int(key.size()), 0, CTR_COUNTER_BIG_ENDIAN, &mState->ctr) !=
        CRYPT_OK)
        throw std::runtime_error("the song cipher does not start");
}

MoggCipher::~MoggCipher() { ctr_done(&mState->ctr); }

// The counter block of 16-byte block n is the nonce plus n, as a big-endian number.
void MoggCipher::Seek(size_t position) {
    MoggNonce counter = mNonce;
    uint64_t carry = position / 16;
    for (size_t i = counter.size(); i-- > 0 && carry != 0;) {
        carry += counter[i];
        counter[i] = uint8_t(carry);
        carry >>= 8;
    }
    ctr_setiv(counter.data(), counter.size(), &mState->ctr);

    std::array<uint8_t, 16> skipped{};
    if (position % 16) Apply(std::span(skipped).first(position % 16));
}

void MoggCipher::Apply(std::span<uint8_t> bytes) {
    if (!bytes.empty()) ctr_encrypt(bytes.data(), bytes.data(), bytes.size(), &mState->ctr);
}
