#pragma once
// One layer of a list. Widgets stand in the list's look as patterns; each list has copies of them, which it
// draws in their order. A widget's colour depends on the row's state and the list's.
//
// UIListArrow and UIListHighlight draw one mesh for the whole list, UIListSlot something for every row.

#include "core/ObjPtrList.h"
#include "ui/UIColor.h"
#include "ui/UIListDir.h"

class RndMesh;

class UIListWidget : public virtual Yrn::Object {
    OBJECT_CLASS(UIListWidget, "UIListWidget");
    OBJECT_RECORD(UIListWidget, 1, Yrn::Object);

public:
    UIListWidget();
    ~UIListWidget() override;

    float DrawOrder() const { return mDrawOrder; }
    enum DrawType : int { kDrawAlways, kDrawFocused }; // any other: never
    DrawType WidgetDrawType() const { return mDrawType; }
    UIList* ParentList() const { return mParentList; }
    void SetParentList(UIList* list) { mParentList = list; }
    // Null when neither the table nor the default has one.
    UIColor* DisplayColor(UIListWidgetState widgetState, UIComponent::State componentState) const;
    void SetColor(UIListWidgetState widgetState, UIComponent::State componentState, UIColor* color);

    // ---- What a list asks of its widgets

    virtual UIList* SubList(int /*display*/) { return nullptr; }
    virtual void ResourceCopy(const UIListWidget* from) { Copy(from, kCopyShared); }
    virtual void CreateElements(UIList* /*list*/, int /*count*/) {}
    virtual void Draw(const UIListWidgetDrawState& /*draw*/, const UIListState& /*state*/,
                      const Transform& /*xfm*/, UIComponent::State /*componentState*/, Box* /*box*/) {}
    virtual void Fill(const UIListProvider& /*provider*/, int /*element*/, int /*showing*/, int /*data*/) {}
    virtual void StartScroll(int /*direction*/, bool /*moving*/) {}
    virtual void CompleteScroll(const UIListState& /*state*/, int /*direction*/) {}
    virtual void Poll() {}

protected:
    // Moves a place in the look by the row's offset into the list's space.
    static void CalcXfm(const Transform& list, const Vector3& offset, Transform& xfm);
    void DrawMesh(RndMesh* mesh, UIListWidgetState widgetState, UIComponent::State componentState,
                  const Transform& xfm, Box* box);
    // The mesh at a place of the list, which leaves it where it stood.
    void DrawMeshAt(RndMesh* mesh, const Vector3& offset, const UIListWidgetDrawState& draw,
                    const Transform& list, UIComponent::State componentState, Box* box);

private:
    static constexpr int kNumColors = int(kNumUIListWidgetStates) * UIComponent::kNumStates;
    static int ColorIndex(UIListWidgetState widgetState, UIComponent::State componentState);
    template <UIListWidgetState, UIComponent::State>
    static bool SyncColor(UIListWidget& widget, DataNode& value, DataArray* path, int index, PropOp op);

    float mDrawOrder = 0;
    ObjPtr<UIColor> mDefaultColor{this};
    ObjVector<ObjPtr<UIColor>> mColors{this};
    DrawType mDrawType = kDrawAlways;
    UIList* mParentList = nullptr; // owns this copy
};

void GrowToContain(Box& box, const Box& other);
void GrowToContain(Box& box, RndMesh* mesh);
