// The colours of a composite figure, its make-up, socks and stickers, and what can go once it is dressed.
#include "char/CompositeCharacter.h"

#include "char/OutfitConfig.h"
#include "char/Palettizer.h"
#include "char/PatchRenderer.h"
#include "core/Debug.h"
#include "core/MakeString.h"
#include "core/Msg.h"
#include "core/Rand.h"
#include "render/MeshDeform.h"
#include "render/ScreenMask.h"

#include <algorithm>
#include <cstring>

// ---- Colours

void CompositeCharacter::SetSkinColor(int index, bool refresh) {
    if (!mSkinPalette || mSkinPalette->NumColors() == 0) return;
    mSkinColor = std::clamp(index, 0, mSkinPalette->NumColors() - 1);
    for (const auto& mat : mSkinMats)
        if (mat) mat->SetColor(mSkinPalette->Color(mSkinColor));
    if (refresh) RefreshSkin();
}

// Skin with make-up or tattoos is drawn by a scene of the type "skin_proxy", which knows what to do with its
// colours.
void CompositeCharacter::RefreshSkin() {
    const bool tattooed = mTattooPalette && mTattooPalette->NumColors() == mSkinPalette->NumColors();
    for (const auto& renderer : std::list<ObjPtr<RndTexRenderer>>(mSkinRenderers)) {
        RndDrawable* const skin = renderer ? renderer->GetDraw() : nullptr;
        if (!skin || skin->Type() != "skin_proxy") continue;
        skin->SetProperty("color", DataNode(mSkinPalette->Color(mSkinColor).Pack()));
        if (tattooed)
            skin->SetProperty("tattoo_overlay_color", DataNode(mTattooPalette->Color(mSkinColor).Pack()));
        skin->Send(Message("update"));
        if (renderer) renderer->SetFrame(renderer->GetFrame(), 1);
    }
}

void CompositeCharacter::SetEyeColor(int index) {
    mEyeColor = std::max(index, 0);
    auto* const eyes = TryFind<RndMat>("eyes.mat");
    if (eyes && mEyePalette && mEyeColor < mEyePalette->NumColors())
        eyes->SetColor(mEyePalette->Color(mEyeColor));
}

void CompositeCharacter::SetEyebrowColor(int index) {
    mEyebrowColor = std::max(index, 0);
    auto* const eyebrows = TryFind<RndMat>("eyebrows.mat");
    const auto* const hair = TryFind<ColorPalette>("hair.pal");
    if (eyebrows && hair && mEyebrowColor < hair->NumColors()) eyebrows->SetColor(hair->Color(mEyebrowColor));
}

void CompositeCharacter::SetOutfitColor(Symbol category, int slot, int index) {
    auto* const config = TryFind<OutfitConfig>(MakeString("%s.cfg", category));
    if (config) config->SetColorIndex(slot, index);
    if (category == "legs" || category == "feet") FixSocks();
}

// Paint that a category of outfits brings, over the skin of the head.
void CompositeCharacter::SetMakeup() {
    auto* const head = TryFind<ObjectDir>("head_skin_proxy");
    if (!head) return;
    for (const auto& [layer, paint] :
         {std::pair("makeup_eyes", "makeup_eyes.tex"), std::pair("makeup_eyes_overlay", "makeup_eyes.tex"),
          std::pair("makeup_lips", "makeup_lips.tex"), std::pair("makeup_lips_overlay", "makeup_lips.tex")}) {
        auto* const mask = head->TryFind<RndScreenMask>(MakeString("%s.mask", layer));
        auto* const mat = head->TryFind<RndMat>(MakeString("%s.mat", layer));
        auto* const texture = TryFind<RndTex>(paint);
        if (!mask) continue;
        if (texture && mat) mat->SetDiffuseTex(texture);
        mask->SetShowing(texture && mat);
    }
}

// Legs may come with socks, of which the feet show a part.
void CompositeCharacter::FixSocks() {
    const auto mat = [this](const char* name) { return TryFind<RndMat>(name); };
    RndMat *const legsSocks = mat("legs_socks.mat"), *const legsSkin = mat("legs_skin.mat");
    if (RndMat* const feetSocksSkin = mat("feet_socks_skin.mat")) {
        auto* const feet = TryFind<RndGroup>("feet.grp");
        auto *const sock = TryFind<RndGroup>("sock.grp"), *const toes = TryFind<RndGroup>("toes.grp");
        if (feet && legsSocks && sock) {
            feet->SetProperty("draw_only", DataNode(sock));
            if (RndMat* const feetSocks = mat("feet_socks.mat")) feetSocks->Copy(legsSocks, kCopyShared);
        } else if (feet && !legsSocks && toes) {
            feet->SetProperty("draw_only", DataNode(toes));
        }
        if (RndMat* const shown = legsSocks ? legsSocks : legsSkin) feetSocksSkin->Copy(shown, kCopyShared);
    }
    RndMat* const feetSkin = mat("feet_skin.mat");
    if (!feetSkin || !legsSkin) return;
    const ObjPtr<RndTex> normals(nullptr, feetSkin->mNormalMap), shine(nullptr, feetSkin->mSpecularMap);
    feetSkin->Copy(legsSkin, kCopyShared);
    if (normals) feetSkin->mNormalMap = normals;
    if (shine) feetSkin->SetSpecularMap(shine);
    feetSkin->MarkTexture();
}

// What shows skin is drawn with a shader of its own.
void CompositeCharacter::Mats(std::list<RndMat*>& mats, bool) {
    for (ObjDirItr<RndMat> mat(this, true); mat; ++mat) {
        if (!std::strstr(mat->Name(), "skin.mat") && !std::strstr(mat->Name(), "naked.mat")) continue;
        constexpr unsigned kSkin = 0x40;
        MatShaderOptions options;
        options.mFlags |= kSkin;
        mat->SetShaderOptions(options);
        mats.push_back(mat);
    }
}

// ---- Stickers

void CompositeCharacter::SetPatch(Symbol category, RndDir* patch) {
    if (auto* const renderer = TryFind<PatchRenderer>(MakeString("%s.patch", category)))
        renderer->SetPatch(patch);
}

void CompositeCharacter::SetTattooPatch(Symbol subDir, Symbol category, RndDir* patch) {
    auto* const dir = TryFind<ObjectDir>(subDir.Str());
    auto* const renderer = dir ? dir->Find<PatchRenderer>(MakeString("%s.patch", category)) : nullptr;
    if (renderer) renderer->SetPatch(patch);
}

// Calls back with every patch renderer, and the skin's renderer where it is part of the skin.
template <class F> void CompositeCharacter::ForPatches(F function) {
    for (ObjDirItr<PatchRenderer> patch(this, true); patch; ++patch) function(*patch, nullptr);
    for (const auto& skin : mSkinRenderers) {
        auto* const drawn = skin ? dynamic_cast<ObjectDir*>(skin->GetDraw()) : nullptr;
        for (ObjDirItr<PatchRenderer> patch(drawn, true); patch; ++patch) function(*patch, skin.Ptr());
    }
}

void CompositeCharacter::SetForcePatch(const char* name, bool force) {
    const auto set = [=](RndTexRenderer& renderer) {
        renderer.SetForce(force);
        renderer.SetDirty();
    };
    ForPatches([&](PatchRenderer& patch, RndTexRenderer* skin) {
        if (std::strcmp(patch.Name(), name) != 0) return;
        set(patch);
        if (skin) set(*skin);
    });
}

void CompositeCharacter::MakePatchesDirty() {
    ForPatches([](PatchRenderer& patch, RndTexRenderer* skin) {
        patch.SetDirty();
        if (skin) skin->SetDirty();
    });
}

// ---- Memory

namespace {

bool WorthCompressing(const RndTex& texture, const RndBitmap& bitmap) {
    if (texture.Bpp() <= 8 || bitmap.Bpp() <= 8 || bitmap.Width() < 16 || bitmap.Height() < 16) return false;
    if (texture.GetType() != RndTex::kRegular) return true;
    for (int y = 0; y < bitmap.Height(); ++y) // a compressed one is solid
        for (int x = 0; x < bitmap.Width(); ++x)
            if (bitmap.Pixel(x, y).a < 255) return false;
    return true;
}

// The same picture in 256 colours.
RndBitmap FewColors(const RndBitmap& from) {
    std::vector<Yrn::Color> colors;
    for (int y = 0; y < from.Height(); ++y) {
        for (int x = 0; x < from.Width(); ++x) {
            const GXColor pixel = from.Pixel(x, y);
            colors.emplace_back(pixel.r, pixel.g, pixel.b, 255);
        }
    }
    std::vector<Yrn::Color> sorted(colors);
    Palettizer palettizer;
    palettizer.MakePalette(sorted.data(), sorted.data() + sorted.size());

    int bpp = 24, order = 0;
    RndTex::PlatformBppOrder("_norm", bpp, order, false);
    RndBitmap to;
    to.Create(from.Width(), from.Height(), 0, bpp, order, nullptr, nullptr);
    const auto byte = [](float channel) { return static_cast<uint8_t>(channel + 0.5f); };
    for (int i = 0; i < static_cast<int>(colors.size()); ++i) {
        palettizer.Quantize(colors[i]);
        to.SetPixel(i % from.Width(), i / from.Width(),
                    {byte(colors[i].r), byte(colors[i].g), byte(colors[i].b), 255});
    }
    return to;
}

template <class T> std::vector<ObjectId> All(ObjectDir* dir) {
    std::vector<ObjectId> found;
    for (ObjDirItr<T> object(dir, true); object; ++object) found.emplace_back(object);
    return found;
}

} // namespace

void CompositeCharacter::CompressTextures() {
    for (ObjDirItr<RndTex> texture(this, true); texture; ++texture) {
        RndBitmap view, smaller;
        texture->LockBitmap(view, RndTex::kLockRead);
        const bool worth = view.Pixels() && WorthCompressing(*texture, view);
        if (worth) smaller = FewColors(view);
        texture->UnlockBitmap();
        if (worth) texture->SetBitmap(smaller, "_norm", false);
    }
}

// The colours are drawn from numbers of its own, the same each time.
void CompositeCharacter::ClearRam() {
    Rand rand(838383);
    for (const char* const category : {"torso", "legs", "feet"})
        for (const int slot : {0, 1}) SetOutfitColor(category, slot, rand.Int(0, 32));
    for (const ObjectId id : All<RndTexRenderer>(this)) {
        auto* const renderer = dynamic_cast<RndTexRenderer*>(id.Get());
        RndDrawable* const drawn = renderer ? renderer->GetDraw() : nullptr;
        if (drawn != static_cast<RndDrawable*>(PatchRenderer::BlankPatch())) delete drawn;
    }
    for (const ObjectId id : All<RndMeshDeform>(this)) delete id.Get();
    for (ObjDirItr<RndMesh> mesh(this, true); mesh; ++mesh) {
        mesh->GeomOwner()->ReleaseVerts();
        mesh->GeomOwner()->ReleaseFaces();
    }
    delete TryFind<ObjectDir>("deform_clips");
    CompressTextures();
    for (const ObjectId id : All<RndTransformable>(this))
        if (id && std::strstr(id.Get()->Name(), "exo_") && id.Get()->Refs().size() == 1) delete id.Get();
}
