// The script functions that build, inspect and change text. Every text they answer is a new string of its
// own.
#include "core/DataFunc.h"
#include "core/DataUtl.h"
#include "core/FileUtil.h"
#include "core/Locale.h"
#include "core/MakeString.h"
#include "core/Str.h"
#include "platform/CLibrary.h"

#include <algorithm>
#include <string>

namespace {

// Conversion and building

DataNode DataSymbol(DataArray* command) { return command->ForceSym(1); }

DataNode DataSprintf(DataArray* command) { return DataFormat(command, 1); }

// Grows in leaps, where a String would move with every piece.
class TextBuffer : public TextStream {
public:
    void Print(const char* text) override { mText += text; }
    const char* c_str() const { return mText.c_str(); }

private:
    std::string mText;
};

DataNode DataSprint(DataArray* command) {
    TextBuffer text;
    for (int i = 1; i < command->Size(); ++i) command->Evaluate(i)->Print(text, true);
    return text.c_str();
}

// Inspection and search. Positions and lengths count bytes.

DataNode DataStrlen(DataArray* command) { return int(std::strlen(command->Str(1))); }

DataNode DataStrElem(DataArray* command) {
    int i = command->Int(2);
    const char* text = command->Str(1);
    if (i < 0 || i >= int(std::strlen(text))) return Symbol();
    const char element[] = {text[i], 0};
    return Symbol(element);
}

DataNode DataSubStr(DataArray* command) {
    const std::string text = command->Str(1);
    int start = command->Int(2);
    int count = command->Int(3);
    if (start < 0 || start >= int(text.size()) || count <= 0) return "";
    return text.substr(start, count).c_str();
}

DataNode DataHasSubStr(DataArray* command) {
    const std::string pattern = command->Str(2);
    return std::strstr(command->Str(1), pattern.c_str()) != nullptr;
}

DataNode DataHasAnySubStr(DataArray* command) {
    const DataArrayPtr patterns = DataHeldArray(command, 2);
    for (int i = 0; i < patterns->Size(); ++i) {
        const std::string pattern = patterns->Str(i);
        if (std::strstr(command->Str(1), pattern.c_str())) return 1;
    }
    return 0;
}

DataNode DataFindSubStr(DataArray* command) {
    const std::string text = command->Str(1);
    std::size_t found = text.find(command->Str(2));
    return found == std::string::npos ? -1 : int(found);
}

// {startswith text prefix length}: only the first bytes are compared when a length is given.
DataNode DataStartsWith(DataArray* command) {
    int length = command->Size() > 3 ? std::max(command->Int(3), 0) : -1;
    const std::string prefix = command->Str(2);
    if (length < 0) length = int(prefix.size());
    return std::strncmp(command->Str(1), prefix.c_str(), length) == 0;
}

DataNode DataEndsWith(DataArray* command) {
    const std::string text = command->Str(1);
    return text.ends_with(command->Str(2));
}

DataNode DataStricmp(DataArray* command) {
    const std::string b = command->Str(2);
    return stricmp(command->Str(1), b.c_str());
}

// Editing

// {search_replace text from to $out}
DataNode DataSearchReplace(DataArray* command) {
    const std::string to = command->Str(3);
    const std::string from = command->Str(2);
    std::string text = command->Str(1);
    bool replaced = false;
    for (std::size_t at = 0; !from.empty() && (at = text.find(from, at)) != std::string::npos;
         at += to.size()) {
        text.replace(at, from.size(), to);
        replaced = true;
    }
    DataStoreVar(command, 4, text.c_str());
    return replaced;
}

DataNode DataAppendStr(DataArray* command) {
    const std::string tail = command->Str(2);
    const DataNode joined = (command->Str(1) + tail).c_str();
    DataStoreVar(command, 1, joined);
    return joined.LiteralStr();
}

DataNode DataStrToLower(DataArray* command) {
    String text = command->Str(1);
    text.ToLower();
    DataStoreVar(command, 1, text);
    return text;
}

// {string_flags mask (NAME NAME)}: the names of the macros whose bits the mask holds, as in A|B.
DataNode DataStringFlags(DataArray* command) {
    int mask = command->Int(1);
    const DataArrayPtr names = DataHeldArray(command, 2);
    String text;
    for (int i = 0; i < names->Size(); ++i) {
        Symbol name = names->ForceSym(i);
        const DataArray* macro = DataGetMacro(name);
        if (!macro || !(macro->Int(0) & mask)) continue;
        if (!text.empty()) text += "|";
        text += name.Str();
    }
    return text;
}

// Paths

DataNode DataBasename(DataArray* command) { return FileGetBase(command->Str(1)); }

// The name of the folder that holds the file.
DataNode DataDirname(DataArray* command) {
    const char* folder = FileGetPath(command->Str(1));
    const char* slash = std::strrchr(folder, '/');
    return slash ? slash + 1 : folder;
}

// Text in the player's language

DataNode DataLocalize(DataArray* command) { return Localize(command->ForceSym(1)); }
DataNode DataLocalizeSeparatedInt(DataArray* command) { return LocalizeSeparatedInt(command->Int(1)); }

// {localize_float format number}
DataNode DataLocalizeFloat(DataArray* command) {
    float value = command->Float(2);
    return LocalizeFloat(command->Str(1), value);
}

} // namespace

DataNode DataFormat(const DataArray* command, int first) {
    FormatString text(command->Str(first));
    for (int i = first + 1; i < command->Size(); ++i) text << *command->Evaluate(i);
    return text.Str();
}

void DataInitTextFuncs() {
    DataRegisterFuncs({
        {"sprintf", DataSprintf},
        {"symbol", DataSymbol},
        {"sprint", DataSprint},
        {"strlen", DataStrlen},
        {"str_elem", DataStrElem},
        {"substr", DataSubStr},
        {"has_substr", DataHasSubStr},
        {"has_any_substr", DataHasAnySubStr},
        {"find_substr", DataFindSubStr},
        {"startswith", DataStartsWith},
        {"endswith", DataEndsWith},
        {"stricmp", DataStricmp},
        {"search_replace", DataSearchReplace},
        {"append_str", DataAppendStr},
        {"tolower", DataStrToLower},
        {"string_flags", DataStringFlags},
        {"basename", DataBasename},
        {"dirname", DataDirname},
        {"localize", DataLocalize},
        {"localize_separated_int", DataLocalizeSeparatedInt},
        {"localize_float", DataLocalizeFloat},
    });
}
