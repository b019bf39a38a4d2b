#include "track/TrackWidget.h"

#include "core/Record.h"
#include "render/Env.h"
#include "track/TrackDir.h"

#include <algorithm>
#include <cmath>
#include <ranges>

namespace {

constexpr int kTrackWidgetRevision = 4; // 1: drawable; 2: multi_mesh; 3: base_length; 4: allow_rotation

// How materials are prepared: for one mesh after the other, for instances, for instances that face the
// viewer.
constexpr unsigned kSingleKind = 19, kMultiKind = 12, kMultiBillboardKind = 13;

// The nearer one first.
bool InstanceCmp(const RndMultiMesh::Instance& a, const RndMultiMesh::Instance& b) {
    return a.xfm.v.y < b.xfm.v.y;
}

// ---- One by one

class ImmediateWidgetImp : public TrackWidgetImp {
public:
    explicit ImmediateWidgetImp(bool allowRotation) : mAllowRotation(allowRotation) {}

    InstanceList& Instances() override { return mInstances; }
    void DrawInstances(const ObjPtrList<RndMesh>& meshes, int maxMeshes) override;

private:
    void Draw(RndMesh& mesh) const;
    void DrawStretched(RndMesh& mesh) const;

    InstanceList mInstances;
    const bool mAllowRotation;
};

void ImmediateWidgetImp::DrawInstances(const ObjPtrList<RndMesh>& meshes, int maxMeshes) {
    for (RndMesh* mesh : meshes) {
        if (maxMeshes-- == 0) break;
        if (mesh) Draw(*mesh);
    }
}

void ImmediateWidgetImp::Draw(RndMesh& mesh) const {
    const bool dynamic = mesh.HasDynamicConstraint();
    if (!dynamic && mesh.NumBones() > 0) return DrawStretched(mesh);
    if (!dynamic && mAllowRotation) mesh.WorldXfm();
    for (const RndMultiMesh::Instance& instance : mInstances) {
        if (dynamic)
            mesh.SetLocalXfm(instance.xfm);
        else if (mAllowRotation)
            mesh.SetWorldPos(instance.xfm.v);
        else
            mesh.SetWorldXfm(instance.xfm);
        mesh.DrawShowing();
    }
}

// A mesh with a bone is stretched by moving that, which keeps its ends in shape.
void ImmediateWidgetImp::DrawStretched(RndMesh& mesh) const {
    RndTransformable* const bone = mesh.Bones().front().bone;
    for (const RndMultiMesh::Instance& instance : mInstances) {
        Transform place = instance.xfm;
        if (bone) bone->SetLocalPos({0, place.m.y.y, 0});
        place.m.y.y = 1;
        mesh.SetWorldXfm(place);
        mesh.DrawShowing();
    }
}

// ---- All at once

class MultiMeshWidgetImp : public TrackWidgetImp {
public:
    MultiMeshWidgetImp() : mMultiMesh(Yrn::Object::New<RndMultiMesh>()) {}

    InstanceList& Instances() override { return mMultiMesh->Instances(); }
    void DrawInstances(const ObjPtrList<RndMesh>& meshes, int maxMeshes) override {
        for (RndMesh* mesh : meshes) {
            if (maxMeshes-- == 0) break;
            if (!mesh) continue;
            mMultiMesh->SetMesh(mesh);
            mMultiMesh->DrawShowing();
        }
    }

private:
    std::unique_ptr<RndMultiMesh> mMultiMesh;
};

} // namespace

const Messages<TrackWidget> TrackWidget::kMessages = {
    {"clear", &TrackWidget::Clear},
};

const Properties<TrackWidget> TrackWidget::kProperties = {
    {"meshes", &TrackWidget::mMeshes},
    {"environ", &TrackWidget::mEnviron},
    {"multi_mesh", &TrackWidget::mMultiMesh, &TrackWidget::SyncImp},
    {"allow_rotation", &TrackWidget::mAllowRotation, &TrackWidget::SyncImp},
    {"base_length", &TrackWidget::mBaseLength},
    {"max_meshes", &TrackWidget::mMaxMeshes},
};

TrackWidget::TrackWidget() { SyncImp(); }
TrackWidget::~TrackWidget() = default;

void TrackWidget::SyncImp() {
    if (mMultiMesh)
        mImp = std::make_unique<MultiMeshWidgetImp>();
    else
        mImp = std::make_unique<ImmediateWidgetImp>(mAllowRotation);
}

// ---- Instances

void TrackWidget::AddInstance(const Transform& xfm, float durationSeconds) {
    TrackWidgetImp::InstanceList& instances = mImp->Instances();
    const bool outOfOrder = !instances.empty() && xfm.v.y < instances.back().xfm.v.y;
    Transform& added = instances.emplace_back(xfm).xfm;
    if (durationSeconds != 0 && mTrack && mBaseLength != 0)
        added.m.y.y = mTrack->SecondsToY(durationSeconds) / mBaseLength;
    if (outOfOrder) instances.sort(InstanceCmp); // keeps the order of equals
}

void TrackWidget::RemoveAt(float seconds, int slot) {
    constexpr float kNear = 0.0001f;
    if (!mTrack) return;
    Transform place;
    mTrack->MakeWidgetXfm(slot, seconds, place);
    TrackWidgetImp::InstanceList& instances = mImp->Instances();
    for (auto next = instances.begin(); next != instances.end() && next->xfm.v.y <= place.v.y + kNear;) {
        const auto at = next++;
        if (std::fabs(at->xfm.v.y - place.v.y) < kNear && std::fabs(at->xfm.v.x - place.v.x) < kNear)
            instances.erase(at);
    }
}

void TrackWidget::Clear() { mImp->Instances().clear(); }

bool TrackWidget::Prunable(const Transform& xfm, float cutOffY) const {
    return xfm.v.y < cutOffY - xfm.m.y.y * mBaseLength;
}

void TrackWidget::Enter() {
    RndPollable::Enter();
    mTrack = dynamic_cast<TrackDir*>(Dir());
    Clear();
}

void TrackWidget::Poll() {
    if (!mTrack) return;
    TrackWidgetImp::InstanceList& instances = mImp->Instances();
    const float cutOffY = mTrack->CutOffY();
    while (!instances.empty() && Prunable(instances.front().xfm, cutOffY)) instances.pop_front();
}

// ---- Drawing

void TrackWidget::DrawShowing() {
    if (Instances().empty()) return;
    if (mEnviron && mEnviron != RndEnviron::sCurrent) mEnviron->Select(nullptr);
    mImp->DrawInstances(mMeshes, mMaxMeshes);
}

void TrackWidget::Mats(std::list<RndMat*>& mats, bool) {
    for (RndMesh* mesh : mMeshes) {
        if (!mesh || !mesh->Mat()) continue;
        const bool billboard =
            mesh->TransConstraint() == RndTransformable::kConstraintFastBillboardXYZ && mMultiMesh;
        const unsigned kind = !mMultiMesh ? kSingleKind : billboard ? kMultiBillboardKind : kMultiKind;
        MatShaderOptions options;
        options.mFlags = (options.mFlags & ~MatShaderOptions::kKindMask) | kind;
        if (billboard) options.mFlags |= MatShaderOptions::kBillboard;
        mesh->Mat()->SetShaderOptions(options);
        mats.push_back(mesh->Mat());
    }
}

// ---- As an object

void TrackWidget::SyncRecord(Record& record) {
    const int revision = record.Revision(kTrackWidgetRevision);
    Yrn::Object::SyncRecord(record);
    if (revision > 0) RndDrawable::SyncRecord(record);
    SyncFields(record, revision);
}

void TrackWidget::SyncFields(Record& record, int revision) {
    record(mMeshes, mEnviron);
    if (revision > 2) record(mBaseLength);
    if (revision > 1) record(mMultiMesh);
    if (revision > 3) record(mAllowRotation);
    if (record.Loading()) SyncImp();
}

void TrackWidget::Copy(const Yrn::Object* from, CopyType type) {
    RndDrawable::Copy(from, type);
    const auto* other = dynamic_cast<const TrackWidget*>(from);
    if (!other) return;
    Record::CopyFields(*other, *this, [](TrackWidget& each, Record& record) {
        each.SyncFields(record, kTrackWidgetRevision);
    });
}

// ---- Coloured

const Messages<TrackWidgetColored> TrackWidgetColored::kMessages = {};

const Properties<TrackWidgetColored> TrackWidgetColored::kProperties = {
    {"mats", &TrackWidgetColored::mMats},
    {"color", &TrackWidgetColored::mColor},
    {"tex", &TrackWidgetColored::mTex},
};

void TrackWidgetColored::DrawShowing() {
    if (Instances().empty()) return;
    mFormer.clear();
    for (RndMat* mat : mMats) {
        if (!mat) continue;
        mFormer.push_back({mat, mat->GetColor(), mat->DiffuseTex()});
        mat->SetColor(mColor);
        if (mTex) mat->SetDiffuseTex(mTex);
    }
    TrackWidget::DrawShowing();
    for (const Look& former : std::views::reverse(mFormer)) { // in case a material is listed twice
        former.mMat->SetColor(former.mColor);
        if (mTex) former.mMat->SetDiffuseTex(former.mTex);
    }
}

void TrackWidgetColored::SyncFields(Record& record, int revision) {
    record(mMats, mColor);
    if (revision > 0) record(mTex);
}
