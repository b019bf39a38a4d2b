#pragma once
// Shows what a set of the story has brought: triggers of its scene fire one after another. The band has its
// credits already; here they are counted up to what it owns, those of each thing as its trigger fires. The
// panel's script queues them:
//
//     {$this queue_trigger new_song 1.5 10}    fires "new_song.trig", counts 10 credits, waits 1.5 seconds
//     {$this start_triggers 0.5}
//
// It hears the number to show as "credits_updated". Whoever is in a hurry gets all six times as fast, as
// "new_song_fast.trig". After the last one the panel tells itself "refresh_helpbar".

#include "ui/UIPanel.h"

#include <deque>

class StoryMemorabilia;

class StoryChapterSetCompletePanel : public UIPanel {
    OBJECT_CLASS(StoryChapterSetCompletePanel, "StoryChapterSetCompletePanel", UIPanel);

public:
    void FinishLoad() override;
    void Poll() override;

private:
    struct SetCompleteTrigger {
        String mName;
        float mDelay = 0; // seconds until the next one
        int mCredits = 0;
    };

    void QueueTrigger(Symbol name, float delay, int credits) {
        mQueue.push_back({name.Str(), delay, credits});
    }
    void StartTriggers(float delay);
    void EnableFastUnlock();
    void TriggerUnlock(const SetCompleteTrigger& trigger);
    void ShowCredits();
    float GetNextTriggerTime(const SetCompleteTrigger& trigger) const;
    StoryMemorabilia* FindMemoFor(Symbol owner, const char* prefix) const;
    bool GetUnlockState(Symbol state, Symbol item) const;

    SetCompleteTrigger mCurrent;
    std::deque<SetCompleteTrigger> mQueue;
    float mNextTriggerTime = 0; // on the interface's clock; 0 while nothing runs
    bool mReady = false;        // all have fired
    bool mFast = false;
};
