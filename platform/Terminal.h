#pragma once
// What is printed on the terminal may name packs, songs and players, and those come from strangers: a control
// character in a name would be a command to the terminal.

#include <string>

std::string Printable(std::string text); // lines and tabs stay
