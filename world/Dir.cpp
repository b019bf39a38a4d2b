#include "world/Dir.h"

#include "core/DataUtl.h"
#include "render/Rnd.h"
#include "render/Visit.h"
#include "ui/UI.h"
#include "world/SpotlightDrawer.h"

#include <algorithm>

WorldDir* TheWorld = nullptr;

const Messages<WorldDir> WorldDir::kMessages = {
    {"start_blur",
     [](WorldDir& world, Args args) {
         const int units = Clamp(0, kTaskNumUnits - 1, args.Int(2));
         world.StartBlur(args.Float(0), args.Float(1), TaskUnits(units));
     }},
};

namespace {

// A type that outranks the others: of the scenes that are there, its own is the one that is shown.
bool IsMainType(const WorldDir& world) {
    static const Symbol kWorld("world"), kScene("scene");
    return world.Type() == kWorld || world.Type() == kScene;
}

bool MayReplace(const WorldDir& former, const WorldDir& next) {
    static const Symbol kVenue("venue");
    if (IsMainType(former) && !IsMainType(next)) return false;
    return former.Type() != kVenue || next.Type() != kVenue;
}

} // namespace

void SetTheWorld(WorldDir* world) {
    if (TheWorld && world && !MayReplace(*TheWorld, *world)) return;
    TheWorld = world;
    DataVariable("world") = DataNode(static_cast<Yrn::Object*>(world));
}

void WorldDir::Init() {
    Yrn::Object::Register<WorldDir>();
    SetTheWorld(nullptr);
}

// The glow is light by itself, over everything.
WorldDir::WorldDir() : mGlowMat(Yrn::Object::New<RndMat>()) {
    if (!mGlowMat) return;
    mGlowMat->SetBlend(RndMat::kBlendSrcAlpha);
    mGlowMat->SetZMode(RndMat::kZModeDisable);
    mGlowMat->mPrelit = true;
    mGlowMat->mUseEnviron = false;
}

WorldDir::~WorldDir() {
    SpotlightDrawer::ClearLights();
    if (TheWorld == this) SetTheWorld(nullptr);
}

// ---- Messages: its managers answer too

DataNode WorldDir::Handle(DataArray* message, bool warn) {
    DataNode answer = mCameraManager.Handle(message);
    if (answer.Type() == kDataUnhandled) answer = mLightPresetManager.Handle(message);
    return answer.Type() != kDataUnhandled ? answer : PanelDir::Handle(message, warn);
}

// ---- Its contents

void WorldDir::SyncObjects() {
    PanelDir::SyncObjects();
    if (mJustLoaded) {
        mJustLoaded = false;
        if (mLoadedCamPlace && Cam()) Cam()->SetLocalXfm(*mLoadedCamPlace);
        ApplyOverrides(true);
    }
    mCameraManager.SyncObjects();
    mLightPresetManager.SyncObjects();
    mCrowds.clear();
    for (ObjDirItr<WorldCrowd> crowd(this, true); crowd; ++crowd) mCrowds.push_back(crowd);
    const bool mayRule = IsMainType(*this) || !TheWorld || !IsMainType(*TheWorld);
    if (mayRule && TheWorld != this) SetTheWorld(this);
    mDrawCursor = 0;
}

void WorldDir::SetCrowds(const ObjVector<CamShotCrowd>& wanted) {
    for (WorldCrowd* const crowd : mCrowds) {
        const auto setting = std::find_if(wanted.begin(), wanted.end(),
                                          [&](const CamShotCrowd& one) { return one.mCrowd.Ptr() == crowd; });
        crowd->SetShowing(setting != wanted.end());
        if (setting != wanted.end()) crowd->SetRotation(setting->mRotate);
    }
}

void WorldDir::SetCrowdAnimOverride(Symbol anim) {
    for (WorldCrowd* const crowd : mCrowds) crowd->SetAnimOverride(anim);
}

// ---- Polling

// Frames may leave the world out. What is polled then sees all the time that has passed since it was polled
// last.
void WorldDir::Poll() {
    if (this != TheWorld) return PanelDir::Poll();
    float steps[kTaskNumUnits];
    for (int i = 0; i < kTaskNumUnits; ++i) {
        steps[i] = TheTaskMgr.DeltaTime(TaskUnits(i));
        mSkippedTime[i] += steps[i];
    }
    const bool polls = mJustEntered || !TheRnd || (TheRnd->ProcCmds() & kProcessPost);
    mJustEntered = false;
    if (!polls) return;

    for (int i = 0; i < kTaskNumUnits; ++i) {
        TheTaskMgr.SetDeltaTime(TaskUnits(i), mSkippedTime[i]);
        mSkippedTime[i] = 0;
    }
    PollWorld();
    for (int i = 0; i < kTaskNumUnits; ++i) TheTaskMgr.SetDeltaTime(TaskUnits(i), steps[i]);
}

void WorldDir::PollWorld() {
    const ObjPtr<WorldDir> alive(nullptr, this);
    static const Message sMessage("select_camera");
    Export(sMessage, true);
    if (!alive) return;
    mCameraManager.PrePoll();
    mLightPresetManager.Poll();
    PanelDir::Poll();
    if (alive) mCameraManager.Poll();
}

void WorldDir::Enter() {
    mBlur.mEnd = BlurState().mEnd;
    mLightPresetManager.Enter();
    mCameraManager.Enter();
    PanelDir::Enter();
    std::fill(std::begin(mSkippedTime), std::end(mSkippedTime), 0.0f);
    mJustEntered = true;
    if (TheRnd) {
        TheRnd->SetProcAndLock(false);
        TheRnd->ResetProcCounter();
    }
    mDrawCursor = 0;
}

void WorldDir::StartBlur(float first, float second, TaskUnits units) {
    mBlur = {units, TheTaskMgr.Time(units) + first, second, mBlurAlpha};
}

// ---- Drawing

void WorldDir::SelectView() {
    if (Cam() && Cam() != RndCam::sCurrent) Cam()->Select();
    RndEnviron* const environ = Environ() ? Environ() : TheUI ? TheUI->GetEnv() : nullptr;
    if (environ && environ != RndEnviron::sCurrent) environ->Select(nullptr);
}

void WorldDir::DrawShowing() {
    if (mSpotlightDrawer) mSpotlightDrawer->Select();
    if (this == TheWorld) return DrawWorld();
    if (Cam() && Cam() != RndCam::sCurrent) Cam()->Select();
    DrawSplitWorld();
}

void WorldDir::DrawWorld() {
    static const Symbol kTimer("world");
    const AutoTimer timer(kTimer);
    CamShot* const shot = CamShot::sCurrent;
    SelectView();
    DrawContents(shot);
    if (shot && (TheRnd->ProcCmds() & kProcessWorld)) DrawGlow(*shot);
    TheRnd->EndWorld();
    if (shot && !shot->PostProcOverrides().empty()) {
        SelectView();
        for (RndDrawable* const draw : shot->PostProcOverrides())
            if (draw) draw->Draw();
    }
}

void WorldDir::DrawContents(CamShot* shot) {
    if (!shot || shot->DrawOverrides().empty()) return RndDir::DrawShowing();
    if (!(TheRnd->ProcCmds() & kProcessWorld)) return;
    for (RndDrawable* const draw : shot->DrawOverrides())
        if (draw) draw->Draw();
}

void WorldDir::DrawGlow(const CamShot& shot) {
    const Spotlight* const spot = shot.GlowSpot();
    if (!spot || !spot->Showing() || spot->GetIntensity() <= 0) return;
    constexpr float kStrength = 0.25f;
    const Yrn::Color& color = spot->GetColor();
    TheRnd->DrawRect({0, 0, float(TheRnd->Width()), float(TheRnd->Height())},
                     {color.r, color.g, color.b, kStrength}, mGlowMat.get(), nullptr, nullptr);
}

// A world in another one is drawn in two frames where the renderer shares out its work, each time about as
// long as half of what both took.
void WorldDir::DrawSplitWorld() {
    static const Symbol kTimer("world");
    const Timer* const timer = AutoTimer::GetTimer(kTimer);
    if (!timer || TheRnd->ProcCmds() == kProcessAll) return RndDir::DrawShowing();
    if (TheRnd->LastProcCmds() & kProcessWorld) mSplitBudgets[0] = timer->LastMs();
    if (TheRnd->LastProcCmds() & kProcessChars) mSplitBudgets[1] = timer->LastMs();
    if (TheRnd->ProcCmds() != kProcessPost) DrawShowingBudget((mSplitBudgets[0] + mSplitBudgets[1]) / 2);
}

bool WorldDir::DrawShowingBudget(float milliseconds) {
    const Visit visit(*this, Visit::kFollowCircles);
    if (visit.Refused()) return true;
    const RndEnvironTracker lit(Environ(), &WorldXfm().v);
    const bool begins = TheRnd->ProcCmds() & kProcessWorld; // the other frame draws all the rest
    if (begins) mDrawCursor = 0;

    constexpr float kMargin = 1, kUnlimited = 1e30f;
    Timer timer;
    timer.Start();
    for (; mDrawCursor < Draws().size(); ++mDrawCursor) {
        const float left = begins ? milliseconds - timer.SplitMs() : kUnlimited;
        if (left <= kMargin) return false;
        RndDrawable* const draw = Draws()[mDrawCursor];
        if (draw && !draw->DrawBudget(left)) return false;
    }
    return true;
}
