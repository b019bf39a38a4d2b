// falwen_staging OUT DATA FOLDER...: writes the show of each song, whose folder lies below DATA, such as
// "songs/gaslight", as the scene OUT/FOLDER/NAME.scene, and what its singers' mouths do beside it.
#include "tools/lips/Lips.h"
#include "tools/staging/Staging.h"

#include <cstdio>
#include <filesystem>

namespace {

namespace fs = std::filesystem;

void Stage(const fs::path& out, const fs::path& data, const fs::path& folder) {
    const song::Score score = song::ReadScore((data / folder / "song.txt").string());
    const song::Arrangement arrangement = song::Arrange(score);
    const auto words = song::Pronunciations::BesideSong((data / folder).string());
    const std::string path = (out / folder / score.shortName).string();
    const std::string director = fs::path("world/director.tolv").lexically_relative(folder).string();
    song::WriteFile(path + "_lips.dta", song::WriteLips(arrangement, words));
    const bool hasCams = fs::exists(data / folder / (score.shortName + "_cams.scene"));
    song::WriteFile(path + ".scene", staging::WriteStaging(score, arrangement, director, hasCams));
}

} // namespace

int main(int count, char** arguments) {
    if (count < 4) {
        std::fprintf(stderr, "usage: %s OUT DATA FOLDER...\n", arguments[0]);
        return 2;
    }
    try {
        for (int i = 3; i < count; ++i) Stage(arguments[1], arguments[2], arguments[i]);
    } catch (const std::exception& error) {
        std::fprintf(stderr, "%s\n", error.what());
        return 1;
    }
    return 0;
}
