#include "Hands.h"

#include "beatmatch/BeatMatchController.h"
#include "beatmatch/TimeConversion.h"
#include "platform/PadSources.h"

#include <algorithm>

namespace {

constexpr JoypadButton kFrets[kNumLanes] = {kPadSouth, kPadEast, kPadNorth, kPadWest, kPadL1};
constexpr JoypadButton kDrums[kNumLanes] = {kPadL1, kPadEast, kPadNorth, kPadWest, kPadSouth};
constexpr float kTapMs = 30;

} // namespace

Hands::Hands(const Player& player, const Skill& skill, float fromMs)
    : mPlayer(player), mSkill(skill), mPad(player.GetUser()->GetPad()), mRandom(mPad + 1) {
    const GameGemList& gems = TheSongDB->GetGemList(player.GetTrackNum());
    int first = 0;
    while (first < gems.NumGems() && gems.TimeAt(first) < fromMs) ++first;
    if (player.GetTrackType() == kTrackDrum)
        PlanDrums(gems, first);
    else
        PlanStrings(gems, first);
    PlanCoda();
    std::stable_sort(mPlan.begin(), mPlan.end(),
                     [](const Press& a, const Press& b) { return a.mMs < b.mMs; });
}

Hands::~Hands() {
    for (int button = 0; button < kPadNumButtons; ++button)
        while (PadsHeld(mPad) >> button & 1) PadsSetButton(mPad, JoypadButton(button), false);
}

void Hands::Frame(float songMs) {
    constexpr float kFrameMs = 1000.0f / 60;
    for (; !mPlan.empty() && mPlan.front().mMs <= songMs + kFrameMs; mPlan.pop_front())
        PadsSetButton(mPad, mPlan.front().mButton, mPlan.front().mDown);
    if (!mSkill.mDeploys || !mPlayer.CanDeployStarPower()) return;
    // A drummer deploys by rolling through a fill, up to its crash.
    const bool drums = mPlayer.GetTrackType() == kTrackDrum;
    if (drums && !(InFill(songMs - 150) && InFill(songMs + 300) && mRandom() % 6 == 0)) return;
    for (bool down : {true, false}) PadsSetButton(mPad, drums ? kDrums[1] : kPadSelect, down);
}

bool Hands::InFill(float ms) const {
    return TheSongDB->GetFillInfo(mPlayer.GetTrackNum(), 0)->FillAt(int(MsToTick(ms)), false);
}

// ---- Chance

float Hands::Random(float low, float high) { return low + (high - low) * float(mRandom() % 1000) / 1000; }

float Hands::When(float ms) {
    const float half = mSkill.mSpreadMs / 2;
    const float first = Random(-half, half);
    return ms + first + Random(-half, half);
}

Hands::Slip Hands::NextSlip() { return Random(0, 1) < mSkill.mSlips ? Slip(1 + mRandom() % 3) : kNone; }

// ---- Movements

void Hands::Tap(float ms, JoypadButton button) {
    mPlan.push_back({ms, button, true});
    mPlan.push_back({ms + kTapMs, button, false});
}

// Fingers come down before others are lifted.
void Hands::Finger(float ms, int lanes) {
    for (bool down : {true, false})
        for (int lane = 0; lane < kNumLanes; ++lane)
            if ((down ? lanes & ~mFrets : mFrets & ~lanes) >> lane & 1)
                mPlan.push_back({ms, kFrets[lane], down});
    mFrets = lanes;
}

void Hands::Strum(float ms) { Tap(ms, (mUpstroke = !mUpstroke) ? kPadUp : kPadDown); }

// ---- Parts

// The fingers move just before the strum, and for a hammer-on in its place. After a slip every gem is
// strummed.
void Hands::PlanStrings(const GameGemList& gems, int first) {
    constexpr float kAheadMs = 25, kTwiceMs = 120;
    float last = 0;
    bool steady = false;
    for (int i = first; i < gems.NumGems(); ++i) {
        const GameGem& gem = gems.GetGem(i);
        const float ms = std::max(When(gem.mMs), last + 1);
        const Slip slip = NextSlip();
        const bool hammer = gem.mNoStrum && steady;
        steady = slip == kNone;
        if (slip == kLeftOut) continue;
        const int lanes = slip != kWrongLane ? gem.mSlots : gem.mSlots == 1 ? 2 : 1;
        Finger(hammer ? ms : std::max(ms - kAheadMs, last + 1), lanes);
        if (!hammer) Strum(ms);
        if (slip == kTwice) Strum(ms + kTwiceMs);
        last = ms;
    }
}

void Hands::PlanDrums(const GameGemList& gems, int first) {
    constexpr float kTwiceMs = 60;
    for (int i = first; i < gems.NumGems(); ++i) {
        const GameGem& gem = gems.GetGem(i);
        const float ms = When(gem.mMs);
        const Slip slip = NextSlip();
        const JoypadButton drum = kDrums[slip == kWrongLane ? gem.GetSlot() % 4 + 1 : gem.GetSlot()];
        if (slip != kLeftOut) Tap(ms, drum);
        if (slip == kTwice) Tap(ms + kTwiceMs, drum);
    }
}

// Thrashing about in the free part of the big ending, and stopping in time.
void Hands::PlanCoda() {
    constexpr float kEveryMs = 125, kMarginMs = 250;
    Extent coda;
    if (!mPlayer.GetCodaFreestyleExtents(coda)) return;
    const float end = TickToMs(float(coda.end)) - kMarginMs;
    for (float ms = TickToMs(float(coda.start)) + kMarginMs; ms < end; ms += kEveryMs) {
        if (mPlayer.GetTrackType() == kTrackDrum)
            Tap(ms, kDrums[mRandom() % kNumLanes]);
        else
            Strum(ms);
    }
}
