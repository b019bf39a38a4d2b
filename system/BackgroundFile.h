#pragma once
// A file of the console's services, or a stretch of one, as a File that can read in the background. The disc
// and downloaded content hand these out.

#include "core/File.h"
#include "platform/HostFile.h"

#include <memory>

class BackgroundFile : public File {
public:
    // Without a size, up to the file's end.
    explicit BackgroundFile(std::unique_ptr<HostFile> file, unsigned start = 0, int size = -1);

    int Read(void* data, int size) override;
    void ReadAsync(void* data, int size) override;
    bool ReadDone(int& bytes) override;
    int Write(const void* data, int size) override;
    int Tell() override { return mTell; }
    int Size() override { return mSize; }
    bool Seek(int offset, int mode) override;
    bool Fail() override { return mFail; }

protected:
    // The bytes at a place in the whole file; answers as HostFile::Read does.
    virtual int ReadAt(void* data, int size, int64_t offset) { return mFile->Read(data, size, offset); }
    virtual void OnDamage() {} // the file ended before its size

    const std::unique_ptr<HostFile> mFile;

private:
    int Took(int read, int asked);

    unsigned mStart;
    int mSize;
    int mTell = 0;
    int mAsked = 0;
    bool mFail;
};
