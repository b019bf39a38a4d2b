#include "track/VocalMarkers.h"

#include "beatmatch/TimeConversion.h"
#include "core/BeatMap.h"
#include "render/Group.h"
#include "track/GemRepTemplate.h"

#include <algorithm>

namespace {

// Beats help with the tambourine; singers follow their notes.
bool WantBeatLines(int tick) {
    const std::vector<VocalPhrase>& phrases = VocalView::Notes(0)->Phrases();
    const auto at = std::find_if(phrases.begin(), phrases.end(), [tick](const VocalPhrase& phrase) {
        return phrase.mTick <= tick && tick <= phrase.EndTick();
    });
    return at != phrases.end() && at->mTambourine;
}

} // namespace

void VocalMarkers::Poll(const VocalView& view) {
    InvalidateTimedMeshes(view.pastMs);
    if (!VocalView::Notes(0)) return;
    PlaceBeats(view);
    PlacePhraseEnds(view);
}

void VocalMarkers::PlaceBeats(const VocalView& view) {
    constexpr float kAfterTheSongMs = 60'000; // however far ahead the clock is
    const float endMs = std::min(TheSongDB->GetSongDurationMs() + kAfterTheSongMs, view.endMs);
    for (;; ++mNextBeat) {
        const float tick = BeatToTick(static_cast<float>(mNextBeat)), ms = TickToMs(tick);
        if (!(ms <= endMs)) return;
        if (ms < view.pastMs || !WantBeatLines(static_cast<int>(tick))) continue;
        Place(view, TheBeatMap->IsDownbeat(mNextBeat) ? "downbeat_marker.mesh" : "beat_marker.mesh", ms);
    }
}

// Of all phrases but the first, so that nothing stands before the song.
void VocalMarkers::PlacePhraseEnds(const VocalView& view) {
    constexpr float kSlackMs = 100;
    const std::vector<VocalPhrase>& phrases = VocalView::Notes(0)->Phrases();
    for (; mNextPhrase < static_cast<int>(phrases.size()); ++mNextPhrase) {
        const VocalPhrase& phrase = phrases[mNextPhrase];
        const float end = phrase.mMs + phrase.mDurationMs;
        if (phrase.mMs > view.endMs || end > view.section.end) return;
        const bool shown = mNextPhrase > 0 && end >= view.pastMs && end >= view.section.start - kSlackMs;
        if (shown) Place(view, "phrase_marker.mesh", end);
    }
}

void VocalMarkers::Place(const VocalView& view, const char* name, float ms) {
    auto* const model = view.scene.Find<RndMesh>(name);
    auto* const scroller = view.scene.Find<RndTransformable>("scroller.trans");
    if (!model || !scroller) return;
    std::unique_ptr<RndMesh> mesh = CreateMesh(*model);
    mesh->SetTransParent(scroller, false);
    mesh->SetLocalPos({view.X(ms), model->LocalXfm().v.y, model->LocalXfm().v.z});
    mesh->SetShowing(true);
    if (auto* group = view.scene.Find<RndGroup>("markers.grp")) group->AddObject(mesh.get());
    mMarkers.push_back({std::move(mesh), ms});
}

void VocalMarkers::InvalidateTimedMeshes(float beforeMs) {
    for (; !mMarkers.empty() && mMarkers.front().mMs < beforeMs; mMarkers.pop_front())
        ReturnMesh(std::move(mMarkers.front().mMesh));
}

void VocalMarkers::ClearTimedMeshList() {
    InvalidateTimedMeshes(VocalView::kNever);
    mNextBeat = mNextPhrase = 0;
}

std::unique_ptr<RndMesh> VocalMarkers::CreateMesh(const RndMesh& model) {
    if (mFree.empty()) mFree.emplace_back(Yrn::Object::New<RndMesh>());
    std::unique_ptr<RndMesh> mesh = std::move(mFree.back());
    mFree.pop_back();
    mesh->Copy(&model, Yrn::Object::kCopyShared);
    return mesh;
}

void VocalMarkers::ReturnMesh(std::unique_ptr<RndMesh> mesh) {
    UnhookAllParents(mesh.get());
    mFree.push_back(std::move(mesh));
}
