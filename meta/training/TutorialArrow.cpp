#include "meta/training/TutorialArrow.h"

#include "core/MakeString.h"
#include "core/Task.h"
#include "game/RovuUserMgr.h"
#include "hud/GemTrackDir.h"
#include "render/Rnd.h"
#include "track/GemTrack.h"
#include "ui/PanelDir.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <numbers>

namespace {

constexpr float kFramesPerSecond = 15;
constexpr float kBobSpeed = 3; // radians a second
constexpr float kBobHeight = 0.01f;
constexpr float kSize = 1.5f;

// The way from the target on the screen, whose y runs down, and the arrow's up in the world.
struct Side {
    Vector2 screen;
    Vector3 up;
};
constexpr Side kSides[kNumArrowDirections] = {
    {{0, 1}, {0, 0, 1}},
    {{-1, 0}, {1, 0, 0}},
    {{0, -1}, {0, 0, -1}},
    {{1, 0}, {-1, 0, 0}},
};

} // namespace

GemTrack* GetTutorialGemTrack() {
    RovuUser* const user = TheRovuUserMgr ? TheRovuUserMgr->GetParticipantByIndex(0) : nullptr;
    return user ? dynamic_cast<GemTrack*>(user->GetTrack()) : nullptr;
}

// ---- One arrow

TutorialArrow::TutorialArrow(PanelDir* scene, ArrowDirection direction, float distance)
    : mDirection(std::clamp(direction, kArrowBelow, kArrowRight)), mDistance(distance),
      mStateStart(TheTaskMgr.TutorialSeconds()) {
    if (scene) FindArt(scene);
    HandleAspect();
}

void TutorialArrow::FindArt(PanelDir* scene) {
    mMesh = scene->Find<RndMesh>("arrow.mesh");
    mAnim = scene->Find<RndAnimatable>("arrow.anim");
}

void TutorialArrow::HandleAspect() {
    constexpr float kFactors[] = {16 / 9.0f, 4 / 3.0f, 1};
    const bool across = mDirection == kArrowLeft || mDirection == kArrowRight;
    mFactor = across && TheRnd ? kFactors[std::clamp<int>(TheRnd->GetAspect(), 0, 2)] : 1;
}

void TutorialArrow::Exit() {
    mState = kLeaving;
    mStateStart = TheTaskMgr.TutorialSeconds();
}

void TutorialArrow::HandleState() {
    const float end = mAnim ? mAnim->EndFrame() : 0;
    const float played = (TheTaskMgr.TutorialSeconds() - mStateStart) * kFramesPerSecond;
    float frame = end;
    if (mState == kEntering) {
        frame = std::min(played, end);
        if (played >= end) mState = kShown;
    } else if (mState == kShown) {
        mBobPhase =
            std::fmod(mBobPhase + kBobSpeed * TheTaskMgr.DeltaTutorialSeconds(), std::numbers::pi_v<float>);
        mBob = kBobHeight * std::abs(std::sin(mBobPhase));
    } else if (mState == kLeaving) {
        frame = std::max(end - played, 0.0f);
        if (played > end) mState = kDone;
    }
    if (mAnim) mAnim->SetFrame(frame, 1);
}

void TutorialArrow::Draw() {
    RndCam* const camera = GetCamera();
    if (!camera) {
        if (mState == kLeaving) mState = kDone; // nobody sees it leave
        return;
    }
    HandleState();
    RndCam* const viewer = RndCam::sCurrent;
    if (IsDone() || !mMesh || !viewer) return;

    // From the target's place on the screen to the arrow's, and back into the world that the panel is drawn
    // in
    Vector2 screen;
    camera->WorldToScreen(GetTransform().v, screen);
    const Vector2& away = kSides[mDirection].screen;
    const float distance = mDistance * mFactor + mBob;
    screen = {screen.x + away.x * distance, screen.y + away.y * distance};
    Vector3 position;
    viewer->ScreenToWorld(screen, mMesh->WorldXfm().v.y - viewer->WorldXfm().v.y, position);
    DrawAt(position);
}

// The mesh is lent: whatever else it serves for finds it as it was.
void TutorialArrow::DrawAt(const Vector3& position) {
    const Transform kept = mMesh->WorldXfm();
    const float scale = kSize * Length(kept.m.x);
    const Vector3 forward(0, 1, 0);
    const Vector3 right = Normalized(Cross(forward, kSides[mDirection].up));
    const Vector3 up = Cross(right, forward);

    Transform place;
    place.m.x = right * scale;
    place.m.y = forward * scale;
    place.m.z = up * scale;
    place.v = position;
    mMesh->SetWorldXfm(place);
    mMesh->SetShowing(true);
    mMesh->DrawShowing();
    mMesh->SetWorldXfm(kept);
    mMesh->SetShowing(false);
}

// ---- At a note

Transform GemTutorialArrow::GetTransform() {
    const GemManager& gems = *GetTutorialGemTrack()->GetGemManager();
    return gems.LaneXfm(mSlot, gems.GetGem(mGem).Start());
}

RndCam* GemTutorialArrow::GetCamera() {
    const GemTrack* const track = GetTutorialGemTrack();
    const GemManager* const gems = track ? track->GetGemManager() : nullptr;
    if (!gems || !gems->IsGem(mGem) || mSlot < 0 || mSlot >= kNumTrackLanes) return nullptr;
    auto* const scene = dynamic_cast<GemTrackDir*>(track->GetDir());
    return scene ? scene->GetGameCam() : nullptr;
}

// ---- At an object

const Messages<RndDrawCallback> RndDrawCallback::kMessages = {};
const Properties<RndDrawCallback> RndDrawCallback::kProperties = {};

void RndDrawCallback::DrawShowing() { mArrows.SetCamera(this, RndCam::sCurrent); }

RndCam* TransformTutorialArrow::GetCamera() {
    auto* const drawn = dynamic_cast<RndDrawable*>(mTarget.Ptr());
    RndCam* const own = drawn ? drawn->CamOverride() : nullptr;
    return own ? own : mCamera.Ptr();
}

// ---- All of them

void TutorialArrows::PointArrow(PanelDir* scene, ArrowDirection direction, RndTransformable* target,
                                float distance) {
    auto* const neighbours = target ? dynamic_cast<RndDir*>(target->Dir()) : nullptr;
    if (!neighbours || !dynamic_cast<RndDrawable*>(target)) return;

    auto* const callback = new RndDrawCallback(*this);
    callback->SetName(MakeString("callback%d", GetLowestCallbackId()), neighbours);
    const auto* const road = dynamic_cast<TrackDir*>(neighbours);
    if (RndGroup* const drawn = road ? road->DrawGroup() : nullptr)
        drawn->AddObject(callback);
    else
        neighbours->SyncDrawables();
    mArrows.push_back({std::make_unique<TransformTutorialArrow>(scene, target, direction, distance),
                       ObjPtr<RndDrawCallback>(nullptr, callback)});
}

int TutorialArrows::GetLowestCallbackId() const {
    constexpr size_t kLetters = 8; // of "callback"
    const auto taken = [this](int id) {
        return std::ranges::any_of(mArrows, [id](const ArrowStruct& arrow) {
            return arrow.mCallback && std::atoi(arrow.mCallback->Name() + kLetters) == id;
        });
    };
    int id = 0;
    while (taken(id)) ++id;
    return id;
}

void TutorialArrows::DeleteCallback(ArrowStruct& arrow) {
    RndDrawCallback* const callback = arrow.mCallback;
    if (!callback) return;
    auto* const neighbours = dynamic_cast<RndDir*>(callback->Dir());
    delete callback;
    if (neighbours) neighbours->SyncDrawables();
}

void TutorialArrows::RemoveArrow(const RndTransformable* target) {
    const auto found =
        std::ranges::find(mArrows, target, [](const auto& arrow) { return arrow.mArrow->Target(); });
    if (target && found != mArrows.end()) found->mArrow->Exit();
}

void TutorialArrows::PointGemArrow(PanelDir* scene, ArrowDirection direction, int gem, int slot,
                                   float distance) {
    mGemArrows.push_back(std::make_unique<GemTutorialArrow>(scene, gem, slot, direction, distance));
}

void TutorialArrows::RemoveGemArrow(int gem, int slot) {
    const auto found = std::ranges::find_if(mGemArrows, [gem, slot](const auto& arrow) {
        return arrow->GetGemId() == gem && arrow->GetSlot() == slot;
    });
    if (found != mGemArrows.end()) (*found)->Exit();
}

void TutorialArrows::ClearAllArrows() {
    for (ArrowStruct& arrow : mArrows) DeleteCallback(arrow);
    mArrows.clear();
    mGemArrows.clear();
}

void TutorialArrows::SetCamera(const RndDrawCallback* callback, RndCam* camera) {
    const auto found =
        std::ranges::find(mArrows, callback, [](const auto& arrow) { return arrow.mCallback.Ptr(); });
    if (found != mArrows.end()) found->mArrow->SetCamera(camera);
}

void TutorialArrows::Draw() {
    for (ArrowStruct& arrow : mArrows) {
        if (arrow.mArrow->IsDone())
            DeleteCallback(arrow);
        else
            arrow.mArrow->Draw();
    }
    std::erase_if(mArrows, [](const ArrowStruct& arrow) { return !arrow.mCallback; });
    std::erase_if(mGemArrows, [](const auto& arrow) { return arrow->IsDone(); });
    for (const auto& arrow : mGemArrows) arrow->Draw();
}
