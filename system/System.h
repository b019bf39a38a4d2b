#pragma once
// The engine's own start, frame and end, around everything that the game adds: the command line, the disc,
// the configuration and language, then memory, scripts, objects, tasks, input and the console's services.

// Mounts the disc and reads the first configuration, from which the memory is laid out. When there is no disc
// to start from, this and SystemInit end the program with the reason on the system's log.
void SystemPreInit(int argc, char** argv, const char* config);
// Merges the main configuration over the first one and starts the services.
void SystemInit(const char* config);
// Once a frame, before the game's own polls.
void SystemPoll();
void SystemTerminate();
