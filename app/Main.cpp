#include "app/Falwen.h"
#include "core/StreamChecksum.h"
#include "platform/NAND.h"
#include "platform/Settings.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <string_view>

// Made with the disc.
extern const FileChecksum kFileChecksums[];
extern const int kNumFileChecksums;

static constexpr char kUsage[] = R"(Options:
  -song NAME       play that song without menus and print the results, with
    -part PARTS      guitar, bass, drum or vocals for each player, separated by commas
    -difficulty D    easy, medium, hard or expert
    -autoplay        the computer plays
  -language CODE   the texts' language, in place of the machine's
  -widescreen      a picture of 16:9, whatever the machine is set to
  -config FILE     another main configuration of the disc
  -define NAME     a macro for the scripts
  -log FILE        write notices, failures, names that nobody has and what scripts print into that file
  -force_cd        read loose files in the disc's folder instead of its archive
  -file_order FILE list the files of the disc there as they are opened
  -debug_arkorder  the same in the log
  -loader_times    log how long each object file takes to load
  -mem_tracking    keep account of every block of memory
Environment:
)";

static bool AsksForHelp(std::string_view argument) { return argument == "-help" || argument == "--help"; }

int main(int argc, char** argv) {
    if (std::any_of(argv, argv + argc, AsksForHelp)) {
        std::fputs(kUsage, stdout);
        PrintSettings();
        return 0;
    }
    if (!NANDClaim()) {
        std::fprintf(stderr,
                     "Falwen is running already, with the saved games in %s.\n"
                     "Another one needs a folder of its own, which FALWEN_STORAGE names.\n",
                     NANDFolder().c_str());
        return EXIT_FAILURE;
    }
    SetFileChecksumData(kFileChecksums, kNumFileChecksums);
    StartFalwen(argc, argv).Run();
}
