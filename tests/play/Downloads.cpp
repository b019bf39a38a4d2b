// Packs that came down damaged.
#include "Stage.h"

#include "core/Debug.h"
#include "game/SongMgr.h"
#include "tests/Download.h"

#include <gtest/gtest.h>

namespace {

namespace fs = std::filesystem;

class Notices : TextStream {
public:
    Notices() : mBefore(TheDebug.SetLog(this)) {}
    ~Notices() override { TheDebug.SetLog(mBefore); }
    bool Name(const std::string& what) const { return mText.find('"' + what + '"') != mText.npos; }

private:
    void Print(const char* text) override { mText += text; }

    TextStream* mBefore;
    std::string mText;
};

void Refresh() {
    while (TheContentMgr->RefreshInProgress()) NextFrame();
    TheContentMgr->StartRefresh();
    while (TheContentMgr->RefreshInProgress()) NextFrame();
}

void Mount(const char* pack) {
    while (!TheContentMgr->MountContent(pack)) NextFrame();
}

void Halve(const fs::path& file) { fs::resize_file(file, fs::file_size(file) / 2); }
void Remove(const fs::path& file) { fs::remove(file); }
void Swell(const fs::path& file) { fs::resize_file(file, 6LL << 30); } // with zeros, which take no room
void Overwrite(const fs::path& file) { std::ofstream(file) << "(\"not what it was"; }

// What a download leaves that had its room set aside and got no further than the head of the sound.
void KeepOnlyTheHead(const fs::path& file) {
    const auto size = fs::file_size(file);
    fs::resize_file(file, 12 * 1024);
    fs::resize_file(file, size);
}

TEST(Downloads, ABrokenOneIsRefusedByNameAndTheOthersPlay) {
    constexpr const char* kCatalogue = "songs.dta";
    constexpr const char* kChart = "songs/lanterns/lanterns.mid";
    constexpr const char* kSound = "songs/lanterns/lanterns.mogg";
    const struct {
        const char* mFile;
        void (*mDamage)(const fs::path&);
    } kCases[] = {
        {kCatalogue, Halve}, {kCatalogue, Overwrite},   {kCatalogue, Swell}, {kChart, Halve},
        {kChart, Overwrite}, {kChart, Remove},          {kSound, Halve},     {kSound, Overwrite},
        {kSound, Remove},    {kSound, KeepOnlyTheHead},
    };
    StartGame();
    const fs::path whole = Download("sun", 20003);
    for (const auto& test : kCases) {
        SCOPED_TRACE(&test - kCases);
        const fs::path broken = Download("star", 20004);
        test.mDamage(broken / test.mFile);
        const Notices notices;
        Refresh();
        if (test.mFile == kCatalogue) {
            EXPECT_FALSE(TheSongMgr->HasSong("starlight"));
            EXPECT_TRUE(notices.Name("star"));
        } else {
            Mount("star");
            Stage stage("starlight", kDifficultyEasy, {{"drum"}});
            EXPECT_TRUE(stage.Screen().HasSongFailed());
            EXPECT_TRUE(notices.Name("starlight"));
        }
        Mount("sun");
        EXPECT_TRUE(Stage("sunlight", kDifficultyEasy, {{"drum"}}).Screen().IsSongReady());
        fs::remove_all(broken);
    }
    fs::remove_all(whole);
    Refresh();
}

} // namespace
