#pragma once

// The microphones in the console's sockets. Each is a capture device of the host; FALWEN_MIC puts wave files
// in their place, so that a test can sing. Samples are 16-bit mono.

#include <cstdint>
#include <span>

constexpr int kMicSockets = 4;
constexpr int kMicSampleRate = 16000;

void MicInit();
void MicTerminate();

bool MicConnected(int socket);
int MicSampleRate(int socket);

// Capturing. What is not read within a second is dropped, oldest first.
bool MicStart(int socket);
void MicStop(int socket);
int MicRead(int socket, std::span<int16_t> samples); // how many there were
int MicTakeDropped(int socket);                      // samples dropped since the last call
