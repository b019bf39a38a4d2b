#pragma once
// Puts another scene into a panel's scene as if it were one component: it stands where the proxy stands, and
// the proxy polls and draws it. Its type names the file; scripts may put another one there.

#include "core/ObjDirPtr.h"
#include "render/Dir.h"
#include "ui/UIComponent.h"

class UIProxy : public UIComponent {
    OBJECT_CLASS(UIProxy, "UIProxy", UIComponent);

public:
    UIProxy();
    ~UIProxy() override;

    void Poll() override;
    void DrawShowing() override;
    RndDrawable* CollideShowing(const Segment& segment, float& distance, Plane& plane) override;
    int CollidePlane(const Plane& plane) override;

    void SetTypeDef(DataArray* def) override;
    void SyncRecord(Record& record) override;
    void PostLoad(BinStream& stream) override;
    void Copy(const Yrn::Object* from, CopyType type) override;

private:
    void LoadDir(const FilePath& file, bool async, bool share);
    void UpdateDir(); // there is another scene
    void SyncDir();   // the scene follows the proxy
    DataNode OnSetProxyDir(Args args);

    ObjDirPtr<RndDir> mDir;
    ObjPtr<RndEnviron> mEnviron{this};         // lights the scene in place of its own
    ObjPtr<RndTransformable> mMainTrans{this}; // of the scene's objects the one that follows, else the scene
    Transform mSyncedXfm;                      // where it stood at the last sync
    bool mMoved = true;                        // or there was none
    bool mSyncOnMove = false;
    bool mSynced = false; // and polled, so it may be drawn
};
