#include "world/Instance.h"

#include "core/FileUtil.h"
#include "core/Record.h"
#include "core/Rot.h"
#include "render/EventTrigger.h"

#include <algorithm>

// ---- What all instances of a file share

std::vector<SharedGroup*> SharedGroup::sGroups;

const Messages<SharedGroup> SharedGroup::kMessages = {};
const Properties<SharedGroup> SharedGroup::kProperties = {};

SharedGroup* SharedGroup::Find(RndGroup* group) {
    const auto found = std::find_if(sGroups.begin(), sGroups.end(),
                                    [&](const SharedGroup* shared) { return shared->Group() == group; });
    return found != sGroups.end() ? *found : nullptr;
}

SharedGroup::SharedGroup(RndGroup* group, ObjectDir* world) {
    mGroup = group;
    sGroups.push_back(this);
    AddPolls(group);
    for (RndPollable* const poll : mPolls) poll->Enter();
    auto* const listener = dynamic_cast<MsgSource*>(group->Dir());
    auto* const source = dynamic_cast<MsgSource*>(world);
    if (listener && source) listener->ChainSource(source);
    if (auto* const scene = dynamic_cast<RndDir*>(world)) scene->AddCustomPoll(this);
}

void SharedGroup::AddPolls(RndGroup* group) {
    for (Yrn::Object* const object : group->Objects()) {
        if (auto* const inner = dynamic_cast<RndGroup*>(object); inner && inner != group) AddPolls(inner);
        if (auto* const poll = dynamic_cast<RndPollable*>(object)) mPolls.push_back(poll);
    }
}

void SharedGroup::Poll() {
    for (auto next = mPolls.begin(); next != mPolls.end();) (*next++)->Poll();
}

void SharedGroup::Replace(Yrn::Object* from, Yrn::Object*) {
    if (from != mGroup.Object()) return;
    std::erase(sGroups, this);
    mGroup = nullptr;
    delete this;
}

// ---- Instances

const Messages<WorldInstance> WorldInstance::kMessages = {};
const Properties<WorldInstance> WorldInstance::kProperties = {
    {"instance_file", &WorldInstance::InstanceFile, &WorldInstance::SetInstanceFile},
};

const char* WorldInstance::InstanceFile() const { return mInstanceFile.c_str(); }
FilePath& WorldInstance::ProxyFile() { return mInstanceFile; }

void WorldInstance::SetInstanceFile(const char* file) {
    mInstanceFile.Set(FilePath::sRoot.c_str(), file);
    mInstanceDir.LoadFile(mInstanceFile, false, true, kLoadFront);
    SyncDir();
}

void WorldInstance::SetProxyFile(const FilePath& file, bool) {
    mInstanceFile = file;
    mInstanceDir.LoadFile(file, false, true, kLoadFront);
    SyncDir();
    if (mInstanceDir) Copy(mInstanceDir, kCopyShared);
}

float WorldInstance::LargestScale() {
    Vector3 scale;
    MakeScale(WorldXfm().m, scale);
    return std::max({scale.x, scale.y, std::abs(scale.z)});
}

void WorldInstance::SyncDir() {
    if (TopLevel()) return; // it is being made
    DeleteObjects();
    mSharedGroup = nullptr;
    if (mInstanceDir) {
        const float scale = std::max(LargestScale(), 1.0f);
        Sphere sphere = mInstanceDir->GetSphere();
        sphere.radius *= scale;
        SetSphere(sphere);
        ShareGroup(*mInstanceDir.Ptr());
        CopyObjects(*mInstanceDir.Ptr());
        for (ObjDirItr<RndDrawable> draw(this, false); draw; ++draw) {
            auto* const part = dynamic_cast<RndTransformable*>(&*draw);
            if (part == this || !GenerationCount(this, part)) continue;
            Sphere its = draw->GetSphere();
            its.radius *= scale;
            draw->SetSphere(its);
        }
    }
    SyncObjects();
}

void WorldInstance::ShareGroup(ObjectDir& prop) {
    auto* const group = prop.TryFind<RndGroup>("shared.grp");
    if (!group) return;
    SharedGroup* const shared = SharedGroup::Find(group);
    mSharedGroup = shared ? shared : new SharedGroup(group, Dir());
}

namespace {

// Bulk that nobody changes, and triggers that wait for the prop's own messages.
bool IsCopied(const Yrn::Object& object) {
    constexpr const char* kKept[] = {"Tex", "CubeTex", "SynthSample", "Movie"};
    const auto* const trigger = dynamic_cast<const EventTrigger*>(&object);
    return !(trigger && trigger->HasTriggerEvents()) &&
           std::none_of(std::begin(kKept), std::end(kKept),
                        [&](const char* name) { return object.ClassName() == name; });
}

struct Copied {
    Yrn::Object *from, *to;
};

} // namespace

// References among the originals become references among the copies. Those of the originals themselves stay.
void WorldInstance::CopyObjects(ObjectDir& prop) {
    static const Symbol kGroup("Group");
    RndGroup* const shared = mSharedGroup ? mSharedGroup->Group() : nullptr;
    std::vector<Copied> copies = {{&prop, this}};
    for (ObjDirItr<Yrn::Object> object(&prop, false); object; ++object) {
        if (object == &prop || object == shared || (shared && GroupedUnder(shared, object))) continue;
        if (!IsCopied(*object)) continue;
        Yrn::Object* const copy = Yrn::Object::NewObject(object->ClassName());
        if (!copy) continue;
        copy->Copy(object, object->ClassName() == kGroup ? kCopyFull : kCopyShared);
        copies.push_back({object, copy});
    }
    for (const Copied& pair : copies) {
        const std::vector<ObjRef*> users = pair.from->Refs();
        for (ObjRef* const user : users) {
            const Yrn::Object* const owner = user->RefOwner();
            if (owner && !owner->Dir()) user->Replace(pair.from, pair.to);
        }
    }
    Reserve(prop.HashUsed(), prop.StringUsed());
    for (size_t i = 1; i < copies.size(); ++i) copies[i].to->SetName(copies[i].from->Name(), this);
}

// ---- Drawing

RndGroup* WorldInstance::PlacedGroup() {
    RndGroup* const group = mSharedGroup ? mSharedGroup->Group() : nullptr;
    if (group) group->SetWorldXfm(WorldXfm());
    return group;
}

void WorldInstance::DrawShowing() {
    RndDir::DrawShowing();
    if (RndGroup* const group = PlacedGroup()) group->Draw();
}

bool WorldInstance::MakeWorldSphere(Sphere& sphere, bool total) {
    if (!total) return PlaceSphere(WorldXfm(), sphere);
    bool found = RndDir::MakeWorldSphere(sphere, true);
    Sphere shared;
    if (RndGroup* const group = PlacedGroup(); group && group->MakeWorldSphere(shared, true)) {
        if (!found) sphere.Zero();
        sphere.GrowToContain(shared);
        found = true;
    }
    return found;
}

RndDrawable* WorldInstance::CollideShowing(const Segment& segment, float& distance, Plane& plane) {
    if (RndDir::CollideShowing(segment, distance, plane)) return this;
    RndGroup* const group = PlacedGroup();
    return group && group->Collide(segment, distance, plane) ? this : nullptr;
}

// ---- The record. The copies are not in it: they are made anew.

void WorldInstance::PreSave(BinStream& stream) {
    RndDir::PreSave(stream);
    if (!TopLevel()) DeleteObjects();
}

void WorldInstance::PostSave(BinStream& stream) {
    SyncDir();
    RndDir::PostSave(stream);
}

void WorldInstance::Save(BinStream& stream) {
    stream << 1 << mInstanceFile;
    SaveInlined(FilePath()); // the place of a prop that has no file of its own
    RndDir::Save(stream);
}

void WorldInstance::PreLoad(BinStream& stream) {
    Record record(stream, Record::kLoad);
    const int revision = record.Revision(1);
    stream >> mInstanceFile;
    if (revision > 0) PreLoadInlined(FilePath(), false);
    mInstanceDir.LoadFile(mInstanceFile, true, true, kLoadFront);
    RndDir::PreLoad(stream);
    PushRev(revision);
}

void WorldInstance::PostLoad(BinStream& stream) {
    const int revision = PopRev();
    RndDir::PostLoad(stream);
    mInstanceDir.PostLoad();
    const ObjDirPtr<ObjectDir> inlined = revision > 0 ? PostLoadInlined() : ObjDirPtr<ObjectDir>();
    if (auto* const prop = dynamic_cast<RndDir*>(inlined.Ptr())) mInstanceDir = prop;
    SyncDir();
}
