#include "ui/UIListLabel.h"

#include "core/Record.h"
#include "render/Text.h"
#include "render/Utl.h"
#include "ui/UILabel.h"

const Messages<UIListLabel> UIListLabel::kMessages = {};
const Properties<UIListLabel> UIListLabel::kProperties = {
    {"label", &UIListLabel::mLabel},
    {"default_text", &UIListLabel::mDefaultText},
};

UIListLabel::UIListLabel() = default;
UIListLabel::~UIListLabel() = default;

class UIListLabelElement : public UIListSlotElement {
public:
    UIListLabelElement(UIListLabel* slot, UILabel* label) : mSlot(slot), mLabel(label) {}

    void Fill(const UIListProvider& provider, int showing, int data) override {
        provider.Text(showing, data, mSlot, mLabel.get());
    }

    void Draw(const Transform& xfm, float alpha, UIColor* color, Box* box) override {
        mLabel->SetWorldXfm(xfm);
        if (box) return mLabel->GrowBoundingBox(*box);
        mLabel->SetColorOverride(color);
        mLabel->SetAlpha(alpha);
        mLabel->DrawShowing();
    }

private:
    UIListLabel* mSlot;
    std::unique_ptr<UILabel> mLabel;
};

RndTransformable* UIListLabel::RootTrans() { return mLabel; }

std::unique_ptr<UIListSlotElement> UIListLabel::CreateElement(UIList*) {
    auto* const label = dynamic_cast<UILabel*>(Yrn::Object::NewObject(mLabel->ClassName()));
    if (!label) return nullptr;
    label->ResourceCopy(mLabel);
    label->SetTextToken(Symbol());
    return std::make_unique<UIListLabelElement>(this, label);
}

void UIListLabel::SyncFields(Record& record, int) { record(mLabel, mDefaultText); }
