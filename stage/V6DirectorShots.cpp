// Which shot the venue is seen in.
#include "core/Task.h"
#include "stage/V6Director.h"
#include "stage/V6WaypointConfiguration.h"

#include <algorithm>
#include <cmath>

WorldDir* V6Director::CameraSource() const {
    static const Symbol kScene("scene");
    return mCurWorld && mCurWorld->Type() == kScene ? mChromaKeyWorld : mCurWorld;
}

bool V6Director::ShotsAndTriggersDisabled() const {
    return !TheWorld || mDisablePicking || TheWorld->GetCameraManager().HasFreeCam();
}

// The world asks each frame. Setting the song's animation to the song's time writes all that its keys say.
void V6Director::OnSelectCamera() {
    constexpr float kFramesPerSecond = 30, kJustBegun = 0.000001f;
    if (!mDisabled && mSongAnim && !mPickShotDisabled) {
        const float frame = std::max(TheTaskMgr.Seconds(TaskMgr::kSet) * kFramesPerSecond, kJustBegun);
        mLeaping = std::abs(frame - mSongAnim->GetFrame()) > kFramesPerSecond;
        mSongAnim->SetFrame(frame, 1);
        mLeaping = false;
    }
    if (mSceneSyncRequested && !mPickShotDisabled) SyncSceneTrigger();
    if (mPendingShot) {
        const ObjPtr<CamShot> shot(mPendingShot);
        mPendingShot = nullptr;
        SetNewShot(shot);
    } else if (mNewShotRequested) {
        mNewShotRequested = false;
        StartRequestedShot();
    }
}

void V6Director::StartRequestedShot() {
    CamShot* const shot = ShotsAndTriggersDisabled() || mShot.Null() ? nullptr : FindInWorld<CamShot>(mShot);
    if (shot) SetNewShot(shot);
}

void V6Director::SyncSceneTrigger() {
    mSceneSyncRequested = false;
    if (!ShotsAndTriggersDisabled() && Venue()) SetNewWorld(Venue());
}

void V6Director::SetShot(Symbol name) {
    mShot = name;
    mNewShotRequested = true;
}

void V6Director::SetNewShot(CamShot* shot) {
    mCurShot = shot;
    mNewShotRequested = false;
    if (mConfigurationChanged) ViewConfiguration();
    if (TheWorld) TheWorld->GetCameraManager().StartCameraShot(shot);
}

// ---- By category

void V6Director::SetShotCategory(Symbol category) {
    if (CamShot* const shot = GetCamShotByCategoryFromCameraSource(category)) SetShot(shot->Name());
}

// Some shots may be the song's own.
CamShot* V6Director::SpecialShot(Symbol category) {
    static const Symbol kIntro("intro_song"), kWin("win"), kOutro("outro_venue");
    Symbol name;
    if (category == kIntro && mSongPref) name = mSongPref->SongIntroCam();
    if (category == kWin && mSongPref) name = mSongPref->WinCam();
    if (category == kOutro) {
        const DataNode answer = HandleType(Message("get_outro_venue_shot_name"));
        if (answer.Type() == kDataString || answer.Type() == kDataSymbol) name = answer.ForceSym();
    }
    return name.Null() ? nullptr : FindInWorld<CamShot>(name);
}

// The next one that suits how the band stands; when none does, the next one.
CamShot* V6Director::GetCamShotByCategoryFromCameraSource(Symbol category) {
    WorldDir* const source = CameraSource();
    if (!source) return nullptr;
    if (CamShot* const special = SpecialShot(category)) return special;
    CameraManager& manager = source->GetCameraManager();
    CamShot* const first = manager.FindCameraShot(category);
    const auto suits = [&](const CamShot& shot) {
        return (shot.Flags() & EffectiveConfiguration()) && shot.Enabled() && shot.PlatformOk();
    };
    CamShot* shot = first;
    while (shot && !suits(*shot)) {
        shot = manager.FindCameraShot(category);
        if (shot == first) return first;
    }
    return shot;
}

void V6Director::PlayIntroSongShot() {
    CamShot* const shot = GetCamShotByCategoryFromCameraSource("intro_song");
    if (!shot) return;
    mPickShotDisabled = true;
    SetShot(shot->Name());
    SetNewShot(shot);
}

// ---- How the band stands

void V6Director::SetConfiguration(int configuration) {
    mConfiguration = mForceConfiguration >= 0 ? mForceConfiguration : configuration;
    mConfigurationChanged = true; // with the next cut
}

void V6Director::SetForceConfiguration(int configuration) {
    mForceConfiguration = configuration;
    ViewConfiguration();
}

void V6Director::ViewConfiguration() {
    auto* const places =
        mCurWorld ? mCurWorld->TryFind<V6WaypointConfiguration>("V6WaypointConfiguration") : nullptr;
    if (!places) return;
    places->SetConfiguration(EffectiveConfiguration());
    places->ViewConfiguration();
    mConfigurationChanged = false;
}

// ---- By hand

void V6Director::ForceShot(CamShot* shot) {
    mPendingShot = shot;
    mDisablePicking = shot != nullptr;
}

void V6Director::OnCycleShot() {
    if (TheWorld && CameraSource())
        ForceShot(ShotAfter(TheWorld->GetCameraManager().CurrentShot(), *CameraSource()));
}

CamShot* V6Director::ShotAfter(CamShot* shot, WorldDir& dir) const {
    CamShot* first = nullptr;
    bool passed = false;
    for (ObjDirItr<CamShot> next(&dir, false); next; ++next) {
        if (!first) first = next;
        if (passed && (next->Flags() & mConfiguration) == mConfiguration) return next;
        passed = passed || next == shot;
    }
    return first;
}

// ---- The big screen

void V6Director::SetJumbotronShot(Symbol name) {
    if (!mCurWorld) {
        mJumbotronShot = name;
        return;
    }
    CamShot* const shot = FindInWorld<CamShot>(name);
    if (!shot) return;
    mJumbotronShot = mJumbotron ? Symbol() : name;
    if (mJumbotron) mJumbotron->SetCamShot(shot);
}

Symbol V6Director::GetJumbotronShot() const {
    const RndCamShot* const shot = mJumbotron ? mJumbotron->GetCamShot() : nullptr;
    return shot ? Symbol(shot->Name()) : Symbol();
}

void V6Director::TakeJumbotron() {
    mJumbotron = ObjDirItr<RndTexRenderer>(mCurWorld, false);
    if (!mJumbotron) return;
    mJumbotron->SetCamShot(FindInWorld<CamShot>(mJumbotronShot));
    mJumbotronShot = Symbol();
}

// ---- The song's own shots stand in the venue while it plays

void V6Director::MoveSongShots() {
    if (!mMovedShots.empty()) return;
    mCamsDir.PostLoad();
    if (!mCamsDir) return;
    for (const ObjectId id : mCamsDir->ObjectIds(false)) {
        auto* const shot = dynamic_cast<CamShot*>(id.Get());
        if (!shot) continue;
        for (Yrn::Object* const part : shot->Animations()) MoveIntoVenue(part, *mCurWorld.Ptr());
        MoveIntoVenue(shot, *mCurWorld.Ptr());
    }
    mCurWorld->GetCameraManager().SyncObjects();
}

// A name that the venue has stays the venue's.
void V6Director::MoveIntoVenue(Yrn::Object* object, WorldDir& venue) {
    if (!object || venue.FindObject(object->Name())) return;
    object->SetName(object->Name(), &venue);
    mMovedShots.push_back(object);
}

void V6Director::DestroyCamsLoader() {
    mMovedShots.DeleteAll();
    mCamsDir = nullptr;
}
