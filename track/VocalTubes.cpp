#include "track/VocalTubes.h"

#include "beatmatch/TimeConversion.h"
#include "game/SongDB.h"
#include "render/Group.h"

#include <algorithm>

namespace {

constexpr int kMiddleC = 60; // the height of notes counts from here
constexpr float kMinPointGap = 0.01f;
constexpr float kCapRoom = 0.75f; // that the round ends of a tube take of its note, in half widths

} // namespace

VocalTubes::VocalTubes() = default;
VocalTubes::~VocalTubes() = default;

// ---- Plates

template <class F> void VocalTubes::ForNotePlates(F function) {
    for (auto* layer : {&mBack, &mFront, &mGlow, &mPhoneme})
        for (Plates& plates : *layer) function(plates);
    function(mSpotlight);
}

TubePlate* VocalTubes::Current(Plates& plates) {
    const auto open =
        std::find_if(plates.begin(), plates.end(), [](const auto& plate) { return !plate->Baked(); });
    if (open != plates.end()) return open->get();
    return plates.emplace_back(std::make_unique<TubePlate>()).get();
}

void VocalTubes::Clear() {
    ForNotePlates([](Plates& plates) { plates.clear(); });
    mLeadDeploy.clear();
    mHarmonyDeploy.clear();
    mCursors.fill(0);
}

void VocalTubes::ResetNotes() {
    ForNotePlates([](Plates& plates) {
        for (const auto& plate : plates) plate->Reset();
    });
    mCursors.fill(0);
}

void VocalTubes::Poll(const VocalTrackScene& scene, float songMs) {
    ForNotePlates([&](Plates& plates) { Poll(plates, scene, songMs); });
    Poll(mLeadDeploy, scene, songMs);
    Poll(mHarmonyDeploy, scene, songMs);
}

// The plates run from the oldest to spare ones.
void VocalTubes::Poll(Plates& plates, const VocalTrackScene& scene, float songMs) {
    while (!plates.empty() && !plates.front()->Empty() &&
           (plates.front()->CurrentEndX() < scene.mTrackLeft || plates.front()->DeployEnd() < songMs)) {
        plates.front()->Reset();
        std::rotate(plates.begin(), plates.begin() + 1, plates.end());
    }
    for (const auto& plate : plates) {
        if (plate->Empty() || plate->CurrentStartX() > scene.mTrackRight) break;
        plate->Bake();
        plate->SetShowing(plate->CurrentEndX() >= scene.mTrackLeft);
        if (plate->Deploying()) plate->PollDeploy(songMs);
    }
}

// ---- Notes

void VocalTubes::BuildNotes(const VocalView& view) {
    const int parts = std::min(view.player.NumVocalParts(), kParts);
    for (int part = 0; part < parts && VocalView::Notes(part); ++part) BuildPart(view, part);
}

void VocalTubes::BuildPart(const VocalView& view, int part) {
    const std::vector<VocalNote>& notes = VocalView::Notes(part)->Notes();
    const int count = static_cast<int>(notes.size());
    int& cursor = mCursors[part];
    const float firstMs = std::max(view.pastMs, view.sectionStart);
    while (cursor < count && notes[cursor].EndMs() < firstMs) ++cursor;
    while (cursor < count && notes[cursor].mMs <= view.endMs) {
        if (!view.IsSungHere(notes[cursor])) {
            ++cursor;
            continue;
        }
        const int end = GroupEnd(view, notes, cursor);
        BuildTube(view, part, &notes[cursor], end - cursor);
        cursor = end;
    }
}

// Sung notes that follow one another without a gap or a leap make one tube.
int VocalTubes::GroupEnd(const VocalView& view, const std::vector<VocalNote>& notes, int first) const {
    int end = first + 1;
    while (end < static_cast<int>(notes.size())) {
        const VocalNote &before = notes[end - 1], &next = notes[end];
        if (before.mUnpitched || next.mUnpitched || next.mTick != before.EndTick() ||
            next.mStartPitch != before.mEndPitch || !view.IsSungHere(next))
            break;
        ++end;
    }
    return end;
}

void VocalTubes::BuildTube(const VocalView& view, int part, const VocalNote* notes, int count) {
    VocalTrackScene& scene = view.scene;
    const bool spoken = notes[0].mUnpitched;
    const float semitone = scene.mPitchWindowHeight / std::max(scene.mLastMax - scene.mLastMin, 1.0f);
    const float width = spoken ? scene.mPitchWindowHeight / 2 : semitone;
    const auto height = [&](int pitch) {
        return spoken ? (scene.mPitchTop + scene.mPitchBottom) / 2 : (pitch - kMiddleC) * semitone;
    };
    const auto layer = [&](TubeLayer kind, Plates& plates) {
        mTube.SetLayer(kind, {Current(plates), scene.TubeMat(kind, part), scene.TubeGroup(kind, part)});
    };

    scene.UpdateTubeStyle();
    mTube.Start(spoken ? NoteTube::kPhoneme : NoteTube::kSung, count + 1);
    if (spoken) {
        layer(kTubePhoneme, mPhoneme[part]);
    } else {
        layer(kTubeBack, mBack[part]);
        layer(kTubeFront, mFront[part]);
        layer(kTubeGlow, mGlow[part]);
        layer(kTubeSpotlight, mSpotlight);
    }
    mTube.SetSpotlight(view.InCommonPhrase(notes[0].mMs));
    mTube.SetWidth(width);
    mTube.SetXOffset(view.X(notes[0].mMs));

    const float cap = spoken ? 0 : kCapRoom * width;
    float ms = 0, x = cap;
    for (int i = 0; i < count; ++i) {
        mTube.SetPointPos(i, x, height(notes[i].mStartPitch));
        ms += notes[i].mDurationMs;
        x = std::max(view.X(ms) - (i + 1 == count ? cap : 0), x + kMinPointGap);
    }
    mTube.SetPointPos(count, x, height(notes[count - 1].mEndPitch));
    mTube.Draw(scene.mGlowSize);
}

// ---- Deploying

void VocalTubes::StartDeploy(VocalTrackScene& scene, const Deploy& deploy) {
    const float z = deploy.mLead ? (scene.mPitchBottom + scene.mTrackBottom) / 2
                                 : (scene.mPitchTop + scene.mTrackTop) / 2;
    Plates& plates = deploy.mLead ? mLeadDeploy : mHarmonyDeploy;
    mTube.Start(NoteTube::kStrip, 2);
    mTube.SetLayer(kTubeBack, {Current(plates), scene.DeployMat(deploy.mLead), deploy.mGroup});
    mTube.SetWidth((deploy.mLead ? scene.mLeadLyricHeight : scene.mHarmonyLyricHeight) / 2);
    mTube.SetXOffset(deploy.mStartX);
    mTube.SetPointPos(0, 0, z);
    mTube.SetPointPos(1, deploy.mEndX - deploy.mStartX, z);
    mTube.Draw(0);
}

void VocalTubes::BuildDeploy(VocalTrackScene& scene, const Deploy& deploy) {
    if (deploy.mEndX <= deploy.mStartX) return; // words fill it
    StartDeploy(scene, deploy);
    mTube.BakePlates();
}

void VocalTubes::BuildDeploy(VocalTrackScene& scene, const Deploy& deploy,
                             const std::pair<float, float>& timeMs) {
    StartDeploy(scene, deploy);
    mTube.SetDeployTiming(timeMs.first, timeMs.second);
    mTube.BakePlates();
}
