#pragma once
// A store of texts that are never removed: they lie packed in a few large blocks and keep their address until
// the table is destroyed. Symbols, directories' object names and the locale's texts live in one.

#include <vector>

class StringTable {
public:
    // One block of that many bytes, or none.
    explicit StringTable(int size);
    StringTable(StringTable&&) = default;
    StringTable& operator=(StringTable&&) = default;

    // Copies the text into the table and returns the copy.
    const char* Add(const char* text);

    // Makes room so that the table's capacity reaches at least that many bytes.
    void Reserve(int size);

    int Size() const;
    int UsedSize() const;

    // Where a text of this table lies, counted as if all blocks were one: it grows with every text added and
    // is the same in every run. -1 for any other pointer.
    int PositionOf(const char* text) const;

private:
    using Buf = std::vector<char>; // never resized

    void AddBuf(int size);

    std::vector<Buf> mBufs;
    char* mFree = nullptr;
    int mCurBuf = -1;
};
