#include "middleware/runtime/RC4Encryption.h"

#include <tomcrypt.h>

#include <algorithm>

namespace Nimbrel {

namespace {

Key& DefaultKey() {
    static Key key(std::array<uint8_t, 5>{0x46, 0x61, 0x6C, 0x77, 0x6E});
    return key;
}

bool IsValid(const Key& key) {
    return key.GetLength() >= RC4Encryption::kShortestKey && key.GetLength() <= RC4Encryption::kLongestKey;
}

} // namespace

bool RC4Encryption::SetDefaultKey(const Key& key) {
    if (!IsValid(key)) return false;
    DefaultKey() = key;
    return true;
}

RC4Encryption::RC4Encryption() { SetKey(DefaultKey()); }

bool RC4Encryption::SetKey(const Key& key) {
    if (!IsValid(key)) return false;
    rc4_state state;
    rc4_stream_setup(&state, key.GetContentPtr(), key.GetLength());
    std::copy_n(state.buf, mState.size(), mState.begin());
    return true;
}

void RC4Encryption::Encrypt(Buffer& content) const {
    if (content.GetContentSize() == 0) return;
    rc4_state state{};
    std::copy(mState.begin(), mState.end(), state.buf);
    rc4_stream_crypt(&state, content.GetContentPtr(), content.GetContentSize(), content.GetContentPtr());
}

} // namespace Nimbrel
