#include "platform/CLibrary.h"

#include <malloc.h>
#include <strings.h>

int stricmp(const char* a, const char* b) { return strcasecmp(a, b); }
int strnicmp(const char* a, const char* b, size_t length) { return strncasecmp(a, b, length); }

size_t MallocSize(void* block) { return malloc_usable_size(block); }
