#include "meta/training/CalibrationPanel.h"

#include "core/DataUtl.h"
#include "game/RovuUserMgr.h"
#include "meta/profile/ProfileMgr.h"
#include "meta/shell/InputMgr.h"
#include "platform/Pads.h"
#include "render/Anim.h"
#include "render/Draw.h"
#include "render/Rnd.h"
#include "synth/Stream.h"
#include "synth/Synth.h"
#include "system/PlatformMgr.h"
#include "ui/UILabel.h"

#include <algorithm>
#include <cmath>
#include <numeric>

const Messages<CalibrationPanel> CalibrationPanel::kMessages = {
    {"initialize_content", &CalibrationPanel::OnInitializeContent},
    {"start_test", &CalibrationPanel::OnStartTest},
    {"is_processing_input", [](CalibrationPanel& panel) { return panel.mState != kIdle; }},
    {"num_strikes", [](CalibrationPanel& panel) { return int(panel.mSamples.size()); }}, // that counted
    {"get_test_quality", &CalibrationPanel::GetTestQuality},
    {"get_test_result", &CalibrationPanel::GetAverageTestTime},
    {"button_down", &CalibrationPanel::OnButtonDown},
};
const Properties<CalibrationPanel> CalibrationPanel::kProperties = {
    {"cycle_time_ms", &CalibrationPanel::mCycleTimeMs},
    {"hardware_mode", &CalibrationPanel::mHardwareMode},
    {"audio_enable", &CalibrationPanel::mAudioEnable},
    {"audio_vol_db", &CalibrationPanel::mAudioVolDb},
    {"anim_cycle_frames", &CalibrationPanel::mAnimCycleFrames},
    {"anim_num_cycles", &CalibrationPanel::mAnimNumCycles},
    {"video_enable", &CalibrationPanel::mVideoEnable},
    {"anim_half_off", &CalibrationPanel::mAnimHalfOff},
    {"anim_resting_frame", &CalibrationPanel::mAnimRestingFrame},
    {"num_hits", &CalibrationPanel::mNumHits},
    {"bottom_outliers", &CalibrationPanel::mBottomOutliers},
    {"top_outliers", &CalibrationPanel::mTopOutliers},
    {"max_slack", &CalibrationPanel::mMaxSlackMs},
};

static constexpr float kSilenceDb = -96;

struct CalibrationPanel::Device {
    char mIcon;
    const char* mVideoText;
    const char* mAudioText;
    const char* mMesh;
};

const CalibrationPanel::Device& CalibrationPanel::DeviceOf(int controllerType) {
    static constexpr Device kDrums = {'1', "cal_video_desc_drum", "cal_audio_desc_drum", "drum_hit.mesh"};
    static constexpr Device kGuitar = {'G', "cal_video_desc_guitar", "cal_audio_desc_guitar", "strum.mesh"};
    static constexpr Device kOther = {'A', "cal_video_desc_pad", "cal_audio_desc_pad",
                                      "button_press_ps3.mesh"};
    return controllerType == kControllerDrum     ? kDrums
           : controllerType == kControllerGuitar ? kGuitar
                                                 : kOther;
}

// A controller without strings or drums is no instrument here, whatever it plays in songs.
static ControllerType InstrumentOf(const LocalRovuUser* user) {
    const bool plain = !user || PadsSource(user->GetPadNum()) == PadSource::Controller;
    return plain ? kControllerNone : user->ConnectedControllerType();
}

CalibrationPanel::CalibrationPanel() = default;
CalibrationPanel::~CalibrationPanel() = default;

// ---- While it is up

void CalibrationPanel::Enter() {
    TheRnd->SetGSTiming(true);
    UIPanel::Enter();
}

void CalibrationPanel::Exit() {
    mState = kIdle;
    mPlayPending = false;
    mStream.reset();
    mFader.reset();
    TheRnd->SetGSTiming(false);
    TerminateHwCalibrationState();
    UIPanel::Exit();
}

void CalibrationPanel::Poll() {
    constexpr float kEndingCycles = 1.1f; // in which the picture comes to rest
    const bool isSilent = mStream && mStream->IsFinished();
    if (mState == kEnding && (isSilent || GetAudioTimeMs() - mEndTimeMs > kEndingCycles * mCycleTimeMs)) {
        mState = kIdle;
        StopAudio();
    }
    UpdateAnimation();
    UpdateLabel();
    UpdateStream();
    if (mState == kTesting && GetTestRep() >= mTimeoutRep) mState = kIdle;
    if (mHardwareMode) ScanHardwareModeInputs();
    GiveUpWithoutController();
    if (ThePlatformMgr.IsHomeMenuShown()) mState = kIdle;
    UIPanel::Poll();
}

void CalibrationPanel::GiveUpWithoutController() {
    RovuUser* const user = TheInputMgr->GetUser();
    const LocalRovuUser* const local = user ? user->GetLocalRovuUser() : nullptr;
    if (local && !local->IsJoypadConnected()) mState = kIdle;
}

// ---- The test

void CalibrationPanel::OnInitializeContent() {
    if (!LoadedDir()) return;
    mProgress = ProgressFilter();
    SetFrame("prog_bar_tab.tnm", 0);
    SetFrame("bone_prog_bar.tnm", 0);

    RovuUser* const user = TheInputMgr->GetUser();
    const LocalRovuUser* const local = user ? user->GetLocalRovuUser() : nullptr;
    const ControllerType type = InstrumentOf(local);
    const Device& device = DeviceOf(type);
    for (const char* const name : {"green1.lbl", "green02.lbl"})
        if (UILabel* const label = LoadedDir() ? LoadedDir()->Find<UILabel>(name) : nullptr)
            label->SetIcon(device.mIcon);
    SetText("cal_video_instructions.lbl", mHardwareMode ? "cal_video_desc_tovrin" : device.mVideoText);
    SetText("cal_audio_instructions.lbl", mHardwareMode ? "cal_audio_desc_tovrin" : device.mAudioText);
    SetText("audio_title.lbl", mHardwareMode ? "cal_hw_audio_title" : "cal_audio_title");
    SetText("video_title.lbl", mHardwareMode ? "cal_hw_video_title" : "cal_video_title");
    Show("cal_hardware_video_illustration.grp", mHardwareMode && mVideoEnable);
    Show("cal_hardware_audio_illustration.grp", mHardwareMode && !mVideoEnable);
    mButton6Allowed = type != kControllerGuitar;
    mState = kIdle;

    mFader = std::make_unique<Fader>();
    const char* const sound = mHardwareMode ? "sfx/streams/sync_beep" : "sfx/streams/sync_clap";
    mStream.reset(TheSynth->NewStream(sound, 0, 2, false, false));
    if (mStream) {
        mStream->SetVolume(mAudioVolDb);
        mFader->SetVal(kSilenceDb);
        mStream->Faders().Add(mFader.get());
    }
    InitializeVisuals(device);
}

static constexpr int kTimeoutReps = 10, kHardwareTimeoutReps = 40;

void CalibrationPanel::OnStartTest(Args args) {
    if (!mStream || !LoadedDir()) return;
    if (const int hits = DataVariable("cal_num_hits").Int()) mNumHits = hits;
    if (const int outliers = DataVariable("cal_num_outliers").Int())
        mTopOutliers = mBottomOutliers = outliers;
    mSensorMean = mSensorTrough = 0;
    const auto* const user = args.Obj<LocalUser>(0);
    mPad = user ? user->GetPadNum() : 0;
    if (mHardwareMode) PrepareHwCalibrationState();
    StartAudio();
    mLastHitMs = -1;
    mSamples.clear();
    mState = kStarting;
    mTimeoutRep = mHardwareMode ? kHardwareTimeoutReps : kTimeoutReps;
    mLastFrame = 0;
    mLastLabelPhaseMs = mCycleTimeMs / 2;
    const auto play = [this](const char* name) {
        if (auto* const group = LoadedDir()->Find<RndAnimatable>(name)) group->Animate(0, false, 0);
    };
    if (mVideoEnable) play("visuals_anim.grp");
    if (mAudioEnable) play("audio_anim.grp");
}

// The guitar's sensors report through its stick, one at a time.
void CalibrationPanel::PrepareHwCalibrationState() {
    constexpr int kLightSensor = 0, kMicrophone = 1;
    mSensorModeActive = true;
    JoypadSetTovrinMode(mPad, mVideoEnable ? kLightSensor : kMicrophone);
}

void CalibrationPanel::TerminateHwCalibrationState() {
    constexpr int kOff = 2;
    if (std::exchange(mSensorModeActive, false)) JoypadSetTovrinMode(mPad, kOff);
}

void CalibrationPanel::EnterTesting() {
    if (mAudioEnable && mFader) mFader->DoFade(0, mCycleTimeMs / 2);
    mState = kTesting;
    mRepBase = 0;
    mRepBase = GetTestRep() - 1;
}

void CalibrationPanel::EndTest() {
    constexpr float kFadeMs = 1000;
    std::ranges::sort(mSamples);
    mState = kEnding;
    mEndTimeMs = GetAudioTimeMs();
    if (mFader) mFader->DoFade(kSilenceDb, kFadeMs);
}

static constexpr int kFirstCountingRep = 5; // after the count-in

DataNode CalibrationPanel::OnButtonDown(Args args) {
    const ButtonDownMsg press(args.Message());
    if (mState == kIdle) return DataNode::Unhandled();
    if (press.GetAction() == kActionCancel) {
        mState = kIdle;
        mSamples.clear();
        StopAudio();
        return DataNode(1);
    }
    if (mHardwareMode || mState != kTesting || GetTestRep() < kFirstCountingRep) return DataNode(1);
    const JoypadButton button = press.GetButton();
    const bool isStrum = button == kPadUp || button == kPadDown;
    const bool isConfirm = press.GetAction() == kActionConfirm && (mButton6Allowed || button != kPadSouth);
    if (isStrum || isConfirm) TriggerCalibration(press.GetPadNum());
    return DataNode(1);
}

// The light sensor dips below its running level when the picture flashes; the microphone's reading enters a
// band when it beeps.
void CalibrationPanel::ScanHardwareModeInputs() {
    const JoypadData* const data = JoypadGetPadData(mPad);
    if (mState != kTesting || !data) return;
    const float reading = -data->GetAxis("LX");
    const float distance = reading - mSensorMean;
    mSensorMean += 0.05f * distance;
    if (distance < mSensorTrough)
        mSensorTrough += 0.1f * distance;
    else
        mSensorTrough *= 0.985f;
    const auto beeps = [](float value) { return value > 0.49f && value < 0.71f; };
    if (mVideoEnable) {
        if (distance < 0.35f * mSensorTrough && mSensorBefore >= 0) TriggerCalibration(mPad);
        mSensorBefore = distance;
    } else if (mAudioEnable) {
        if (beeps(reading) && !beeps(mSensorBefore)) TriggerCalibration(mPad);
        mSensorBefore = reading;
    }
}

void CalibrationPanel::TriggerCalibration(int pad) {
    constexpr float kDebounceMs = 210;
    constexpr float kAnimPerceptualOffset = 0, kLoopPerceptualOffset = -6;
    constexpr float kSensorDelayMs = 1000.0f / 60, kVideoSensorDelayMs = 20, kAudioSensorDelayMs = 24;
    const float now = GetAudioTimeMs();
    const bool bounces = mLastHitMs != -1 && now > mLastHitMs && now - mLastHitMs < kDebounceMs;
    if (bounces) return;
    mLastHitMs = now;

    float sample = PhaseMs() - mCycleTimeMs / 2 - NeutralLag(pad);
    if (mHardwareMode)
        sample -= kSensorDelayMs + (mVideoEnable ? kVideoSensorDelayMs : kAudioSensorDelayMs);
    else
        sample += mVideoEnable ? kAnimPerceptualOffset : kLoopPerceptualOffset;
    mTimeoutRep = GetTestRep() + (mHardwareMode ? kHardwareTimeoutReps : kTimeoutReps);
    mSamples.push_back(sample);
    if (static_cast<int>(mSamples.size()) >= mNumHits) EndTest();
}

float CalibrationPanel::NeutralLag(int pad) const {
    if (mHardwareMode)
        return mVideoEnable ? TheProfileMgr.GetPlatformVideoLatency()
                            : TheProfileMgr.GetPlatformAudioLatency();
    return mVideoEnable ? TheProfileMgr.GetExcessVideoLagNeutral(pad, true)
                        : TheProfileMgr.GetExcessAudioLagNeutral(pad, true);
}

// ---- The result

bool CalibrationPanel::HasEnoughSamples() const {
    return mBottomOutliers >= 0 && mTopOutliers >= 0 &&
           static_cast<int>(mSamples.size()) > mBottomOutliers + mTopOutliers;
}

float CalibrationPanel::GetSampleSpread() {
    std::ranges::sort(mSamples);
    return *(mSamples.end() - mTopOutliers - 1) - mSamples[mBottomOutliers];
}

int CalibrationPanel::GetAverageTestTime() {
    if (!HasEnoughSamples()) return 0;
    std::ranges::sort(mSamples);
    const auto first = mSamples.begin() + mBottomOutliers, last = mSamples.end() - mTopOutliers;
    const float mean = std::accumulate(first, last, 0.0f) / static_cast<float>(last - first);
    return static_cast<int>(std::floor(mean + 0.5f));
}

bool CalibrationPanel::GetTestQuality() {
    const bool isComplete = static_cast<int>(mSamples.size()) >= mNumHits - mTopOutliers - mBottomOutliers;
    return isComplete && HasEnoughSamples() && GetSampleSpread() < static_cast<float>(mMaxSlackMs);
}

// ---- The sound

void CalibrationPanel::StartAudio() {
    if (!mStream) return;
    mStream->SetVolume(mAudioVolDb);
    if (mStream->GetFilePos() > 0) mStream->Resync(0);
    mPlayPending = !mStream->IsReady();
    if (!mPlayPending) mStream->Play();
}

void CalibrationPanel::StopAudio() {
    constexpr float kFadeMs = 200;
    mPlayPending = false;
    if (mStream) mFader->DoFade(kSilenceDb, kFadeMs);
}

void CalibrationPanel::UpdateStream() {
    if (!mStream) return;
    if (mStream->IsPlaying() && mState == kIdle) {
        mStream->Stop();
    } else if (mStream->IsFinished() && mState == kTesting) {
        mStream->Stop();
        std::ranges::sort(mSamples);
        mState = kEnding;
    } else if (mPlayPending && mStream->IsReady()) {
        mStream->Play();
        mPlayPending = false;
    }
}

float CalibrationPanel::GetAudioTimeMs() const {
    if (!mStream) return 0;
    const bool both = mVideoEnable && mAudioEnable;
    return mStream->GetTime() + (both ? TheProfileMgr.GetSongToTaskMgrMsRaw() : 0);
}

float CalibrationPanel::PhaseMs() const {
    return std::fmod(GetAudioTimeMs() + mCycleTimeMs / 2, mCycleTimeMs);
}

int CalibrationPanel::GetTestRep() const {
    return static_cast<int>((GetAudioTimeMs() + mCycleTimeMs / 2) / mCycleTimeMs) - mRepBase;
}

// ---- The picture

void CalibrationPanel::Show(const char* name, bool showing) const {
    RndDrawable* const object = LoadedDir() ? LoadedDir()->Find<RndDrawable>(name) : nullptr;
    if (object) object->SetShowing(showing);
}

void CalibrationPanel::SetText(const char* name, const char* token) const {
    UILabel* const label = LoadedDir() ? LoadedDir()->Find<UILabel>(name) : nullptr;
    if (label) label->SetTextToken(token);
}

void CalibrationPanel::SetNumber(const char* name, int number) const {
    UILabel* const label = LoadedDir() ? LoadedDir()->Find<UILabel>(name) : nullptr;
    if (label) label->SetInt(number, false);
}

void CalibrationPanel::SetFrame(const char* name, float frame) const {
    RndAnimatable* const animation = LoadedDir() ? LoadedDir()->Find<RndAnimatable>(name) : nullptr;
    if (animation) animation->SetFrame(frame, 1);
}

void CalibrationPanel::InitializeVisuals(const Device& device) {
    Show("cal_visuals.grp", mVideoEnable);
    Show("cal_audio.grp", mAudioEnable);
    for (const char* const name : {"prog_bar.grp", "cal_hardware.grp", "visuals_anim.grp", "audio_anim.grp"})
        Show(name, false);
    Show("cal_metronome.grp", !mHardwareMode);
    mFlashFrames = 0;
    if (mHardwareMode) return;
    const auto prepare = [this](const char* name) {
        Show(name, true);
        if (RndAnimatable* const group = LoadedDir()->Find<RndAnimatable>(name)) group->StopAnimation();
        SetFrame(name, 0);
    };
    if (mVideoEnable) {
        prepare("visuals_anim.grp");
        for (const char* const name :
             {"strum.mesh", "drum_hit.mesh", "button_press_ps3.mesh", "button_press_xbox.mesh"})
            Show(name, Symbol(name) == device.mMesh);
    }
    if (mAudioEnable) prepare("audio_anim.grp");
    SetFrame("cal_visuals.grp", mAnimRestingFrame);
}

void CalibrationPanel::UpdateAnimation() {
    if (mHardwareMode) return UpdateFlash();
    if (mState == kIdle) return;
    float frame = ReshapeTime(PhaseMs()) * mAnimCycleFrames / mCycleTimeMs;
    if (mAnimNumCycles == 2 && GetTestRep() % 2 == 0) frame += mAnimCycleFrames;
    if (mAnimHalfOff) frame += mAnimCycleFrames / 2;
    frame = std::fmod(frame, mAnimCycleFrames * static_cast<float>(mAnimNumCycles));
    SetFrame("cal_visuals.grp", HandlePreAndPostTestAnim(frame));
}

// For the light sensor: a flash of some frames on every beat.
void CalibrationPanel::UpdateFlash() {
    constexpr int kFlashFrames = 9;
    if (mState == kIdle) return Show("cal_hardware.grp", false);
    if (mState == kStarting) EnterTesting();
    const bool isAfterBeat = PhaseMs() > mCycleTimeMs / 2;
    Show("cal_hardware.grp", isAfterBeat && mFlashFrames > 0);
    mFlashFrames = isAfterBeat ? std::max(mFlashFrames, 0) - 1 : kFlashFrames;
}

// The picture moves slowly at the start of a cycle and fast at its end.
float CalibrationPanel::ReshapeTime(float ms) const {
    constexpr float kShapingWeight = 0.275f;
    const float part = ms / mCycleTimeMs;
    return ms + kShapingWeight * (part * part * mCycleTimeMs - ms);
}

// The picture rests until it first comes by its resting frame, which begins the test, and after the test it
// rests when it comes by the next.
float CalibrationPanel::HandlePreAndPostTestAnim(float frame) {
    const auto crosses = [&](float target) {
        return (frame >= target && mLastFrame <= target) || (target == 0 && mLastFrame > frame);
    };
    if (mState == kStarting) {
        if (!crosses(mAnimRestingFrame)) {
            mLastFrame = frame;
            return mAnimRestingFrame;
        }
        EnterTesting();
    } else if (mState == kEnding) {
        for (int cycle = 0; cycle < mAnimNumCycles; ++cycle) {
            const float target = mAnimCycleFrames * static_cast<float>(cycle) + mAnimRestingFrame;
            if (!crosses(target) && target != mLastFrame) continue;
            frame = target;
            break;
        }
    }
    mLastFrame = frame;
    return frame;
}

void CalibrationPanel::UpdateLabel() {
    const bool isTestingSensors = mState == kTesting && mHardwareMode;
    Show("cal_hardware_darkness.grp", isTestingSensors);
    Show("cal_video_labels.grp", !isTestingSensors);
    Show("cal_hardware_video_illustration.grp", mHardwareMode && !isTestingSensors && mVideoEnable);
    Show("cal_hardware_audio_illustration.grp", mHardwareMode && !isTestingSensors && !mVideoEnable);
    if (mState == kTesting && !mHardwareMode) return UpdateCountdown();
    SetText("cal_countdown.lbl", "");
    SetText("cal_reps.lbl", "");
    Show("prog_bar.grp", isTestingSensors);
    if (isTestingSensors) UpdateProgress(false);
}

void CalibrationPanel::UpdateCountdown() {
    const float ms = GetAudioTimeMs();
    const bool counts = static_cast<int>(ms / mCycleTimeMs) - mRepBase >= kFirstCountingRep;
    Show("prog_bar.grp", counts);
    if (counts) {
        SetNumber("cal_reps.lbl", mNumHits - static_cast<int>(mSamples.size()));
        Show("cal_reps.lbl", false);
        SetText("cal_countdown.lbl", "");
        return UpdateProgress(true);
    }
    const float phase = std::fmod(ms, mCycleTimeMs);
    if (phase < mLastLabelPhaseMs) {
        const int left = kFirstCountingRep - 1 - GetTestRep();
        if (left == 0)
            SetText("cal_countdown.lbl", "lag_go");
        else
            SetNumber("cal_countdown.lbl", left);
        SetText("cal_reps.lbl", "");
    }
    mLastLabelPhaseMs = phase;
}

float CalibrationPanel::ProgressFilter::Next(float value) {
    constexpr double kGain = 457453.4129;
    std::shift_left(mIn.begin(), mIn.end(), 1);
    std::shift_left(mOut.begin(), mOut.end(), 1);
    mIn[4] = value / kGain;
    mOut[4] = (mIn[0] + mIn[4]) + 4 * (mIn[1] + mIn[3]) + 6 * mIn[2] - 0.7805914145 * mOut[0] +
              3.3180408913 * mOut[1] - 5.2929307473 * mOut[2] + 3.7554462943 * mOut[3];
    return static_cast<float>(mOut[4]);
}

void CalibrationPanel::UpdateProgress(bool filtered) {
    constexpr float kBarFrames = 24;
    const auto count = static_cast<float>(mSamples.size());
    const float done = filtered ? mProgress.Next(count) : count;
    for (const char* const name : {"prog_bar_tab.tnm", "bone_prog_bar.tnm"})
        SetFrame(name, kBarFrames * done / static_cast<float>(mNumHits));
}
