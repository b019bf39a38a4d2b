#include "char/PatchDir.h"

#include "core/IntPacker.h"
#include "core/Rot.h"
#include "core/Task.h"
#include "core/Trig.h"
#include "render/Cam.h"
#include "ui/UI.h"

#include <algorithm>

namespace {

constexpr int kPatchDirRevision = 5;
constexpr int kBlockSize = 1 << 14; // more than 255 layers take

} // namespace

const Messages<PatchLayer> PatchLayer::kMessages = {
    {"color_palette", [](PatchLayer&) { return StickerLibrary::Get().Palette(); }},
    {"has_sticker", [](PatchLayer& layer) { return layer.FindSticker() != nullptr; }},
    {"set_scale",
     [](PatchLayer& layer, Args args) {
         layer.SetScaleX(1 / args.Float(0));
         layer.SetScaleY(1 / args.Float(1));
     }},
    {"allow_color",
     [](PatchLayer& layer) {
         const Sticker* const sticker = layer.FindSticker();
         return sticker && sticker->allowColor;
     }},
    {"set_default_color", &PatchLayer::SetDefaultColor},
    {"select_fx", [](PatchLayer& layer) { layer.mSelectFxEnd = TheTaskMgr.UISeconds() + 0.5f; }},
    {"flip_x", &PatchLayer::FlipX},
    {"flip_y", &PatchLayer::FlipY},
    {"clear_sticker", &PatchLayer::ClearSticker},
    {"num_stickers",
     [](PatchLayer& layer) { return StickerLibrary::Get().NumStickers(layer.mStickerCategory); }},
};

const Properties<PatchLayer> PatchLayer::kProperties = {
    {"sticker_category", &PatchLayer::StickerCategory, &PatchLayer::SetCategory},
    {"sticker_idx", &PatchLayer::mStickerIdx},
    {"color_idx", &PatchLayer::mColorIdx},
};

const Messages<PatchDir> PatchDir::kMessages = {
    {"has_layers", &PatchDir::HasLayers},
    {"clear", &PatchDir::Clear},
};

const Properties<PatchDir> PatchDir::kProperties = {};

// ---- Numbers as they are kept

void PatchLayer::SetPosition(const Vector3& position) {
    mPosX = Truncate(position.x);
    mPosY = Truncate(position.z);
}

void PatchLayer::SetRotation(float degrees) {
    if (std::fabs(degrees) > 360) degrees = std::fmod(degrees, 360.0f);
    mRotation = Truncate((degrees < 0 ? degrees + 360 : degrees) * (511 / 360.0f));
}

float PatchLayer::Rotation() const { return static_cast<float>(mRotation) * 360 / 511; }

int PatchLayer::PackScale(float scale) { return Truncate((scale + 5) * 1638.3f); }
float PatchLayer::UnpackScale(int scale) { return static_cast<float>(scale) * 0.00061038881f - 5; }

void PatchLayer::SetDeformFrame(float frame) { mDeformFrame = Truncate(frame * 20.46f); }
float PatchLayer::DeformFrame() const { return static_cast<float>(mDeformFrame) * 0.048875857f; }

// ---- A layer

void PatchLayer::SetSticker(Symbol category, int sticker, int color) {
    mStickerCategory = category;
    mStickerIdx = sticker;
    mColorIdx = color;
}

void PatchLayer::SetCategory(Symbol category) {
    mStickerCategory = category;
    mStickerIdx = 0;
}

void PatchLayer::Reset() {
    const Symbol category = mStickerCategory;
    const int sticker = mStickerIdx;
    const PatchLayer blank;
    Copy(&blank, kCopyFull);
    mSelectFxEnd = 0;
    mStickerCategory = category;
    mStickerIdx = sticker;
}

void PatchLayer::ClearSticker() {
    Reset();
    mStickerCategory = Symbol();
}

void PatchLayer::Flip(float turn) {
    SetScaleX(-ScaleX());
    SetRotation(Mod(turn - Rotation(), 360));
}

bool PatchLayer::SetDefaultColor() {
    const Sticker* const sticker = FindSticker();
    if (sticker) mColorIdx = sticker->paletteIndex;
    return sticker;
}

void PatchLayer::Copy(const Yrn::Object* from, CopyType type) {
    Yrn::Object::Copy(from, type);
    const auto* other = dynamic_cast<const PatchLayer*>(from);
    if (!other) return;
    SetSticker(other->mStickerCategory, other->mStickerIdx, other->mColorIdx);
    mPosX = other->mPosX;
    mPosY = other->mPosY;
    mRotation = other->mRotation;
    mScaleX = other->mScaleX;
    mScaleY = other->mScaleY;
    mDeformFrame = other->mDeformFrame;
}

// One sheet serves all stickers, one after the other.
void PatchLayer::Draw() const {
    constexpr float kUnit = 7.5f; // half a sticker's side for each unit of its size
    const StickerLibrary& library = StickerLibrary::Get();
    const Sticker* const sticker = FindSticker();
    RndMat* const mat = library.Mat();
    if (!sticker || !library.Drawing() || !mat) return;
    mat->SetDiffuseTex(sticker->texture);
    const ColorPalette* const palette = library.Palette();
    if (palette && mColorIdx >= 0 && mColorIdx < palette->NumColors())
        mat->SetColor(palette->Color(mColorIdx));
    Transform mirrored;
    if (ScaleX() < 0) mirrored.m.x.x = -1;
    mat->SetTexXfm(mirrored);

    Transform place;
    place.v = {static_cast<float>(mPosX), 0, static_cast<float>(mPosY)};
    MakeRotMatrix({0, Rotation() * kRadiansPerDegree, 0}, place.m, false);
    Scale({kUnit * sticker->sizeX * std::fabs(ScaleX()), 0, kUnit * sticker->sizeY * ScaleY()}, place.m,
          place.m);
    const float pulse = mSelectFxEnd - TheTaskMgr.UISeconds();
    if (library.SelectAnim()) library.SelectAnim()->SetFrame(pulse >= 0 ? 100 + 40 * pulse : 0, 1);
    if (library.BendAnim() && library.BendAnim()->GetFrame() != DeformFrame())
        library.BendAnim()->SetFrame(DeformFrame(), 1);
    library.Drawing()->SetLocalXfm(place);
    library.Drawing()->DrawShowing();
}

// ---- Packed

void PatchLayer::SavePacked(IntPacker& packer) const {
    packer.AddS(StickerLibrary::Get().FindCategory(mStickerCategory), 8);
    packer.AddU(Clamp(0, 63, mStickerIdx), 6);
    packer.AddU(Clamp(0, 63, mColorIdx), 6);
    packer.AddS(Clamp(-256, 255, mPosX), 9);
    packer.AddS(Clamp(-256, 255, mPosY), 9);
    packer.AddU(Clamp(0, 511, mRotation), 9);
    packer.AddU(Clamp(0, 16383, mScaleX), 14);
    packer.AddU(Clamp(0, 16383, mScaleY), 14);
    packer.AddU(Clamp(0, 1023, mDeformFrame), 10);
}

void PatchLayer::LoadPacked(IntPacker& packer, int revision) {
    mStickerCategory = StickerLibrary::Get().CategoryName(packer.ExtractS(revision > 4 ? 8 : 6));
    mStickerIdx = static_cast<int>(packer.ExtractU(revision > 3 ? 6 : 5));
    mColorIdx = static_cast<int>(packer.ExtractU(6));
    mPosX = packer.ExtractS(9);
    mPosY = packer.ExtractS(9);
    mRotation = static_cast<int>(packer.ExtractU(9));
    mScaleX = static_cast<int>(packer.ExtractU(14));
    mScaleY = static_cast<int>(packer.ExtractU(14));
    mDeformFrame = static_cast<int>(packer.ExtractU(10));
    if (revision > 1) return;
    SetRotation(static_cast<float>(mRotation) * 360 / 512); // the first ones counted in other units
    SetScaleX(static_cast<float>(mScaleX) * 10 / 32768);
    SetScaleY(static_cast<float>(mScaleY) * 10 / 32768);
    SetDeformFrame(static_cast<float>(mDeformFrame) * 50 / 1024);
}

// ---- The directory

void PatchDir::SetNumLayers(int count) {
    while (static_cast<int>(mLayers.size()) > count) mLayers.pop_back();
    while (static_cast<int>(mLayers.size()) < count) mLayers.emplace_back();
}

void PatchDir::LoadArray(const DataArray* layers) {
    mLayers.clear();
    for (int i = 0; layers && i < layers->Size(); ++i) {
        const DataArray* const entry = layers->Array(i);
        if (!entry) continue;
        PatchLayer& layer = mLayers.emplace_back();
        layer.SetSticker(entry->ForceSym(0), entry->Int(1), entry->Int(2));
        layer.SetPosition({entry->Float(3), entry->Float(4), entry->Float(5)});
        layer.SetRotation(entry->Float(6));
        layer.SetScaleX(entry->Float(7));
        layer.SetScaleY(entry->Float(8));
        layer.SetDeformFrame(entry->Float(9));
    }
}

bool PatchDir::HasLayers() const {
    return std::any_of(mLayers.begin(), mLayers.end(),
                       [](const PatchLayer& layer) { return !layer.StickerCategory().Null(); });
}

void PatchDir::Clear() {
    for (PatchLayer& layer : mLayers) layer.ClearSticker();
}

RndCam* PatchDir::CamOverride() { return TheUI ? TheUI->GetCam() : nullptr; }

void PatchDir::DrawShowing() {
    RndCam* const cam = CamOverride();
    if (cam && cam != RndCam::sCurrent) cam->Select();
    for (const PatchLayer& layer : mLayers) layer.Draw();
}

void PatchDir::Save(BinStream& stream) {
    stream << kPatchDirRevision;
    SaveRemote(stream);
}

void PatchDir::Load(BinStream& stream) {
    const int revision = Record(stream, Record::kLoad).Revision(kPatchDirRevision);
    if (revision > 0)
        LoadRemote(stream, revision);
    else
        LoadOldLayers(stream);
}

void PatchDir::LoadOldLayers(BinStream& stream) {
    SetNumLayers(stream.ReadCount(44));
    for (PatchLayer& layer : mLayers) {
        Symbol category;
        int sticker, color;
        Vector3 position;
        float rotation, scaleX, scaleY, frame;
        stream >> category >> sticker >> color >> position >> rotation >> scaleX >> scaleY >> frame;
        layer.SetSticker(category, sticker, color);
        layer.SetPosition(position);
        layer.SetRotation(rotation);
        layer.SetScaleX(scaleX);
        layer.SetScaleY(scaleY);
        layer.SetDeformFrame(frame);
    }
}

// The block's length in bytes, the number of layers, and for each whether it has a sticker, which then
// follows.
void PatchDir::SaveRemote(BinStream& stream) const {
    std::vector<uint8_t> block(kBlockSize);
    IntPacker packer(block.data(), kBlockSize);
    packer.AddU(0, 16);
    const int count = std::min(static_cast<int>(mLayers.size()), 255);
    packer.AddU(count, 8);
    for (auto layer = mLayers.begin(); layer != std::next(mLayers.begin(), count); ++layer) {
        packer.AddBool(layer->FindSticker());
        if (layer->FindSticker()) layer->SavePacked(packer);
    }
    const unsigned size = (packer.Pos() + 7) / 8;
    packer.SetPos(0);
    packer.AddU(size, 16);
    stream.Write(block.data(), static_cast<int>(size));
}

void PatchDir::LoadRemote(BinStream& stream, int revision) {
    uint8_t low = 0, high = 0; // the low byte stands first, whatever the stream's order
    stream >> low;
    if (revision > 2) stream >> high;
    const int size = (low | high << 8) - (revision > 2 ? 2 : 1);
    if (size < 1 || size > stream.Remaining()) return stream.SetFail();
    std::vector<uint8_t> block(size);
    IntPacker packer(block.data(), size); // which clears it
    stream.Read(block.data(), size);
    SetNumLayers(static_cast<int>(packer.ExtractU(8)));
    for (PatchLayer& layer : mLayers) {
        if (packer.ExtractBool())
            layer.LoadPacked(packer, revision);
        else
            layer.ClearSticker();
    }
    MoveEmptyLast();
}

void PatchDir::MoveEmptyLast() {
    const auto count = static_cast<int>(mLayers.size());
    mLayers.remove_if([](const PatchLayer& layer) { return !layer.FindSticker(); });
    SetNumLayers(count);
}

void PatchDir::Copy(const Yrn::Object* from, CopyType type) {
    const auto* other = dynamic_cast<const PatchDir*>(from);
    if (!other || other == this) return;
    SetNumLayers(static_cast<int>(other->mLayers.size()));
    auto layer = mLayers.begin();
    for (const PatchLayer& source : other->mLayers) (layer++)->Copy(&source, type);
}
