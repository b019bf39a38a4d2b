#pragma once
// The directory of a figure's clips and clip groups, or of those for a part of it, in a file of its own.
// Drivers look up in it what they are to play. It stands in scenes like something drawn, but shows nothing.

#include "core/Dir.h"
#include "render/Anim.h"
#include "render/Draw.h"

class CharClip;

class CharClipSet : public ObjectDir, public RndDrawable, public RndAnimatable {
    OBJECT_CLASS(CharClipSet, "CharClipSet", ObjectDir);
    DIR_RECORD(CharClipSet, 25, ObjectDir);

public:
    CharClipSet() { SetRate(kRateBeat); }

    // A clip, or the next one of a group, by object or name; null when there is none.
    CharClip* FindClip(const DataNode& what);
    // Deletes the clips whose flags, of those in the mask, are not these; with `invert`, those whose are.
    // Locked ones stay, and `keep` more.
    void DeleteFlags(int mask, int flags, bool invert, int keep);
    int TotalSize(); // of its clips, in bytes
    void RandomizeGroups();
    void SortGroups();

    void SetFrame(float, float) override {}

    void Load(BinStream& stream) override { ObjectDir::Load(stream); }
    void PreSave(BinStream&) override {}
    void PostSave(BinStream&) override {}

private:
    void SyncRecord(Record& record) override { Yrn::Object::SyncRecord(record); }
    void SkipOldSettings(Record& record, int revision);
};
