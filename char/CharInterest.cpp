#include "char/CharInterest.h"

#include "core/DataUtl.h"
#include "core/Rand.h"
#include "core/Record.h"
#include "core/Trig.h"
#include "render/Cam.h"
#include "render/Graph.h"
#include "render/Rnd.h"

#include <cstring>

const Messages<CharInterest> CharInterest::kMessages = {};

const Properties<CharInterest> CharInterest::kProperties = {
    {"max_view_angle", &CharInterest::mMaxViewAngle, &CharInterest::SyncMaxViewAngle},
    {"priority", &CharInterest::mPriority},
    {"min_look_time", &CharInterest::mMinLookTime},
    {"max_look_time", &CharInterest::mMaxLookTime},
    {"refractory_period", &CharInterest::mRefractoryPeriod},
    {"dart_ruleset_override", &CharInterest::mDartRules},
    {"category_flags", &CharInterest::SyncFlags},
    {"overrides_min_target_dist", &CharInterest::mOverridesMinTargetDist},
    {"min_target_dist_override", &CharInterest::mMinTargetDist},
};

void CharInterest::SyncMaxViewAngle() { mCosMaxViewAngle = std::cos(mMaxViewAngle * kRadiansPerDegree); }

// ---- Categories

static bool FindCategory(const DataNode& name, int& bits) {
    constexpr char kPrefix[] = "BIT_";
    if (name.Type() != kDataSymbol) {
        bits = name.Int();
        return true;
    }
    const char* const text = name.LiteralStr();
    const bool prefixed = std::strncmp(text, kPrefix, std::strlen(kPrefix)) == 0;
    const DataArray* const macro = prefixed ? DataGetMacro(text + std::strlen(kPrefix)) : nullptr;
    if (macro) bits = macro->Int(0);
    return macro;
}

bool SyncInterestCategories(int& flags, DataNode& value, DataArray* path, int index, PropOp op) {
    if (index == path->Size()) return PropSync(flags, value, path, index, op);
    int bits = 0;
    if (index + 1 != path->Size() || !FindCategory(path->Value(index), bits)) return false;
    if (op == kPropGet) value = DataNode(int((flags & bits) > 0));
    if (op == kPropSet) flags = value.Int() ? flags | bits : flags & ~bits;
    return true;
}

bool CharInterest::SyncFlags(CharInterest& interest, DataNode& value, DataArray* path, int index, PropOp op) {
    return SyncInterestCategories(interest.mCategoryFlags, value, path, index, op);
}

// ---- Looking

bool CharInterest::IsWithinViewCone(const Vector3& from, const Vector3& direction) {
    const Vector3 way = Normalized(WorldXfm().v - from);
    return Dot(direction, way) >= mCosMaxViewAngle;
}

float CharInterest::ComputeScore(const Vector3& forward, const Vector3& from, const Vector3& lookDirection,
                                 float invMaxDistSq, int mask, bool acceptUncategorised) {
    if (!IsMatchingFilterFlags(mask) && !(acceptUncategorised && mCategoryFlags == 0)) return -1;
    const float closeness = 1 - DistanceSquared(WorldXfm().v, from) * invMaxDistSq;
    const float ahead = IsWithinViewCone(from, forward), turnedTo = IsWithinViewCone(from, lookDirection);
    float score = -0.99f + (closeness + ahead + turnedTo);
    if (score >= 0) score += RandomFloat(-0.25f, 0.25f);
    return score * mPriority;
}

// Where it is, and how far eyes dart around it.
void CharInterest::Highlight() {
    const Vector3 place = WorldXfm().v;
    RndGraph* const marks = RndGraph::GetOneFrame();
    marks->AddSphere(place, 1, {1, 0, 0}, 8);
    Vector2 onScreen;
    if (RndCam::sCurrent && RndCam::sCurrent->WorldToScreen(place, onScreen) > 0)
        marks->AddString(Name(), {onScreen.x * TheRnd->Width() - 30, onScreen.y * TheRnd->Height() + 15},
                         {1, 1, 1});
    if (!mDartRules) return;
    marks->AddSphere(place, mDartRules->mData.minRadius, {0.7f, 0.7f, 0.7f}, 8);
    marks->AddSphere(place, mDartRules->mData.maxRadius, {1, 1, 1}, 8);
}

// ---- Records and copies

void CharInterest::SyncFields(Record& record, int revision) {
    record(mMaxViewAngle, mPriority, mMinLookTime, mMaxLookTime, mRefractoryPeriod);
    if (revision > 1 && revision < 6) record.Skip<String>();
    if (revision > 5) record(mDartRules);
    if (revision > 2) record(mCategoryFlags);
    if (revision == 3) record.Skip<bool>();
    if (revision > 4) record(mOverridesMinTargetDist, mMinTargetDist);
    SyncMaxViewAngle();
}
