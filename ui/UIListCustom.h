#pragma once
// Any drawable object for every row of a list, dressed by the provider.

#include "ui/UIListSlot.h"

// What such an object may implement to fade, take the row's colour and count in the list's size.
class UIListCustomTemplate {
public:
    virtual ~UIListCustomTemplate() = default;
    virtual void SetAlphaColor(float alpha, UIColor* color) = 0;
    virtual void GrowBoundingBox(Box& box) const = 0;
};

class UIListCustom : public UIListSlot {
    OBJECT_CLASS(UIListCustom, "UIListCustom", UIListSlot);
    OBJECT_RECORD(UIListCustom, 0, UIListSlot);

public:
    void SetObject(Yrn::Object* object); // one that has a place and can be drawn, or none

    std::unique_ptr<UIListSlotElement> CreateElement(UIList* list) override;
    RndTransformable* RootTrans() override { return dynamic_cast<RndTransformable*>(mObject.Ptr()); }

private:
    Yrn::Object* GetObject() const { return mObject; }

    ObjPtr<Yrn::Object> mObject{this};
};
