#pragma once

// The console's audio processor: hardware voices that play sample memory, mixed into buses whose effects lead
// to the speakers. The synth owns the voices; the sound device (platform/Audio.h) pulls the mix, on its own
// thread in real time. Hold an OSInterruptLock across several calls that must take effect on the same sample.

#include <cstdint>
#include <functional>

constexpr int kAXSampleRate = 48000;
constexpr int kAXVoices = 96;
constexpr int kAXBlock = 256; // an effect never gets more samples than this at a time

// ---- Buses: stereo sums that pass through an effect on their way out

struct AXBus;

// Changes `count` samples of both channels in place. Runs with interrupts disabled.
using AXEffect = std::function<void(float* left, float* right, int count)>;

// The bus that leads to the speakers; it always exists.
AXBus* AXMainBus();

AXBus* AXCreateBus(AXEffect effect);
void AXDestroyBus(AXBus* bus); // buses that led into it go on to where it led; its voices fall silent
void AXSetBusOutput(AXBus* bus, AXBus* output, float gain);

// ---- Voices

struct AXVoice;

// Told, with interrupts disabled, that a voice was taken away for a more important one.
using AXDropCallback = void (*)(AXVoice* voice, void* owner);

// When all voices are in use, the least important one of lower or equal priority is dropped; without such a
// one the answer is null. A null voice may be given to every function here: it is silent and stands still.
AXVoice* AXAcquireVoice(int priority, AXDropCallback dropped, void* owner);
void AXFreeVoice(AXVoice* voice);

// Mono sample memory, owned by the caller until the voice is freed or given other memory.
struct AXSamples {
    const int16_t* mPcm = nullptr; // either these
    const float* mFloat = nullptr; // or these
    int mLength = 0;
    int mLoopStart = 0;
    int mLoopEnd = 0; // 0: plays once
};

// Also rewinds the voice.
void AXSetVoiceSamples(AXVoice* voice, const AXSamples& samples);

// For memory that is refilled while it loops: the voice waits, silent, after this many samples in all. Never
// reached by default.
void AXSetVoiceLimit(AXVoice* voice, int64_t samples);

// Moves a voice to a sample, counted from the beginning over every round of the loop.
void AXSetVoicePosition(AXVoice* voice, int64_t sample);

// Moves a voice to `offset` samples after another one, exactly: both then play in step.
void AXAlignVoice(AXVoice* voice, const AXVoice* other, int64_t offset);

// Samples played by now, to a fraction: what is being heard, not what was mixed ahead.
double AXGetVoicePosition(const AXVoice* voice);

// Samples that the mixer is through with: memory behind this one (and its predecessor) may be written again.
int64_t AXGetVoiceConsumed(const AXVoice* voice);

// Source samples for each sample of output; 1 plays without resampling.
void AXSetVoiceRatio(AXVoice* voice, double ratio);

// A voice feeds up to three buses. Changes glide over the next block.
constexpr int kAXSends = 3;
void AXSetVoiceSend(AXVoice* voice, int send, AXBus* bus, float left, float right);

// Times in milliseconds: rises to 1, falls to `mSustain`, and from AXReleaseVoice on fades to silence and
// stops.
struct AXEnvelope {
    float mAttack = 0;
    float mDecay = 0;
    float mSustain = 1;
    float mRelease = 2; // short enough to seem at once, long enough not to click
};
void AXSetVoiceEnvelope(AXVoice* voice, const AXEnvelope& envelope);

void AXStartVoice(AXVoice* voice); // or resumes it
void AXPauseVoice(AXVoice* voice);
void AXReleaseVoice(AXVoice* voice);
bool AXIsVoicePlaying(const AXVoice* voice); // until the end of its samples or of its release

// ---- The mix

void AXSetVolume(float gain);
void AXSetMono(bool mono); // both speakers get the sum

// Mixes the next `count` samples as left-right pairs. `heardFrom` is the time (OSGetTime) at which the first
// of them sounds.
void AXMix(float* stereo, int count, int64_t heardFrom);
