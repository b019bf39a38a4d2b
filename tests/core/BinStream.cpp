#include "core/BinStream.h"

#include "core/BufStream.h"
#include "core/MemStream.h"
#include "core/Str.h"

#include <gtest/gtest.h>

#include <string>

TEST(BinStream, StoresNumbersInItsOwnOrder) {
    for (bool order : {kBigEndian, kLittleEndian}) {
        MemStream stream(order);
        stream << 0x01020304 << short(0x0506) << 1.0f << true;
        const std::string big("\1\2\3\4\5\6\x3f\x80\0\0\1", 11), little("\4\3\2\1\6\5\0\0\x80\x3f\1", 11);
        EXPECT_EQ(std::string(stream.Buffer(), stream.Size()), order == kBigEndian ? big : little);

        stream.Seek(0, BinStream::kSeekBegin);
        int i;
        short s;
        float f;
        bool b;
        stream >> i >> s >> f >> b;
        EXPECT_EQ(i, 0x01020304);
        EXPECT_EQ(s, 0x0506);
        EXPECT_EQ(f, 1.0f);
        EXPECT_TRUE(b);
        EXPECT_TRUE(stream.Eof());
        EXPECT_FALSE(stream.Fail());
    }
}

TEST(BinStream, TextsAreALengthAndTheBytes) {
    MemStream stream;
    stream << "ab" << Symbol("c") << String("de");
    EXPECT_EQ(std::string(stream.Buffer(), stream.Size()), std::string("\0\0\0\2ab\0\0\0\1c\0\0\0\2de", 17));

    stream.Seek(0, BinStream::kSeekBegin);
    char text[2];
    Symbol symbol;
    String string;
    stream.ReadString(text, sizeof(text));
    stream >> symbol >> string;
    EXPECT_STREQ(text, "a");
    EXPECT_EQ(symbol, Symbol("c"));
    EXPECT_EQ(string, "de");
    EXPECT_FALSE(stream.Fail());
}

TEST(BinStream, LongTextsSurvive) {
    const std::string long_text(100000, 'x');
    MemStream stream;
    stream << long_text.c_str() << 7;
    stream.Seek(0, BinStream::kSeekBegin);
    String text;
    int next;
    stream >> text >> next;
    EXPECT_EQ(long_text, text.c_str());
    EXPECT_EQ(next, 7);

    stream.Seek(0, BinStream::kSeekBegin);
    Symbol name;
    stream >> name >> next;
    EXPECT_EQ(std::string(name.Str()), long_text.substr(0, 511));
    EXPECT_EQ(next, 7);
}

TEST(BinStream, ReadsZerosPastTheEndAndFails) {
    char data[] = {0, 0, 1};
    BufStream stream(data, sizeof(data), kBigEndian);
    int value = 99;
    stream >> value;
    EXPECT_EQ(value, 0x100);
    EXPECT_TRUE(stream.Fail());
    stream.Seek(0, BinStream::kSeekBegin);
    stream >> value;
    EXPECT_EQ(value, 0);
}

TEST(BinStream, ImpossibleLengthsFail) {
    for (int length : {-1, 5, 0x7fffffff, int(0x80000000)}) {
        MemStream stream;
        stream << length << "";
        const auto reread = [&stream](auto&& value) {
            BufStream again(stream.Buffer(), stream.Size(), kBigEndian);
            again >> value;
            EXPECT_TRUE(again.Fail());
            return value;
        };
        EXPECT_EQ(reread(String("old")), "");
        EXPECT_EQ(reread(Symbol("old")), Symbol());
        EXPECT_TRUE(reread(std::vector<int>{1}).empty());
        EXPECT_TRUE(reread(std::map<int, String>{}).empty());
    }
}

TEST(BinStream, ContainersComeBack) {
    const std::vector<std::list<int>> lists{{1, 2}, {}, {3}};
    const std::map<Symbol, bool> flags{{"on", true}, {"off", false}};
    MemStream stream(kLittleEndian);
    stream << lists << flags;
    stream.Seek(0, BinStream::kSeekBegin);
    std::vector<std::list<int>> readLists{{9}};
    std::map<Symbol, bool> readFlags;
    stream >> readLists >> readFlags;
    EXPECT_EQ(readLists, lists);
    EXPECT_EQ(readFlags, flags);
}

TEST(BinStream, ScramblesBehindASeed) {
    MemStream stream;
    stream.EnableWriteEncryption(1);
    const std::string text(1000, 'a');
    stream << text.c_str();
    stream.DisableEncryption();
    stream << 42;
    // The generator's first values from 1 are 16807 and 282475249.
    EXPECT_EQ(std::string(stream.Buffer(), 6),
              std::string("\0\0\0\1", 4) + char(16807 & 255) + char(282475249 & 255));

    stream.Seek(0, BinStream::kSeekBegin);
    String read;
    int plain;
    stream.EnableReadEncryption();
    stream >> read;
    stream.DisableEncryption();
    stream >> plain;
    EXPECT_EQ(text, read.c_str());
    EXPECT_EQ(plain, 42);
}

TEST(BinStream, PositionsStayInside) {
    MemStream stream;
    stream << 1 << 2;
    stream.Seek(-4, BinStream::kSeekEnd);
    int value;
    stream >> value;
    EXPECT_EQ(value, 2);
    stream.Seek(0, BinStream::kSeekBegin);
    stream.Skip(4);
    EXPECT_EQ(stream.Tell(), 4);
    stream.Seek(0x7fffffff, BinStream::kSeekCur);
    EXPECT_TRUE(stream.Fail());
    EXPECT_EQ(stream.Tell(), 4);
}

TEST(BufStream, NeverWritesPastItsMemory) {
    char data[6] = "12345";
    BufStream stream(data, 3, kBigEndian);
    stream.Write("abcd", 4);
    EXPECT_TRUE(stream.Fail());
    EXPECT_STREQ(data, "abc45");
}
