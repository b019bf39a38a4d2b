#pragma once
// Captures one microphone for one singer. Once a frame it takes the samples heard since the last one, or the
// matching stretch of a test recording, and keeps their pitch and a smoothed energy.

#include "game/PitchDetector.h"
#include "game/VocalInterpreter.h"

#include <optional>
#include <vector>

class Mic;

class MondicMic {
public:
    enum Mode { kPitch, kSpeech };

    explicit MondicMic(int mic); // -1: none
    ~MondicMic();
    MondicMic(const MondicMic&) = delete;
    MondicMic& operator=(const MondicMic&) = delete;

    void Update();                         // once a frame
    void StartDetection() { mPlayed = 0; } // a test recording begins again

    float GetPitch() const { return mPitch; }   // a note number, 0 for none
    float GetEnergy() const { return mEnergy; } // 0 to 1
    const SpeechAnalysis& GetSpeech() const { return mSpeech; }

    Mic* GetMyMic() const;
    void SetMode(Mode mode) { mMode = mode; }
    void SetVolumeClamp(float clamp) { mVolumeClamp = clamp; } // how loud counts as full energy
    // Sings from a wave file in place of the microphone; an empty name goes back to that.
    void SetInputFile(const char* file);
    int GetDataSampleRate() const;

private:
    static constexpr int kMaxSamples = 8192; // a frame

    void TakeFromFile();
    void TakeFromMic(Mic& mic);
    void ThreadProcessOneFrame();
    void Record(int dropped);

    const int mMic;
    Mode mMode = kPitch;
    float mVolumeClamp = 1;
    std::optional<PitchDetector> mPitchDetector;
    std::optional<VocalInterpreter> mInterpreter;
    std::vector<int16_t> mSamples; // of this frame

    float mPitch = 0;
    float mEnergy = 0;
    SpeechAnalysis mSpeech;

    int mFileRate = 0; // 0 while the microphone is used
    std::vector<int16_t> mFile;
    size_t mPlayed = 0;

    bool mRecording = false; // every sample, written to a wave file in the end
    std::vector<int16_t> mRecorded;
};
