#include "stage/V6Character.h"

#include "char/OutfitCoordinator.h"
#include "core/MakeString.h"
#include "core/Utl.h"
#include "render/Cam.h"
#include "render/Env.h"
#include "render/Group.h"
#include "render/Mesh.h"

#include <algorithm>
#include <cmath>
#include <cstring>

// ---- Loading them

void V6Character::SetSong(const Song& song) {
    mTempo = song.tempo;
    mEra = song.era;
    mSong = song.clips;
    mVenue = song.venue;
}

void V6Character::SetOutfits(Symbol historical, Symbol dreamscape, const std::list<Symbol>& instruments) {
    if (!mOutfitLoader) return;
    mOutfitLoader->Select("historical", historical, 1);
    mOutfitLoader->Select("dreamscape", dreamscape, 1);
    auto instrument = instruments.begin();
    for (int i = 0; i < kMaxInstruments; ++i) {
        const Symbol name = instrument != instruments.end() ? *instrument++ : Symbol("none");
        mOutfitLoader->Select(MakeString("instrument%d", i), name, 1);
    }
}

void V6Character::CoordinateOutfit(OutfitCoordinator& coordinator) {
    if (mOutfitLoader) coordinator.AddOutfitLoader(mOutfitLoader);
}

// ---- On its bones. What has a namesake in the member moves with that.

void V6Character::BindToSkeleton(Character& worn) {
    worn.SetTransParent(this, false);
    for (ObjDirItr<RndMesh> mesh(&worn, true); mesh; ++mesh) {
        const auto own = [&](RndTransformable* place) -> RndTransformable* {
            auto* const found = place ? TryFind<RndTransformable>(place->Name()) : nullptr;
            return found != this && found != place ? found : nullptr;
        };
        if (RndTransformable* const parent = own(mesh->TransParent())) mesh->SetTransParent(parent, false);
        for (int i = 0; i < mesh->NumBones(); ++i)
            if (RndTransformable* const bone = own(mesh->Bones()[i].bone)) mesh->SetBone(i, bone, false);
    }
}

void V6Character::TakeInstrument(InstrumentSlot& slot, Character& instrument) {
    slot.character = &instrument;
    BindToSkeleton(instrument);
    slot.transforms.clear();
    for (ObjDirItr<RndTransformable> place(&instrument, true); place; ++place) {
        const bool named =
            std::strncmp(place->Name(), "bone_", 5) == 0 || std::strncmp(place->Name(), "spot_", 5) == 0;
        if (named && place->TransParent()) slot.transforms.push_back(place);
    }
}

// The slot is the last character of its name, as in the loader's categories.
void V6Character::OnLoadedInstrument(Character* instrument) {
    const std::size_t length = instrument ? std::strlen(instrument->Name()) : 0;
    const int slot = length ? instrument->Name()[length - 1] - '0' : -1;
    if (slot >= 0 && slot < std::ssize(mInstruments)) TakeInstrument(mInstruments[slot], *instrument);
}

void V6Character::SelectInstrument(int index) {
    if (index < 0) {
        mInstrument = nullptr;
        mInstrumentIndex = -1;
        return;
    }
    index = std::min(index, static_cast<int>(mInstruments.size()) - 1);
    if (index == mInstrumentIndex && mInstrument) return;
    mInstrumentIndex = index;
    InstrumentSlot& slot = mInstruments[index];
    for (RndTransformable* const place : slot.transforms)
        if (auto* const own = TryFind<RndTransformable>(place->Name()))
            if (own != place) own->SetLocalXfm(place->LocalXfm());
    mInstrument = slot.character;
    if (!mInstrument) return;
    auto* hand = TryFind<CharWeightable>("left_hand.ikhand");
    if (!hand) hand = TryFind<CharWeightable>("right_hand.ikhand");
    // Hands play these by their clips alone.
    const bool byClips =
        mInstrument->TryFind<RndMesh>("sitar_body.mesh") || mInstrument->FindObject("keys_indicator");
    if (hand) hand->SetWeight(byClips ? 0 : 1);
}

void V6Character::HideInstrumentSync() {
    if (auto* const group = TryFind<RndGroup>("instrument.grp")) group->SetShowing(!mHideInstrument);
}

void V6Character::RemoveDrawAndPoll(Character& worn) {
    worn.SyncObjects();
    RemoveDraw(&worn);
    std::vector<RndPollable*> polls = Polls();
    std::erase(polls, static_cast<RndPollable*>(&worn));
    SetPolls(std::move(polls));
}

void V6Character::SyncObjects() {
    Character::SyncObjects();
    mOutfit = nullptr;
    for (Character* const outfit : {mDreamscapeOutfit.Ptr(), mHistoricalOutfit.Ptr()}) {
        if (!outfit) continue;
        BindToSkeleton(*outfit);
        RemoveDrawAndPoll(*outfit);
        mOutfit = outfit;
    }
    for (const InstrumentSlot& slot : mInstruments)
        if (slot.character) RemoveDrawAndPoll(*slot.character);
    SelectInstrument(std::exchange(mInstrumentIndex, -1));
}

// ---- Drawing

void V6Character::DrawShowing() {
    if (!mHide) Character::DrawShowing();
}

void V6Character::DrawWorn(Character* worn, int lod, bool shadow, DrawMode mode) {
    if (!worn) return;
    const RndEnvironTracker lit(Environ(), &WorldXfm().v);
    worn->SetEnviron(nullptr);
    worn->DrawLodOrShadow(lod, shadow, mode);
}

void V6Character::DrawLodOrShadow(int lod, bool shadow, DrawMode mode) {
    Character::DrawLodOrShadow(lod, shadow, mode);
    Character* const instrument = mHideInstrument ? nullptr : mInstrument.Ptr();
    const bool outfitFirst = mode == kCharDrawTranslucent;
    DrawWorn(outfitFirst ? mOutfit.Ptr() : instrument, lod, shadow, mode);
    DrawWorn(outfitFirst ? instrument : mOutfit.Ptr(), lod, shadow, mode);
}

void V6Character::CollideList(const Segment& segment, std::list<RndCollision>& hits) {
    for (Character* const worn : {mOutfit.Ptr(), mHideInstrument ? nullptr : mInstrument.Ptr()}) {
        RndCollision hit;
        hit.mObject = worn ? worn->CollideShowing(segment, hit.mDistance, hit.mPlane) : nullptr;
        if (hit.mObject) hits.push_back(hit);
    }
    RndDir::CollideList(segment, hits);
}

// ---- Bounds: those of what it wears. One that wears nothing has its own.

void V6Character::CalcBoundingSphere() {
    if (!mOutfit && !mInstrument) {
        if (GetSphere().radius == 0) Character::CalcBoundingSphere();
        return;
    }
    Sphere whole;
    whole.Zero();
    for (Character* const worn : {mInstrument.Ptr(), mOutfit.Ptr()}) {
        Sphere sphere;
        if (worn && worn->MakeWorldSphere(sphere, false)) whole.GrowToContain(sphere);
    }
    Transform toBase;
    Invert(SphereBase()->WorldXfm(), toBase);
    Multiply(whole, toBase, whole);
    SetSphere(whole);
}

float V6Character::ComputeScreenSize(RndCam* camera) {
    constexpr float kHuge = 1e30f, kBodyOfSphere = 0.8f;
    Sphere sphere;
    const bool valid =
        mOutfit ? mOutfit->MakeWorldSphere(sphere, false) : Character::MakeWorldSphere(sphere, false);
    if (!valid) return kHuge;
    if (!camera || sphere > camera->WorldFrustum()) return 0;
    Vector3 seen;
    Multiply(sphere.center, camera->ViewXfm(), seen);
    return seen.y == 0 ? kHuge : std::fabs(kBodyOfSphere * sphere.radius * camera->YScale() / seen.y);
}
