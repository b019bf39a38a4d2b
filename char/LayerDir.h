#pragma once
// A picture of several layers, each in a colour of its own: a ground, a ring, an emblem. A layer drives a
// material of the directory, or a scene inside it. Texture renderers that draw the directory make a texture
// of it, anew whenever a layer changes.

#include "render/Cam.h"
#include "render/Dir.h"
#include "render/Mat.h"

class LayerDir : public RndDir {
    OBJECT_CLASS(LayerDir, "LayerDir", RndDir);

public:
    struct Layer {
        String name;
        ObjPtr<RndMat> mat;
        bool active = true;
        Yrn::Color color{1, 1, 1, 1};
        int colorIdx = 0;
        float alpha = 1;       // from the lowest to the highest that is allowed
        String bitmap;         // a name of the list, without its ending
        bool optional = false; // for the editor
        bool allowColor = true;
        ObjPtr<Yrn::Object> colorPalette; // anything with a property "colors"
        bool allowAlpha = false;
        float alphaMin = 0, alphaMax = 1;
        std::vector<FilePath> bitmapList;
        ObjPtr<RndDir> proxy;

        explicit Layer(Yrn::Object* owner) : mat(owner), colorPalette(owner), proxy(owner) {}
        void Refresh();      // after a change
        void RefreshColor(); // the same, after another index
    };

    void RandomizeColors();

    void DrawShowing() override;
    RndCam* CamOverride() override;

    void Save(BinStream& stream) override;
    void PreLoad(BinStream& stream) override;
    void PostLoad(BinStream& stream) override;
    void Copy(const Yrn::Object* from, CopyType type) override;

private:
    void RefreshLayer(Layer& layer, bool fromPalette);
    void ShowBitmap(const Layer& layer);
    void DrawAgain();
    DataNode BitmapChoices();
    void SyncLayers(Record& record, int revision);

    ObjList<Layer> mLayers{this};
    bool mUseFreeCam = false; // drawn with whatever camera is current
};

bool PropSync(LayerDir::Layer& layer, DataNode& value, DataArray* path, int index, PropOp op);
