// How a figure is kept in its file, over all the revisions that files have had.
#include "char/CharDriver.h"
#include "char/CharUtl.h"
#include "char/Character.h"
#include "core/MakeString.h"
#include "render/MeshDeform.h"

namespace {

constexpr int kCharacterRevision = 15;

} // namespace

BinStream& operator<<(BinStream& stream, const Character::Lod& lod) {
    return stream << lod.screenSize << lod.group << lod.transGroup;
}

// A figure inside another file leaves its own settings to its own.
void Character::Save(BinStream& stream) {
    const bool owns = OwnsRecord();
    stream << kCharacterRevision;
    RndDir::Save(stream);
    if (!owns) return;
    Record record(stream, Record::kSave);
    SyncFigure(record, kCharacterRevision);
}

void Character::PreLoad(BinStream& stream) {
    Record record(stream, Record::kLoad);
    const int revision = record.Revision(kCharacterRevision);
    if (revision > 1) {
        RndDir::PreLoad(stream);
        if (revision < 7) SetRate(kRateBeat);
    } else {
        int inner = 0;
        record(inner);
        if (inner > 3) {
            RndTransformable::SyncRecord(record);
            RndDrawable::SyncRecord(record);
        }
        ObjectDir::PreLoad(stream);
        PushRev(inner);
    }
    PushRev(revision);
}

void Character::PostLoad(BinStream& stream) {
    const int revision = PopRev();
    if (revision > 1) {
        RndDir::PostLoad(stream);
        Record record(stream, Record::kLoad);
        if (revision < 4 || OwnsRecord()) SyncFigure(record, revision);
    } else {
        LoadOldest(stream);
    }
    // They were counted in the sphere's radius.
    if (revision < 8 && GetSphere().radius != 0)
        for (Lod& lod : mLods) lod.screenSize /= GetSphere().radius;
}

void Character::SyncFigure(Record& record, int revision) {
    if (record.Saving())
        record.Stream() << mLods;
    else
        LoadLods(record.Stream(), revision, false);
    record(mShadow);
    mSelfShadow = mSelfShadow && revision > 2;
    if (revision > 2) record(mSelfShadow);
    if (revision > 4) record(mSphereBase);
    if (revision < 5 || !mSphereBase) mSphereBase = this;
    if (revision > 10)
        record(mBounding);
    else
        mBounding.Zero();
    if (revision < 12 && mSphereBase == this && mBounding.radius == 0 && GetSphere().radius != 0)
        Multiply(GetSphere(), WorldXfm(), mBounding);
    if (revision > 12) record(mFrozen);
    if (revision > 14) record(mForceLod);
    if (revision > 9) mTest.SyncRecord(record);
}

// ---- Levels of detail. There once were several sets of them, of which the first is kept.

void Character::LoadLods(BinStream& stream, int revision, bool oldest) {
    mLods.resize(0);
    const int sets = revision < 9 ? stream.ReadCount(4) : 1;
    for (int set = 0; set < sets && !stream.Fail(); ++set) {
        for (int count = stream.ReadCount(8); count > 0 && !stream.Fail(); --count) {
            Lod lod(this);
            stream >> lod.screenSize;
            if (revision < 6) lod.screenSize /= 0.75f;
            if (oldest)
                GatherOldLod(stream, lod, static_cast<int>(mLods.size()));
            else
                stream >> lod.group;
            if (revision > 13) stream >> lod.transGroup;
            if (set == 0)
                mLods.push_back(lod);
            else if (oldest)
                delete lod.group.Ptr();
        }
    }
}

// The oldest ones list what they draw.
void Character::GatherOldLod(BinStream& stream, Lod& lod, int number) {
    lod.group = Yrn::Object::New<RndGroup>();
    lod.group->SetName(MakeString("group%x", number), this);
    for (int count = stream.ReadCount(4); count > 0 && !stream.Fail(); --count) {
        String name;
        stream >> name;
        if (auto* const draw = TryFind<RndDrawable>(name.c_str())) lod.group->AddObject(draw);
    }
}

void Character::LoadOldest(BinStream& stream) {
    const int inner = PopRev();
    ObjectDir::PostLoad(stream);
    Record record(stream, Record::kLoad);
    mLods.resize(0);
    if (inner > 4) {
        ObjPtr<RndEnviron> environ(this);
        environ.Load(stream, true, this);
        SetEnviron(environ);
    }
    if (inner > 3) LoadLods(stream, 1, inner < 6);
    for (std::size_t i = 0; inner < 6 && i < mLods.size(); ++i)
        if (mLods[i].group) mLods[i].group->SetName(MakeString("lod%d.grp", int(i)), this);
    if (inner > 6) mShadow.Load(stream, true, this);
}

// ---- Around the saving of its whole file: the outfit belongs to others, and meshes know only real bones.

void Character::PreSave(BinStream& stream) {
    RndDir::PreSave(stream);
    CharUtlClearOutfitLoaders(this);
    UnhookShadow();
    RndMeshDeform::SetMutableAll(this);
}

void Character::PostSave(BinStream& stream) {
    CharUtlRestoreOutfitLoaders(this, stream.Cached());
    RndDir::PostSave(stream);
}

void Character::Copy(const Yrn::Object* from, CopyType type) {
    RndDir::Copy(from, type);
    const auto* other = dynamic_cast<const Character*>(from);
    if (!other || type == kCopyPartial) return;
    mLods = other->mLods;
    mLastLod = other->mLastLod;
    mForceLod = other->mForceLod;
    mShadow = other->mShadow;
    mDriver = other->mDriver;
    mSelfShadow = other->mSelfShadow;
    mSphereBase = other->mSphereBase;
    mFrozen = other->mFrozen;
}

void Character::Replace(Yrn::Object* from, Yrn::Object* to) {
    RndDir::Replace(from, to);
    if (mSphereBase.Object() != from) return;
    mSphereBase = dynamic_cast<RndTransformable*>(to);
    if (!mSphereBase) mSphereBase = this;
}
