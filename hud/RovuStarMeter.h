#pragma once
// A meter for band energy: the level glides to what it is told, and groups of its scene show that it fills,
// that there is enough to deploy, and that somebody does.

#include "render/Dir.h"
#include "render/Group.h"

class RovuStarMeter : public RndDir {
    OBJECT_CLASS(RovuStarMeter, "RovuStarMeterDir", RndDir);

public:
    void Poll() override;
    void SetFrame(float, float) override {} // it animates itself

    void Save(BinStream& stream) override;
    void PreLoad(BinStream& stream) override;
    void Copy(const Yrn::Object* from, CopyType type) override;

private:
    void ChaseValue(float value, float ms);
    void PollReadyGroup();
    void SyncFields(Record& record, int revision);

    float mValue = 0, mDisplayedValue = 0; // 0 to 1
    bool mUsingStarPower = false;
    ObjPtr<RndGroup> mMainGroup{this};  // its frame is the level, up to 100
    ObjPtr<RndGroup> mFillGroup{this};  // shown while the level moves
    ObjPtr<RndGroup> mReadyGroup{this}; // shown while there is enough
    ObjPtr<RndGroup> mAnimGroup{this};  // always runs
    ObjPtr<RndAnimatable> mEngageAnim1{this}, mEngageAnim2{this};
    bool mEngaging1 = false, mEngaging2 = false;
    int mPlayer = -1; // for the scene's scripts
};
