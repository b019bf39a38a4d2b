// fuzz_Reader               reads the seeds, and what has ever broken this reader (tests/fuzz/found/Reader)
// fuzz_Reader SECONDS       then reads damaged inputs for that long. What goes new ways is kept for the next
//                           search in the folder fuzz_Reader.inputs; what breaks it, in fuzz_Reader.crash
// fuzz_Reader FILE...       reads these files
#include "tests/fuzz/driver/Coverage.h"
#include "tests/fuzz/driver/Driver.h"
#include "tests/fuzz/driver/Mutator.h"

#include <sanitizer/common_interface_defs.h>
#include <sanitizer/lsan_interface.h>
#include <sys/time.h>

#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <ctime>
#include <filesystem>
#include <fstream>
#include <sstream>

// No reader needs that much for what the seeds hold, however it is damaged.
extern "C" const char* __asan_default_options() { return "max_allocation_size_mb=256:handle_abort=1"; }
// The two sanitizers don't share their callbacks: this one hands over to the other.
extern "C" const char* __ubsan_default_options() { return "print_stacktrace=1:abort_on_error=1"; }

namespace fs = std::filesystem;

namespace {

// Times are the processor's, so that they mean the same on a busy machine.
constexpr int kSecondsPerInput = 30;

std::string sInput;
std::string sCrashFile;

void SaveInput() {
    std::ofstream(sCrashFile, std::ios::binary) << sInput;
    std::fprintf(stderr, "The input is in %s\n", sCrashFile.c_str());
}

void ReportHang(int) {
    std::fprintf(stderr, "Still reading after %d seconds\n", kSecondsPerInput);
    __sanitizer_print_stack_trace();
    SaveInput();
    std::_Exit(EXIT_FAILURE);
}

// Whether the input is worth keeping.
bool Feed(std::string input) {
    sInput = std::move(input);
    const itimerval patience = {.it_interval = {}, .it_value = {kSecondsPerInput, 0}}, off = {};
    setitimer(ITIMER_VIRTUAL, &patience, nullptr);
    CoverageBegin();
    FuzzRead(sInput);
    setitimer(ITIMER_VIRTUAL, &off, nullptr);
    return CoverageGrew();
}

std::string ReadFile(const fs::path& path) {
    std::ifstream file(path, std::ios::binary);
    if (!file) {
        std::fprintf(stderr, "Cannot read %s\n", path.c_str());
        std::exit(EXIT_FAILURE);
    }
    return (std::ostringstream() << file.rdbuf()).str();
}

std::vector<std::string> ReadFolder(const fs::path& folder) {
    std::vector<std::string> inputs;
    if (fs::exists(folder))
        for (const auto& file : fs::directory_iterator(folder)) inputs.push_back(ReadFile(file));
    return inputs;
}

void Search(Mutator& mutator, int seconds, const fs::path& kept) {
    for (const std::string& input : ReadFolder(kept))
        if (Feed(input)) mutator.Add(input);
    fs::create_directory(kept);
    int count = 0;
    for (const std::clock_t end = std::clock() + seconds * CLOCKS_PER_SEC; std::clock() < end; ++count) {
        const std::clock_t start = std::clock();
        const bool isNew = Feed(mutator.Next());
        if (!isNew || std::clock() - start > 2 * CLOCKS_PER_SEC) continue; // slow ones would take over
        mutator.Add(sInput);
        std::ofstream(kept / std::to_string(std::hash<std::string>()(sInput)), std::ios::binary) << sInput;
    }
    std::printf("%d damaged inputs read in %d seconds; %zu kept for %d ways through the code\n", count,
                seconds, mutator.Count(), CoverageWays());
}

// The game's parts are still running, so the objects that they stand on must not be taken down.
[[noreturn]] void End() {
    std::fflush(nullptr);
    __sanitizer_set_death_callback(nullptr);
    __lsan_do_leak_check();
    std::_Exit(EXIT_SUCCESS);
}

} // namespace

int main(int argc, char** argv) {
    const std::string program = argv[0];
    sCrashFile = program + ".crash";
    std::signal(SIGVTALRM, ReportHang);
    __sanitizer_set_death_callback(SaveInput);

    std::vector<std::string> inputs = FuzzSeeds();
    const int seconds = argc == 2 && !fs::exists(argv[1]) ? std::atoi(argv[1]) : 0;
    if (argc > 1 && seconds == 0) {
        for (int i = 1; i < argc; ++i) Feed(ReadFile(argv[i]));
        End();
    }

    const std::string reader = program.substr(program.rfind('_') + 1);
    for (std::string& found : ReadFolder(fs::path(FALWEN_SOURCE_DIR) / "tests/fuzz/found" / reader))
        inputs.push_back(std::move(found));
    Mutator mutator;
    for (const std::string& input : inputs) {
        Feed(input);
        mutator.Add(input);
    }
    if (seconds > 0) Search(mutator, seconds, program + ".inputs");
    End();
}
