#pragma once
// An arrow at an end of a list, or beside its selected row: there is more that way.

#include "render/Anim.h"
#include "render/Mesh.h"
#include "ui/UIListWidget.h"

class UIListArrow : public UIListWidget {
    OBJECT_CLASS(UIListArrow, "UIListArrow", UIListWidget);
    OBJECT_RECORD(UIListArrow, 1, UIListWidget);

public:
    UIListArrow();
    ~UIListArrow() override;

    void Draw(const UIListWidgetDrawState& draw, const UIListState& state, const Transform& xfm,
              UIComponent::State componentState, Box* box) override;
    void StartScroll(int direction, bool moving) override;

private:
    enum Position : int { kBack, kNext };

    ObjPtr<RndMesh> mMesh{this};
    ObjPtr<RndAnimatable> mScrollAnim{this}; // played when the list goes its way
    Position mPosition = kBack;
    bool mShowOnlyScroll = false; // only where there is something to scroll to
    bool mOnHighlight = false;
};
