#pragma once
// One microphone: whose place it stands for, whether it is there, and how loud it is. It shows what it is
// told (meta/shell/MicInputPanel.h).

#include "ui/UIComponent.h"

#include <vector>

class EventTrigger;
class RndAnimatable;
class RndGroup;

class MicInputArrow : public UIComponent {
    OBJECT_CLASS(MicInputArrow, "MicInputArrow", UIComponent);

public:
    static void Init();

    void SetMicLevel(float level) { mLevel = level; } // the frame of an animation
    void SetMicConnected(bool connected);

    void Update() override;
    void DrawShowing() override;
    void CopyMembers(const UIComponent* from, CopyType type) override;
    void SyncRecord(Record& record) override;

private:
    int mArrowNum = 0;
    float mLevel = 0;
    bool mConnected = false;

    // Of the look, one for each microphone
    std::vector<RndGroup*> mArrowGroups;
    std::vector<EventTrigger*> mConnectTriggers, mDisconnectTriggers;
    RndAnimatable *mLevelAnim = nullptr, *mConnectedAnim = nullptr;
};
