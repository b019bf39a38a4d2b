// falwen_staging OUT VENUES SONG...: writes the show of each song, a folder under data/songs, as the scene
// OUT/songs/NAME/NAME_show.scene. VENUES names a venue for each song, a line "SONG VENUE" each.
#include "tools/song/Wave.h"
#include "tools/staging/Staging.h"

#include <cstdio>
#include <filesystem>
#include <map>
#include <sstream>

int main(int count, char** arguments) {
    if (count < 4) {
        std::fprintf(stderr, "usage: %s OUT VENUES SONG...\n", arguments[0]);
        return 2;
    }
    try {
        std::map<std::string, std::string> venues;
        std::istringstream lines(song::ReadTextFile(arguments[2]));
        for (std::string name, venue; lines >> name >> venue;) venues[name] = venue;
        for (int i = 3; i < count; ++i) {
            const song::Score score =
                song::ReadScore((std::filesystem::path(arguments[i]) / "song.txt").string());
            const std::string& name = score.shortName;
            song::WriteFile(std::string(arguments[1]) + "/songs/" + name + "/" + name + "_show.scene",
                            staging::WriteStaging(name, venues[name], song::Arrange(score)));
        }
    } catch (const std::exception& error) {
        std::fprintf(stderr, "%s\n", error.what());
        return 1;
    }
    return 0;
}
