#pragma once

// Checksums that sign packets and messages: MD5, and HMAC-MD5 with a key. Hashing over and over makes a key
// of a password.

#include "middleware/runtime/CriticalSection.h"
#include "middleware/runtime/Key.h"

#include <memory>

namespace Nimbrel {

class CallContext;
class KeyCache;

class ChecksumAlgorithm : public RootObject {
public:
    virtual ~ChecksumAlgorithm() = default;

    virtual void ComputeChecksum(const Buffer& data, Buffer& out) const = 0; // appends it
    virtual bool IsReady() const { return true; }
    virtual uint32_t GetChecksumLength() const = 0;

    // From now on only that many bytes are used, with the others folded into the last. 0, or more than there
    // are, stands for all. Returns how many they are.
    uint32_t ReduceChecksumLength(uint32_t length);

    // The checksum of the content stands behind it. Removing one tells whether it was right.
    bool AppendChecksum(Buffer& content) const;
    bool RemoveChecksum(Buffer& content) const;

    // The input, hashed that many times.
    Key DeriveKey(std::span<const uint8_t> input, uint32_t count) const;

    // The same in the background. The key is there when the call has succeeded, and must have a place until
    // then. False when the call is in use. A cache saves doing it twice.
    static bool DeriveKey(CallContext& call, std::unique_ptr<ChecksumAlgorithm> algorithm,
                          std::span<const uint8_t> input, uint32_t count, Key& key,
                          KeyCache* cache = nullptr);

private:
    Ref<Buffer> ComputeReduced(const Buffer& data) const;

    uint32_t mUsedLength = 0; // 0: all
};

class MD5Checksum : public ChecksumAlgorithm {
public:
    static constexpr uint32_t kLength = 16;

    void ComputeChecksum(const Buffer& data, Buffer& out) const override;
    uint32_t GetChecksumLength() const override { return kLength; }

    static Key MD5DerivedKey(std::string_view text, uint32_t count);
};

class HMACChecksum : public ChecksumAlgorithm {
public:
    static constexpr uint32_t kShortestKey = 8;
    static constexpr uint32_t kLongestKey = 64;

    bool SetKey(const Key& key); // false, and nothing changes, for one of another length
    bool IsReady() const override { return mKey.GetLength() > 0; }

    void ComputeChecksum(const Buffer& data, Buffer& out) const override;
    uint32_t GetChecksumLength() const override { return MD5Checksum::kLength; }

private:
    Key mKey;
};

// Remembers derived keys, one for each count. Its inputs may be passwords: it lives in memory only.
class KeyCache {
public:
    bool RetrieveKey(uint32_t count, std::span<const uint8_t> input, Key& key) const;
    void AddKey(uint32_t count, std::span<const uint8_t> input, const Key& key);

private:
    struct Entry {
        Key mInput;
        Key mKey;
    };
    mutable CriticalSection mLock;
    qMap<uint32_t, Entry> mEntries;
};

} // namespace Nimbrel
