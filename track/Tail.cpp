#include "track/Tail.h"

#include "core/Task.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr float kGlowZ = 0.16f; // above the ribbon

} // namespace

Tail::Tail(const GemRepTemplate& look)
    : mTemplate(look), mGroup(Yrn::Object::New<RndGroup>()), mGlow(Yrn::Object::New<RndLine>()),
      mMesh(look.CreateTail()), mMirror(Yrn::Object::New<RndMesh>()) {
    mMirror->SetLocalRot({-1, 0, 0, 0, 1, 0, 0, 0, 1});
    mGlow->SetNumPoints(2);
    mGlow->SetHasCaps(true);
    for (RndTransformable* part :
         {static_cast<RndTransformable*>(mMesh.get()), static_cast<RndTransformable*>(mMirror.get()),
          static_cast<RndTransformable*>(mGlow.get())}) {
        mGroup->AddObject(part);
        part->SetTransParent(mGroup.get(), false);
    }
}

void Tail::Init(int lane, float x, float y, float length, Symbol look, RndGroup* tails, const Tail* first) {
    mLane = lane;
    mState = kWaiting;
    mSamplesOwed = mPhase = mWhammy = 0;
    mGlowScale = 1;
    mGlow->SetWidth(mTemplate.mGlowWidth);
    EnableDuration(first ? first->mMesh.get() : nullptr);
    SetDuration(0, length);
    SetType(look);
    mGroup->SetLocalPos({x, y, 0});
    if (tails) tails->AddObject(mGroup.get());
    UpdateVerts();
}

void Tail::Done() {
    UnhookAllParents(mGroup.get());
    KillDuration();
}

void Tail::EnableDuration(RndMesh* shared) {
    mUsedUp = false;
    mMesh->SetGeomOwner(shared ? shared : mMesh.get());
    mMirror->SetGeomOwner(mMesh->GeomOwner());
    mWobble.Clear();
}

void Tail::KillDuration() {
    mUsedUp = true;
    ShowState();
}

void Tail::SetDuration(float startY, float endY) {
    mStartY = startY;
    mEndY = endY;
    mGlow->SetPointPos(0, {0, startY, kGlowZ});
    mGlow->SetPointPos(1, {0, endY, kGlowZ});
}

void Tail::MoveSlot(float x) {
    const Vector3& place = mGroup->LocalXfm().v;
    mGroup->SetLocalPos({x, place.y, place.z});
}

// ---- How it looks

void Tail::SetType(Symbol look) {
    mLook = look;
    ShowState();
}

void Tail::SetState(State state) {
    mState = state;
    ShowState();
}

// The mirror image appears with the hit, and runs out with the ribbon when the note is let go.
void Tail::ShowState() {
    static const Symbol kInvisible("invisible"), kStar("star"), kUnison("unison"), kBonus("bonus");
    const bool seen = !mUsedUp && mLook != kInvisible, star = mLook == kStar || mLook == kUnison;
    mMesh->SetShowing(seen);
    mMirror->SetShowing(seen && Swings());
    mGlow->SetShowing(seen && mState == kHeld);

    RndMat* ribbon = star ? mTemplate.mBonusMat : mTemplate.TailMat(mLane);
    if (mState == kMissed || mState == kReleased) ribbon = mTemplate.mMissMat;
    mMesh->SetMat(ribbon);
    mMirror->SetMat(ribbon);
    if (star)
        mGlow->SetMat(mState == kHeld ? mTemplate.mGlowStarMat : mTemplate.mGlowTightMat);
    else
        mGlow->SetMat(mLook == kBonus ? mTemplate.mGlowBonusMat : mTemplate.GlowMat(mLane));
}

// ---- How it moves

void Tail::Poll(float whammy) {
    if (mUsedUp) return;
    mMesh->SetLocalPos({-mTemplate.mOffsetX, mStartY, 0});
    mMirror->SetLocalPos({mTemplate.mOffsetX, mStartY, 0});
    if (Swings()) Swing(whammy);
    if (mState != kWaiting) UpdateVerts();
}

// A released tail no longer swings; what it did runs out along it. The glow widens with the swing.
void Tail::Swing(float whammy) {
    constexpr float kGlowSmoothing = 0.2f;
    mSamplesOwed += TheTaskMgr.DeltaSeconds() * mTemplate.mPulseRate;
    mSamplesOwed = std::clamp(mSamplesOwed, 0.0f, float(DelayLine::kSize));
    for (; mSamplesOwed >= 1; --mSamplesOwed) {
        mWhammy += mTemplate.mPulseSmoothing * (whammy - mWhammy);
        mWobble.Push(mState == kHeld ? mTemplate.mAmplitude.At(-mWhammy) * std::sin(mPhase) : 0);
        mPhase += mTemplate.mFrequency.At(-mWhammy) / mTemplate.mPulseRate;
    }
    mGlowScale += kGlowSmoothing * (1 + mTemplate.mAmplitude.At(-mWhammy) - mGlowScale);
    mGlow->SetWidth(mTemplate.mGlowWidth * mGlowScale);
}

// A tail has as many sections as it is long, a shorter one first. The rows left over lie folded at its start.
void Tail::UpdateVerts() {
    const auto width = static_cast<int>(mTemplate.mStartRow.size());
    if (!mMesh->OwnsGeometry() || width == 0) return;
    const float section = mTemplate.SectionLength();
    const float length = std::max(0.0f, mEndY - mStartY);
    const int whole = std::min(static_cast<int>(length / section), GemRepTemplate::kSections);
    const int folded = GemRepTemplate::kSections - whole;
    const float rest = folded > 0 ? length - whole * section : 0;

    RndMesh::Vert* vert = mMesh->Verts().begin();
    const auto write = [&](const GemRepTemplate::Row& row, float y, float offset) {
        for (const RndMesh::Vert& from : row) {
            vert->pos = Vector3(from.pos.x + offset, y, from.pos.z);
            vert->uv = from.uv;
            ++vert;
        }
    };
    float y = rest, offset = mWobble.Ago(0);
    for (int i = 0; i < folded; ++i) write(mTemplate.mStartRow, 0, offset);
    for (int i = folded; i < GemRepTemplate::kSections; ++i) {
        offset = mWobble.Ago(mTemplate.SamplesAway(y));
        const bool last = i == GemRepTemplate::kSections - 1;
        write(last ? mTemplate.mEndRow : mTemplate.mStartRow, y, offset);
        y += section;
    }
    write(mTemplate.mEndRow, y, offset);
    mMesh->Sync(RndMesh::kSyncVerts);
}
