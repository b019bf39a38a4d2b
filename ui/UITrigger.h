#pragma once
// A trigger of a panel's scene: it plays on the interface's clock, and may hold up the change of screens
// until its animations have ended.

#include "render/EventTrigger.h"

class UITrigger : public EventTrigger {
    OBJECT_CLASS(UITrigger, "UITrigger", EventTrigger);

public:
    void Enter(); // with its scene
    void Trigger() override;
    bool IsBlocking() const;
    bool IsDone() const;
    void CheckAnims() override;

    // Its animations without it
    void StopAnimations();
    void SetAnimsToStartFrame();
    void PlayStartOfAnims(); // a hair's breadth, so that they settle there
    void PlayEndOfAnims();

    DataArray* SupportedEvents() override;
    void SyncRecord(Record& record) override;
    void Copy(const Yrn::Object* from, CopyType type) override;

private:
    float EndTime() const;                    // 0 for nothing
    static float Duration(const Anim& entry); // seconds
    static float StartFrame(const Anim& entry);
    static float EndFrame(const Anim& entry);
    void LoadOldRecord(Record& record);

    bool mBlockTransition = false;
    float mStartTime = 0; // of the scene
    float mEndTime = 0;   // of what it set off last
};
