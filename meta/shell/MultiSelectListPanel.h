#pragma once
// Lets a player choose several entries of a list in a row: the first confirm marks where they begin,
// scrolling down stretches a frame from there to the selection, and scrolling above it takes the mark back.
// What the choice is for stands in its type.

#include "render/Mesh.h"
#include "ui/UIList.h"
#include "ui/UIPanel.h"

class MultiSelectListPanel : public UIPanel {
    OBJECT_CLASS(MultiSelectListPanel, "MultiSelectListPanel", UIPanel);

public:
    void FinishLoad() override;
    void Unload() override;

private:
    DataNode OnSelect();
    DataNode OnScroll();
    void UnChoose();
    void ClearChoice();
    void PlaceRect(int firstRow, int rows);

    ObjPtr<RndMesh> mRect{this}; // its vertex 0 is at the top, 1 and 3 are at the bottom
    ObjPtr<UIList> mList{this};
    int mChosen = -1; // the first entry, or none
    float mRowHeight = 0, mOneOverZScale = 1;
    Vector3 mRectHome;
};
