#pragma once
// The game's list. The row that has the selection moves as a transform animation says, then pulses as another
// one does, and moves back when the selection goes on. The list only reads these animations, at each row's
// own frame.

#include "render/TransAnim.h"
#include "ui/UIList.h"

#include <map>

class RovuList : public UIList {
    OBJECT_CLASS(RovuList, "RovuList", UIList);

public:
    static void Init();
    RovuList();

    void Enter() override;
    void AdjustTrans(Transform& xfm, const UIListElementDrawState& row) override;

    void SyncRecord(Record& record) override;
    void Copy(const Yrn::Object* from, CopyType type) override;

private:
    enum AnimState { kUnfocused, kFocusing, kFocused, kUnfocusing };
    struct Row {
        AnimState mState = kUnfocused;
        float mStart = 0; // when the current animation would have begun at its first frame
        float mFrame = 0;
    };

    void StartAnim(Row& row, AnimState state);
    RndTransAnim* UpdateAnim(Row& row);
    void UpdatePulse(Row& row, float now);

    std::map<int, Row> mRows; // by place on screen
    ObjPtr<RndTransAnim> mFocusAnim{this}, mPulseAnim{this};
};
