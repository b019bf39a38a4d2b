#pragma once
// A player's icon on the crowd meter, or beside the name in a duel: the instrument's sign, and how its player
// does. Its scene has a trigger for each thing that it can show.

#include "hud/Cues.h"
#include "render/Dir.h"
#include "track/TrackScenes.h"
#include "ui/UILabel.h"

class CrowdMeterIcon : public RndDir {
    OBJECT_CLASS(CrowdMeterIcon, "CrowdMeterIcon", RndDir);

public:
    void Reset();
    void SetIcon(const char* icon); // its first character
    void SetState(CrowdMeterState state);
    void SetGlowing(bool on);
    void ArrowShow(bool on);
    void Deploy();
    void StopDeploy();

    void SyncObjects() override;
    void Save(BinStream& stream) override;
    void PreLoad(BinStream& stream) override;

private:
    ObjPtr<EventTrigger> mResetTrig{this}, mArrowShow{this}, mArrowHide{this};
    ObjPtr<EventTrigger> mDeploy{this}, mStopDeploy{this};
    ObjPtr<EventTrigger> mFailed{this}, mFailing{this}, mNormal{this};
    ObjPtr<EventTrigger> mGlow{this}, mGlowStop{this};
    ObjPtr<UILabel> mLabel{this};
};
