#pragma once
// Runs a world's camera shots: hands out those of a category in turn, starts the one that was asked for, and
// keeps its clock. A shot changes only at the beginning of a polled frame, whenever it was asked for.

#include "core/Rand.h"
#include "world/CameraShot.h"

#include <map>
#include <memory>

class FreeCamera;
class WorldDir;

class CameraManager {
public:
    explicit CameraManager(WorldDir& world);
    virtual ~CameraManager();

    // The next shot of the category, or null. All have their turn before one comes again.
    CamShot* FindCameraShot(Symbol category);
    void StartCameraShot(CamShot* shot); // null withdraws a request
    void StartCameraShotByName(const char* name);
    CamShot* CurrentShot() const { return mCurrent; }
    CamShot* NextShot() const { return mNext; }
    float CalcFrame() const; // of the current shot, now

    // For the world: before and after its objects are polled, when it is entered, when its objects change.
    void PrePoll();
    void Poll();
    void Enter();
    void SyncObjects() { mShotLists.clear(); }

    // Takes over after the shot, for a developer with a pad. Made when there is none yet.
    FreeCamera* GetFreeCam(int pad);
    bool HasFreeCam() const { return mFreeCamera != nullptr; }
    void DeleteFreeCam();

    virtual DataNode Handle(DataArray* message);

private:
    static const Messages<CameraManager> kMessages;

    ObjPtrList<CamShot> MakeShotList(Symbol category);
    void StartShot(CamShot* shot);
    float StartTime(const CamShot& shot) const;

    static Rand sRand; // orders the lists, in every run alike

    WorldDir& mWorld;
    ObjPtr<CamShot> mNext{nullptr}, mCurrent{nullptr};
    float mStartTime = 0; // on the current shot's timeline
    std::unique_ptr<FreeCamera> mFreeCamera;
    std::map<Symbol, ObjPtrList<CamShot>> mShotLists;
};
