// The script language as scripts see it: text in, printed value out.
#include "core/DataFile.h"
#include "core/DataFunc.h"
#include "core/DataUtl.h"
#include "core/Str.h"

#include <gtest/gtest.h>

namespace {

String Printed(const DataNode& node) {
    String text;
    node.Print(text, false);
    return text;
}

// Reads the text as a handler's body and answers the printed value of its last node.
String RunScript(const char* text) {
    DataArrayPtr script(DataReadString(text, ScriptTrust::kDisc));
    return Printed(script->ExecuteScript(0, nullptr, nullptr, 1));
}

struct Case {
    const char* script;
    const char* result;
};

class ScriptTest : public testing::Test {
protected:
    static void SetUpTestSuite() { DataInitFuncs(); }

    static void Check(std::initializer_list<Case> cases) {
        for (const Case& c : cases) EXPECT_STREQ(RunScript(c.script).c_str(), c.result) << c.script;
    }
};

TEST_F(ScriptTest, ControlFlow) {
    Check({
        {"{if 0 {set $hit 1}}", "0"},
        {"{set $hit 0} {if 1 {set $hit 5}} $hit", "5"},
        {"{unless 0 {set $hit 6}} $hit", "6"},
        {"{set $hit 0} {if_else 0 {set $hit 1} {+ 1 1}}", "2"},
        {"$hit", "0"},
        {"{set $i 0} {while {< $i 10} {++ $i}} $i", "10"},
        {"{set $a 7} {do ($a 1) ($b {+ $a 1}) {+ $a $b}}", "3"},
        {"$a", "7"},
        {"{set $sum 0} {foreach $x (1 2 {+ 1 2}) {+= $sum $x}} $sum", "6"},
        {"{set $x 9} {foreach $x (1 2) {set $y $x}} $x", "9"},
        {"{set $sum 0} {foreach_int $i 0 4 {+= $sum $i}} $sum", "6"},
        {"{set $n 0} {foreach_int $i 0 10 {++ $n} {set $i 20}} $n", "1"},
        {"{set $n 0} {foreach_int $i 0 10 {++ $n} {set $i 0x7FFFFFFF}} $n", "1"},
        {"{set $n 0} {foreach_int $i 3 3 {++ $n}} $n", "0"},
        {"{set $n 0} {set $l {array (1 2 3)}} {foreach $x $l {++ $n} {resize $l 0}} $n", "1"},
        {"{switch b (a 1) ((b c) {+ 1 1}) 3}", "2"},
        {"{switch d (a 1) ((b c) 2) 3}", "3"},
        {"{switch 3 (3.0 yes)}", "'yes'"},
        {"{switch \"text\" (text)}", "0"},
        {"{switch d (a 1)}", "0"},
        {"{cond (0 1) ({== 1 1} {set $c 2} $c) 3}", "2"},
        {"{cond (0 1) 3}", "3"},
        {"{eval {quote {+ 1 2}}}", "3"},
    });
}

TEST_F(ScriptTest, VariablesAndQuoting) {
    Check({
        {"{set $v {+ 1 2}}", "3"},
        {"{O69 $v 4} $v", "4"},
        {"{var \"named\"} {var_exists named}", "1"},
        {"{set {var v} 8} $v", "4"}, // only a variable as written is a target
        {"{var_exists never_seen}", "0"},
        {"{quote {f 1}}", "{'f' 1}"},
        {"{set $v 1} {set $w 2} {sprint {quasiquote (a {unquote $v} (b {, $w}))}}", "\"(a 1 (b 2))\""},
        {"{quasiquote a}", "'a'"},
        {"{set $f +} {$f 1 2}", "3"},
        {"{type $f}", "3"}, // the variable has become the function itself
        {"{no_such_function 1}", "0"},
        {"{5 1}", "0"},
        {"{}", "0"},
    });
}

TEST_F(ScriptTest, ComparisonAndLogic) {
    Check({
        {"{&&}", "1"},
        {"{||}", "0"},
        {"{set $n 0} {&& 0 {++ $n}} {|| 1 {++ $n}} $n", "0"},
        {"{^^ 1 \"\"}", "1"},
        {"{^^ a 2.0}", "0"},
        {"{! \"\"}", "1"},
        {"{< 1 1.5}", "1"},
        {"{>= 2 2}", "1"},
        {"{== 2 2.0}", "1"},
        {"{== \"a\" a}", "1"},
        {"{== 0 ''}", "0"},
        {"{!= a b}", "1"},
        {"{set $o \"\"} {< {do {set $o {sprint $o a}} 1} {do {set $o {sprint $o b}} 1}} $o", "\"ba\""},
        {"{set $o \"\"} {== {do {set $o {sprint $o a}} 1} {do {set $o {sprint $o b}} 1}} $o", "\"ab\""},
    });
}

TEST_F(ScriptTest, Arithmetic) {
    Check({
        {"{+}", "0"},
        {"{+ 1 2 0.5 3}", "6.50"},
        {"{+ 2147483647 1}", "-2147483648"},
        {"{- 5}", "-5"},
        {"{- 2.5}", "-2.50"},
        {"{- 7 2 1}", "5"},
        {"{* 3 4.0}", "12.00"},
        {"{/ 7 2}", "3.50"},
        {"{mod -7 3}", "2"},
        {"{mod -1.5 2}", "0.50"},
        {"{mod 5.0 0}", "0.00"},
        {"{mod 5 0}", "0"},
        {"{mod -2147483648 -1}", "0"},
        {"{abs -3}", "3"},
        {"{min 3 3.0}", "3.00"},
        {"{max 3 4}", "4"},
        {"{clamp 5 0 3}", "3"},
        {"{clamp 2 0 3.0}", "2.00"},
        {"{set $x 9} {clamp_eq $x 0 3} $x", "3"},
        {"{mean 1 2}", "1.50"},
        {"{dist 0 0 0 1 2 2}", "3.00"},
        {"{floor -1.5}", "-2.00"},
        {"{ceil 1.2}", "2.00"},
        {"{int -3.9}", "-3"},
        {"{int 1000000.0}", "1000000"},
        {"{int \"12abc\"}", "12"},
        {"{float 5}", "5"},
        {"{float \"+2.5x\"}", "2.50"},
        {"{set $n 4} {++ $n} {O70 $n} {-- $n}", "5"},
        {"{set $f 7} {mask_eq $f 2} {|= $f 8} {&= $f 12}", "12"},
        {"{+= 5 1}", "6"}, // no place to store
        {"{set $n 7} {-= $n 2} {*= $n 3} {/= $n 2} $n", "7.50"},
        {"{random_seed 5} {set $a {random_float}} {random_seed 5} {== $a {random_float}}", "1"},
        {"{set $r {random_float 2 2.5}} {&& {>= $r 2} {< $r 2.5}}", "1"},
        {"{& 7 6 12}", "4"},
        {"{| 1 2 4}", "7"},
        {"{^ 5 1}", "4"},
        {"{~ 0}", "-1"},
        {"{lowest_bit 40}", "8"},
        {"{pack_color 1 0.5 0}", "32767"},
        {"{unpack_color 255 $r $g $b} {sprint $r $g}", "\"1.000.00\""},
        {"{interp 10 20 0.25}", "12.50"},
        {"{reverse_interp 2 2 5}", "1.00"},
        {"{reverse_interp 0 10 5}", "0.50"},
        {"{random_int 3 3}", "3"},
        {"{random_elem ()}", "0"},
        {"{random 8 8}", "8"},
    });
}

TEST_F(ScriptTest, Arrays) {
    Check({
        {"{array 3}", "(0 0 0)"},
        {"{array -1}", "()"},
        {"{set $a {quote (1 2)}} {set $b {array $a}} {set_elem $b 0 9} $a", "(1 2)"},
        {"{size (a b c)}", "3"},
        {"{size nothing}", "0"},
        {"{elem (a b c) 1}", "'b'"},
        {"{elem (a b c) 3}", "0"},
        {"{elem ({f} 2) 0}", "{'f'}"},
        {"{set $a {array 2}} {set $b $a} {push_back $a 5} $b", "(0 0 5)"},
        {"{push_back $a {size $a}} $a", "(0 0 5 4)"},
        {"{insert_elem $a 0 7} {insert_elems $a 1 $a} $a", "(7 7 0 0 5 4 0 0 5 4)"},
        {"{resize $a 2} {remove_elem $a 7} $a", "(7)"},
        {"{remove_elem $a 7.0} {remove_elem $a a} $a", "(7)"},
        {"{set $a {array (b A c)}} {sort $a} $a", "('A' 'b' 'c')"},
        {"{set $a {array (3 1.5 2)}} {sort $a} $a", "(1.50 2 3)"},
        {"{find_elem (a b c) c $i} $i", "2"},
        {"{find_elem (a b c) d $i} $i", "2"},
        {"{contains (1 2 3) 2}", "1"},
        {"{contains (1 2 3) 4}", "invalid"},
        {"{find ((size 10) (color (red 1))) color red}", "('red' 1)"},
        {"{find ((size 10)) shape}", "invalid"},
        {"{find (1 2)}", "(1 2)"},
        {"{macro_elem NO_MACRO}", "0"},
    });
}

TEST_F(ScriptTest, Texts) {
    Check({
        {"{symbol \"a b\"}", "'a b'"},
        {"{sprint \"a\" b 3}", "\"ab3\""},
        {"{sprintf \"%s has %d%% of %.1f\" you {+ 1 2} 4}", "\"you has 3% of 4.0\""},
        {"{strlen \"\"}", "0"},
        {"{str_elem abc 1}", "'b'"},
        {"{str_elem abc 3}", "''"},
        {"{substr abcd 1 2}", "\"bc\""},
        {"{substr abcd 2 10}", "\"cd\""},
        {"{substr abcd 9 1}", "\"\""},
        {"{has_substr hello z}", "0"},
        {"{has_any_substr hello (z ell)}", "1"},
        {"{find_substr hello ll}", "2"},
        {"{find_substr hello z}", "-1"},
        {"{startswith hello hex 2}", "1"},
        {"{startswith hello hex}", "0"},
        {"{startswith hello \"\"}", "1"},
        {"{endswith hello lo}", "1"},
        {"{endswith lo hello}", "0"},
        {"{stricmp ABC abc}", "0"},
        {"{search_replace aXbXc X XX $out} $out", "\"aXXbXXc\""},
        {"{search_replace abc \"\" Y $out}", "0"},
        {"{set $s abc} {append_str $s def}", "\"abcdef\""},
        {"$s", "\"abcdef\""},
        {"{basename a/b/c.txt}", "\"c\""},
        {"{dirname a/b/c.txt}", "\"b\""},
        {"{dirname c.txt}", "\".\""},
        {"{dirname /c.txt}", "\"\""},
        {"{localize no_such_token}", "\"no_such_token\""},
        {"{localize_separated_int 1234567}", "\"1,234,567\""},
        {"{localize_float \"%.2f\" {/ 7 2}}", "\"3.50\""},
        {"{set $s ABc} {tolower $s} $s", "\"abc\""},
    });
    DataSetMacro("FLAG_A", DataArrayPtr(DataNode(1)));
    DataSetMacro("FLAG_B", DataArrayPtr(DataNode(4)));
    // Names that reading would replace by their values.
    DataArrayPtr names(DataNode(Symbol("FLAG_A")), DataNode(Symbol("FLAG_B")), DataNode(Symbol("FLAG_C")));
    DataVariable("names") = DataNode(names);
    Check({{"{string_flags 5 $names}", "\"FLAG_A|FLAG_B\""}, {"{string_flags 0 $names}", "\"\""}});
}

TEST_F(ScriptTest, HandlersBindTheirParameters) {
    DataArrayPtr body(DataReadString("($a $b) {set $seen $a} {+ $a $b}", ScriptTrust::kDisc));
    DataArrayPtr args(DataReadString("1 $a", ScriptTrust::kDisc));
    DataVariable("a") = 40;
    DataVariable("b") = 50;
    EXPECT_EQ(body->ExecuteScript(0, nullptr, args, 0).Int(), 2); // $b got the new value of $a
    EXPECT_EQ(DataVariable("a").Int(), 40);
    EXPECT_EQ(DataVariable("b").Int(), 50);
    EXPECT_EQ(body->ExecuteScript(9, nullptr, args, 0).Int(), 0);
    EXPECT_EQ(body->ExecuteScript(0, nullptr, nullptr, 0).Int(),
              90); // without arguments they keep their values

    DataArrayPtr lone(DataReadString("(1 2)", ScriptTrust::kDisc));
    EXPECT_EQ(Printed(lone->ExecuteScript(0, nullptr, nullptr, 0)), "(1 2)");
}

TEST_F(ScriptTest, AResultLastsForEightCommands) {
    DataArrayPtr commands(
        DataReadString("{+ 1} {+ 2} {+ 3} {+ 4} {+ 5} {+ 6} {+ 7} {+ 8} {+ 9}", ScriptTrust::kDisc));
    const DataNode* first = commands->Evaluate(0);
    for (int i = 1; i < 8; ++i) commands->Evaluate(i);
    EXPECT_EQ(first->Int(), 1);
    commands->Evaluate(8);
    EXPECT_EQ(first->Int(), 9);
}

TEST_F(ScriptTest, ARunningScriptOutlivesItsHolder) {
    EXPECT_EQ(RunScript("{set $body {quote {do {set $body 0} {+ 1 2}}}} {eval $body}"), "3");
}

TEST_F(ScriptTest, MacrosByValue) {
    DataSetMacro("kOtherThree", DataArrayPtr(DataNode(3)));
    DataSetMacro("kModeFloat", DataArrayPtr(DataNode(3.0f)));
    DataSetMacro("kModeGone", DataArrayPtr(DataNode(3)));
    DataSetMacro("kModeGone", nullptr);
    DataSetMacro("kModeThree", DataArrayPtr(DataNode(3)));
    EXPECT_STREQ(DataGetMacroByInt(3, "kMode").Str(), "kModeThree");
    EXPECT_STREQ(DataGetMacroByInt(3, "").Str(), "kOtherThree");
    EXPECT_TRUE(DataGetMacroByInt(4, "kMode").Null());
}

} // namespace
