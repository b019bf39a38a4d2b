#pragma once
// Sizes of the engine's hash tables.

// The slot count for a table that is to hold `n` slots: the first prime of a fixed table that is not below
// `n`, or `n` itself above the largest of them.
int NextHashPrime(int n);
