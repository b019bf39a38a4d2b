#pragma once
// Scripts as the tests run and read them.
#include "core/Config.h"
#include "core/DataFile.h"
#include "core/DataUtl.h"
#include "tests/Files.h"

// What a command answers.
inline DataNode Script(const std::string& command) {
    const DataArrayPtr commands(DataReadString(command.c_str(), ScriptTrust::kDisc));
    return commands->Value(0);
}

// One of the disc's own, such as "ui/lobby/relay.dta".
inline DataArrayPtr ReadScript(const std::string& path) {
    const std::string text = ReadFile(FALWEN_SOURCE_DIR "/data/" + path);
    return DataArrayPtr(DataReadString(text.c_str(), ScriptTrust::kDisc));
}

// Adds a file of the disc's configuration, such as "scoring".
inline void AddConfig(const std::string& name) {
    const DataArrayPtr blocks = ReadScript("config/" + name + ".dta");
    for (const DataNode& node : *blocks) SystemConfig()->Insert(0, node);
}
