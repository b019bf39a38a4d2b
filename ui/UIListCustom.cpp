#include "ui/UIListCustom.h"

#include "core/Record.h"

const Messages<UIListCustom> UIListCustom::kMessages = {};
const Properties<UIListCustom> UIListCustom::kProperties = {
    {"object", &UIListCustom::GetObject, &UIListCustom::SetObject},
};

void UIListCustom::SetObject(Yrn::Object* object) {
    const bool fits = dynamic_cast<RndTransformable*>(object) && dynamic_cast<RndDrawable*>(object);
    mObject = fits ? object : nullptr;
}

class UIListCustomElement : public UIListSlotElement {
public:
    UIListCustomElement(UIListCustom* slot, Yrn::Object* object) : mSlot(slot), mObject(object) {}

    void Fill(const UIListProvider& provider, int showing, int data) override {
        provider.Custom(showing, data, mSlot, mObject.get());
    }

    void Draw(const Transform& xfm, float alpha, UIColor* color, Box* box) override {
        if (auto* const trans = dynamic_cast<RndTransformable*>(mObject.get())) trans->SetWorldXfm(xfm);
        if (auto* const custom = dynamic_cast<UIListCustomTemplate*>(mObject.get())) {
            if (box) return custom->GrowBoundingBox(*box);
            custom->SetAlphaColor(alpha, color);
        }
        auto* const drawable = dynamic_cast<RndDrawable*>(mObject.get());
        if (!box && drawable) drawable->Draw();
    }

private:
    UIListCustom* mSlot;
    std::unique_ptr<Yrn::Object> mObject;
};

std::unique_ptr<UIListSlotElement> UIListCustom::CreateElement(UIList*) {
    Yrn::Object* const object = Yrn::Object::NewObject(mObject->ClassName());
    if (!object) return nullptr;
    const auto* const pattern = dynamic_cast<const UIComponent*>(mObject.Ptr());
    if (auto* const component = dynamic_cast<UIComponent*>(object); component && pattern)
        component->ResourceCopy(pattern);
    else
        object->Copy(mObject, kCopyFull);
    return std::make_unique<UIListCustomElement>(this, object);
}

void UIListCustom::SyncFields(Record& record, int) { record(mObject); }
