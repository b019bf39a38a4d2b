#include "meta/shell/WorldMapDir.h"

#include "core/Interp.h"
#include "core/MakeString.h"
#include "core/Task.h"
#include "render/Cam.h"

DataArrayPtr WorldMapDir::sTownList;

const Messages<WorldMapDir> WorldMapDir::kMessages = {
    {"get_town_list", [](WorldMapDir&) { return DataNode(WorldMapDir::sTownList); }},
    {"sync", &WorldMapDir::Select},
};
const Properties<WorldMapDir> WorldMapDir::kProperties = {
    {"focus_scale", &WorldMapDir::mFocusScale},
    {"postprocess", &WorldMapDir::mPostProc},
    {"focal_distance", &WorldMapDir::mFocalDistance},
    {"blur_depth", &WorldMapDir::mBlurDepth},
    {"min_blur", &WorldMapDir::mMinBlur},
    {"max_blur", &WorldMapDir::mMaxBlur},
    {"do_culling", &WorldMapDir::mDoCulling, &WorldMapDir::CullingChanged},
    {"town", [](WorldMapDir& map) { return map.mTown; },
     [](WorldMapDir& map, const DataNode& town) { map.Select(town.ForceSym(), Symbol(), false); }},
};

void WorldMapDir::Init() {
    sTownList = DataArrayPtr(new DataArray(0));
    Register<WorldMapDir>();
}

void WorldMapDir::Terminate() { sTownList = DataArrayPtr(); }

// ---- Entering and leaving

void WorldMapDir::Enter() {
    mFirstSync = true;
    mTown = mPlace = Symbol();
    if (TheDOFProc && Cam()) TheDOFProc->Set(Cam(), mFocalDistance, mBlurDepth, mMaxBlur, mMinBlur);
    mTownDraws.clear();
    for (int i = 0; i < sTownList->Size(); ++i)
        if (auto* const town = TryFind<RndDrawable>(MakeString("%s.grp", sTownList->ForceSym(i))))
            mTownDraws.push_back(town);
    mOcean = TryFind<RndDrawable>("new_world_ocean.mesh");
    PanelDir::Enter();
}

void WorldMapDir::Exit() {
    PanelDir::Exit();
    if (TheDOFProc) TheDOFProc->UnSet();
    mTownDraws.clear();
}

// ---- Selecting

void WorldMapDir::Select(Symbol town, Symbol place, bool zoomed) {
    const bool otherTown = town != mTown || mFirstSync, otherZoom = zoomed != mZoomed || mFirstSync;
    if (otherTown) Highlight(mTownAnims, MakeString("%s_anims.grp", town));
    if (otherTown || otherZoom) TurnTo(town, zoomed);
    if (otherZoom) Zoom(zoomed);
    if (zoomed && (!mZoomed || town != mTown || place != mPlace))
        Highlight(mPlaceAnims, MakeString("%s_%s.grp", town, place));
    mTown = town;
    mPlace = place;
    mZoomed = zoomed;
}

// The globe's turn that brings a place on it before the camera, upright as its x axis says. None when that
// points away from the globe.
static bool TurnFor(const Transform& marker, Yrn::Quat& turn) {
    Yrn::Matrix3 frame;
    frame.z = Normalized(marker.v);
    frame.y = Cross(frame.z, marker.m.x);
    if (LengthSquared(frame.y) < 1e-6f) return false;
    frame.y = Normalized(frame.y);
    frame.x = Cross(frame.y, frame.z);
    const Yrn::Quat stands(frame);
    constexpr Yrn::Quat kUpToCamera(1, 0, 0, 1); // a quarter turn about x, not yet of length 1
    Multiply(kUpToCamera, {-stands.x, -stands.y, -stands.z, stands.w}, turn);
    Normalize(turn, turn);
    return true;
}

void WorldMapDir::TurnTo(Symbol town, bool zoomed) {
    const auto marker = [&](const char* format) {
        return TryFind<RndTransformable>(MakeString(format, town));
    };
    RndTransformable* at = zoomed ? marker("marker_%s_close.mesh") : nullptr;
    if (!at) at = marker("marker_%s.mesh");
    if (!at) return;
    if (!TurnFor(at->LocalXfm(), mTurn)) return;
    RndTransformable* const globe = mFirstSync ? Globe() : nullptr;
    if (globe) {
        Yrn::Matrix3 turned;
        MakeRotMatrix(mTurn, turned);
        globe->SetLocalRot(turned);
    }
    if (!zoomed) Highlight(mPlaceAnims, "");
}

void WorldMapDir::Zoom(bool in) {
    if (!mFirstSync) {
        Offer(Message(in ? "zoom_in_impl" : "zoom_out_impl"));
        if (!in) Highlight(mPlaceAnims, "");
    } else if (auto* const zoom = TryFind<RndGroup>("zoom.grp")) {
        zoom->SetFrame(in ? zoom->EndFrame() : 0, 1);
    }
}

// A group plays once, and then its middle again and again; the one before goes on to its end.
void WorldMapDir::Highlight(ObjPtr<RndGroup>& group, const char* name) {
    constexpr auto kRate = RndAnimatable::kRateUI;
    constexpr float kEnds = 15; // frames before the loop and behind it
    if (group) {
        group->StopAnimation(); // its loop may not have begun yet
        group->Animate(0, false, 0, kRate, 0, group->EndFrame(), 0, 1, "dest");
    }
    group = TryFind<RndGroup>(name);
    if (!group) return;
    const float end = group->EndFrame();
    group->Animate(0, false, 0, kRate, 0, end, 0, 1, Symbol());
    group->Animate(0.1f, false, 0.5f, kRate, kEnds, end - kEnds, 0, 1, "loop");
}

void WorldMapDir::Poll() {
    RndDir::Poll();
    RndTransformable* const globe = Globe();
    if (!globe) return;
    constexpr float kSpeed = 3; // of what is left, in a second of the interface: menus set the song's clock
    Yrn::Quat turn(globe->LocalXfm().m);
    Interp(turn, mTurn, Clamp(0, 1, kSpeed * TheTaskMgr.DeltaUISeconds()), turn);
    Yrn::Matrix3 turned;
    MakeRotMatrix(turn, turned);
    globe->SetLocalRot(turned);
    mFirstSync = false;
}

// ---- What is behind the globe

void WorldMapDir::DrawShowing() {
    if (mDoCulling) CullTowns();
    PanelDir::DrawShowing();
}

// What is farther away than the limit lies well behind the globe's edge.
void WorldMapDir::CullTowns() {
    RndCam* const cam = Cam() ? Cam() : RndCam::sCurrent;
    Sphere ocean;
    if (!cam || !mOcean || !mOcean->MakeWorldSphere(ocean, false)) return;
    const Vector3 eye = cam->WorldXfm().v;
    const float limit = DistanceSquared(ocean.center, eye) + 3 * ocean.radius * ocean.radius;
    for (RndDrawable* const town : mTownDraws) {
        Sphere sphere;
        if (town->MakeWorldSphere(sphere, false) || town->MakeWorldSphere(sphere, true))
            town->SetShowing(DistanceSquared(sphere.center, eye) <= limit);
    }
}

void WorldMapDir::CullingChanged() {
    if (mDoCulling) return;
    for (RndDrawable* const town : mTownDraws) town->SetShowing(true);
}

// ---- The record

void WorldMapDir::SyncFields(Record& record, int revision) {
    record(mFocusScale, mPostProc, mFocalDistance, mBlurDepth, mMinBlur, mMaxBlur);
    if (revision < 2) return;
    Symbol town = mTown;
    record(mDoCulling, town);
    if (record.Saving()) return;
    CullingChanged();
    Select(town, Symbol(), false);
}
