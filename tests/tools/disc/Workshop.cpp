// What is built again and when, with sources that are words: "<b" stands for the product of b.
#include "tools/disc/Workshop.h"
#include "tests/TempFolder.h"
#include "tools/disc/Disc.h"
#include "tools/disc/Faults.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <memory>

namespace {

namespace fs = std::filesystem;

fs::path sDiary; // the names of the sources that were built, a letter each

std::string ReadSource(const std::string& path) {
    const std::unique_ptr<File> file(NewFile(path.c_str(), File::kRead));
    if (!file) return Fault(nullptr, "a file is missing"), "";
    std::string bytes(file->Size(), '\0');
    file->Read(bytes.data(), file->Size());
    return bytes;
}

std::string Product(const std::string& source) { return source.substr(0, 1) + ".out"; }

void Expand(const std::string& source) {
    std::istringstream words(ReadSource(source));
    std::string text;
    for (std::string word; words >> word;)
        text += word[0] == '<' ? ReadSource(Product(word.substr(1))) : word;
    std::unique_ptr<File>(NewFile(Product(source).c_str(), File::kWrite))
        ->Write(text.data(), int(text.size()));
    std::ofstream(sDiary, std::ios::app) << source[0];
}

class WorkshopTest : public testing::Test {
protected:
    WorkshopTest() {
        sDiary = folder.Path() / "diary";
        Write("tool", "");
        Write("sources/a.in", "A <c");
        Write("sources/b.in", "B");
        Write("sources/c.in", "C <d");
        Write("sources/d.in", "D");
    }
    // The file system's clock may be too coarse to tell two writes apart.
    void Write(const std::string& name, const std::string& text) {
        folder.Write(name, text);
        fs::last_write_time(folder.Path() / name, fs::file_time_type() + std::chrono::hours(++writes));
    }
    // What was built, or "failed".
    std::string Build() {
        fs::remove(sDiary);
        Workshop workshop(folder.Path() / "shop", {folder.Path() / "sources"}, folder.Path() / "tool");
        if (!workshop.Build({{"in", Product, Expand}})) return "failed";
        results = workshop.Results();
        std::string built = folder.Read("diary");
        std::ranges::sort(built);
        return built;
    }

    TempFolder folder;
    Workshop::Files results;
    int writes = 0;
};

TEST_F(WorkshopTest, BuildsWhatChangedAndWhatUsesIt) {
    Write("sources/plain.bin", "");
    EXPECT_EQ(Build(), "abcd");
    EXPECT_EQ(folder.Read("shop/products/a.out"), "ACD");
    EXPECT_EQ(Build(), "");
    EXPECT_EQ(results.size(), 5u);
    EXPECT_TRUE(results.contains("plain.bin") && results.contains("a.out"));

    Write("sources/c.in", "<b c");
    EXPECT_EQ(Build(), "ac");
    EXPECT_EQ(folder.Read("shop/products/a.out"), "ABc");
    Write("sources/d.in", "<a");
    EXPECT_EQ(Build(), "d");
    Write("tool", "");
    EXPECT_EQ(Build(), "abcd");
}

TEST_F(WorkshopTest, FailsUntilItIsMended) {
    Build();
    fs::remove(folder.Path() / "sources/d.in");
    EXPECT_EQ(Build(), "failed") << "what is left of a source that is gone serves nobody";
    EXPECT_EQ(Build(), "failed");
    Write("sources/d.in", "<a");
    EXPECT_EQ(Build(), "failed") << "they need one another";
    Write("sources/d.in", "d");
    EXPECT_EQ(Build(), "acd");
}

TEST_F(WorkshopTest, RefusesAScriptThatTheGameWouldForgive) {
    Write("scripts/a.dta", "(menus #include more/b.dta)");
    const auto build = [&] {
        return Workshop(folder.Path() / "shop", {folder.Path() / "scripts"}, folder.Path() / "tool")
            .Build({kScriptBuilder});
    };
    EXPECT_FALSE(build()) << "what it includes is not there";
    Write("scripts/more/b.dta", "(options");
    EXPECT_FALSE(build()) << "a bracket is missing";
    Write("scripts/more/b.dta", "(options)");
    EXPECT_TRUE(build());
}

} // namespace
