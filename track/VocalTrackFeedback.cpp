// How the singers do: their tambourine notes, their pitch arrows, and the meters of the parts.
#include "track/VocalTrack.h"

#include "core/Interp.h"
#include "game/GameMode.h"
#include "render/MultiMesh.h"
#include "render/PropAnim.h"

#include <algorithm>

namespace {

// Writes a list of instances anew in the places of the former ones.
class InstanceWriter {
public:
    InstanceWriter(VocalTrackScene& scene, const char* name) : mMultiMesh(scene.Find<RndMultiMesh>(name)) {
        if (mMultiMesh) mNext = mMultiMesh->Instances().begin();
    }
    ~InstanceWriter() {
        if (mMultiMesh) mMultiMesh->Instances().erase(mNext, mMultiMesh->Instances().end());
    }
    void Add(const Transform& xfm) {
        if (!mMultiMesh) return;
        if (mNext == mMultiMesh->Instances().end())
            mMultiMesh->Instances().emplace_back(xfm);
        else
            mNext++->xfm = xfm;
    }

private:
    RndMultiMesh* mMultiMesh;
    RndMultiMesh::InstanceList::iterator mNext;
};

} // namespace

VocalHUDColor GetVocalHUDColor(Symbol color) {
    static const Symbol kColors[] = {"green", "yellow", "orange", "brown", "purple", "blue", "white"};
    const auto at = std::find(std::begin(kColors), std::end(kColors), color);
    return at == std::end(kColors) ? kVocalNoColor : VocalHUDColor(at - std::begin(kColors));
}

// They pass at the height of their target.
void VocalTrack::UpdateTambourineGems() {
    InstanceWriter pending(*mScene, "tambourine_gems.mm"), missed(*mScene, "tambourine_missed.mm");
    if (mPlayer->GetEnabledState() != kPlayerEnabled) return;
    if (mTambourine.ActiveGems().empty())
        if (auto* preview = mScene->Find<RndPropAnim>("tambourine_preview.anim")) preview->SetFrame(0, 1);
    auto* const scroller = mScene->Find<RndTransformable>("scroller.trans");
    RndDir* const smasher = mScene->TambourineSmasher();
    if (!scroller || !smasher) return;
    for (const TambourineGem& gem : mTambourine.ActiveGems()) {
        Transform xfm = smasher->WorldXfm();
        xfm.v.x = gem.mMs / mMsPerX + scroller->WorldXfm().v.x;
        if (gem.mState == kTambourinePending) pending.Add(xfm);
        if (gem.mState == kTambourineMissed) missed.Add(xfm);
    }
}

void VocalTrack::PollKaraoke(float songMs) {
    constexpr int kGoodRating = 4;
    if (!mRemoteBand) {
        std::bitset<kParts> used;
        for (int i = 0; i < mPlayer->NumSingers(); ++i)
            if (const int arrow = UpdatePitchArrow(songMs, *mPlayer->GetSinger(i)); arrow != -1)
                used.set(arrow);
        UpdateUnusedArrows(used);
    }
    float best = 0;
    for (int part = 0; part < kParts; ++part) {
        const float fraction = std::clamp(mPlayer->FramePhraseMeterFrac(part), 0.0f, 1.0f);
        mScene->SetPartPct(part, fraction, mPlayer->CalculatePhraseRating(fraction) >= kGoodRating);
        best = std::max(best, fraction);
    }
    mScene->SetStreakPct(best);
    if (mHud && !IsGameOver())
        mHud->SetStreak(mPlayer->GetCurrentStreak(), mPlayer->GetIndividualMultiplier(), 1, false);
}

// Each microphone has its arrow. In a duel somebody without one still sees the first, at half volume.
int VocalTrack::UpdatePitchArrow(float songMs, const Singer& singer) {
    static const Symbol kHeadToHead("h2h");
    const int mic = singer.GetMicClientID().mID;
    const bool duel = TheGameMode->InMode(kHeadToHead), halfVolume = duel && mic == -1;
    if (duel) mScene->SetIsolatedPart(halfVolume ? 1 : -1);
    const int index = halfVolume ? 0 : mic;
    SingerArrow* const arrow = index >= 0 && index < kParts ? mScene->GetPitchArrow(index) : nullptr;
    if (!arrow) return -1;
    ShowSinger(*arrow, singer, songMs, halfVolume ? 0.5f : 1);
    return index;
}

// Arrows without a singer fade.
void VocalTrack::UpdateUnusedArrows(std::bitset<kParts> used) {
    for (int i = 0; i < kParts; ++i) {
        SingerArrow* const arrow = used[i] ? nullptr : mScene->GetPitchArrow(i);
        if (!arrow) continue;
        arrow->SetFrameScore(0, kVocalNoColor, 0);
        arrow->SetVolume(0);
    }
}

void VocalTrack::ShowSinger(SingerArrow& arrow, const Singer& singer, float songMs, float loudness) {
    constexpr float kTiltASemitone = 5, kFullVolumeEnergy = 1.0f / 20;
    const bool enabled = mPlayer->GetEnabledState() == kPlayerEnabled;
    const VocalPart::FrameMatchType match = singer.GetFrameMatchType();
    const VocalPart* const part = mPlayer->GetVocalPart(singer.GetAssignedPart());
    const auto color = part ? VocalHUDColor(part->mHUDColor) : kVocalNoColor;
    const float heard = singer.GetFrameMicPitch(), wanted = singer.GetFrameTargetPitch();
    const bool sings = enabled && match == VocalPart::kSung && heard != 0 && wanted > 0;

    arrow.SetDeploying(mPlayer->IsDeployingRovuEnergy());
    if (sings) {
        arrow.SetSpotlight(GetView(songMs).InCommonPhrase(songMs));
        arrow.SetFrameScore(singer.GetFrameScore(), color, GetHarmonyScore(singer));
    } else if (enabled && match == VocalPart::kSpoken) {
        arrow.SetFrameScore(singer.GetFrameMicEnergy(), color, 0);
    } else {
        arrow.SetFrameScore(0, kVocalNoColor, 0);
    }
    arrow.SetPitched(match != VocalPart::kSpoken);
    if (heard != 0) MoveArrow(arrow, mScene->PitchToZ(heard, sings));
    arrow.SetTiltDegrees(sings ? kTiltASemitone * (wanted - heard) : 0);
    arrow.SetVolume(loudness * std::clamp(singer.GetFrameMicEnergy() / kFullVolumeEnergy, 0.0f, 1.0f));
    arrow.SetGhostFade(0);
    arrow.SetSplit(false);
    if (mPlayer->Freestyling())
        if (auto* feedback = mScene->TryFind<RndPropAnim>("vocal_feedback.anim"))
            feedback->SetFrame(singer.GetFrameMicEnergy(), 1);
}

// It glides to another note and jumps to another octave.
void VocalTrack::MoveArrow(SingerArrow& arrow, float z) const {
    constexpr float kJump = 0.9f;
    const Vector3& place = arrow.LocalXfm().v;
    if (std::abs(z - place.z) <= kJump) z = Interp(z, place.z, mScene->mArrowSmoothing);
    arrow.SetLocalPos({mScene->mNowBar, place.y, z});
}

// How well others sing the other parts, as far as this singer does well.
float VocalTrack::GetHarmonyScore(const Singer& singer) const {
    const float own = singer.GetFrameScore();
    float score = 0;
    for (int i = 0; own > 0 && i < mPlayer->NumVocalParts(); ++i) {
        const Singer* const other =
            i == singer.GetAssignedPart() ? nullptr : mPlayer->GetVocalPart(i)->GetBestSingerCandidate();
        if (other) score += std::clamp(1.2f * own * own * other->GetFrameScore(), 0.0f, 1.0f);
    }
    return score;
}
