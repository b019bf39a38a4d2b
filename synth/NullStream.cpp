#include "synth/NullStream.h"

#include "platform/OS.h"

void NullStream::Play() {
    mTime = GetTime();
    mStarted = OSGetTime();
    mPlaying = true;
}

void NullStream::Stop() {
    mTime = GetTime();
    mPlaying = false;
}

void NullStream::Resync(float ms) {
    mPlaying = false;
    mTime = ms;
}

float NullStream::GetTime() const {
    if (!mPlaying) return mTime;
    return mTime + mSpeed * float(OSGetTime() - mStarted) / float(kOSTicksPerMillisecond);
}

void NullStream::SetSpeed(float speed) {
    mTime = GetTime();
    mStarted = OSGetTime();
    mSpeed = speed;
}
