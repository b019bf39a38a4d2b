#pragma once
// The console's texture renderer. Textures are drawn in the frame buffer and copied out, so those of a
// scene's file are drawn before the picture is begun.

#include "render/TexRenderer.h"

class WiiTexRenderer : public RndTexRenderer {
public:
    static Yrn::Object* NewObject() { return new WiiTexRenderer; }

    void SyncRecord(Record& record) override;
};
