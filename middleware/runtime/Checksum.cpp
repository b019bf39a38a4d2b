#include "middleware/runtime/Checksum.h"

#include "middleware/runtime/CallContext.h"
#include "middleware/runtime/Scheduler.h"

#include <tomcrypt.h>

#include <algorithm>
#include <array>

namespace Nimbrel {

namespace {

// The library refuses null pointers, which is what an empty buffer has.
const unsigned char* NotNull(std::span<const uint8_t> bytes) {
    static constexpr unsigned char kNothing = 0;
    return bytes.empty() ? &kNothing : bytes.data();
}

using Digest = std::array<uint8_t, MD5Checksum::kLength>;

} // namespace

// ---- Any algorithm

uint32_t ChecksumAlgorithm::ReduceChecksumLength(uint32_t length) {
    const uint32_t full = GetChecksumLength();
    mUsedLength = length == 0 ? full : std::min(length, full);
    return mUsedLength;
}

Ref<Buffer> ChecksumAlgorithm::ComputeReduced(const Buffer& data) const {
    const auto checksum = MakeRef<Buffer>(GetChecksumLength());
    ComputeChecksum(data, *checksum);
    if (mUsedLength == 0) return checksum;
    uint8_t* const bytes = checksum->GetContentPtr();
    for (uint32_t i = mUsedLength; i < checksum->GetContentSize(); i++) bytes[mUsedLength - 1] ^= bytes[i];
    checksum->SetContentSize(mUsedLength);
    return checksum;
}

bool ChecksumAlgorithm::AppendChecksum(Buffer& content) const {
    if (!IsReady()) return false;
    content += *ComputeReduced(content);
    return true;
}

bool ChecksumAlgorithm::RemoveChecksum(Buffer& content) const {
    const uint32_t length = mUsedLength ? mUsedLength : GetChecksumLength();
    if (!IsReady() || content.GetContentSize() < length) return false;
    const Buffer received(content.GetContent().last(length));
    content.SetContentSize(content.GetContentSize() - length);
    return received == *ComputeReduced(content);
}

// ---- Derived keys

namespace {

class Derivation {
public:
    Derivation(const ChecksumAlgorithm& algorithm, std::span<const uint8_t> input, uint32_t count)
        : mAlgorithm(algorithm), mMaterial(input), mLeft(count) {}

    bool IsDone() const { return mLeft == 0; }
    Key GetKey() const { return Key(mMaterial.GetContent()); }
    void Step() {
        mNext.Clear();
        mAlgorithm.ComputeChecksum(mMaterial, mNext);
        std::swap(mMaterial, mNext);
        mLeft--;
    }

private:
    const ChecksumAlgorithm& mAlgorithm;
    Buffer mMaterial;
    Buffer mNext;
    uint32_t mLeft;
};

// Hashes in slices, so that others get their turn.
class JobDeriveKey : public Job {
public:
    JobDeriveKey(uint32_t call, std::unique_ptr<ChecksumAlgorithm> algorithm, std::span<const uint8_t> input,
                 uint32_t count, Key& key, KeyCache* cache)
        : mCall(call), mAlgorithm(std::move(algorithm)), mInput(input), mCount(count), mKey(key),
          mCache(cache), mDerivation(*mAlgorithm, input, count) {}

protected:
    void Execute() override {
        Key cached;
        if (GetExecutionCount() == 0 && mCache && mCache->RetrieveKey(mCount, mInput.GetContent(), cached))
            return End(cached);

        constexpr int kMostSteps = 2002;
        for (int i = 0; i < kMostSteps && !mDerivation.IsDone(); i++) {
            mDerivation.Step();
            if (Time::ConvertDeadlineToTimeout(GetRunDeadline()) == 0) break;
        }
        if (!mDerivation.IsDone()) return SetToWaiting(10);
        if (mCache) mCache->AddKey(mCount, mInput.GetContent(), mDerivation.GetKey());
        End(mDerivation.GetKey());
    }

private:
    void End(const Key& key) {
        SetToComplete();
        CallContext* call = CallContextRegister::GetInstance()->GetCallContext(mCall);
        if (!call) return; // the caller is gone, and the key's place with it
        mKey = key;
        call->SignalSuccess();
    }

    uint32_t mCall;
    std::unique_ptr<ChecksumAlgorithm> mAlgorithm;
    Key mInput;
    uint32_t mCount;
    Key& mKey;
    KeyCache* mCache;
    Derivation mDerivation;
};

} // namespace

Key ChecksumAlgorithm::DeriveKey(std::span<const uint8_t> input, uint32_t count) const {
    Derivation derivation(*this, input, count);
    while (!derivation.IsDone()) derivation.Step();
    return derivation.GetKey();
}

bool ChecksumAlgorithm::DeriveKey(CallContext& call, std::unique_ptr<ChecksumAlgorithm> algorithm,
                                  std::span<const uint8_t> input, uint32_t count, Key& key, KeyCache* cache) {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    if (!call.InitiateCall()) return false;
    Scheduler::GetInstance()->Queue(
        MakeRef<JobDeriveKey>(call.GetIdentifier(), std::move(algorithm), input, count, key, cache));
    return true;
}

// ---- MD5

void MD5Checksum::ComputeChecksum(const Buffer& data, Buffer& out) const {
    Digest digest;
    hash_state state;
    md5_init(&state);
    md5_process(&state, NotNull(data.GetContent()), data.GetContentSize());
    md5_done(&state, digest.data());
    out.AppendData(digest.data(), digest.size());
}

Key MD5Checksum::MD5DerivedKey(std::string_view text, uint32_t count) {
    return MD5Checksum().DeriveKey(std::span(reinterpret_cast<const uint8_t*>(text.data()), text.size()),
                                   count);
}

// ---- HMAC-MD5

bool HMACChecksum::SetKey(const Key& key) {
    if (key.GetLength() < kShortestKey || key.GetLength() > kLongestKey) return false;
    mKey = key;
    return true;
}

void HMACChecksum::ComputeChecksum(const Buffer& data, Buffer& out) const {
    static const int kMD5 = register_hash(&md5_desc);
    Digest digest;
    unsigned long length = digest.size();
    hmac_memory(kMD5, mKey.GetContentPtr(), mKey.GetLength(), NotNull(data.GetContent()),
                data.GetContentSize(), digest.data(), &length);
    out.AppendData(digest.data(), digest.size());
}

// ---- KeyCache

bool KeyCache::RetrieveKey(uint32_t count, std::span<const uint8_t> input, Key& key) const {
    ScopedCS lock(mLock);
    const auto entry = mEntries.find(count);
    if (entry == mEntries.end() || entry->second.mInput != Key(input)) return false;
    key = entry->second.mKey;
    return true;
}

void KeyCache::AddKey(uint32_t count, std::span<const uint8_t> input, const Key& key) {
    ScopedCS lock(mLock);
    mEntries.insert_or_assign(count, Entry{Key(input), key});
}

} // namespace Nimbrel
