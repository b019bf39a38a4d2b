#include "char/CharClipSet.h"

#include "char/CharClip.h"
#include "char/CharClipGroup.h"
#include "core/Msg.h"

const Messages<CharClipSet> CharClipSet::kMessages = {
    {"find_clip", [](CharClipSet& set, Args args) { return set.FindClip(args.Value(0)); }},
    {"delete_flags", &CharClipSet::DeleteFlags},
    {"randomize_groups", &CharClipSet::RandomizeGroups},
    {"sort_groups", &CharClipSet::SortGroups},
    {"total_size", &CharClipSet::TotalSize},
};

const Properties<CharClipSet> CharClipSet::kProperties = {};

CharClip* CharClipSet::FindClip(const DataNode& what) {
    const DataNode value = what.Value();
    Yrn::Object* const found = value.Type() == kDataObject ? value.GetObj() : FindObject(value.LiteralStr());
    if (auto* const group = dynamic_cast<CharClipGroup*>(found)) return group->GetClip();
    return dynamic_cast<CharClip*>(found);
}

void CharClipSet::DeleteFlags(int mask, int flags, bool invert, int keep) {
    std::vector<CharClip*> clips;
    for (ObjDirItr<CharClip> clip(this, true); clip; ++clip)
        if (((clip->Flags() & mask) != flags) != invert) clips.push_back(clip);
    CharClip::LockAndDelete(std::move(clips), keep);
}

int CharClipSet::TotalSize() {
    int size = 0;
    for (ObjDirItr<CharClip> clip(this, true); clip; ++clip) size += clip->AllocSize();
    return size;
}

void CharClipSet::RandomizeGroups() {
    for (ObjDirItr<CharClipGroup> group(this, false); group; ++group) group->Randomize();
}

void CharClipSet::SortGroups() {
    for (ObjDirItr<CharClipGroup> group(this, false); group; ++group) group->Sort();
}

// ---- The record. A set at the head of its file once had settings of its own, which nobody needs any more.

void CharClipSet::SyncFields(Record& record, int revision) {
    if (record.Copying() || !OwnsRecord()) return;
    if (revision < 24) SkipOldSettings(record, revision);
    if (revision > 17) {
        record.Skip<String>();
        record.Skip<String>();
    }
    if (revision > 19) record.Skip<int>();
    if (revision > 20) record.Skip<int>();
    if (revision > 21) record.Skip<char>();
    if (revision > 22) record.Skip<String>();
    if (revision > 24) record.Skip<float>();
}

void CharClipSet::SkipOldSettings(Record& record, int revision) {
    BinStream& stream = record.Stream();
    if (revision < 17) stream.Skip(8);
    if (revision == 15 || revision == 16) stream.Skip(4);
    if (revision < 9) record.Skip<String>();
    if (revision < 6) record.Skip<String>();
    if (revision < 7) stream.Skip(4);
    for (ObjDirItr<CharClip> clip(this, true); clip && !stream.Fail(); ++clip) {
        record.Skip<String>();
        stream.Skip(8);
    }
    if (revision > 13) stream.Skip(1);
    if (revision > 18) stream.Skip(1);
    if (revision < 14) record.Skip<std::vector<String>>();
    if (revision > 4) {
        record.Skip<std::vector<String>>();
        record.Skip<std::vector<String>>();
        stream.Skip(1);
    }
    if (revision > 9) {
        record.Skip<String>();
        stream.Skip(4);
    }
    if (revision == 11) stream.Skip(1);
    if (revision < 13) Offer(Message("filter_clips")); // a type may sort out what such sets held too much
}
