#include "tests/render/console/StageTest.h"

#include "core/DataUtl.h"
#include "platform/KBD.h"
#include "render/Console.h"
#include "system/Keyboard.h"

namespace {

struct ConsoleTest : StageTest {
    void Press(int key, bool shift = false) { console.Send(KeyboardKeyMsg(key, shift, false, false)); }
    void Type(const char* text) {
        for (; *text; ++text) {
            const bool shifted = *text == '$' || *text == '+';
            Press(*text == '$' ? '4' : *text == '+' ? '=' : *text, shifted);
        }
    }
    std::string Line() { return RndOverlay::Find("console", false)->CurrentLine(); }

    RndConsole console;
};

} // namespace

TEST_F(ConsoleTest, RunsWhatIsTyped) {
    Type("set $there {+ 2 3}");
    EXPECT_EQ(Line(), "> set $there {+ 2 3}_");
    Press(kKeyEnter);
    EXPECT_EQ(DataVariable("there").Int(), 5);
    Press(kKeyUp);
    Press(kKeyBackspace);
    EXPECT_EQ(Line(), "> set $there {+ 2 3_");
    Press(kKeyEnter); // a script that does not end is only reported
    EXPECT_EQ(Line(), "> _");
}
