#include "meta/shell/RovuSwatch.h"

#include "core/Record.h"
#include "render/Mat.h"
#include "ui/UI.h"

constexpr int kRovuSwatchRevision = 1;

const Messages<RovuSwatch> RovuSwatch::kMessages = {
    {"set_colors", [](RovuSwatch& swatch, Args args) { swatch.SetColors(args.Obj<ColorPalette>(0)); }},
};
const Properties<RovuSwatch> RovuSwatch::kProperties = {
    {"color_palette", &RovuSwatch::mPalette, &RovuSwatch::ShowColors},
};

void RovuSwatch::Init() {
    if (TheUI) TheUI->InitResources(StaticClassName());
    Register<RovuSwatch>();
}

RovuSwatch::RovuSwatch() : mRowColor(Yrn::Object::New<UIColor>()) {}

// The palette may have been loaded after the list.
void RovuSwatch::Enter() {
    ShowColors();
    UIList::Enter();
}

void RovuSwatch::SetColors(ColorPalette* palette) {
    mPalette = palette;
    ShowColors();
}

// ---- Rows

RndMat* RovuSwatch::Mat(int, int, UIListMesh*) const {
    return ResourceDir() ? ResourceDir()->TryFind<RndMat>("color.mat") : nullptr;
}

UIColor* RovuSwatch::SlotColorOverride(int, int data, UIListWidget*, UIColor* color) const {
    if (data < 0 || data >= NumData()) return color;
    mRowColor->SetColor(mPalette->Color(data));
    return mRowColor.get();
}

// ---- The record

void RovuSwatch::SyncRecord(Record& record) {
    if (record.Revision(kRovuSwatchRevision) > 0) record(mPalette);
    UIList::SyncRecord(record);
}

void RovuSwatch::Copy(const Yrn::Object* from, CopyType type) {
    if (const auto* other = dynamic_cast<const RovuSwatch*>(from)) mPalette = other->mPalette;
    UIList::Copy(from, type);
}
