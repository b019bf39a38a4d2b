#pragma once
// What every record of the save file is built on: it takes the same number of bytes whatever it holds, so
// that a newer program finds the next record behind it. Collections are bounded, and zeros stand for the
// entries that one could still hold.

#include "core/BinStream.h"
#include "core/Symbol.h"

#include <map>
#include <set>
#include <vector>

// What the last load or save made of a profile or of the global options.
enum ProfileSaveState : int {
    kSaveStateKeep = -1, // an argument: leave it as it is
    kSaveStateNone = 0,  // nothing loaded yet
    kSaveStateAutosave = 1,
    kSaveStateNoAutosave = 2, // storage failed, or the players went on without saving
    kSaveStatePurge = 3       // to be cleared
};

class FixedSizeSaveable {
public:
    // The version that is written, and the oldest one that is still read.
    static constexpr int kVersion = 58;
    static constexpr int kOldestVersion = 41;

    virtual ~FixedSizeSaveable() = default;
    virtual void Save(BinStream& stream) const = 0;
    virtual void Load(BinStream& stream, int version) = 0;

    // A name takes 50 bytes: its length, its text and zeros. A text of more than 46 bytes makes it longer.
    static constexpr int kSymbolSize = 50;
    static constexpr int kSymbolValueSize = kSymbolSize + 4;
    static void SaveSymbol(BinStream& stream, const Symbol& symbol);
    static void LoadSymbol(BinStream& stream, Symbol& symbol);

    static void PadStream(BinStream& stream, int bytes);
    static void DepadStream(BinStream& stream, int bytes);

    // Collections: a count, the entries, and room up to `max` of them. One that holds more is written and
    // read whole. Reading adds to what is there.
    static void SaveStd(BinStream& stream, const std::vector<Symbol>& symbols, int max);
    static void SaveStd(BinStream& stream, const std::set<Symbol>& symbols, int max);
    static void LoadStd(BinStream& stream, std::vector<Symbol>& symbols, int max);
    static void LoadStd(BinStream& stream, std::set<Symbol>& symbols, int max);
    template <class Value>
    static void SaveStd(BinStream& stream, const std::map<Symbol, Value>& values, int max);
    template <class Value>
    static void LoadStd(BinStream& stream, std::map<Symbol, Value>& values, int max,
                        int entrySize = kSymbolValueSize);

    // The same for entries of any kind: `write(entry)` writes one, `read()` reads one.
    template <class Entries, class Write>
    static void SaveEntries(BinStream& stream, const Entries& entries, int max, int entrySize, Write write);
    template <class Read> static void LoadEntries(BinStream& stream, int max, int entrySize, Read read);

    // The version of the file that `stream >> record` reads; the save manager sets it for the time of a load.
    static int sLoadVersion;
};

inline BinStream& operator<<(BinStream& stream, const FixedSizeSaveable& record) {
    record.Save(stream);
    return stream;
}
inline BinStream& operator>>(BinStream& stream, FixedSizeSaveable& record) {
    record.Load(stream, FixedSizeSaveable::sLoadVersion);
    return stream;
}

template <class Entries, class Write>
void FixedSizeSaveable::SaveEntries(BinStream& stream, const Entries& entries, int max, int entrySize,
                                    Write write) {
    const int count = static_cast<int>(entries.size());
    stream << count;
    for (const auto& entry : entries) write(entry);
    PadStream(stream, (max - count) * entrySize);
}

template <class Read>
void FixedSizeSaveable::LoadEntries(BinStream& stream, int max, int entrySize, Read read) {
    const int count = stream.ReadCount(entrySize);
    for (int i = 0; i < count && !stream.Fail(); ++i) read();
    if (count < max) DepadStream(stream, (max - count) * entrySize);
}

template <class Value>
void FixedSizeSaveable::SaveStd(BinStream& stream, const std::map<Symbol, Value>& values, int max) {
    SaveEntries(stream, values, max, kSymbolValueSize, [&](const auto& entry) {
        SaveSymbol(stream, entry.first);
        stream << entry.second;
    });
}

template <class Value>
void FixedSizeSaveable::LoadStd(BinStream& stream, std::map<Symbol, Value>& values, int max, int entrySize) {
    LoadEntries(stream, max, entrySize, [&] {
        Symbol name;
        Value value;
        LoadSymbol(stream, name);
        stream >> value;
        if (!stream.Fail()) values[name] = value;
    });
}
