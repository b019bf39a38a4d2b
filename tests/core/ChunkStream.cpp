#include "core/ChunkStream.h"

#include "core/Compress.h"
#include "core/Str.h"
#include "tests/TempFolder.h"

#include <gtest/gtest.h>

#include <string>

namespace {

constexpr char kFile[] = "ui/gen/a.tolv_wii";

void WriteRecords(const char* file, int chunkSize, bool compressed) {
    ChunkStream stream(file, ChunkStream::kWrite, chunkSize, compressed, kPlatformWii, true);
    for (int i = 0; i < 1000; ++i) {
        stream << i << "a record's text";
        if (i % 100 == 99) MarkChunk(stream);
    }
}

// Reads until something is wrong or the file has ended, and returns the records that came out whole.
int CountRecords(const char* file) {
    ChunkStream stream(file, ChunkStream::kRead, 0, true, kPlatformNone, false);
    int count = 0;
    for (;; ++count) {
        while (stream.Eof() && stream.Arriving() && !stream.Fail()) {
        }
        if (stream.Eof()) return count;
        int number;
        String text;
        stream >> number >> text;
        if (stream.Fail() || number != count || !(text == "a record's text")) return count;
    }
}

// A source whose bytes arrive only when it is told, as from a disc.
class SlowFile : public File {
public:
    explicit SlowFile(File* file) : mFile(file) {}
    int Read(void* data, int size) override { return mFile->Read(data, size); }
    int Write(const void*, int) override { return 0; }
    void ReadAsync(void* data, int size) override { mWanted = {data, size}; }
    bool ReadDone(int& bytes) override {
        if (sAllowed <= 0) return false;
        --sAllowed;
        bytes = mFile->Read(mWanted.first, mWanted.second);
        return true;
    }
    int Tell() override { return mFile->Tell(); }
    int Size() override { return mFile->Size(); }
    bool Seek(int offset, int mode) override { return mFile->Seek(offset, mode); }
    bool Fail() override { return false; }

    static inline int sAllowed;

private:
    std::unique_ptr<File> mFile;
    std::pair<void*, int> mWanted;
};

class SlowFolder : public HostFolder {
public:
    using HostFolder::HostFolder;
    File* Open(const char* path, int flags) override { return new SlowFile(HostFolder::Open(path, flags)); }
};

} // namespace

TEST(ChunkStream, ReadsBackWhatItWrote) {
    TempFolder folder;
    for (bool compressed : {true, false}) {
        for (int chunkSize : {11, 100, 0x20000}) {
            WriteRecords(kFile, chunkSize, compressed);
            EXPECT_EQ(CountRecords(kFile), 1000);
        }
    }
    WriteRecords(kFile, 0x20000, true);
    EXPECT_LT(folder.Read(kFile).size(), 5000u);
}

TEST(ChunkStream, LearnsItsPlatformFromTheName) {
    TempFolder folder;
    const struct {
        const char* name;
        bool cached;
        Platform platform;
    } cases[] = {{"a.tolv_wii", true, kPlatformWii},
                 {"a.tolv_ps3", true, kPlatformPS3},
                 {"a.tolv_x", true, kPlatformPC},
                 {"a.tolv", false, kPlatformPC}};
    for (const auto& c : cases) {
        WriteRecords(c.name, 100, true);
        ChunkStream stream(c.name, ChunkStream::kRead, 0, true, kPlatformNone, false);
        EXPECT_EQ(stream.Cached(), c.cached) << c.name;
        EXPECT_EQ(stream.GetPlatform(), c.platform) << c.name;
    }
}

TEST(ChunkStream, SaysWhetherMoreIsOnItsWay) {
    TempFolder folder;
    WriteRecords(kFile, 100, true);
    SlowFolder slow(folder.Path().c_str(), false);
    SlowFile::sAllowed = 0;
    ChunkStream stream(kFile, ChunkStream::kRead, 0, true, kPlatformNone, false);
    EXPECT_TRUE(stream.Eof());
    EXPECT_TRUE(stream.Arriving());
    SlowFile::sAllowed = 100;
    EXPECT_FALSE(stream.Eof());
    stream.Seek(1000 * (8 + 15), BinStream::kSeekCur);
    EXPECT_TRUE(stream.Eof());
    EXPECT_FALSE(stream.Arriving());
    EXPECT_FALSE(stream.Fail());
    int none;
    stream >> none;
    EXPECT_TRUE(stream.Fail());
}

TEST(ChunkStream, DamagedFilesEndAsFailed) {
    TempFolder folder;
    WriteRecords(kFile, 1000, true);
    const std::string good = folder.Read(kFile);
    for (size_t length : {size_t(0), size_t(3), size_t(11), good.size() / 2, good.size() - 1}) {
        folder.Write(kFile, good.substr(0, length));
        EXPECT_LE(CountRecords(kFile), length + 1 == good.size() ? 1000 : 999) << length;
    }
    const struct {
        size_t at;
        char byte;
    } changes[] = {{0, 'X'}, {4, 0x7f}, {8, 0x7f}, {11, 1}, {20, char(0xff)}};
    for (const auto& [at, byte] : changes) {
        std::string bad = good;
        bad[at] = byte;
        folder.Write(kFile, bad);
        EXPECT_EQ(CountRecords(kFile), 0) << at;
    }
    ChunkStream missing("none", ChunkStream::kRead, 0, true, kPlatformNone, false);
    EXPECT_TRUE(missing.Fail());
    EXPECT_TRUE(missing.Eof());
    EXPECT_FALSE(missing.Arriving());
}

TEST(CompressMem, TellsWhenThereIsNoRoom) {
    const std::string text(1000, 'a');
    char packed[100], unpacked[1000];
    int packedSize = sizeof(packed), size = sizeof(unpacked);
    ASSERT_TRUE(CompressMem(text.data(), 1000, packed, packedSize));
    EXPECT_TRUE(DecompressMem(packed, packedSize, unpacked, size));
    EXPECT_EQ(std::string(unpacked, size), text);
    size = 999;
    EXPECT_FALSE(DecompressMem(packed, packedSize, unpacked, size));
    size = sizeof(unpacked);
    EXPECT_FALSE(DecompressMem(packed, packedSize - 1, unpacked, size));
    int tiny = 3;
    EXPECT_FALSE(CompressMem(text.data(), 1000, packed, tiny));
}
