#include "ui/UIProxy.h"

#include "core/FileUtil.h"
#include "core/Loader.h"
#include "core/Msg.h"
#include "core/Record.h"

constexpr int kUIProxyRevision = 3; // 1: a flag nobody needs; 3: the environment

const Messages<UIProxy> UIProxy::kMessages = {
    {"proxy_dir", [](UIProxy& proxy) { return static_cast<Yrn::Object*>(proxy.mDir.Ptr()); }},
    {"set_proxy_dir", &UIProxy::OnSetProxyDir},
};
const Properties<UIProxy> UIProxy::kProperties = {{"environ", &UIProxy::mEnviron}};

UIProxy::UIProxy() = default;
UIProxy::~UIProxy() = default;

// ---- The scene

void UIProxy::SetTypeDef(DataArray* def) {
    UIComponent::SetTypeDef(def);
    mDir = nullptr;
    mSyncOnMove = false;
    if (!TypeDef()) return;
    TypeDef()->FindData("sync_on_move", mSyncOnMove);
    const DataArray* const file = TypeDef()->FindArray("file");
    if (!file || (file->Size() == 3 && file->Int(2) == 0)) return;
    bool share = true;
    TypeDef()->FindData("share", share);
    LoadDir(FilePath(FileGetPath(file->File().Str()), file->Str(1)), Loading(), share);
    if (!Loading()) UpdateDir();
}

void UIProxy::LoadDir(const FilePath& file, bool async, bool share) {
    mDir.LoadFile(file, async, share, kLoadFront);
    mSynced = false;
}

// {proxy set_proxy_dir "file.tolv" share} or {proxy set_proxy_dir scene}
DataNode UIProxy::OnSetProxyDir(Args args) {
    mMainTrans = nullptr;
    if (args.Size() > 1) {
        LoadDir(FilePath(args.Str(0)), true, args.Bool(1));
    } else {
        mDir = args.Obj<RndDir>(0);
        mSynced = false;
        UpdateDir();
    }
    return DataNode(1);
}

void UIProxy::UpdateDir() {
    const DataArray* const name = TypeDef() ? TypeDef()->FindArray("main_trans") : nullptr;
    mMainTrans = name && mDir ? mDir->TryFind<RndTransformable>(name->Str(1)) : nullptr;
    UpdateSphere();
    if (!mDir) return;
    mDir->Enter();
    mSynced = false;
    mMoved = true;
}

void UIProxy::SyncDir() {
    const Transform& xfm = WorldXfm();
    if (mSyncOnMove) {
        if (!mMoved && xfm == mSyncedXfm) return;
        mSyncedXfm = xfm;
        mMoved = false;
    }
    if (mMainTrans)
        mMainTrans->SetWorldXfm(xfm);
    else if (mDir->TransParent())
        mDir->SetWorldXfm(xfm);
    else
        mDir->SetLocalXfm(xfm);
    HandleType(Message("sync_dir"));
}

// ---- On screen

void UIProxy::Poll() {
    UIComponent::Poll();
    if (!mDir && mDir.IsLoaded()) { // in the background, until now
        mDir.PostLoad();
        UpdateDir();
    }
    if (!mDir || !Showing()) return;
    SyncDir();
    if (!mDir) return;
    mDir->Poll();
    mSynced = true;
}

void UIProxy::DrawShowing() {
    if (!mDir || !mSynced) return;
    RndEnviron* const own = mDir->Environ();
    mDir->SetEnviron(mEnviron);
    mDir->DrawShowing();
    mDir->SetEnviron(own);
}

RndDrawable* UIProxy::CollideShowing(const Segment& segment, float& distance, Plane& plane) {
    if (!mDir) return nullptr;
    SyncDir();
    return mDir->CollideShowing(segment, distance, plane) ? this : nullptr;
}

int UIProxy::CollidePlane(const Plane& plane) {
    if (!mDir) return -1;
    SyncDir();
    return mDir->CollidePlane(plane);
}

// ---- The record

void UIProxy::SyncRecord(Record& record) {
    const int revision = record.Revision(kUIProxyRevision);
    UIComponent::SyncRecord(record);
    if (revision == 1) record.Skip<bool>();
    if (revision >= 3) record(mEnviron);
}

void UIProxy::PostLoad(BinStream& stream) {
    mDir.PostLoad();
    UIComponent::PostLoad(stream);
    UpdateDir();
}

void UIProxy::Copy(const Yrn::Object* from, CopyType type) {
    UIComponent::Copy(from, type);
    const auto* other = dynamic_cast<const UIProxy*>(from);
    if (other && type != kCopyPartial) mEnviron = other->mEnviron;
}
