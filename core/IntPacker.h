#pragma once
// Packs numbers of any few bits into a buffer and takes them out again, lowest bit first.

class IntPacker {
public:
    // Clears the buffer; it stays the caller's.
    IntPacker(void* buffer, unsigned size);

    unsigned Pos() const { return mPos; }
    void SetPos(unsigned bitPos) { mPos = bitPos; }

    // Bits are added to those set already. Past the buffer's end nothing is written, and zeros are read.
    void AddU(unsigned value, unsigned bits);
    void AddS(int value, unsigned bits) { AddU(static_cast<unsigned>(value), bits); }
    void AddBool(bool value) { AddU(value, 1); }

    unsigned ExtractU(unsigned bits);
    int ExtractS(unsigned bits);
    bool ExtractBool() { return ExtractU(1) != 0; }

private:
    unsigned char* mBuffer;
    unsigned mSize;
    unsigned mPos = 0;
};
