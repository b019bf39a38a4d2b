#include "platform/Audio.h"

#include "platform/AX.h"
#include "platform/Clock.h"
#include "platform/OS.h"
#include "platform/Settings.h"
#include "platform/SoundFile.h"

#include <SDL.h>

#include <algorithm>
#include <memory>
#include <vector>

namespace {

// The device holds two blocks, so a sound is heard 5 to 11 ms after the game has started it.
constexpr int kSpeakerBlock = kAXBlock;
constexpr int64_t kTicksPerSample = kOSTicksPerSecond / kAXSampleRate;

struct AudioState {
    SDL_AudioDeviceID mDevice = 0;
    std::unique_ptr<SoundFileWriter> mFile;
    bool mByFrame = false;
    int64_t mMixedUntil = 0; // time of the first sample not yet mixed
};

AudioState& TheAudio() {
    static AudioState audio;
    return audio;
}

void SDLCALL FillDevice(void*, Uint8* stream, int bytes) {
    AXMix(reinterpret_cast<float*>(stream), bytes / int(2 * sizeof(float)), OSGetTime());
}

bool NoDevice() {
    OSReport("No sound on this machine; the game goes on without: %s\n", SDL_GetError());
    return false;
}

bool OpenDevice() {
    if (SDL_InitSubSystem(SDL_INIT_AUDIO) != 0) return NoDevice();
    SDL_AudioSpec wanted = {};
    wanted.freq = kAXSampleRate;
    wanted.format = AUDIO_F32SYS;
    wanted.channels = 2;
    wanted.samples = kSpeakerBlock;
    wanted.callback = FillDevice;
    TheAudio().mDevice = SDL_OpenAudioDevice(nullptr, 0, &wanted, nullptr, 0);
    if (!TheAudio().mDevice) return NoDevice();
    SDL_PauseAudioDevice(TheAudio().mDevice, 0);
    return true;
}

// The samples of the time that has passed, at most a second of it after a long halt.
void MixFrame() {
    AudioState& audio = TheAudio();
    if (!audio.mByFrame) return;
    const int64_t now = OSGetTime();
    audio.mMixedUntil = std::max(audio.mMixedUntil, now - kOSTicksPerSecond);
    const int count = int((now - audio.mMixedUntil) / kTicksPerSample);
    std::vector<float> samples(size_t(count) * 2);
    AXMix(samples.data(), count, audio.mMixedUntil);
    audio.mMixedUntil += count * kTicksPerSample;
    if (audio.mFile) audio.mFile->Write(samples);
}

} // namespace

void AudioInit() {
    AudioState& audio = TheAudio();
    if (audio.mDevice || audio.mByFrame) return;
    if (const char* path = SettingText(Setting::Sound); *path) {
        audio.mFile = std::make_unique<SoundFileWriter>(path, 2, kAXSampleRate);
        if (!audio.mFile->IsOpen()) OSReport("%s cannot be written\n", path);
    }
    if (!ClockIsStepped() && !audio.mFile && OpenDevice()) return;
    audio.mByFrame = true;
    audio.mMixedUntil = OSGetTime();
    static const bool sAdded = (ClockAddFrameCallback(MixFrame), true);
    static_cast<void>(sAdded);
}

void AudioTerminate() {
    AudioState& audio = TheAudio();
    if (audio.mDevice) {
        SDL_CloseAudioDevice(audio.mDevice);
        SDL_QuitSubSystem(SDL_INIT_AUDIO);
    }
    audio = {};
}
