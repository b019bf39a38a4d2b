#pragma once
// Several whole games and the lobby's server in one stepped time, so that a song that they play together
// takes seconds. Each is a process of its own with an address of its own, and they take turns: a frame of
// one, then a frame of the next.

#include <cstddef>
#include <functional>
#include <string>
#include <vector>

// Of a machine of this test on the loopback network. The lobby's server has number 1.
std::string AddressOf(int station);

// Runs each of them at a machine of its own, the first at the address of station 2, and waits for all.
// Answers whether each ended well. Longer turns take less time, and make the network slower by as much.
bool PlayInTurns(const std::vector<std::function<void()>>& machines, int framesInATurn = 1);

// From now on, nothing that this machine sends reaches that one.
void CutLineTo(int station);
void MendLineTo(int station);

// Memory that the machines have in common: made before they begin, and zero at first.
void* AllocateShared(std::size_t size);
template <class T> T& MakeShared() { return *static_cast<T*>(AllocateShared(sizeof(T))); }
