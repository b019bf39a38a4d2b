#pragma once
// One program for each reader of outside bytes: it defines the first two of these, and the driver feeds the
// reader with damaged copies of the seeds. A reader may refuse its input in any way but a crash, a hang or a
// huge allocation.

#include <string>
#include <vector>

// Valid inputs, made by the program's own writers. It is called first, and also starts what the reader needs.
std::vector<std::string> FuzzSeeds();

void FuzzRead(const std::string& input);

// Makes the checksums of Ogg pages right again, so that damage gets through to what reads them.
std::string WithOggChecksums(std::string bytes);
