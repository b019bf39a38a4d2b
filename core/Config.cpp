#include "core/Config.h"

#include "core/DataArray.h"
#include "core/Debug.h"
#include "platform/OS.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <initializer_list>

static DataArray* sConfig;
static Symbol sLanguage;

std::vector<const char*>& TheSystemArgs = *new std::vector<const char*>;

static DataArray* Walk(std::initializer_list<Symbol> tags) {
    DataArray* array = sConfig;
    for (Symbol tag : tags) {
        if (!array) return nullptr;
        array = array->FindArray(tag);
    }
    return array;
}

DataArray* SystemConfig() { return sConfig; }
DataArray* SystemConfig(Symbol a) { return Walk({a}); }
DataArray* SystemConfig(Symbol a, Symbol b) { return Walk({a, b}); }
DataArray* SystemConfig(Symbol a, Symbol b, Symbol c) { return Walk({a, b, c}); }
DataArray* SystemConfig(Symbol a, Symbol b, Symbol c, Symbol d) { return Walk({a, b, c, d}); }
DataArray* SystemConfig(Symbol a, Symbol b, Symbol c, Symbol d, Symbol e) { return Walk({a, b, c, d, e}); }

void SetSystemConfig(DataArray* config) {
    if (config) config->AddRef();
    if (sConfig) sConfig->Release();
    sConfig = config;
}

// The option's place, or the end. The first argument is the program itself.
static auto FindOption(const char* name) {
    const auto isOption = [name](const char* arg) { return arg[0] == '-' && !std::strcmp(arg + 1, name); };
    const auto first = TheSystemArgs.begin() + !TheSystemArgs.empty();
    return std::find_if(first, TheSystemArgs.end(), isOption);
}

bool OptionBool(const char* name, bool defaultValue) {
    const auto option = FindOption(name);
    if (option == TheSystemArgs.end()) return defaultValue;
    TheSystemArgs.erase(option);
    return !defaultValue;
}

const char* OptionStr(const char* name, const char* defaultValue) {
    const auto option = FindOption(name);
    if (option == TheSystemArgs.end()) return defaultValue;
    const auto value = option + 1;
    if (value == TheSystemArgs.end()) {
        QuitOverOption(name, "", "a value (-help lists them)");
        return defaultValue;
    }
    const char* const text = *value;
    TheSystemArgs.erase(option, value + 1);
    return text;
}

void QuitOverOption(const char* name, const char* value, const char* choices) {
    OSReport("-%s %s: it takes %s.\n", name, value, choices);
    TheDebug.Exit(EXIT_FAILURE, true);
}

Symbol SystemLanguage() { return sLanguage; }
void SetSystemLanguage(Symbol language) { sLanguage = language; }
