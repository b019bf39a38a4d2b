#include "core/BinStream.h"

#include "core/Rand.h"
#include "core/Str.h"

#include <algorithm>
#include <bit>
#include <climits>
#include <cstring>

static void Scramble(Rand2& cipher, void* data, int size) {
    auto* bytes = static_cast<unsigned char*>(data);
    for (int i = 0; i < size; ++i) bytes[i] ^= cipher.Int();
}

static bool IsMachineOrder(bool littleEndian) {
    return littleEndian == (std::endian::native == std::endian::little);
}

void BinStream::Read(void* data, int size) {
    if (size <= 0) return;
    const int read = mFail ? 0 : ReadImpl(data, size);
    if (read < size) {
        std::memset(static_cast<char*>(data) + read, 0, size - read);
        SetFail();
    }
    if (mReadCipher) Scramble(*mReadCipher, data, read);
}

void BinStream::Write(const void* data, int size) {
    if (mFail || size <= 0) return;
    if (!mWriteCipher) {
        if (WriteImpl(data, size) < size) SetFail();
        return;
    }
    char block[512];
    const char* bytes = static_cast<const char*>(data);
    for (int done = 0; done < size && !mFail;) {
        const int length = std::min<int>(size - done, sizeof(block));
        std::memcpy(block, bytes + done, length);
        Scramble(*mWriteCipher, block, length);
        if (WriteImpl(block, length) < length) SetFail();
        done += length;
    }
}

void BinStream::ReadEndian(void* data, int size) {
    Read(data, size);
    if (!IsMachineOrder(mLittleEndian))
        std::reverse(static_cast<char*>(data), static_cast<char*>(data) + size);
}

void BinStream::WriteEndian(const void* data, int size) {
    if (IsMachineOrder(mLittleEndian)) {
        Write(data, size);
        return;
    }
    char swapped[8];
    std::reverse_copy(static_cast<const char*>(data), static_cast<const char*>(data) + size, swapped);
    Write(swapped, size);
}

void BinStream::Skip(int size) {
    if (size < 0) SetFail();
    char block[1024];
    while (size > 0 && !mFail) {
        const int length = std::min<int>(size, sizeof(block));
        Read(block, length);
        size -= length;
    }
}

int BinStream::Remaining() { return INT_MAX; }

BinStream& BinStream::operator>>(bool& value) {
    unsigned char byte;
    *this >> byte;
    value = byte != 0;
    return *this;
}

int BinStream::ReadCount(int minSize) {
    int count;
    *this >> count;
    if (count >= 0 && count <= Remaining() / minSize) return count;
    SetFail();
    return 0;
}

BinStream& BinStream::operator<<(const char* text) {
    const int length = static_cast<int>(std::strlen(text));
    *this << length;
    Write(text, length);
    return *this;
}

BinStream& BinStream::operator<<(const String& text) { return *this << text.c_str(); }

void BinStream::ReadString(char* buffer, int size) {
    const int length = ReadCount();
    const int kept = std::min(length, size - 1);
    Read(buffer, kept);
    buffer[kept] = 0;
    Skip(length - kept);
}

BinStream& BinStream::operator>>(Symbol& symbol) {
    char name[512];
    ReadString(name, sizeof(name));
    symbol = Symbol(name);
    return *this;
}

BinStream& BinStream::operator>>(String& text) {
    // The buffer doubles as the bytes arrive, so that a damaged length takes no memory.
    const int length = ReadCount();
    text.erase();
    for (int done = 0; done < length && !mFail;) {
        const int piece = std::min(length - done, std::max(done, 4096));
        text.resize(done + piece);
        Read(&text[done], piece);
        done += piece;
    }
    if (mFail) text.erase();
    return *this;
}

void BinStream::EnableReadEncryption() {
    int seed;
    *this >> seed;
    mReadCipher.emplace(seed);
}

void BinStream::EnableWriteEncryption(int seed) {
    if (seed == -1) seed = RandomInt();
    *this << seed;
    mWriteCipher.emplace(seed);
}

void BinStream::DisableEncryption() {
    mReadCipher.reset();
    mWriteCipher.reset();
}
