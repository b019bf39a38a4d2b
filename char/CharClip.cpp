#include "char/CharClip.h"

#include "char/CharBoneDir.h"
#include "char/CharClipGroup.h"
#include "core/DataUtl.h"
#include "core/Debug.h"
#include "core/MakeString.h"

#include <algorithm>
#include <cstring>

const Messages<CharClip> CharClip::kMessages = {
    {"set_weights",
     [](CharClip& clip, Args args) {
         if (const DataArray* const channels = args.Array(0))
             clip.SetWeights(*channels, args.Float(1), args.Bool(2));
     }},
    {"in_groups", &CharClip::InGroups},
    {"groups", &CharClip::ListGroups},
    {"shares_groups", [](CharClip& clip, Args args) { return clip.SharesGroups(args.Obj<CharClip>(0)); }},
    {"has_group", &CharClip::HasGroup},
};

const Properties<CharClip> CharClip::kProperties = {
    {"start_beat", &CharClip::StartBeat, &CharClip::SetStart},
    {"end_beat", &CharClip::EndBeat, &CharClip::SetEnd},
    {"length", &CharClip::LengthBeats},
    {"beats_per_sec", &CharClip::BeatsPerSec, &CharClip::SetBeatsPerSec},
    {"samples_per_beat", &CharClip::SamplesPerBeat},
    {"length_seconds", &CharClip::LengthSeconds},
    {"blend_width", &CharClip::BlendWidth, &CharClip::SetBlendWidth},
    {"flags", &CharClip::Flags, &CharClip::SetFlags},
    {"default_blend", [](CharClip& clip) { return clip.mPlayFlags & kBlendMask; },
     [](CharClip& clip, const DataNode& mode) { clip.SetDefaultBlend(mode.Int()); }},
    {"default_loop", [](CharClip& clip) { return clip.mPlayFlags & kLoopMask; },
     [](CharClip& clip, const DataNode& mode) { clip.SetDefaultLoop(mode.Int()); }},
    {"beat_align", [](CharClip& clip) { return clip.mPlayFlags & kTimeMask; },
     [](CharClip& clip, const DataNode& mode) { clip.SetBeatAlignMode(mode.Int()); }},
    {"sync_to_song_time", [](CharClip& clip) { return clip.mPlayFlags & kSyncToSongTime; },
     [](CharClip& clip, const DataNode& on) { clip.SetSyncToSongTime(on.Int() != 0); }},
    {"range", &CharClip::mRange},
    {"relative", &CharClip::Relative, &CharClip::SetRelative},
    {"events", &CharClip::SyncEvents},
    {"nodes_size", &CharClip::NodesSize},
    {"dirty", &CharClip::Dirty},
    {"size", &CharClip::AllocSize},
};

const char* BeatAlignString(int playFlags) {
    switch (playFlags & CharClip::kTimeMask) {
    case CharClip::kRealTime:
        return "RealTime";
    case CharClip::kUserTime:
        return "UserTime";
    case CharClip::kBeatAlign1:
        return "BeatAlign1";
    case CharClip::kBeatAlign2:
        return "BeatAlign2";
    case CharClip::kBeatAlign4:
        return "BeatAlign4";
    case CharClip::kBeatAlign8:
        return "BeatAlign8";
    default:
        return "NoAlign";
    }
}

void CharClip::SetSyncToSongTime(bool on) {
    mPlayFlags = on ? mPlayFlags | kSyncToSongTime : mPlayFlags & ~kSyncToSongTime;
}

// ---- The skeleton

void CharClip::StuffBones(CharBones& bones) {
    std::list<CharBones::Bone> channels;
    ListBones(channels);
    bones.AddBones(channels);
}

// A type's line (resource skeleton context).
CharBoneDir* CharClip::GetResource() {
    const DataArray* const resource = TypeDef() ? TypeDef()->FindArray("resource") : nullptr;
    CharBoneDir* const skeleton = resource ? CharBoneDir::FindResource(resource->Str(1)) : nullptr;
    if (!skeleton) TheDebug.Notify(MakeString("%s has no skeleton", PathName(this)));
    return skeleton;
}

int CharClip::GetContext() const {
    const DataArray* const resource = TypeDef() ? TypeDef()->FindArray("resource") : nullptr;
    return resource ? CharBoneDir::ContextOf(resource->Node(2)) : 0;
}

int CharClip::TypeVersion() {
    const DataNode* const version = Type().Null() ? nullptr : TryProperty("version");
    return version ? version->Int() : -1;
}

void CharClip::SetTypeDef(DataArray* def) {
    Yrn::Object::SetTypeDef(def);
    mDirty = true;
}

// ---- Events

void CharClip::AddEvent(const FrameEvent& event) {
    mEvents.push_back(event);
    SortEvents();
}

void CharClip::SortEvents() {
    std::stable_sort(mEvents.begin(), mEvents.end(),
                     [](const FrameEvent& a, const FrameEvent& b) { return a.frame < b.frame; });
}

// An insert may name a part of the new event: (events 0 frame).
bool CharClip::SyncEvents(CharClip& clip, DataNode& value, DataArray* path, int index, PropOp op) {
    auto& events = clip.mEvents;
    bool found = true;
    if (op == kPropInsert && index < path->Size()) {
        const int at = path->Int(index);
        FrameEvent event;
        if (at < 0 || at > static_cast<int>(events.size())) return false;
        found = PropSync(event, value, path, index + 1, kPropSet);
        events.insert(events.begin() + at, event);
    } else {
        found = PropSync(events, value, path, index, op);
    }
    if (op != kPropGet && op != kPropSize) clip.SortEvents();
    return found;
}

bool PropSync(CharClip::FrameEvent& event, DataNode& value, DataArray* path, int index, PropOp op) {
    static const Properties<CharClip::FrameEvent> sProperties = {
        {"frame", &CharClip::FrameEvent::frame},
        {"event", &CharClip::FrameEvent::event},
    };
    return sProperties.Sync(event, value, path, index, op);
}

BinStream& operator<<(BinStream& stream, const CharClip::FrameEvent& event) {
    return stream << event.event << event.frame;
}
BinStream& operator>>(BinStream& stream, CharClip::FrameEvent& event) {
    return stream >> event.event >> event.frame;
}

// ---- Groups

CharClipGroup* CharClip::Group() const { return dynamic_cast<CharClipGroup*>(mGroup.Get()); }
void CharClip::SetGroup(CharClipGroup* group) { mGroup = ObjectId(group); }

std::vector<CharClipGroup*> CharClip::Groups() const {
    std::vector<CharClipGroup*> groups;
    for (auto ref = Refs().rbegin(); ref != Refs().rend(); ++ref)
        if (auto* const group = dynamic_cast<CharClipGroup*>((*ref)->RefOwner())) groups.push_back(group);
    return groups;
}

bool CharClip::InGroup(const Yrn::Object* owner) const {
    return std::any_of(Refs().begin(), Refs().end(), [=](ObjRef* ref) { return ref->RefOwner() == owner; });
}

bool CharClip::SharesGroups(const CharClip* other) const {
    const auto groups = Groups();
    return other && std::any_of(groups.begin(), groups.end(),
                                [=](CharClipGroup* group) { return group->HasClip(other); });
}

bool CharClip::HasGroup(const char* name) const {
    const auto groups = Groups();
    return std::any_of(groups.begin(), groups.end(),
                       [=](CharClipGroup* group) { return std::strcmp(group->Name(), name) == 0; });
}

DataNode CharClip::ListGroups() const {
    DataArrayPtr list;
    for (CharClipGroup* const group : Groups()) list->Append(DataNode(group));
    return DataNode(list);
}

void CharClip::MakeMRU() {
    const auto groups = Groups();
    for (auto group = groups.rbegin(); group != groups.rend(); ++group) (*group)->MakeMRU(this);
}

void CharClip::LockAndDelete(std::vector<CharClip*> clips, int keep) {
    std::erase(clips, nullptr);
    int missing = std::min(keep, static_cast<int>(clips.size()));
    for (std::size_t i = 0; i < clips.size();) {
        if (!(clips[i]->mPlayFlags & kLocked)) {
            ++i;
            continue;
        }
        clips[i] = clips.back();
        clips.pop_back();
        --missing;
    }
    for (; missing > 0; --missing) {
        clips.back()->mPlayFlags |= kLocked;
        clips.pop_back();
    }
    const std::vector<ObjectId> rest(clips.rbegin(), clips.rend()); // who goes may take others along
    for (const ObjectId clip : rest) delete clip.Get();
}

// ---- Passing into other clips

const CharClip::NodeVector* CharClip::FindNodes(const CharClip* target) const {
    const auto found = std::find_if(mNodes.begin(), mNodes.end(),
                                    [=](const NodeVector& each) { return each.clip == target; });
    return found != mNodes.end() ? &*found : nullptr;
}

const CharGraphNode* CharClip::FindFirstNode(const CharClip* target, float beat) const {
    const NodeVector* const record = FindNodes(target);
    if (!record) return nullptr;
    const auto found = std::find_if(record->nodes.begin(), record->nodes.end(),
                                    [=](const CharGraphNode& node) { return node.curBeat >= beat; });
    return found != record->nodes.end() ? &*found : nullptr;
}

const CharGraphNode* CharClip::FindLastNode(const CharClip* target, float beat) const {
    const NodeVector* const record = FindNodes(target);
    if (!record || record->nodes.empty() || record->nodes.back().curBeat < beat) return nullptr;
    return &record->nodes.back();
}

std::optional<CharGraphNode> CharClip::FindNode(const CharClip& target, float beat, int playFlags) const {
    const int mode = playFlags & kBlendMask;
    if (mode == kNoBlend) return std::nullopt;
    const CharGraphNode* node = nullptr;
    if (mode == kBlendAtFirstNode) node = FindFirstNode(&target, beat);
    if (mode == kBlendAtLastNode) node = FindLastNode(&target, beat);
    if (node) return *node;

    CharGraphNode made{beat, target.mStartBeat};
    // Half of the blend is over at the end.
    if (mode == kBlendAtLastNode) made.curBeat = std::max(beat, mEndBeat - 0.5f * target.mBlendWidth);
    if (const int period = AlignPeriod(target.mPlayFlags)) {
        const float ahead = Mod(made.curBeat, period) - Mod(target.mStartBeat, period);
        made.nextBeat += ahead < 0 ? ahead + period : ahead;
    }
    return made;
}

void CharClip::AddNode(CharClip* target, const CharGraphNode& node) {
    auto record = std::find_if(mNodes.begin(), mNodes.end(),
                               [=](const NodeVector& each) { return each.clip == target; });
    if (record == mNodes.end()) {
        mNodes.emplace_back(this).clip = target;
        record = std::prev(mNodes.end());
    }
    const auto at = std::upper_bound(
        record->nodes.begin(), record->nodes.end(), node,
        [](const CharGraphNode& a, const CharGraphNode& b) { return a.curBeat < b.curBeat; });
    record->nodes.insert(at, node);
}

void CharClip::RemoveNodes(CharClip* target) {
    std::erase_if(mNodes, [=](const NodeVector& each) { return each.clip == target; });
}

int CharClip::NodesSize() const {
    int size = 0;
    for (const NodeVector& each : mNodes) size += 8 + 8 * static_cast<int>(each.nodes.size());
    return size;
}

void CharClip::Replace(Yrn::Object* from, Yrn::Object* to) {
    const auto record = std::find_if(mNodes.begin(), mNodes.end(),
                                     [=](const NodeVector& each) { return each.clip.Object() == from; });
    if (record == mNodes.end()) return;
    record->clip = dynamic_cast<CharClip*>(to);
    if (!record->clip) mNodes.erase(record);
}

// ---- Records and copies

BinStream& operator<<(BinStream& stream, const CharGraphNode& node) {
    return stream << node.curBeat << node.nextBeat;
}
BinStream& operator>>(BinStream& stream, CharGraphNode& node) {
    return stream >> node.curBeat >> node.nextBeat;
}

void CharClip::SyncRecord(Record& record) {
    const int revision = record.Revision(12);
    Yrn::Object::SyncRecord(record);
    record(mStartBeat, mEndBeat, mBeatsPerSec, mFlags, mPlayFlags, mBlendWidth);
    if (revision > 3) record(mRange);
    if (revision > 5) {
        record(mRelative);
    } else {
        bool toItself = false;
        if (revision == 5) record(toItself);
        mRelative = toItself ? this : nullptr;
    }
    if (revision == 9 || revision == 10) record.Skip<char>();
    int typeVersion = -1;
    if (revision > 9) record(typeVersion);
    if (revision > 11) record.Skip<char>();
    SyncNodes(record, revision);
    if (revision < 3) record.Skip<std::vector<String>>();
    if (revision > 6)
        record(mEvents);
    else
        SkipOldEvents(record);
    if (record.Saving()) return;
    SortEvents();
    mDirty = typeVersion != TypeVersion();
}

void CharClip::SyncNodes(Record& record, int revision) {
    int size = NodesSize(), count = static_cast<int>(mNodes.size());
    if (revision > 7) record(size);
    if (record.Saving()) {
        record(count);
        for (NodeVector& each : mNodes) record(each.clip, each.nodes);
        return;
    }
    ClearAllNodes();
    for (count = record.Stream().ReadCount(8); count > 0 && !record.Stream().Fail(); --count) {
        NodeVector read(this);
        record(read.clip, read.nodes);
        if (!read.clip) continue;
        if (revision > 7)
            mNodes.push_back(read);
        else
            for (const CharGraphNode& node : read.nodes) AddNode(read.clip, node);
    }
}

void CharClip::SkipOldEvents(Record& record) {
    String enter, exit;
    record(enter, exit);
    if (!enter.empty())
        TheDebug.Notify(MakeString("%s has old enter event %s, must port", PathName(this), enter));
    if (!exit.empty())
        TheDebug.Notify(MakeString("%s has old exit event %s, must port", PathName(this), exit));
    for (int count = record.Stream().ReadCount(8); count > 0 && !record.Stream().Fail(); --count) {
        record.Skip<int>();
        record.Skip<String>();
    }
}

void CharClip::Copy(const Yrn::Object* from, CopyType type) {
    Yrn::Object::Copy(from, type);
    const auto* other = dynamic_cast<const CharClip*>(from);
    if (!other) return;
    mStartBeat = other->mStartBeat;
    mEndBeat = other->mEndBeat;
    mBeatsPerSec = other->mBeatsPerSec;
    mDirty = true;
    if (type == kCopyPartial) return;
    mFlags = other->mFlags;
    mPlayFlags = other->mPlayFlags;
    mBlendWidth = other->mBlendWidth;
    mRange = other->mRange;
    mRelative = other->mRelative;
    mEvents = other->mEvents;
}
