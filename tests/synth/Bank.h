#pragma once

// A synth with one sound bank, in stepped time and without devices.

#include "synth/Sfx.h"
#include "synth/Synth.h"
#include "synth/WiiFX.h"
#include "tests/synth/Sound.h"

#include <gtest/gtest.h>

class SynthTest : public testing::Test {
protected:
    void SetUp() override {
        ClockSetStepped(true);
        if (!ObjectDir::sMainDir) {
            ObjectDir::PreInit();
            Synth::RegisterClasses();
        }
        TheWiiFX.Init();
        TheSynth = new Synth;
        bank = new SynthDir;
    }
    void TearDown() override {
        delete bank;
        delete TheSynth;
        TheSynth = nullptr;
        TheWiiFX.Terminate();
    }

    Heard Play(int frames) {
        return Listen(frames, [] { TheSynth->Poll(); });
    }

    template <class T> T* Add(const char* name) {
        T* object = new T;
        object->SetName(name, bank);
        return object;
    }
    SynthSample* AddSample(const char* name, const Samples& sound) {
        SynthSample* sample = Add<SynthSample>(name);
        SynthSample::Pcm pcm;
        for (float s : sound) pcm.push_back(int16_t(std::lround(s * 32767)));
        sample->SetData(pcm, kRate);
        return sample;
    }
    // Plays a tone of that length, at the left unless told otherwise.
    Sfx* AddTone(const char* name, double frequency, int samples, float pan = -1) {
        Sfx* sfx = Add<Sfx>(name);
        sfx->AddSample(AddSample((std::string(name) + ".smp").c_str(), Tone(frequency, samples)), 0, pan);
        return sfx;
    }

    SynthDir* bank;
};
