#pragma once
// The look of labels: whose font they use, and their colour in each state. Buttons also take a font and
// animations for the focus from it.

#include "render/Dir.h"
#include "render/Text.h"
#include "ui/UIColor.h"
#include "ui/UIComponent.h"

class UILabelDir : public RndDir {
    OBJECT_CLASS(UILabelDir, "UILabelDir", RndDir);

public:
    UILabelDir();
    ~UILabelDir() override;

    RndText* TextObj() const { return mTextObj; }
    RndFont* FocusFont() const { return mFocusFont; }
    RndAnimatable* FocusAnim() const { return mFocusAnim; }
    RndAnimatable* PulseAnim() const { return mPulseAnim; }
    // White when neither the state nor the default has a colour.
    void GetStateColor(UIComponent::State state, Yrn::Color& color) const;

    void Save(BinStream& stream) override;
    void PreLoad(BinStream& stream) override;
    void PostLoad(BinStream& stream) override;
    void Copy(const Yrn::Object* from, CopyType type) override;

private:
    template <UIComponent::State>
    static bool SyncColor(UILabelDir& dir, DataNode& value, DataArray* path, int index, PropOp op);

    ObjPtr<UIColor> mDefaultColor{this};
    ObjVector<ObjPtr<UIColor>> mColors{this}; // by state
    ObjPtr<RndText> mTextObj{this};
    ObjPtr<RndFont> mFocusFont{this};
    ObjPtr<RndAnimatable> mFocusAnim{this}, mPulseAnim{this};
};
