// The script functions that reach objects, messages and files.
#include "core/DataFile.h"
#include "core/DataUtl.h"
#include "core/Debug.h"
#include "core/Dir.h"
#include "core/File.h"
#include "core/Msg.h"
#include "core/Str.h"
#include "core/Utl.h"
#include "tests/TempFolder.h"

#include <gtest/gtest.h>
#include <utility>

namespace {

class ScriptObjects : public testing::Test {
protected:
    static void SetUpTestSuite() {
        DataInit();
        ObjectDir::Init();
        Yrn::Object::Register<MsgSource>();
    }
    static void TearDownTestSuite() {
        DataSetThis(nullptr);
        delete std::exchange(ObjectDir::sMainDir, nullptr);
    }

    static DataNode Run(const char* text) {
        DataArrayPtr script(DataReadString(text, ScriptTrust::kDisc));
        return script->ExecuteScript(0, gDataThis, nullptr, 1);
    }

    // As commands of their own, which may leave another current object.
    static void Execute(const char* text) {
        DataArrayPtr(DataReadString(text, ScriptTrust::kDisc))->ExecuteNodes(0);
    }

    static void Check(std::initializer_list<std::pair<const char*, const char*>> cases) {
        for (const auto& [text, expected] : cases) {
            String printed;
            Run(text).Print(printed, true);
            EXPECT_STREQ(printed.c_str(), expected) << text;
        }
    }
};

TEST_F(ScriptObjects, ComeAndGo) {
    Check({
        {"{new Object thing}", "thing"},
        {"{new NoSuchClass thing}", "<null>"},
        {"{thing class_name}", "Object"},
        {"{exists thing}", "1"},
        {"{exists +}", "1"},
        {"{exists nothing}", "0"},
        {"{object thing}", "thing"},
        {"{next_name thing}", "thing01"},
        {"{new Object About} {set $l {array ({object thing} {object About})}} {sort $l} $l", "(About thing)"},
        {"{delete About} {delete thing} {object thing}", "<null>"},
        {"{delete thing}", "0"},
        {"{set $o {new Object (greet ($x) {+ $x 1}) (size 3)}} {$o greet 4}", "5"},
        {"{$o get size}", "3"},
        {"{with $o [size]}", "3"},
        {"{with $o {+= [size] 10} {++ [size]}}", "14"},
        {"{delete $o}", "0"},
    });
}

TEST_F(ScriptObjects, AreFoundThroughDirectories) {
    Check({
        {"{new ObjectDir panels} {with panels {new Object start}} {find_obj panels start}", "start"},
        {"{find_obj nothing start}", "<null>"},
        {"{find_obj}", "<null>"},
        {"{start name}", "0"}, // not from here
        {"{object_list panels Object 0}", "(start)"},
        {"{object_list nothing Object}", "()"},
        {"{delete panels}", "0"},
    });
}

TEST_F(ScriptObjects, ScriptFunctions) {
    Check({
        {"{func add2 ($x $y) {+ $x $y}} {add2 1 2}", "3"},
        {"{func add2 ($x $y) {* $x $y}} {add2 3 4}", "12"},
        {"{set $x 9} {add2 3 4} $x", "9"},
        {"{func fib ($n) {if_else {< $n 2} $n {+ {fib {- $n 1}} {fib {- $n 2}}}}} {fib 15}", "610"},
        {"{func again () {func again () 2} 1} {again}", "1"}, // the one that runs is kept until it ends
        {"{again}", "2"},
        {"{func main () 1} {exists main}", "1"}, // the main directory is no function to replace
    });
}

TEST_F(ScriptObjects, Messages) {
    Check({
        {"{set $o {new Object (hear ($x) {set $heard $x} {* $x 2})}} 1", "1"},
        {"{handle ($o hear 3) (nobody hear 4)} $heard", "3"},
        {"{handle_ret ($o hear 5)}", "10"},
        {"{handle_type_ret ($o name)}", "invalid"},
        {"{handle_ret (nobody hear)}", "invalid"},
        {"{delete $o}", "0"},
    });
}

TEST_F(ScriptObjects, AnotherTakesOverNameAndType) {
    Check({
        {"{new MsgSource voice} {new Object ear (heard ($x) {set $told $x} 0)} {voice add_sink ear (heard)} "
         "1",
         "1"},
        {"{export (voice heard 4) 0} $told", "4"},
        {"{set $n 0} {ear iterate_refs $who {if {== $who voice} {++ $n}}} $n", "1"},
        {"{set $new {new Object}} {replace_object ear $new} {$new name}", "ear"},
        {"{ear heard 5} $told", "5"},
        {"{delete voice} {delete ear} 0", "0"},
    });
}

TEST_F(ScriptObjects, Print) {
    String log;
    TextStream* const before = TheDebug.SetLog(&log);
    Run(R"({print "a" b 1.5} {printf "%s-%d" c 2} {print_array (d 3)})");
    TheDebug.SetLog(before);
    EXPECT_STREQ(log.c_str(), "ab1.50c-2('d' 3)");
}

TEST_F(ScriptObjects, TheCurrentObjectNeverDangles) {
    Yrn::Object* before = gDataThis;
    Execute("{new Object actor} {set_this actor}");
    Yrn::Object* actor = gDataThis;
    EXPECT_STREQ(actor->Name(), "actor");

    // A replacement takes its place; a deletion leaves nobody.
    Run("{new Object double}");
    ReplaceObject(actor, DataFindObject("double"), true, true);
    ASSERT_TRUE(gDataThis);
    EXPECT_STREQ(gDataThis->Name(), "actor");
    delete gDataThis;
    EXPECT_EQ(gDataThis, nullptr);
    EXPECT_EQ(DataVariable("this").LiteralObj(), nullptr);
    DataSetThis(before);

    // Nor does the one to return to, when a handler deletes it.
    Run("{new Object outer} {new Object inner} {with outer {with inner {delete outer} 0} [anything]}");
    EXPECT_EQ(gDataThis, before);
    Run("{delete inner}");
}

TEST_F(ScriptObjects, AValueForgetsAnObjectThatDied) {
    Check({
        {"{set $o {new Object}} {set $list {array ($o)}} {delete $o} {new Object heir} $o", "<null>"},
        {"$list", "(<null>)"},
        {"{$o name}", "0"},
        {"{delete $o} {exists heir}", "1"},
        {"{if_else $o alive dead}", "dead"},
        {"{== $o {object nobody}}", "1"},
        {"{set $o {object heir}} {do ($o 1) {delete heir} 0} $o", "<null>"}, // a value that was put aside
        {"{{new Object (go {delete $this} kDataUnhandled)} go}", "invalid"},
    });
}

TEST_F(ScriptObjects, EndlessRecursionIsOneFailureAndNoMore) {
    static int sFailures;
    const Debug::FailCallback count = [](const char*) { ++sFailures; };
    String log;
    TextStream* const oldLog = TheDebug.SetLog(&log);
    TheDebug.AddFailCallback(count);
    Run("{new Object selfish (a [a])} {new MsgSource ping} {new MsgSource pong} {ping add_sink pong} "
        "{pong add_sink ping}");
    for (const char* script : {
             "{func twice () {twice} {twice}} {twice}",
             "{set $go 1} {while $go {twice} {set $go 0}}",
             "{set $c {quote {eval $c}}} {eval $c}",
             "{with selfish [a]}",
             "{ping anything}",
             "{set $ring {array 2}} {set_elem $ring 0 $ring} {set_elem $ring 1 $ring} {sprint $ring}",
             "{array $ring}",
         }) {
        sFailures = 0;
        Run(script);
        EXPECT_EQ(sFailures, 1) << script;
    }
    sFailures = 0;
    Check({{"{resize $ring 0} {delete selfish} {delete ping} {delete pong}", "0"},
           {"{func down ($n) {if_else $n {+ 1 {down {- $n 1}}} 0}} {down 99}", "99"}});
    EXPECT_EQ(sFailures, 0);
    TheDebug.RemoveFailCallback(count);
    TheDebug.SetLog(oldLog);
}

TEST_F(ScriptObjects, ACommandMayChangeItself) {
    Check({
        {"{set $c {quote {+ 5 2}}} {eval $c}", "7"},
        {"{set_elem $c 0 -} {eval $c}", "3"},
        {"{insert_elem $c 0 min} {set_elem $c 1 9} {eval $c}", "5"},
        {"{set $c {quote {do {resize $c 0} {set $c 0} 1}}} {eval $c}", "0"},
    });
}

TEST_F(ScriptObjects, WriteOnlyIntoTheirFolder) {
    const std::filesystem::path outer = TempFolder().Path(); // gone again, and no source any more
    WriteFolder written((outer / "written").c_str());
    Run(R"({write_file "notes/a.txt" (x 1)} {write_file "ui/gen/b.dtb" (x)} {write_file "../c.txt" (x)})");
    Check({{R"({file_exists "notes/a.txt"})", "1"}});
    EXPECT_EQ(std::filesystem::file_size(outer / "written/notes/a.txt"), std::strlen("'x'\r\n1\r\n"));
    EXPECT_FALSE(std::filesystem::exists(outer / "c.txt"));
    EXPECT_FALSE(std::unique_ptr<File>(NewFile("ui/gen/b.dtb", File::kRead)))
        << "it would pass for the disc's";

    // The old file stays whole while a new one is written.
    std::unique_ptr<File> replacement(NewFile("notes/a.txt", File::kWrite));
    replacement->Write("y", 1);
    EXPECT_EQ(std::unique_ptr<File>(NewFile("notes/a.txt", File::kRead))->Size(), 8);
    replacement.reset();
    EXPECT_EQ(std::unique_ptr<File>(NewFile("notes/a.txt", File::kRead))->Size(), 1);
    std::filesystem::remove_all(outer);
}

TEST_F(ScriptObjects, MergeFilters) {
    Run("{new ObjectDir from} {with from {new Object a} {new Object b}} {new ObjectDir to} {with to {new "
        "Object a}}");
    Run("{func only_known ($from $to) {if_else $to 0 2}} {merge_dirs from to only_known}");
    Check({{"{object_list to Object 0}", "(a)"}});
    Run("{merge_dirs from to 0}");
    Check({{"{object_list to Object 0}", "(a b)"}, {"{delete from} {delete to}", "0"}});
}

TEST_F(ScriptObjects, Clock) {
    Check({{"{get_date_time $year $month} {&& {> $year 2000} {>= $month 1} {<= $month 12}}", "1"},
           {"{type {time label {+ 1 2}}}", "1"},
           {"{file_exists no/such/file}", "0"},
           {"{read_file no/such/file.dta}", "0"},
           {"{run no/such/file.dta}", "0"}});
}

} // namespace
