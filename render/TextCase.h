#pragma once
// Texts in capitals or in small letters, for every alphabet that the game's fonts have.

#include <string>

std::string InCapitals(const char* text);
std::string InSmallLetters(const char* text);
