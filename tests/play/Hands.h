#pragma once
// Somebody at a pad who plays a player's part as people do: a little early or late, and now and then wrong.
// The same hands play the same way every time.

#include "game/Player.h"
#include "platform/Pads.h"

#include <deque>
#include <random>

struct Skill {
    float mSpreadMs = 0; // either way, and mostly less
    float mSlips = 0;    // the share of gems that are left out, played on a wrong lane, or played twice
    bool mDeploys = true;
};

class Hands {
public:
    Hands(const Player& player, const Skill& skill, float fromMs = 0); // earlier gems are let pass
    ~Hands();                                                          // lets go of everything

    void Frame(float songMs); // before each frame: what happened since the last one

private:
    enum Slip { kNone, kLeftOut, kWrongLane, kTwice };
    struct Press {
        float mMs;
        JoypadButton mButton;
        bool mDown;
    };

    bool InFill(float ms) const;
    float Random(float low, float high);
    float When(float ms);
    Slip NextSlip();
    void Tap(float ms, JoypadButton button);
    void Finger(float ms, int lanes);
    void Strum(float ms);
    void PlanStrings(const GameGemList& gems, int first);
    void PlanDrums(const GameGemList& gems, int first);
    void PlanCoda();

    const Player& mPlayer;
    const Skill mSkill;
    const int mPad;
    std::mt19937 mRandom;
    std::deque<Press> mPlan;
    int mFrets = 0; // while planning
    bool mUpstroke = false;
};
