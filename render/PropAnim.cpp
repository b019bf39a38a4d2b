#include "render/PropAnim.h"

#include "core/DataFile.h"
#include "core/Debug.h"
#include "core/MakeString.h"
#include "core/Record.h"
#include "core/Utl.h"
#include "render/EventTrigger.h"
#include "render/Visit.h"

#include <algorithm>

namespace {

constexpr int kPropAnimRevision = 12;

// What "replace_keyframe" gives the key that a script is looking at; null while none is.
DataNode* sReplacement = nullptr;

void BindKey(const PropKeys* track, int index, DataNode* frame, DataNode* value) {
    float at = 0;
    const bool found = track && track->FrameFromIndex(index, at);
    if (frame) *frame = track ? DataNode(at) : DataNode(-1);
    if (value) *value = found ? track->KeyVal(index) : DataNode(0);
}

void RunCommands(Args args, int first) {
    for (int i = first; i < args.Size(); ++i)
        if (DataArray* const command = args.Literal(i).Command()) command->Execute();
}

} // namespace

// Goes through the tracks while each may set off anything: take out tracks, this one included, or delete the
// animation. What is taken out meanwhile lives until the outermost walk has ended; it has no target then.
class RndPropAnim::Walk {
public:
    explicit Walk(RndPropAnim& anim) : mAnim(&anim), mOuter(anim.mWalk) { anim.mWalk = this; }
    ~Walk() {
        if (mAnim) mAnim->mWalk = mOuter;
    }
    Walk(const Walk&) = delete;
    Walk& operator=(const Walk&) = delete;

    PropKeys* Next() {
        return mAnim && mNext < mAnim->mTracks.size() ? mAnim->mTracks[mNext++].get() : nullptr;
    }
    bool AnimGone() const { return !mAnim; }

    // For the animation, on the innermost walk.
    void Removed(std::size_t index, std::unique_ptr<PropKeys> track) {
        if (index < mNext) --mNext;
        if (mOuter)
            mOuter->Removed(index, std::move(track));
        else
            mRemoved.push_back(std::move(track));
    }
    void AnimDies() {
        mAnim = nullptr;
        if (mOuter) mOuter->AnimDies();
    }

private:
    RndPropAnim* mAnim;
    Walk* mOuter;
    std::size_t mNext = 0;
    std::vector<std::unique_ptr<PropKeys>> mRemoved;
};

// ---- Script face

const Messages<RndPropAnim> RndPropAnim::kMessages = {
    {"remove_keys", [](RndPropAnim& anim, Args args) { return anim.RemoveKeys(args.Obj(0), args.Array(1)); }},
    {"has_keys", &RndPropAnim::HasKeys},
    {"add_keys",
     [](RndPropAnim& anim, Args args) {
         anim.AddKeys(args.Obj(0), args.Array(1), PropKeys::AnimKeysType(args.Int(2)));
     }},
    {"set_key", [](RndPropAnim& anim, Args args) { anim.SetKey(args.Obj(0), args.Array(1), args.Float(2)); }},
    {"set_key_val",
     [](RndPropAnim& anim, Args args) {
         if (args.Has(3)) anim.SetKeyVal(args.Obj(0), args.Array(1), args.Float(2), args.Literal(3));
     }},
    {"interp_type", &RndPropAnim::InterpType},
    {"interp_handler", &RndPropAnim::InterpHandler},
    {"set_interp_handler", &RndPropAnim::SetInterpHandler},
    {"replace_target", &RndPropAnim::Replace},
    {"foreach_target", &RndPropAnim::OnForeachTarget},
    {"forall_keyframes", &RndPropAnim::OnForallKeyframes},
    {"foreach_keyframe", &RndPropAnim::OnForeachKeyframe},
    {"get_nth_keyframe", &RndPropAnim::OnGetNthKeyframe},
    {"change_prop_path", &RndPropAnim::ChangePropPath},
    {"replace_keyframe",
     [](RndPropAnim&, Args args) {
         if (sReplacement) *sReplacement = args.Value(0);
     }},
};

const Properties<RndPropAnim> RndPropAnim::kProperties = {
    {"override_dir", &RndPropAnim::mOverrideDir},
};

// {animation foreach_target class $object commands ...}, with an empty class for all.
void RndPropAnim::OnForeachTarget(Args args) {
    const Symbol className = args.Sym(0);
    std::vector<ObjectId> targets;
    for (const auto& track : mTracks)
        if (className.Null() || (track->Target() && track->Target()->ClassName() == className))
            targets.emplace_back(track->Target());
    args.ExecuteForEach(1, targets);
}

DataNode RndPropAnim::OnForeachKeyframe(Args args) {
    PropKeys* const track = GetKeys(args.Obj(0), args.Array(1));
    if (!track) return 0;
    DataNode *const frame = args.Literal(2).Var(), *const value = args.Literal(3).Var();
    Walk walk(*this);
    DataNode* const outer = sReplacement;
    for (int i = 0; track->Target() && i < track->NumKeys(); ++i) {
        BindKey(track, i, frame, value);
        DataNode replacement = DataNode::Unhandled();
        sReplacement = &replacement;
        RunCommands(args, 4);
        if (replacement.Type() != kDataUnhandled && i < track->NumKeys())
            track->ReplaceKeyVal(i, replacement);
    }
    sReplacement = outer;
    return 0;
}

DataNode RndPropAnim::OnForallKeyframes(Args args) {
    struct Entry {
        ObjPtr<Yrn::Object> target;
        DataNode path;
        float frame;
        DataNode value;
        ObjPtr<Yrn::Object> object; // the value, when it is one: it may die before its turn
    };
    std::vector<Entry> entries;
    for (const auto& track : mTracks) {
        const DataNode path = track->Prop() ? DataNode(track->Prop(), kDataArray) : DataNode(0);
        for (int i = 0; i < track->NumKeys(); ++i) {
            float frame = 0;
            track->FrameFromIndex(i, frame);
            const DataNode value = track->KeyVal(i);
            entries.push_back(
                {ObjPtr(nullptr, track->Target()), path, frame, value, ObjPtr(nullptr, value.LiteralObj())});
        }
    }
    std::vector<const Entry*> order;
    for (const Entry& entry : entries) order.push_back(&entry);
    std::ranges::stable_sort(order, {}, &Entry::frame);

    DataNode* variables[4];
    for (int i = 0; i < 4; ++i) variables[i] = args.Literal(i).Var();
    if (std::ranges::count(variables, nullptr)) return 0;
    for (const Entry* entry : order) {
        *variables[0] = DataNode(entry->target.Ptr());
        *variables[1] = entry->path;
        *variables[2] = DataNode(entry->frame);
        *variables[3] = entry->value.Type() == kDataObject ? DataNode(entry->object.Ptr()) : entry->value;
        RunCommands(args, 4);
    }
    return 0;
}

DataNode RndPropAnim::OnGetNthKeyframe(Args args) {
    BindKey(GetKeys(args.Obj(0), args.Array(1)), args.Int(2), args.Literal(3).Var(), args.Literal(4).Var());
    return 0;
}

// ---- Tracks

RndPropAnim::~RndPropAnim() {
    RemoveKeys();
    if (mWalk) mWalk->AnimDies();
}

PropKeys* RndPropAnim::NewKeys(PropKeys::AnimKeysType type, Yrn::Object* target, const DataArray* path) {
    std::unique_ptr<PropKeys> track = PropKeys::New(type, this, target);
    if (!track) return nullptr;
    track->SetProp(path);
    mTracks.push_back(std::move(track));
    return mTracks.back().get();
}

PropKeys* RndPropAnim::AddKeys(Yrn::Object* target, DataArray* path, PropKeys::AnimKeysType type) {
    PropKeys* const track = GetKeys(target, path);
    return track ? track : NewKeys(type, target, path);
}

PropKeys* RndPropAnim::GetKeys(const Yrn::Object* target, const DataArray* path) const {
    return target && path ? FindKeys(target, path) : nullptr;
}

PropKeys* RndPropAnim::FindKeys(const Yrn::Object* target, const DataArray* path) const {
    for (const auto& track : mTracks) {
        const bool same = path
                              ? track->Target() == target && track->Prop() && PathCompare(track->Prop(), path)
                              : !track->Prop();
        if (same) return track.get();
    }
    return nullptr;
}

void RndPropAnim::Remove(std::size_t index) {
    std::unique_ptr<PropKeys> track = std::move(mTracks[index]);
    mTracks.erase(mTracks.begin() + index);
    track->SetTarget(nullptr);
    if (mWalk) mWalk->Removed(index, std::move(track));
}

bool RndPropAnim::RemoveKeys(Yrn::Object* target, DataArray* path) {
    const PropKeys* const track = FindKeys(target, path);
    for (std::size_t i = 0; track && i < mTracks.size(); ++i)
        if (mTracks[i].get() == track) return Remove(i), true;
    return false;
}

void RndPropAnim::RemoveKeys() {
    while (!mTracks.empty()) Remove(mTracks.size() - 1);
}

bool RndPropAnim::ChangePropPath(Yrn::Object* target, DataArray* oldPath, DataArray* newPath) {
    if (!newPath || newPath->Size() == 0) return RemoveKeys(target, oldPath);
    PropKeys* const track = FindKeys(target, oldPath);
    if (track) track->SetProp(newPath);
    return track;
}

void RndPropAnim::SetKey(Yrn::Object* target, DataArray* path, float frame) {
    if (PropKeys* const track = FindKeys(target, path)) track->SetKey(frame);
}

void RndPropAnim::SetKeyVal(Yrn::Object* target, DataArray* path, float frame, const DataNode& value) {
    if (PropKeys* const track = FindKeys(target, path)) track->SetKeyVal(frame, value);
}

PropKeys::Interpolation RndPropAnim::InterpType(Yrn::Object* target, DataArray* path) {
    const PropKeys* const track = FindKeys(target, path);
    return track ? track->GetInterpolation() : PropKeys::kStep;
}

Symbol RndPropAnim::InterpHandler(Yrn::Object* target, DataArray* path) {
    const PropKeys* const track = FindKeys(target, path);
    return track ? track->InterpHandler() : Symbol();
}

void RndPropAnim::SetInterpHandler(Yrn::Object* target, DataArray* path, Symbol handler) {
    if (PropKeys* const track = FindKeys(target, path)) track->SetInterpHandler(handler);
}

// A target is reported once for each of its tracks; the first report settles them all.
void RndPropAnim::Replace(Yrn::Object* from, Yrn::Object* to) {
    if (!from) return;
    for (std::size_t i = mTracks.size(); i-- > 0;) {
        if (mTracks[i]->Target() != from) continue;
        if (to)
            mTracks[i]->SetTarget(to);
        else
            Remove(i);
    }
}

// ---- Playing

void RndPropAnim::SetFrame(float frame, float blend) {
    const Visit visit(*this, Visit::kEndCircles); // a target may ask for a frame in turn
    if (visit.Refused()) return;
    Visit::Spend(std::ssize(mTracks));
    RndAnimatable::SetFrame(frame, blend);
    Walk walk(*this);
    while (PropKeys* const track = walk.Next()) {
        if (track->PropExceptionID() == PropKeys::kDirEvent) FireEvents(track, frame);
        track->SetFrame(frame, blend);
    }
    if (!walk.AnimGone()) mLastFrame = frame;
}

// Also what stands on the last frame itself: a play begins on it.
void RndPropAnim::FireEvents(PropKeys* track, float frame) {
    const float last = mLastFrame; // this may be gone after a trigger
    const ObjKeys* const keys = track->AsObjectKeys();
    if (!keys || frame == last) return;
    for (std::size_t i = 0; i < keys->size() && (*keys)[i].frame <= frame; ++i) {
        Visit::Spend(1);
        if ((*keys)[i].frame < last) continue;
        if (auto* const trigger = dynamic_cast<EventTrigger*>((*keys)[i].value.Ptr())) trigger->Trigger();
        if (!track->Target()) return;
    }
}

void RndPropAnim::SetKey(float frame) {
    for (const auto& track : mTracks) track->SetKey(frame);
}

float RndPropAnim::EndFrame() {
    float end = 0;
    for (const auto& track : mTracks) end = std::max(end, track->EndFrame());
    return end;
}

void RndPropAnim::StartAnim() {
    for (const auto& track : mTracks) track->StartAnim();
}

// ---- Records and copies

void RndPropAnim::Copy(const Yrn::Object* from, CopyType type) {
    Yrn::Object::Copy(from, type);
    RndAnimatable::Copy(from, type);
    mLastFrame = GetFrame();
    if (from == this) return;
    RemoveKeys();
    const auto* other = dynamic_cast<const RndPropAnim*>(from);
    if (!other) return;
    mOverrideDir = other->mOverrideDir;
    for (const auto& track : other->mTracks)
        NewKeys(track->Type(), track->Target(), track->Prop())->Copy(track.get());
}

void RndPropAnim::SyncRecord(Record& record) {
    const int revision = SyncAnimRevision(record, kPropAnimRevision);
    Yrn::Object::SyncRecord(record);
    RndAnimatable::SyncRecord(record);
    if (revision > 11) record(mOverrideDir);
    if (record.Saving()) {
        record.Stream() << static_cast<int>(mTracks.size());
        for (const auto& track : mTracks) {
            record.Stream() << track->Type();
            track->SyncRecord(record, revision);
        }
        return;
    }
    mLastFrame = GetFrame();
    RemoveKeys();
    if (revision > 6)
        LoadTracks(record, revision);
    else
        LoadOldTracks(record, revision);
}

void RndPropAnim::LoadTracks(Record& record, int revision) {
    BinStream& stream = record.Stream();
    for (int count = stream.ReadCount(); count > 0 && !stream.Fail(); --count) {
        PropKeys::AnimKeysType type;
        stream >> type;
        PropKeys* const track = NewKeys(type, nullptr, nullptr);
        if (!track) {
            TheDebug.Notify(MakeString("%s: there are no keys of type %d", PathName(this), int(type)));
            return stream.SetFail(); // what follows cannot be understood
        }
        track->SyncRecord(record, revision);
        if (!PropKeys::IsPath(track->Prop())) Remove(mTracks.size() - 1);
    }
}

// A track had a list for each type that there was, and used one.
void RndPropAnim::LoadOldTracks(Record& record, int revision) {
    BinStream& stream = record.Stream();
    ObjPtr<Yrn::Object> target(this);
    if (revision < 2) stream >> target;
    for (int count = stream.ReadCount(); count > 0 && !stream.Fail(); --count) {
        if (revision > 1) stream >> target;
        Symbol name;
        if (revision < 1) stream >> name;
        const DataArrayPtr path = revision < 1 ? DataArrayPtr(DataNode(name)) : PropKeys::ReadPath(stream);
        PropKeys::AnimKeysType type = PropKeys::kFloat;
        if (revision > 2) stream >> type;
        constexpr int kFirstRevisions[] = {0, 3, 4, 5, 6}; // of the lists, by type
        PropKeys* used = nullptr;
        for (int list = 0; list < 5 && revision >= kFirstRevisions[list]; ++list) {
            const auto keys = PropKeys::New(PropKeys::AnimKeysType(list), this, nullptr);
            keys->SyncKeys(record, revision);
            if (list != type) continue;
            used = NewKeys(type, target, path);
            used->Copy(keys.get());
        }
        if (!used) return stream.SetFail();
        if (!PropKeys::IsPath(path)) Remove(mTracks.size() - 1);
    }
}

void RndPropAnim::Print() {
    for (std::size_t i = 0; i < mTracks.size(); ++i) {
        TheDebug << "   Keys " << static_cast<int>(i) << "\n";
        mTracks[i]->Print();
    }
}
