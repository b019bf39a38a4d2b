#include "core/File.h"

#include "core/Config.h"
#include "core/FilePath.h"
#include "core/FileStream.h"
#include "core/FileUtil.h"
#include "core/MemStream.h"
#include "core/StreamChecksum.h"
#include "tests/TempFolder.h"

#include <gtest/gtest.h>

#include <memory>
#include <vector>

TEST(FileUtil, TakesPathsApart) {
    const struct {
        const char *path, *folder, *name, *base, *ext;
    } cases[] = {
        {"ui/panel.tolv", "ui", "panel.tolv", "panel", "tolv"},
        {"ui\\gen/a.b.c", "ui\\gen", "a.b.c", "a.b", "c"},
        {"/x", "/", "x", "x", ""},
        {"disc:/x", "disc:/", "x", "x", ""},
        {"plain", ".", "plain", "plain", ""},
        {"a.b/c", "a.b", "c", "c", ""},
        {"", ".", "", "", ""},
    };
    for (const auto& c : cases) {
        EXPECT_STREQ(FileGetPath(c.path), c.folder);
        EXPECT_STREQ(FileGetName(c.path), c.name);
        EXPECT_STREQ(FileGetBase(c.path), c.base);
        EXPECT_STREQ(FileGetExt(c.path), c.ext);
    }
    EXPECT_STREQ(FileGetPath(nullptr), ".");
}

TEST(FileUtil, MakesPathsWhole) {
    const struct {
        const char *root, *path, *whole;
    } cases[] = {
        {"ui", "panel", "ui/panel"},
        {".", "ui\\.\\a", "ui/a"},
        {"ui/x", "../y", "ui/y"},
        {"ui", "../../x", "../x"},
        {"ui", "..", "."},
        {"ui", "", "."},
        {"ui", "/abs/./x", "/abs/x"},
        {"disc:/ui", "/x", "disc:/x"},
        {"disc:ui", "x", "disc:ui/x"},
        {"disc:/ui", "usb:/x", "usb:/x"},
        {"", "x", "x"},
        {"/", "..", "/.."},
    };
    for (const auto& c : cases)
        EXPECT_STREQ(FileMakePath(c.root, c.path), c.whole) << c.root << " + " << c.path;
}

TEST(FileUtil, FindsTheWayFromAFolder) {
    const struct {
        const char *root, *path, *relative;
    } cases[] = {
        {"ui", "ui/gen/x", "gen/x"}, {"ui/a", "ui/b/x", "../b/x"}, {".", "ui/x", "ui/x"}, {"ui", "", ""},
        {"ui", "ui", "."},           {"../a", "b", "b"},           {"ui", "/x", "/x"},
    };
    for (const auto& c : cases) {
        EXPECT_STREQ(FileRelativePath(c.root, c.path), c.relative) << c.root << " to " << c.path;
    }
}

TEST(FileUtil, ChangesTheLanguageFolder) {
    char own[32];
    EXPECT_STREQ(FileLocalize("vo/eng/hello.wav", nullptr), "vo/eng/hello.wav");
    SetSystemLanguage("fre");
    EXPECT_STREQ(FileLocalize("vo/eng/hello.wav", own), "vo/fre/hello.wav");
    EXPECT_STREQ(FileLocalize("english/eng", own), "english/eng");
    SetSystemLanguage(Symbol());
}

TEST(FileUtil, MatchesPatterns) {
    const struct {
        const char *name, *pattern;
        bool matches;
    } cases[] = {{"a.dta", "*.dta", true}, {"A.DTA", "?.dta", true}, {"a.dta.bak", "*.dta", false},
                 {"aab", "*ab", true},     {"", "*", true},          {"a", "", false}};
    for (const auto& c : cases)
        EXPECT_EQ(FileMatch(c.name, c.pattern), c.matches) << c.name << " " << c.pattern;
}

TEST(FilePath, IsRelativeToTheRootInRecords) {
    MemStream stream;
    {
        FilePathTracker tracker("world/club");
        stream << FilePath("../shared/a.tolv") << FilePath("");
        EXPECT_EQ(FilePath("x"), "world/club/x");
    }
    EXPECT_EQ(FilePath("x"), "x");
    stream.Seek(0, BinStream::kSeekBegin);
    FilePathTracker tracker("copy");
    FilePath path, none("old");
    stream >> path >> none;
    EXPECT_EQ(path, "shared/a.tolv");
    EXPECT_EQ(none, FilePath::sNull);
}

TEST(File, OnlyOpensWhatLiesInTheTree) {
    TempFolder folder;
    folder.Write("ui/a.txt", "hello");
    const std::string outside = (folder.Path() / "ui/a.txt").string();
    for (const char* path : {"ui/a.txt", "./ui\\x/../a.txt"}) {
        EXPECT_TRUE(std::unique_ptr<File>(NewFile(path, File::kRead))) << path;
    }
    for (const char* path :
         {outside.c_str(), "ui/../../a", "..", "", "ui", "none", static_cast<const char*>(nullptr)}) {
        EXPECT_FALSE(std::unique_ptr<File>(NewFile(path, File::kRead)));
        EXPECT_FALSE(path && *path == '.' && std::unique_ptr<File>(NewFile(path, File::kWrite)));
    }
    FileStat stat;
    EXPECT_EQ(FileGetStat("ui/a.txt", &stat), 0);
    EXPECT_EQ(FileGetStat("ui/a.txt", nullptr), 0);
    EXPECT_EQ(stat.mSize, 5);
    EXPECT_LT(FileGetStat(outside.c_str(), &stat), 0);

    HostFolder readOnly(folder.Path().c_str(), false);
    EXPECT_EQ(readOnly.Open("new", File::kWrite), nullptr);
}

TEST(File, ListsWhatFitsAPattern) {
    TempFolder folder;
    for (const char* name : {"a/1.mid", "a/2.txt", "a/b/3.mid", "4.mid"}) folder.Write(name, "");
    const auto found = [](const char* pattern, bool recurse) {
        std::vector<std::string> names;
        FileRecursePattern(
            pattern,
            [&names](const char* path, const char* name) { names.push_back(std::string(path) + "|" + name); },
            recurse);
        return names;
    };
    EXPECT_EQ(found("a/*.mid", false), std::vector<std::string>{"a|1.mid"});
    EXPECT_EQ(found("a/*.mid", true), (std::vector<std::string>{"a|1.mid", "a/b|3.mid"}));
    EXPECT_EQ(found("*.mid", false), std::vector<std::string>{".|4.mid"});
    EXPECT_TRUE(found("none/*", true).empty());
}

TEST(FileStream, ReadsBackWhatItWrote) {
    TempFolder folder;
    { FileStream("x/data.bin", FileStream::kWrite, kLittleEndian) << 1 << "two"; }
    { FileStream("x/data.bin", FileStream::kAppend, kLittleEndian) << 3; }
    FileStream stream("x/data.bin", FileStream::kRead, kLittleEndian);
    int one, three, none;
    String two;
    stream >> one >> two >> three;
    EXPECT_EQ(one, 1);
    EXPECT_EQ(two, "two");
    EXPECT_EQ(three, 3);
    EXPECT_TRUE(stream.Eof());
    EXPECT_FALSE(stream.Fail());
    stream >> none;
    EXPECT_TRUE(stream.Fail());

    stream.Seek(-4, BinStream::kSeekEnd);
    EXPECT_EQ(stream.Remaining(), 4);

    FileStream missing("none", FileStream::kRead, kLittleEndian);
    EXPECT_TRUE(missing.Fail());
    EXPECT_EQ(missing.Size(), 0);
    EXPECT_TRUE(missing.Eof());
}

TEST(FileStream, KnowsAlteredFiles) {
    // The digest of "abc".
    static const FileChecksum kTable[] = {
        {"./ui/abc", {0xa9, 0x99, 0x3e, 0x36, 0x47, 0x06, 0x81, 0x6a, 0xba, 0x3e,
                      0x25, 0x71, 0x78, 0x50, 0xc2, 0x6c, 0x9c, 0xd0, 0xd8, 0x9d}}};
    static std::vector<std::string> sErrors;
    TempFolder folder;
    EXPECT_FALSE(HasFileChecksumData());
    SetFileChecksumData(kTable, 1);
    SetChecksumErrorCallback([](const char* file) { sErrors.push_back(file); });
    const auto isValid = [&folder](const char* file, const char* text) {
        folder.Write(file, text);
        FileStream stream(file, FileStream::kRead, kLittleEndian);
        stream.StartChecksum();
        stream.Skip(stream.Size());
        return stream.ValidateChecksum();
    };
    EXPECT_TRUE(isValid("ui/abc", "abc"));
    EXPECT_TRUE(sErrors.empty());
    EXPECT_FALSE(isValid("ui/abc", "abd"));
    EXPECT_FALSE(isValid("other", "abc"));
    EXPECT_EQ(sErrors, (std::vector<std::string>{"./ui/abc", "other"}));
    SetFileChecksumData(nullptr, 0);
    SetChecksumErrorCallback(nullptr);
}

TEST(TextFileStream, EndsLinesWithCrLf) {
    TempFolder folder;
    {
        TextFileStream stream("log.txt", false);
        stream << "a\n"
               << 1 << "\r\nb\r"
               << "\nc\n\rd\re";
    }
    EXPECT_EQ(folder.Read("log.txt"), "a\r\n1\r\nb\r\nc\n\rd\re");
}
