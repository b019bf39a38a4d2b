#include "render/Dir.h"

#include "core/Record.h"
#include "render/Env.h"
#include "render/Visit.h"

#include <algorithm>
#include <cstring>
#include <unordered_set>

namespace {

constexpr int kDirRevision = 1;

// Reads what the file around a proxy says about its place, and lets the proxy keep its own.
void SkipPlace(Record& record) {
    RndDrawable::DumpLoad(record.Stream());
    struct Place : RndTransformable { // part of another object's record
        Symbol ClassName() const override { return RndDir::StaticClassName(); }
    } skipped;
    skipped.SyncRecord(record);
}

// Copying bones come first, so that whatever reads them finds this frame's.
bool PolledBefore(const RndPollable* a, const RndPollable* b) {
    static const Symbol kFirst("CharTransCopy");
    const bool firstA = a->ClassName() == kFirst, firstB = b->ClassName() == kFirst;
    return firstA != firstB ? firstA : std::strcmp(a->Name(), b->Name()) < 0;
}

} // namespace

const Messages<RndDir> RndDir::kMessages = {
    {"sync_drawables", &RndDir::SyncDrawables},
};

const Properties<RndDir> RndDir::kProperties = {
    {"environ", &RndDir::mEnviron},
    {"polls", &RndDir::mCustomPolls},
    {"test_event", &RndDir::mTestEvent},
};

// ---- The lists

template <class T> void RndDir::List<T>::Remove(const Yrn::Object* object) {
    for (std::size_t i = 0; i < mObjects.size(); ++i) {
        if (mObjects[i] != object) continue;
        mObjects[i] = nullptr;
        mItems[i] = nullptr;
    }
}

template void RndDir::List<RndDrawable>::Remove(const Yrn::Object* object);

// Everything of a class, here and in the subdirectories, but for the directory itself.
template <class T> std::vector<T*> RndDir::Collect() {
    std::vector<T*> found;
    for (ObjDirItr<T> item(this, true); item; ++item)
        if (static_cast<T*>(item) != static_cast<T*>(this)) found.push_back(item);
    return found;
}

namespace {

// Leaves out what others of the list see to.
template <class T, class ListChildren> void DropChildren(std::vector<T*>& items, ListChildren listChildren) {
    std::list<T*> children;
    for (T* item : items) listChildren(item, children);
    const std::unordered_set<T*> listed(children.begin(), children.end());
    std::erase_if(items, [&](T* item) { return listed.contains(item); });
}

} // namespace

void RndDir::SyncObjects() {
    ObjectDir::SyncObjects();
    SyncDrawables();
    SyncPolls();
    SyncAnims();
}

void RndDir::SyncDrawables() {
    auto draws = Collect<RndDrawable>();
    DropChildren(draws, [](RndDrawable* draw, auto& children) { draw->ListDrawChildren(children); });
    std::sort(draws.begin(), draws.end(), SortDraws);
    mDraws.Set(std::move(draws));
}

// Few change their place, and nothing is allocated: this may happen every frame.
void RndDir::SortDrawables() {
    auto& items = mDraws.mItems;
    for (std::size_t i = 1; i < items.size(); ++i) {
        for (std::size_t at = i; at > 0 && items[at] && items[at - 1]; --at) {
            if (!::SortDraws(items[at], items[at - 1])) break;
            std::swap(items[at], items[at - 1]);
            std::swap(mDraws.mObjects[at], mDraws.mObjects[at - 1]);
        }
    }
}

void RndDir::SyncPolls() {
    auto polls = Collect<RndPollable>();
    DropChildren(polls, [](RndPollable* poll, auto& children) { poll->ListPollChildren(children); });
    std::sort(polls.begin(), polls.end(), PolledBefore);
    mPolls.Set(std::move(polls));
}

void RndDir::SyncAnims() {
    auto anims = Collect<RndAnimatable>();
    DropChildren(anims, [](RndAnimatable* anim, auto& children) { anim->ListAnimChildren(children); });
    mAnims.Set(std::move(anims));
}

void RndDir::RemovingObject(Yrn::Object* object) {
    ObjectDir::RemovingObject(object);
    mDraws.Remove(object);
    mPolls.Remove(object);
    mAnims.Remove(object);
}

// A scene may be drawn into a texture, or asked for its last frame, by something of its own.
template <class T, class F> void RndDir::ForItems(const List<T>& list, F function) {
    const Visit visit(*this, Visit::kFollowCircles);
    if (visit.Refused()) return;
    for (std::size_t i = 0; i < list.mItems.size(); ++i)
        if (list.mItems[i]) function(*list.mItems[i]);
}

// ---- Polling. The lists may change while something of them runs.

void RndDir::Poll() {
    if (!Showing()) return;
    for (std::size_t i = 0; i < mPolls.mItems.size(); ++i)
        if (mPolls.mItems[i]) mPolls.mItems[i]->Poll();
    if (!mCustomPolls.empty()) PollCustom();
}

// One of them may delete another, or poll this directory in turn.
void RndDir::PollCustom() {
    const Visit visit(*this, Visit::kEndCircles);
    if (visit.Refused()) return;
    ObjPtrList<RndPollable> polls(mCustomPolls);
    while (!polls.empty()) {
        RndPollable* const poll = polls.front();
        polls.erase(polls.begin());
        if (poll) poll->Poll();
    }
}

void RndDir::Enter() {
    for (std::size_t i = 0; i < mPolls.mItems.size(); ++i)
        if (mPolls.mItems[i]) mPolls.mItems[i]->Enter();
    RndPollable::Enter();
}

void RndDir::Exit() {
    for (std::size_t i = 0; i < mPolls.mItems.size(); ++i)
        if (mPolls.mItems[i]) mPolls.mItems[i]->Exit();
    RndPollable::Exit();
}

void RndDir::ListPollChildren(std::list<RndPollable*>& children) const {
    std::copy_if(mPolls.mItems.begin(), mPolls.mItems.end(), std::back_inserter(children),
                 [](RndPollable* poll) { return poll; });
}

// ---- Animation

void RndDir::SetFrame(float frame, float blend) {
    RndAnimatable::SetFrame(frame, blend);
    ForItems(mAnims, [&](RndAnimatable& anim) { anim.SetFrame(frame, blend); });
}

float RndDir::EndFrame() {
    float end = 0;
    ForItems(mAnims, [&](RndAnimatable& anim) { end = std::max(end, anim.EndFrame()); });
    return end;
}

void RndDir::ListAnimChildren(std::list<RndAnimatable*>& children) const {
    std::copy_if(mAnims.mItems.begin(), mAnims.mItems.end(), std::back_inserter(children),
                 [](RndAnimatable* anim) { return anim; });
}

// ---- Drawing

void RndDir::ForDraws(const std::function<void(RndDrawable&)>& function) {
    ForItems(mDraws, std::cref(function));
}

void RndDir::DrawShowing() {
    const RndEnvironTracker lit(mEnviron, &WorldXfm().v);
    ForDraws(&RndDrawable::Draw);
}

void RndDir::ListDrawChildren(std::list<RndDrawable*>& children) {
    std::copy_if(mDraws.mItems.begin(), mDraws.mItems.end(), std::back_inserter(children),
                 [](RndDrawable* draw) { return draw; });
}

bool RndDir::MakeWorldSphere(Sphere& sphere, bool total) {
    return total ? MakeContentSphere(sphere) : PlaceSphere(WorldXfm(), sphere);
}

// ---- Records and copies

void RndDir::SyncRecord(Record& record) {
    if (record.Loading() && gLoadingProxyFromDisk) {
        SkipPlace(record);
    } else {
        RndDrawable::SyncRecord(record);
        RndTransformable::SyncRecord(record);
    }
    RndAnimatable::SyncRecord(record);
    record(mEnviron, mTestEvent);
}

void RndDir::Save(BinStream& stream) {
    stream << kDirRevision;
    ObjectDir::Save(stream);
    Record record(stream, Record::kSave);
    SyncRecord(record);
}

void RndDir::PreLoad(BinStream& stream) {
    Record record(stream, Record::kLoad);
    const int revision = record.Revision(kDirRevision);
    ObjectDir::PreLoad(stream);
    PushRev(revision);
}

void RndDir::PostLoad(BinStream& stream) {
    PopRev();
    ObjectDir::PostLoad(stream);
    Record record(stream, Record::kLoad);
    SyncRecord(record);
}

void RndDir::Copy(const Yrn::Object* from, CopyType type) {
    ObjectDir::Copy(from, type);
    RndAnimatable::Copy(from, type);
    RndDrawable::Copy(from, type);
    RndTransformable::Copy(from, type);
    const auto* other = dynamic_cast<const RndDir*>(from);
    if (!other) return;
    mEnviron = other->mEnviron;
    mTestEvent = other->mTestEvent;
}

void RndDir::Replace(Yrn::Object* from, Yrn::Object* to) {
    ObjectDir::Replace(from, to);
    RndTransformable::Replace(from, to);
    MsgSource::Replace(from, to);
}
