#include "core/Symbol.h"

#include "core/DataFunc.h"
#include "core/KeylessHash.h"
#include "core/StringTable.h"

#include <gtest/gtest.h>

#include <set>
#include <string>

TEST(Symbol, EqualTextsAreOneSymbol) {
    const std::string name = "vocals";
    EXPECT_EQ(Symbol(name.c_str()).Str(), Symbol("vocals").Str());
    EXPECT_NE(Symbol("vocals"), Symbol("drums"));
    EXPECT_TRUE(Symbol("vocals") == name.c_str());
}

TEST(Symbol, NoTextIsTheEmptySymbol) {
    EXPECT_EQ(Symbol(), Symbol(""));
    EXPECT_EQ(Symbol(), Symbol(nullptr));
    EXPECT_STREQ(Symbol().Str(), "");
    EXPECT_TRUE(Symbol("") == static_cast<const char*>(nullptr));
    EXPECT_FALSE(Symbol("a") == static_cast<const char*>(nullptr));
}

TEST(Symbol, OrdersByFirstInterning) {
    // Enough text to need further blocks, whose addresses say nothing about their age.
    std::vector<Symbol> made{Symbol()};
    for (int i = 0; i < 20000; ++i) made.push_back(("order_" + std::to_string(i)).c_str());
    EXPECT_TRUE(std::is_sorted(made.begin(), made.end()));
    EXPECT_EQ(std::set<Symbol>(made.begin(), made.end()).size(), made.size());
}

TEST(HashString, IsTheRemainderOfTheWholeText) {
    const auto byByte = [](const std::string& text, int size) {
        int hash = 0;
        for (unsigned char c : text) hash = (c + hash * 127) % size;
        return hash;
    };
    for (const std::string text :
         {"", "a", "\xff\xfe", "guitar", "a rather longer name, for a file/of.some kind"}) {
        for (int size : {1, 29, 92681, 881743}) EXPECT_EQ(HashString(text.c_str(), size), byByte(text, size));
    }
}

TEST(NextHashPrime, IsTheFirstThatFits) {
    const int cases[][2] = {{0, 29},        {25, 29},         {29, 29},          {30, 37},
                            {80000, 92681}, {881743, 881743}, {1000000, 1000000}};
    for (auto [wanted, prime] : cases) EXPECT_EQ(NextHashPrime(wanted), prime);
}

namespace {

struct Number {
    int value;
    bool operator==(const Number&) const = default;
};
// Every number starts at slot 3, so each probe meets all that came before.
struct Colliding {
    static int Key(const Number& n) { return n.value; }
    static int Hash(int, int size) { return 3 % size; }
    static bool Equal(int a, int b) { return a == b; }
};
using NumberHash = KeylessHash<int, Number, Colliding>;

} // namespace

TEST(KeylessHash, GrowsWhenHalfFull) {
    NumberHash hash(0, {0}, {-1});
    EXPECT_EQ(hash.Find(1), nullptr);
    for (int i = 1; i <= 14; ++i) hash.Insert({i});
    EXPECT_EQ(hash.Size(), 29);
    hash.Insert({15});
    EXPECT_EQ(hash.Size(), NextHashPrime(58));
    EXPECT_EQ(hash.NumEntries(), 15);
    for (int i = 1; i <= 15; ++i) ASSERT_NE(hash.Find(i), nullptr);
}

TEST(KeylessHash, ReusesRemovedSlotsButNeverHoldsAKeyTwice) {
    NumberHash hash(29, {0}, {-1});
    Number* first = hash.Insert({1});
    Number* second = hash.Insert({2});
    hash.Remove(first);
    EXPECT_EQ(hash.Find(1), nullptr);
    EXPECT_EQ(hash.Insert({2}), second);
    EXPECT_EQ(hash.Insert({3}), first);
    EXPECT_EQ(hash.NumEntries(), 2);

    std::vector<int> visited;
    for (Number* n = hash.FirstFrom(hash.Begin()); n; n = hash.FirstFrom(n + 1)) visited.push_back(n->value);
    EXPECT_EQ(visited, (std::vector<int>{3, 2}));
}

TEST(KeylessHash, AFullCallersArrayRefuses) {
    Number slots[3];
    NumberHash hash(3, {0}, {-1}, slots);
    for (int i = 1; i <= 3; ++i) EXPECT_NE(hash.Insert({i}), nullptr);
    EXPECT_EQ(hash.Insert({4}), nullptr);
    EXPECT_EQ(hash.Find(4), nullptr);
    EXPECT_EQ(hash.Find(3)->value, 3);
}

TEST(StringTable, GrowsByBlocksAndKeepsAddresses) {
    StringTable table(0);
    const char* first = table.Add("first");
    EXPECT_EQ(table.Size(), 256);
    EXPECT_EQ(table.UsedSize(), 6);
    const std::string text(253, 'x');
    const char* second = table.Add(text.c_str());
    EXPECT_EQ(table.Size(), 512);
    EXPECT_EQ(table.UsedSize(), 256 + 254);
    EXPECT_STREQ(first, "first");
    EXPECT_EQ(second, text);

    // A text that no doubling has room for gets its own.
    const std::string huge(5000, 'y');
    EXPECT_EQ(table.Add(huge.c_str()), huge);
}

TEST(StringTable, ReservedBlocksAreUsedInTurn) {
    StringTable table(10);
    table.Reserve(5);
    EXPECT_EQ(table.Size(), 10);
    table.Reserve(20);
    EXPECT_EQ(table.Size(), 10 + 10 + 64);
    table.Add("123456789");
    EXPECT_EQ(table.UsedSize(), 10);
    table.Add("next");
    EXPECT_EQ(table.UsedSize(), 15);
    EXPECT_EQ(table.Size(), 84);
}

TEST(Symbol, InitKeepsTheTableAndRegistersItsListing) {
    const Symbol before("before_init");
    Symbol::Init();
    EXPECT_EQ(before, Symbol("before_init"));
    ASSERT_NE(DataFindFunc("print_symbol_table"), nullptr);
}
