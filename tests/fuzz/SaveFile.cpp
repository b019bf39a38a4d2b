// The save file behind its cipher. Half a megabyte of mostly zeros is a poor start for chance, so an input is
// a list of places in a good file and what stands there instead: three bytes, then two.
#include "core/Config.h"
#include "core/DataFile.h"
#include "core/DataFunc.h"
#include "core/Dir.h"
#include "core/MemStream.h"
#include "game/GameMode.h"
#include "game/RovuUserMgr.h"
#include "game/SongMgr.h"
#include "meta/profile/MemcardMgr.h"
#include "meta/profile/ProfileMgr.h"
#include "meta/story/StoryProgress.h"
#include "tests/fuzz/driver/Driver.h"

namespace {

// Everything that a read needs, once for all inputs.
struct Console {
    Console() {
        DataInitFuncs();
        ObjectDir::sMainDir = &mMain;
        const DataArrayPtr config(
            DataReadString("(sound (slider 0 1 2 3 4 5 6 7 8 9 10 11) (slider_smallrange 0 1)"
                           " (slider_voicechat 0 1)) (profile_mgr (max_bands 5))",
                           ScriptTrust::kDisc));
        SetSystemConfig(config);
        mUsers.AddUser(std::make_unique<LocalRovuUser>());
        TheProfileMgr.Init();
        Profile& profile = *TheProfileMgr.GetProfile();
        for (int song = 1; song < 4; ++song)
            profile.UpdateScore(song, kScoreDrum, kDifficultyHard, 900, 4, 1, true);
        profile.AddNewProgress(std::make_unique<StoryProgress>(), 2);
        profile.SetLessonComplete("lesson");
        profile.SetBeatComplete("swing", 2);
        profile.UnlockSong("encore");
        MemStream stream(kLittleEndian);
        TheProfileMgr.SaveGlobalOptions(stream);
        stream << profile << 0;
        mGood.assign(stream.Buffer(), stream.Size());
    }

    ObjectDir mMain;
    GameMode mMode;
    SongMgr mSongs;
    RovuUserMgr mUsers;
    std::string mGood;
};

std::string At(int place, int value) {
    return {char(place), char(place >> 8), char(place >> 16), char(value), char(value >> 8)};
}

} // namespace

std::vector<std::string> FuzzSeeds() {
    // Counts: of the stories, the chapters of the first, the lessons, the songs
    return {"", At(106, 6), At(114, 30) + At(118, 200), At(195494, 25), At(198202, 2001), At(0, 12)};
}

void FuzzRead(const std::string& input) {
    static Console& sConsole = *new Console;
    std::string file = sConsole.mGood;
    for (std::size_t i = 0; i + 5 <= input.size(); i += 5) {
        const auto byte = [&](std::size_t at) { return static_cast<unsigned char>(input[i + at]); };
        const std::size_t place = byte(0) | byte(1) << 8 | byte(2) << 16;
        for (std::size_t k = 0; k < 2; ++k)
            if (place + k < file.size()) file[place + k] = input[i + 3 + k];
    }
    const int version = 41 + static_cast<int>(input.size() % 18);
    MemStream stream(kLittleEndian);
    stream << version;
    stream.EnableWriteEncryption(1);
    stream.Write(file.data(), static_cast<int>(file.size()));
    stream.DisableEncryption();
    stream.Seek(0, BinStream::kSeekBegin);
    Profile& profile = *TheProfileMgr.GetProfile();
    TheMemcardMgr.ReadRecords(stream, profile);
    MemStream saved(kLittleEndian);
    TheMemcardMgr.WriteRecords(saved, profile);
}
