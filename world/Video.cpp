#include "world/Video.h"

#include "core/Record.h"
#include "core/Task.h"
#include "render/Cam.h"
#include "render/Rnd.h"
#include "world/Dir.h"

#include <algorithm>
#include <cmath>

const Messages<VideoScreen> VideoScreen::kMessages = {};
const Properties<VideoScreen> VideoScreen::kProperties = {
    {"screen_material", &VideoScreen::mScreenMat, &VideoScreen::SetupMaterials},
    {"snow_movie", &VideoScreen::mSnowMovie, &VideoScreen::SetupMaterials},
    {"movie", &VideoScreen::mMovie},
    {"target", &VideoScreen::mTarget, &VideoScreen::ForgetTargetPart},
    {"target_part", &VideoScreen::mTargetPart},
    {"override_tex", &VideoScreen::mOverrideTex, &VideoScreen::RestartMovie},
    {"target_min_size", &VideoScreen::mTargetMinSize},
    {"target_scale", &VideoScreen::mTargetScale},
    {"target_max_expand", &VideoScreen::mTargetMaxExpand},
    {"snow_blend", &VideoScreen::mSnowBlend},
};

static float Now() { return TheTaskMgr.Seconds(TaskMgr::kSet); }

VideoScreen::VideoScreen() : mSnowMat(Yrn::Object::New<RndMat>()), mFrameTex(Yrn::Object::New<RndTex>()) {
    RestartMovie();
    if (mFrameTex) mFrameTex->SetBitmap(0, 0, 0, RndTex::kBackBuffer, false, nullptr);
    if (!mSnowMat) return;
    mSnowMat->MakeWhite();
    mSnowMat->SetTexWrap(RndMat::kTexWrapClamp);
    mSnowMat->SetZMode(RndMat::kZModeTransparent);
}

VideoScreen::~VideoScreen() {
    if (mScreenMat && mScreenMat->mNextPass == mSnowMat.get()) mScreenMat->mNextPass = nullptr;
}

void VideoScreen::RestartMovie() { mMovieStart = Now(); }

void VideoScreen::SetupMaterials() {
    if (mScreenMat) {
        mScreenMat->mUseEnviron = mScreenMat->mPrelit = false;
        mScreenMat->SetBlend(RndMat::kBlendSrc);
        mScreenMat->SetTexWrap(RndMat::kTexWrapClamp);
        mScreenMat->mNextPass = mSnowMovie ? mSnowMat.get() : nullptr;
        mScreenMat->MarkColor();
    }
    if (mSnowMovie && mSnowMat) mSnowMat->SetDiffuseTex(mSnowMovie->Tex());
}

// ---- Each frame

void VideoScreen::Poll() {
    if (!mScreenMat) return;
    Window window;
    if (mOverrideTex)
        ShowTexture(mOverrideTex);
    else if (FindCloseUp(window))
        ShowCloseUp(window);
    else
        ShowTexture(mMovie ? mMovie->Tex() : nullptr);
    PollSnow();
    if (mMovie) mMovie->SetFrame(mOverrideTex ? 0 : (Now() - mMovieStart) * 30, 1);
}

void VideoScreen::ShowTexture(RndTex* tex) {
    mScreenMat->SetDiffuseTex(tex);
    mScreenMat->SetTexGen(RndMat::kTexGenNone);
}

void VideoScreen::PollSnow() {
    if (!mSnowMovie || !mSnowMat) return;
    if (mSnowBlend == 0 || mSnowBlend == 1) {
        mSnowMat->SetBlend(mSnowBlend == 0 ? RndMat::kBlendDest : RndMat::kBlendSrc);
    } else {
        mSnowMat->SetAlpha(mSnowBlend);
        mSnowMat->SetBlend(RndMat::kBlendSrcAlpha);
    }
    mSnowMovie->SetFrame(Now() * 1000, 1);
}

// ---- The close-up, cut out of the picture on show

// Between frames the current camera may be anybody's.
RndCam* VideoScreen::ViewingCam() { return TheWorld && TheWorld->Cam() ? TheWorld->Cam() : RndCam::sCurrent; }

// Below 0 where nothing of the target can be seen.
float VideoScreen::WantedSize(RndCam& cam) const {
    Sphere sphere;
    if (!mTarget->MakeWorldSphere(sphere, false) || sphere > cam.WorldFrustum()) return -1;
    Vector3 view;
    Multiply(sphere.center, cam.ViewXfm(), view);
    const float size = view.y == 0 ? 1e30f : std::abs(sphere.radius * cam.YScale() / view.y);
    return size / mTargetScale;
}

bool VideoScreen::FindCloseUp(Window& window) const {
    RndCam* const cam = ViewingCam();
    if (!cam || !mTarget || !mTarget->Showing()) return false;
    const Vector3 middle = mTargetPart ? mTargetPart->WorldXfm().v : mTarget->WorldXfm().v;
    if (cam->WorldToScreen(middle, window.mMiddle) <= 0) return false;

    const auto& [x, y] = window.mMiddle;
    const float wanted = WantedSize(*cam), across = 2 / TheRnd->YRatio();
    window.mSize =
        std::min({wanted, x * across, 2 * y, (1 - x) * across, 2 * (1 - y)}); // stays on the screen
    return window.mSize > 0 && window.mSize >= mTargetMinSize && wanted / window.mSize <= mTargetMaxExpand;
}

void VideoScreen::ShowCloseUp(const Window& window) {
    const float size = window.mSize;
    mScreenMat->SetDiffuseTex(mFrameTex.get());
    mScreenMat->SetTexGen(RndMat::kTexGenXfm);
    mScreenMat->SetTexXfm({{size, 0, 0, 0, size, 0, 0, 0, 1},
                           {(0.5f - window.mMiddle.x) / size, (window.mMiddle.y - 0.5f) / size, 0}});
}

void VideoScreen::SyncFields(Record& record, int revision) {
    record(mScreenMat, mSnowMovie, mMovie, mTarget, mTargetPart, mTargetMinSize, mTargetMaxExpand,
           mSnowBlend);
    if (revision == 0) record.Skip<bool>();
    if (revision > 1) record(mTargetScale);
    if (record.Loading()) SetupMaterials();
}
