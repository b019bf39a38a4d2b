#pragma once
// Makes this console's own traffic worse, to try online play at home
// (middleware/transport/NetworkEmulator.h). It is the object "emulator", and begins with the values of the
// configuration's `net` `emulator`:
//
//     {emulator set_latency 50 50} ; milliseconds, for what comes in and for what goes out
//     {emulator set_dropprob 10 10} ; percent
//     {emulator enable}

#include "core/Object.h"
#include "middleware/transport/NetworkEmulator.h"

class NetworkEmulator : public Yrn::Object {
    OBJECT_MIXIN(NetworkEmulator, "NetworkEmulator");

public:
    NetworkEmulator();
    void Enable();
    void Disable(); // the values stay

private:
    struct Pair { // for what comes in, and for what goes out
        int mIn;
        int mOut;
    };
    struct Settings {
        Pair mBandwidth = {-1, -1};     // bits a second; -1 is without a limit
        Pair mJitter = {0, 0};          // milliseconds
        Pair mLatency = {0, 0};         // likewise
        Pair mDropProbability = {0, 0}; // percent
    };
    template <Pair Settings::*kPair> void Set(int in, int out);
    static void Apply(const Settings& settings);

    Settings mSettings;
    bool mEnabled = false;
};
