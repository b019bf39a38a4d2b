#pragma once
// Which ways the code has gone. In a build with FALWEN_FUZZ the compiler reports every step from one block of
// code to the next; an input that takes a new one, or takes one much more often, is worth damaging further.

void CoverageBegin();

// Whether the code went a way since CoverageBegin that it had never gone before.
bool CoverageGrew();

int CoverageWays();
