#include "app/Falwen.h"
#include "core/StreamChecksum.h"

// Made with the disc.
extern const FileChecksum kFileChecksums[];
extern const int kNumFileChecksums;

int main(int argc, char** argv) {
    SetFileChecksumData(kFileChecksums, kNumFileChecksums);
    return StartFalwen(argc, argv).Run();
}
