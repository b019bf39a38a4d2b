// What scripts and files know of a particle system.
#include "render/Part.h"

#include "core/Dir.h"
#include "core/FileUtil.h"
#include "core/MakeString.h"
#include "core/Record.h"
#include "core/Rot.h"
#include "core/Trig.h"

#include <algorithm>

namespace {

constexpr int kPartRevision = 37;

using Sys = RndParticleSys;
using Settings = ParticleSettings;

template <auto Field> bool AlphaOf(Sys& sys, DataNode& value, DataArray* path, int index, PropOp op) {
    return PropSync((sys.*Field).a, value, path, index, op);
}

// A range of angles, kept in radians and shown in degrees. What is not set does not change.
template <auto Field> bool DegreesOf(Sys& sys, DataNode& value, DataArray* path, int index, PropOp op) {
    Vector2& range = sys.*Field;
    const Vector2 before(range.x * kDegreesPerRadian, range.y * kDegreesPerRadian);
    Vector2 degrees = before;
    const bool found = PropSync(degrees, value, path, index, op);
    if (degrees.x != before.x) range.x = degrees.x * kRadiansPerDegree;
    if (degrees.y != before.y) range.y = degrees.y * kRadiansPerDegree;
    return found;
}

template <auto Field> void SetRange(Sys& sys, Args args) {
    const float low = args.Float(0), high = args.Float(1);
    (sys.*Field).Set(low, high);
}

Yrn::Color ColorFrom(const DataArray* channels) {
    if (!channels || channels->Size() < 4) return {1, 1, 1, 1};
    return {channels->Float(0), channels->Float(1), channels->Float(2), channels->Float(3)};
}

template <auto Low, auto High> void SetColors(Sys& sys, Args args) {
    sys.*Low = ColorFrom(args.Array(0));
    sys.*High = ColorFrom(args.Array(1));
}

template <auto Low, auto High> void SetPackedColors(Sys& sys, Args args) {
    sys.*Low = Yrn::Color(args.Int(0));
    sys.*High = Yrn::Color(args.Int(1));
    (sys.*Low).a = args.Float(2);
    (sys.*High).a = args.Float(3);
}

} // namespace

const Messages<Sys> Sys::kMessages = {
    {"hi_emit_rate", [](Sys& sys) { return std::max(sys.mEmitRate.x, sys.mEmitRate.y); }},
    {"set_start_color", SetColors<&Settings::mStartColorLow, &Settings::mStartColorHigh>},
    {"set_end_color", SetColors<&Settings::mEndColorLow, &Settings::mEndColorHigh>},
    {"set_start_color_int", SetPackedColors<&Settings::mStartColorLow, &Settings::mStartColorHigh>},
    {"set_end_color_int", SetPackedColors<&Settings::mEndColorLow, &Settings::mEndColorHigh>},
    {"set_emit_rate", SetRange<&Settings::mEmitRate>},
    {"add_emit_rate",
     [](Sys& sys, Args args) { // answers whether it has run dry
         const float delta = args.Float(0);
         sys.mEmitRate = {std::max(sys.mEmitRate.x + delta, 0.0f), std::max(sys.mEmitRate.y + delta, 0.0f)};
         return sys.mEmitRate == Vector2(0, 0);
     }},
    {"set_burst_interval",
     [](Sys& sys, Args args) {
         sys.mMaxBurst = args.Int(0);
         sys.mTimeBetween = {args.Float(1), args.Float(2)};
     }},
    {"set_burst_peak", SetRange<&Settings::mPeakRate>},
    {"set_burst_length", SetRange<&Settings::mDuration>},
    {"launch_part", [](Sys& sys) { sys.ExplicitParticles(1, false); }},
    {"launch_parts", &Sys::ExplicitParticles},
    {"set_life", SetRange<&Settings::mLife>},
    {"set_speed", SetRange<&Settings::mSpeed>},
    {"set_rotate",
     [](Sys& sys, Args args) {
         sys.mSpin = args.Bool(0);
         sys.mRPM = {args.Float(1), args.Float(2)};
     }},
    {"set_swing_arm",
     [](Sys& sys, Args args) {
         sys.mStartOffset = {args.Float(0), args.Float(1)};
         sys.mEndOffset = {args.Float(2), args.Float(3)};
     }},
    {"set_drag", [](Sys& sys, Args args) { sys.mDrag = args.Float(0); }},
    {"set_alignment",
     [](Sys& sys, Args args) {
         sys.mVelocityAlign = args.Bool(0);
         sys.mStretchWithVelocity = args.Bool(1);
         sys.mConstantArea = args.Bool(2);
         sys.mStretchScale = args.Float(3);
     }},
    {"set_start_size", SetRange<&Settings::mStartSize>},
    {"set_mat", [](Sys& sys, Args args) { sys.mMat = args.Obj<RndMat>(0); }},
    {"set_pos",
     [](Sys& sys, Args args) {
         sys.mBoxExtent1 = {args.Float(0), args.Float(1), args.Float(2)};
         sys.mBoxExtent2 = {args.Float(3), args.Float(4), args.Float(5)};
     }},
    {"set_mesh", &Sys::SetMesh},
    {"active_particles", [](Sys& sys) { return sys.mNumParticles > 0; }},
    {"max_particles", &Sys::MaxParticles},
    {"set_relative_parent",
     [](Sys& sys, Args args) { sys.SetRelativeMotion(sys.mRelativeMotion, args.Obj<RndTransformable>(0)); }},
    {"clear_all_particles", &Sys::FreeAllParticles},
};

const Properties<Sys> Sys::kProperties = {
    {"max_parts", [](Sys& sys) { return sys.mMaxParts; },
     [](Sys& sys, const DataNode& value) { sys.SetPool(value.Int(), sys.mType); }},
    {"fancy", [](Sys& sys) { return sys.mType; },
     [](Sys& sys, const DataNode& value) { sys.SetPool(sys.mMaxParts, value.Int() ? kFancy : kPlain); }},
    {"preserve", &Sys::mPreserve},
    {"emit_rate", &Sys::mEmitRate},
    {"life", &Sys::mLife},
    {"box_extent_1", &Sys::mBoxExtent1},
    {"box_extent_2", &Sys::mBoxExtent2},
    {"speed", &Sys::mSpeed},
    {"pitch", DegreesOf<&Settings::mPitch>},
    {"yaw", DegreesOf<&Settings::mYaw>},
    {"mesh_emitter", &Sys::MeshEmitter, &Sys::SetMesh},
    {"subsamples", [](Sys& sys) { return sys.mSubSamples; },
     [](Sys& sys, const DataNode& value) { sys.SetSubSamples(value.Int()); }},
    {"max_burst", &Sys::mMaxBurst},
    {"time_between", &Sys::mTimeBetween},
    {"peak_rate", &Sys::mPeakRate},
    {"duration", &Sys::mDuration},

    {"start_size", &Sys::mStartSize},
    {"delta_size", &Sys::mDeltaSize},
    {"grow_ratio", [](Sys& sys) { return sys.mGrowRatio; },
     [](Sys& sys, const DataNode& value) { sys.SetGrowRatio(value.Float()); }},
    {"shrink_ratio", [](Sys& sys) { return sys.mShrinkRatio; },
     [](Sys& sys, const DataNode& value) { sys.SetShrinkRatio(value.Float()); }},
    {"start_color_low", &Sys::mStartColorLow},
    {"start_color_high", &Sys::mStartColorHigh},
    {"start_alpha_low", AlphaOf<&Settings::mStartColorLow>},
    {"start_alpha_high", AlphaOf<&Settings::mStartColorHigh>},
    {"mid_color_ratio", &Sys::mMidColorRatio},
    {"mid_color_low", &Sys::mMidColorLow},
    {"mid_color_high", &Sys::mMidColorHigh},
    {"mid_alpha_low", AlphaOf<&Settings::mMidColorLow>},
    {"mid_alpha_high", AlphaOf<&Settings::mMidColorHigh>},
    {"end_color_low", &Sys::mEndColorLow},
    {"end_color_high", &Sys::mEndColorHigh},
    {"end_alpha_low", AlphaOf<&Settings::mEndColorLow>},
    {"end_alpha_high", AlphaOf<&Settings::mEndColorHigh>},
    {"mat", &Sys::mMat},
    {"screen_aspect", &Sys::mScreenAspect},
    {"velocity_align", &Sys::mVelocityAlign},
    {"stretch_with_velocity", &Sys::mStretchWithVelocity},
    {"stretch_scale", &Sys::mStretchScale},
    {"constant_area", &Sys::mConstantArea},
    {"perspective", &Sys::mPerspective},

    {"force_dir", &Sys::mForceDir},
    {"drag", &Sys::mDrag},
    {"bounce", &Sys::mBounce},
    {"bubble", &Sys::mBubble},
    {"bubble_period", &Sys::mBubblePeriod},
    {"bubble_size", &Sys::mBubbleSize},
    {"spin", &Sys::mSpin},
    {"rpm", &Sys::mRPM},
    {"rpm_drag", &Sys::mRPMDrag},
    {"random_direction", &Sys::mRandomDirection},
    {"start_offset", &Sys::mStartOffset},
    {"end_offset", &Sys::mEndOffset},
    {"relative_parent", [](Sys& sys) { return sys.mRelativeParent.Ptr(); },
     [](Sys& sys, const DataNode& value) {
         sys.SetRelativeMotion(sys.mRelativeMotion, dynamic_cast<RndTransformable*>(value.GetObj()));
     }},
    {"relative_motion", [](Sys& sys) { return sys.mRelativeMotion; },
     [](Sys& sys, const DataNode& value) { sys.SetRelativeMotion(value.Float(), sys.mRelativeParent); }},

    {"frame_drive", [](Sys& sys) { return sys.mFrameDrive; },
     [](Sys& sys, const DataNode& value) { sys.SetFrameDrive(value.Int()); }},
    {"pause_offscreen", [](Sys& sys) { return sys.mPauseOffscreen; },
     [](Sys& sys, const DataNode& value) { sys.SetPauseOffscreen(value.Int()); }},
    {"pre_spawn", &Sys::mPreSpawn},
    {"account_for_triplebuffer", &Sys::mAheadOfDisplay},
};

// ---- The record

void Sys::SyncRecord(Record& record) {
    const int revision = record.Revision(kPartRevision);
    if (revision >= 23) Yrn::Object::SyncRecord(record);
    if (revision >= 28) Yrn::Object::SyncRecord(record); // once more, as something that is polled
    if (revision >= 1) {
        RndAnimatable::SyncRecord(record);
        RndTransformable::SyncRecord(record);
        RndDrawable::SyncRecord(record);
    }
    SyncBirth(record, revision);
    SyncLooks(record, revision);
    SyncMotion(record, revision);
    SyncClock(record, revision);
    if (mPreSpawn) mPreSpawnPending = true;
    SyncParticles(record, revision);
    if (record.Saving()) return;
    mAheadOfDisplay = true;
    mSkippedFrames = 0;
    mLastFrame = mFrame;
}

void Sys::SyncBirth(Record& record, int revision) {
    record(mLife);
    if (revision >= 36) record(mScreenAspect);
    record(mBoxExtent1, mBoxExtent2, mSpeed, mPitch, mYaw, mEmitRate);
    if (revision >= 33) record(mMaxBurst, mTimeBetween, mPeakRate, mDuration);
    record(mStartSize);
    if (revision >= 16) record(mDeltaSize);
    record(mStartColorLow, mStartColorHigh, mEndColorLow, mEndColorHigh);
    if (revision >= 26)
        record(mBounce);
    else
        LoadOldBounce(record, revision);
}

// The floor used to be a plane of the system's own. Now it is an object, which can also move.
void Sys::LoadOldBounce(Record& record, int revision) {
    if (revision <= 1) return record.Skip<std::vector<Plane>>();
    bool bounces = false;
    record(bounces);
    Plane plane;
    if (revision >= 12) {
        record(plane);
    } else {
        Vector3 point, normal;
        record(point, normal);
        plane.Set(point, normal);
    }
    const Vector3 normal = plane.Normal();
    if (!bounces || !Dir() || !(LengthSquared(normal) > 0)) return;
    mBounce = Yrn::Object::New<RndTransformable>();
    mBounce->SetName(MakeString("%s_bounce.trans", FileGetBase(Name())), Dir());
    Transform xfm;
    xfm.m.z = Normalized(normal);
    xfm.m.x = Cross({0, 1, 0}, xfm.m.z);
    if (LengthSquared(xfm.m.x) == 0) xfm.m.x = {1, 0, 0}; // a wall across the way
    xfm.m.x = Normalized(xfm.m.x);
    xfm.m.y = Cross(xfm.m.z, xfm.m.x);
    xfm.v = plane.On();
    mBounce->SetLocalXfm(xfm);
}

void Sys::SyncLooks(Record& record, int revision) {
    record(mForceDir, mMat);
    if (revision == 24) {
        String name;
        record(name);
        if (!mMat && !name.empty() && Dir()) mMat = LookupOrCreateMat(name.c_str(), Dir());
    }
    if (revision >= 18) {
        int type = mType;
        record(type, mGrowRatio, mShrinkRatio, mMidColorRatio, mMidColorLow, mMidColorHigh);
        mType = Type(type & 1);
    }
    if (revision <= 12) record.Skip<int>();
    int size = mMaxParts;
    record(size);
    mMaxParts = Clamp(0, 0x7FFF, size);
    if (revision >= 3 && revision <= 12) record.Skip<int>();
}

void Sys::SyncMotion(Record& record, int revision) {
    if (revision >= 4) record(mBubblePeriod, mBubbleSize, mBubble);
    if (revision >= 30) record(mSpin, mRPM, mRPMDrag);
    if (revision >= 37) record(mRandomDirection);
    if (revision >= 30) record(mDrag);
    if (revision >= 32)
        record(mStartOffset, mEndOffset, mVelocityAlign, mStretchWithVelocity, mConstantArea, mStretchScale);
    if (revision >= 34) record(mPerspective);
    if (revision >= 5 && revision <= 14) {
        bool test = false;
        record(test);
        if (mMat) mMat->SetZMode(test ? RndMat::kZModeTransparent : RndMat::kZModeDisable);
    }
    if (revision >= 6 && revision <= 16) record.Skip<String>();
    if (revision == 8) record.Skip<bool>();
    if (revision == 13) record.Skip<int>();
}

void Sys::SyncClock(Record& record, int revision) {
    if (revision >= 20) {
        record(mRelativeMotion);
    } else if (revision >= 13) {
        bool follows = false;
        record(follows);
        mRelativeMotion = follows;
    }
    ObjPtr<RndTransformable> parent(this, mRelativeParent);
    if (revision >= 27) record(parent);
    if (record.Loading()) SetRelativeMotion(mRelativeMotion, parent);
    if (revision >= 19) record(mMeshEmitter);
    if (revision >= 31 || revision == 21) record(mSubSamples);
    if (record.Loading()) SetSubSamples(mSubSamples);
    if (record.Loading()) { // as it was before there was a choice
        mFrameDrive = true;
        mPauseOffscreen = mPreSpawn = mPreserve = false;
    }
    if (revision >= 28) record(mFrameDrive);
    if (revision >= 35) record(mPauseOffscreen);
    if (revision >= 29) record(mPreSpawn);
    if (revision >= 11) record(mPreserve);
}

// A particle that stands still is its place, its colour and its size.
void Sys::SyncParticles(Record& record, int revision) {
    if (record.Loading()) SetPool(mMaxParts, mType);
    if (revision < 11 || !mPreserve) return;
    const auto sync = [&](RndParticle& particle) {
        Vector3 position = particle.pos;
        record(position, particle.invLife, particle.color, particle.size);
        particle.pos = position;
    };
    int count = mNumParticles;
    record(count);
    if (record.Saving()) {
        for (RndParticle* at = mParticles; at; at = at->next) sync(*at);
        return;
    }
    for (; count > 0 && !record.Stream().Fail(); --count) {
        RndParticle beyond;
        RndParticle* const particle = AllocParticle();
        if (particle) {
            particle->angle = particle->swing = 0;
            particle->vel.Zero();
        }
        sync(particle ? *particle : beyond);
    }
}

// ---- Copies

void Sys::Copy(const Yrn::Object* from, CopyType type) {
    Yrn::Object::Copy(from, type);
    RndAnimatable::Copy(from, type);
    RndTransformable::Copy(from, type);
    RndDrawable::Copy(from, type);
    const auto* other = dynamic_cast<const Sys*>(from);
    if (!other || other == this) return;
    mPreserve = other->mPreserve;
    if (mPreserve) CopyParticles(*other);
    if (type == kCopyPartial) return;

    static_cast<Settings&>(*this) = *other;
    mMeshEmitter = other->mMeshEmitter;
    mFrameDrive = other->mFrameDrive;
    mPauseOffscreen = other->mPauseOffscreen;
    mAheadOfDisplay = other->mAheadOfDisplay;
    mPreSpawnPending = mPreSpawn;
    mSkippedFrames = mPollFrame = 0;
    if (!mPreserve) SetPool(other->mMaxParts, other->mType);
    SetRelativeMotion(other->mRelativeMotion,
                      other->mRelativeParent == other ? this : other->mRelativeParent.Ptr());
    SetSubSamples(other->mSubSamples);
}

void Sys::CopyParticles(const Sys& other) {
    SetPool(other.mMaxParts, other.mType);
    for (const RndParticle* at = other.mParticles; at; at = at->next) {
        RndParticle* const copy = AllocParticle();
        if (!copy) break;
        RndParticle *const prev = copy->prev, *const next = copy->next;
        static_cast<RndFancyParticle&>(*copy) = static_cast<const RndFancyParticle&>(*at);
        copy->prev = prev;
        copy->next = next;
    }
    mLastFrame = mFrame;
}
