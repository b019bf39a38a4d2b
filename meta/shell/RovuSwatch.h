#pragma once
// A list of colours to choose from: a row for each of a palette, all drawn with one material of the look,
// "color.mat".

#include "char/ColorPalette.h"
#include "ui/UIColor.h"
#include "ui/UIList.h"

#include <memory>

class RovuSwatch : public UIList, public ColorPalette::User {
    OBJECT_CLASS(RovuSwatch, "RovuSwatch", UIList);

public:
    static void Init();
    RovuSwatch();

    void SetColors(ColorPalette* palette); // null: no rows

    int NumData() const override { return mPalette ? mPalette->NumColors() : 0; }
    RndMat* Mat(int showing, int data, UIListMesh* slot) const override;
    UIColor* SlotColorOverride(int showing, int data, UIListWidget* widget, UIColor* color) const override;

    void Enter() override;
    void SyncRecord(Record& record) override;
    void Copy(const Yrn::Object* from, CopyType type) override;

private:
    void PaletteChanged(ColorPalette&) override { ShowColors(); }
    void ShowColors() { RefreshProvider(this); }

    ObjPtr<ColorPalette> mPalette{this};
    std::unique_ptr<UIColor> mRowColor; // of the row that is being drawn
};
