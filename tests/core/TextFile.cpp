#include "core/TextFile.h"

#include "core/DataFile.h"
#include "core/DataFunc.h"
#include "tests/TempFolder.h"

#include <gtest/gtest.h>

static DataNode Send(TextFile& file, const char* message) {
    DataArray* script = DataReadString(message, ScriptTrust::kDisc);
    const DataNode result = file.Send(script->Array(0));
    script->Release();
    return result;
}

TEST(TextFile, WritesWhatScriptsPrint) {
    DataInitFuncs();
    TempFolder folder;
    TextFile file;
    EXPECT_EQ(Send(file, "(log print hello 1)").Int(), 0);
    EXPECT_EQ(Send(file, "(log foo)").Type(), kDataUnhandled);

    file.SetFile(std::make_unique<TextFileStream>("out.txt", false));
    Send(file, "(log print hello ' ' \"you\" 1 '\n')");
    Send(file, "(log printf '%d of %s' {+ 1 2} four)");
    EXPECT_EQ(folder.Read("out.txt"), "hello you1\r\n3 of four");
    file.SetName("other", nullptr);
    Send(file, "(log print more)");
    EXPECT_EQ(folder.Read("out.txt"), "hello you1\r\n3 of four");
}
