#pragma once
// A beat written down beside the road: every kick and every pad is a mark, from the top of a column to its
// bottom. A few objects of the panel's scene are drawn again and again, moved and coloured for each mark.

#include "core/ObjPtr.h"
#include "meta/training/DrumTrainerBeats.h"
#include "render/Anim.h"
#include "render/Group.h"
#include "render/Mesh.h"
#include "ui/UILabel.h"

class DrumTablature {
public:
    void FindObjects(ObjectDir* scene);
    void Forget();

    void PopulateTabData(const BeatData& beat, bool fill);
    void SetLefty(bool lefty);
    void RenderTabData(bool lefty, bool twoColumns);

private:
    struct TabData {
        bool mKick = false;
        float mPosition = -1; // along the column, 0 to 1
        int mLane = -1;       // of the pad, from 0
        float mColumn = -1;   // 0 or 1, and between them when there is only one
    };

    void DrawColumns(bool twoColumns);
    void DrawMarks(bool lefty);
    void DrawNumbers(bool twoColumns);

    std::vector<TabData> mMarks;
    int mMeasures = 0; // that they are of

    ObjPtr<RndGroup> mKick{nullptr}, mNote{nullptr};
    ObjPtr<RndAnimatable> mColor{nullptr}, mInfo{nullptr}, mLane{nullptr}, mKickTime{nullptr},
        mNoteTime{nullptr}, mShift{nullptr}, mCrash{nullptr};
    ObjPtr<RndMesh> mColumn{nullptr};
    std::array<ObjPtr<UILabel>, 4> mNumbers{ObjPtr<UILabel>{nullptr}, ObjPtr<UILabel>{nullptr},
                                            ObjPtr<UILabel>{nullptr}, ObjPtr<UILabel>{nullptr}};
};
