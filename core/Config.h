#pragma once
// What the program was started with: the merged configuration, the command line and the language.

#include "core/Symbol.h"

#include <vector>

class DataArray;

// ---- Configuration. The array under the tags, one level each; null where a tag is missing.

DataArray* SystemConfig();
DataArray* SystemConfig(Symbol a);
DataArray* SystemConfig(Symbol a, Symbol b);
DataArray* SystemConfig(Symbol a, Symbol b, Symbol c);
DataArray* SystemConfig(Symbol a, Symbol b, Symbol c, Symbol d);
DataArray* SystemConfig(Symbol a, Symbol b, Symbol c, Symbol d, Symbol e);

// Shares the array from now on; null lets go of the old one.
void SetSystemConfig(DataArray* config);

// ---- Command line. An option is a dash and its name, and is used up by reading it.

// The program's path, then the arguments not read yet.
extern std::vector<const char*>& TheSystemArgs;

// The opposite of the default when the option is there.
bool OptionBool(const char* name, bool defaultValue);
// The argument behind the option. Without one the program ends, as the player meant something else.
const char* OptionStr(const char* name, const char* defaultValue);
// Ends the program over a value that cannot be used, and says which could.
void QuitOverOption(const char* name, const char* value, const char* choices);

// ---- Language: "eng", "fre", "deu", "ita", "esl" or "jpn"; empty before it is known.

Symbol SystemLanguage();
void SetSystemLanguage(Symbol language);
