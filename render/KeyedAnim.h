#pragma once
// What the animators of one target have in common: key lists of their own, or those of another animator of
// the class that they follow, so that one set of keys drives several targets.
//
// `Anim` is the class itself. Its accessors answer KeysOwner()'s lists; records and Print have its own.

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

    void Copy(const Yrn::Object* from, CopyType type) override;
    void Replace(Yrn::Object* from, Yrn::Object* to) override;

protected:
    virtual void CopyKeys(const Anim& from) = 0;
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
    mTarget = other->mTarget;
    Anim* const owner = other->KeysOwner();
    if (type == kCopyShared || (type == kCopyPartial && owner != other && PartialCopyFollows()))
        return SetKeysOwner(owner);
    SetKeysOwner(nullptr);
    if (owner != this) CopyKeys(*owner);
}

// Stored by name, its own when it follows nobody.
template <class Anim, class Target> void KeyedAnim<Anim, Target>::SyncKeysOwner(Record& record) {
    ObjPtr<Anim> owner(this, KeysOwner());
    record(owner);
    if (record.Loading()) SetKeysOwner(owner);
}
