#include "game/MondicMic.h"

#include "core/DataUtl.h"
#include "core/FileStream.h"
#include "core/MakeString.h"
#include "core/Task.h"
#include "synth/Mic.h"
#include "synth/Synth.h"
#include "system/WaveFile.h"

#include <algorithm>

namespace {

constexpr int kMicRate = 16000;

} // namespace

MondicMic::MondicMic(int mic) : mMic(mic), mRecording(DataVariable("do_record").LiteralInt() != 0) {
    mSamples.reserve(kMaxSamples);
    SetInputFile(DataVariable("playback_file").LiteralStr());
}

MondicMic::~MondicMic() {
    if (mRecording)
        WriteWav(MakeString("recording_mic%d.wav", mMic), kMicRate, mRecorded.data(),
                 static_cast<int>(mRecorded.size() * sizeof(int16_t)));
}

Mic* MondicMic::GetMyMic() const { return TheSynth && mMic != -1 ? TheSynth->GetMic(mMic) : nullptr; }

void MondicMic::SetInputFile(const char* file) {
    mFileRate = 0;
    mFile.clear();
    if (*file) {
        FileStream stream(file, FileStream::kRead, kLittleEndian);
        WaveFile wave(stream);
        if (!stream.Fail() && !wave.Fail()) {
            mFileRate = wave.SampleRate();
            mFile = WaveFileData(wave).ReadChannel(0);
            mRecording = false;
        }
    }
    StartDetection();
    mPitchDetector.emplace(GetDataSampleRate());
    mInterpreter.emplace(GetDataSampleRate(), kMicRate / 2);
}

int MondicMic::GetDataSampleRate() const {
    if (mFileRate) return mFileRate;
    const Mic* mic = GetMyMic();
    return mic ? mic->GetSampleRate() : kMicRate;
}

void MondicMic::Update() {
    mSamples.clear();
    Mic* mic = GetMyMic();
    if (mFileRate) {
        TakeFromFile();
    } else if (mic && mic->GetType() != Mic::kNoMic) {
        TakeFromMic(*mic);
    } else {
        mPitch = mEnergy = 0;
        mSpeech = {};
        return;
    }
    ThreadProcessOneFrame();
}

// As many as the song's clock has moved on.
void MondicMic::TakeFromFile() {
    const float seconds = std::max(TheTaskMgr.Seconds(TaskMgr::kSet), 0.0f);
    const size_t until = std::min(static_cast<size_t>(seconds * static_cast<float>(mFileRate)), mFile.size());
    const size_t count = until > mPlayed ? std::min<size_t>(until - mPlayed, kMaxSamples) : 0;
    mSamples.assign(mFile.begin() + mPlayed, mFile.begin() + mPlayed + count);
    mPlayed += count;
}

void MondicMic::TakeFromMic(Mic& mic) {
    const int dropped = mic.GetDroppedSamples();
    int count;
    const int16_t* samples = mic.GetBuf(count);
    mSamples.assign(samples, samples + std::min(count, kMaxSamples));
    if (mRecording && TheTaskMgr.Seconds(TaskMgr::kSet) >= 0) Record(dropped);
}

void MondicMic::Record(int dropped) {
    constexpr int kMaxGap = 3 * kMicRate;
    if (dropped > 0 && dropped < kMaxGap) mRecorded.insert(mRecorded.end(), dropped, 0);
    mRecorded.insert(mRecorded.end(), mSamples.begin(), mSamples.end());
}

// The energy rises quickly and falls slowly. Frames in which nothing was delivered leave everything as it
// was.
void MondicMic::ThreadProcessOneFrame() {
    constexpr float kRise = 0.3f, kFall = 0.1f;
    constexpr float kFullPitch = 500, kFullSpeech = 10;
    if (mSamples.empty()) return;
    const int count = static_cast<int>(mSamples.size());
    float level = 0;
    if (mMode == kSpeech)
        VocalEvaluator::EvaluateFrame(*mInterpreter, mSamples.data(), count, mSpeech, level);
    else
        mPitchDetector->AnalyzeBlock(mSamples.data(), count, mPitch, level);
    const float full = (mMode == kSpeech ? kFullSpeech : kFullPitch) * mVolumeClamp;
    const float energy = std::clamp(level / full, 0.0f, 1.0f);
    mEnergy += (energy > mEnergy ? kRise : kFall) * (energy - mEnergy);
}
