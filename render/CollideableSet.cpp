#include "render/CollideableSet.h"

#include "core/Record.h"

namespace {

constexpr int kCollideableSetRevision = 1;

} // namespace

bool PropSync(CollideableSet::CollisionEntry& entry, DataNode& value, DataArray* path, int index, PropOp op) {
    using CollisionEntry = CollideableSet::CollisionEntry;
    static const Properties<CollisionEntry> sProperties = {
        {"collider", &CollisionEntry::mCollider},
        {"base", &CollisionEntry::mBase},
        {"shape_base", &CollisionEntry::mShapeBase},
    };
    return sProperties.Sync(entry, value, path, index, op);
}

const Messages<CollideableSet> CollideableSet::kMessages = {};
const Properties<CollideableSet> CollideableSet::kProperties = {
    {"entries",
     [](CollideableSet& set, DataNode& value, DataArray* path, int index, PropOp op) {
         return SyncSequence(set.mEntries, value, path, index, op, [&] { return CollisionEntry(&set); });
     }},
};

void CollideableSet::CollisionEntry::FixupBone() {
    if (mShapeBase && mShapeBase->TransParent()) mBase = mShapeBase->TransParent();
}

Transform CollideableSet::GetTransform(int i) const {
    const CollisionEntry& entry = mEntries[i];
    if (entry.mShapeBase) return entry.mShapeBase->WorldXfm();
    return entry.mBase ? entry.mBase->WorldXfm() : Transform();
}

void CollideableSet::SyncRecord(Record& record) {
    record.Revision(kCollideableSetRevision);
    Yrn::Object::SyncRecord(record);
    int count = GetSize();
    if (record.Saving())
        record(count);
    else
        mEntries.resize(record.Stream().ReadCount(3 * 4)); // three names each
    for (CollisionEntry& entry : mEntries) record(entry.mCollider, entry.mBase, entry.mShapeBase);
}

void CollideableSet::Copy(const Yrn::Object* from, CopyType type) {
    Yrn::Object::Copy(from, type);
    if (const auto* other = dynamic_cast<const CollideableSet*>(from)) mEntries = other->mEntries;
}
