#include "core/DataLoader.h"

#include "core/BufStream.h"
#include "core/File.h"

DataLoader::DataLoader(const FilePath& path, LoaderPos pos, bool binary)
    : Loader(path, pos), mFilename(path), mBinary(binary && DataTrustOf(path.c_str()) == ScriptTrust::kDisc) {
    if (mBinary) mFilename = CachedDataFile(path.c_str(), mBinary);
}

DataLoader::~DataLoader() {
    if (mData) mData->Release();
}

void DataLoader::PollLoading() {
    do {
        (this->*mStep)();
    } while (TheLoadMgr.MayGoOn());
}

void DataLoader::OpenFile() {
    mFile.reset(NewFile(mFilename.c_str(), File::kRead));
    if (!mFile || mFile->Fail()) return Finish(nullptr);
    mSize = mFile->Size();
    mBuffer = std::make_unique_for_overwrite<char[]>(mSize);
    mFile->ReadAsync(mBuffer.get(), mSize);
    mStep = &DataLoader::LoadFile;
}

void DataLoader::LoadFile() {
    int bytes = 0;
    if (!mFile->ReadDone(bytes)) return;
    if (mFile->Fail() || bytes < mSize) return Finish(nullptr);
    const String path = Loader::File();
    const ScriptTrust trust = DataTrustOf(path.c_str());
    BufStream stream(mBuffer.get(), mSize, kLittleEndian);
    stream.SetName(path.c_str());
    Finish(mBinary ? DataReadCompiled(stream, trust, path.c_str()) : DataReadStream(&stream, trust));
}

void DataLoader::Finish(DataArray* data) {
    mData = data;
    mFile.reset();
    mBuffer.reset();
    mStep = &DataLoader::DoneLoading;
}

Loader* DataFactory(const FilePath& path, LoaderPos pos) { return new DataLoader(path, pos, true); }
