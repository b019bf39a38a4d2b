#include "world/CameraManager.h"

#include "char/CharDriver.h"
#include "core/Task.h"
#include "render/PostProc.h"
#include "world/Dir.h"
#include "world/FreeCamera.h"

const Messages<CameraManager> CameraManager::kMessages = {
    {"start_shot", [](CameraManager& self, Args args) { self.StartCameraShot(args.Obj<CamShot>(0)); }},
    {"start_shot_by_name", &CameraManager::StartCameraShotByName},
    {"current_shot", &CameraManager::CurrentShot},
    {"next_shot", &CameraManager::NextShot},
    {"find_shot", &CameraManager::FindCameraShot},
    {"get_free_cam", &CameraManager::GetFreeCam},
    {"has_free_cam", [](CameraManager& self) { return self.mFreeCamera != nullptr; }},
    {"delete_free_cam", &CameraManager::DeleteFreeCam},
    {"camera_random_seed", [](CameraManager&, Args args) { sRand.Seed(args.Int(0)); }},
};

Rand CameraManager::sRand(0);

CameraManager::CameraManager(WorldDir& world) : mWorld(world) { DOFProc::Init(); }

CameraManager::~CameraManager() {
    StartShot(nullptr);
    if (TheDOFProc) TheDOFProc->UnSet();
}

DataNode CameraManager::Handle(DataArray* message) {
    DataNode answer;
    return kMessages.Answer(*this, Args(message), message->Sym(1), answer) ? answer : DataNode::Unhandled();
}

// ---- Which shot

ObjPtrList<CamShot> CameraManager::MakeShotList(Symbol category) {
    ObjPtrList<CamShot> shots(nullptr);
    for (ObjDirItr<CamShot> shot(&mWorld, true); shot; ++shot)
        if (shot->Category() == category) shots.insert(sRand.Int(0, 2) ? shots.end() : shots.begin(), shot);
    return shots;
}

CamShot* CameraManager::FindCameraShot(Symbol category) {
    auto list = mShotLists.find(category);
    if (list == mShotLists.end()) list = mShotLists.emplace(category, MakeShotList(category)).first;
    ObjPtrList<CamShot>& shots = list->second;
    if (shots.empty()) return nullptr;
    CamShot* const shot = shots.front();
    shots.erase(shots.begin());
    shots.push_back(shot);
    return shot;
}

void CameraManager::StartCameraShot(CamShot* shot) { mNext = shot; }

void CameraManager::StartCameraShotByName(const char* name) {
    if (auto* const shot = mWorld.TryFind<CamShot>(name)) StartCameraShot(shot);
}

// ---- Running it

void CameraManager::StartShot(CamShot* shot) {
    static const Symbol kLose("lose");
    const ObjPtr<CamShot> next(nullptr, shot); // the scripts of one may delete the other
    if (mCurrent) {
        if (mCurrent->Category() == kLose && shot) return; // after that nobody cuts any more
        mCurrent->EndAnim();
    }
    mCurrent = next;
    if (mCurrent) mCurrent->StartAnim();
    if (mCurrent) mStartTime = StartTime(*mCurrent.Ptr());
}

// How long the figure has been playing its clip; one that fades in does not count yet.
static float ClipSeconds(const Character* figure) {
    const CharDriver* const driver = figure ? figure->Driver() : nullptr;
    if (!driver || driver->Stack().empty()) return 0;
    const auto first = driver->Stack().begin();
    const CharClipDriver& playing = driver->Stack().size() > 1 ? *std::next(first) : *first;
    const float rate = playing.mClip ? playing.mClip->BeatsPerSec() : 0;
    return rate > 0 ? playing.mBeat / rate : 0;
}

float CameraManager::StartTime(const CamShot& shot) const {
    return shot.mPersistent ? 0 : TheTaskMgr.Time(shot.Units()) - ClipSeconds(shot.mSyncCharacter);
}

float CameraManager::CalcFrame() const {
    return mCurrent ? (TheTaskMgr.Time(mCurrent->Units()) - mStartTime) * mCurrent->FramesPerUnit() : 0;
}

void CameraManager::PrePoll() {
    if (mNext) {
        const ObjPtr<CamShot> shot(mNext);
        mNext = nullptr; // first: its scripts may ask for another one
        StartShot(shot);
    }
    if (mCurrent) mCurrent->SetPreFrame(CalcFrame(), 1);
}

void CameraManager::Poll() {
    if (mCurrent) mCurrent->SetFrame(CalcFrame(), 1);
    if (mFreeCamera) mFreeCamera->Poll();
}

void CameraManager::Enter() {
    StartShot(nullptr);
    DeleteFreeCam();
}

FreeCamera* CameraManager::GetFreeCam(int pad) {
    constexpr float kTurnSpeed = 0.001f, kMoveSpeed = 0.2f;
    if (!mFreeCamera) mFreeCamera = std::make_unique<FreeCamera>(kTurnSpeed, kMoveSpeed, pad);
    return mFreeCamera.get();
}

void CameraManager::DeleteFreeCam() { mFreeCamera.reset(); }
