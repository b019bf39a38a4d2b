#pragma once
// One calibration test: how late the player sees the picture, or hears the sound. A sound file claps once a
// cycle and a picture moves with it; the player strikes in time, and every strike counted gives a sample. A
// guitar with sensors can do that by itself (hardware mode).
//
// The screen's script sets the properties, sends "initialize_content" and "start_test" with the user, and
// asks "is_processing_input" until the test is over. "get_test_quality" tells whether the strikes agreed, and
// "get_test_result" how many milliseconds the player is late beyond what is normal for the device.

#include "synth/Faders.h"
#include "system/JoypadMsgs.h"
#include "ui/UIPanel.h"

#include <array>
#include <memory>
#include <vector>

class Stream;

class CalibrationPanel : public UIPanel {
    OBJECT_CLASS(CalibrationPanel, "CalibrationPanel", UIPanel);

public:
    CalibrationPanel();
    ~CalibrationPanel() override;

    void Enter() override;
    void Exit() override;
    void Poll() override;

private:
    enum State { kIdle, kStarting, kTesting, kEnding };

    // The progress bar glides after the number of samples: a low-pass filter of the fourth order.
    struct ProgressFilter {
        std::array<double, 5> mIn{}, mOut{};
        float Next(float value);
    };

    // What the device of whoever drives the menus is called in texts and pictures.
    struct Device;
    static const Device& DeviceOf(int controllerType);

    // The test
    void OnInitializeContent();
    void OnStartTest(Args args);
    DataNode OnButtonDown(Args args);
    void PrepareHwCalibrationState();
    void TerminateHwCalibrationState();
    void EnterTesting();
    void EndTest();
    void GiveUpWithoutController();
    void ScanHardwareModeInputs();
    void TriggerCalibration(int pad);
    float NeutralLag(int pad) const;

    // The result
    bool HasEnoughSamples() const; // for one to remain without the outliers
    float GetSampleSpread();
    int GetAverageTestTime();
    bool GetTestQuality();

    // The sound, and its time in milliseconds
    void StartAudio();
    void StopAudio();
    void UpdateStream();
    float GetAudioTimeMs() const;
    float PhaseMs() const;  // since the middle between two claps
    int GetTestRep() const; // cycles: the one in which testing begins is 1

    // The picture
    void InitializeVisuals(const Device& device);
    void UpdateAnimation();
    void UpdateFlash();
    float ReshapeTime(float ms) const;
    float HandlePreAndPostTestAnim(float frame);
    void UpdateLabel();
    void UpdateCountdown();
    void UpdateProgress(bool filtered);
    void Show(const char* object, bool showing) const;
    void SetText(const char* label, const char* token) const;
    void SetNumber(const char* label, int number) const;
    void SetFrame(const char* animation, float frame) const;

    // Properties
    float mCycleTimeMs = 755;
    bool mHardwareMode = false;
    bool mAudioEnable = false;
    float mAudioVolDb = -6;
    float mAnimCycleFrames = 50;
    int mAnimNumCycles = 1;
    bool mVideoEnable = true;
    bool mAnimHalfOff = false;
    float mAnimRestingFrame = 0;
    int mNumHits = 32;
    int mBottomOutliers = 3, mTopOutliers = 3;
    int mMaxSlackMs = 100;

    std::unique_ptr<Stream> mStream;
    std::unique_ptr<Fader> mFader;
    bool mPlayPending = false; // until the stream is ready

    State mState = kIdle;
    std::vector<float> mSamples; // milliseconds
    int mRepBase = 0;
    int mTimeoutRep = 0; // at which a test without further strikes gives up
    float mEndTimeMs = 0;
    float mLastHitMs = -1; // or none
    int mPad = 0;          // that is tested
    bool mButton6Allowed = true;

    float mLastFrame = 0;
    float mLastLabelPhaseMs = 0;
    ProgressFilter mProgress;
    int mFlashFrames = 0; // left of the flash for the guitar's sensor

    // The guitar's sensors
    bool mSensorModeActive = false;
    float mSensorBefore = 0;
    float mSensorMean = 0, mSensorTrough = 0;
};
