// falwen_lips OUT SONG...: writes what the singers' mouths do in each song, a folder under data/songs, as
// OUT/songs/NAME/NAME_lips.dta. It records nothing, and is a program of its own so that a change here has no
// song recorded again.
#include "tools/lips/Lips.h"
#include "tools/song/Wave.h"

#include <cstdio>
#include <filesystem>

int main(int count, char** arguments) {
    if (count < 3) {
        std::fprintf(stderr, "usage: %s OUT SONG...\n", arguments[0]);
        return 2;
    }
    try {
        for (int i = 2; i < count; ++i) {
            const std::filesystem::path folder = arguments[i], list = folder.parent_path() / "words.txt";
            const song::Score score = song::ReadScore((folder / "song.txt").string());
            const song::Pronunciations words(song::ReadTextFile(list.string()));
            song::WriteFile(std::string(arguments[1]) + "/songs/" + score.shortName + "/" + score.shortName +
                                "_lips.dta",
                            song::WriteLips(song::Arrange(score), words));
        }
    } catch (const std::exception& error) {
        std::fprintf(stderr, "%s\n", error.what());
        return 1;
    }
    return 0;
}
