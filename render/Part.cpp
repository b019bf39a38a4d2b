#include "render/Part.h"

#include "core/MemMgr.h"
#include "core/Rand.h"
#include "core/Rot.h"
#include "core/Trig.h"
#include "render/Utl.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr int kSharedParticles = 2560;
constexpr int kMaxFromShared = 250; // for one system
constexpr int kMaxCount = 0x7FFF;   // of whatever files and scripts count
constexpr float kFramesPerSecond = 30;
// Of the samples in a step, the waves at a time and the steps that fill a system. These multiply into the
// work of one update, and more of any than there can be particles would show nothing more.
constexpr int kMaxSteps = kMaxFromShared;

std::unique_ptr<ParticleCommonPool> sSharedPool;

} // namespace

void InitParticleSystem() {
    const MemHeapScope heap(MemFindHeap("fast"));
    if (!sSharedPool) sSharedPool = std::make_unique<ParticleCommonPool>(kSharedParticles);
}

// ---- Pools

ParticleCommonPool::ParticleCommonPool(int size) : mParticles(size) {
    for (int i = size - 1; i >= 0; --i) FreeParticle(&mParticles[i]);
}

RndParticle* ParticleCommonPool::AllocateParticle() {
    RndParticle* const particle = mFree;
    if (particle) mFree = particle->next;
    return particle;
}

void ParticleCommonPool::FreeParticle(RndParticle* particle) {
    particle->next = mFree;
    mFree = particle;
}

void RndParticleSys::SetPool(int size, Type type) {
    if (mPreserve) return SetPersistentPool(size, type);
    FreeAllParticles();
    mMaxParts = Clamp(0, kMaxFromShared, size);
    mType = type;
    mOwnPool.reset();
}

void RndParticleSys::SetPersistentPool(int size, Type type) {
    FreeAllParticles();
    mMaxParts = Clamp(0, kMaxCount, size);
    mType = type;
    mOwnPool = std::make_unique<ParticleCommonPool>(mMaxParts);
}

RndParticle* RndParticleSys::AllocParticle() {
    if (!mOwnPool && !sSharedPool) InitParticleSystem();
    RndParticle* const particle = (mOwnPool ? mOwnPool : sSharedPool)->AllocateParticle();
    if (!particle) return nullptr;
    particle->prev = nullptr;
    particle->next = mParticles;
    if (mParticles) mParticles->prev = particle;
    mParticles = particle;
    ++mNumParticles;
    return particle;
}

RndParticle* RndParticleSys::FreeParticle(RndParticle* particle) {
    if (!particle) return nullptr;
    RndParticle* const next = particle->next;
    if (next) next->prev = particle->prev;
    (particle == mParticles ? mParticles : particle->prev->next) = next;
    (mOwnPool ? mOwnPool : sSharedPool)->FreeParticle(particle);
    --mNumParticles;
    return next;
}

void RndParticleSys::FreeAllParticles() {
    while (mParticles) FreeParticle(mParticles);
    mOwed = 0;
}

void RndParticleSys::ExplicitParticles(int count, bool now) {
    if (!now) {
        mLaunches = std::min(mLaunches + Clamp(0, kMaxCount, count), kMaxCount);
        return;
    }
    const Transform toParticles = MakeLocToRel();
    for (; count > 0; --count) {
        RndParticle* const particle = AllocParticle();
        if (!particle) return;
        InitParticle(CalcFrame(), static_cast<RndFancyParticle&>(*particle), toParticles);
    }
}

// ---- The clock

void RndParticleSys::Enter() {
    mPollFrame = 0;
    mPreSpawnPending = mPreSpawn;
    RndPollable::Enter();
}

bool RndParticleSys::Idle() const {
    return !mParticles && !mLaunches && mEmitRate.x <= 0 && mEmitRate.y <= 0 && mMaxBurst <= 0;
}

void RndParticleSys::Poll() {
    if (mFrameDrive) return;
    mPollFrame +=
        kFramesPerSecond * (GetRate() == kRateUI ? TheTaskMgr.DeltaUISeconds() : TheTaskMgr.DeltaSeconds());
    constexpr int kPollsToCull = 60;
    if (mPollsSinceDrawn == 0) {
        if (Showing() && !Idle())
            CatchUp();
        else
            mLastFrame = CalcFrame(); // no time is owed when it goes on
    } else if (mPollsSinceDrawn % kPollsToCull == 0 && !mPreserve) {
        const float frame = CalcFrame();
        for (RndParticle* at = mParticles; at;)
            at = frame >= at->deathFrame || frame < at->birthFrame ? FreeParticle(at) : at->next;
    }
    if (mSubSamples > 0 && IsDirty()) mLastEmitterXfm = MakeLocToRel();
    ++mPollsSinceDrawn;
}

void RndParticleSys::CatchUp() {
    UpdateRelativeXfm();
    UpdateParticles();
}

void RndParticleSys::DrawShowing() {
    if (!mFrameDrive && mPollsSinceDrawn > 1)
        CatchUp();
    else if (mFrameDrive || mRelativeMotion == 1)
        UpdateRelativeXfm();
    mPollsSinceDrawn = 0;
}

void RndParticleSys::SetFrame(float frame, float blend) {
    RndAnimatable::SetFrame(frame, blend);
    if (!mFrameDrive) return;
    UpdateParticles();
    mLastFrame = frame;
    mSkippedFrames = 0;
}

float RndParticleSys::EndFrame() { return std::max(mLife.x, mLife.y); }

void RndParticleSys::SetFrameDrive(bool on) {
    mFrameDrive = on;
    if (on)
        mLastFrame = mFrame;
    else
        mPollsSinceDrawn = 0;
    mSkippedFrames = 0;
}

void RndParticleSys::SetPauseOffscreen(bool on) {
    mPauseOffscreen = on;
    mSkippedFrames = 0;
}

// The clock's frame at the time when the picture is seen.
float RndParticleSys::DrawnFrame() const {
    const bool inTime = Units() != kTaskBeats;
    return CalcFrame() + (mAheadOfDisplay && inTime ? 0.0666664f * FramesPerUnit() : 0);
}

void RndParticleSys::UpdateParticles() {
    if (mPreserve) return;
    float frame = DrawnFrame();
    if (mPreSpawnPending) {
        RunFastForward();
        if (!mFrameDrive) mLastFrame = frame;
        return;
    }
    float dt = frame - mLastFrame;
    if (!mFrameDrive) mLastFrame = frame;
    if (dt <= 0) return;
    if (mPauseOffscreen) {
        constexpr float kMaxStep = 4;
        mSkippedFrames += std::max(dt - kMaxStep, 0.0f);
        dt = std::min(dt, kMaxStep);
        frame -= mSkippedFrames;
    }
    MoveParticles(frame, dt);
    if (mLaunches || mEmitRate.x > 0 || mEmitRate.y > 0 || mMaxBurst) Emit(frame, dt, MakeLocToRel());
}

// Fills the system as if it had been running for as long as a particle lives.
void RndParticleSys::RunFastForward() {
    mPreSpawnPending = false;
    const float rate = (mEmitRate.x + mEmitRate.y) / 2, life = (mLife.x + mLife.y) / 2;
    if (rate < 0.0001f) return;
    const float interval = 1 / rate, span = std::min(life, interval * mMaxParts);
    const float step = std::max({interval, 1.0f, span / kMaxSteps}), end = CalcFrame();
    const Transform toParticles = MakeLocToRel();
    for (int i = 0; i <= kMaxSteps && i * step <= span; ++i) {
        const float frame = end - span + i * step;
        MoveParticles(frame, step);
        CreateParticles(frame, step, toParticles);
    }
}

// ---- Birth

// Spread over the way that the emitter went since the last step.
void RndParticleSys::Emit(float frame, float dt, const Transform& toParticles) {
    if (mSubSamples <= 1) return CreateParticles(frame, dt, toParticles);
    Vector3 start = mLastEmitterXfm.v;
    if (!mMeshEmitter) {
        const float pitch = InterpAng(mPitch.x, mPitch.y, 0.5f), yaw = InterpAng(mYaw.x, mYaw.y, 0.5f);
        Vector3 travel(-Cosine(pitch) * Sine(yaw), Cosine(pitch) * Cosine(yaw), Sine(pitch));
        travel *= (mSpeed.x + mSpeed.y) / 2 * dt;
        Multiply(travel, mLastEmitterXfm, start);
    }
    mLastEmitterXfm = toParticles;
    Transform at = toParticles;
    Vector3 step = start - at.v;
    const int samples = std::min(mSubSamples, kMaxSteps);
    step *= 1.0f / samples;
    for (int i = 0; i < samples; ++i) {
        CreateParticles(frame, dt / samples, at);
        at.v += step;
    }
}

static float Pick(const Vector2& range) { return RandomFloat(range.x, range.y); }

// One draw after the other: the order decides which numbers go where.
static Yrn::Color Pick(const Yrn::Color& low, const Yrn::Color& high) {
    const float r = RandomFloat(low.r, high.r), g = RandomFloat(low.g, high.g);
    const float b = RandomFloat(low.b, high.b), a = RandomFloat(low.a, high.a);
    return {r, g, b, a};
}

static float Reciprocal(float span) { return span > 0 ? 1 / span : 0; }

void RndParticleSys::CreateParticles(float frame, float dt, const Transform& toParticles) {
    if (dt <= 0 || mNumParticles >= mMaxParts) return;
    mOwed += dt * Pick(mEmitRate);
    mOwed += CheckBursts(dt) + mLaunches;
    mLaunches = 0;
    for (; mOwed >= 1 && mNumParticles < mMaxParts; --mOwed) {
        RndParticle* const particle = AllocParticle();
        if (!particle) {
            mOwed = 0;
            return;
        }
        InitParticle(frame, static_cast<RndFancyParticle&>(*particle), toParticles);
    }
}

float RndParticleSys::Burst::Emit(float dt) {
    remaining -= dt;
    if (remaining < 0) return -1;
    const float u = (remaining > half ? 2 * half - remaining : remaining) / half;
    return (3 - 2 * u) * u * u * peak * dt;
}

float RndParticleSys::CheckBursts(float dt) {
    dt = std::min(dt, 1.0f);
    float owed = 0;
    std::erase_if(mBursts, [&](Burst& burst) {
        const float particles = burst.Emit(dt);
        owed += std::max(particles, 0.0f);
        return particles < 0;
    });
    if (std::ssize(mBursts) >= std::min(mMaxBurst, kMaxSteps)) return owed;
    mBurstTimer -= dt;
    if (mBurstTimer > 0) return owed;
    const float duration = Pick(mDuration), peak = Pick(mPeakRate);
    if (duration > 0) mBursts.push_back({peak, duration / 2, duration});
    mBurstTimer = Pick(mTimeBetween);
    return owed;
}

void RndParticleSys::InitParticle(float frame, RndFancyParticle& p, const Transform& toParticles) {
    p.birthFrame = frame;
    p.deathFrame = frame + Pick(mLife);
    const float life = p.deathFrame - p.birthFrame;
    p.invLife = Reciprocal(life);

    Vector3 position, direction;
    if (mMeshEmitter && mMeshEmitter->NumFaces() > 0) {
        RandomPointOnMesh(mMeshEmitter, position, direction);
    } else {
        position.x = RandomFloat(mBoxExtent1.x, mBoxExtent2.x);
        position.y = RandomFloat(mBoxExtent1.y, mBoxExtent2.y);
        position.z = RandomFloat(mBoxExtent1.z, mBoxExtent2.z);
        const float pitch = Pick(mPitch), yaw = Pick(mYaw);
        const float level = FastSin(pitch + kPi / 2);
        direction.Set(-level * FastSin(yaw), level * FastSin(yaw + kPi / 2), FastSin(pitch));
    }
    p.vel = direction * Pick(mSpeed);

    p.angle = mSpin ? RandomFloat(0, 2 * kPi) : 0;
    p.swing = mSpin ? Pick(mStartOffset) : 0;
    p.color = Pick(mStartColorLow, mStartColorHigh);
    p.size = Pick(mStartSize);
    p.sizeStep = std::max(Pick(mDeltaSize), -p.size); // never below nothing
    const Yrn::Color endColor = Pick(mEndColorLow, mEndColorHigh);

    float perFrame = life != 0 ? 1 / life : 0;
    if (mType == kFancy) {
        InitFancy(p, position, endColor, perFrame);
        Multiply(p.bubble, toParticles.m, p.bubble);
    } else {
        Subtract(endColor, p.color, p.colorStep);
        Multiply(p.colorStep, perFrame, p.colorStep);
    }
    p.sizeStep *= perFrame;
    Multiply(position, toParticles, p.pos);
    Multiply(p.vel, toParticles.m, p.vel);
}

// `perFrame` becomes that of the phase between growing and shrinking.
void RndParticleSys::InitFancy(RndFancyParticle& p, Vector3& position, const Yrn::Color& endColor,
                               float& perFrame) const {
    const float life = p.deathFrame - p.birthFrame;
    p.bubble.Zero();
    if (mBubble) {
        p.bubbleFreq = 2 * kPi / Pick(mBubblePeriod);
        p.bubblePhase = RandomFloat(0, 2 * kPi);
        const float angle = RandomFloat(0, 2 * kPi);
        p.bubble = Vector3(FastSin(angle), 0, FastSin(angle + kPi / 2)) * Pick(mBubbleSize);
        position += p.bubble * FastSin(p.bubblePhase);
        p.bubblePhase -= p.birthFrame * p.bubbleFreq;
    }
    p.spin = p.swingStep = 0;
    if (mSpin) {
        constexpr float kPerFrame = 2 * kPi / (60 * kFramesPerSecond); // of a revolution a minute
        p.spin = Pick(mRPM) * kPerFrame;
        if (mRandomDirection && RandomInt() & 0x00100000) p.spin = -p.spin;
        p.swingStep = (Pick(mEndOffset) - p.swing) * perFrame;
    }

    p.growEnd = p.birthFrame + mGrowRatio * life;
    p.shrinkStart = mShrinkRatio == 1 ? p.deathFrame : p.birthFrame + mShrinkRatio * life;
    p.invGrow = Reciprocal(p.growEnd - p.birthFrame);
    p.invMiddle = Reciprocal(p.shrinkStart - p.growEnd);
    p.invShrink = Reciprocal(p.deathFrame - p.shrinkStart);
    p.growStep = p.size * p.invGrow;
    p.shrinkStep = -(p.size + p.sizeStep) * p.invShrink;
    if (mGrowRatio != 0) p.size = 0;
    if (p.shrinkStart != p.growEnd) perFrame = 1 / (p.shrinkStart - p.growEnd);

    p.midFrame = p.birthFrame + mMidColorRatio * life;
    p.invBeforeMid = Reciprocal(p.midFrame - p.birthFrame);
    p.invAfterMid = Reciprocal(p.deathFrame - p.midFrame);
    const Yrn::Color middle = Pick(mMidColorLow, mMidColorHigh);
    Subtract(endColor, middle, p.colorStep);
    if (p.invAfterMid != 0) Multiply(p.colorStep, p.invAfterMid, p.colorStep);
    Subtract(middle, p.color, p.midColorStep);
    Multiply(p.midColorStep, p.invBeforeMid, p.midColorStep);
}

// ---- Life

// How much of a change is due now, when it runs smoothly over a phase: from slow to fast to slow.
static float SmoothDelta(float dt, float frame, float start, float invLength) {
    const float x = (frame - start) * invLength;
    return 6 * dt * x * (1 - x);
}

static void Step(Yrn::Color& color, const Yrn::Color& step, float delta) {
    color.r += step.r * delta;
    color.g += step.g * delta;
    color.b += step.b * delta;
    color.a += step.a * delta;
}

// What is left of something that loses a fraction in a second.
static float Damping(float lossPerSecond, float dt) {
    return lossPerSecond > 0 ? std::pow(std::max(1 - lossPerSecond, 0.0f), dt / kFramesPerSecond) : 1;
}

void RndParticleSys::MoveParticles(float frame, float dt) {
    if (!mParticles || dt == 0) return;
    const float drag = Damping(mDrag, dt), spinDrag = mSpin ? Damping(mRPMDrag, dt) : 1;
    const Yrn::Matrix3& toWorld = mRelativeXfm.m;
    Vector3 force(mForceDir * toWorld.x, mForceDir * toWorld.y, mForceDir * toWorld.z);
    force *= dt;
    Plane floor;
    if (mBounce) floor.Set(mBounce->WorldXfm().v, mBounce->WorldXfm().m.z);

    for (RndParticle* at = mParticles; at;) {
        RndParticle& p = *at;
        if (frame >= p.deathFrame || frame < p.birthFrame) {
            at = FreeParticle(at);
            continue;
        }
        at = p.next;
        p.pos += p.vel * dt;
        if (mBounce && floor.Dot(p.pos) < 0) {
            const float down = p.vel * floor.Normal();
            if (down < 0) p.vel += floor.Normal() * (-2 * down);
        }
        p.vel += force;
        if (mType == kFancy) {
            MoveFancy(static_cast<RndFancyParticle&>(p), frame, dt, drag, spinDrag);
        } else {
            const float delta = SmoothDelta(dt, frame, p.birthFrame, p.invLife);
            Step(p.color, p.colorStep, delta);
            p.size += p.sizeStep * delta;
        }
    }
}

void RndParticleSys::MoveFancy(RndFancyParticle& p, float frame, float dt, float drag, float spinDrag) const {
    p.vel *= drag;
    if (mBubble) {
        const float turn = FastSin(frame * p.bubbleFreq + p.bubblePhase + kPi / 2);
        p.pos += p.bubble * (dt * p.bubbleFreq * turn);
    }
    if (mSpin) {
        p.angle += p.spin * dt;
        p.spin *= spinDrag;
        p.swing += p.swingStep * dt;
    }

    if (frame < p.midFrame)
        Step(p.color, p.midColorStep, SmoothDelta(dt, frame, p.birthFrame, p.invBeforeMid));
    else
        Step(p.color, p.colorStep, SmoothDelta(dt, frame, p.midFrame, p.invAfterMid));
    for (float* channel : {&p.color.r, &p.color.g, &p.color.b, &p.color.a})
        *channel = std::clamp(*channel, 0.0f, 1.0f);

    if (frame < p.growEnd)
        p.size += p.growStep * SmoothDelta(dt, frame, p.birthFrame, p.invGrow);
    else if (frame < p.shrinkStart)
        p.size += p.sizeStep * SmoothDelta(dt, frame, p.growEnd, p.invMiddle);
    else
        p.size += p.shrinkStep * SmoothDelta(dt, frame, p.shrinkStart, p.invShrink);
}

// ---- Places

Transform RndParticleSys::MakeLocToRel() {
    Transform xfm;
    if (mRelativeMotion == 1 && mRelativeParent == this) return xfm;
    FastInvert(mRelativeXfm, xfm);
    Multiply(WorldXfm(), xfm, xfm);
    return xfm;
}

void RndParticleSys::SetRelativeMotion(float motion, RndTransformable* parent) {
    mRelativeMotion = motion;
    mRelativeParent = parent ? parent : this;
    const Transform& world = mRelativeParent->WorldXfm();
    mRelativeXfm = motion == 1 ? world : Transform();
    mLastParentXfm = world;
}

// Carries the particles along by their part of the parent's motion.
void RndParticleSys::UpdateRelativeXfm() {
    if (mRelativeMotion == 0) return;
    const Transform world = mRelativeParent->WorldXfm();
    if (mRelativeMotion == 1) {
        mRelativeXfm = world;
        return;
    }
    Yrn::Matrix3 turn;
    FastInvert(mLastParentXfm.m, turn);
    Multiply(turn, world.m, turn);
    Yrn::Quat part;
    FastInterp(Yrn::Quat(0, 0, 0, 1), Yrn::Quat(turn), mRelativeMotion, part);
    MakeRotMatrix(part, turn);

    Vector3 from = mRelativeXfm.v - mLastParentXfm.v;
    Multiply(from, turn, from);
    const Vector3 travel = world.v - mLastParentXfm.v;
    mRelativeXfm.v = mLastParentXfm.v + from + travel * mRelativeMotion;
    Multiply(mRelativeXfm.m, turn, mRelativeXfm.m);
    Normalize(mRelativeXfm.m, mRelativeXfm.m);
    mLastParentXfm = world;
}

void RndParticleSys::SetSubSamples(int count) {
    mSubSamples = Clamp(0, kMaxCount, count);
    FastInvert(mRelativeXfm, mLastEmitterXfm);
    Multiply(WorldXfm(), mLastEmitterXfm, mLastEmitterXfm);
}

void RndParticleSys::SetMesh(RndMesh* mesh) {
    if (mesh || mMeshEmitter) {
        SetTransParent(mesh, false);
        SetTransConstraint(mesh ? kConstraintParentWorld : kConstraintNone, nullptr, false);
    }
    mMeshEmitter = mesh;
}

void RndParticleSys::SetGrowRatio(float ratio) {
    if (ratio >= 0 && ratio <= mShrinkRatio) mGrowRatio = ratio;
}

void RndParticleSys::SetShrinkRatio(float ratio) {
    if (ratio >= mGrowRatio && ratio <= 1) mShrinkRatio = ratio;
}

bool RndParticleSys::MakeWorldSphere(Sphere& sphere, bool total) {
    if (!total) return PlaceSphere(WorldXfm(), sphere);
    sphere.Zero();
    for (const RndParticle* at = mParticles; at; at = at->next) {
        Vector3 center;
        Multiply(at->pos, mRelativeXfm, center);
        sphere.GrowToContain({center, at->size / 2});
    }
    return true;
}

void RndParticleSys::Mats(std::list<RndMat*>& mats, bool) {
    if (!mMat) return;
    mMat->SetShaderOptions(GetDefaultMatShaderOpts(this, mMat));
    mats.push_back(mMat);
}

void RndParticleSys::Replace(Yrn::Object* from, Yrn::Object* to) {
    RndTransformable::Replace(from, to);
    if (from == mRelativeParent.Object())
        SetRelativeMotion(mRelativeMotion, dynamic_cast<RndTransformable*>(to));
}
