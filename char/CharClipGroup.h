#pragma once
// A named set of clips of which one is picked: the next in turn, or the one with certain flags that was used
// least recently. Whoever asks for a group gets another clip each time. It may also say how its clips are
// played.

#include "core/ObjPtrList.h"

class CharClip;

class CharClipGroup : public Yrn::Object {
    OBJECT_CLASS(CharClipGroup, "CharClipGroup");

public:
    // Null when there is none.
    CharClip* GetClip();
    CharClip* GetClip(int flags); // one that has all of them

    int Size() const { return static_cast<int>(mClips.size()); }
    CharClip* Clip(int i) const { return mClips[i]; }
    void AddClip(CharClip* clip);
    bool HasClip(const CharClip* clip) const;
    CharClip* FindClip(const char* name) const;
    void MakeMRU(CharClip* clip);
    void DeleteRemaining(int keep); // deletes clips until so many are left
    void Randomize();
    void Sort();                  // by name
    void SetClipFlags(int flags); // in addition to those that they have
    int Flags() const { return mFlags; }

    // What clips are played with that come from here. Flags of 0 leave them their own.
    int OverridePlayFlags() const { return mOverridePlayFlags; }
    bool OverridesTimeScale() const { return mOverridesTimeScale; }
    float TimeScale() const { return mTimeScale; }

    void SyncRecord(Record& record) override;
    void Copy(const Yrn::Object* from, CopyType type) override;
    void Replace(Yrn::Object* from, Yrn::Object* to) override;

private:
    using Clips = ObjVector<ObjOwnerPtr<CharClip>>;

    void MakeMRU(int i);
    void Erase(Clips::iterator clip);
    void TakeClips(); // tells them that they are in this group
    static bool SyncClips(CharClipGroup& group, DataNode& value, DataArray* path, int index, PropOp op);

    // From the one behind the latest round to the latest, they stand in the order in which they were used.
    Clips mClips{this};
    int mLatest = 0;
    int mFlags = 0; // for data and scripts
    int mOverridePlayFlags = 0;
    float mTimeScale = 1;
    bool mOverridesTimeScale = false;
};
