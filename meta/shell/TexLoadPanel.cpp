#include "meta/shell/TexLoadPanel.h"

#include "core/Contains.h"
#include "core/Debug.h"
#include "core/MakeString.h"
#include "render/Utl.h"

#include <algorithm>

const Messages<TexLoadPanel> TexLoadPanel::kMessages = {
    {"add_tex", [](TexLoadPanel& panel, Args args) { panel.AddTex(args.Str(0), args.Str(1), false); }}};
const Properties<TexLoadPanel> TexLoadPanel::kProperties = {};

// ---- A picture

DynamicTex::DynamicTex(const char* path, const char* name, bool ownMaterial)
    : mName(name), mTex(Yrn::Object::New<RndTex>()) {
    if (ownMaterial) {
        mMat.reset(Yrn::Object::New<RndMat>());
        mMat->SetZMode(RndMat::kZModeDisable);
        mMat->SetBlend(RndMat::kBlendSrcAlpha);
    }
    if (*path) mLoader = std::make_unique<FileLoader>(FilePath(path), CacheResource(path), kLoadFront);
}

void DynamicTex::Attach(ObjectDir* scene) {
    if (!mLoader) return;
    mTex->SetBitmap(mLoader.release());
    RndMat* const mat = mMat ? mMat.get() : scene ? scene->TryFind<RndMat>(mName.c_str()) : nullptr;
    if (mat)
        mat->SetDiffuseTex(mTex.get());
    else
        TheDebug.Print(MakeString("Could not find %s\n", mName.c_str()));
}

// ---- The panel

TexLoadPanel::~TexLoadPanel() { StopListening(); }

DynamicTex* TexLoadPanel::AddTex(const char* path, const char* name, bool ownMaterial) {
    mTextures.push_back(std::make_unique<DynamicTex>(path, name, ownMaterial));
    return mTextures.back().get();
}

const DynamicTex* TexLoadPanel::FindTex(Symbol name) const {
    const auto found =
        std::ranges::find_if(mTextures, [=](const auto& each) { return each->Name() == name; });
    return found == mTextures.end() ? nullptr : found->get();
}

void TexLoadPanel::KeepTex(const std::vector<Symbol>& names) {
    std::erase_if(mTextures, [&](const auto& each) { return !Contains(names, each->Name()); });
}

void TexLoadPanel::Load() {
    UIPanel::Load();
    bool wanted = false;
    if (TypeDef()) TypeDef()->FindData("register_for_content", wanted);
    if (!wanted || mRegistered) return;
    TheContentMgr->RegisterCallback(this);
    mRegistered = true;
}

void TexLoadPanel::StopListening() {
    if (std::exchange(mRegistered, false) && TheContentMgr) TheContentMgr->UnregisterCallback(this);
}

void TexLoadPanel::Unload() {
    StopListening();
    mTextures.clear();
    UIPanel::Unload();
}

bool TexLoadPanel::IsLoaded() {
    return std::ranges::all_of(mTextures, [](const auto& each) { return each->IsLoaded(); }) &&
           UIPanel::IsLoaded();
}

void TexLoadPanel::FinishLoad() {
    UIPanel::FinishLoad();
    for (const auto& each : mTextures) each->Attach(LoadedDir());
}
