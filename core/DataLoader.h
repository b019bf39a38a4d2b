#pragma once
// Reads a script file in the background: the compiled form of the game's own scripts, the text of downloads
// and of internal storage.

#include "core/DataFile.h"
#include "core/Loader.h"

#include <memory>

class DataLoader : public Loader {
public:
    DataLoader(const FilePath& path, LoaderPos pos, bool binary);
    ~DataLoader() override;

    bool IsLoaded() const override { return mStep == &DataLoader::DoneLoading; }
    void PollLoading() override;

    // Null until loaded, and when there was nothing to read. The loader keeps its reference.
    DataArray* Data() const { return mData; }

private:
    void OpenFile();
    void LoadFile();
    void DoneLoading() {}
    void Finish(DataArray* data);

    DataArray* mData = nullptr;
    std::unique_ptr<char[]> mBuffer; // outlives the file, which may still be reading into it
    int mSize = 0;
    std::unique_ptr<::File> mFile;
    String mFilename;
    bool mBinary;
    void (DataLoader::*mStep)() = &DataLoader::OpenFile;
};

Loader* DataFactory(const FilePath& path, LoaderPos pos);
