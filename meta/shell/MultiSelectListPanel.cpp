#include "meta/shell/MultiSelectListPanel.h"

#include "render/Mesh.h"
#include "ui/UIList.h"

#include <algorithm>

const Messages<MultiSelectListPanel> MultiSelectListPanel::kMessages = {
    {"un_choose", &MultiSelectListPanel::UnChoose},
    {"fake_component_select", [](MultiSelectListPanel& panel) { panel.OnSelect(); }},
    {"fake_component_scroll", [](MultiSelectListPanel& panel) { panel.OnScroll(); }},
    {"component_select", &MultiSelectListPanel::OnSelect},
    {"component_scroll", &MultiSelectListPanel::OnScroll},
};
const Properties<MultiSelectListPanel> MultiSelectListPanel::kProperties = {};

void MultiSelectListPanel::FinishLoad() {
    UIPanel::FinishLoad();
    mRect = LoadedDir() ? LoadedDir()->Find<RndMesh>("full_selection.mesh") : nullptr;
    mList = LoadedDir() ? LoadedDir()->Find<UIList>("sel_section.lst") : nullptr;
    if (mList && mList->GetUIListDir()) mRowHeight = mList->GetUIListDir()->ElementSpacing();
    ClearChoice();
    if (!mRect) return;
    mRectHome = mRect->LocalXfm().v;
    if (mRect->LocalXfm().m.z.z != 0) mOneOverZScale = 1 / mRect->LocalXfm().m.z.z;
}

void MultiSelectListPanel::Unload() {
    UIPanel::Unload();
    mRect = nullptr;
    mList = nullptr;
}

void MultiSelectListPanel::ClearChoice() {
    mChosen = -1;
    if (mRect) mRect->SetShowing(false);
}

void MultiSelectListPanel::UnChoose() {
    if (mList && mChosen != -1) mList->SetSelected(mChosen, std::min(mList->FirstShowing(), mChosen));
    ClearChoice();
}

void MultiSelectListPanel::PlaceRect(int firstRow, int rows) {
    if (!mRect || mRect->NumVerts() < 4) return;
    Vector3 place = mRectHome;
    place.z -= mRowHeight * static_cast<float>(firstRow);
    mRect->SetLocalPos(place);
    const float bottom = mRect->Verts(0).pos.z - mRowHeight * static_cast<float>(rows) * mOneOverZScale;
    mRect->Verts(1).pos.z = mRect->Verts(3).pos.z = bottom;
    mRect->Sync(RndMesh::kSyncAll);
}

// The first entry stands for the whole list, which needs no frame.
DataNode MultiSelectListPanel::OnSelect() {
    if (mChosen != -1 || !mList) return DataNode::Unhandled();
    mChosen = mList->SelectedData();
    if (mRect) mRect->SetShowing(mChosen != 0);
    if (mChosen != 0) PlaceRect(mList->SelectedDisplay(), 1);
    return DataNode::Unhandled();
}

DataNode MultiSelectListPanel::OnScroll() {
    if (mChosen == -1 || !mList) return DataNode::Unhandled();
    if (mList->SelectedData() < mChosen) {
        ClearChoice();
        return DataNode(1);
    }
    const int top = std::max(0, mChosen - mList->FirstShowing() + mList->GetListState().Padding());
    PlaceRect(top, mList->SelectedDisplay() - top + 1);
    return DataNode::Unhandled();
}
