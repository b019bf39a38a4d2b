// A song's staging file, as a pack may bring it, in the whole program: loaded, and played in its venue.
#include "core/ChunkStream.h"
#include "core/Dir.h"
#include "core/DirLoader.h"
#include "core/MakeString.h"
#include "core/Slip.h"
#include "core/Task.h"
#include "stage/V6Director.h"
#include "tests/MemoryFile.h"
#include "tests/flow/Session.h"
#include "tests/fuzz/driver/Driver.h"

#include <string_view>

namespace {

constexpr const char* kPath = "dlc/pack/songs/tune/tune.tolv";

// The song's built file, unpacked. From a pack the way to the director is longer.
std::string BytesOfSong(const char* song) {
    constexpr std::string_view kFromDisc = "../../world/", kFurther = "../../";
    const FilePath path(MakeString("songs/%s/%s.tolv", song, song));
    ChunkStream stream(DirLoader::CachedPath(path.c_str(), false), ChunkStream::kRead, 0, true, kPlatformNone,
                       false);
    std::string bytes;
    for (char byte; stream.Read(&byte, 1), !stream.Fail();) bytes += byte;
    const std::size_t at = bytes.find(kFromDisc);
    bytes[at - 1] += char(kFurther.size()); // the text's length
    return bytes.insert(at, kFurther);
}

} // namespace

std::vector<std::string> FuzzSeeds() {
    static Session sSession;
    sSession.mExpectsNotices = true;
    sSession.Play("gaslight", {{"guitar"}});
    sSession.UntilSongMs(500);
    SetSlipListener(nullptr); // damaged names find nothing
    return {BytesOfSong("gaslight"), BytesOfSong("teacup"), BytesOfSong("tutorial_vocals")};
}

void FuzzRead(const std::string& input) {
    const MemoryFile file("", "tune.tolv_wii"); // stands before the disc
    {
        constexpr int kChunk = 0x20000;
        ChunkStream stream(DirLoader::CachedPath(kPath, true), ChunkStream::kWrite, kChunk, false,
                           kPlatformWii, true);
        stream.Write(input.data(), int(input.size()));
    }
    TheV6Director->LoadSong(FilePath(kPath), false);
    for (const float seconds : {0.0f, 1.0f, 30.0f, 31.0f, 300.0f, 2.0f}) {
        TheTaskMgr.SetSecondsAndBeat(seconds, 2 * seconds, false);
        TheWorld->Poll();
    }
    TheWorld->Exit();
    TheTaskMgr.ClearTasks();
}
