#pragma once
// A number made of meshes, one for each digit, which take the materials of the digits to show. What stands
// before the number is blank.

#include "render/Dir.h"
#include "render/Mesh.h"

class RovuScoreDisplay : public RndDir {
    OBJECT_CLASS(RovuScoreDisplay, "RovuScoreDisplay", RndDir);

public:
    RovuScoreDisplay() { mDigitMats.resize(10); }

    void SyncScore();
    void SetDigitMat(int digit, RndMat* mat);

    void Enter() override;
    void SetFrame(float, float) override {}

    void Save(BinStream& stream) override;
    void PreLoad(BinStream& stream) override;
    void PostLoad(BinStream& stream) override;
    void Copy(const Yrn::Object* from, CopyType type) override;

private:
    int mScore = 0;
    ObjVector<ObjPtr<RndMesh>> mDigits{this};   // from the left
    ObjVector<ObjPtr<RndMat>> mDigitMats{this}; // 0 to 9
    ObjPtr<RndMat> mBlankMat{this};
    int mPlayer = -1; // for the scene's scripts
};
