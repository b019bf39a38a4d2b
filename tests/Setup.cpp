// Part of every test program: what the program's start-up does before anything else runs.
#include "core/Symbol.h"

static const bool kSymbolsReady = (Symbol::PreInit(64000, 8000), true);
