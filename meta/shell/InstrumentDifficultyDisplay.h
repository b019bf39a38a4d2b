#pragma once
// How hard a song is on one instrument: a gauge that moves to its value, the instrument's name, and for
// vocals how many voices there are. Its type looks the song up and answers with "set_values".

#include "meta/shell/RovuLabel.h"
#include "render/Mesh.h"
#include "render/PropAnim.h"

#include <array>
#include <memory>

class InstrumentDifficultyDisplay : public UIComponent {
    OBJECT_CLASS(InstrumentDifficultyDisplay, "InstrumentDifficultyDisplay", UIComponent);

public:
    static void Init();
    InstrumentDifficultyDisplay();

    void SetSong(Symbol song);
    void SetValues(Symbol instrument, int difficulty, int numVocalParts, bool hasPart);

    void Update() override;
    void DrawShowing() override;
    void CopyMembers(const UIComponent* from, CopyType type) override;
    void SyncRecord(Record& record) override;

private:
    void UpdateDisplay();
    float ComputeDesiredAnimFrame() const; // 0 for a song without the part
    RndMat* GetVocalPartMat() const;

    Symbol mInstrumentType = "rovu";
    int mDifficulty = 3;
    int mNumVocalParts = 0;
    bool mHasPart = true;
    bool mShowInstrument = true;
    ObjPtr<UIColor> mInstrumentColorOverride{this};

    std::unique_ptr<RndMesh> mVocalPartMesh;
    std::unique_ptr<RovuLabel> mInstrumentLabel, mNoPartLabel;

    // The gauge: every change takes as long
    float mFrame = 0;
    float mTravel = 1; // of the latest change
    float mAnimSpeed = 1;

    // Of the look
    RndPropAnim* mDifficultyAnim = nullptr;
    std::array<RndMat*, 3> mVocalPartMats = {};
};
