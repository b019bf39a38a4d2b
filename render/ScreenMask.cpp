#include "render/ScreenMask.h"

#include "core/Record.h"
#include "render/Rnd.h"

namespace {

constexpr int kRevision = 1;

} // namespace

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

void RndScreenMask::SyncRecord(Record& record) {
    record.Revision(kRevision);
    Yrn::Object::SyncRecord(record);
    RndDrawable::SyncRecord(record);
    record(mMat, mColor, mRect);
}

void RndScreenMask::Copy(const Yrn::Object* from, CopyType type) {
    Yrn::Object::Copy(from, type);
    RndDrawable::Copy(from, type);
    const auto* other = dynamic_cast<const RndScreenMask*>(from);
    if (!other) return;
    mMat = other->mMat;
    mColor = other->mColor;
    mRect = other->mRect;
}
