#pragma once
// A synth, and a microphone in the first socket that hears what a test lets it hear.

#include "platform/Mic.h"
#include "platform/SoundFile.h"
#include "tests/TempFolder.h"
#include "tests/synth/Bank.h"

#include <cstdlib>

class MicrophoneScene : public SynthTest {
protected:
    void TearDown() override {
        MicTerminate();
        unsetenv("FALWEN_MIC");
        SynthTest::TearDown();
    }

    // From this frame on
    void Hear(const Samples& sound) {
        const std::string path = folder.Path() / "heard.wav";
        SoundFileWriter(path, 1, kMicSampleRate).Write(sound);
        setenv("FALWEN_MIC", (std::to_string(ClockFrame()) + ":" + path).c_str(), 1);
        MicInit();
    }

    TempFolder folder;
};
