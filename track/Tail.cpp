#include "track/Tail.h"

#include "core/Task.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr float kGlowZ = 0.16f; // above the ribbon

const Symbol& StarLook() {
    static const Symbol sStar("star");
    return sStar;
}
const Symbol& InvisibleLook() {
    static const Symbol sInvisible("invisible");
    return sInvisible;
}

} // namespace

Tail::Tail(const GemRepTemplate& look)
    : mTemplate(look), mGroup(Yrn::Object::New<RndGroup>()), mGlow(Yrn::Object::New<RndLine>()),
      mMesh(Yrn::Object::New<RndMesh>()), mMirror(Yrn::Object::New<RndMesh>()) {
    mTemplate.BuildMesh(*mMesh);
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

void Tail::Show(int lane, float x, float y, float length, Symbol look, RndGroup* tails, const Tail* first) {
    mLane = lane;
    mState = kWaiting;
    mUsedUp = false;
    mMesh->SetGeomOwner(first ? first->mMesh.get() : mMesh.get());
    mMirror->SetGeomOwner(mMesh->GeomOwner());
    mWobble.Clear();
    mPhase = mWhammy = 0;
    mGlowScale = 1;
    mGlow->SetWidth(mTemplate.mGlowWidth);
    mGlow->SetShowing(false);
    SetDuration(0, length);
    SetType(look);
    mGroup->SetLocalPos({x, y, 0});
    if (tails) tails->AddObject(mGroup.get());
    UpdateVerts();
}

void Tail::Hide() {
    UnhookAllParents(mGroup.get());
    KillDuration();
}

void Tail::KillDuration() {
    mUsedUp = true;
    mMesh->SetShowing(false);
    mMirror->SetShowing(false);
    mGlow->SetShowing(false);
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

void Tail::SetMats(RndMat* mat) {
    mMesh->SetMat(mat);
    mMirror->SetMat(mat);
}

void Tail::SetType(Symbol look) {
    static const Symbol kUnison("unison"), kBonus("bonus");
    mLook = look == kUnison ? StarLook() : look;
    if (mUsedUp) return;
    const bool star = mLook == StarLook(), invisible = mLook == InvisibleLook();
    SetMats(star ? mTemplate.mBonusMat : mTemplate.TailMat(mLane));
    mMesh->SetShowing(!invisible);
    mMirror->SetShowing(false);
    if (invisible) mGlow->SetShowing(false);
    mGlow->SetMat(star              ? mTemplate.mGlowTightMat
                  : mLook == kBonus ? mTemplate.mGlowBonusMat
                                    : mTemplate.GlowMat(mLane));
    if (mState == kHeld) Hit();
}

void Tail::Hit() {
    mState = kHeld;
    if (mUsedUp) return;
    mGlow->SetWidth(mTemplate.mGlowWidth);
    mGlow->SetShowing(true);
    mMirror->SetShowing(true);
    if (mLook == StarLook()) mGlow->SetMat(mTemplate.mGlowStarMat);
}

void Tail::Miss() {
    mState = kMissed;
    if (mUsedUp) return;
    SetMats(mTemplate.mMissMat);
    mGlow->SetShowing(false);
}

void Tail::Release() {
    Miss();
    mState = kReleased;
}

// ---- How it moves

void Tail::Poll(float whammy) {
    if (mUsedUp) return;
    mMesh->SetLocalPos({-mTemplate.mOffsetX, mStartY, 0});
    mMirror->SetLocalPos({mTemplate.mOffsetX, mStartY, 0});
    if (mState == kHeld || mState == kReleased) {
        const float width = Swing(whammy);
        mGlowScale += 0.2f * (1 + width - mGlowScale);
        mGlow->SetWidth(mTemplate.mGlowWidth * mGlowScale);
    } else {
        mPhase = 0;
        mGlowScale = 1;
    }
    if (mState != kWaiting) UpdateVerts();
}

// A released tail no longer swings; what it did runs out along it.
float Tail::Swing(float whammy) {
    const float step = 1 / mTemplate.mPulseRate;
    const int steps =
        std::clamp(static_cast<int>(std::ceil(TheTaskMgr.DeltaSeconds() / step)), 0, DelayLine::kSize);
    float width = 0;
    for (int i = 0; i < steps; ++i) {
        mWhammy += mTemplate.mPulseSmoothing * (whammy - mWhammy);
        width = mTemplate.mAmplitude.At(-mWhammy);
        mWobble.Push(mState == kHeld ? width * std::sin(mPhase) : 0);
        mPhase += mTemplate.mFrequency.At(-mWhammy) * step;
    }
    return width;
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
    float y = rest, offset = mState == kWaiting ? 0 : mWobble.Ago(0);
    for (int i = 0; i < folded; ++i) write(mTemplate.mStartRow, 0, offset);
    for (int i = folded; i < GemRepTemplate::kSections; ++i) {
        if (mState != kWaiting) offset = mWobble.Ago(mTemplate.SamplesAway(y));
        const bool last = i == GemRepTemplate::kSections - 1;
        write(last ? mTemplate.mEndRow : mTemplate.mStartRow, y, offset);
        y += section;
    }
    write(mTemplate.mEndRow, y, offset);
    mMesh->Sync(RndMesh::kSyncVerts);
}
