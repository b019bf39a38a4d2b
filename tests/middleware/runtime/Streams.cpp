// Buffers, byte and bit streams: the bytes that every station must agree on, and what damaged ones do.

#include "middleware/runtime/BitStream.h"
#include "middleware/runtime/ByteStream.h"
#include "middleware/runtime/SystemError.h"

#include <gtest/gtest.h>

#include <numeric>

using namespace Nimbrel;

namespace {

using Bytes = std::vector<uint8_t>;

Bytes Written(const ByteStream& stream) {
    const auto content = stream.GetBuffer().GetContent();
    return Bytes(content.begin(), content.end());
}

ByteStream Reading(const Bytes& bytes) { return ByteStream(MakeRef<Buffer>(std::span(bytes))); }

TEST(ByteStream, WritesEveryValueLeastSignificantByteFirst) {
    enum class Colour : uint16_t { kRed = 0x0102 };
    ByteStream stream;
    stream << uint32_t(0x01020304) << true << int16_t(-2) << Time(0x0102) << Colour::kRed << 1.0f;
    stream.AppendString("abc");
    stream.AppendString("");
    const Bytes expected = {4, 3, 2, 1, 1,    0xFE, 0xFF, 2, 1,   0,   0,   0, 0, 0, 0,
                            2, 1, 0, 0, 0x80, 0x3F, 4,    0, 'a', 'b', 'c', 0, 1, 0, 0};
    EXPECT_EQ(Written(stream), expected);

    Time time;
    String text;
    EXPECT_EQ(stream.Extract<uint32_t>(), 0x01020304u);
    EXPECT_TRUE(stream.Extract<bool>());
    EXPECT_EQ(stream.Extract<int16_t>(), -2);
    stream >> time;
    EXPECT_EQ(time, Time(0x0102));
    EXPECT_EQ(stream.Extract<Colour>(), Colour::kRed);
    EXPECT_EQ(stream.Extract<float>(), 1.0f);
    EXPECT_TRUE(stream.ExtractString(text));
    EXPECT_EQ(text, "abc");
    EXPECT_TRUE(stream.ExtractString(text));
    EXPECT_EQ(text, "");
    EXPECT_FALSE(stream.HasFailed());
    EXPECT_EQ(stream.GetBytesLeft(), 0u);
}

TEST(ByteStream, FailsOnAValueThatIsCutOff) {
    ByteStream stream = Reading({1, 2, 3});
    uint32_t value = 7;
    bool flag = true;
    stream >> value >> flag;
    EXPECT_TRUE(stream.HasFailed());
    EXPECT_EQ(value, 7u);
    EXPECT_FALSE(flag);

    ByteStream raw = Reading({1, 2, 3});
    Bytes read(4);
    EXPECT_FALSE(raw.ExtractRaw(read.data(), 4));
    EXPECT_EQ(read, (Bytes{1, 2, 3, 0}));
}

TEST(ByteStream, ReadsNoTextButAWholeOne) {
    struct Case {
        const char* name;
        Bytes bytes;
        uint16_t size;
        String text;
        bool read, failed;
    };
    const Case cases[] = {
        {"whole", {3, 0, 'a', 'b', 0}, 3, "ab", true, false},
        {"absent", {0, 0, 'a'}, 3, "old", false, false},
        {"longer than its room", {4, 0, 'a', 'b', 'c', 0}, 3, "ab", false, true},
        {"no room", {2, 0, 'a', 0}, 0, "", false, true},
        {"without its zero", {2, 0, 'a', 'b'}, 9, "ab", false, true},
        {"cut off", {200, 1, 'a', 'b'}, 900, "ab", false, true},
        {"no length", {5}, 9, "old", false, true},
    };
    for (const Case& c : cases) {
        ByteStream stream = Reading(c.bytes);
        String text = "old";
        EXPECT_EQ(stream.ExtractString(text, c.size), c.read) << c.name;
        EXPECT_EQ(text, c.text) << c.name;
        EXPECT_EQ(stream.HasFailed(), c.failed) << c.name;
    }
}

TEST(ByteStream, RefusesATextThatItsLengthCannotTell) {
    const std::pair<std::size_t, uint32_t> refused[] = {{3, 3}, {65535, 70000}, {65536, 65536}};
    for (const auto& [length, maximum] : refused) {
        ByteStream stream;
        EXPECT_FALSE(stream.AppendString(std::string(length, 'x'), maximum));
        EXPECT_TRUE(stream.HasFailed());
        EXPECT_TRUE(Written(stream).empty());
    }
    ByteStream stream;
    String text;
    EXPECT_TRUE(stream.AppendString(std::string(65534, 'x')));
    EXPECT_TRUE(stream.ExtractString(text));
    EXPECT_EQ(text.size(), 65534u);
}

TEST(Buffer, KeepsItsBytesWhenItAppendsItsOwn) {
    Buffer buffer(4);
    buffer.AppendData("abcd", 4);
    for (int i = 0; i < 10; i++) buffer += Buffer(buffer.GetContent());
    buffer.Clear();
    buffer.AppendData("abcd", 4);
    buffer.AppendData(buffer.GetContentPtr() + 1, 3);    // grows while it copies
    buffer.AppendData(buffer.GetContentPtr() + 2, 5, 0); // overlaps
    EXPECT_EQ(std::string(buffer.GetContent().begin(), buffer.GetContent().end()), "cdbcdcd");
}

TEST(Buffer, FillsAGapWithZeros) {
    Buffer buffer;
    buffer.AppendData("secret", 6);
    buffer.Clear();
    buffer.AppendData("x", 1, 4);
    buffer.SetContentSize(6);
    EXPECT_TRUE(buffer == Buffer(Bytes{0, 0, 0, 0, 'x', 0}));
}

TEST(Buffer, CopiesNothingFromBeyondItsEnd) {
    const Buffer buffer(Bytes{1, 2, 3});
    Bytes copy(3);
    EXPECT_TRUE(buffer.CopyContent(copy.data(), 2, 1));
    EXPECT_EQ(copy, (Bytes{2, 3, 0}));
    for (const auto& [length, offset] : {std::pair(2u, 2u), {1u, 4u}, {2u, 0xFFFFFFFFu}, {0xFFFFFFFFu, 1u}}) {
        SystemError::ClearLast();
        EXPECT_FALSE(buffer.CopyContent(copy.data(), length, offset));
        EXPECT_EQ(SystemError::GetLast(), SystemError::kExtractionOverflow);
    }
}

TEST(Buffer, EndsWithAKeyedChecksum) {
    Buffer buffer(Bytes{1, 2, 3, 4, 5});
    EXPECT_EQ(Buffer::ComputeCheckSum(buffer.GetContent(), 0), 15);
    // Words are added as such: 0xFF + 0x01 in the low byte carries into the next.
    EXPECT_EQ(Buffer::ComputeCheckSum(Bytes{0xFF, 0, 0, 0, 1, 0, 0, 0}, 3), 4);

    buffer.AppendCheckSum(9);
    EXPECT_TRUE(buffer.IsCheckSumValid(9));
    EXPECT_FALSE(buffer.IsCheckSumValid(8));
    buffer.StripCheckSum();
    EXPECT_EQ(buffer.GetContentSize(), 5u);
    EXPECT_FALSE(Buffer().IsCheckSumValid(0));
}

TEST(BitStream, PutsValuesWhereTheLastOneEnded) {
    const uint8_t bits = 0b10100000;
    BitStream stream;
    stream.AppendRaw(&bits, 3);
    stream << uint8_t(0xFF);
    EXPECT_TRUE(stream.GetBuffer() == Buffer(Bytes{0xBF, 0xE0}));
    EXPECT_EQ(stream.GetLength(), 11u);
    stream << uint16_t(0x0102) << Buffer(Bytes{7, 8});

    uint8_t head = 0xFF, byte = 0;
    uint16_t word = 0;
    Buffer content;
    stream.SetPosition(0);
    EXPECT_TRUE(stream.ExtractRaw(&head, 3));
    EXPECT_EQ(head, bits);
    stream >> byte >> word >> content;
    EXPECT_EQ(byte, 0xFF);
    EXPECT_EQ(word, 0x0102);
    EXPECT_TRUE(content == Buffer(Bytes{7, 8}));
    EXPECT_FALSE(stream.HasFailed());
    stream >> byte;
    EXPECT_TRUE(stream.HasFailed());
}

TEST(BitStream, HoldsStreamsWithTheirLength) {
    BitStream inner, outer;
    inner << uint32_t(5);
    outer << inner;
    outer.SetPosition(0);
    BitStream read;
    uint32_t value = 0;
    outer >> read;
    read.SetPosition(0);
    read >> value;
    EXPECT_EQ(value, 5u);
}

TEST(BitStream, AllocatesNothingForALengthThatIsNotThere) {
    for (const uint32_t length : {5u, 0x20000000u, 0xFFFFFFFFu}) {
        BitStream stream;
        stream << length << uint32_t(0);
        stream.SetPosition(0);
        Buffer target(Bytes{1});
        stream >> target;
        EXPECT_TRUE(stream.HasFailed());
        EXPECT_EQ(target.GetContentSize(), 0u);
    }
}

} // namespace
