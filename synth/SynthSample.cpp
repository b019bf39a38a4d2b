#include "synth/SynthSample.h"

#include "core/Debug.h"
#include "core/FileStream.h"
#include "core/MakeString.h"
#include "core/Record.h"
#include "system/WaveFile.h"

#include <algorithm>

const Messages<SynthSample> SynthSample::kMessages = {};

const Properties<SynthSample> SynthSample::kProperties = {
    {"file", [](SynthSample& sample) { return sample.mFile.c_str(); },
     [](SynthSample& sample, const DataNode& value) { sample.SetFile(FilePath(value.Str())); }},
    {"sample_rate", &SynthSample::SampleRate},
    {"loop", [](SynthSample& sample) { return sample.mLoopEnd > sample.mLoopStart; },
     [](SynthSample& sample, const DataNode& value) {
         sample.SetLoop(0, value.Int() ? sample.NumSamples() : 0);
     }},
    {"loop_start", &SynthSample::mLoopStart, &SynthSample::CheckLoop},
    {"loop_end", &SynthSample::mLoopEnd, &SynthSample::CheckLoop},
};

int SynthSample::GetNumBytes() const { return NumSamples() * int(sizeof(int16_t)); }

AXSamples SynthSample::Samples() const {
    if (!mPcm) return {};
    return {mPcm->data(), nullptr, int(mPcm->size()), mLoopStart, mLoopEnd};
}

void SynthSample::SetData(Pcm samples, int sampleRate) {
    mPcm = std::make_shared<const Pcm>(std::move(samples));
    mSampleRate = sampleRate;
    CheckLoop();
}

void SynthSample::SetLoop(int start, int end) {
    mLoopStart = start;
    mLoopEnd = end;
    CheckLoop();
}

void SynthSample::CheckLoop() {
    mLoopEnd = std::clamp(mLoopEnd, 0, NumSamples());
    mLoopStart = std::clamp(mLoopStart, 0, mLoopEnd);
}

void SynthSample::SetFile(const FilePath& file) {
    mFile = file;
    if (file.empty()) return;
    FileStream stream(file.c_str(), FileStream::kRead, kLittleEndian);
    WaveFile wave(stream);
    if (wave.Fail()) {
        TheDebug.Notify(MakeString("%s: no wave file of 16-bit samples", file.c_str()));
        return;
    }
    SetData(WaveFileData(wave).ReadChannel(0), wave.SampleRate());
}

// The samples stand in the record as in a wave file, so that they are moved in one piece.
void SynthSample::SyncData(Record& record) {
    BinStream& stream = record.Stream();
    std::vector<uint8_t> bytes;
    if (record.Saving()) {
        if (mPcm)
            for (int16_t sample : *mPcm) bytes.insert(bytes.end(), {uint8_t(sample), uint8_t(sample >> 8)});
        stream << int(bytes.size());
        stream.Write(bytes.data(), int(bytes.size()));
        return;
    }
    // Memory is taken as the samples come, whatever their stored number.
    for (int left = stream.ReadCount(), step; left > 0 && !stream.Fail(); left -= step) {
        step = std::min(left, 1 << 16);
        bytes.resize(bytes.size() + size_t(step));
        stream.Read(&bytes[bytes.size() - size_t(step)], step);
    }
    Pcm samples(bytes.size() / 2);
    for (size_t i = 0; i < samples.size(); i++) samples[i] = int16_t(bytes[2 * i] | bytes[2 * i + 1] << 8);
    mPcm = std::make_shared<const Pcm>(std::move(samples));
}

void SynthSample::SyncRecord(Record& record) {
    record.Revision(1);
    Yrn::Object::SyncRecord(record);
    record(mFile, mSampleRate, mLoopStart, mLoopEnd);
    SyncData(record);
    if (record.Saving()) return;
    mSampleRate = std::clamp(mSampleRate, 1000, 192000);
    CheckLoop();
}

void SynthSample::Copy(const Yrn::Object* from, CopyType type) {
    Yrn::Object::Copy(from, type);
    const SynthSample* sample = dynamic_cast<const SynthSample*>(from);
    if (!sample) return;
    mFile = sample->mFile;
    mPcm = sample->mPcm;
    mSampleRate = sample->mSampleRate;
    mLoopStart = sample->mLoopStart;
    mLoopEnd = sample->mLoopEnd;
}
