#include "render/TexRenderer.h"

#include "core/Record.h"
#include "render/Env.h"
#include "render/Rnd.h"

const Messages<RndCamShot> RndCamShot::kMessages = {};
const Properties<RndCamShot> RndCamShot::kProperties = {};

const Messages<RndTexRenderer> RndTexRenderer::kMessages = {
    {"set_dirty", &RndTexRenderer::SetDirty},
};

const Properties<RndTexRenderer> RndTexRenderer::kProperties = {
    {"draw", &RndTexRenderer::mDraw, &RndTexRenderer::SetDirty},
    {"output_texture", &RndTexRenderer::mOutputTexture, &RndTexRenderer::SetDirty},
    {"camera", &RndTexRenderer::mCamera, &RndTexRenderer::SetDirty},
    {"force", &RndTexRenderer::mForce},
    {"draw_pre_clear", &RndTexRenderer::mDrawPreClear, &RndTexRenderer::UpdatePreClearState},
    {"draw_world_only", &RndTexRenderer::mDrawWorldOnly},
};

RndTexRenderer::~RndTexRenderer() {
    if (TheRnd) TheRnd->RemovePreClearDraw(this);
    delete mOwnCamera.Ptr();
}

void RndTexRenderer::SetDraw(RndDrawable* draw) {
    mDraw = draw;
    SetDirty();
}

void RndTexRenderer::SetOutputTexture(RndTex* tex) {
    mOutputTexture = tex;
    SetDirty();
}

void RndTexRenderer::SetCamShot(RndCamShot* shot) {
    mCamShot = shot;
    SetDirty();
}

void RndTexRenderer::UpdatePreClearState() {
    if (!TheRnd) return;
    TheRnd->RemovePreClearDraw(this);
    if (mDrawPreClear) TheRnd->AddPreClearDraw(this);
}

// ---- Animation: the drawn object's

template <class F> void RndTexRenderer::WithAnimatable(F function) {
    auto* const animatable = dynamic_cast<RndAnimatable*>(mDraw.Ptr());
    if (!animatable || mBusy) return;
    const ObjPtr<RndTexRenderer> self(nullptr, this); // a frame may set off anything
    mBusy = true;
    function(*animatable);
    if (self) mBusy = false;
}

void RndTexRenderer::SetFrame(float frame, float blend) {
    RndAnimatable::SetFrame(frame, blend);
    WithAnimatable([&](RndAnimatable& drawn) {
        SetDirty();
        drawn.SetFrame(frame, blend);
    });
}

float RndTexRenderer::StartFrame() {
    float start = 0;
    WithAnimatable([&](RndAnimatable& drawn) { start = drawn.StartFrame(); });
    return start;
}

float RndTexRenderer::EndFrame() {
    float end = 0;
    WithAnimatable([&](RndAnimatable& drawn) { end = drawn.EndFrame(); });
    return end;
}

void RndTexRenderer::ListAnimChildren(std::list<RndAnimatable*>& children) const {
    if (auto* animatable = dynamic_cast<RndAnimatable*>(mDraw.Ptr())) children.push_back(animatable);
}

// ---- Drawing

void RndTexRenderer::ListDrawChildren(std::list<RndDrawable*>& children) {
    if (mDraw) children.push_back(mDraw);
}

void RndTexRenderer::DrawShowing() {
    if (mBusy || !mDraw || !mOutputTexture || (!mDirty && !mForce)) return;
    if (mDrawPreClear && !TheRnd->DrawingPreClear()) return; // its turn was before the picture
    if (mDrawWorldOnly && !(TheRnd->ProcCmds() & kProcessWorld)) return;
    mBusy = true;
    DrawToTexture();
    mBusy = false;
    mDirty = mForce;
}

// The shot's view, the object's own camera, the one that was set, or one that just holds the object.
RndCam* RndTexRenderer::ChooseCamera() {
    if (!mCamShot) {
        if (RndCam* own = mDraw->CamOverride()) return own;
        if (mCamera) return mCamera;
    }
    if (!mOwnCamera) mOwnCamera = Yrn::Object::New<RndCam>();
    if (!mOwnCamera) return nullptr;
    if (mCamShot)
        mCamShot->PlaceCamera(*mOwnCamera.Ptr());
    else
        FitCamera(*mOwnCamera.Ptr());
    return mOwnCamera;
}

// Before the drawn object, as near as shows all of it.
void RndTexRenderer::FitCamera(RndCam& cam) {
    Sphere sphere;
    if (!mDraw->MakeWorldSphere(sphere, true)) return;
    constexpr float kFov = 0.6f;
    const float distance = sphere.radius / std::sin(kFov / 2);
    const Vector3 center = sphere.center;
    cam.SetFrustum(std::max(distance - sphere.radius, distance / 500), distance + sphere.radius, kFov);
    cam.SetLocalXfm({{}, {center.x, center.y - distance, center.z}});
}

void RndTexRenderer::DrawToTexture() {
    RndCam* const former = RndCam::sCurrent;
    RndCam* const cam = ChooseCamera();
    if (!cam) return;
    RndTex* const formerTarget = cam->TargetTex();
    cam->SetTargetTex(mOutputTexture);
    cam->Select();
    DrawBefore();
    mDraw->DrawShowing();
    DrawAfter();
    // Selecting another camera finishes the texture.
    RndCam* const next = former && former != cam ? former : TheRnd->DefaultCam();
    if (next && next != cam) next->Select();
    cam->SetTargetTex(formerTarget);
    if (cam == former) cam->Select(); // the picture goes on with it
}

// ---- Records and copies

void RndTexRenderer::SyncFields(Record& record, int) {
    record(mDraw, mOutputTexture, mCamera, mForce, mDrawPreClear, mDrawWorldOnly);
    if (record.Saving()) return;
    SetDirty();
    UpdatePreClearState();
}
