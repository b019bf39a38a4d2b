#pragma once
// The colours of an outfit. Each option is one choice, such as that of the trousers: an index, by which every
// material of the option gets a texture of its own or a colour of its palette.

#include "char/ColorPalette.h"
#include "core/ObjPtrList.h"
#include "render/Mat.h"
#include "render/Poll.h"

class OutfitConfig : public RndPollable, public ColorPalette::User {
    OBJECT_CLASS(OutfitConfig, "OutfitConfig", RndPollable);
    OBJECT_RECORD(OutfitConfig, 3, Yrn::Object);

public:
    struct MatOption {
        ObjPtr<RndMat> mat;
        ObjPtr<ColorPalette> primaryPalette;
        ObjPtr<ColorPalette> secondaryPalette; // for tools
        ObjVector<ObjPtr<RndTex>> textures;

        explicit MatOption(Yrn::Object* owner)
            : mat(owner), primaryPalette(owner), secondaryPalette(owner), textures(owner) {}
        void Apply(); // after a change
    };
    struct ColorOption {
        int colorIndex = 0; // below 0: the materials stay as they are
        ObjList<MatOption> mats;

        explicit ColorOption(Yrn::Object* owner) : mats(owner) {}
        void Apply();
    };

    void Apply();
    void Randomize();
    int NumOptions() const { return static_cast<int>(mColors.size()); }
    int ColorIndex(int option) const { return mColors[option].colorIndex; }
    void SetColorIndex(int option, int index);
    DataNode MakeColorConfig() const; // (colors index ...)

    void PaletteChanged(ColorPalette&) override { Apply(); }

private:
    void SyncOption(Record& record, int revision, ColorOption& option);

    ObjVector<ColorOption> mColors{this};
};

bool PropSync(OutfitConfig::MatOption& option, DataNode& value, DataArray* path, int index, PropOp op);
bool PropSync(OutfitConfig::ColorOption& option, DataNode& value, DataArray* path, int index, PropOp op);
