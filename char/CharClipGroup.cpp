#include "char/CharClipGroup.h"

#include "char/CharClip.h"
#include "core/Contains.h"
#include "core/Rand.h"

#include <algorithm>
#include <cstring>

const Messages<CharClipGroup> CharClipGroup::kMessages = {
    {"get_clip", [](CharClipGroup& group) { return group.GetClip(); }},
    {"find_clip", [](CharClipGroup& group, Args args) { return group.GetClip(args.Int(0)); }},
    {"get_size", &CharClipGroup::Size},
    {"has_clip", [](CharClipGroup& group, Args args) { return group.HasClip(args.Obj<CharClip>(0)); }},
    {"add_clip", &CharClipGroup::AddClip},
    {"delete_remaining", &CharClipGroup::DeleteRemaining},
    {"set_clip_flags", &CharClipGroup::SetClipFlags},
};

const Properties<CharClipGroup> CharClipGroup::kProperties = {
    {"clips", &CharClipGroup::SyncClips},
    {"flags", &CharClipGroup::mFlags},
    {"override_clip_play_flags", &CharClipGroup::mOverridePlayFlags},
    {"override_clip_time_scale", &CharClipGroup::mTimeScale},
    {"should_override_clip_time_scale", &CharClipGroup::mOverridesTimeScale},
};

// ---- Picking

CharClip* CharClipGroup::GetClip() {
    if (mClips.empty()) return nullptr;
    mLatest = (mLatest + 1) % Size();
    return mClips[mLatest];
}

CharClip* CharClipGroup::GetClip(int flags) {
    for (int n = 1; n <= Size(); ++n) {
        const int i = (mLatest + n) % Size();
        CharClip* const clip = mClips[i];
        if ((clip->Flags() & flags) != flags) continue;
        MakeMRU(i);
        return clip;
    }
    return nullptr;
}

void CharClipGroup::MakeMRU(CharClip* clip) {
    const auto found = std::find(mClips.begin(), mClips.end(), clip);
    if (found != mClips.end()) MakeMRU(static_cast<int>(found - mClips.begin()));
}

// The others keep their order round from the latest one.
void CharClipGroup::MakeMRU(int i) {
    if (i == mLatest) return;
    if (i == (mLatest + 1) % Size()) {
        mLatest = i;
        return;
    }
    if (i > mLatest) ++mLatest;
    CharClip* const clip = mClips[i];
    for (const int step = i > mLatest ? -1 : 1; i != mLatest; i += step) mClips[i] = mClips[i + step];
    mClips[mLatest] = clip;
}

// ---- Members

void CharClipGroup::AddClip(CharClip* clip) {
    if (!clip || HasClip(clip)) return;
    mClips.push_back();
    mClips.back() = clip;
    clip->SetGroup(this);
}

bool CharClipGroup::HasClip(const CharClip* clip) const { return Contains(mClips, clip); }

CharClip* CharClipGroup::FindClip(const char* name) const {
    const auto found = std::find_if(mClips.begin(), mClips.end(),
                                    [=](CharClip* clip) { return std::strcmp(clip->Name(), name) == 0; });
    return found != mClips.end() ? found->Ptr() : nullptr;
}

void CharClipGroup::Erase(Clips::iterator clip) {
    const int i = static_cast<int>(clip - mClips.begin());
    mClips.erase(clip);
    if (mLatest > i) --mLatest;
    mLatest = std::clamp(mLatest, 0, std::max(Size() - 1, 0));
}

void CharClipGroup::TakeClips() {
    for (CharClip* const clip : mClips) clip->SetGroup(this);
}

void CharClipGroup::Replace(Yrn::Object* from, Yrn::Object* to) {
    const auto found =
        std::find_if(mClips.begin(), mClips.end(), [=](const auto& clip) { return clip.Object() == from; });
    if (found == mClips.end()) return;
    *found = dynamic_cast<CharClip*>(to);
    if (*found)
        (*found)->SetGroup(this);
    else
        Erase(found);
}

void CharClipGroup::DeleteRemaining(int keep) {
    CharClip::LockAndDelete(std::vector<CharClip*>(mClips.begin(), mClips.end()), keep);
}

void CharClipGroup::Randomize() {
    for (int i = 0; i < Size(); ++i) {
        CharClip* const clip = mClips[i];
        const int other = RandomInt(i, Size());
        mClips[i] = mClips[other];
        mClips[other] = clip;
    }
}

void CharClipGroup::Sort() {
    std::vector<CharClip*> clips(mClips.begin(), mClips.end());
    std::stable_sort(clips.begin(), clips.end(), [](const CharClip* a, const CharClip* b) {
        return std::strcmp(a->Name(), b->Name()) < 0;
    });
    std::copy(clips.begin(), clips.end(), mClips.begin());
}

void CharClipGroup::SetClipFlags(int flags) {
    for (CharClip* const clip : mClips) clip->SetFlags(clip->Flags() | flags);
}

// Every place holds a clip: what is none stays out.
bool CharClipGroup::SyncClips(CharClipGroup& group, DataNode& value, DataArray* path, int index, PropOp op) {
    const bool writes = op == kPropSet || op == kPropInsert;
    if (index < path->Size() && writes && !dynamic_cast<CharClip*>(value.GetObj())) return true;
    if (index == path->Size() || op != kPropRemove) return PropSync(group.mClips, value, path, index, op);
    const int i = path->Int(index);
    if (i < 0 || i >= group.Size()) return false;
    group.Erase(group.mClips.begin() + i);
    return true;
}

// ---- Records and copies

void CharClipGroup::SyncRecord(Record& record) {
    const int revision = record.Revision(4);
    Yrn::Object::SyncRecord(record);
    record(mClips, mLatest);
    if (revision > 1)
        record(mFlags);
    else
        mFlags = 0;
    if (revision > 2) record(mOverridePlayFlags);
    if (revision > 3) record(mTimeScale, mOverridesTimeScale);
    if (record.Saving()) return;
    std::erase_if(mClips, [](const auto& clip) { return !clip; });
    mLatest = std::clamp(mLatest, 0, std::max(Size() - 1, 0));
    TakeClips();
}

void CharClipGroup::Copy(const Yrn::Object* from, CopyType type) {
    Yrn::Object::Copy(from, type);
    const auto* other = dynamic_cast<const CharClipGroup*>(from);
    if (!other) return;
    if (type == kCopyPartial) {
        for (CharClip* const clip : other->mClips)
            if (!FindClip(clip->Name())) AddClip(clip);
    } else {
        mClips = other->mClips;
        TakeClips();
    }
    mLatest = std::clamp(other->mLatest, 0, std::max(Size() - 1, 0));
    mFlags = other->mFlags;
    mOverridePlayFlags = other->mOverridePlayFlags;
    mTimeScale = other->mTimeScale;
    mOverridesTimeScale = other->mOverridesTimeScale;
}
