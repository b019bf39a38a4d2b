// What a composite figure plays: the clip group of its state, and of that a clip that suits its attitude, its
// instrument and what else its flags say. The clips for them are outfits of their own, in a loader that
// stands in the directory of clips.
#include "char/CompositeCharacter.h"

#include "char/CharClipGroup.h"
#include "char/CharDriver.h"
#include "char/CharUtl.h"
#include "core/Contains.h"
#include "core/DataUtl.h"
#include "core/Debug.h"
#include "core/MakeString.h"
#include "core/Msg.h"

#include <algorithm>
#include <cstring>

namespace {

constexpr std::pair<int, const char*> kFlagNames[] = {
    {0x1000, "IR"},
    {0x2000, "I"},
    {0x4000, "IX"},
    {0x8000, "PM"},
    {0x10000, "P"},
    {0x20000, "PX"},
    {0x40000, "S"},
    {CompositeCharacter::kRocker, "ROCK"},
    {CompositeCharacter::kDramatic, "DRAM"},
    {CompositeCharacter::kBanger, "BANG"},
    {CompositeCharacter::kSpazz, "SPAZ"},
    {CompositeCharacter::kTempoSlow, "SLOW"},
    {CompositeCharacter::kTempoMedium, "MED"},
    {CompositeCharacter::kTempoFast, "FAST"},
    {CompositeCharacter::kGuitar, "GUITAR"},
    {CompositeCharacter::kBass, "BASS"},
    {CompositeCharacter::kHeadToHeadLeft, "H2HLEFT"},
    {CompositeCharacter::kHeadToHeadRight, "H2HRIGHT"},
    {CompositeCharacter::kUseInCoop, "USEINCOOP"},
};

const char* AttitudeName(int flags) {
    switch (flags & CompositeCharacter::kAttitudes) {
    case CompositeCharacter::kRocker:
        return "rocker";
    case CompositeCharacter::kDramatic:
        return "dramatic";
    case CompositeCharacter::kBanger:
        return "banger";
    case CompositeCharacter::kSpazz:
        return "spazz";
    default:
        return "";
    }
}

const char* TempoName(int flags) {
    switch (flags & CompositeCharacter::kTempos) {
    case CompositeCharacter::kTempoSlow:
        return "slow";
    case CompositeCharacter::kTempoMedium:
        return "medium";
    case CompositeCharacter::kTempoFast:
        return "fast";
    case CompositeCharacter::kTempos:
        return "all";
    default:
        return "";
    }
}

} // namespace

String CompositeCharacter::FlagString(int flags) { return CharUtlFlagString(kFlagNames, flags); }

// ---- States

bool CompositeCharacter::HasClips(CharDriver* driver) const { return driver && driver->GetClips(); }

CharClipDriver* CompositeCharacter::SetState(const char* state, int flags, int mode, bool force) {
    if (mState != state) {
        mState = state;
        force = true;
    }
    mPlayFlags = flags;
    // Who sits and plays only adds to how he sits.
    const bool adds = HasClips(mAddDriver) && mState == "sit" && flags & kPlayingStates;
    CharDriver* const driver = adds ? mAddDriver.Ptr() : Driver();
    const bool sameDriver = driver == mPlayingDriver;
    mPlayingDriver = driver;
    if (!driver) return nullptr;
    const CharClip* const clip = driver->FirstClip();
    const bool suits = sameDriver && clip && (clip->Flags() & mPlayFlags) == mPlayFlags;
    return force || !suits ? PlayMainClip(mode) : nullptr;
}

CharClipDriver* CompositeCharacter::PlayMainClip(int mode) {
    if (mState.empty() || !HasClips(mPlayingDriver)) return nullptr;
    auto* const group = mPlayingDriver->GetClips()->Find<CharClipGroup>(mState.c_str());
    if (!group) return nullptr;
    int wanted = mPlayFlags & ~kTempos;
    if (mState == "realtime_idle") wanted = (wanted & ~kStates) | kRealtimeIdle;
    CharClip* const clip = group->GetClip(wanted);
    if (!clip) {
        TheDebug.Notify(MakeString("%s: no clip in %s for %s", Name(), mState, FlagString(wanted)));
        return nullptr;
    }
    if (HasClips(mAddDriver)) {
        CharDriver* const other = mPlayingDriver == mAddDriver ? Driver() : mAddDriver.Ptr();
        const bool cut = (mode & CharClip::kBlendMask) == CharClip::kNoBlend;
        if (other) other->Play(DataNode("still"), cut ? CharClip::kNoBlend : CharClip::kBlendNow);
    }
    const ObjectId played(clip);
    CharClipDriver* const entry = mPlayingDriver ? mPlayingDriver->Play(clip, mode) : nullptr;
    if (entry && played) MakeMRU(mMatching, *clip);
    return entry;
}

void CompositeCharacter::MakeMRU(CompositeCharacter* other, const CharClip& clip) {
    CharDriver* const driver = other ? other->Driver() : nullptr;
    CharClipSet* const clips = driver ? driver->GetClips() : nullptr;
    if (auto* const same = clips ? clips->TryFind<CharClip>(clip.Name()) : nullptr) same->MakeMRU();
}

// In a duel two figures play alike; each goes on where the other one is.
void CompositeCharacter::FindMatchingDude() {
    mMatching = nullptr;
    if (!Driver()) return;
    const DataNode answer = HandleType(Message("get_matching_dude"));
    mMatching = answer.Type() == kDataObject ? dynamic_cast<CompositeCharacter*>(answer.GetObj()) : nullptr;
    if (!mMatching) return;
    mMatching->mMatching = this;
    const CharDriver* const driver = mMatching->Driver();
    if (const CharClip* const clip = driver ? driver->FirstClip() : nullptr) MakeMRU(this, *clip);
}

DataNode CompositeCharacter::OnChangeGroup(Args args) {
    const int mode = args.Bool(2) ? CharClip::kBlendNow : CharClip::kNoBlend;
    ChangeGroup(args.Str(0), args.Bool(1), mode, args.Float(3), args.Int(4) == kTaskBeats, args.Sym(5));
    return DataNode(0);
}

void CompositeCharacter::ChangeGroup(const char* name, bool force, int mode, float offset, bool inBeats,
                                     Symbol event) {
    force = std::exchange(mMainClipEnds, false) || force || offset != 0;
    const String group(mGroupOverride.empty() ? name : mGroupOverride.c_str());
    CharClipDriver* const entry = SetState(group.c_str(), mPlayFlags, mode, force);
    if (!entry) return;
    SetFrozen(false);
    if (offset == 0) return;
    const CharClip& clip = *entry->mClip;
    const auto found = std::find_if(clip.Events().begin(), clip.Events().end(),
                                    [=](const CharClip::FrameEvent& each) { return each.event == event; });
    const bool named = !event.Null() && found != clip.Events().end();
    if (!event.Null() && !named) TheDebug.Notify(MakeString("%s has no event %s", ::PathName(&clip), event));
    entry->mBeat =
        (named ? found->frame : clip.StartBeat()) + (inBeats ? offset : offset * clip.BeatsPerSec());
}

void CompositeCharacter::ClearGroup() {
    SetState("", mPlayFlags, CharClip::kBlendNow, false);
    mState = mGroupOverride = mFaceGroup = "";
    if (Driver()) Driver()->Clear();
    if (mAddDriver) mAddDriver->Clear();
}

void CompositeCharacter::SetAttitude(int attitude) {
    if ((attitude & kAttitudes) == (mPlayFlags & kAttitudes)) return;
    SetState(String(mState).c_str(), attitude | (mPlayFlags & ~kAttitudes), CharClip::kBlendNow, false);
}

void CompositeCharacter::SetH2hLocation(int location) {
    mH2hLeft = location == 0;
    mH2hRight = location == 1;
    if (mH2hLeft) mPlayFlags |= kHeadToHeadLeft;
    if (mH2hRight) mPlayFlags |= kHeadToHeadRight;
}

void CompositeCharacter::SetH2h(bool headToHead) {
    mCoop = !headToHead;
    if (mCoop) mPlayFlags |= kUseInCoop;
}

// ---- The face

void CompositeCharacter::ChangeFaceGroup(const char* group) {
    if (!HasClips(mFaceDriver) || mFaceGroup == group) return;
    mFaceGroup = group;
    PlayFaceClip(true);
}

// Some clips are for the moment of the change alone.
void CompositeCharacter::PlayFaceClip(bool changed) {
    CharClipSet* const clips = mFaceDriver ? mFaceDriver->GetClips() : nullptr;
    auto* const group = clips ? clips->Find<CharClipGroup>(mFaceGroup.c_str()) : nullptr;
    if (!group) return;
    const int flags = mPlayFlags & kFaceChange;
    CharClip* clip = group->GetClip(changed ? flags | kFaceChange : flags);
    if (!clip && changed) clip = group->GetClip(flags);
    mFaceDriver->Play(clip, changed ? CharClip::kBlendNow : CharClip::kBlendAtLastNode);
}

// ---- Where it stands

void CompositeCharacter::SyncWaypoint() {
    mWaypoint.SetLocalXfm(LocalXfm());
    MakeVertical(mWaypoint.DirtyLocalXfm().m);
    Teleport(&mWaypoint);
}

void CompositeCharacter::SetAbsRegulate(bool on) {
    mWaypoint.SetStrictDeltas(on ? 14.0f : 0, on ? 0.34906584f : 0);
}

// ---- The loader of its clips

OutfitLoader* CompositeCharacter::ClipLoader(CharDriver* driver) const {
    CharClipSet* const clips = driver ? driver->GetClips() : nullptr;
    return clips ? clips->TryFind<OutfitLoader>("clips.outfit") : nullptr;
}

void CompositeCharacter::LoadClips(bool async) {
    for (CharDriver* const driver : {Driver(), HasClips(mAddDriver) ? mAddDriver.Ptr() : nullptr}) {
        OutfitLoader* const loader = ClipLoader(driver);
        if (!loader) continue;
        SyncClipLoader(loader);
        if (!async) driver->Enter();
        loader->StartLoad(async);
    }
}

bool CompositeCharacter::ClipsLoading() {
    const OutfitLoader* const loader = ClipLoader(Driver());
    return loader && loader->IsLoading();
}

void CompositeCharacter::SyncClipLoader(OutfitLoader* loader) {
    enum ClipMode { kInShell = 1, kMoves = 3, kPlaysSong = 4, kInFinale = 5 }; // for others it needs no clips
    if (!loader) return;
    const bool playing = loader->Dir() && std::strstr(loader->Dir()->Name(), "_play");
    const Symbol none("none"), attitude(AttitudeName(mPlayFlags));
    const Symbol tempo(MakeString("%s_%s", TempoName(mPlayFlags), attitude));
    loader->Select("realtime", mClipMode >= kMoves ? attitude : none, 1);
    loader->Select("tempo", mClipMode == kPlaysSong ? tempo : none, 1);
    loader->Select("shell", mClipMode == kInShell && !playing ? Symbol("shell") : none, 1);
    loader->Select("finale", mClipMode == kInFinale && !playing ? attitude : none, 1);
    if (playing) return;
    const int first = loader->FindCategoryIndex("dircut");
    for (int i = first; first >= 0 && i < static_cast<int>(loader->Categories().size()); ++i)
        loader->Categories()[i].dirty = true;
}

Symbol CompositeCharacter::ValidInstrument(Symbol name) {
    const ObjDirItr<OutfitLoader> loader(this, true);
    const OutfitLoader::Category* const category = loader ? loader->FindCategory(name) : nullptr;
    if (!category) return Symbol();
    const auto found =
        std::find_if(category->outfits.begin(), category->outfits.end(),
                     [](const OutfitLoader::Outfit& outfit) { return outfit.Name() != "none"; });
    return found != category->outfits.end() ? found->Name() : Symbol();
}

// ---- Further groups of clips, each in a category of its own: dircut, dircut1 and so on

bool CompositeCharacter::AddDircut(const char* group) {
    constexpr std::size_t kMostDircuts = 22;
    const DataArray* const always = DataGetMacro("REQUIRED_CLIP_GROUPS");
    for (int i = 0; always && i < always->Size(); ++i)
        if (std::strcmp(always->Str(i), group) == 0) return true;
    if (Contains(mDircuts, group)) return true;
    if (mDircuts.size() == kMostDircuts) return false;
    mDircuts.emplace_back(group);
    std::sort(mDircuts.begin(), mDircuts.end(),
              [](const String& a, const String& b) { return std::strcmp(a.c_str(), b.c_str()) < 0; });
    return true;
}

void CompositeCharacter::ClearDircuts() {
    mDircuts.clear();
    OutfitLoader* const loader = ClipLoader(Driver());
    const int first = loader ? loader->FindCategoryIndex("dircut") : -1;
    for (int i = first; first >= 0 && i < static_cast<int>(loader->Categories().size()); ++i)
        loader->Categories()[i].Clear(true);
}

String CompositeCharacter::DircutFile(const char* category) {
    const std::size_t prefix = std::strlen("dircut");
    const int i = std::strlen(category) > prefix ? std::atoi(category + prefix) : 0;
    if (std::strncmp(category, "dircut", prefix) != 0 || i < 0 || i >= static_cast<int>(mDircuts.size()))
        return "none";
    const String& name = mDircuts[i];
    CharClipSet* const clips = Driver() ? Driver()->GetClips() : nullptr;
    auto* const group = clips ? clips->Find<CharClipGroup>(name.c_str()) : nullptr;
    if (!group) return "none";
    const bool byAttitude = group->Flags() & 1;
    return byAttitude ? String(MakeString("%s_%s", name, AttitudeName(mPlayFlags))) : name;
}
