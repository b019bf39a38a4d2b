#pragma once

// The console's own effect unit: two processors (cores), each playing one preset. Song channels and
// microphones are switched into a core; GuitarFx and microphones choose the presets.

#include "synth/Stream.h"

#include <array>
#include <memory>

struct AXBus;

class WiiFX {
public:
    // In the order of the guitar's effect switch.
    enum FX { kChorus, kFlanger, kEcho, kReverb, kNone };

    void Init();
    void Terminate();

    FX GetFX(int core) const;
    void SetFX(int core, FX preset);

    // Where to send the sound that is to pass through the core; null for no core.
    AXBus* CoreBus(int core) const;

private:
    struct Core;
    std::array<std::shared_ptr<Core>, kNumFXCores> mCores;
};

extern WiiFX TheWiiFX;
