#pragma once
// The scene of a map: a globe with towns on it. It turns until the selected town faces the camera, lets that
// town's animation play, and can zoom in on it to point out one of its places. Towns on the far side are not
// drawn.
//
// The scene's objects are found by name, and each may be missing:
//
//     world_all.trans            turns, with all that stands on it
//     new_world_ocean.mesh       the globe, which hides what is behind it
//     TOWN.grp, TOWN_anims.grp   what is drawn for a town, and what plays while it is selected
//     TOWN_PLACE.grp             plays while that place of the town is
//     marker_TOWN.mesh           where it lies, and marker_TOWN_close.mesh while zoomed in
//     zoom.grp                   the way there; the type's "zoom_in_impl" and "zoom_out_impl" play it

#include "core/Rot.h"
#include "render/Group.h"
#include "render/PostProc.h"
#include "ui/PanelDir.h"

class WorldMapDir : public PanelDir {
    OBJECT_CLASS(WorldMapDir, "WorldMapDir", PanelDir);
    DIR_RECORD(WorldMapDir, 2, PanelDir);

public:
    static void Init();
    static void Terminate();

    // The first time after entering, everything is in its place at once.
    void Select(Symbol town, Symbol place, bool zoomed);

    void Enter() override;
    void Exit() override;
    void Poll() override;
    void DrawShowing() override;

private:
    // The names of the towns, for all maps alike. Scripts fill it.
    static DataArrayPtr sTownList;

    void TurnTo(Symbol town, bool zoomed);
    void Zoom(bool in);
    void Highlight(ObjPtr<RndGroup>& group, const char* name); // instead of the one before
    void CullTowns();
    void CullingChanged();
    RndTransformable* Globe() { return TryFind<RndTransformable>("world_all.trans"); }

    Symbol mTown, mPlace;
    bool mZoomed = false;
    bool mFirstSync = true;
    Yrn::Quat mTurn{0, 0, 0, 1}; // towards which the globe is on its way
    ObjPtr<RndGroup> mTownAnims{this}, mPlaceAnims{this};

    bool mDoCulling = true;
    ObjPtrList<RndDrawable> mTownDraws{this};
    ObjPtr<RndDrawable> mOcean{this};

    float mFocalDistance = 10, mBlurDepth = 2, mMinBlur = 0, mMaxBlur = 1;
    float mFocusScale = 1; // for authors, like the next one
    ObjPtr<RndPostProc> mPostProc{this};
};
