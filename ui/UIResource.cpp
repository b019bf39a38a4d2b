#include "ui/UIResource.h"

#include "core/Loader.h"

#include <cstring>

void UIResource::Load(bool async) {
    if (mUses == 0) mDir.LoadFile(mFile, async, true, kLoadFront);
    if (!async) PostLoad();
}

void UIResource::PostLoad() {
    if (mUses == 0) mDir.PostLoad();
    ++mUses;
}

void UIResource::Release() {
    if (mUses > 0 && --mUses == 0) mDir = nullptr;
}

void UIResource::ForceRelease() {
    mUses = 0;
    mDir = nullptr;
}

bool UIResource::Compare(const UIResource& a, const UIResource& b) {
    return std::strcmp(a.mFile.c_str(), b.mFile.c_str()) < 0;
}
