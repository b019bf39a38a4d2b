#pragma once
// The load queue. Everything that is read in the background goes through it: a Loader is one load of one
// file, and each frame the one at the front works until the frame's time for loading is spent. Whoever needs
// a file now polls until it is there.

#include "core/FilePath.h"
#include "core/Timer.h"

#include <list>
#include <utility>
#include <vector>

class BinStream;
class File;

// Where a loader enters the queue.
enum LoaderPos : int {
    kLoadFront = 0,
    kLoadFrontStayBack = 1, // behind the ones that entered at 0 or 1
    kLoadBehindFront = 2,   // the same place
    kLoadBack = 3,
};

// Subclasses work in steps. PollLoading is called only while the loader is at the front; it stops when the
// time is up, when it has put another loader in front of itself, or when it must wait for data. Nobody but
// its user deletes a loader, unless its class says so.
class Loader {
public:
    Loader(const FilePath& file, LoaderPos pos);
    virtual ~Loader();
    Loader(const Loader&) = delete;
    Loader& operator=(const Loader&) = delete;

    virtual bool IsLoaded() const = 0; // finished, well or not
    virtual void PollLoading() = 0;
    // Whether what it loads can be asked for by its file; the unloader of a directory cannot.
    virtual bool Findable() const { return true; }

    const FilePath& File() const { return mFile; }
    LoaderPos Pos() const { return mPos; }
    // The unfinished loader whose step started this one, if any.
    const Loader* Parent() const { return mParent && !mParent->IsLoaded() ? mParent : nullptr; }

private:
    friend class LoadMgr;
    LoaderPos mPos;
    FilePath mFile;
    const Loader* mParent = nullptr;
    unsigned mSerial = 0; // the next loader may get the same address
};

class LoadMgr {
public:
    using Factory = Loader* (*)(const FilePath& file, LoaderPos pos);

    void Init();
    // Which class loads the files of an extension; the first one that says so.
    void RegisterFactory(const char* extension, Factory factory);

    Loader* AddLoader(const FilePath& file, LoaderPos pos);
    // The newest loader of a file. With `load`, one is made when there is none, and it has finished on
    // return.
    Loader* GetLoader(const FilePath& file, bool load);
    // False when the loader is gone afterwards: some delete themselves, or a step deletes their owner.
    bool PollUntilLoaded(Loader* loader);
    void Poll();

    // For loaders, between their steps.
    bool PeriodOver();
    Loader* CurrentLoader() const { return mQueue.empty() ? nullptr : mQueue.front(); }
    // The loader that is being polled; null once something that its step called has deleted it.
    Loader* Running() const { return mRunning.empty() ? nullptr : mRunning.back(); }
    // Whether that one is alive, unfinished and at the front, and has time for another step.
    bool MayGoOn();
    const std::list<Loader*>& Loaders() const { return mLoaders; } // every one there is, the newest first

    // While this count is up, directories that die delete their objects over several frames.
    void StartAsyncUnload() { ++mAsyncUnload; }
    void FinishAsyncUnload() { --mAsyncUnload; }
    int AsyncUnload() const { return mAsyncUnload; }

    // Milliseconds of a frame that loading may take; 0 pauses it. Answers the previous value.
    float SetLoadPeriod(float ms) { return std::exchange(mPeriod, ms); }
    void SetEditMode(bool on); // never on in this system; scripts read the variable

private:
    friend class Loader;
    void Enter(Loader* loader);
    void Leave(Loader* loader);
    void PollFront();
    void PassRunning(const Loader* loader);

    std::list<Loader*> mLoaders;
    std::list<Loader*> mQueue;
    std::vector<Loader*> mRunning; // more than one while a step waits for another load
    unsigned mLastSerial = 0;
    std::list<std::pair<String, Factory>> mFactories;
    float mPeriod = 10.0f;
    Timer mTimer;
    int mAsyncUnload = 0;
};

extern LoadMgr& TheLoadMgr;

// Reads a whole file, or a sized block of a stream, into memory.
class FileLoader : public Loader {
public:
    // `fileName` is what is opened; it may be the built form of `file`.
    FileLoader(const FilePath& file, const char* fileName, LoaderPos pos, int openFlags = 0,
               bool temporary = false, bool reportMissing = true, BinStream* stream = nullptr);
    ~FileLoader() override;

    // The bytes, null when there was no such file; the caller frees them with MemFree.
    char* GetBuffer(int* size);
    int GetSize() const { return mSize; }
    // Writes what a stream load reads.
    static void SaveData(BinStream& stream, const void* data, int size);

    bool IsLoaded() const override { return mState == kDone; }
    void PollLoading() override;

private:
    enum State { kOpenFile, kLoadFile, kLoadStream, kDone };
    void OpenFile();
    void LoadFile();
    void LoadStream();
    void Allocate();
    void Fail();

    ::File* mOpenFile = nullptr;
    BinStream* mStream;
    char* mBuffer = nullptr;
    int mSize = 0;
    bool mHandedOut = false;
    bool mTemporary;
    bool mReportMissing;
    int mOpenFlags;
    String mFileName;
    State mState;
};
