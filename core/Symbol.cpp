#include "core/Symbol.h"

#include "core/DataFunc.h"
#include "core/KeylessHash.h"
#include "core/StringTable.h"

#include <cstring>

namespace {

using SymbolHash = KeylessHash<const char*, const char*>;

// Made by PreInit and deleted by Terminate alone: symbols in static objects outlive main.
StringTable* gStringTable;
SymbolHash* gHashTable;

const char kRemoved[] = "";

const char* Intern(const char* text) {
    if (const char** known = gHashTable->Find(text)) return *known;
    const char* copy = gStringTable->Add(text);
    gHashTable->Insert(copy);
    return copy;
}

} // namespace

Symbol::Symbol(const char* text) : mStr(text && *text ? Intern(text) : gNullStr) {}

int Symbol::Ordinal() const { return Null() ? 0 : gStringTable->PositionOf(mStr) + 1; }

bool Symbol::operator==(const char* text) const { return text ? std::strcmp(mStr, text) == 0 : Null(); }

void Symbol::PreInit(int stringSize, int hashSize) {
    if (gStringTable) return; // symbols that were made already stay good
    gStringTable = new StringTable(stringSize);
    gHashTable = new SymbolHash(hashSize, nullptr, kRemoved);
}

void Symbol::Init() {
    if (!gStringTable) PreInit(560000, 80000);
    // Scripts may still ask for the listing, which release builds leave out.
    DataRegisterFunc("print_symbol_table", [](DataArray*) -> DataNode { return 0; });
}

void Symbol::Terminate() {
    delete gStringTable;
    delete gHashTable;
    gStringTable = nullptr;
    gHashTable = nullptr;
}
