#pragma once
// Makes the texture of an outfit's piece that carries stickers: a ground below them and an overlay above,
// both over all of it.

#include "render/Dir.h"
#include "render/Mat.h"
#include "render/TexRenderer.h"

class PatchRenderer : public RndTexRenderer {
    OBJECT_CLASS(PatchRenderer, "PatchRenderer", RndTexRenderer);
    OBJECT_RECORD(PatchRenderer, 1, RndTexRenderer);

public:
    static RndDir* BlankPatch(); // what is drawn where there are no stickers
    static void Terminate();

    void SetPatch(RndDir* patch); // null for none

protected:
    void DrawBefore() override;
    void DrawAfter() override;

private:
    void DrawOver(RndMat* mat);
    void ShowBlank() { SetPatch(nullptr); }

    ObjPtr<RndMat> mBackMat{this}, mOverlayMat{this};
    Symbol mTestMode{"blank"}, mPosition{"front"}; // for the editor
    RndEnviron* mFormerEnviron = nullptr;          // while it draws
};
