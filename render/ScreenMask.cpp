#include "render/ScreenMask.h"

#include "render/Rnd.h"

const Messages<RndScreenMask> RndScreenMask::kMessages = {};
const Properties<RndScreenMask> RndScreenMask::kProperties = {
    {"mat", &RndScreenMask::mMat},
    {"color", &RndScreenMask::mColor},
    {"alpha", [](RndScreenMask& mask) { return mask.mColor.a; },
     [](RndScreenMask& mask, const DataNode& value) { mask.mColor.a = value.Float(); }},
    {"screen_rect", &RndScreenMask::mRect},
};

void RndScreenMask::DrawShowing() {
    const auto [width, height] = TheRnd->TargetSize();
    TheRnd->DrawRect({mRect.x * width, mRect.y * height, mRect.w * width, mRect.h * height}, mColor, mMat,
                     nullptr, nullptr);
}

void RndScreenMask::Mats(std::list<RndMat*>& mats, bool) {
    if (mMat) mats.push_back(mMat);
}

void RndScreenMask::SyncFields(Record& record, int) { record(mMat, mColor, mRect); }
