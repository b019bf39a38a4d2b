#pragma once
// A gauge between two sides: a needle swings toward the one that leads, whose colours light up. Beyond the
// gauge's end an animation of the leader's side plays instead. Scripts set the difference.

#include "render/Dir.h"
#include "render/Mesh.h"

class RovuLeadMeter : public RndDir {
    OBJECT_CLASS(RovuLeadMeter, "RovuLeadMeter", RndDir);

public:
    void SyncScores();

    void Enter() override;
    void Poll() override;
    void SetFrame(float, float) override {} // it animates itself

    void Save(BinStream& stream) override;
    void PreLoad(BinStream& stream) override;
    void PostLoad(BinStream& stream) override;
    void Copy(const Yrn::Object* from, CopyType type) override;

private:
    static constexpr int kMaxDifference = 10000; // where the needle reaches its end

    void SyncParts(Record& record, int revision);

    int mScoreDiff = 0;                        // in favour of side 1
    ObjPtr<RndAnimatable> mNeedleAnim{this};   // 0 at side 1's end, 100 at side 2's
    ObjPtr<RndAnimatable> mLogoGlowAnim{this}; // its frame is the leader's number, 0 for none
    ObjPtr<RndMesh> mGlowMesh1{this}, mGlowMesh2{this};
    ObjPtr<RndAnimatable> mPeggedAnim1{this}, mPeggedAnim2{this};
    ObjPtr<RndMesh> mLensMesh{this};
    ObjPtr<RndMat> mLensMatNeutral{this}, mLensMat1{this}, mLensMat2{this}; // 1 while side 2 leads
};
