#include "render/Flare.h"

#include "core/Record.h"
#include "render/Cam.h"
#include "render/Rnd.h"

#include <algorithm>

namespace {

// A prelit material shows the rectangle's colour, any other one its own.
void DrawFaded(const Yrn::Rect& rect, RndMat& mat, float strength) {
    const Yrn::Color full = mat.mColor;
    mat.mColor = {full.r * strength, full.g * strength, full.b * strength, full.a * strength};
    mat.MarkColor();
    TheRnd->DrawRect(rect, mat.mColor, &mat, nullptr, nullptr);
    mat.mColor = full;
    mat.MarkColor();
}

} // namespace

const Messages<RndFlare> RndFlare::kMessages = {{"restart", &RndFlare::Restart}};

const Properties<RndFlare> RndFlare::kProperties = {
    {"mat", &RndFlare::mMat},
    {"sizes", &RndFlare::mSizes},
    {"range", &RndFlare::mRange},
    {"steps", &RndFlare::Steps, &RndFlare::SetSteps},
    {"point_test", &RndFlare::PointTest, &RndFlare::SetPointTest},
};

RndFlare::~RndFlare() {
    if (TheRnd) TheRnd->RemovePointTest(this);
}

void RndFlare::SetSteps(int steps) { mSteps = std::max(steps, 1); }

void RndFlare::SetPointTest(bool test) {
    if (mPointTest && !test && TheRnd) TheRnd->RemovePointTest(this);
    mPointTest = test;
}

void RndFlare::Mats(std::list<RndMat*>& mats, bool) {
    if (mMat) mats.push_back(mMat);
}

// Its rectangle for DrawRect, whose pixels span the camera's part of the screen; false when that is outside,
// or behind the camera. `center` is in fractions of the whole screen.
bool RndFlare::FindRect(Yrn::Rect& rect, Vector2& center, float& distance) {
    RndCam& cam = *RndCam::sCurrent;
    distance = cam.WorldToScreen(WorldXfm().v, center);
    if (distance <= 0) return false;
    const float along =
        mRange.y == mRange.x ? 0 : std::clamp((distance - mRange.x) / (mRange.y - mRange.x), 0.f, 1.f);
    const float height = Interp(mSizes.x, mSizes.y, along), width = height * TheRnd->YRatio();
    const Yrn::Rect& view = cam.ScreenRect();
    const Vector2 size = TheRnd->TargetSize(), scale(size.x / view.w, size.y / view.h);
    rect.Set((center.x - view.x - width / 2) * scale.x, (center.y - view.y - height / 2) * scale.y,
             width * scale.x, height * scale.y);
    return rect.x < size.x && rect.x + rect.w > 0 && rect.y < size.y && rect.y + rect.h > 0;
}

void RndFlare::Fade() {
    const int goal = mVisible ? mSteps : 0;
    if (mRestart)
        mStep = goal;
    else
        mStep += mStep < goal ? 1 : mStep > goal ? -1 : 0;
    mRestart = false;
}

void RndFlare::DrawShowing() {
    if (TheRnd->DrawMode() != 0 || !RndCam::sCurrent) return;
    Yrn::Rect rect;
    Vector2 center;
    float distance;
    if (!FindRect(rect, center, distance)) {
        mStep = 0;
        return;
    }
    if (mPointTest)
        TheRnd->TestPoint(this, center, distance);
    else
        mVisible = true;
    // After a restart the first answer of the test counts.
    if (mRestart && mPointTest && !mTestReady) return;
    Fade();
    if (mStep == 0 || !mMat) return;
    DrawFaded(rect, *mMat.Ptr(), float(std::min(mStep, mSteps)) / mSteps);
}

void RndFlare::SyncFields(Record& record, int) {
    record(mMat, mSizes, mRange, mSteps, mPointTest);
    if (record.Saving()) return;
    SetSteps(mSteps);
    if (!mPointTest && TheRnd) TheRnd->RemovePointTest(this);
}
