#include "meta/shell/RovuHighlight.h"

#include "core/Record.h"
#include "core/Task.h"
#include "meta/shell/Look.h"
#include "meta/shell/RovuLabel.h"
#include "render/Text.h"
#include "ui/PanelDir.h"
#include "ui/UI.h"
#include "ui/UIMsgs.h"
#include "ui/UIPanel.h"

#include <algorithm>

constexpr int kRovuHighlightRevision = 0;

const Messages<RovuHighlight> RovuHighlight::kMessages = {
    {"component_focus", &RovuHighlight::OnFocusChange},
    {"register_focus", &RovuHighlight::OnRegisterFocus},
    {"unregister_focus", &RovuHighlight::OnUnregisterFocus},
};
const Properties<RovuHighlight> RovuHighlight::kProperties = {};

void RovuHighlight::Init() {
    if (TheUI) TheUI->InitResources(StaticClassName());
    Register<RovuHighlight>();
}

// ---- The focus. Its changes reach the scene of the focus panel; other scenes' are not meant.

PanelDir* RovuHighlight::Panel() const { return dynamic_cast<PanelDir*>(Dir()); }

void RovuHighlight::OnRegisterFocus() {
    if (++mRegisterCount != 1) return;
    PanelDir* const panel = Panel();
    if (panel) panel->AddSink(this, UIComponentFocusChangeMsg::Type());
    SetTarget(panel ? panel->FocusComponent() : nullptr, true);
}

void RovuHighlight::OnUnregisterFocus() {
    if (mRegisterCount == 0 || --mRegisterCount != 0) return;
    if (PanelDir* const panel = Panel()) panel->RemoveSink(this, UIComponentFocusChangeMsg::Type());
}

DataNode RovuHighlight::OnFocusChange(Args args) {
    const UIComponentFocusChangeMsg change(args.Message());
    if (!change.Scene() || change.Scene() == Panel()) SetTarget(change.NewFocus(), false);
    return DataNode::Unhandled();
}

void RovuHighlight::SetTarget(UIComponent* target, bool immediate) {
    if (target == this) target = nullptr;
    SetTransParent(target, true);
    mStartTime = TheTaskMgr.UISeconds();
    mSlide.mFrom = LocalXfm().v;
    mSlide.mTo = target ? Vector3() : mSlide.mFrom;
    if (immediate) mSlide.mFrom = mSlide.mTo;
    UpdateTargetEdge(target);
}

void RovuHighlight::UpdateTargetEdge(RndTransformable* target) {
    const auto* const label = dynamic_cast<const UILabel*>(target);
    if (!mTextEdge || !label) return;
    const RndText* const text = label->TextObj();
    mEdgeSlide.mFrom = mEdgeSlide.mTo = mTextEdge->LocalXfm().v;
    mEdgeSlide.mTo.x = text ? text->GetStringWidthUTF8(text->Text(), nullptr, false, nullptr) : 0;
}

Vector3 RovuHighlight::Slide::At(float part) const {
    Vector3 place;
    Interp(mFrom, mTo, part, place);
    return place;
}

// ---- While it is up

void RovuHighlight::Enter() {
    OnRegisterFocus();
    UIComponent::Enter();
}

void RovuHighlight::Exit() {
    OnUnregisterFocus();
    UIComponent::Exit();
}

void RovuHighlight::Poll() {
    UIComponent::Poll();
    const UIPanel* const focus = TheUI->FocusPanel();
    SetState(focus && focus->LoadedDir() && focus->LoadedDir() == Dir() ? kNormal : kDisabled);

    const float now = TheTaskMgr.UISeconds();
    mStartTime = std::min(mStartTime, now); // the clock may have started again
    const float part = mAnimDuration > 0 ? std::clamp((now - mStartTime) / mAnimDuration, 0.0f, 1.0f) : 1;
    SetLocalPos(mSlide.At(part));
    if (!mTextEdge) return;
    if (mEdgeSlide.mTo.x == 0) UpdateTargetEdge(TransParent()); // its text may have come later
    if (mEdgeSlide.mTo.x != 0) mTextEdge->SetLocalPos(mEdgeSlide.At(part));
}

void RovuHighlight::Update() {
    UIComponent::Update();
    mHelpLabel = ResourceDir() ? ResourceDir()->TryFind<RovuLabel>("helptext.lbl") : nullptr;
    mTextEdge = FromLook<RndTransformable>(*this, "text_edge");
    mMirrorMats = ListFromLook<RndMat>(*this, "mirror_mats");
    if (TypeDef()) TypeDef()->FindData("anim_duration", mAnimDuration);
    if (mTextEdge) mEdgeSlide.mFrom = mEdgeSlide.mTo = mTextEdge->LocalXfm().v;
}

void RovuHighlight::DrawShowing() {
    if (mHelpLabel) mHelpLabel->SetShowing(GetState() != kDisabled);
    UpdateMeshes(GetState());
    DrawLook(*this);
}

RndDrawable* RovuHighlight::CollideShowing(const Segment& segment, float& distance, Plane& plane) {
    RndDir* const look = PlaceLook(*this);
    return look && look->CollideShowing(segment, distance, plane) ? this : nullptr;
}

int RovuHighlight::CollidePlane(const Plane& plane) {
    RndDir* const look = PlaceLook(*this);
    return look ? look->CollidePlane(plane) : 0;
}

// ---- The record

void RovuHighlight::SyncRecord(Record& record) {
    record.Revision(kRovuHighlightRevision);
    UIComponent::SyncRecord(record);
}
