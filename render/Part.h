#pragma once
// A particle system: emits many small sprites, moves them, ages them and lets them die. Sparks, smoke,
// confetti and fireworks are made of them.
//
// A system runs on a clock of 30 frames a second, or on the frame that an animation sets. It advances once a
// poll as long as somebody draws it, and catches up when it is drawn again. The back end draws the sprites
// (render/console/Part.h).

#include "core/Color.h"
#include "core/Geo.h"
#include "core/ObjPtr.h"
#include "render/Anim.h"
#include "render/Draw.h"
#include "render/Mat.h"
#include "render/Mesh.h"
#include "render/Poll.h"
#include "render/Trans.h"

#include <memory>
#include <vector>

// Positions and velocities are in the space of the system's relative transform, velocities a frame.
struct RndParticle {
    Yrn::Color color;
    Yrn::Color colorStep; // a frame; of a fancy particle from its middle colour on
    Vector3 pos;
    Vector3 vel;
    float birthFrame = 0, deathFrame = 0;
    float invLife = 0;
    float size = 0, sizeStep = 0;
    float angle = 0; // radians
    float swing = 0; // how far it stands from its centre of rotation
    RndParticle *prev = nullptr, *next = nullptr;
};

// One that grows and shrinks, passes through a middle colour, wobbles and spins.
struct RndFancyParticle : RndParticle {
    // The life in three phases, each with the reciprocal of its length: 0 for an empty one.
    float growEnd = 0, shrinkStart = 0;
    float invGrow = 0, invMiddle = 0, invShrink = 0;
    float growStep = 0, shrinkStep = 0;

    float midFrame = 0;
    float invBeforeMid = 0, invAfterMid = 0;
    Yrn::Color midColorStep; // from birth to the middle colour

    Vector3 bubble; // direction and size of the wobble
    float bubbleFreq = 0, bubblePhase = 0;
    float spin = 0; // radians a frame
    float swingStep = 0;
};

// A fixed block of particles; the free ones are a list. Every particle is a fancy one, plain systems leave
// the rest alone.
class ParticleCommonPool {
public:
    explicit ParticleCommonPool(int size);
    RndParticle* AllocateParticle(); // null when all are taken
    void FreeParticle(RndParticle* particle);

private:
    std::vector<RndFancyParticle> mParticles;
    RndParticle* mFree = nullptr;
};

// What a system is set to. Ranges are drawn from anew for every particle; frames are those of the system's
// clock.
struct ParticleSettings {
    explicit ParticleSettings(Yrn::Object* owner) : mMat(owner), mBounce(owner) {}

    // Birth
    Vector2 mEmitRate{1, 1}; // particles a frame
    Vector2 mLife{100, 100};
    Vector3 mBoxExtent1, mBoxExtent2; // opposite corners of where particles begin
    Vector2 mSpeed{1, 1};
    Vector2 mPitch, mYaw; // radians; 0 is along y, a positive pitch towards z
    // Waves of particles on top of the steady rate
    int mMaxBurst = 0;
    Vector2 mTimeBetween{15, 35}, mPeakRate{4, 8}, mDuration{20, 30};

    // Looks
    Vector2 mStartSize{1, 1}, mDeltaSize;
    Yrn::Color mStartColorLow{1, 1, 1, 1}, mStartColorHigh{1, 1, 1, 1};
    Yrn::Color mEndColorLow{1, 1, 1, 1}, mEndColorHigh{1, 1, 1, 1};
    ObjPtr<RndMat> mMat;
    float mScreenAspect = 1;
    bool mVelocityAlign = false, mStretchWithVelocity = false, mConstantArea = false, mPerspective = false;
    float mStretchScale = 1;

    // Motion
    Vector3 mForceDir;                // a frame a frame, in the world
    ObjPtr<RndTransformable> mBounce; // a floor: its z is the way up
    bool mSpin = false;
    Vector2 mStartOffset, mEndOffset; // of the swing

    // Fancy particles alone
    float mGrowRatio = 0, mShrinkRatio = 1; // until and from which part of the life
    float mMidColorRatio = 0;
    Yrn::Color mMidColorLow{1, 1, 1, 1}, mMidColorHigh{1, 1, 1, 1};
    float mDrag = 0; // the part of the velocity lost in a second
    bool mBubble = false;
    Vector2 mBubblePeriod{10, 10}, mBubbleSize{1, 1};
    Vector2 mRPM;
    float mRPMDrag = 0;
    bool mRandomDirection = true;

    bool mPreSpawn = false; // runs until it is full before it is seen
};

class RndParticleSys : public RndAnimatable,
                       public RndTransformable,
                       public RndPollable,
                       public RndDrawable,
                       public ParticleSettings {
    OBJECT_CLASS(RndParticleSys, "ParticleSys", RndDrawable, RndAnimatable, RndTransformable, RndPollable);

public:
    enum Type : int { kPlain, kFancy };

    RndParticleSys() : ParticleSettings(this) {}
    ~RndParticleSys() override { FreeAllParticles(); }

    // Particles. Systems share one pool; one that preserves its particles has its own, does not move them
    // and saves them.
    int MaxParticles() const { return mMaxParts; }
    Type GetType() const { return mType; }
    virtual void SetPool(int size, Type type);
    virtual void SetPersistentPool(int size, Type type);
    virtual void SetPreserveParticles(bool preserve) { mPreserve = preserve; } // from the next SetPool on
    int NumParticles() const { return mNumParticles; }
    const RndParticle* Particles() const { return mParticles; } // the newest first
    RndParticle* AllocParticle();
    RndParticle* FreeParticle(RndParticle* particle); // answers the next one
    void FreeAllParticles();
    // More particles, at once or with the next step.
    void ExplicitParticles(int count, bool now);

    // What moves with what: 0 leaves particles behind in the world, 1 takes them along with the parent.
    void SetRelativeMotion(float motion, RndTransformable* parent);
    const Transform& RelativeXfm() const { return mRelativeXfm; } // from the particles' space to the world
    // Births spread along the way between two steps.
    void SetSubSamples(int count);
    // With a mesh particles begin on its surface.
    RndMesh* MeshEmitter() const { return mMeshEmitter; }
    void SetMesh(RndMesh* mesh);

    // The clock
    void SetFrameDrive(bool on);
    void SetPauseOffscreen(bool on);
    void SetGrowRatio(float ratio);
    void SetShrinkRatio(float ratio);

    void Enter() override;
    void Poll() override;
    void SetFrame(float frame, float blend) override;
    float EndFrame() override;
    void DrawShowing() override; // brings the particles up to date
    void UpdateSphere() override { FitSphere(WorldXfm()); }
    bool MakeWorldSphere(Sphere& sphere, bool total) override;
    void Mats(std::list<RndMat*>& mats, bool forShaders) override;
    void Highlight() override { RndDrawable::Highlight(); }

    void SyncRecord(Record& record) override;
    void Copy(const Yrn::Object* from, CopyType type) override;
    void Replace(Yrn::Object* from, Yrn::Object* to) override;

private:
    // A wave: its rate rises smoothly to the peak and falls again.
    struct Burst {
        float peak, half, remaining;
        float Emit(float dt); // below 0 when it is over
    };

    float CalcFrame() const { return mFrameDrive ? mFrame : mPollFrame; }
    float DrawnFrame() const;
    bool Idle() const;
    void CatchUp();
    void UpdateParticles();
    void RunFastForward();

    void Emit(float frame, float dt, const Transform& toParticles);
    void CreateParticles(float frame, float dt, const Transform& toParticles);
    float CheckBursts(float dt);
    void InitParticle(float frame, RndFancyParticle& particle, const Transform& toParticles);
    void InitFancy(RndFancyParticle& particle, Vector3& position, const Yrn::Color& endColor,
                   float& perFrame) const;
    void MoveParticles(float frame, float dt);
    void MoveFancy(RndFancyParticle& particle, float frame, float dt, float drag, float spinDrag) const;

    void UpdateRelativeXfm();
    Transform MakeLocToRel(); // from the emitter to the particles' space

    void SyncBirth(Record& record, int revision);
    void LoadOldBounce(Record& record, int revision);
    void SyncLooks(Record& record, int revision);
    void SyncMotion(Record& record, int revision);
    void SyncClock(Record& record, int revision);
    void SyncParticles(Record& record, int revision);
    void CopyParticles(const RndParticleSys& other);

    Type mType = kPlain;
    int mMaxParts = 0;
    bool mPreserve = false;
    std::unique_ptr<ParticleCommonPool> mOwnPool;
    int mNumParticles = 0;
    RndParticle* mParticles = nullptr;

    ObjPtr<RndMesh> mMeshEmitter{this};
    ObjOwnerPtr<RndTransformable> mRelativeParent{this, this};
    float mRelativeMotion = 0;
    Transform mRelativeXfm;
    Transform mLastParentXfm;
    Transform mLastEmitterXfm; // to the particles' space, for births along the way
    int mSubSamples = 0;

    bool mFrameDrive = false, mPauseOffscreen = false;
    bool mAheadOfDisplay = false; // by the two frames that wait to be shown
    bool mPreSpawnPending = false;
    float mPollFrame = 0, mLastFrame = 0;
    float mSkippedFrames = 0; // while it was not seen
    int mPollsSinceDrawn = 0;

    float mOwed = 0; // particles, until the next step
    int mLaunches = 0;
    std::vector<Burst> mBursts;
    float mBurstTimer = 0;
};

// Makes the shared pool. The renderer calls it once at its start.
void InitParticleSystem();
