#include "char/LayerDir.h"

#include "core/DataUtl.h"
#include "core/FileUtil.h"
#include "core/MakeString.h"
#include "core/Rand.h"
#include "render/TexRenderer.h"

#include <algorithm>

namespace {

constexpr int kLayerDirRevision = 7;

// A palette's colours, whatever class it is of.
int NumColors(Yrn::Object& palette) { return palette.PropertySize(DataArrayPtr(DataNode(Symbol("colors")))); }
Yrn::Color ColorOf(Yrn::Object& palette, int i) {
    const DataNode* const color = palette.TryProperty(DataArrayPtr(DataNode(Symbol("colors")), DataNode(i)));
    return Yrn::Color(color ? color->Int() : 0xFFFFFF);
}

} // namespace

const Messages<LayerDir> LayerDir::kMessages = {
    {"get_bitmap_list", &LayerDir::BitmapChoices},
    {"randomize_colors", &LayerDir::RandomizeColors},
};

const Properties<LayerDir> LayerDir::kProperties = {
    {"layers", &LayerDir::mLayers},
    {"use_free_cam", &LayerDir::mUseFreeCam},
};

bool PropSync(LayerDir::Layer& layer, DataNode& value, DataArray* path, int index, PropOp op) {
    using Layer = LayerDir::Layer;
    static const Properties<Layer> sProperties = {
        {"name", &Layer::name},
        {"mat", &Layer::mat, &Layer::Refresh},
        {"active", &Layer::active, &Layer::Refresh},
        {"color", &Layer::color, &Layer::Refresh},
        {"color_idx", &Layer::colorIdx, &Layer::RefreshColor},
        {"alpha", &Layer::alpha, &Layer::Refresh},
        {"bitmap", &Layer::bitmap, &Layer::Refresh},
        {"layer_optional", &Layer::optional},
        {"allow_color", &Layer::allowColor},
        {"color_palette", &Layer::colorPalette, &Layer::Refresh},
        {"allow_alpha", &Layer::allowAlpha},
        {"alpha_min", &Layer::alphaMin},
        {"alpha_max", &Layer::alphaMax},
        {"bitmap_list", &Layer::bitmapList},
        {"proxy", &Layer::proxy, &Layer::Refresh},
    };
    return sProperties.Sync(layer, value, path, index, op);
}

// ---- Layers

void LayerDir::Layer::Refresh() { dynamic_cast<LayerDir&>(*mat.RefOwner()).RefreshLayer(*this, false); }
void LayerDir::Layer::RefreshColor() { dynamic_cast<LayerDir&>(*mat.RefOwner()).RefreshLayer(*this, true); }

void LayerDir::RefreshLayer(Layer& layer, bool fromPalette) {
    if (!layer.mat) return;
    if (!layer.active) {
        layer.mat->SetAlpha(0);
        return DrawAgain();
    }
    if (layer.allowColor) {
        if (fromPalette && layer.colorPalette && layer.colorIdx >= 0 &&
            layer.colorIdx < NumColors(*layer.colorPalette))
            layer.color = ColorOf(*layer.colorPalette, layer.colorIdx);
        layer.mat->SetColor(layer.color);
    }
    layer.mat->SetAlpha(layer.allowAlpha ? Interp(layer.alphaMin, layer.alphaMax, layer.alpha) : 1);
    if (layer.proxy) {
        layer.proxy->Enter();
        layer.proxy->SetFrame(GetFrame(), 1);
    } else {
        ShowBitmap(layer);
    }
    DrawAgain();
}

void LayerDir::ShowBitmap(const Layer& layer) {
    RndTex* const texture = layer.mat->DiffuseTex();
    if (!texture) return;
    const auto fits = [&](const FilePath& file) {
        const String name(FileGetName(file.c_str()));
        for (const char* ending : {".png", ".bmp", "_norm.png", "_spec.png", "_norm.bmp", "_spec.bmp"})
            if (name == MakeString("%s%s", layer.bitmap, ending)) return true;
        return false;
    };
    const auto file = std::find_if(layer.bitmapList.begin(), layer.bitmapList.end(), fits);
    if (file != layer.bitmapList.end() && texture->File() != *file) texture->SetBitmap(*file);
}

// Whoever makes a texture of this.
void LayerDir::DrawAgain() {
    std::vector<ObjectId> renderers;
    for (ObjRef* const ref : Refs())
        if (auto* const renderer = dynamic_cast<RndTexRenderer*>(ref->RefOwner()))
            renderers.emplace_back(renderer);
    for (const ObjectId id : renderers)
        if (auto* const renderer = dynamic_cast<RndTexRenderer*>(id.Get()))
            renderer->SetFrame(renderer->GetFrame(), 1);
}

void LayerDir::RandomizeColors() {
    for (Layer& layer : mLayers) {
        const int count = layer.colorPalette && layer.allowColor ? NumColors(*layer.colorPalette) : 0;
        if (count == 0) continue;
        layer.color = ColorOf(*layer.colorPalette, RandomInt(0, count));
        RefreshLayer(layer, false);
    }
}

// For the editor, which says in a variable what it edits: (layers 2 bitmap).
DataNode LayerDir::BitmapChoices() {
    const DataArrayPtr choices;
    DataArray* const edited = DataVariable("tolv_prop_path").Array();
    const int i = edited ? edited->Int(1) : -1;
    if (i >= 0 && i < static_cast<int>(mLayers.size()))
        for (const FilePath& file : std::next(mLayers.begin(), i)->bitmapList)
            choices->Append(DataNode(FileGetBase(file.c_str())));
    return DataNode(choices);
}

// ---- Drawing: the layers lie before a camera that all such directories share, one unit to each side.

RndCam* LayerDir::CamOverride() {
    static ObjPtr<RndCam>& sCam = *new ObjPtr<RndCam>(nullptr);
    if (mUseFreeCam) return nullptr;
    if (!sCam) {
        sCam = Yrn::Object::New<RndCam>();
        if (sCam) sCam->SetFrustum(0.01f, 5, 0);
    }
    return sCam;
}

void LayerDir::DrawShowing() {
    RndCam* const cam = CamOverride();
    if (cam && cam != RndCam::sCurrent) cam->Select();
    RndDir::DrawShowing();
}

// ---- Records and copies

void LayerDir::Save(BinStream& stream) {
    stream << kLayerDirRevision << mUseFreeCam;
    RndDir::Save(stream);
    if (!OwnsRecord()) return;
    Record record(stream, Record::kSave);
    SyncLayers(record, kLayerDirRevision);
}

void LayerDir::PreLoad(BinStream& stream) {
    Record record(stream, Record::kLoad);
    const int revision = record.Revision(kLayerDirRevision);
    if (revision < 5) SyncLayers(record, revision);
    if (revision > 0) record(mUseFreeCam);
    RndDir::PreLoad(stream);
    PushRev(revision);
}

void LayerDir::PostLoad(BinStream& stream) {
    const int revision = PopRev();
    RndDir::PostLoad(stream);
    Record record(stream, Record::kLoad);
    if (revision == 5 || (revision > 5 && OwnsRecord())) SyncLayers(record, revision);
}

void LayerDir::SyncLayers(Record& record, int revision) {
    int count = static_cast<int>(mLayers.size());
    if (record.Saving()) {
        record(count);
    } else {
        mLayers.resize(0);
        for (count = record.Stream().ReadCount(40); count > 0; --count) mLayers.push_back();
    }
    for (Layer& layer : mLayers) {
        record(layer.name, layer.mat, layer.active, layer.color);
        if (revision > 3) record(layer.colorPalette);
        record(layer.alpha, layer.bitmap, layer.optional, layer.allowColor, layer.allowAlpha, layer.alphaMin,
               layer.alphaMax, layer.bitmapList);
        if (revision == 1) record.Skip<char>();
        if (revision > 1) record(layer.proxy);
        if (revision > 6) record(layer.colorIdx);
        if (record.Loading() && record.Stream().Fail()) return;
    }
}

void LayerDir::Copy(const Yrn::Object* from, CopyType type) {
    RndDir::Copy(from, type);
    if (const auto* other = dynamic_cast<const LayerDir*>(from)) mUseFreeCam = other->mUseFreeCam;
}
