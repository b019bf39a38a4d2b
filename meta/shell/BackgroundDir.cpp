#include "meta/shell/BackgroundDir.h"

#include "core/Config.h"
#include "core/MakeString.h"
#include "render/Cam.h"
#include "render/TexMovie.h"
#include "synth/Synth.h"
#include "ui/UI.h"
#include "ui/UIScreen.h"

#include <algorithm>
#include <optional>
#include <string_view>

const Messages<BackgroundDir> BackgroundDir::kMessages = {
    {"adjacent_views", &BackgroundDir::AdjacentViews},
    {"place_in_view", &BackgroundDir::PlaceInView},
    {"clear_proxies", &BackgroundDir::ClearProxies},
    {"change_view", &BackgroundDir::OnChangeView},
    {"change_view_dir", &BackgroundDir::ChangeView},
    {"hide_non_adjacent_views", &BackgroundDir::HideNonAdjacentViews},
    {"show_all_views", &BackgroundDir::ShowAllViews},
    {"snap_shots_to_view", &BackgroundDir::SnapShotsToView},
    {"snap_camshot", &BackgroundDir::SnapCamShot},
};
const Properties<BackgroundDir> BackgroundDir::kProperties = {
    {"current_view", &BackgroundDir::mCurrentView},   {"isolate_view", &BackgroundDir::mIsolateView},
    {"previous_view", &BackgroundDir::mPreviousView}, {"new_view", &BackgroundDir::mNewView},
    {"adjacent_view", &BackgroundDir::mAdjacentView}, {"view_to_snap_to", &BackgroundDir::mViewToSnapTo},
    {"shot_to_snap", &BackgroundDir::mShotToSnap},
};

// ---- What names say

namespace {

struct Way {
    Symbol from, to;
};

// "X_to_Y.trg" leads from X to Y.
std::optional<Way> WayOf(const Yrn::Object& object, std::string_view ending) {
    constexpr std::string_view kTo = "_to_";
    const std::string_view name = object.Name();
    const size_t middle = name.find(kTo), end = name.find(ending);
    if (middle == name.npos || end == name.npos || end < middle + kTo.size()) return {};
    const std::string from(name.substr(0, middle));
    const std::string to(name.substr(middle + kTo.size(), end - middle - kTo.size()));
    return Way{Symbol(from.c_str()), Symbol(to.c_str())};
}

constexpr std::string_view kShot = ".shot", kTrigger = ".trg";

} // namespace

// ---- Changing the view

void BackgroundDir::Enter() {
    PanelDir::Enter();
    const UIScreen* const screen = TheUI ? TheUI->CurrentScreen() : nullptr;
    const DataArray* const type = mCurrentView.Null() && screen ? screen->TypeDef() : nullptr;
    if (const DataArray* const view = type ? type->FindArray("background_view") : nullptr)
        ChangeView(TryFind<PanelDir>(view->ForceSym(1).Str()), true);

    std::list<RndPollable*> children;
    ListPollChildren(children);
    for (RndPollable* const child : children)
        if (auto* const film = dynamic_cast<TexMovie*>(child)) film->Reset();
}

void BackgroundDir::ChangeView(PanelDir* view, bool snap) {
    if (!view) return;
    const Symbol name(view->Name());
    if (name == mCurrentView && !snap) return;
    const bool returns = name == mPreviousView;
    mPreviousView = snap ? Symbol() : mCurrentView;
    mCurrentView = name;
    if (mTrigger) mTrigger->StopAnimations();

    const char* const way = MakeString("%s_to_%s", mPreviousView, mCurrentView);
    auto* const trigger = snap ? nullptr : TryFind<UITrigger>(MakeString("%s.trg", way));
    if (trigger) {
        if (!returns) trigger->SetAnimsToStartFrame();
        mTrigger = trigger;
        trigger->Trigger();
    } else {
        SnapCamToView(*view);
    }
    if (!mPreviousView.Null()) TheSynth->Play(MakeString("%s_to_%s.cue", mPreviousView, mCurrentView));
}

void BackgroundDir::Poll() {
    RndDir::Poll();
    if (mTrigger && mTrigger->IsDone()) PlayIdleAnim();
}

void BackgroundDir::PlayIdleAnim() {
    mTrigger = TryFind<UITrigger>(MakeString("%s.trg", mCurrentView));
    if (mTrigger) mTrigger->Trigger();
}

// ---- At once

void BackgroundDir::SnapCamToView(const PanelDir& view) {
    const Symbol name(view.Name());
    if (SnapByTrigger(name) || SnapByShot(name) || !Cam()) return;
    Cam()->SetLocalXfm(CamPlace(view));
}

bool BackgroundDir::SnapByTrigger(Symbol view) {
    for (ObjDirItr<UITrigger> trigger(this, true); trigger; ++trigger) {
        const auto way = WayOf(*trigger, kTrigger);
        if (!way || (way->from != view && way->to != view)) continue;
        mTrigger = trigger;
        if (way->from == view)
            trigger->PlayStartOfAnims();
        else
            trigger->PlayEndOfAnims();
        return true;
    }
    return false;
}

bool BackgroundDir::SnapByShot(Symbol view) {
    constexpr float kHair = 0.01f; // frames, so that it settles there
    for (ObjDirItr<CamShot> shot(this, true); shot; ++shot) {
        const auto way = WayOf(*shot, kShot);
        if (!way || (way->from != view && way->to != view)) continue;
        const float start = shot->StartFrame(), end = shot->EndFrame();
        if (way->from == view)
            shot->Animate(start, start + kHair, kTaskSeconds, 0, 0);
        else
            shot->Animate(end - kHair, end, kTaskSeconds, 0, 0);
        return true;
    }
    return false;
}

// Straight before the view, as far away as the interface's camera.
Transform BackgroundDir::CamPlace(const PanelDir& view) {
    Transform place;
    place.v = const_cast<PanelDir&>(view).WorldXfm().v;
    const DataArray* const distance = SystemConfig("ui", "cam", "y");
    if (distance) place.v.y += distance->Float(1);
    return place;
}

// ---- Neighbours

template <class F> void BackgroundDir::ForViews(F function) {
    for (ObjDirItr<PanelDir> view(this, true); view; ++view)
        if (!view->TopLevel()) function(*view);
}

// One for each shot that leads there.
std::vector<PanelDir*> BackgroundDir::Neighbours(const PanelDir& view) {
    std::vector<PanelDir*> found;
    const Symbol name(view.Name());
    for (ObjDirItr<CamShot> shot(this, true); shot; ++shot) {
        const auto way = WayOf(*shot, kShot);
        if (!way || (way->from != name && way->to != name)) continue;
        const Symbol other = way->from == name ? way->to : way->from;
        if (auto* const neighbour = TryFind<PanelDir>(other.Str())) found.push_back(neighbour);
    }
    return found;
}

DataNode BackgroundDir::AdjacentViews(PanelDir* view) {
    if (!view) {
        const DataArrayPtr none(DataNode(""));
        return DataNode(none);
    }
    constexpr size_t kMost = 1024;
    std::vector<PanelDir*> views = Neighbours(*view);
    views.resize(std::min(views.size(), kMost - 1));
    views.push_back(mAdjacentView);
    DataArrayPtr answer(new DataArray(static_cast<int>(views.size())));
    for (size_t i = 0; i < views.size(); ++i)
        answer->Node(static_cast<int>(i)) = DataNode(static_cast<Yrn::Object*>(views[i]));
    return DataNode(answer);
}

void BackgroundDir::HideNonAdjacentViews(PanelDir* view) {
    if (!view || !mIsolateView) return;
    ForViews([=](PanelDir& other) { other.SetShowing(&other == view); });
    for (PanelDir* const neighbour : Neighbours(*view)) neighbour->SetShowing(true);
}

void BackgroundDir::ShowAllViews() {
    ForViews([](PanelDir& view) { view.SetShowing(true); });
    SetShowing(true);
}

// ---- For the scene's author

void BackgroundDir::PlaceInView(RndTransformable* object, PanelDir* view) {
    if (object && view) object->SetLocalXfm(view->LocalXfm());
}

// Aims the first keyframe of a shot at a view, or its last.
static void Aim(CamShot& shot, const Transform& place, bool last) {
    ObjVector<CamShotFrame>& keys = shot.Keyframes();
    if (keys.empty()) {
        keys.push_back();
        keys.back().mBlend = 30;
        keys.back().mFieldOfView = 0.6024178f; // that of the interface
    }
    if (last && keys.size() < 2) {
        keys.push_back(keys.front());
        keys.back().mBlend = 0;
    }
    (last ? keys.back() : keys.front()).mWorldOffset = place;
    shot.CacheFrames();
}

void BackgroundDir::SnapShotsToView(PanelDir* view) {
    if (!view) return;
    for (ObjDirItr<CamShot> shot(this, true); shot; ++shot) {
        const auto way = WayOf(*shot, kShot);
        if (way && way->from == view->Name()) Aim(*shot, CamPlace(*view), false);
        if (way && way->to == view->Name()) Aim(*shot, CamPlace(*view), true);
    }
}

void BackgroundDir::SnapCamShot(CamShot* shot) {
    const auto way = shot ? WayOf(*shot, kShot) : std::nullopt;
    if (!way) return;
    if (auto* const from = TryFind<PanelDir>(way->from.Str())) Aim(*shot, CamPlace(*from), false);
    if (auto* const to = TryFind<PanelDir>(way->to.Str())) Aim(*shot, CamPlace(*to), true);
}

// The views are no longer loaded from files of their own.
void BackgroundDir::ClearProxies() {
    ForViews([](PanelDir& view) { view.SetProxyFile(FilePath::sNull, false); });
}

// ---- The record

void BackgroundDir::SyncFields(Record& record, int revision) {
    if (revision == 0) record.Skip<String>(); // the name of a scene
    if (revision > 1) record(mIsolateView);
}
