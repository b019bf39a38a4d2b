#include "system/BufStreamNAND.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <string>
#include <vector>

namespace {

// The folder is looked up once, so it is set before anything asks.
const bool kSet = [] {
    setenv("FALWEN_STORAGE", (std::filesystem::temp_directory_path() / "falwen_memcard_test").c_str(), 1);
    std::filesystem::remove_all(std::getenv("FALWEN_STORAGE"));
    return true;
}();

constexpr int kFileSize = 1000;
constexpr int kNumbers = 150;

MCResult Save(int first, bool finish) {
    char buffer[64];
    BufStreamNAND stream(buffer, sizeof buffer, kFileSize, "./save.dat", kLittleEndian);
    stream << 58;
    stream.EnableWriteEncryption(first);
    for (int i = 0; i < kNumbers; i++) stream << first + i;
    if (!finish) return stream.GetResult();
    stream.FinishWrite();
    stream.DisableEncryption();
    stream.FinishStream();
    return stream.GetResult();
}

void ExpectSave(int first) {
    char buffer[100];
    BufStreamNAND stream(buffer, sizeof buffer, kFileSize, "./save.dat", kLittleEndian);
    int value;
    stream >> value;
    EXPECT_EQ(value, 58);
    stream.EnableReadEncryption();
    for (int i = 0; i < kNumbers; i++) {
        stream >> value;
        ASSERT_EQ(value, first + i);
    }
    stream.DisableEncryption();
    stream >> value;
    EXPECT_EQ(value, 0) << "the rest is zeros, not scrambled";
    EXPECT_FALSE(stream.Fail());
}

TEST(SaveStream, KeepsTheOldSaveUntilTheNewOneIsWhole) {
    ASSERT_TRUE(kSet);
    auto container = TheMC.CreateContainer(-1);
    EXPECT_EQ(container->ValidateFile("./save.dat", kFileSize), kMCNoFile);
    EXPECT_EQ(Save(1000, true), kMCNoError);
    EXPECT_EQ(container->ValidateFile("./save.dat", kFileSize), kMCNoError);
    EXPECT_EQ(container->ValidateFile("./save.dat", kFileSize + 1), kMCCorrupt);
    ExpectSave(1000);

    Save(2000, false);
    ExpectSave(1000);
    EXPECT_EQ(Save(3000, true), kMCNoError);
    ExpectSave(3000);

    EXPECT_EQ(container->Open("./save.dat", kAccessWrite, kCreateAlways), kMCNoError);
    EXPECT_EQ(container->Close(), kMCNoError);
    ExpectSave(3000);
    EXPECT_EQ(container->DeleteFile("./save.dat"), kMCNoError);
}

TEST(SaveStream, AShortFileIsCorruptAndAMissingOneIsMissing) {
    auto container = TheMC.CreateContainer(-1);
    container->Open("./save.dat", kAccessWrite, kCreateAlways);
    container->Write("short", 5);
    EXPECT_EQ(container->Close(), kMCNoError);
    for (const MCResult expected : {kMCStreamCorrupt, kMCNoFile}) {
        char buffer[16];
        BufStreamNAND stream(buffer, sizeof buffer, kFileSize, "./save.dat", kLittleEndian);
        long long value;
        stream >> value;
        EXPECT_TRUE(stream.Fail());
        EXPECT_EQ(stream.GetResult(), expected);
        container->DeleteFile("./save.dat");
    }
}

TEST(SaveStream, ReadsFromAnyPlaceBehindTheLast) {
    ASSERT_EQ(Save(5000, true), kMCNoError);
    char buffer[64];
    BufStreamNAND stream(buffer, sizeof buffer, kFileSize, "./save.dat", kLittleEndian);
    int value = 0;
    stream >> value;
    stream.Seek(kFileSize - 8, BinStream::kSeekBegin);
    EXPECT_EQ(stream.Tell(), kFileSize - 8);
    stream.Seek(4, BinStream::kSeekCur);
    stream >> value;
    EXPECT_EQ(value, 0);
    EXPECT_TRUE(stream.Eof() && !stream.Fail());
    stream.Seek(0, BinStream::kSeekBegin);
    EXPECT_TRUE(stream.Fail()) << "it cannot go back";
}

TEST(SaveFile, IsReadWholeOrNotAtAll) {
    auto container = TheMC.CreateContainer(-1);
    char text[8] = {};
    EXPECT_EQ(container->Read(text, 4), kMCInvalid) << "nothing is open";
    container->Open("./note.dat", kAccessWrite, kCreateAlways);
    container->Write("sixsix", 6);
    EXPECT_EQ(container->Close(), kMCNoError);
    EXPECT_EQ(container->Open("./note.dat", kAccessRead, kCreateNever), kMCNoError);
    EXPECT_EQ(container->Read(text, 6), kMCNoError);
    EXPECT_STREQ(text, "sixsix");
    EXPECT_EQ(container->Read(text, 1), kMCCorrupt);
    container->Close();
    EXPECT_EQ(container->DeleteFile("./note.dat"), kMCNoError);
    EXPECT_EQ(container->Open("./note.dat", kAccessRead, kCreateNever), kMCNoFile);
}

TEST(SaveStream, RoomIsCheckedBeforeASave) {
    auto container = TheMC.CreateContainer(-1);
    EXPECT_EQ(container->CheckTotalSpace(1, 1), kMCNoError);
    EXPECT_GT(container->GetFreeUserBlocks(), 0);
    EXPECT_EQ(container->CheckTotalSpace(0x7FFFFFFF, 1), kMCNoSpace);
}

} // namespace
