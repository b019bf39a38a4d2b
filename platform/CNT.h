#pragma once

// Downloaded content: each pack is a folder under "content" in the internal storage, named by the pack.

#include "platform/HostFile.h"

#include <string>
#include <vector>

// The packs that are there, in the order of their names.
std::vector<std::string> CNTList();

// A pack's files, as paths inside it, in the order of their names.
std::vector<std::string> CNTListFiles(const char* pack);

bool CNTOpen(HostFile& file, const char* pack, const char* path);
