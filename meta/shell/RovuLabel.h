#pragma once
// The game's label. A change of its text can play a pair of animations, and a number can count up to its
// value:
//
//     {score.lbl start_count 0 125300 1500 points_format}
//
// which sends "count_done" to the interface when it arrives. Labels that menus make under this class's name
// are V6Labels, which also know the game's objects.

#include "core/Msg.h"
#include "ui/UILabel.h"
#include "ui/UITransitionHandler.h"

#include <optional>

class RovuLabel : public UILabel, public UITransitionHandler {
    OBJECT_CLASS(RovuLabel, "RovuLabel", UITransitionHandler, UILabel);

public:
    static void Init();
    RovuLabel() : UITransitionHandler(this) {}

    // Shown once the animation that hides the old text has played.
    void SetDisplayText(const char* text, bool clearToken) override;

    // The token's format gets the number in groups of three.
    virtual void Count(int from, int to, float durationMs, Symbol token);
    virtual void FinishCount(); // at once, and without a message

    void Poll() override;
    bool IsEmptyValue() const override { return *DisplayText() == '\0'; }
    void FinishValueChange() override;

    void SyncRecord(Record& record) override;
    void Copy(const Yrn::Object* from, CopyType type) override;

private:
    struct Counting {
        int mFrom, mTo;
        double mBegin, mEnd; // in milliseconds of the interface's time
        Symbol mToken;
    };

    void PollCount();
    void ShowCount(int value, Symbol token);
    void LoadOld(Record& record, int revision);
    void LoadOldest(Record& record, int revision);

    std::optional<Counting> mCount;
    String mPendingText; // waits for the animation
    bool mPendingClearsToken = false;
};

// A label has counted to its end.
struct RovuLabelCountDoneMsg : Message {
    explicit RovuLabelCountDoneMsg(RovuLabel* label);
    static Symbol Type();
};

// What old records of labels and buttons hold about the text's colours, which nobody needs any more.
void SkipInts(Record& record, int count);
void SkipOldTextComponent(Record& record);
