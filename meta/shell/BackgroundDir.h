#pragma once
// The scene behind the menus: one backdrop with several views, each a PanelDir in it. A screen names the view
// it wants ("background_view"), and RovuScreen moves the backdrop there. The scene's objects say how, by
// their names:
//
//     X.trg         plays again and again while X is shown
//     X_to_Y.trg    animates the way from X to Y; without one, Y is there at once
//     X_to_Y.cue    is heard on that way
//     X_to_Y.shot   frames X with its first keyframe and Y with its last; the two are neighbours
//
// The scene's author has messages of his own, to aim shots and cameras at views.

#include "ui/PanelDir.h"
#include "ui/UITrigger.h"
#include "world/CameraShot.h"

class BackgroundDir : public PanelDir {
    OBJECT_CLASS(BackgroundDir, "BackgroundDir", PanelDir);
    DIR_RECORD(BackgroundDir, 2, PanelDir);

public:
    void ChangeView(PanelDir* view, bool snap); // null changes nothing
    Symbol CurrentView() const { return mCurrentView; }

    void Enter() override;
    void Poll() override;

private:
    void OnChangeView(Symbol name) { ChangeView(TryFind<PanelDir>(name.Str()), false); }
    void PlayIdleAnim();

    // Showing a view at once, by the first of these that can.
    void SnapCamToView(const PanelDir& view);
    bool SnapByTrigger(Symbol view);
    bool SnapByShot(Symbol view);
    static Transform CamPlace(const PanelDir& view);

    // Neighbours
    std::vector<PanelDir*> Neighbours(const PanelDir& view);
    DataNode AdjacentViews(PanelDir* view);
    void HideNonAdjacentViews(PanelDir* view);
    void ShowAllViews();
    template <class F> void ForViews(F function);

    // For the author
    void PlaceInView(RndTransformable* object, PanelDir* view);
    void SnapShotsToView(PanelDir* view);
    void SnapCamShot(CamShot* shot);
    void ClearProxies();

    Symbol mCurrentView, mPreviousView; // the previous one is empty after a snap
    ObjPtr<UITrigger> mTrigger{this};   // on the way, or idle
    bool mIsolateView = false;          // whether what is no neighbour may be hidden

    // Picked by the author
    ObjPtr<PanelDir> mNewView{this}, mAdjacentView{this}, mViewToSnapTo{this};
    ObjPtr<CamShot> mShotToSnap{this};
};
