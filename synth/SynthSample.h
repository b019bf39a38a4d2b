#pragma once

// A recorded sound in memory, 16-bit mono, that sound effects and instruments play. Sound banks hold them.

#include "core/FilePath.h"
#include "core/Object.h"
#include "platform/AX.h"

#include <cstdint>
#include <memory>
#include <vector>

class SynthSample : public virtual Yrn::Object {
    OBJECT_CLASS(SynthSample, "SynthSample");

public:
    using Pcm = std::vector<int16_t>;

    // The samples, which whoever plays them keeps alive; null when there are none.
    const std::shared_ptr<const Pcm>& Data() const { return mPcm; }
    AXSamples Samples() const;
    int SampleRate() const { return mSampleRate; }
    int NumSamples() const { return mPcm ? int(mPcm->size()) : 0; }
    int GetNumBytes() const; // of sample data

    void SetData(Pcm samples, int sampleRate);
    void SetLoop(int start, int end);   // in samples; an end of 0 plays once
    void SetFile(const FilePath& file); // a wave file

    void SyncRecord(Record& record) override;
    void Copy(const Yrn::Object* from, CopyType type) override;

private:
    void SyncData(Record& record);
    void CheckLoop();

    FilePath mFile; // where the samples were taken from
    std::shared_ptr<const Pcm> mPcm;
    int mSampleRate = 48000;
    int mLoopStart = 0;
    int mLoopEnd = 0;
};

// The console plays samples as they are.
using SynthSampleWii = SynthSample;
