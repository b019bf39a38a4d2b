#include "beatmatch/GameGem.h"

#include "beatmatch/BeatMatchUtl.h"
#include "core/TempoMap.h"

#include <bit>

static uint16_t Length(float ms) { return static_cast<uint16_t>(WholeTick(ms)); }

GameGem::GameGem(const MultiGemInfo& info)
    : mMs(info.mMs), mTick(info.mTick), mDurationMs(Length(info.mDurationMs)),
      mDurationTicks(static_cast<uint16_t>(info.mDurationTicks)), mSlots(static_cast<uint8_t>(info.mSlots)),
      mNoStrum(info.mStrumMode == kForcedHammerOn), mIgnoreDuration(info.mIgnoreDuration),
      mPlayers(static_cast<uint8_t>(info.mPlayers)) {}

int GameGem::GetSlot() const { return mSlots ? std::countr_zero(mSlots) : -1; }
int GameGem::NumSlots() const { return GemNumSlots(mSlots); }
bool GameGem::HasSlot(int slot) const { return ::HasSlot(mSlots, slot); }
bool GameGem::PlayableBy(int playerSlot) const {
    return !(mPlayers & kOff) && GemPlayableBy(mPlayers, playerSlot);
}

void GameGem::Flip() {
    constexpr uint8_t kLane1 = 1 << 1, kLane2 = 1 << 2;
    if (mSlots == kLane1 || mSlots == kLane2) mSlots ^= kLane1 | kLane2;
}

void GameGem::RecalculateTimes(const TempoMap& tempoMap) {
    mMs = tempoMap.TickToTime(static_cast<float>(mTick));
    mDurationMs = Length(tempoMap.TickToTime(static_cast<float>(mTick + mDurationTicks)) - mMs);
}

void GameGem::CopyGem(const GameGem* source, int tickOffset) {
    mTick = source->mTick + tickOffset;
    mDurationTicks = source->mDurationTicks;
    mSlots = source->mSlots;
    mNoStrum = source->mNoStrum;
    mIgnoreDuration = source->mIgnoreDuration;
}
