#include "render/TransAnim.h"

#include "core/Trig.h"
#include "render/Draw.h"
#include "render/OldKeys.h"

#include <algorithm>
#include <cmath>

namespace {

// The keys from one frame up to another.
template <class Keys> void RemoveKeys(Keys& keys, float start, float end) {
    typename std::remove_cvref_t<decltype(keys[0].value)> const *prev, *next;
    float fraction;
    const int from = keys.AtFrame(start, prev, next, fraction), to = keys.AtFrame(end, prev, next, fraction);
    if (from < to) keys.erase(keys.begin() + from, keys.begin() + to);
}

} // namespace

const Messages<RndTransAnim> RndTransAnim::kMessages = {
    {"trans", &RndTransAnim::AnimTarget},
    {"set_trans", &RndTransAnim::SetTarget},
    {"remove_rot_keys",
     [](RndTransAnim& anim, Args args) { RemoveKeys(anim.RotKeys(), args.Float(0), args.Float(1)); }},
    {"remove_trans_keys",
     [](RndTransAnim& anim, Args args) { RemoveKeys(anim.TransKeys(), args.Float(0), args.Float(1)); }},
    {"num_trans_keys", [](RndTransAnim& anim) { return int(anim.TransKeys().size()); }},
    {"num_rot_keys", [](RndTransAnim& anim) { return int(anim.RotKeys().size()); }},
    {"num_scale_keys", [](RndTransAnim& anim) { return int(anim.ScaleKeys().size()); }},
    {"add_trans_key",
     [](RndTransAnim& anim, Args args) {
         const Vector3 position(args.Float(0), args.Float(1), args.Float(2));
         anim.TransKeys().Add(position, args.Float(3), false);
     }},
    {"add_rot_key",
     [](RndTransAnim& anim, Args args) {
         Vector3 euler(args.Float(0), args.Float(1), args.Float(2));
         euler *= kRadiansPerDegree;
         Yrn::Quat rotation;
         rotation.Set(euler);
         anim.RotKeys().Add(rotation, args.Float(3), false);
     }},
    {"add_scale_key",
     [](RndTransAnim& anim, Args args) {
         const Vector3 scale(args.Float(0), args.Float(1), args.Float(2));
         anim.ScaleKeys().Add(scale, args.Float(3), false);
     }},
    {"set_trans_spline", [](RndTransAnim& anim, Args args) { anim.GetStyle().mTransSpline = args.Bool(0); }},
    {"set_scale_spline", [](RndTransAnim& anim, Args args) { anim.GetStyle().mScaleSpline = args.Bool(0); }},
    {"set_rot_slerp", [](RndTransAnim& anim, Args args) { anim.GetStyle().mRotSlerp = args.Bool(0); }},
};

const Properties<RndTransAnim> RndTransAnim::kProperties = {
    {"keys_owner", &RndTransAnim::KeysOwner, &RndTransAnim::SetKeysOwner},
};

// ---- From keys to a transform

void ScaleRotation(const Vector3& scale, Yrn::Matrix3& m) {
    const auto visible = [](float s) { return std::fabs(s) < 1e-6f ? 1e-6f : s; };
    Scale(Vector3(visible(scale.x), visible(scale.y), visible(scale.z)), m, m);
}

void RndTransAnim::MakeTransform(float frame, Transform& xfm, bool reset, float blend) {
    RndTransAnim* owner = this;
    while (owner->KeysOwner() != owner) owner = owner->KeysOwner();
    if (owner != this) return owner->MakeTransform(frame, xfm, reset, blend);

    Vector3 direction;
    if (!mTransKeys.empty())
        frame = Travel(frame, blend, xfm.v, mStyle.mFollowPath ? &direction : nullptr);
    else if (reset)
        xfm.v = {};

    // The scale is taken out first: the rotation is blended without it, and the keys replace it.
    Vector3 scale;
    if (!mScaleKeys.empty()) {
        MakeScale(xfm.m, scale);
        const auto inverse = [](float s) { return s == 0 ? 1 : 1 / s; };
        Scale(Vector3(inverse(scale.x), inverse(scale.y), inverse(scale.z)), xfm.m, xfm.m);
    }
    if (!mRotKeys.empty())
        Turn(frame, blend, xfm.m);
    else if (reset)
        xfm.m.Identity();

    if (mStyle.mFollowPath && !mTransKeys.empty()) {
        const Vector3 up = mRotKeys.empty() ? Vector3(0, 0, 1) : xfm.m.z;
        const Vector3 side = Cross(direction, up);
        if (LengthSquared(side) > 0) MakeRotMatrix(direction, up, xfm.m); // else it stands, or goes along up
    }
    if (mScaleKeys.empty()) return;
    Vector3 keyed;
    InterpVector(mScaleKeys, mStyle.mScaleSpline, frame, keyed, nullptr);
    if (blend != 1) Interp(scale, keyed, blend, keyed);
    ScaleRotation(keyed, xfm.m);
}

// Answers the frame for rotation and scale: where the way repeats, they do as well.
float RndTransAnim::Travel(float frame, float blend, Vector3& position, Vector3* direction) const {
    Vector3 travelled;
    const float period = mTransKeys.LastFrame() - mTransKeys.FirstFrame();
    if (mStyle.mRepeatTrans && period > 0) {
        const float rounds = std::floor((frame - mTransKeys.FirstFrame()) / period);
        frame -= rounds * period;
        travelled = mTransKeys.back().value - mTransKeys.front().value;
        travelled *= rounds;
    }
    Vector3 keyed;
    InterpVector(mTransKeys, mStyle.mTransSpline, frame, keyed, direction);
    keyed += travelled;
    Interp(position, keyed, blend, position);
    return frame;
}

void RndTransAnim::Turn(float frame, float blend, Yrn::Matrix3& m) const {
    Yrn::Quat rotation;
    if (mStyle.mRotSpline) {
        QuatSpline(mRotKeys, frame, rotation);
    } else {
        const Yrn::Quat *prev, *next;
        float fraction;
        mRotKeys.AtFrame(frame, prev, next, fraction);
        Interp(*prev, *next, fraction, rotation);
    }
    if (blend != 1) Interp(Yrn::Quat(m), rotation, blend, rotation);
    MakeRotMatrix(rotation, m);
}

// ---- Driving the target

void RndTransAnim::SetFrame(float frame, float blend) {
    RndAnimatable::SetFrame(frame, blend);
    if (mTarget) MakeTransform(frame, mTarget->DirtyLocalXfm(), false, blend);
}

void RndTransAnim::SetKey(float frame) {
    if (!mTarget) return;
    const Transform& xfm = mTarget->LocalXfm();
    Yrn::Matrix3 rotation;
    Normalize(xfm.m, rotation);
    Vector3 scale;
    MakeScale(xfm.m, scale);
    TransKeys().Add(xfm.v, frame, true);
    RotKeys().Add(Yrn::Quat(rotation), frame, true);
    ScaleKeys().Add(scale, frame, true);
}

float RndTransAnim::StartFrame() {
    return std::min({RotKeys().FirstFrame(), ScaleKeys().FirstFrame(), TransKeys().FirstFrame()});
}
float RndTransAnim::EndFrame() {
    return std::max({RotKeys().LastFrame(), ScaleKeys().LastFrame(), TransKeys().LastFrame()});
}

// ---- Records and copies

namespace {

// Some records hold a list in both forms: the old one counts unless it is empty.
template <class T> void LoadOldKeys(Record& record, Keys<T, T>& keys, int tangentFloats, bool always) {
    Keys<T, T> old = ReadKeysWithTangents<T>(record.Stream(), tangentFloats);
    if (always || !old.empty()) keys.swap(old);
}

void SyncFlag(Record& record, bool& flag, bool asNumber) {
    if (!asNumber) return record(flag);
    int number = 0;
    record(number);
    flag = number != 0;
}

} // namespace

void RndTransAnim::LoadOldMoves(Record& record, int revision) {
    LoadOldKeys(record, mTransKeys, 9, revision == 2);
    LoadOldKeys(record, mRotKeys, 11, revision == 2);
    record.Skip<int>();
}

void RndTransAnim::LoadOldScales(Record& record, int revision) {
    if (revision == 1) record(mScaleKeys);
    LoadOldKeys(record, mScaleKeys, 9, revision == 2);
}

void RndTransAnim::SyncFields(Record& record, int revision) {
    if (revision < 6) RndDrawable::DumpLoad(record.Stream());
    record(mTarget);
    if (revision != 2) record(mRotKeys, mTransKeys);
    SyncKeysOwner(record);
    if (revision < 3) LoadOldMoves(record, revision);
    SyncFlag(record, mStyle.mTransSpline, revision < 4);
    record(mStyle.mRepeatTrans);
    if (revision > 2)
        record(mScaleKeys);
    else if (revision > 0)
        LoadOldScales(record, revision);
    if (revision > 0) SyncFlag(record, mStyle.mScaleSpline, revision < 4);
    if (revision > 1)
        record(mStyle.mFollowPath);
    else
        mStyle.mFollowPath = RotKeys().empty() && TransKeys().size() > 1;
    if (revision > 3) record(mStyle.mRotSlerp);
    if (revision > 6) record(mStyle.mRotSpline);
}

void RndTransAnim::Print() {
    TheDebug << "   trans: " << SafeName(mTarget) << "\n   framesOwner: " << SafeName(KeysOwner())
             << "\n   rotKeys: " << mRotKeys << "\n   transKeys: " << mTransKeys
             << "\n   scaleKeys: " << mScaleKeys << "\n   transSpline: " << mStyle.mTransSpline
             << "\n   scaleSpline: " << mStyle.mScaleSpline << "\n   rotSlerp: " << mStyle.mRotSlerp
             << "\n   rotSpline: " << mStyle.mRotSpline << "\n   repeatTrans: " << mStyle.mRepeatTrans
             << "\n   followPath: " << mStyle.mFollowPath << "\n";
}
