#pragma once
// The stream of built object files: a row of chunks, each compressed on its own, read from front to back
// while the rest of the file still arrives.
//
// The file starts with "CHNK". Every chunk has two big-endian 32-bit numbers before its bytes: how many
// follow, with the top bit set if they are compressed, and how many they make. An empty chunk ends the file.

#include "core/BinStream.h"
#include "core/File.h"

#include <memory>
#include <string>
#include <vector>

class FilePath;

class ChunkStream : public BinStream {
public:
    enum FileType { kRead = 0, kWrite = 1 };

    // Only writing takes notice of what follows the type; a reader finds all of it in the file and its name.
    ChunkStream(const char* file, FileType type, int chunkSize, bool compressed, Platform platform,
                bool cached);
    // Ends the last chunk of a file being written.
    ~ChunkStream() override;

    const char* Name() const override { return mName.c_str(); }
    bool Cached() const override { return mCached; }
    Platform GetPlatform() const override { return mPlatform; }

    // True until the next bytes are there. Reading without asking waits for them.
    bool Eof() override;
    bool Arriving() override { return mRequested > 0; }
    int Tell() override { return mTell; }
    // Forwards only.
    void Seek(int offset, SeekType type) override;

    void EndChunk();
    // Whether a shared directory's file is new to this stream. Built files share none.
    bool AddSharedInlined(const FilePath&) { return false; }

protected:
    int ReadImpl(void* data, int size) override;
    int WriteImpl(const void* data, int size) override;

private:
    bool HasData(bool wait);
    bool Receive(bool wait);
    void Request();
    bool NextChunk();
    bool Break();

    std::string mName;
    FileType mType;
    int mChunkSize;
    bool mCompressed;
    Platform mPlatform;
    bool mCached;
    int mTell = 0;

    // The chunk being read or written, and how far it was read.
    std::vector<char> mChunk;
    size_t mRead = 0;
    // Reading: bytes of the file, how many of them were unpacked, and the bytes on their way.
    std::vector<char> mArrived;
    size_t mUnpacked = 0;
    std::vector<char> mBlock;
    int mRequested = 0;
    bool mStarted = false;
    bool mEnded = false;
    // Deleted first: it may still be filling the block.
    std::unique_ptr<File> mFile;
};

// Ends the current chunk if this is a chunk stream being written.
void MarkChunk(BinStream& stream);
