#include "track/VocalTubes.h"

#include "core/Debug.h"
#include "core/MakeString.h"
#include "game/SongDB.h"
#include "render/Group.h"

#include <algorithm>

namespace {

constexpr size_t kFirstPlates = 4; // of each kind
constexpr float kMinPointGap = 0.01f;
constexpr float kCapRoom = 0.75f; // that the round ends of a tube take of its note, in half widths

// Sung notes that follow one another without a gap or a leap make one tube.
size_t GroupEnd(const VocalView& view, const std::vector<VocalNote>& notes, size_t first) {
    size_t end = first + 1;
    for (; end < notes.size(); ++end) {
        const VocalNote &before = notes[end - 1], &next = notes[end];
        const bool joined = next.mTick == before.EndTick() && next.mStartPitch == before.mEndPitch;
        if (before.mUnpitched || next.mUnpitched || !joined || !view.IsSungHere(next)) break;
    }
    return end;
}

void DumpPlate(const TubePlate& plate, const char* state) {
    TheDebug << MakeString("plate of %s from %.1f to %.1f: %s\n", plate.GetMatName(), plate.CurrentStartX(),
                           plate.CurrentEndX(), state);
}

} // namespace

// ---- Plates

template <class F> void VocalTubes::ForNotePlates(F function) {
    for (auto* layer : {&mBack, &mFront, &mGlow, &mPhoneme})
        for (Plates& plates : *layer) function(plates);
    function(mSpotlight);
}

template <class F> void VocalTubes::ForAllPlates(F function) {
    ForNotePlates(function);
    function(mLeadDeploy);
    function(mHarmonyDeploy);
}

void VocalTubes::InitPlatePool() { ForAllPlates(InitPlateList); }

void VocalTubes::InitPlateList(Plates& plates) {
    while (plates.size() < kFirstPlates) plates.push_back(std::make_unique<TubePlate>());
}

TubePlate* VocalTubes::GetCurrentPlate(Plates& plates) {
    const auto open =
        std::find_if(plates.begin(), plates.end(), [](const auto& plate) { return !plate->Baked(); });
    if (open != plates.end()) return open->get();
    return plates.emplace_back(std::make_unique<TubePlate>()).get();
}

void VocalTubes::ClearAllTubePlates() {
    ForAllPlates(ClearTubePlates);
    mCursors.fill(0);
}

void VocalTubes::ResetAllTubePlates() {
    ForNotePlates(ResetTubePlates);
    mCursors.fill(0);
}

void VocalTubes::ResetTubePlates(Plates& plates) {
    for (const auto& plate : plates) plate->Reset();
}

void VocalTubes::UpdateAllTubePlates(const VocalTrackScene& scene, float songMs) {
    ForAllPlates([&](Plates& plates) { UpdateTubePlates(plates, scene, songMs); });
}

void VocalTubes::UpdateTubePlates(Plates& plates, const VocalTrackScene& scene, float songMs) {
    const auto isGone = [&](const TubePlate& plate) {
        return !plate.Empty() && (plate.CurrentEndX() < scene.mTrackLeft || plate.DeployEnd() < songMs);
    };
    while (!plates.empty() && isGone(*plates.front())) {
        if (sDumpPlateStates) DumpPlate(*plates.front(), "gone");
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

void VocalTubes::DumpPlates() {
    ForAllPlates([](const Plates& plates) {
        for (const auto& plate : plates)
            if (!plate->Empty()) DumpPlate(*plate, plate->Baked() ? "baked" : "open");
    });
}

// ---- Notes

void VocalTubes::BuildNotes(const VocalView& view) {
    const int parts = std::min(view.player.NumVocalParts(), kParts);
    for (int part = 0; part < parts && VocalView::Notes(part); ++part) PrepareNoteTubes(view, part);
}

// A tube is built whole or not at all, also when the song jumps into its middle.
void VocalTubes::PrepareNoteTubes(const VocalView& view, int part) {
    const std::vector<VocalNote>& notes = VocalView::Notes(part)->Notes();
    const float firstMs = std::max(view.pastMs, view.section.start);
    size_t& cursor = mCursors[part];
    while (cursor < notes.size() && notes[cursor].mMs <= view.endMs) {
        if (!view.IsSungHere(notes[cursor])) {
            ++cursor;
            continue;
        }
        const size_t end = GroupEnd(view, notes, cursor);
        if (notes[end - 1].EndMs() >= firstMs) BuildTube(view, part, {&notes[cursor], end - cursor});
        cursor = end;
    }
}

void VocalTubes::BuildTube(const VocalView& view, int part, std::span<const VocalNote> notes) {
    VocalTrackScene& scene = view.scene;
    const int count = static_cast<int>(notes.size());
    const bool spoken = notes[0].mUnpitched;
    const float semitone = scene.mPitchWindowHeight / std::max(scene.mLastMax - scene.mLastMin, 1.0f);
    const float width = spoken ? scene.mPitchWindowHeight / 2 : semitone;
    const auto height = [&](int pitch) {
        return spoken ? (scene.mPitchTop + scene.mPitchBottom) / 2 : (pitch - kMiddleC) * semitone;
    };

    NoteTube& tube = GetNoteTube(scene, !spoken, count + 1, part);
    tube.SetSpotlight(view.InCommonPhrase(notes[0].mMs));
    tube.SetWidth(width);
    tube.SetXOffset(view.X(notes[0].mMs));

    const float cap = spoken ? 0 : kCapRoom * width;
    float ms = 0, x = cap;
    for (int i = 0; i < count; ++i) {
        tube.SetPointPos(i, x, height(notes[i].mStartPitch));
        ms += notes[i].mDurationMs;
        x = std::max(view.X(ms) - (i + 1 == count ? cap : 0), x + kMinPointGap);
    }
    tube.SetPointPos(count, x, height(notes.back().mEndPitch));
    tube.CreateMeshes(scene.mGlowSize);
}

NoteTube& VocalTubes::GetNoteTube(VocalTrackScene& scene, bool pitched, int points, int part) {
    scene.UpdateTubeStyle();
    mTube.Start(pitched ? NoteTube::kSung : NoteTube::kPhoneme, points);
    HookupTubePlates(scene, pitched, part);
    return mTube;
}

void VocalTubes::HookupTubePlates(VocalTrackScene& scene, bool pitched, int part) {
    const auto hookUp = [&](TubeLayer layer, Plates& plates) {
        mTube.SetLayer(layer,
                       {GetCurrentPlate(plates), scene.TubeMat(layer, part), scene.TubeGroup(layer, part)});
    };
    if (!pitched) return hookUp(kTubePhoneme, mPhoneme[part]);
    hookUp(kTubeBack, mBack[part]);
    hookUp(kTubeFront, mFront[part]);
    hookUp(kTubeGlow, mGlow[part]);
    hookUp(kTubeSpotlight, mSpotlight);
}

// ---- Deploying

void VocalTubes::StartDeploy(VocalTrackScene& scene, const Deploy& deploy) {
    const float z = deploy.mLead ? (scene.mPitchBottom + scene.mTrackBottom) / 2
                                 : (scene.mPitchTop + scene.mTrackTop) / 2;
    Plates& plates = deploy.mLead ? mLeadDeploy : mHarmonyDeploy;
    mTube.Start(NoteTube::kStrip, 2);
    mTube.SetLayer(kTubeBack, {GetCurrentPlate(plates), scene.DeployMat(deploy.mLead), deploy.mGroup});
    mTube.SetWidth((deploy.mLead ? scene.mLeadLyricHeight : scene.mHarmonyLyricHeight) / 2);
    mTube.SetXOffset(deploy.mStartX);
    mTube.SetPointPos(0, 0, z);
    mTube.SetPointPos(1, deploy.mEndX - deploy.mStartX, z);
    mTube.CreateMeshes(0);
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
