#include "ui/UIPicture.h"

#include "core/FileUtil.h"
#include "core/Loader.h"
#include "core/Record.h"
#include "render/Mat.h"
#include "render/Mesh.h"
#include "render/Tex.h"

constexpr int kUIPictureRevision = 2; // 0: a component only; 1: the picture; 2: animations

const Messages<UIPicture> UIPicture::kMessages = {
    {"tex", [](UIPicture& picture) { return static_cast<Yrn::Object*>(picture.mTex.get()); }},
    {"set_hook_tex", &UIPicture::SetHookTex},
};

const Properties<UIPicture> UIPicture::kProperties = {
    {"tex_file", &UIPicture::TexFile, &UIPicture::SetTex},
    {"mesh", &UIPicture::mMesh, &UIPicture::HookupMesh},
};

UIPicture::UIPicture() : UITransitionHandler(this), mTex(New<RndTex>()) {}
UIPicture::~UIPicture() = default;

// ---- The picture

void UIPicture::SetTex(const FilePath& file) {
    if (!HasTransitions() && file == mLoadedFile && file == mTexFile) return;
    UpdateTexture(file);
}

void UIPicture::UpdateTexture(const FilePath& file) {
    mTexFile = file;
    CancelLoading();
    Loader* const loader = TheLoadMgr.AddLoader(mTexFile, kLoadFront);
    mLoader.reset(dynamic_cast<FileLoader*>(loader));
    if (!mLoader) delete loader; // not a file that holds a picture
    StartValueChange();
}

void UIPicture::CancelLoading() { mLoader.reset(); }

// Until the file is there the change stays pending, and each poll comes back here.
void UIPicture::FinishValueChange() {
    if (mLoader && !mLoader->IsLoaded()) return HideMesh();
    if (mLoader)
        FinishLoading();
    else
        HideMesh();
    UITransitionHandler::FinishValueChange();
}

void UIPicture::FinishLoading() {
    mTex->SetBitmap(mLoader.release());
    if (mTex->Width() == 0) mTexFile = FilePath(); // missing or damaged: as if none had been asked for
    mLoadedFile = mTexFile;
    if (IsEmptyValue())
        HideMesh();
    else
        HookupMesh();
}

void UIPicture::HookupMesh() {
    if (!mMesh || !mHookTex) return;
    if (mMesh->Mat()) mMesh->Mat()->SetDiffuseTex(mTex.get());
    mMesh->SetShowing(true);
}

void UIPicture::HideMesh() {
    if (mMesh) mMesh->SetShowing(false);
}

void UIPicture::SetHookTex(bool hook) {
    mHookTex = hook;
    if (hook) mLoadedFile = FilePath();
}

// ---- As a component

void UIPicture::Exit() {
    UIComponent::Exit();
    CancelLoading();
}

void UIPicture::Poll() {
    UIComponent::Poll();
    UpdateHandler();
}

void UIPicture::SetTypeDef(DataArray* def) {
    UIComponent::SetTypeDef(def);
    const DataArray* const file = TypeDef() ? TypeDef()->FindArray("tex_file") : nullptr;
    if (file && *file->Str(1)) SetTex(FilePath(FileGetPath(file->File().Str()), file->Str(1)));
}

void UIPicture::SyncRecord(Record& record) {
    const int revision = record.Revision(kUIPictureRevision);
    if (revision > 0) record(mTexFile, mMesh);
    if (revision > 1) SyncHandlerData(record);
    UIComponent::SyncRecord(record);
}

// It shows nothing until somebody sets a picture.
void UIPicture::LookLoaded() {
    CancelLoading();
    HideMesh();
}

void UIPicture::Copy(const Yrn::Object* from, CopyType type) {
    UIComponent::Copy(from, type);
    const auto* other = dynamic_cast<const UIPicture*>(from);
    if (!other) return;
    mMesh = other->mMesh;
    CopyHandlerData(other);
}
