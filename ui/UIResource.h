#pragma once
// The look that components of a type share: a scene with their meshes, materials and fonts. The UI manager
// keeps one for each file that the types name; the scene is loaded while somebody uses it.

#include "core/FilePath.h"
#include "core/ObjDirPtr.h"
#include "render/Dir.h"

class UIResource {
public:
    explicit UIResource(const FilePath& file) : mFile(file) {}

    const FilePath& File() const { return mFile; }
    RndDir* Dir() const { return mDir; } // null before it is loaded, and when it can't be

    // A use begins with a Load, which waits unless it is `async`; that one only begins when PostLoad is
    // called.
    void Load(bool async);
    void PostLoad();
    void Release();
    void ForceRelease(); // of everybody's

    // The order in which the manager keeps them.
    static bool Compare(const UIResource& a, const UIResource& b);

private:
    int mUses = 0;
    FilePath mFile;
    ObjDirPtr<RndDir> mDir;
};
