// Reading and writing script data: the text form, the binary record, and what untrusted data may hold.
#include "core/DataFile.h"

#include "core/BufStream.h"
#include "core/Config.h"
#include "core/DataFunc.h"
#include "core/DataLoader.h"
#include "core/DataUtl.h"
#include "core/FileStream.h"
#include "core/Locale.h"
#include "core/MemStream.h"
#include "core/Str.h"
#include "tests/TempFolder.h"

#include <filesystem>
#include <gtest/gtest.h>

namespace {

String Printed(const DataArray* array) {
    String text;
    if (!array) return "<null>";
    array->Print(text, kDataArray, true);
    return text;
}

String Reprinted(const char* text, ScriptTrust trust = ScriptTrust::kDisc) {
    DataArray* array = DataReadString(text, trust);
    String printed = Printed(array);
    if (array) array->Release();
    return printed;
}

struct Case {
    const char* text;
    const char* printed;
};

void Define(const char* name, const char* body) {
    DataSetMacro(name, DataArrayPtr(DataReadString(body, ScriptTrust::kDisc)));
}

TEST(ScriptText, Tokens) {
    const Case cases[] = {
        {"a 1 2.5 \"s\" $v kDataUnhandled", "(a 1 2.50 s $v invalid)"},
        {"(a) {b} [c] (d]", "((a) {b} [c] (d))"},
        {"a;b ;c\nd", "(a;b d)"},
        {"\"ab\"c \"a b\"c", "(\"ab\"c a b c)"},
        {"'two words' 'x'", "(two words x)"},
        {"\"open quote", "(\"open quote)"},
        {"1e5 12abc --5 0x 0X1F -0x5", "(1e5 12abc --5 0x 0X1F -0x5)"},
        {". -. +5 00012 .5 -1.5e1 2.e", "(0.00 0.00 5 12 0.50 -15.00 2.e)"},
        {"0xff 0xFF 0x1000000FF 99999999999 -2147483648", "(255 255 255 2147483647 -2147483648)"},
        {"/*x*/ /* gone */ a /* b\n **/ c", "(/*x*/ a c)"},
        {"# #nonsense a #includex", "(# a)"},
        {"$ kDataUnhandledx", "($ kDataUnhandledx)"},
        {"\"a\\qb\\nc\\d\"", "(a\"b\nc\\d)"},
        {"a ) b", "(a)"},
        {"(a (b", "((a (b)))"},
        {"", "()"},
        {"\uFEFFtune", "(tune)"},
    };
    for (const Case& c : cases) EXPECT_STREQ(Reprinted(c.text).c_str(), c.printed) << c.text;
    const DataArrayPtr minusZero(DataReadString("-.", ScriptTrust::kDisc));
    EXPECT_EQ(minusZero->Type(0), kDataFloat);
}

TEST(ScriptText, ArraysKnowTheirLine) {
    DataArrayPtr array(DataReadString("/* one\ntwo */\n(a \"x\ny\" 'p\nq' \n (b))", ScriptTrust::kDisc));
    EXPECT_EQ(array->Line(), 1);
    EXPECT_STREQ(array->File().Str(), "<unnamed>");
    EXPECT_EQ(array->Array(0)->Line(), 3);
    EXPECT_EQ(array->Array(0)->Array(3)->Line(), 5); // the line feed inside the quoted symbol does not count
}

TEST(ScriptText, Directives) {
    Define("ON", "1");
    Define("PAIR", "1 2");
    const Case cases[] = {
        {"(a PAIR b)", "((a 1 2 b))"},
        {"#ifdef ON a #else b #endif", "(a)"},
        {"#ifdef 'ON' a #endif", "(a)"},
        {"#ifndef ON a #else b #endif c", "(b c)"},
        {"#ifdef OFF (a #ifdef ON b #else c #endif ) #else d #endif", "(d)"},
        {"#ifdef OFF a ( b", "()"},
        {"a #endif #else b", "(a b)"},
        {"#define N (7) N #undef N N", "(7 N)"},
        {"#define M 5 6 7) M", "(6 7)"}, // whatever follows the name opens the body
        {"#autorun {set $ran 3} $ran", "($ran)"},
        {"a #include missing.dta b #merge missing.dta c", "(a b c)"},
    };
    DataInitFuncs();
    for (const Case& c : cases) EXPECT_STREQ(Reprinted(c.text).c_str(), c.printed) << c.text;
    EXPECT_EQ(DataVariable("ran").Int(), 3);
    EXPECT_STREQ(Reprinted("a").c_str(), "(a)"); // a section that stayed open ends with its text
}

TEST(ScriptText, OutsideTextIsPlainData) {
    Define("PAIR", "1 2");
    EXPECT_STREQ(Reprinted("(song PAIR (x 1.5 \"t\"))", ScriptTrust::kOutside).c_str(),
                 "((song PAIR (x 1.50 t)))");
    for (const char* text :
         {"(a {exit})", "[volume]", "$this", "#autorun {exit}", "#define A (1)", "#include x.dta"}) {
        EXPECT_STREQ(Reprinted(text, ScriptTrust::kOutside).c_str(), "<null>") << text;
    }
    EXPECT_STREQ(Reprinted("{a [b] $c}", ScriptTrust::kObjectRecord).c_str(), "({a [b] $c})");
    EXPECT_STREQ(Reprinted(std::string(100000, '(').c_str()).c_str(), "<null>");
}

TEST(ScriptText, Merging) {
    DataArrayPtr dest(DataReadString("(x 0) (z (p 1))", ScriptTrust::kDisc));
    DataArrayPtr src(DataReadString("(x 1) (y 2) 5 (z (p 2) (q 3))", ScriptTrust::kDisc));
    DataMergeTags(dest, src);
    EXPECT_STREQ(Printed(dest).c_str(), "((x 0) (z (p 1) (q 3)) (y 2))");
    DataReplaceTags(dest, src);
    EXPECT_STREQ(Printed(src).c_str(), "((x 0) (y 2) 5 (z (p 1) (q 3)))");
    EXPECT_EQ(dest->FindArray("x"), src->FindArray("x"));
}

// The binary form

void Rewind(MemStream& stream) { stream.Seek(0, BinStream::kSeekBegin); }

TEST(ScriptRecord, RoundTrip) {
    const char* text = "(a 1 -2.5 \"s\" 'b c' {f $v} [p 0] kDataUnhandled ())";
    DataArrayPtr array(DataReadString(text, ScriptTrust::kDisc));
    for (bool littleEndian : {false, true}) {
        MemStream stream(littleEndian);
        stream << array.Get() << static_cast<DataArray*>(nullptr);
        Rewind(stream);
        DataArrayPtr read(DataReadRecord(stream, ScriptTrust::kObjectRecord, "some/file.dta"));
        EXPECT_STREQ(Printed(read).c_str(), Printed(array).c_str());
        EXPECT_STREQ(read->Array(0)->File().Str(), "some/file.dta");
        EXPECT_EQ(DataReadRecord(stream, ScriptTrust::kDisc), nullptr);
        EXPECT_FALSE(stream.Fail());
        EXPECT_TRUE(stream.Eof());
    }
}

TEST(ScriptRecord, SingleValues) {
    const DataArrayPtr command(DataReadString("exit", ScriptTrust::kDisc));
    MemStream stream;
    for (const DataNode& node : {DataNode(""), DataNode::Adopt(new DataArray("a\0b", 3), kDataGlob),
                                 DataNode(command, kDataCommand)})
        node.Save(stream);
    Rewind(stream);
    DataNode node;
    node.Load(stream);
    EXPECT_EQ(node, DataNode(""));
    node.Load(stream);
    EXPECT_EQ(std::string(node.LiteralArray()->Bytes(), node.LiteralArray()->ByteCount()),
              std::string("a\0b", 3));
    EXPECT_FALSE(stream.Fail());
    node.Load(stream); // nobody said that it may hold code
    EXPECT_TRUE(stream.Fail());
    EXPECT_EQ(node, DataNode(0));
}

// What reading text does at once, a compiled file does when it is loaded.
TEST(ScriptRecord, CompiledDirectives) {
    DataInitFuncs();
    Define("ON", "1");
    const char* text =
        "#define LATE (1 2) LATE #ifdef ON (a) #else (b) #endif #ifndef ON #define ON (2) #endif "
        "#undef LATE LATE #autorun {set $loaded 4}";
    BufStream in(const_cast<char*>(text), int(std::strlen(text)), kLittleEndian);
    DataArrayPtr source(DataReadSource(&in));
    EXPECT_EQ(DataGetMacro("LATE"), nullptr);

    MemStream stream(kLittleEndian);
    DataWriteCompiled(stream, source);
    Rewind(stream);
    DataArrayPtr loaded(DataReadCompiled(stream, ScriptTrust::kDisc, "x.dta"));
    EXPECT_STREQ(Printed(loaded).c_str(), "(1 2 (a) LATE)");
    EXPECT_EQ(DataVariable("loaded").Int(), 4);
}

TEST(ScriptRecord, RefusesWhatItsTrustForbids) {
    DataArrayPtr command(DataReadString("{exit}", ScriptTrust::kDisc));
    DataArrayPtr directive(DataNode::Directive(kDataUndef, "ON"));
    struct {
        const DataArray* array;
        ScriptTrust trust;
        bool allowed;
    } cases[] = {
        {command, ScriptTrust::kObjectRecord, true}, {command, ScriptTrust::kOutside, false},
        {directive, ScriptTrust::kDisc, true},       {directive, ScriptTrust::kObjectRecord, false},
        {directive, ScriptTrust::kOutside, false},
    };
    for (const auto& c : cases) {
        MemStream stream;
        stream << c.array;
        Rewind(stream);
        DataArray* read = DataReadRecord(stream, c.trust);
        EXPECT_EQ(read != nullptr, c.allowed);
        EXPECT_EQ(stream.Fail(), !c.allowed);
        if (read) read->Release();
    }
}

// Every way to cut a good record short, and every single byte gone wrong, must end in an array or in null.
TEST(ScriptRecord, SurvivesDamage) {
    DataArrayPtr array(DataReadString("(a 1 \"text\" (b 2.5) {f $v})", ScriptTrust::kDisc));
    MemStream good;
    good << array.Get();
    for (int cut = 0; cut < good.Size(); ++cut) {
        BufStream stream(good.Buffer(), cut, kBigEndian);
        EXPECT_EQ(DataReadRecord(stream, ScriptTrust::kObjectRecord), nullptr) << cut;
    }
    for (int i = 0; i < good.Size(); ++i) {
        for (unsigned char flip : {0x01, 0x10, 0x80, 0xFF}) {
            std::string bytes(good.Buffer(), good.Size());
            bytes[i] ^= flip;
            BufStream stream(bytes.data(), int(bytes.size()), kBigEndian);
            if (DataArray* read = DataReadRecord(stream, ScriptTrust::kObjectRecord)) read->Release();
        }
    }
}

// Files, in a folder of the host

class ScriptFiles : public testing::Test {
protected:
    // Compiles a text to where its readers look for it.
    void Compile(const char* path, const char* text) {
        DataInitFuncs();
        BufStream in(const_cast<char*>(text), int(std::strlen(text)), kLittleEndian);
        DataArrayPtr source(DataReadSource(&in));
        bool binary;
        const std::string file = CachedDataFile(path, binary);
        std::filesystem::create_directories((mFolder.Path() / file).parent_path());
        FileStream out(file.c_str(), FileStream::kWrite, kLittleEndian);
        DataWriteCompiled(out, source);
        ASSERT_FALSE(out.Fail()) << file;
    }

    static String Read(const char* path) {
        DataArray* array = DataReadFile(path);
        String printed = Printed(array);
        if (array) array->Release();
        return printed;
    }

    TempFolder mFolder;
};

TEST_F(ScriptFiles, CompiledFileNames) {
    bool binary = false;
    EXPECT_STREQ(CachedDataFile("config/falwen.dta", binary), "config/gen/falwen.dtb");
    EXPECT_STREQ(CachedDataFile("x.dta", binary), "./gen/x.dtb");
    EXPECT_STREQ(CachedDataFile("a/gen/x.dtb", binary), "a/gen/x.dtb");
    EXPECT_TRUE(binary);
}

TEST_F(ScriptFiles, IncludeAndMerge) {
    Compile("config/main.dta",
            "(x 0) #include parts/more.dta #merge ../other.dta #include_opt missing.dta (end)");
    Compile("config/parts/more.dta", "(more 1) #include deep.dta");
    Compile("config/parts/deep.dta", "(deep 2)");
    Compile("other.dta", "(x 1) (y 2)");
    EXPECT_STREQ(Read("config/main.dta").c_str(), "((x 0) (more 1) (deep 2) (y 2) (end))");
    EXPECT_STREQ(Read("nothing.dta").c_str(), "<null>");
}

TEST_F(ScriptFiles, FilesThatIncludeOneAnother) {
    Compile("a.dta", "a #include b.dta");
    Compile("b.dta", "b #include a.dta");
    EXPECT_STREQ(Read("a.dta").c_str(), "(a b)");
}

TEST_F(ScriptFiles, TheLatestTextOfATokenWins) {
    Compile("first.dta", R"((play "Play") (quit "Quit") (quit "Leave") (locale_separator ".") stray ())");
    Compile("second.dta", R"((play "Rock") (locale_decimal_separator ","))");
    SetSystemConfig(
        DataArrayPtr(DataReadString("(locale first.dta lost.dta second.dta)", ScriptTrust::kDisc)));
    TheLocale.Init();
    EXPECT_STREQ(Localize("play"), "Rock");
    EXPECT_STREQ(Localize("quit"), "Leave");
    EXPECT_EQ(TheLocale.Localize("stray"), nullptr);
    EXPECT_STREQ(LocalizeSeparatedInt(1234567), "1.234.567");
    EXPECT_STREQ(LocalizeFloat("%.2f", 3.5f), "3,50");
    TheLocale.Terminate();
    SetSystemConfig(nullptr);
    EXPECT_STREQ(Localize("play"), "play");
}

TEST_F(ScriptFiles, ABatchReadsAFileOnce) {
    Compile("a.dta", "a");
    BeginDataRead();
    DataArrayPtr first(DataReadFile("a.dta"));
    DataArrayPtr second(DataReadFile("a.dta"));
    FinishDataRead();
    DataArrayPtr third(DataReadFile("a.dta"));
    EXPECT_EQ(first.Get(), second.Get());
    EXPECT_NE(first.Get(), third.Get());
}

TEST_F(ScriptFiles, DownloadedFilesRunNothing) {
    Compile("dlc/songs.dta", "(a {exit})");
    EXPECT_STREQ(Read("dlc/songs.dta").c_str(), "<null>");
}

TEST_F(ScriptFiles, TheBackgroundLoaderChoosesTheForm) {
    Compile("config/x.dta", "(built 1)");
    mFolder.Write("dlc/x.dta", "(written 1)");
    mFolder.Write("dlc/bad.dta", "{exit}");
    const Case cases[] = {{"config/x.dta", "((built 1))"},
                          {"dlc/x.dta", "((written 1))"},
                          {"dlc/bad.dta", "<null>"},
                          {"config/missing.dta", "<null>"}};
    for (const Case& c : cases) {
        std::unique_ptr<Loader> loader(DataFactory(FilePath("", c.text), kLoadBack));
        EXPECT_FALSE(loader->IsLoaded());
        TheLoadMgr.PollUntilLoaded(loader.get());
        EXPECT_STREQ(Printed(static_cast<DataLoader&>(*loader).Data()).c_str(), c.printed) << c.text;
    }
}

TEST_F(ScriptFiles, WrittenTextReadsBack) {
    DataArrayPtr array(DataReadString("skipped (a \"say \\qhi\\q\") 2", ScriptTrust::kDisc));
    DataWriteFile("out.dta", array, 1);
    FileStream in("out.dta", FileStream::kRead, kLittleEndian);
    DataArrayPtr read(DataReadStream(&in, ScriptTrust::kOutside));
    EXPECT_STREQ(Printed(read).c_str(), "((a say \"hi\") 2)");
    EXPECT_STREQ(read->File().Str(), "out.dta");
}

} // namespace
