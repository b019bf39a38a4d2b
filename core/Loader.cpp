#include "core/Loader.h"

#include "core/BinStream.h"
#include "core/Contains.h"
#include "core/DataFunc.h"
#include "core/DataUtl.h"
#include "core/Debug.h"
#include "core/File.h"
#include "core/FileUtil.h"
#include "core/MakeString.h"
#include "core/MemMgr.h"

#include <algorithm>
#include <limits>

constexpr float kNoLimit = std::numeric_limits<float>::infinity();
constexpr int kMaxStreamBlock = 1 << 26; // where the stream does not know how much is left

// Never destroyed: loaders may outlive the end of main.
LoadMgr& TheLoadMgr = *new LoadMgr;

// ---- Loader

Loader::Loader(const FilePath& file, LoaderPos pos) : mPos(pos), mFile(file) { TheLoadMgr.Enter(this); }

Loader::~Loader() { TheLoadMgr.Leave(this); }

// ---- LoadMgr

void LoadMgr::Init() {
    SetEditMode(false);
    DataVariable("sysplatform") = DataNode(kPlatformWii);
    DataRegisterFunc("set_edit_mode", [](DataArray* command) {
        TheLoadMgr.SetEditMode(command->Int(1) != 0);
        return DataNode(0);
    });
    DataRegisterFunc("set_loader_period", [](DataArray* command) {
        return DataNode(TheLoadMgr.SetLoadPeriod(command->Float(1)));
    });
    DataRegisterFunc("sysplatform_sym", [](DataArray*) { return DataNode(PlatformSymbol(kPlatformWii)); });
}

void LoadMgr::SetEditMode(bool) { DataVariable("edit_mode") = DataNode(0); }

void LoadMgr::RegisterFactory(const char* extension, Factory factory) {
    mFactories.emplace_back(extension, factory);
}

void LoadMgr::Enter(Loader* loader) {
    loader->mSerial = ++mLastSerial;
    loader->mParent = Running();
    mLoaders.push_front(loader);
    switch (loader->Pos()) {
    case kLoadFront:
        mQueue.push_front(loader);
        break;
    case kLoadBack:
        mQueue.push_back(loader);
        break;
    default: {
        const auto ahead = [](const Loader* other) { return other->Pos() <= kLoadFrontStayBack; };
        mQueue.insert(std::find_if(mQueue.rbegin(), mQueue.rend(), ahead).base(), loader);
    }
    }
}

void LoadMgr::Leave(Loader* loader) {
    mLoaders.remove(loader);
    mQueue.remove(loader);
    std::ranges::replace(mRunning, loader, nullptr);
    for (Loader* other : mLoaders) {
        if (other->mParent == loader) other->mParent = nullptr;
    }
}

Loader* LoadMgr::AddLoader(const FilePath& file, LoaderPos pos) {
    if (file.empty()) return nullptr;
    const char* const extension = FileGetExt(file.c_str());
    for (const auto& [name, factory] : mFactories) {
        if (name == extension) return factory(file, pos);
    }
    return new FileLoader(file, file.c_str(), pos);
}

Loader* LoadMgr::GetLoader(const FilePath& file, bool load) {
    if (file.empty()) return nullptr;
    const auto found = std::find_if(mLoaders.begin(), mLoaders.end(), [&](const Loader* loader) {
        return loader->Findable() && loader->File() == file;
    });
    Loader* loader = found != mLoaders.end() ? *found : nullptr;
    if (!load) return loader;
    if (!loader) loader = AddLoader(file, kLoadFront);
    if (loader) PollUntilLoaded(loader);
    return loader;
}

void LoadMgr::PollFront() {
    Loader* const loader = mQueue.front();
    if (!loader->IsLoaded()) {
        mRunning.push_back(loader);
        loader->PollLoading();
        mRunning.pop_back();
    }
    if (!mQueue.empty() && mQueue.front()->IsLoaded()) mQueue.pop_front();
}

void LoadMgr::Poll() {
    if (mPeriod <= 0.0f) return;
    mTimer.Restart();
    while (!mQueue.empty()) {
        PollFront();
        if (PeriodOver()) return;
    }
}

// A step may wait for a loader that is queued behind its own, which cannot be polled again in the middle of
// that step. The one waited for goes first then, with the loads that it waits for in their order.
void LoadMgr::PassRunning(const Loader* loader) {
    const auto running = [this](Loader* other) { return Contains(mRunning, other); };
    if (std::none_of(mQueue.begin(), std::ranges::find(mQueue, loader), running)) return;
    std::ranges::stable_partition(mQueue, [loader](const Loader* other) {
        while (other && other != loader) other = other->Parent();
        return other != nullptr;
    });
}

bool LoadMgr::PollUntilLoaded(Loader* loader) {
    if (!loader) return false;
    const float period = SetLoadPeriod(kNoLimit);
    const auto wanted = [serial = loader->mSerial](const Loader* other) { return other->mSerial == serial; };
    while (std::ranges::any_of(mQueue, wanted)) {
        if (loader->IsLoaded()) {
            mQueue.remove(loader);
            break;
        }
        PassRunning(loader);
        if (Contains(mRunning, mQueue.front())) break; // it would wait for itself
        PollFront();
    }
    SetLoadPeriod(period);
    return std::ranges::any_of(mLoaders, wanted);
}

bool LoadMgr::PeriodOver() {
    if (mPeriod == kNoLimit) return false;
    mTimer.Split();
    return mTimer.Ms() > mPeriod;
}

bool LoadMgr::MayGoOn() {
    const Loader* const loader = Running();
    return loader && loader == CurrentLoader() && !loader->IsLoaded() && !PeriodOver();
}

// ---- FileLoader

FileLoader::FileLoader(const FilePath& file, const char* fileName, LoaderPos pos, int openFlags,
                       bool temporary, bool reportMissing, BinStream* stream)
    : Loader(file, pos), mStream(stream), mTemporary(temporary), mReportMissing(reportMissing),
      mOpenFlags(openFlags), mFileName(fileName), mState(stream ? kLoadStream : kOpenFile) {}

// The file goes first: closing it ends a read that is still writing into the buffer.
FileLoader::~FileLoader() {
    delete mOpenFile;
    if (!mHandedOut) MemFree(mBuffer);
}

char* FileLoader::GetBuffer(int* size) {
    if (size) *size = mSize;
    mHandedOut = true;
    return mBuffer;
}

void FileLoader::SaveData(BinStream& stream, const void* data, int size) {
    stream << size;
    stream.Write(data, size);
}

void FileLoader::PollLoading() {
    State before;
    do {
        before = mState;
        switch (mState) {
        case kOpenFile:
            OpenFile();
            break;
        case kLoadFile:
            LoadFile();
            break;
        case kLoadStream:
            LoadStream();
            break;
        case kDone:
            break;
        }
    } while (mState != before && TheLoadMgr.MayGoOn());
}

void FileLoader::Allocate() {
    mBuffer = static_cast<char*>(mTemporary ? MemAllocTemp(mSize, 0) : MemAlloc(mSize, 0));
}

void FileLoader::Fail() {
    MemFree(mBuffer);
    mBuffer = nullptr;
    mSize = 0;
    mState = kDone;
}

void FileLoader::OpenFile() {
    mOpenFile = NewFile(mFileName.c_str(), mOpenFlags | File::kRead);
    if (!mOpenFile || mOpenFile->Fail()) {
        if (mReportMissing) TheDebug.Notify(MakeString("Couldn't load %s", mFileName));
        return Fail();
    }
    mSize = mOpenFile->Size();
    Allocate();
    mOpenFile->ReadAsync(mBuffer, mSize);
    mState = kLoadFile;
}

void FileLoader::LoadFile() {
    int bytes = 0;
    if (!mOpenFile->ReadDone(bytes)) return;
    const bool failed = mOpenFile->Fail() || bytes != mSize;
    delete mOpenFile;
    mOpenFile = nullptr;
    if (failed) return Fail();
    mState = kDone;
}

void FileLoader::LoadStream() {
    if (mStream->Eof() && mStream->Arriving()) return;
    int size = 0;
    *mStream >> size;
    if (mStream->Fail() || size < 0 || size > std::min(mStream->Remaining(), kMaxStreamBlock)) return Fail();
    mSize = size;
    Allocate();
    mStream->Read(mBuffer, mSize);
    if (mStream->Fail()) return Fail();
    mState = kDone;
}
