#include "net/link/NetworkEmulator.h"

#include "core/Config.h"
#include "core/DataArray.h"
#include "core/Dir.h"
#include "middleware/runtime/Scheduler.h"
#include "middleware/transport/RootTransport.h"

const Messages<NetworkEmulator> NetworkEmulator::kMessages = {
    {"enable", &NetworkEmulator::Enable},
    {"disable", &NetworkEmulator::Disable},
    {"set_bandwidth", &NetworkEmulator::Set<&Settings::mBandwidth>},
    {"set_jitter", &NetworkEmulator::Set<&Settings::mJitter>},
    {"set_latency", &NetworkEmulator::Set<&Settings::mLatency>},
    {"set_dropprob", &NetworkEmulator::Set<&Settings::mDropProbability>},
};
const Properties<NetworkEmulator> NetworkEmulator::kProperties;

NetworkEmulator::NetworkEmulator() {
    SetName("emulator", ObjectDir::sMainDir);
    const DataArray* config = SystemConfig("net", "emulator");
    const auto read = [config](const char* key, Pair& pair) {
        if (const DataArray* values = config ? config->FindArray(key) : nullptr)
            pair = {values->Int(1), values->Int(2)};
    };
    read("bandwidth", mSettings.mBandwidth);
    read("jitter", mSettings.mJitter);
    read("latency", mSettings.mLatency);
    read("dropprob", mSettings.mDropProbability);
}

void NetworkEmulator::Enable() {
    mEnabled = true;
    Apply(mSettings);
}

void NetworkEmulator::Disable() {
    mEnabled = false;
    Apply({});
}

template <NetworkEmulator::Pair NetworkEmulator::Settings::*kPair>
void NetworkEmulator::Set(int in, int out) {
    mSettings.*kPair = {in, out};
    if (mEnabled) Apply(mSettings);
}

// Nothing without a connection.
void NetworkEmulator::Apply(const Settings& settings) {
    Nimbrel::ScopedCS lock(Nimbrel::Scheduler::GlobalSystemLock());
    Nimbrel::RootTransport* transport = Nimbrel::RootTransport::GetInstance();
    if (!transport) return;
    const auto set = [&settings](Nimbrel::EmulationDevice& device, int Pair::*way) {
        device.Enable();
        device.SetBandwidth(static_cast<uint32_t>(settings.mBandwidth.*way));
        device.SetJitter(static_cast<uint32_t>(settings.mJitter.*way));
        device.SetLatency(static_cast<uint32_t>(settings.mLatency.*way));
        device.SetPacketDropProbability(static_cast<float>(settings.mDropProbability.*way) / 100);
    };
    set(transport->GetInputEmulationDevice(), &Pair::mIn);
    set(transport->GetOutputEmulationDevice(), &Pair::mOut);
}
