#pragma once
// Downloaded content as the console keeps it: a folder a pack in the internal storage. The files of the
// mounted pack are at "dlc/content/", laid out as on the disc; the storage's own can be read at "nand/".

#include "core/File.h"
#include "game/ContentMgr.h"

class WiiContentMgr : public ContentMgr, private FileSource {
    OBJECT_MIXIN(WiiContentMgr, "WiiContentMgr", ContentMgr);

public:
    WiiContentMgr();
    ~WiiContentMgr() override;

    bool ContentExists(int index);
    // 0 where a song and what is known of it come as two packs that are bought apart. Here they are one.
    int GetMode() const { return 1; }

    // Somebody waited for a pack in vain. Scripts tell the player and clear it.
    bool HasFailed() const { return mFailed; }
    void SetFailed(bool failed) { mFailed = failed; }

private:
    std::vector<Symbol> ListContent() override;
    bool Mount(Symbol pack) override;
    void Unmount() override { mPack = Symbol(); }
    const char* MountFolder() const override { return "dlc/content"; }

    File* Open(const char* path, int flags) override;
    bool Stat(const char* path, FileStat& stat) override;
    void List(const char* folder, bool recurse, const Visitor& visit) override;

    Symbol mPack;
    bool mFailed = false;
};

extern WiiContentMgr* TheWiiContentMgr;
