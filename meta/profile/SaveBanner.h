#pragma once
// The file that the console's system menu shows for the game's save, "banner.bin": a title, a comment, a
// picture and icons that move. The save does not depend on it: one that is missing is made with the next
// save.

#include "system/Memcard.h"

class SaveBanner {
public:
    void Init(); // reads how many icons there are

    // Whether the next save has to make it. One of the wrong length is only replaced with leave.
    void Check(MCFileWii& storage, bool overwrite);
    int NeededBlocks() const; // of 16 KB
    int NeededFiles() const { return mNeeded; }
    MCResult CreateIfNeeded(MCFileWii& storage);

private:
    int FileSize() const;

    int mNumIcons = 1;
    bool mNeeded = false;
};
