#pragma once
// One program for each reader of outside bytes: it defines these two, and the driver feeds the reader with
// damaged copies of the seeds. A reader may refuse its input in any way but a crash, a hang or a huge
// allocation.

#include <cstddef>
#include <cstdint>
#include <string>
#include <vector>

// Valid inputs, made by the program's own writers.
std::vector<std::string> FuzzSeeds();

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size);
