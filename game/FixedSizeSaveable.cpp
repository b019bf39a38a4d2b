#include "game/FixedSizeSaveable.h"

#include <algorithm>

int FixedSizeSaveable::sLoadVersion = FixedSizeSaveable::kVersion;

void FixedSizeSaveable::PadStream(BinStream& stream, int bytes) {
    static constexpr char kZeros[1024] = {};
    while (bytes > 0) {
        const int part = std::min<int>(bytes, sizeof(kZeros));
        stream.Write(kZeros, part);
        bytes -= part;
    }
}

void FixedSizeSaveable::DepadStream(BinStream& stream, int bytes) {
    if (bytes > 0) stream.Skip(bytes);
}

void FixedSizeSaveable::SaveSymbol(BinStream& stream, const Symbol& symbol) {
    const int start = stream.Tell();
    stream << symbol;
    PadStream(stream, kSymbolSize - (stream.Tell() - start));
}

void FixedSizeSaveable::LoadSymbol(BinStream& stream, Symbol& symbol) {
    const int start = stream.Tell();
    stream >> symbol;
    DepadStream(stream, kSymbolSize - (stream.Tell() - start));
}

void FixedSizeSaveable::SaveStd(BinStream& stream, const std::vector<Symbol>& symbols, int max) {
    SaveEntries(stream, symbols, max, kSymbolSize, [&](const Symbol& symbol) { SaveSymbol(stream, symbol); });
}

void FixedSizeSaveable::SaveStd(BinStream& stream, const std::set<Symbol>& symbols, int max) {
    SaveEntries(stream, symbols, max, kSymbolSize, [&](const Symbol& symbol) { SaveSymbol(stream, symbol); });
}

// A name of a stream that has ended is none.
template <class Symbols> static void LoadSymbols(BinStream& stream, Symbols& symbols, int max) {
    FixedSizeSaveable::LoadEntries(stream, max, FixedSizeSaveable::kSymbolSize, [&] {
        Symbol symbol;
        FixedSizeSaveable::LoadSymbol(stream, symbol);
        if (!stream.Fail()) symbols.insert(symbols.end(), symbol);
    });
}

void FixedSizeSaveable::LoadStd(BinStream& stream, std::vector<Symbol>& symbols, int max) {
    LoadSymbols(stream, symbols, max);
}

void FixedSizeSaveable::LoadStd(BinStream& stream, std::set<Symbol>& symbols, int max) {
    LoadSymbols(stream, symbols, max);
}
