#pragma once
// The drum trainer: a drummer plays one beat again and again, at a tempo of their choice. The chart's second
// track has the beats; the panel writes the chosen one into the track that is played, a few passes ahead, and
// tells its script of every note that goes by (so that the drums sound), every click, each fill and each
// pass.
//
// It is a panel of the screen that the chart is played on. DrumTrainerLoopPanel, a panel of the same screen,
// keeps the beat going.

#include "game/GameHost.h"
#include "meta/training/DrumTablature.h"
#include "meta/training/DrumTrainerBeats.h"
#include "meta/training/DrumTrainerPanelBase.h"
#include "meta/training/VoiceMgr.h"

class GemManager;
class GemPlayer;
class GemTrack;
class MultiTempoTempoMap;
class TrackDir;

class DrumTrainerPanel : public DrumTrainerPanelBase, private TeacherHost {
    OBJECT_CLASS(DrumTrainerPanel, "DrumTrainerPanel", DrumTrainerPanelBase);

public:
    DrumTrainerPanel();
    ~DrumTrainerPanel() override;

    void Load() override;
    void Unload() override;
    void Enter() override;
    void Exit() override;
    void Poll() override;
    void Draw() override;

    void HandleLooping(); // every frame
    bool GetCanFreestyle() const override;

private:
    const BeatData* GetBeat(int beat) const; // null for a number that is none's
    const BeatData* CurrentBeat() const { return GetBeat(mBeat); }
    int CurrentTick() const;
    float AdjustForAVOffset(int tick) const; // the tick that is heard at that one

    // Entering
    void FindDrummer();
    void ResetTempo(int microsecondsPerBeat);

    // A beat
    void StartBeat(int tempo, int beat);
    int GetHorizonBeatTick(float now) const;
    int GetBottomTick(float now) const;
    int GetFirstPassStart() const;
    void UpdateTrackSpeed(int beat, int tempo);
    void SetBPM(int tempo);
    void LoopBeat();
    void RebuildGems();
    int LoopJumpTick() const;
    int LastGemBefore(int tick) const;
    bool IsPassComplete() const;
    void JumpToTick(int tick);

    // A frame
    void StartFill(int tick);
    void PlayDrumSamples(int tick);
    void HandleMetronome(int tick);
    bool IsCountIn(int tick) const;
    int GetCount() const; // as it is seen: from 1 in a count-in, otherwise 0
    void HandleBeatMask(int tick);
    void AddBeatMask(int tick, const BeatData& beat);

    void ClearGems();
    void SetDrumKit(DataArray* samples);
    int SlotToSample(int slot) const;
    DataNode GetSample(Args args, std::array<Symbol, kNumDrumSlots> BeatData::*samples) const;
    bool IsLefty() const;

    std::vector<BeatData> mBeats;
    int mBeat = -1;  // the one that is played
    int mTempo = -1; // beats a minute

    // Ticks. A pass is one run through the beat.
    int mFirstPassStart = -1;
    int mPassStart = -1, mPassEnd = -1;
    int mLastGem = -1; // of the pass
    int mLastPolledTick = -1;

    int mLastMetronomeBeat = -1; // in its measure
    bool mFillSamplesActive = false;

    // Every other pass lies on a darker road.
    bool mRenderBeatMask = false;
    int mLastMaskEnd = -1, mPendingMaskTick = -1;

    float mTrackSpeed0 = 0, mTrackSpeed1 = 20; // at the slowest tempo and at the fastest

    // While it is up
    MultiTempoTempoMap* mTempoMap = nullptr;
    GemPlayer* mPlayer = nullptr; // the drummer; the others are null without one
    GemTrack* mTrack = nullptr;
    TrackDir* mScene = nullptr;
    GemManager* mGemManager = nullptr;
    DrumTablature mTablature;
    DataArrayPtr mDrumKit; // as long as the drummer may use it

    std::unique_ptr<VoiceMgr> mVoice; // while it is loaded
};

extern DrumTrainerPanel* TheDrumTrainerPanel; // the one that is up

class DrumTrainerLoopPanel : public UIPanel {
    OBJECT_CLASS(DrumTrainerLoopPanel, "DrumTrainerLoopPanel", UIPanel);

public:
    void Poll() override;
};
