#include "render/Group.h"

#include "core/ObjectId.h"
#include "core/Record.h"
#include "render/Visit.h"

#include <algorithm>

namespace {

constexpr int kGroupRevision = 1;

} // namespace

const Messages<RndGroup> RndGroup::kMessages = {
    {"add_object", &RndGroup::AddObject},
    {"remove_object", &RndGroup::RemoveObject},
    {"clear_objects", &RndGroup::ClearObjects},
    {"has_object", [](RndGroup& group, Args args) { return group.HasObject(args.Obj(0)); }},
    {"sort_draws", &RndGroup::SortDraws},
};

const Properties<RndGroup> RndGroup::kProperties = {
    {"objects", &RndGroup::mObjects},
    {"draw_only", &RndGroup::mDrawOnly},
};

// Calls back with every member of a class. A group that contains itself through others is passed over the
// second time.
template <class T, class F> void RndGroup::ForMembers(F function) {
    const Visit visit(*this, Visit::kEndCircles);
    if (visit.Refused()) return;
    for (auto next = mObjects.begin(); next != mObjects.end();) {
        Yrn::Object* const object = *next++; // the call may take it out
        if (T* member = dynamic_cast<T*>(object)) function(*member);
    }
}

void RndGroup::ForDraws(const std::function<void(RndDrawable&)>& function) {
    if (!mDrawOnly) return ForMembers<RndDrawable>(std::cref(function));
    const Visit visit(*this, Visit::kEndCircles);
    if (!visit.Refused()) function(*mDrawOnly.Ptr());
}

// ---- Members

void RndGroup::AddObject(Yrn::Object* object, Yrn::Object* position) {
    if (!object || object == this || HasObject(object)) return;
    mObjects.insert(position ? mObjects.find(position) : mObjects.end(), object);
}

void RndGroup::SortDraws() {
    std::vector<Yrn::Object*> sorted(mObjects.begin(), mObjects.end());
    std::stable_sort(sorted.begin(), sorted.end(), [](Yrn::Object* a, Yrn::Object* b) {
        const auto *drawA = dynamic_cast<RndDrawable*>(a), *drawB = dynamic_cast<RndDrawable*>(b);
        return drawA && drawB ? drawA->Order() < drawB->Order() : drawA && !drawB;
    });
    mObjects.clear();
    for (Yrn::Object* object : sorted) mObjects.push_back(object);
}

RndGroup* GroupOwner(Yrn::Object* object) {
    for (ObjRef* ref : object->Refs()) {
        auto* group = dynamic_cast<RndGroup*>(ref->RefOwner());
        if (group && group->HasObject(object)) return group;
    }
    return nullptr;
}

bool GroupedUnder(RndGroup* group, Yrn::Object* object) {
    bool found = group->HasObject(object);
    if (!found)
        group->ForMembers<RndGroup>([&](RndGroup& inner) { found = found || GroupedUnder(&inner, object); });
    return found;
}

// ---- Animation

// A frame may set off scripts, which change the list or delete any member, or the group.
void RndGroup::SetFrame(float frame, float blend) {
    RndAnimatable::SetFrame(frame, blend);
    const Visit visit(*this, Visit::kEndCircles);
    if (visit.Refused()) return;
    for (const ObjectId id : std::vector<ObjectId>(mObjects.begin(), mObjects.end()))
        if (auto* member = dynamic_cast<RndAnimatable*>(id.Get())) member->SetFrame(frame, blend);
}

float RndGroup::StartFrame() {
    float start = 0;
    bool first = true;
    ForMembers<RndAnimatable>([&](RndAnimatable& member) {
        start = first ? member.StartFrame() : std::min(start, member.StartFrame());
        first = false;
    });
    return start;
}

float RndGroup::EndFrame() {
    float end = 0;
    ForMembers<RndAnimatable>([&](RndAnimatable& member) { end = std::max(end, member.EndFrame()); });
    return end;
}

void RndGroup::ListAnimChildren(std::list<RndAnimatable*>& children) const {
    for (Yrn::Object* object : mObjects)
        if (auto* member = dynamic_cast<RndAnimatable*>(object)) children.push_back(member);
}

// ---- Drawing

void RndGroup::DrawShowing() { ForDraws(&RndDrawable::Draw); }

void RndGroup::ListDrawChildren(std::list<RndDrawable*>& children) {
    for (Yrn::Object* object : mObjects)
        if (auto* member = dynamic_cast<RndDrawable*>(object)) children.push_back(member);
    if (mDrawOnly) children.push_back(mDrawOnly);
}

bool RndGroup::MakeWorldSphere(Sphere& sphere, bool total) {
    return total ? MakeContentSphere(sphere) : PlaceSphere(WorldXfm(), sphere);
}

// ---- Records and copies

void RndGroup::SyncRecord(Record& record) {
    record.Revision(kGroupRevision);
    Yrn::Object::SyncRecord(record);
    RndAnimatable::SyncRecord(record);
    RndTransformable::SyncRecord(record);
    RndDrawable::SyncRecord(record);
    record(mObjects, mDrawOnly);
}

void RndGroup::Copy(const Yrn::Object* from, CopyType type) {
    Yrn::Object::Copy(from, type);
    RndAnimatable::Copy(from, type);
    RndTransformable::Copy(from, type);
    RndDrawable::Copy(from, type);
    const auto* other = dynamic_cast<const RndGroup*>(from);
    if (!other) return;
    if (type == kCopyPartial) { // one that others are merged into
        for (Yrn::Object* const object : other->mObjects) AddObject(object);
        return;
    }
    mObjects = other->mObjects;
    mDrawOnly = other->mDrawOnly;
}
