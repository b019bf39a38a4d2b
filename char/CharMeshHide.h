#pragma once
// Keeps the pieces of an outfit out of one another's way: each says which areas it covers, and which of its
// own parts disappear where somebody covers theirs. What the areas are is up to the pieces.

#include "core/ObjPtrList.h"
#include "render/Draw.h"

class CharMeshHide : public Yrn::Object {
    OBJECT_CLASS(CharMeshHide, "CharMeshHide");
    OBJECT_RECORD(CharMeshHide, 1, Yrn::Object);

public:
    struct Hide {
        ObjPtr<RndDrawable> draw;
        int flags = 0; // the areas under which it disappears

        explicit Hide(Yrn::Object* owner) : draw(owner) {}
    };

    static void Init(); // the class, and the script function "char_mesh_hide"
    static void HideAll(ObjectDir* dir);

private:
    ObjVector<Hide> mHides{this};
    int mFlags = 0; // the areas that the piece covers
};

bool PropSync(CharMeshHide::Hide& hide, DataNode& value, DataArray* path, int index, PropOp op);
BinStream& operator<<(BinStream& stream, const CharMeshHide::Hide& hide);
BinStream& operator>>(BinStream& stream, CharMeshHide::Hide& hide);
