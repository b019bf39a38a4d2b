#pragma once
// A binary stream over a file, and text output into one.

#include "core/BinStream.h"
#include "core/File.h"
#include "core/TextStream.h"

#include <memory>
#include <string>

class StreamChecksum;

class FileStream : public BinStream {
public:
    enum FileType { kRead = 0, kWrite = 1, kAppend = 2 };

    // Fails when the file cannot be opened.
    FileStream(const char* path, FileType type, bool littleEndian);
    // Reads or writes the caller's file from where it stands.
    FileStream(File* file, bool littleEndian);
    ~FileStream() override;

    const char* Name() const override { return mName.empty() ? BinStream::Name() : mName.c_str(); }
    int Size();
    void Flush() override;
    int Tell() override;
    void Seek(int offset, SeekType type) override;
    bool Eof() override;
    int Remaining() override;

    // Compares all that is read from here on with the checksum that the program knows for the file. A
    // difference is reported as a disc error.
    void StartChecksum();
    bool ValidateChecksum();

protected:
    int ReadImpl(void* data, int size) override;
    int WriteImpl(const void* data, int size) override;

private:
    std::string mName;
    std::unique_ptr<File> mOwned;
    File* mFile;
    std::unique_ptr<StreamChecksum> mChecksum;
};

// Writes text with lines that end in CR LF.
class TextFileStream : public TextStream {
public:
    TextFileStream(const char* path, bool append);

    void Print(const char* text) override;
    void Flush() { mFile.Flush(); }
    bool Fail() const { return mFile.Fail(); }

private:
    FileStream mFile;
    char mLast = 0;
};
