#include "world/SpotlightDrawer.h"

#include "core/Record.h"
#include "render/Cam.h"
#include "render/Env.h"
#include "render/Rnd.h"

#include <algorithm>
#include <cmath>

SpotlightDrawer* SpotlightDrawer::sCurrent = nullptr;
SpotlightDrawer* SpotlightDrawer::sDefault = nullptr;
RndEnviron* SpotlightDrawer::sEnviron = nullptr;
RndMultiMesh* SpotlightDrawer::sMultiMesh = nullptr;
std::vector<SpotlightDrawer::Light> SpotlightDrawer::sLights;
std::vector<SpotlightDrawer::SpotMeshEntry> SpotlightDrawer::sCans;
std::vector<Spotlight*> SpotlightDrawer::sShadowSpots;
bool SpotlightDrawer::sNeedDraw = false;

const Messages<SpotlightDrawer> SpotlightDrawer::kMessages = {
    {"select", &SpotlightDrawer::Select},
    {"deselect", &SpotlightDrawer::DeSelect},
};

namespace {

template <auto Field>
bool SyncParam(SpotlightDrawer& drawer, DataNode& value, DataArray* path, int index, PropOp op) {
    return PropSync(drawer.Params().*Field, value, path, index, op);
}

using Params = SpotlightDrawer::SpotDrawParams;

} // namespace

const Properties<SpotlightDrawer> SpotlightDrawer::kProperties = {
    {"total", SyncParam<&Params::mTotal>},
    {"base_intensity", SyncParam<&Params::mBaseIntensity>},
    {"smoke_intensity", SyncParam<&Params::mSmokeIntensity>},
    {"color", SyncParam<&Params::mColor>},
    {"proxy", SyncParam<&Params::mProxy>},
};

void SpotlightDrawer::Init() {
    Yrn::Object::Register<SpotlightDrawer>();
    sEnviron = Yrn::Object::New<RndEnviron>();
    sMultiMesh = Yrn::Object::New<RndMultiMesh>();
    sDefault = Yrn::Object::New<SpotlightDrawer>();
    sDefault->Select();
}

void SpotlightDrawer::Terminate() {
    delete std::exchange(sDefault, nullptr);
    delete std::exchange(sMultiMesh, nullptr);
    delete std::exchange(sEnviron, nullptr);
}

SpotlightDrawer::~SpotlightDrawer() {
    if (sCurrent != this) return;
    DeSelect();
    ClearLights();
    if (sCurrent != this) return;
    if (TheRnd) TheRnd->UnregisterPostProcessor(this);
    sCurrent = nullptr;
}

void SpotlightDrawer::Select() {
    if (sCurrent == this) return;
    if (TheRnd && sCurrent) TheRnd->UnregisterPostProcessor(sCurrent);
    sCurrent = this;
    if (TheRnd) TheRnd->RegisterPostProcessor(this);
}

void SpotlightDrawer::DeSelect() {
    if (sCurrent == this && sDefault) sDefault->Select();
}

SpotlightDrawer::Radii SpotlightDrawer::NGRadii(const BeamDef& beam) {
    const auto within = [&](float border) { return beam.mIsCone ? 1 : 1 - 0.7f * border; };
    return {beam.mTopRadius * beam.mExpand * within(beam.mTopSideBorder),
            beam.mBottomRadius * beam.mExpand * within(beam.mBottomSideBorder)};
}

// ---- The queue

namespace {

// The finest difference that the picture can show.
std::array<int, 3> ColorKey(const Yrn::Color& light) {
    return {Truncate(light.b * 255), Truncate(light.g * 255), Truncate(light.r * 255)};
}

float LargestScale(const Yrn::Matrix3& m) {
    return std::sqrt(std::max({LengthSquared(m.x), LengthSquared(m.y), LengthSquared(m.z)}));
}

// A mesh without a sphere is always drawn. Boards are of unit size, and the place makes them large.
bool NotCulled(const RndMesh& mesh, const Transform& place) {
    if (!mesh.Showing()) return false;
    if (mesh.GetSphere().radius <= 0 || !RndCam::sCurrent) return true;
    Sphere sphere;
    Multiply(mesh.GetSphere(), place, sphere);
    sphere.radius *= LargestScale(place.m);
    return !(sphere > RndCam::sCurrent->WorldFrustum());
}

} // namespace

void SpotlightDrawer::DrawLight(Spotlight* spot) {
    const std::array<int, 3> color = ColorKey(spot->Light());
    if (color != std::array<int, 3>{} && spot->TargetValid() && spot->Showing()) {
        if (spot->ShadowTarget()) sShadowSpots.push_back(spot);
        sLights.push_back({color, spot});
        sNeedDraw = true;
    }
    RndMesh* const can = spot->LightCan();
    if (!can || spot->LightCanSort() || !NotCulled(*can, spot->LightCanXfm())) return;
    sCans.push_back({spot, ObjPtr<RndEnviron>(nullptr, RndEnviron::sCurrent), spot->LightCanXfm()});
    sNeedDraw = true;
}

void SpotlightDrawer::ClearLights() {
    sLights.clear();
    sCans.clear();
    sShadowSpots.clear();
}

void SpotlightDrawer::ClearPostDraw() {
    ClearLights();
    sNeedDraw = false;
}

// ---- Drawing

// A frame that leaves this out keeps the queue for the next one.
void SpotlightDrawer::EndWorld() {
    if (!(TheRnd->ProcCmds() & kProcessChars) || !sNeedDraw) return;
    DrawWorld();
    ClearPostDraw();
}

void SpotlightDrawer::SortLights() {
    std::stable_sort(sLights.begin(), sLights.end(),
                     [](const Light& a, const Light& b) { return a.mColor < b.mColor; });
    std::stable_sort(sCans.begin(), sCans.end(), [](const SpotMeshEntry& a, const SpotMeshEntry& b) {
        return std::pair(a.mEnviron.Ptr(), a.Mesh()) < std::pair(b.mEnviron.Ptr(), b.Mesh());
    });
}

void SpotlightDrawer::DrawWorld() {
    if (!Showing()) return;
    SortLights();
    DrawMeshVec(sCans);
    if (sLights.empty()) return;

    const RndEnvironTracker former(sEnviron, nullptr);
    DrawShadow();
    for (Run begin = sLights.begin(), end; begin != sLights.end(); begin = end) {
        end = std::find_if(begin, Run(sLights.end()),
                           [&](const Light& entry) { return entry.mColor != begin->mColor; });
        SetAmbientColor(begin->mSpot->Light());
        DrawAdditional(begin, end);
        DrawLenses(begin, end);
        constexpr int kWithoutBeams = 4;
        if (!IsNG() && TheRnd->DrawMode() != kWithoutBeams) DrawBeams(begin, end);
        DrawFlares(begin, end);
        DrawFloorSpot(begin, end);
    }
}

// Materials of beams take their colour from it.
void SpotlightDrawer::SetAmbientColor(const Yrn::Color& color) {
    sEnviron->AmbientColor().Set(color.r, color.g, color.b);
    sEnviron->Select(nullptr);
}

void SpotlightDrawer::DrawShadow() {
    for (Spotlight* const spot : sShadowSpots) spot->DrawTargetShadow(1.5f);
}

void SpotlightDrawer::DrawAdditional(Run begin, Run end) {
    for (; begin != end; ++begin) begin->mSpot->DrawAdditionalObjects();
}

void SpotlightDrawer::DrawBeams(Run begin, Run end) {
    for (; begin != end; ++begin)
        if (RndMesh* const beam = begin->mSpot->BeamMesh()) beam->Draw();
}

void SpotlightDrawer::DrawFlares(Run begin, Run end) {
    for (; begin != end; ++begin)
        if (RndFlare* const flare = begin->mSpot->Flare()) flare->Draw();
}

void SpotlightDrawer::DrawLenses(Run begin, Run end) { DrawBoards<&Spotlight::Lens>(begin, end); }
void SpotlightDrawer::DrawFloorSpot(Run begin, Run end) { DrawBoards<&Spotlight::FloorSpot>(begin, end); }

// ---- One mesh, drawn many times

void SpotlightDrawer::DrawBatch() {
    if (sMultiMesh->Instances().empty()) return;
    sMultiMesh->DrawShowing();
    sMultiMesh->Instances().clear();
}

void SpotlightDrawer::DrawMeshVec(const std::vector<SpotMeshEntry>& meshes) {
    const RndEnvironTracker former(nullptr, nullptr);
    for (const SpotMeshEntry& entry : meshes) {
        if (!entry.Mesh()) continue;
        RndEnviron* const environ = entry.mEnviron ? entry.mEnviron.Ptr() : RndEnviron::sCurrent;
        if (entry.Mesh() != sMultiMesh->Mesh() || environ != RndEnviron::sCurrent) DrawBatch();
        if (environ != RndEnviron::sCurrent) environ->Select(nullptr);
        sMultiMesh->SetMesh(entry.Mesh());
        sMultiMesh->Instances().emplace_back(entry.mXfm);
    }
    DrawBatch();
}

// Lenses or floor spots: all on the same board, with a batch for each material.
template <auto Part> void SpotlightDrawer::DrawBoards(Run begin, Run end) {
    RndMesh* const board = Spotlight::sDiskMesh;
    sMultiMesh->SetMesh(board);
    for (; begin != end; ++begin) {
        if (Part == &Spotlight::FloorSpot && !begin->mSpot->DoFloorSpot()) continue;
        const Spotlight::Board part = (begin->mSpot->*Part)();
        if (!part.mMat || !NotCulled(*board, part.mPlace)) continue;
        if (part.mMat != board->Mat()) DrawBatch();
        board->SetMat(part.mMat);
        sMultiMesh->Instances().emplace_back(part.mPlace);
    }
    DrawBatch();
}

void SpotlightDrawer::ListDrawChildren(std::list<RndDrawable*>& children) {
    if (mParams.mProxy) children.push_back(mParams.mProxy);
}

// ---- Records and copies

void SpotlightDrawer::SyncRecord(Record& record) {
    const int revision = record.Revision(4);
    if (revision > 0)
        RndDrawable::SyncRecord(record);
    else
        Yrn::Object::SyncRecord(record);
    record(mParams.mTotal);
    if (revision > 3) {
        record(mParams.mBaseIntensity, mParams.mSmokeIntensity, mParams.mReach);
    } else {
        float old[4] = {};
        record(old[0], old[1], old[2], old[3]);
        const bool bright = old[2] >= 0.5f;
        mParams.mBaseIntensity = bright ? 0.15f : 0.1f;
        mParams.mSmokeIntensity = bright ? 1 : 0.5f;
    }
    record(mParams.mColor);
    if (revision < 4)
        for (int i = 0; i < 5; ++i) record.Skip<float>();
    record(mParams.mTex, mParams.mProxy);
    if (revision < 3) record.Skip<bool>();
}

void SpotlightDrawer::Copy(const Yrn::Object* from, CopyType type) {
    Yrn::Object::Copy(from, type);
    RndDrawable::Copy(from, type);
    if (const auto* const other = dynamic_cast<const SpotlightDrawer*>(from)) mParams = other->mParams;
}
