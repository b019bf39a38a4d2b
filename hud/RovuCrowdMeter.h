#pragma once
// The crowd meter: a gauge of how the crowd rates the band, and an icon for each player that travels along it
// with their own rating. Icons that reach the top gather in a stack above the gauge.

#include "hud/CrowdMeterIcon.h"
#include "hud/Cues.h"
#include "render/Group.h"
#include "render/MatAnim.h"

#include <array>

class TrackPanelInterface;

class RovuCrowdMeter : public RndDir {
    OBJECT_CLASS(RovuCrowdMeter, "RovuCrowdMeterDir", RndDir);

public:
    static constexpr int kLevels = 5; // of excitement

    RovuCrowdMeter();

    void SetTrackPanel(TrackPanelInterface* panel) { mTrackPanel = panel; }
    void Reset();

    // Where nobody judges, it is disabled. Without its icons it counts as that, too.
    void Enable() { mDisabled = false; }
    void Disable() { mDisabled = true; }
    bool Disabled() const { return mDisabled || !mIcons[0]; }

    // The band
    void SetCrowd(float rating);
    void UpdateExcitement();
    void SetMaxed(bool maxed); // the crowd cannot be more excited

    // A player
    CrowdMeterIcon* Icon(TrackInstrument instrument) const { return mIcons[instrument]; }
    void SetVal(TrackInstrument instrument, float rating);
    void SetPlayerIconState(TrackInstrument instrument, CrowdMeterState state);
    void Deploy(TrackInstrument instrument);
    void StopDeploy(TrackInstrument instrument);
    void DisablePlayer(TrackInstrument instrument); // failed; the icon drains
    void EnablePlayer(TrackInstrument instrument);

    // The rating from which an icon joins the stack
    float GetPeakValue() const;

    void Poll() override;
    void SyncObjects() override;
    void Save(BinStream& stream) override;
    void PreLoad(BinStream& stream) override;
    void Copy(const Yrn::Object* from, CopyType type) override;

private:
    // A player's place on the gauge
    struct Slot {
        float mValue = 0;
        bool mDraining = false;
        bool mDeploying = false;
        bool mAtPeak = false;
    };

    template <int Instrument>
    static bool SyncSlotAnim(RovuCrowdMeter& meter, DataNode& value, DataArray* path, int index, PropOp op);
    template <int Instrument>
    static bool SyncValue(RovuCrowdMeter& meter, DataNode& value, DataArray* path, int index, PropOp op);

    bool Deploying() const;
    bool Draining() const;
    float StartValue() const;
    void MoveIcon(int instrument, float peak);
    void MoveStack();
    void ShowPeakArrow(bool on);
    void OnShowWorstCase();
    void CrowdChanged() { SetCrowd(mCrowd); }
    bool Maxed() const { return mMaxed; }
    void SyncFields(Record& record, int revision);

    std::array<Slot, kInstruments> mSlots;
    ObjVector<ObjPtr<RndGroup>> mSlotAnims{this}; // an icon's place is its group's frame
    std::array<ObjPtr<CrowdMeterIcon>, kInstruments> mIcons;
    ObjPtrList<RndGroup> mPeakStack{this}; // by arrival
    float mPeakValue = 1;                  // once the stack has begun
    Message mIconsMoved{"icons_moved"};    // for the scene's type, which may keep them apart

    bool mDisabled = false;
    bool mMaxed = false;
    int mExcitement = 2;
    float mCrowd = 0.5f;
    std::vector<Yrn::Color> mLevelColors;
    TrackPanelInterface* mTrackPanel = nullptr;

    ObjPtr<EventTrigger> mEnergyDeploy{this}, mEnergyStop{this};
    ObjPtr<EventTrigger> mDisabledStart{this}, mDisabledStop{this};
    ObjPtr<EventTrigger> mShowPeakArrow{this}, mHidePeakArrow{this};
    ObjPtr<RndMat> mGauge{this};
    ObjPtr<RndMatAnim> mGaugeAnim{this};
};
