#include "track/Gem.h"

#include "core/MakeString.h"
#include "track/GemManager.h"
#include "track/Tail.h"
#include "track/TrackDir.h"
#include "track/TrackWidget.h"

#include <algorithm>

Gem::Gem(GemManager& manager, int lanes, float start, float end, bool hammerOn)
    : mManager(&manager), mLanes(lanes), mStart(start), mEnd(end), mHammerOn(hammerOn) {}

Gem::~Gem() = default;
Gem::Gem(Gem&&) noexcept = default;

bool Gem::OnScreen(float now) const { return mEnd > now + mManager->Scene().BottomSeconds(); }

// ---- In view

// One that is invisible has its tails too: a player who is saved gets the gems back that are in view.
void Gem::AddRep(RndGroup* tails, Symbol look) {
    SetType(look);
    if (!Sustained()) return;
    const TrackDir& scene = mManager->Scene();
    mTailOffset = std::max(mTailOffset, 0.0f);
    for (int lane = 0; lane < kNumTrackLanes; ++lane) {
        if (!HasLane(lane)) continue;
        std::unique_ptr<Tail> tail = mManager->Template().GetTail();
        tail->Init(lane, scene.GetSlotPosition(lane).x, scene.SecondsToY(mStart),
                   scene.SecondsToY(mEnd - mStart), look, tails,
                   mTails.empty() ? nullptr : mTails.front().get());
        if (mHit) tail->Hit();
        if (mMissed) tail->Miss();
        if (mReleased) tail->Release();
        mTails.push_back(std::move(tail));
    }
}

void Gem::RemoveRep() {
    while (!mTails.empty()) { // the first one last: the others share its geometry
        mManager->Template().ReturnTail(std::move(mTails.back()));
        mTails.pop_back();
    }
}

void Gem::Poll(float now, float whammy) {
    if (mTails.empty()) return;
    const TrackDir& scene = mManager->Scene();
    const float top = now + scene.TopSeconds(), bottom = now + scene.BottomSeconds();
    const float visible = std::min(top, mEnd) - mStart;
    const float cut = std::max(mTailOffset, bottom - mStart);
    ApplyDuration(scene.SecondsToY(cut), scene.SecondsToY(visible));
    for (const auto& tail : mTails) tail->Poll(whammy);
}

void Gem::ApplyDuration(float startY, float endY) {
    for (const auto& tail : mTails) tail->SetDuration(startY, endY);
}

// ---- Looks

// Of a gem that was hit, only the tails are left.
void Gem::SetType(Symbol look) {
    static const Symbol kInvisible("invisible"), kMiss("miss");
    mInvisible = look == kInvisible;
    for (const auto& tail : mTails) {
        tail->SetType(look);
        tail->MoveSlot(mManager->Scene().GetSlotPosition(tail->Slot()).x);
    }
    RemoveAllInstances();
    if (!mInvisible && !mHit) AddInstances(mMissed ? kMiss : look);
}

Transform Gem::GetTransform(int lane) const { return mManager->LaneXfm(lane, mStart); }

void Gem::AddInstances(Symbol look) {
    for (int lane = 0; lane < kNumTrackLanes; ++lane)
        if (HasLane(lane) && mManager->SlotEnabled(lane)) AddInstance(look, lane);
}

// A hammer-on has a look of its own where the track has one.
void Gem::AddInstance(Symbol look, int lane) {
    TrackWidget* widget = mHammerOn ? mManager->GetGemWidget(lane, MakeString("%s_hopo", look)) : nullptr;
    if (!widget) widget = mManager->GetGemWidget(lane, look);
    if (!widget) return;
    widget->AddInstance(GetTransform(lane), 0);
    mWidgets[lane] = widget;
}

void Gem::RemoveAllInstances() {
    for (int lane = 0; lane < kNumTrackLanes; ++lane) {
        if (mWidgets[lane]) mWidgets[lane]->RemoveAt(mStart, lane);
        mWidgets[lane] = nullptr;
    }
}

// ---- What became of it

void Gem::Hit() {
    for (const auto& tail : mTails) tail->Hit();
    RemoveAllInstances();
    mHit = true;
}

bool Gem::Miss() {
    static const Symbol kMiss("miss");
    if (mInvisible) return false;
    for (const auto& tail : mTails) tail->Miss();
    RemoveAllInstances();
    AddInstances(kMiss);
    mMissed = true;
    return mLanes != 0;
}

void Gem::Release() {
    for (const auto& tail : mTails) tail->Release();
    mReleased = true;
}

void Gem::KillDuration() {
    mTailOffset = mEnd - mStart;
    for (const auto& tail : mTails) tail->KillDuration();
}

void Gem::Reset() {
    mHit = mMissed = mReleased = false;
    mTailOffset = 0;
}
