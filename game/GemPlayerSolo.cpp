// The instrument player's solos: marked phrases whose gems pay a bonus by how many of them were hit.
#include "beatmatch/TimeConversion.h"
#include "core/TempoMap.h"
#include "game/GameConfig.h"
#include "game/GameMode.h"
#include "game/GemPlayer.h"
#include "game/RovuPerformer.h"
#include "game/Ruza.h"

namespace {

// The solo at the tick; in practice, what of it lies in the practised sections.
bool GetSoloExtents(int track, int tick, Extent& solo) {
    if (!TheSongDB->GetPhraseExtents(kSoloPhrase, track, tick, solo)) return false;
    if (!TheGameMode->Has("has_song_sections")) return true;
    const Extent practised = TheGameConfig->GetPracticeBoundsTick();
    solo = {std::max(solo.start, practised.start), std::min(solo.end, practised.end)};
    return solo.start <= tick && tick < solo.end;
}

} // namespace

void GemPlayer::CheckSolo(float now) {
    if (!mBehavior.mHasSolos) return;
    Extent solo;
    const bool inSolo = GetSoloExtents(GetTrackNum(), WholeTick(MsToTick(now)), solo);
    if (inSolo == (mSolo.mStartTick != -1)) return;
    if (inSolo) {
        if (!IsEnabled())
            mSolo.mLost = true;
        else if (!IsNet() && !mSolo.mStarted)
            StartSolo();
        mSolo.mStarted = true;
        mSolo.mStartTick = solo.start;
    } else if (mSolo.mComplete || mSolo.mLost) { // the last gem may still be judged after the solo's end
        mSolo.mLost ? mStats.UpdateBestSolo(0) : SoloEnd();
        mSolo = {};
    }
}

bool GemPlayer::GetSoloData(int tick, SoloData& data) {
    data = {};
    Extent solo;
    if (!GetSoloExtents(GetTrackNum(), tick, solo)) return false;
    mSolo.mComplete = true;
    const GameGemList& gems = TheSongDB->GetGemList(GetTrackNum());
    GameGemInfoList* infos = TheSongDB->GetGemInfos(GetTrackNum(), GetUserGuid());
    const bool separate = TheGameMode->Has("separate_parts");
    int hits = 0;
    for (int i = std::max(gems.ClosestMarkerIdxAtOrAfterTick(solo.start), 0);
         i < gems.NumGems() && gems.GetGem(i).mTick < solo.end; ++i) {
        if (separate && !gems.GetGem(i).PlayableBy(GetSlot())) continue;
        if (!mGems.GetEncountered(i)) mSolo.mComplete = false;
        ++data.mCount;
        hits += (infos && infos->GetGemInfo(i)) || mGems.GetIgnored(i);
    }
    if (data.mCount) data.mPercent = 100 * static_cast<float>(hits) / static_cast<float>(data.mCount);
    return true;
}

void GemPlayer::HandleSoloGem(int gem, bool hit, bool noStrum) {
    if (!mBehavior.mHasSolos || IsNet() || gem == -1 ||
        !TheSongDB->IsInPhrase(kSoloPhrase, GetTrackNum(), gem))
        return;
    SoloData data;
    GetSoloData(Gem(gem).mTick, data);
    if (mSolo.mLost) return;
    if (!mSolo.mStarted) {
        if (data.mPercent == 0 || mSolo.mComplete) return;
        StartSolo();
    }
    if (!hit) return;
    mSolo.mNoStrum = mSolo.mNoStrum && noStrum;
    const int percent = static_cast<int>(data.mPercent);
    Hud().SoloHit(percent);
    RunHook("send_solo_hit", percent);
}

void GemPlayer::StartSolo() {
    LocalSoloStart();
    RunHook("send_solo_start");
}

void GemPlayer::LocalSoloStart() {
    if (GetEnabledState() == kPlayerDisconnected || mBand->MainPerformer()->IsGameOverReported()) return;
    mSolo.mStarted = mSolo.mNoStrum = true;
    mSolo.mComplete = false;
    Hud().SoloStart();
}

void GemPlayer::SoloEnd() {
    if (IsNet()) return;
    SoloData data;
    GetSoloData(mSolo.mStartTick, data);
    const int percent = static_cast<int>(data.mPercent);
    LocalSoloEnd(percent, data.mCount);
    RunHook("send_solo_end", percent, data.mCount);
}

void GemPlayer::LocalSoloEnd(int percent, int count) {
    if (!TheGameMode->Has("has_track")) return;
    int pointsPerGem = 0;
    Symbol award;
    TheScoring->GetSoloAward(percent, "guitar", pointsPerGem, award);
    const int bonus = pointsPerGem * count;
    TheTrackPanel->SoloEnd(Hud(), bonus, award);
    AddBonusPoints(bonus);
    mStats.UpdateBestSolo(percent);
    mStats.mPerfectSoloWithSoloButtons |= percent == 100 && mSolo.mNoStrum;
    mStats.mSoloWithoutSoloButtons |= !mSolo.mNoStrum;
    mSolo.mStarted = mSolo.mComplete = mSolo.mNoStrum = false;
}
