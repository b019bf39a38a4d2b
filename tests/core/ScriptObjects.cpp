// The script functions that reach objects, messages and files.
#include "core/DataFile.h"
#include "core/DataUtl.h"
#include "core/Dir.h"
#include "core/Str.h"
#include "core/Utl.h"

#include <gtest/gtest.h>
#include <utility>

namespace {

class ScriptObjects : public testing::Test {
protected:
    static void SetUpTestSuite() {
        DataInit();
        ObjectDir::Init();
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
