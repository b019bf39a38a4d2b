#include "core/Str.h"

#include <gtest/gtest.h>

TEST(String, KeepsItsBufferAndGrowsExactly) {
    String text("abc");
    EXPECT_EQ(text.capacity(), 3u);
    text += "de";
    EXPECT_EQ(text.capacity(), 5u);
    text = "x";
    EXPECT_EQ(text.capacity(), 5u);
    EXPECT_EQ(text.length(), 1u);
    EXPECT_EQ(text.rindex(-1), 'x');

    String empty;
    empty = "";
    empty.resize(0);
    empty.erase();
    EXPECT_EQ(empty.capacity(), 0u);

    text.reserve(10);
    String copy;
    copy = text;
    EXPECT_EQ(copy.capacity(), 10u);
    EXPECT_EQ(copy, "x");
}

TEST(String, MayBeGivenItsOwnCharacters) {
    String text("abcdef");
    text = text.c_str() + 2;
    EXPECT_EQ(text, "cdef");
    text += text;
    EXPECT_EQ(text, "cdefcdef");
    text.replace(0, 2, text.c_str() + 6);
    EXPECT_EQ(text, "efefcdef");
    text.insert(0, text.c_str() + 4);
    EXPECT_EQ(text, "cdefefefcdef");
}

TEST(String, Searches) {
    const String text("abcabc");
    EXPECT_EQ(text.find('b', 2), 4);
    EXPECT_EQ(text.find("ca"), 2);
    EXPECT_EQ(text.find('z'), -1);
    EXPECT_EQ(text.find('a', 100), -1);
    EXPECT_EQ(text.find_first_of("cb"), 1);
    EXPECT_EQ(text.find_first_of(nullptr), -1);
    EXPECT_EQ(text.find_last_of("ab"), 4);
    EXPECT_EQ(text.find_last_of(static_cast<const char*>(nullptr)), -1);
    EXPECT_EQ(text.rfind("bc"), 4);
    EXPECT_EQ(String("abcb").rfind("ab"), -1);
    EXPECT_EQ(text.rfind(""), -1);
}

TEST(String, CutsAndEdits) {
    EXPECT_EQ(String("abcd").substr(1, 2), "bc");
    EXPECT_EQ(String("abcd").substr(2, 10), "cd");
    EXPECT_EQ(String("abcd").substr(9), "");
    EXPECT_EQ(String("abc").replace(1, 100, "X"), "aX");
    EXPECT_EQ(String("abc").replace(1, 1, "long"), "alongc");
    EXPECT_EQ(String("abc").erase(1, 1), "ac");
    EXPECT_EQ(String("abc").erase(1), "a");
    EXPECT_EQ(String("abc").insert(1, 2, '-'), "a--bc");

    String text("Stage \xc4 1");
    text.ToUpper();
    EXPECT_EQ(text, "STAGE \xc4 1");
    text.ReplaceAll('A', '/');
    EXPECT_EQ(text, "ST/GE \xc4 1");

    std::vector<String> pieces{"kept"};
    EXPECT_EQ(String(",a,,b,").split(",", pieces), 3);
    EXPECT_EQ(pieces[1], "a");
    EXPECT_EQ(pieces[2], "b");
}

TEST(String, PrintsWhatIsStreamed) {
    String text;
    text << 'a' << -5 << 2.345f << true << Symbol("name");
    text.Space(2) << 7u << static_cast<const char*>(nullptr);
    EXPECT_EQ(text, "a-52.35truename  7");
    TextStream::mFloatDigits = 0;
    text << 2.6f;
    EXPECT_EQ(text, "a-52.35truename  73");
}

TEST(SearchReplace, ReplacesEveryOccurrence) {
    char out[32];
    EXPECT_TRUE(SearchReplace("a-b-c", "-", "+-", out));
    EXPECT_STREQ(out, "a+-b+-c");
    EXPECT_FALSE(SearchReplace("a-b", "x", "+", out));
    EXPECT_STREQ(out, "a-b");
    EXPECT_FALSE(SearchReplace("a-b", "", "+", out));
}

TEST(StrNCopy, CutsWhatDoesNotFit) {
    char out[4];
    EXPECT_FALSE(StrNCopy(out, "abcdef", 4));
    EXPECT_STREQ(out, "abc");
    EXPECT_TRUE(StrNCopy(out, "abc", 4));
    EXPECT_STREQ(out, "abc");
}
