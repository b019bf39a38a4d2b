// The disc: what the writer packs, the archive finds again, whatever the sizes of the reads; and files kept
// in memory.
#include "core/BufStream.h"
#include "core/HostFolder.h"
#include "core/Loader.h"
#include "platform/DVD.h"
#include "system/Archive.h"
#include "system/BlockMgr.h"
#include "system/FileCache.h"
#include "system/WaveFile.h"

#include "core/FileStream.h"

#include "tests/Files.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <memory>

namespace {

class Disc : public testing::Test {
protected:
    void SetUp() override {
        std::filesystem::create_directories(mFolder + "/gen");
        for (int i = 0; i < 100000; ++i) mBig += static_cast<char>(1u * i * i >> 5);
        ArchiveWriter writer(mFolder.c_str(), "gen/main_wii");
        writer.Add("songs/b/b.mid", mBig.data(), static_cast<int>(mBig.size()));
        writer.Add("config/gen/a.dtb", "small", 5);
        writer.Add("songs/a.txt", "", 0);
        ASSERT_TRUE(writer.Finish());
    }
    static std::string Read(File* file, int step) {
        std::string bytes(file->Size(), '\0');
        for (int at = 0; at < file->Size();) at += file->Read(bytes.data() + at, step);
        return bytes;
    }

    void TearDown() override {
        for (const auto& entry : std::filesystem::directory_iterator(mFolder))
            std::filesystem::remove_all(entry);
    }

    const std::string mFolder = DVDFolder();
    std::string mBig;
};

TEST_F(Disc, HoldsWhatWasPacked) {
    Archive archive("gen/main_wii");
    ASSERT_TRUE(archive.Valid());
    for (const int step : {1, 1000, BlockMgr::kBlockSize, 1 << 20}) {
        const std::unique_ptr<File> file(NewFile("songs/b/b.mid", File::kRead));
        ASSERT_TRUE(file);
        EXPECT_EQ(Read(file.get(), step), mBig) << step;
        EXPECT_FALSE(file->Fail());
        EXPECT_EQ(file->Read(mBig.data(), 10), 0);
    }
    const std::unique_ptr<File> small(NewFile("./config/gen/a.dtb", File::kRead));
    char bytes[5];
    small->ReadAsync(bytes, 100);
    int read = 0;
    while (!small->ReadDone(read)) {
    }
    EXPECT_EQ(std::string(bytes, read), "small");

    EXPECT_FALSE(NewFile("songs/c.txt", File::kRead));
    EXPECT_FALSE(NewFile("songs/a.txt", File::kWrite));
    std::string found;
    FileRecursePattern(
        "songs/*", [&](const char* folder, const char* name) { (found += folder) += name; }, true);
    EXPECT_EQ(found, "songsa.txtsongs/bb.mid");
}

TEST_F(Disc, RefusesADamagedHeader) {
    const std::string header = mFolder + "/gen/main_wii.hdr";
    for (auto size = std::filesystem::file_size(header); size-- > 0;) {
        std::filesystem::resize_file(header, size);
        const Archive archive("gen/main_wii");
        EXPECT_FALSE(archive.Valid()) << size;
    }
}

TEST_F(Disc, CachesTheMostImportantFilesThatFit) {
    Archive archive("gen/main_wii");
    FileCache cache(static_cast<int>(mBig.size()) + 3);
    const auto fill = [&cache] {
        cache.EndSet();
        for (int i = 0; i < 1000 && !cache.DoneCaching(); ++i) {
            FileCache::PollAll();
            TheLoadMgr.Poll();
        }
        EXPECT_TRUE(cache.DoneCaching());
    };
    cache.StartSet(0);
    cache.Add(FilePath("config/gen/a.dtb"), 1);
    cache.Add(FilePath("songs/missing"), 9);
    fill();
    EXPECT_TRUE(cache.FileCached("config/gen/a.dtb"));
    EXPECT_FALSE(cache.FileCached("songs/missing"));

    cache.StartSet(0);
    cache.Add(FilePath("songs/b/b.mid"), 1);
    fill();
    EXPECT_FALSE(cache.FileCached("config/gen/a.dtb"));
    const std::unique_ptr<File> file(NewFile("songs/b/b.mid", File::kRead));
    cache.Clear(); // the open file keeps its bytes
    EXPECT_EQ(Read(file.get(), 7777), mBig);
}

TEST_F(Disc, WaveFilesReadBack) {
    const HostFolder files(mFolder.c_str(), true);
    const short samples[] = {1, -2, 3000, -30000};
    WriteWav("a.wav", 22050, samples, sizeof(samples));
    FileStream stream("a.wav", FileStream::kRead, kLittleEndian);
    WaveFile wave(stream);
    ASSERT_FALSE(wave.Fail());
    EXPECT_EQ(wave.SampleRate(), 22050);
    EXPECT_EQ(wave.DataSize(), int(sizeof(samples)));
    WaveFileData data(wave);
    short read[8] = {};
    EXPECT_EQ(data.Read(read, sizeof(read)), int(sizeof(samples)));
    EXPECT_TRUE(std::equal(std::begin(samples), std::end(samples), read));

    // Written into a pipe, it does not know its length.
    std::string bytes = ReadFile(mFolder + "/a.wav");
    constexpr int kLengthAt = 40;
    bytes.replace(kLengthAt, 4, "\xFF\xFF\xFF\xFF");
    BufStream piped(bytes.data(), int(bytes.size()), kLittleEndian);
    WaveFile endless(piped);
    ASSERT_FALSE(endless.Fail());
    EXPECT_EQ(WaveFileData(endless).DataSize(), int(sizeof(samples)));
}

} // namespace
