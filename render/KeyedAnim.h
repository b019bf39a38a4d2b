#pragma once
// What the animators of one target have in common: key lists of their own, or those of another animator of
// the class that they follow, so that one set of keys drives several targets.
//
// `Anim` is the class itself. Its accessors answer KeysOwner()'s lists; records and Print have its own. For
// files and copies it has SyncFields, the current kRevision, and kObjectSince: the first one whose record
// began with the object's own part.

#include "core/Debug.h"
#include "core/Keys.h"
#include "core/Record.h"
#include "render/Anim.h"

template <class Anim, class Target> class KeyedAnim : public RndAnimatable {
public:
    Target* GetTarget() const { return mTarget; }
    void SetTarget(Target* target) { mTarget = target; }
    Yrn::Object* AnimTarget() override { return mTarget; }

    // Itself unless it follows another one.
    Anim* KeysOwner() const {
        return mFollowed ? mFollowed.Ptr() : const_cast<Anim*>(static_cast<const Anim*>(this));
    }
    void SetKeysOwner(Anim* owner);

    void SyncRecord(Record& record) override;
    void Copy(const Yrn::Object* from, CopyType type) override;
    void Replace(Yrn::Object* from, Yrn::Object* to) override;

protected:
    // Whether a copy of the settings alone follows whom the source follows.
    virtual bool PartialCopyFollows() const { return true; }
    void SyncKeysOwner(Record& record);

    ObjPtr<Target> mTarget{this};

private:
    ObjOwnerPtr<Anim> mFollowed{this}; // null: nobody
};

// The keyed value of a frame, taken over by `blend`. False without keys.
template <class T1, class T2> bool BlendKeys(const Keys<T1, T2>& keys, float frame, float blend, T2& value) {
    if (keys.empty()) return false;
    const T2 current = value;
    keys.AtFrame(frame, value);
    if (blend != 1) Interp(current, value, blend, value);
    return true;
}

// ---- KeyedAnim

// Nobody follows himself, however long the way round.
template <class Anim, class Target> void KeyedAnim<Anim, Target>::SetKeysOwner(Anim* owner) {
    for (const Anim* next = owner; next; next = next->mFollowed)
        if (next == this) owner = nullptr;
    mFollowed = owner;
}

template <class Anim, class Target>
void KeyedAnim<Anim, Target>::Replace(Yrn::Object* from, Yrn::Object* to) {
    if (from != mFollowed.Object()) return;
    Anim* const other = dynamic_cast<Anim*>(to);
    const bool ownKeys = other && other->mFollowed.Object() == from;
    SetKeysOwner(other && !ownKeys ? other->KeysOwner() : other);
}

template <class Anim, class Target>
void KeyedAnim<Anim, Target>::Copy(const Yrn::Object* from, CopyType type) {
    Yrn::Object::Copy(from, type);
    RndAnimatable::Copy(from, type);
    const auto* other = dynamic_cast<const Anim*>(from);
    if (!other) return;
    Anim* const owner = other->KeysOwner();
    const bool follows =
        type == kCopyShared || (type == kCopyPartial && owner != other && PartialCopyFollows());
    SetKeysOwner(follows ? owner : nullptr);
    if (!follows && owner != this)
        Record::CopyFields(*owner, static_cast<Anim&>(*this),
                           [](Anim& each, Record& record) { each.SyncFields(record, Anim::kRevision); });
    mTarget = other->mTarget; // the owner of the keys may have another one
}

template <class Anim, class Target> void KeyedAnim<Anim, Target>::SyncRecord(Record& record) {
    const int revision = SyncAnimRevision(record, Anim::kRevision);
    if (revision >= Anim::kObjectSince) Yrn::Object::SyncRecord(record);
    RndAnimatable::SyncRecord(record);
    static_cast<Anim&>(*this).SyncFields(record, revision);
}

// Stored by name, its own when it follows nobody. A copy has chosen already.
template <class Anim, class Target> void KeyedAnim<Anim, Target>::SyncKeysOwner(Record& record) {
    if (record.Copying()) return;
    ObjPtr<Anim> owner(this, KeysOwner());
    record(owner);
    if (record.Loading()) SetKeysOwner(owner);
}
