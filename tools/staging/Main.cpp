// falwen_staging OUT SONG...: writes the show of each song, a folder under data/songs, as the scene
// OUT/songs/NAME/NAME.scene.
#include "tools/song/Wave.h"
#include "tools/staging/Staging.h"

#include <cstdio>
#include <filesystem>

int main(int count, char** arguments) {
    if (count < 3) {
        std::fprintf(stderr, "usage: %s OUT SONG...\n", arguments[0]);
        return 2;
    }
    try {
        for (int i = 2; i < count; ++i) {
            const song::Score score =
                song::ReadScore((std::filesystem::path(arguments[i]) / "song.txt").string());
            const std::string& name = score.shortName;
            song::WriteFile(std::string(arguments[1]) + "/songs/" + name + "/" + name + ".scene",
                            staging::WriteStaging(score, song::Arrange(score)));
        }
    } catch (const std::exception& error) {
        std::fprintf(stderr, "%s\n", error.what());
        return 1;
    }
    return 0;
}
