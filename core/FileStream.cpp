#include "core/FileStream.h"

#include "core/StreamChecksum.h"

static constexpr int kOpenFlags[] = {File::kRead, File::kWrite, File::kAppend};

FileStream::FileStream(const char* path, FileType type, bool littleEndian)
    : BinStream(littleEndian), mName(path), mOwned(NewFile(path, kOpenFlags[type])), mFile(mOwned.get()) {
    if (!mFile || mFile->Fail()) SetFail();
}

FileStream::FileStream(File* file, bool littleEndian) : BinStream(littleEndian), mFile(file) {
    if (!mFile) SetFail();
}

FileStream::~FileStream() { Flush(); }

int FileStream::Size() { return mFile ? mFile->Size() : 0; }

void FileStream::Flush() {
    if (!mFile) return;
    mFile->Flush();
    if (mFile->Fail()) SetFail();
}

int FileStream::Tell() { return mFile ? mFile->Tell() : 0; }

void FileStream::Seek(int offset, SeekType type) {
    if (!mFile || !mFile->Seek(offset, type)) SetFail();
}

bool FileStream::Eof() { return Remaining() <= 0; }

int FileStream::Remaining() { return Size() - Tell(); }

void FileStream::StartChecksum() {
    mChecksum = std::make_unique<StreamChecksum>();
    mChecksum->Begin(Name());
}

bool FileStream::ValidateChecksum() {
    if (!mChecksum) return false;
    mChecksum->End();
    const bool valid = mChecksum->Validate();
    mChecksum.reset();
    return valid;
}

int FileStream::ReadImpl(void* data, int size) {
    const int read = mFile ? mFile->Read(data, size) : 0;
    if (mChecksum) mChecksum->Update(static_cast<const unsigned char*>(data), read);
    return read;
}

int FileStream::WriteImpl(const void* data, int size) { return mFile ? mFile->Write(data, size) : 0; }

TextFileStream::TextFileStream(const char* path, bool append)
    : mFile(path, append ? FileStream::kAppend : FileStream::kWrite, kLittleEndian) {}

void TextFileStream::Print(const char* text) {
    for (; *text; mLast = *text++) {
        if (*text == '\n' && mLast != '\r' && text[1] != '\r') mFile.Write("\r", 1);
        mFile.Write(text, 1);
    }
}
