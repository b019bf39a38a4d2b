#pragma once
// Downloaded content: packs of files, mostly songs. A refresh looks through all packs and shows each to the
// listeners; after that a pack is mounted when somebody needs its files, one at a time. Everything runs on
// the main thread, a step a frame.

#include "core/Object.h"

#include <vector>

class ContentMgr : public virtual Yrn::Object {
    OBJECT_MIXIN(ContentMgr, "ContentMgr");

public:
    // Hears of the packs. Whoever wants to read files of each pack during a refresh names them by the folder
    // and the pattern, and gets their paths.
    class Callback {
    public:
        virtual ~Callback() = default;

        virtual void ContentStarted() {}                                 // a refresh begins
        virtual bool ContentDiscovered(Symbol /*pack*/) { return true; } // false: it need not be mounted
        virtual void ContentMountBegun(int /*count*/) {}                 // so many packs will be mounted
        virtual void ContentMounted(const char* /*pack*/, const char* /*folder*/) {}
        virtual void ContentLoaded(const char* /*file*/, Symbol /*pack*/) {}
        virtual void ContentUnmounted(const char* /*pack*/) {}
        virtual void ContentFailed(const char* /*pack*/) {} // it could not be mounted
        virtual void ContentAllMounted() {}
        virtual void ContentDone() {}

        virtual const char* ContentDir() { return "."; }        // null: no files of packs
        virtual const char* ContentDirAlt() { return nullptr; } // a second folder to look into
        virtual const char* ContentPattern() { return ""; }
        virtual const char* ContentPatternDLC() { return nullptr; } // where packs name the files otherwise
    };

    ContentMgr();
    ~ContentMgr() override;

    void RegisterCallback(Callback* callback) { mCallbacks.push_back(callback); }
    void UnregisterCallback(Callback* callback);

    void StartRefresh();
    bool RefreshDone() const { return mState == kIdle; }
    bool RefreshInProgress() const { return mState != kIdle; }
    void PollRefresh(); // once a frame

    // Whether the pack's files are there. Otherwise, if it exists, it is mounted in place of the present one,
    // and the listeners hear how that went; nobody hears anything of a pack that doesn't exist. A
    // refresh mounts every pack for a moment only, so a request waits for its end. A request that gives way
    // to another one has failed.
    bool MountContent(Symbol pack);
    bool HasContent(Symbol pack); // the pack exists

protected:
    // What the console does.
    virtual std::vector<Symbol> ListContent() = 0;
    virtual bool Mount(Symbol pack) = 0; // false when it cannot be read
    virtual void Unmount() = 0;
    virtual const char* MountFolder() const = 0; // where the mounted pack's files are

private:
    enum State { kIdle, kDiscover, kMount };

    template <class Call> void Tell(Call call);
    void Discover();
    void MountNext();
    void Show(Symbol pack);
    void ShowFiles(Callback& callback, Symbol pack) const;
    void Leave();

    std::vector<Callback*> mCallbacks;
    State mState = kIdle;
    std::vector<Symbol> mQueue; // packs still to be shown; the last one next
    Symbol mMounted;
    Symbol mRequested; // by MountContent, for the next poll
};

extern ContentMgr* TheContentMgr;
