#pragma once
// The one place that sees the whole game: which parts it is made of, and in which order they start and run.
// The program starts it, and so do the tests and benchmarks that play it whole.

#include "system/App.h"

// With a name, only the parts before that one: songs play without the network and the menus.
App StartFalwen(int argc, char** argv, const char* before = nullptr);
