// fuzz_Reader [SECONDS]     feeds damaged seeds for that long (10 by default)
// fuzz_Reader FILE...       feeds these files once, to repeat what an earlier run wrote before it died
#include "tests/fuzz/Driver.h"

#include <sanitizer/common_interface_defs.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <fstream>
#include <iterator>
#include <random>

// No reader needs that much for what the seeds hold, however it is damaged.
extern "C" const char* __asan_default_options() { return "max_allocation_size_mb=256:detect_leaks=1"; }

namespace {

constexpr unsigned kSecondsPerInput = 10;

std::string sInput;
std::string sCrashFile;

void SaveInput() {
    std::ofstream(sCrashFile, std::ios::binary) << sInput;
    std::fprintf(stderr, "The input is in %s\n", sCrashFile.c_str());
}

void ReportHang(int) {
    std::fprintf(stderr, "Still reading after %u seconds\n", kSecondsPerInput);
    SaveInput();
    std::_Exit(1);
}

void Feed() {
    alarm(kSecondsPerInput);
    LLVMFuzzerTestOneInput(reinterpret_cast<const uint8_t*>(sInput.data()), sInput.size());
    alarm(0);
}

class Mutator {
public:
    explicit Mutator(std::vector<std::string> seeds) : mSeeds(std::move(seeds)) {}

    std::string Next() {
        std::string input = mSeeds[Below(mSeeds.size())];
        for (size_t changes = 1 + Below(4); changes > 0 && !input.empty(); --changes) Damage(input);
        return input;
    }

private:
    size_t Below(size_t limit) { return mRandom() % limit; }

    void Damage(std::string& input) {
        const size_t at = Below(input.size());
        const size_t length = 1 + Below(std::min<size_t>(input.size() - at, 64));
        switch (Below(7)) {
        case 0:
            input[at] ^= 1 << Below(8);
            break;
        case 1:
            input[at] = char(mRandom());
            break;
        case 2:
            input.resize(at);
            break;
        case 3:
            input.erase(at, length);
            break;
        case 4:
            input.insert(at, input.substr(at, length));
            break;
        case 5: {
            const std::string& other = mSeeds[Below(mSeeds.size())];
            input.replace(at, std::string::npos, other, std::min(at, other.size()), std::string::npos);
            break;
        }
        default:
            PutNumber(input, at);
            break;
        }
    }

    // Lengths and counts break at their edges.
    void PutNumber(std::string& input, size_t at) {
        static constexpr uint32_t kEdges[] = {0,      1,        0x7f,       0xff,       0x7fff,
                                              0xffff, 0xffffff, 0x7fffffff, 0x80000000, 0xffffffff};
        uint32_t number = kEdges[Below(std::size(kEdges))];
        if (Below(2)) number = __builtin_bswap32(number);
        std::memcpy(&input[at], &number, std::min<size_t>(sizeof(number), input.size() - at));
    }

    std::vector<std::string> mSeeds;
    std::mt19937 mRandom{1};
};

} // namespace

int main(int argc, char** argv) {
    sCrashFile = std::string(argv[0]) + ".crash";
    std::signal(SIGALRM, ReportHang);
    __sanitizer_set_death_callback(SaveInput);

    const int seconds = argc == 2 ? std::atoi(argv[1]) : argc == 1 ? 10 : 0;
    for (int i = 1; i < argc && seconds == 0; ++i) {
        std::ifstream file(argv[i], std::ios::binary);
        sInput.assign(std::istreambuf_iterator<char>(file), {});
        Feed();
    }
    if (seconds == 0) return 0;

    const std::vector<std::string> seeds = FuzzSeeds();
    for (const std::string& seed : seeds) {
        sInput = seed;
        Feed();
    }
    Mutator mutator(seeds);
    int inputs = 0;
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(seconds);
    for (; std::chrono::steady_clock::now() < end; ++inputs) {
        sInput = mutator.Next();
        Feed();
    }
    std::printf("%d damaged inputs read\n", inputs);
    return 0;
}
