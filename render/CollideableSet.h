#pragma once
// Collision shapes placed in the scene: each stands where its shape base is, or else its base.

#include "core/Collision.h"
#include "core/ObjPtrList.h"
#include "render/Mesh.h"

class CollideableSet : public virtual Yrn::Object {
    OBJECT_CLASS(CollideableSet, "CollideableSet");

public:
    struct CollisionEntry {
        explicit CollisionEntry(Yrn::Object* owner) : mCollider(owner), mBase(owner), mShapeBase(owner) {}
        // Takes the bone that the shape base hangs from as its base, after the bones were exchanged.
        void FixupBone();

        ObjPtr<Collideable> mCollider;
        ObjPtr<RndTransformable> mBase;
        ObjPtr<RndMesh> mShapeBase;
    };

    int GetSize() const { return int(mEntries.size()); }
    ObjVector<CollisionEntry>& Entries() { return mEntries; }
    Collideable* GetCollider(int i) const { return mEntries[i].mCollider; }
    Transform GetTransform(int i) const; // the identity when nothing places it

    void SyncRecord(Record& record) override;
    void Copy(const Yrn::Object* from, CopyType type) override;

private:
    ObjVector<CollisionEntry> mEntries{this};
};

bool PropSync(CollideableSet::CollisionEntry& entry, DataNode& value, DataArray* path, int index, PropOp op);
