#include "game/Tambourine.h"

#include "beatmatch/TimeConversion.h"
#include "core/TempoMap.h"
#include "game/GameMode.h"
#include "game/VocalPlayer.h"
#include "synth/Synth.h"

#include <algorithm>

namespace {

constexpr float kSilent = -96;
constexpr int kMissesToHelp = 8;

// The gems from the tick on, up to another.
int CountGems(const std::vector<int>& gems, int start, int end) {
    return static_cast<int>(std::lower_bound(gems.begin(), gems.end(), end) -
                            std::lower_bound(gems.begin(), gems.end(), start));
}

} // namespace

Tambourine::Tambourine(VocalPlayer& player)
    : mPlayer(player), mDropThreshold(ScoringBlock("vocals").FindFloat("tambourine_energy_drop_threshold")),
      mRiseThreshold(ScoringBlock("vocals").FindFloat("tambourine_energy_rise_threshold")),
      mWindowTicks(ScoringBlock("vocals").FindInt("tambourine_window_ticks")),
      mOffsetMs(ScoringBlock("vocals").FindInt("tambourine_ms_offset_usb")),
      mPoints(ScoringBlock("vocals").FindFloat("tambourine_points")) {}

void Tambourine::PostLoad() {
    ComputeTambourinePoints();
    if (const VocalPart* lead = mPlayer.GetVocalPart(0); lead && TheGameMode->Has("separate_parts"))
        lead->Notes().GetPlayerTambourineGems(mPlayer.GetSlot(), mOwnGems);
    Silence();
}

const std::vector<int>& Tambourine::Gems() const {
    static const std::vector<int> sNone;
    if (!mOwnGems.empty()) return mOwnGems;
    const VocalPart* lead = mPlayer.GetVocalPart(0);
    return lead ? lead->Notes().TambourineGems() : sNone;
}

void Tambourine::ComputeTambourinePoints() {
    const VocalPart* lead = mPlayer.GetVocalPart(0);
    if (!lead) return;
    int award = 0;
    Symbol name;
    TheScoring->GetSoloAward(100, "tambourine", award, name);
    const bool separate = TheGameMode->Has("separate_parts");
    for (const VocalPhrase& phrase : lead->Notes().Phrases())
        if (phrase.mTambourine && (!separate || phrase.PlayableBy(mPlayer.GetSlot())))
            mSoloPoints += award * CountGems(Gems(), phrase.mTick, phrase.EndTick());
}

void Tambourine::Reset() {
    mMissesInARow = 0;
    mNext = 0;
    SetTambourine(false);
    mSucceeding = true;
}

void Tambourine::Silence() { mFader.SetVal(kSilent); }

// ---- Sections

void Tambourine::SetTambourine(bool on) {
    if (on == InSection()) return;
    if (!on) {
        if (!mPlayer.IsNet()) {
            const int percent = TambourinePercentage();
            LocalTambourineSoloEnd(percent, mSectionGems);
            mPlayer.HandleType(Message("send_solo_end", percent, mSectionGems));
        }
        return LeaveSection();
    }
    const VocalPart& lead = *mPlayer.GetVocalPart(0);
    const int start = lead.CurrentPhrase()->mTick;
    const std::vector<int>& gems = Gems();
    mNext = std::max(mNext,
                     static_cast<size_t>(std::lower_bound(gems.begin(), gems.end(), start) - gems.begin()));
    mSectionGems = CountGems(gems, start, start + lead.CalculateRemainingTambourineTicks());
    mSectionEnd = mNext + mSectionGems;
    if (mSectionGems == 0) return;
    mPlayer.Hud().SetTambourine(true);
    mPlayer.Hud().SoloStart();
}

void Tambourine::LeaveSection() {
    if (!InSection()) return;
    mSectionGems = mSectionHits = 0;
    mPlayer.PopupHelp("tambourine", false);
    mPlayer.Hud().SetTambourine(false);
}

int Tambourine::TambourinePercentage() const { return mSectionGems ? 100 * mSectionHits / mSectionGems : 0; }

// The result may come from another machine before the section is over at this one, which ends it in its time.
void Tambourine::LocalTambourineSoloEnd(int percent, int gems) {
    int pointsPerGem = 0;
    Symbol award;
    TheScoring->GetSoloAward(percent, "tambourine", pointsPerGem, award);
    const int bonus = pointsPerGem * gems;
    mPlayer.AddBonusPoints(bonus);
    TheTrackPanel->SoloEnd(mPlayer.Hud(), bonus, award);
}

// ---- Strikes

void Tambourine::PollTambourine(float now, float energy) {
    if (!HasGemsLeft()) return;
    if (mPlayer.IsNet())
        CheckRemoteTambourine(now);
    else
        CheckTambourine(now, energy);
}

void Tambourine::CheckTambourine(float now, float energy) {
    const std::vector<int>& gems = Gems();
    const int tick = WholeTick(MsToTick(now - static_cast<float>(mOffsetMs)));
    if (IsStrike(energy)) TambourineSwing(tick);
    if (!HasGemsLeft()) return;
    if (tick - gems[mNext] > mWindowTicks) {
        TambourineFail(static_cast<int>(mNext++), false);
        if (CanPlay() && ++mMissesInARow == kMissesToHelp) mPlayer.PopupHelp("tambourine", true);
    } else if (tick > gems[mNext] && mPlayer.IsAutoplay() && CanPlay()) {
        TambourineSucceed(static_cast<int>(mNext++));
    }
}

bool Tambourine::IsStrike(float energy) {
    if (mHigh) {
        mPeak = std::max(mPeak, energy);
        if (energy < mPeak - mDropThreshold) {
            mHigh = false;
            mTrough = energy;
        }
        return false;
    }
    mTrough = std::min(mTrough, energy);
    if (energy <= mTrough + mRiseThreshold) return false;
    mHigh = true;
    mPeak = energy;
    return true;
}

bool Tambourine::CanPlay() const { return mPlayer.GetEnabledState() == kPlayerEnabled; }

void Tambourine::TambourineSwing(int tick) {
    if (!HasGemsLeft() || !CanPlay()) return;
    EndMisses();
    const int late = tick - Gems()[mNext];
    if (late < -mWindowTicks) return TambourineFail(-1, true);
    const int gem = static_cast<int>(mNext++);
    if (late > mWindowTicks)
        TambourineFail(gem, true);
    else
        TambourineSucceed(gem);
}

void Tambourine::EndMisses() {
    if (mMissesInARow >= kMissesToHelp) mPlayer.PopupHelp("tambourine", false);
    mMissesInARow = 0;
}

void Tambourine::TambourineSucceed(int gem) {
    mFader.SetVal(0);
    mPlayer.GetTrackDisplay().HitTambourineGem(gem);
    mPlayer.AddPoints(mPoints, true, false, true);
    mSucceeding = true;
    ++mSectionHits;
    mPlayer.Hud().SoloHit(TambourinePercentage());
    SendSucceeding();
    mPlayer.Offer(Message("tambourine_hit"));
    EndMisses();
    mPlayer.GetStats().mTambourineSucceeded = true;
}

void Tambourine::TambourineFail(int gem, bool swung) {
    Silence();
    if (gem != -1) mPlayer.GetTrackDisplay().MissTambourineGem(gem, swung);
    mSucceeding = false;
    SendSucceeding();
    mPlayer.Offer(Message("tambourine_miss"));
    mPlayer.GetStats().mTambourineFailed = true;
}

// ---- Other machines

void Tambourine::SendSucceeding() {
    mPlayer.HandleType(Message("send_tambourine_succeeding", mSucceeding, TambourinePercentage()));
}

void Tambourine::OnRemoteTambourineSucceeding(bool succeeding, int percent) {
    mSucceeding = succeeding;
    if (succeeding) mPlayer.Hud().SoloHit(std::clamp(percent, 0, 100));
}

void Tambourine::OnRemoteSoloEnd(int percent, int gems) {
    LocalTambourineSoloEnd(std::clamp(percent, 0, 100), std::clamp(gems, 0, static_cast<int>(Gems().size())));
}

void Tambourine::CheckRemoteTambourine(float now) {
    if (WholeTick(MsToTick(now)) <= Gems()[mNext]) return;
    mFader.SetVal(mSucceeding ? 0 : kSilent);
    ++mNext;
}

// ---- Sound: the song's tambourine, audible while the player keeps it going

void Tambourine::OnPlayTambourine(Symbol event) {
    mSound.reset();
    const char* name = event == "tambourine_gem" ? "percussion.cue" : "percussion1.cue";
    const Sequence* cue = TheSynth ? TheSynth->TryFind<Sequence>(name) : nullptr;
    if (!cue) return;
    Yrn::Object* copy = Yrn::Object::NewObject(cue->ClassName());
    mSound.reset(dynamic_cast<Sequence*>(copy));
    if (!mSound) return delete copy;
    mSound->Copy(cue, Yrn::Object::kCopyShared);
    mSound->Faders().Add(&mFader);
    mSound->Play(0, 0, 0);
}
