#pragma once
// What the console's C library has beyond the standard one, for the engine's texts and its memory manager.

#include <cstddef>

// As strcmp and strncmp, but capitals count as small letters.
int stricmp(const char* a, const char* b);
int strnicmp(const char* a, const char* b, size_t length);

// Of a block from malloc: at least what was asked for.
size_t MallocSize(void* block);
