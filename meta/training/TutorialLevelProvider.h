#pragma once
// The levels of the present kind of tutorial, as rows of a list: the title, and a mark on those that the
// player has finished. It is the object "tutorial_level_provider". The game mode's `main_panel` names the
// tutorial panel, whose property `levels` names an object for each level; that has a `title`.

#include "core/Object.h"
#include "ui/UIListProvider.h"

#include <vector>

class TutorialLevelProvider : public UIListProvider, public Yrn::Object {
    OBJECT_MIXIN(TutorialLevelProvider, "TutorialLevelProvider");

public:
    static void Init();
    static void Terminate();

    void InitData(RndDir* dir) override;
    void Reload();

    int NumData() const override { return static_cast<int>(mLevels.size()); }
    Symbol DataSymbol(int data) const override;
    void Text(int showing, int data, UIListLabel* slot, UILabel* label) const override;
    RndMat* Mat(int showing, int data, UIListMesh* slot) const override;

private:
    struct TutorialLevel {
        Symbol mName; // of its object
        Symbol mTitle;
        bool mCompleted;
    };

    std::vector<TutorialLevel> mLevels;
    ObjPtr<RndMat> mCheckedMat{this}, mUncheckedMat{this};
};
