#include "platform/Mic.h"

#include "platform/Clock.h"
#include "platform/OS.h"
#include "platform/Settings.h"
#include "platform/SoundFile.h"

#include <SDL.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <cmath>
#include <cstdlib>
#include <string>
#include <utility>
#include <vector>

namespace {

constexpr int kFramesPerSecond = 60;
constexpr int kDeviceBlock = 128;

struct Socket {
    std::string mName;
    bool mRunning = false;

    // A capture device, and what it delivered since the last read.
    SDL_AudioDeviceID mDevice = 0;
    std::array<int16_t, kMicSampleRate> mRing;
    int64_t mWritten = 0;
    int64_t mRead = 0;
    int mDropped = 0;
    float mOffset = 0; // around which the signal swings

    // Or a wave file, heard from a certain frame on.
    SoundFile mScript;
    int mScriptFrame = 0;

    bool IsScripted() const { return mScript.mSampleRate > 0; }
};

struct MicsState {
    std::array<Socket, kMicSockets> mSockets;
    bool mScripted = false;
    std::atomic<bool> mDevicesChanged = false;
};

MicsState& TheMics() {
    static MicsState mics;
    return mics;
}

// ---- Scripted microphones: "frame:file.wav", or just the file, separated by commas

void PlugScript(Socket& socket, const std::string& entry) {
    const size_t colon = entry.find(':');
    const bool hasFrame = colon != std::string::npos && entry.find_first_not_of("0123456789") == colon;
    socket.mName = hasFrame ? entry.substr(colon + 1) : entry;
    socket.mScriptFrame = hasFrame ? std::atoi(entry.c_str()) : 0;
    socket.mScript = ReadSoundFile(socket.mName);
    if (!socket.IsScripted()) {
        OSReport("%s is no wave file of 16-bit samples\n", socket.mName.c_str());
        socket.mName.clear();
    }
}

void PlugScripts(const std::string& setting) {
    size_t start = 0;
    for (Socket& socket : TheMics().mSockets) {
        const size_t comma = std::min(setting.find(',', start), setting.size());
        PlugScript(socket, setting.substr(start, comma - start));
        start = comma + 1;
        if (start >= setting.size()) return;
    }
}

int64_t ScriptPosition(const Socket& socket) {
    return int64_t(ClockFrame() - socket.mScriptFrame) * socket.mScript.mSampleRate / kFramesPerSecond;
}

// The file is silent before its first and after its last sample; of several channels the first one sings.
int ReadScript(Socket& socket, std::span<int16_t> samples) {
    const int64_t now = ScriptPosition(socket);
    const int64_t late = now - socket.mRead - socket.mScript.mSampleRate;
    if (late > 0) {
        socket.mRead += late;
        socket.mDropped += int(late);
    }
    const int count = int(std::clamp<int64_t>(now - socket.mRead, 0, int64_t(samples.size())));
    const int64_t channels = socket.mScript.mChannels;
    const int64_t length = int64_t(socket.mScript.mSamples.size()) / channels;
    for (int i = 0; i < count; i++) {
        const int64_t at = socket.mRead++;
        samples[size_t(i)] =
            at >= 0 && at < length ? socket.mScript.mSamples[size_t(at * channels)] : int16_t(0);
    }
    return count;
}

// ---- Capture devices

void SDLCALL Captured(void* user, Uint8* bytes, int size) {
    OSInterruptLock lock;
    Socket& socket = *static_cast<Socket*>(user);
    const int16_t* samples = reinterpret_cast<const int16_t*>(bytes);
    for (int i = 0; i < size / 2; i++)
        socket.mRing[size_t(socket.mWritten++) % socket.mRing.size()] = samples[i];
    const int64_t late = socket.mWritten - socket.mRead - int64_t(socket.mRing.size());
    if (late > 0) {
        socket.mRead += late;
        socket.mDropped += int(late);
    }
}

int ReadDevice(Socket& socket, std::span<int16_t> samples) {
    OSInterruptLock lock;
    const int count = int(std::min<int64_t>(socket.mWritten - socket.mRead, int64_t(samples.size())));
    for (int i = 0; i < count; i++)
        samples[size_t(i)] = socket.mRing[size_t(socket.mRead++) % socket.mRing.size()];
    return count;
}

// Gone, though one of its name may be there again.
bool IsLost(const Socket& socket) {
    return socket.mDevice && SDL_GetAudioDeviceStatus(socket.mDevice) == SDL_AUDIO_STOPPED;
}

// A device keeps its socket while it stays, or when it comes back at once; a new one takes the first free
// socket.
void PlugDevices() {
    std::array<Socket, kMicSockets>& sockets = TheMics().mSockets;
    std::vector<std::string> names;
    for (int i = 0; i < SDL_GetNumAudioDevices(1); i++) {
        if (const char* const name = SDL_GetAudioDeviceName(i, 1)) names.emplace_back(name);
    }
    for (int i = 0; i < kMicSockets; i++) {
        const auto found = std::find(names.begin(), names.end(), sockets[i].mName);
        if (found != names.end()) {
            names.erase(found);
            if (!IsLost(sockets[i])) continue;
            MicStop(i);
            MicStart(i);
        } else {
            MicStop(i);
            sockets[i].mName.clear();
        }
    }
    for (Socket& socket : sockets) {
        if (names.empty()) return;
        if (!socket.mName.empty()) continue;
        socket.mName = names.front();
        names.erase(names.begin());
    }
}

int SDLCALL NoticeDevices(void*, SDL_Event* event) {
    if (event->type == SDL_AUDIODEVICEADDED || event->type == SDL_AUDIODEVICEREMOVED)
        TheMics().mDevicesChanged = true;
    return 1;
}

} // namespace

// Cheap microphones swing around a level of their own, which pitch detection takes for loudness.
static void RemoveOffset(Socket& socket, std::span<int16_t> samples) {
    constexpr float kSettleSeconds = 0.25f;
    const int rate = socket.IsScripted() ? socket.mScript.mSampleRate : kMicSampleRate;
    const float share = 1 / (kSettleSeconds * float(rate));
    for (int16_t& sample : samples) {
        socket.mOffset += (float(sample) - socket.mOffset) * share;
        sample = int16_t(std::clamp(std::lround(float(sample) - socket.mOffset), -32768L, 32767L));
    }
}

void MicInit() {
    if (const char* scripts = SettingText(Setting::Microphone); *scripts) {
        TheMics().mScripted = true;
        return PlugScripts(scripts);
    }
    // A stepped run must not depend on what a room sounds like.
    if (ClockIsStepped() || SDL_InitSubSystem(SDL_INIT_AUDIO) != 0) return;
    SDL_AddEventWatch(NoticeDevices, nullptr);
    PlugDevices();
}

void MicTerminate() {
    SDL_DelEventWatch(NoticeDevices, nullptr);
    for (int i = 0; i < kMicSockets; i++) {
        MicStop(i);
        TheMics().mSockets[i] = Socket();
    }
    TheMics().mScripted = false;
}

bool MicConnected(int socket) {
    if (TheMics().mDevicesChanged.exchange(false) && !TheMics().mScripted) PlugDevices();
    return socket >= 0 && socket < kMicSockets && !TheMics().mSockets[socket].mName.empty();
}

int MicSampleRate(int socket) {
    return MicConnected(socket) && TheMics().mSockets[socket].IsScripted()
               ? TheMics().mSockets[socket].mScript.mSampleRate
               : kMicSampleRate;
}

bool MicStart(int index) {
    if (!MicConnected(index)) return false;
    Socket& socket = TheMics().mSockets[index];
    if (socket.mRunning) return true;
    socket.mOffset = 0;
    if (socket.IsScripted()) {
        socket.mRead = ScriptPosition(socket);
    } else {
        SDL_AudioSpec wanted = {};
        wanted.freq = kMicSampleRate;
        wanted.format = AUDIO_S16SYS;
        wanted.channels = 1;
        wanted.samples = kDeviceBlock;
        wanted.callback = Captured;
        wanted.userdata = &socket;
        socket.mRead = socket.mWritten;
        socket.mDevice = SDL_OpenAudioDevice(socket.mName.c_str(), 1, &wanted, nullptr, 0);
        if (!socket.mDevice) {
            OSReport("%s: %s\n", socket.mName.c_str(), SDL_GetError());
            return false;
        }
        SDL_PauseAudioDevice(socket.mDevice, 0);
    }
    return socket.mRunning = true;
}

void MicStop(int index) {
    Socket& socket = TheMics().mSockets[index];
    if (socket.mDevice) SDL_CloseAudioDevice(socket.mDevice);
    socket.mDevice = 0;
    socket.mRunning = false;
}

int MicRead(int index, std::span<int16_t> samples) {
    if (!MicConnected(index)) return 0;
    Socket& socket = TheMics().mSockets[index];
    if (!socket.mRunning) return 0;
    const int count = socket.IsScripted() ? ReadScript(socket, samples) : ReadDevice(socket, samples);
    RemoveOffset(socket, samples.first(size_t(count)));
    return count;
}

int MicTakeDropped(int socket) {
    if (!MicConnected(socket)) return 0; // before the lock: it may close a device, which waits for its thread
    OSInterruptLock lock;
    return std::exchange(TheMics().mSockets[socket].mDropped, 0);
}
