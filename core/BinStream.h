#pragma once
// The binary stream that every record goes through: numbers in the stream's own byte order, texts as a 32-bit
// length and their bytes, optionally scrambled. Whatever is stored may be damaged or hostile, so a read that
// finds no more data, or a length that cannot be, marks the stream failed and yields zeros and empty texts
// from then on. A reader checks Fail() once, where its record ends.

#include "core/EnumFrom.h"
#include "core/Platform.h"
#include "core/Rand2.h"
#include "core/Symbol.h"

#include <concepts>
#include <list>
#include <map>
#include <optional>
#include <type_traits>
#include <utility>
#include <vector>

class String;

// The byte order that a stream is made with.
constexpr bool kBigEndian = false;
constexpr bool kLittleEndian = true;

// Every number but long, whose size differs between machines: say int or long long.
template <class T>
concept StreamNumber = std::is_arithmetic_v<T> && !std::is_same_v<T, long> &&
                       !std::is_same_v<T, unsigned long> && !std::is_same_v<T, bool>;

class BinStream {
public:
    enum SeekType { kSeekBegin, kSeekCur, kSeekEnd };

    explicit BinStream(bool littleEndian) : mLittleEndian(littleEndian) {}
    virtual ~BinStream() = default;
    BinStream(const BinStream&) = delete;
    BinStream& operator=(const BinStream&) = delete;

    // ---- Values

    template <StreamNumber T> BinStream& operator<<(T value) {
        WriteEndian(&value, sizeof(T));
        return *this;
    }
    template <StreamNumber T> BinStream& operator>>(T& value) {
        ReadEndian(&value, sizeof(T));
        return *this;
    }
    // As 32-bit integers. What is read may be none of the enumeration's values.
    template <class T>
    requires std::is_enum_v<T> BinStream& operator<<(T value) { return *this << static_cast<int>(value); }
    template <class T>
    requires std::is_enum_v<T> BinStream& operator>>(T& value) {
        int number;
        *this >> number;
        value = EnumFrom<T>(number);
        return *this;
    }

    // One byte.
    BinStream& operator<<(std::same_as<bool> auto value) {
        return *this << static_cast<unsigned char>(value);
    }
    BinStream& operator>>(bool& value);

    BinStream& operator<<(const char* text);
    BinStream& operator<<(const String& text);
    BinStream& operator<<(const Symbol& symbol) { return *this << symbol.Str(); }
    BinStream& operator>>(String& text);
    // Names are at most 511 bytes long; the rest is dropped.
    BinStream& operator>>(Symbol& symbol);
    // Keeps what fits into size bytes with its terminator and skips the rest.
    void ReadString(char* buffer, int size);

    // A 32-bit count of things that take at least minSize bytes each. More than can follow is a failure.
    int ReadCount(int minSize = 1);

    // ---- Bytes

    void Read(void* data, int size);
    void Write(const void* data, int size);
    // A number of up to 8 bytes, in the stream's byte order.
    void ReadEndian(void* data, int size);
    void WriteEndian(const void* data, int size);
    void Skip(int size);

    // ---- Position and state

    virtual void Flush() {}
    virtual int Tell() = 0;
    // A position outside the data is a failure.
    virtual void Seek(int offset, SeekType type) = 0;
    // Whether there is nothing to read now. Where the data arrives in the background, Arriving() tells
    // whether waiting will help.
    virtual bool Eof() = 0;
    virtual bool Arriving() { return false; }
    // The bytes that are left to read, or INT_MAX where nobody knows.
    virtual int Remaining();

    bool Fail() const { return mFail; }
    void SetFail() { mFail = true; }

    virtual const char* Name() const { return "<unnamed>"; }
    // Whether this is the built form of an object file, and for which machine.
    virtual bool Cached() const { return false; }
    virtual Platform GetPlatform() const { return kPlatformNone; }
    bool LittleEndian() const { return mLittleEndian; }

    // ---- Scrambling: hides bytes from a casual look, no more. The seed stands in clear before them.

    void EnableReadEncryption();
    // A seed of -1 takes a random one.
    void EnableWriteEncryption(int seed = -1);
    void DisableEncryption();

protected:
    // Move up to size bytes and return how many.
    virtual int ReadImpl(void* data, int size) = 0;
    virtual int WriteImpl(const void* data, int size) = 0;

    void ClearFail() { mFail = false; }

private:
    bool mLittleEndian;
    bool mFail = false;
    std::optional<Rand2> mReadCipher;
    std::optional<Rand2> mWriteCipher;
};

// ---- Containers: a 32-bit count, then every element. Storage grows with the data read, not with the count.

template <class A, class B> BinStream& operator<<(BinStream& stream, const std::pair<A, B>& pair) {
    return stream << pair.first << pair.second;
}
template <class A, class B> BinStream& operator>>(BinStream& stream, std::pair<A, B>& pair) {
    return stream >> pair.first >> pair.second;
}

template <class Container> BinStream& WriteElements(BinStream& stream, const Container& elements) {
    stream << static_cast<int>(elements.size());
    for (const auto& element : elements) stream << element;
    return stream;
}
template <class Element, class Container> BinStream& ReadElements(BinStream& stream, Container& elements) {
    elements.clear();
    for (int count = stream.ReadCount(); count > 0; --count) {
        Element element{};
        stream >> element;
        if (stream.Fail()) break;
        elements.insert(elements.end(), std::move(element));
    }
    return stream;
}

template <class T> BinStream& operator<<(BinStream& stream, const std::vector<T>& elements) {
    return WriteElements(stream, elements);
}
template <class T> BinStream& operator>>(BinStream& stream, std::vector<T>& elements) {
    return ReadElements<T>(stream, elements);
}
template <class T> BinStream& operator<<(BinStream& stream, const std::list<T>& elements) {
    return WriteElements(stream, elements);
}
template <class T> BinStream& operator>>(BinStream& stream, std::list<T>& elements) {
    return ReadElements<T>(stream, elements);
}
template <class K, class V> BinStream& operator<<(BinStream& stream, const std::map<K, V>& elements) {
    return WriteElements(stream, elements);
}
template <class K, class V> BinStream& operator>>(BinStream& stream, std::map<K, V>& elements) {
    return ReadElements<std::pair<K, V>>(stream, elements);
}
