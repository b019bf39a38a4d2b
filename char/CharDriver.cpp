#include "char/CharDriver.h"

#include "char/CharClipGroup.h"
#include "core/DataUtl.h"
#include "core/Debug.h"
#include "core/FileUtil.h"
#include "core/MakeString.h"
#include "core/Msg.h"
#include "core/Rand.h"
#include "core/Task.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr int kDefaultPlayFlags = CharClip::kBlendAtLastNode;

// Where drivers that are being loaded find their clips. A type's script may choose another file.
FilePath sClipsPath;

int PlayFlags(Args args, int i) { return args.Int(i, kDefaultPlayFlags); }
int FlagsOf(const CharClip* clip) { return clip ? clip->Flags() : 0; }

} // namespace

const Messages<CharDriver> CharDriver::kMessages = {
    {"play",
     [](CharDriver& self, Args args) { return self.Play(args.Value(0), PlayFlags(args, 1)) != nullptr; }},
    {"play_group",
     [](CharDriver& self, Args args) { return self.PlayGroup(args.Str(0), PlayFlags(args, 1)) != nullptr; }},
    {"play_group_flags", &CharDriver::PlayGroupFlags},
    {"offset", [](CharDriver& self, Args args) { self.Offset(args.Float(0), args.Float(args.Size() - 1)); }},
    {"get_first_playing_flags", [](CharDriver& self) { return FlagsOf(self.FirstPlayingClip()); }},
    {"get_first_flags", [](CharDriver& self) { return FlagsOf(self.FirstPlayingClip()); }},
    {"first_clip", &CharDriver::FirstClip},
    {"get_clips", &CharDriver::GetClips},
    {"set_clips", &CharDriver::SetClips},
    {"set_starved", [](CharDriver& self, Args args) { self.mStarvedHandler = args.Sym(0); }},
    {"set_beat_scale", [](CharDriver& self, Args args) { self.SetBeatScale(args.Float(0)); }},
    {"transfer",
     [](CharDriver& self, Args args) {
         if (const auto* const other = args.Obj<CharDriver>(0)) self.Transfer(*other);
     }},
    {"load_clips", [](CharDriver& self, Args args) { self.LoadClips(FilePath(args.Str(0)), !args.Bool(1)); }},
    {"set_clips_path", [](CharDriver&, Args args) { sClipsPath.Set(FileRoot(), args.Str(0)); }},
    {"print", [](CharDriver& self) { self.Print(); }},
};

const Properties<CharDriver> CharDriver::kProperties = {
    {"bones", &CharDriver::Bones, &CharDriver::SetBones},
    {"clips", [](CharDriver& self) { return FileRelativePath(FileRoot(), self.ClipsFile().c_str()); },
     [](CharDriver& self, const DataNode& file) { self.LoadClips(FilePath(file.Str()), true); }},
    {"clips_ptr", [](CharDriver& self) { return self.GetClips(); },
     [](CharDriver& self, const DataNode& clips) {
         self.SetClips(dynamic_cast<CharClipSet*>(clips.GetObj()));
     }},
    {"realign", &CharDriver::mRealign},
    {"apply", [](CharDriver& self) { return int(self.mApply); },
     [](CharDriver& self, const DataNode& mode) { self.SetApply(EnumFrom<ApplyMode>(mode.Int())); }},
    {"beat_scale", &CharDriver::mBeatScale},
    {"test_clip", &CharDriver::mTestClip},
};

// ---- Playing

CharClipDriver::CharClipDriver(Yrn::Object* owner, CharClip& clip, int playFlags, int serial)
    : mClip(owner, &clip), mPlayFlags(clip.GetPlayFlags()), mBlendWidth(clip.BlendWidth()), mSerial(serial) {
    for (const int field : {CharClip::kBlendMask, CharClip::kLoopMask, CharClip::kTimeMask})
        if (playFlags & field) mPlayFlags = (mPlayFlags & ~field) | (playFlags & field);
}

CharClipDriver* CharDriver::Play(CharClip* clip, int playFlags, float start, float delay) {
    const CharClipDriver* const pushed = Push(clip, playFlags, start, delay);
    if (!pushed) return nullptr;
    const int serial = pushed->mSerial;
    if (!RunEvents()) return nullptr;
    const auto found = std::find_if(mStack.begin(), mStack.end(),
                                    [=](const CharClipDriver& entry) { return entry.mSerial == serial; });
    return found != mStack.end() ? &*found : nullptr;
}

CharClipDriver* CharDriver::Play(const DataNode& what, int playFlags, float start, float delay) {
    mLastPlayed = what;
    return Play(FindClip(what), playFlags, start, delay);
}

// What has not begun yet gives way to a newer wish.
CharClipDriver* CharDriver::Push(CharClip* clip, int playFlags, float start, float delay) {
    if (!clip) return nullptr;
    mLastPlayed = DataNode(clip);
    while (!mStack.empty() && mStack.front().mBlendFraction == 0) Leave(mStack.begin());
    CharClipDriver& entry = mStack.emplace_front(this, *clip, playFlags, mSerials++);
    if (start == kStackStart) {
        ChooseStart(entry);
    } else {
        entry.mBeat = start;
        entry.mDelay = delay;
    }
    // Hardly there, but begun.
    if (entry.BlendMode() == CharClip::kBlendFromZero) entry.mBlendFraction = 0.000001f;
    if (entry.mBlendFraction == 1 && clip->Range() > 0) {
        const float ahead = entry.mBeat + RandomFloat(0, clip->Range()) - clip->StartBeat();
        entry.mBeat = clip->StartBeat() + Mod(ahead, clip->LengthBeats() / 2);
    }
    return &entry;
}

void CharDriver::ChooseStart(CharClipDriver& entry) {
    const CharClip& clip = *entry.mClip;
    if (entry.BlendMode() == CharClip::kNoBlend) LeaveBelow(mStack.begin());
    if (mStack.size() > 1) {
        const CharClipDriver& below = *std::next(mStack.begin());
        const auto node = below.mClip->FindNode(clip, below.mBeat, entry.mPlayFlags);
        entry.mBeat = node->nextBeat;
        entry.mDelay = node->curBeat - below.mBeat;
    } else {
        entry.mBeat = clip.StartBeat();
        entry.mBlendFraction = 1;
        if (entry.mPlayFlags & CharClip::kSyncToSongTime)
            entry.mBeat = clip.BeatsPerSec() * TheTaskMgr.Seconds(TaskMgr::kSet);
    }
}

CharClipDriver* CharDriver::PlayGroup(const char* name, int playFlags, float start, float delay) {
    CharClipSet* const clips = GetClips();
    auto* const group = clips ? clips->Find<CharClipGroup>(name) : nullptr;
    return group ? PlayFrom(*group, group->GetClip(), playFlags, start, delay) : nullptr;
}

bool CharDriver::PlayGroupFlags(Args args) {
    CharClipSet* const clips = GetClips();
    auto* const group = clips ? clips->Find<CharClipGroup>(args.Str(0)) : nullptr;
    return group && PlayFrom(*group, group->GetClip(args.Int(1)), PlayFlags(args, 2), kStackStart, 0);
}

// A group may say how its clips are played.
CharClipDriver* CharDriver::PlayFrom(const CharClipGroup& group, CharClip* clip, int playFlags, float start,
                                     float delay) {
    if (const int flags = group.OverridePlayFlags()) playFlags = (playFlags & ~CharClip::kTimeMask) | flags;
    const bool scales = group.OverridesTimeScale();
    const float timeScale = group.TimeScale();
    if (scales) playFlags = (playFlags & ~CharClip::kLoopMask) | CharClip::kLoopWrap;
    CharClipDriver* const entry = Play(clip, playFlags, start, delay);
    if (entry && scales) entry->mTimeScale = timeScale;
    return entry;
}

void CharDriver::Clear() { mStack.clear(); }

void CharDriver::Leave(Entry entry) {
    mEvents.push_back({ObjectId(entry->mClip), "exit", true});
    mStack.erase(entry);
}

// The oldest goes first.
void CharDriver::LeaveBelow(Entry entry) {
    while (std::next(entry) != mStack.end()) Leave(std::prev(mStack.end()));
}

void CharDriver::ExitUnplaying() {
    while (!mStack.empty() && mStack.front().mBlendFraction == 0) Leave(mStack.begin());
    RunEvents();
}

void CharDriver::Transfer(const CharDriver& other) {
    if (&other == this) return;
    Clear();
    mLastPlayed = other.mLastPlayed;
    mRealign = other.mRealign;
    mBeatScale = other.mBeatScale;
    for (const CharClipDriver& entry : other.mStack)
        mStack.emplace_back(this, *entry.mClip, 0, 0) = entry; // it keeps its owner
    mSerials = other.mSerials;
}

void CharDriver::Offset(float low, float high) {
    if (!mStack.empty()) mStack.front().mBeat += RandomFloat(low, high);
}

void CharDriver::SetBeatScale(float scale) {
    const CharClipDriver* const first = FirstPlaying();
    if (first && scale != 0 && (first->mPlayFlags & CharClip::kTimeMask) != CharClip::kRealTime) {
        const auto from = std::find_if(mStack.begin(), mStack.end(),
                                       [=](const CharClipDriver& entry) { return &entry == first; });
        std::for_each(from, mStack.end(), [&](CharClipDriver& entry) {
            entry.mPlayFlags &= ~CharClip::kTimeMask;
            entry.mTimeScale *= mBeatScale / scale;
        });
    }
    mBeatScale = scale;
}

// ---- Events of the clips

// Answers whether the driver has outlived them.
bool CharDriver::RunEvents() {
    if (mEvents.empty()) return true;
    static DataNode& sDude = DataVariable("clip.dude");
    static DataNode& sInstant = DataVariable("clip.instant");
    const ObjectId self(this);
    std::vector<Event> events;
    events.swap(mEvents);
    for (const Event& event : events) {
        Yrn::Object* const clip = event.clip.Get();
        if (!clip || event.name.Null()) continue;
        sDude = DataNode(Dir());
        sInstant = DataNode(event.instant);
        clip->HandleType(Message(event.name));
        if (!self) return false;
    }
    return true;
}

void CharDriver::PassEvents(CharClipDriver& entry, float from) {
    const ObjectId clip(entry.mClip);
    if (entry.mNextEvent < 0) {
        mEvents.push_back({clip, "enter", true});
        entry.mNextEvent = 0;
    }
    const auto& events = entry.mClip->Events();
    const int count = static_cast<int>(events.size());
    for (; entry.mNextEvent < count && events[entry.mNextEvent].frame <= entry.mBeat; ++entry.mNextEvent) {
        const CharClip::FrameEvent& event = events[entry.mNextEvent];
        mEvents.push_back({clip, event.event, from < event.frame});
    }
}

// ---- Each frame

void CharDriver::Poll() {
    TakeLoadedClips(false);
    if (mStack.empty()) return;
    float beat = mBeatScale * TheTaskMgr.Beat();
    if (mRealign && beat > 0) {
        beat = BeatInMeasure();
        Realign(beat);
    }
    mLastBeat = beat;
    if (!Feed() || mStack.empty()) return;
    Advance(beat, mBeatScale * TheTaskMgr.DeltaBeat());
    if (RunEvents()) Apply();
}

float CharDriver::BeatInMeasure() const {
    const SongPos& position = TheTaskMgr.GetSongPos();
    return mBeatScale * (static_cast<float>(position.mBeat) + static_cast<float>(position.mTick) / 480);
}

// Where the song goes on from one beat to the next, nothing differs. After a jump, or a measure that ends too
// soon for a clip's period, the beats do in a bit below the period.
void CharDriver::Realign(float beat) {
    const int now = Truncate(std::floor(beat));
    const int before = mLastBeat == kStackStart ? now : Truncate(std::floor(mLastBeat));
    if (now == before) return;
    const auto first = std::find_if(mStack.begin(), mStack.end(),
                                    [](const CharClipDriver& entry) { return entry.mBlendFraction != 0; });
    const auto outOfPhase = [jump = now ^ (before + 1)](int period) {
        return period > 1 && jump & (period - 1);
    };
    int longest = 0;
    for (auto entry = first; entry != mStack.end(); ++entry)
        longest = std::max(longest, entry->AlignPeriod());
    if (!outOfPhase(longest)) return;
    const int period = first->AlignPeriod();
    for (auto entry = first; entry != mStack.end(); ++entry) entry->mPlayFlags &= ~CharClip::kBeatAlignMask;
    if (outOfPhase(period)) Push(first->mClip, CharClip::kLoopReplay | CharClip::kBlendFromZero);
}

bool CharDriver::Starved() const {
    return mStack.empty() || (mStack.size() == 1 && mStack.front().LoopMode() != CharClip::kLoopHold);
}

// Sees to it that something plays next. Answers whether the driver still exists.
bool CharDriver::Feed() {
    const int loop = mStack.front().LoopMode();
    if (Starved() && !mStarvedHandler.Null() && Dir()) {
        const ObjectId self(this);
        Dir()->Send(Message(mStarvedHandler));
        if (!self) return false;
    }
    if (Starved() && loop == CharClip::kLoopReplay && !mStack.empty()) {
        const CharClipDriver& top = mStack.front();
        Push(top.mClip, (top.mPlayFlags & ~CharClip::kBlendMask) | CharClip::kBlendAtLastNode);
    }
    if (Starved() && loop == CharClip::kLoopReplayLast)
        Push(FindClip(mLastPlayed), CharClip::kLoopReplayLast | CharClip::kBlendAtLastNode);
    return true;
}

// The oldest first: each clip waits for the one below it to come to the place where it begins.
void CharDriver::Advance(float beat, float deltaBeat) {
    for (Entry entry = mStack.end(); entry != mStack.begin();) {
        --entry;
        const bool alone = std::next(entry) == mStack.end();
        const bool realTime = entry->mPlayFlags & CharClip::kRealTime;
        const float passed = !alone     ? std::next(entry)->mStep
                             : realTime ? TheTaskMgr.DeltaSeconds()
                                        : deltaBeat;
        if (entry->mDelay > 0 || passed > 0) entry->mDelay -= passed;
        if (entry->mDelay >= 0) {
            entry->mDeltaBeat = entry->mStep = 0;
        } else {
            const float from = entry->mBeat;
            MoveOn(*entry, beat, deltaBeat);
            PassEvents(*entry, from);
            FadeIn(*entry, deltaBeat);
        }
        if (entry->mBlendFraction == 1) LeaveBelow(entry);
        if (entry->LoopMode() == CharClip::kLoopWrap) Wrap(*entry);
    }
}

namespace {

// What brings a clip back into phase with the beat, the shorter way round, but never before its start.
float AlignToFrame(const CharClipDriver& entry, float beat) {
    const auto period = static_cast<float>(entry.AlignPeriod());
    if (period == 0 || entry.mTimeScale != 1 || entry.LoopMode() == CharClip::kLoopWrap) return 0;
    const float ahead = Mod(beat - entry.mBeat, period);
    const bool backwards = ahead > period / 2 && entry.mBeat + ahead - period >= entry.mClip->StartBeat();
    return backwards ? ahead - period : ahead;
}

} // namespace

void CharDriver::MoveOn(CharClipDriver& entry, float beat, float deltaBeat) {
    const float perSecond = entry.mClip->BeatsPerSec();
    if (entry.mPlayFlags & CharClip::kSyncToSongTime) {
        const float now = perSecond * TheTaskMgr.Seconds(TaskMgr::kSet);
        entry.mDeltaBeat = entry.mStep = now - entry.mBeat;
        entry.mBeat = now;
        return;
    }
    if (!(entry.mPlayFlags & CharClip::kUserTime)) {
        const bool realTime = entry.mPlayFlags & CharClip::kRealTime;
        entry.mDeltaBeat = entry.mTimeScale * (realTime ? TheTaskMgr.DeltaSeconds() * perSecond : deltaBeat);
    }
    entry.mBeat += entry.mDeltaBeat;
    const float aligned = AlignToFrame(entry, beat);
    entry.mBeat += aligned;
    entry.mStep = entry.mDeltaBeat + aligned;
}

void CharDriver::FadeIn(CharClipDriver& entry, float deltaBeat) {
    if (entry.mBlendFraction >= 1) return;
    const float way = entry.mPlayFlags & CharClip::kUserTime ? deltaBeat : entry.mDeltaBeat;
    if (entry.mBlendWidth <= 0)
        entry.mBlendFraction = 1;
    else if (way > 0)
        entry.mBlendFraction = std::min(entry.mBlendFraction + way / entry.mBlendWidth, 1.0f);
}

// Going on from the start, the events come again; going back from the end, none does.
void CharDriver::Wrap(CharClipDriver& entry) {
    const float start = entry.mClip->StartBeat(), end = entry.mClip->EndBeat(), length = end - start;
    if (entry.mBeat > end) {
        entry.mBeat = length > 0 ? start + std::fmod(entry.mBeat - end, length) : start;
        entry.mNextEvent = 0;
    } else if (entry.mBeat < start) {
        entry.mBeat = length > 0 ? end - std::fmod(start - entry.mBeat, length) : start;
        entry.mNextEvent = static_cast<int>(entry.mClip->Events().size());
    }
}

// ---- Onto the buffer

void CharDriver::Apply() {
    if (mStack.empty() || !mBones) return;
    const float weight = Weight();
    if (mPrivateBones) {
        mPrivateBones->Zero();
        mPrivateBones->SetWeights(0);
        AddTo(*mPrivateBones, weight);
        mPrivateBones->Blend(*mBones);
    } else if (mApply == kApplyRotateTo) {
        float left = weight;
        for (CharClipDriver& entry : mStack) {
            const float share = left * entry.Coverage();
            if (left != 0) entry.mClip->RotateTo(*mBones, share, entry.mBeat);
            left -= share;
        }
    } else {
        float uncovered = 1;
        for (const CharClipDriver& entry : mStack) uncovered *= 1 - entry.Coverage();
        if (mApply != kApplyAdd) mStack.front().mClip->ScaleDown(*mBones, 1 - weight * (1 - uncovered));
        AddTo(*mBones, weight);
    }
}

// Each clip gets its share of what the newer ones have left.
void CharDriver::AddTo(CharBones& bones, float weight) {
    for (CharClipDriver& entry : mStack) {
        if (weight == 0) return;
        const float share = weight * entry.Coverage();
        bones.ScaleAdd(entry.mClip, share, entry.mBeat, entry.mDeltaBeat);
        weight -= share;
    }
}

// ---- What plays

CharClipDriver* CharDriver::FirstPlaying() {
    const auto found = std::find_if(mStack.begin(), mStack.end(),
                                    [](const CharClipDriver& entry) { return entry.mBlendFraction != 0; });
    return found != mStack.end() ? &*found : nullptr;
}

CharClip* CharDriver::FirstPlayingClip() {
    const CharClipDriver* const entry = FirstPlaying();
    return entry ? entry->mClip.Ptr() : nullptr;
}

CharClipDriver* CharDriver::MostPlaying() {
    CharClipDriver* most = mStack.empty() ? nullptr : &mStack.front();
    float highest = 0, left = 1;
    for (CharClipDriver& entry : mStack) {
        const float share = left * entry.Coverage();
        left -= share;
        if (share <= highest) continue;
        highest = share;
        most = &entry;
    }
    return most;
}

CharClipDriver* CharDriver::Before(const CharClipDriver* entry) {
    CharClipDriver* newer = nullptr;
    for (CharClipDriver& each : mStack) {
        if (&each == entry) return newer;
        newer = &each;
    }
    return nullptr;
}

CharClipDriver* CharDriver::FindClip(const CharClip* clip) {
    const auto found = std::find_if(mStack.begin(), mStack.end(),
                                    [=](const CharClipDriver& entry) { return entry.mClip == clip; });
    return found != mStack.end() ? &*found : nullptr;
}

float CharDriver::EvaluateFlags(int flags) const {
    float shown = 0, left = 1;
    for (const CharClipDriver& entry : mStack) {
        const float share = left * entry.Coverage();
        if (entry.mClip->Flags() & flags) shown += share;
        left -= share;
    }
    return shown;
}

// ---- What it plays from, and onto

CharClip* CharDriver::TryFindClip(const DataNode& what) {
    CharClipSet* const clips = GetClips();
    return clips ? clips->FindClip(what) : nullptr;
}

CharClip* CharDriver::FindClip(const DataNode& what) {
    CharClip* const clip = TryFindClip(what);
    if (!clip) TheDebug.Notify(MakeString("%s can't find the clip %s", PathName(this), what.LiteralStr()));
    return clip;
}

CharClipSet* CharDriver::GetClips() {
    TakeLoadedClips(false);
    return mClips;
}

void CharDriver::SetClips(CharClipSet* clips) {
    if (clips == mClips) return;
    mClips = clips;
    if (clips != mLoadedClips) mLoadedClips = nullptr;
    SyncBones();
}

void CharDriver::LoadClips(const FilePath& file, bool wait) {
    mLoadedClips.LoadFile(file, !wait, true, kLoadBack);
    mLoadingClips = true;
    TakeLoadedClips(wait);
}

void CharDriver::TakeLoadedClips(bool wait) {
    if (!mLoadingClips || (!wait && !mLoadedClips.IsLoaded())) return;
    mLoadingClips = false;
    mLoadedClips.PostLoad();
    SetClips(mLoadedClips);
}

FilePath CharDriver::ClipsFile() const { return mLoadedClips.GetFile(); }

void CharDriver::SetBones(CharBonesObject* bones) {
    if (bones == mBones) return;
    mBones = bones;
    SyncBones();
}

void CharDriver::SetApply(ApplyMode apply) {
    if (apply == mApply) return;
    mApply = apply;
    SyncBones();
}

void CharDriver::SyncBones() {
    Clear();
    mLastPlayed = DataNode(0);
    mPrivateBones.reset();
    if (!mClips) return;
    if (mBones) mBones->StuffClipsBones(mClips);
    if (mApply != kApplyBlendWeights) return;
    mPrivateBones = std::make_unique<CharBonesAlloc>();
    mPrivateBones->StuffClipsBones(mClips);
}

void CharDriver::Enter() {
    Clear();
    mLastPlayed = DataNode(0);
    mLastBeat = kStackStart;
    mBeatScale = 1;
    RndPollable::Enter();
}

void CharDriver::Exit() {
    Clear();
    mLastPlayed = DataNode(0);
    RndPollable::Exit();
}

void CharDriver::PollDeps(std::list<Yrn::Object*>&, std::list<Yrn::Object*>& change) {
    change.push_back(mBones);
}

// A clip that dies has no events any more.
void CharDriver::Replace(Yrn::Object* from, Yrn::Object* to) {
    CharWeightable::Replace(from, to);
    const auto entry = std::find_if(mStack.begin(), mStack.end(),
                                    [=](const CharClipDriver& each) { return each.mClip.Object() == from; });
    if (entry == mStack.end()) return;
    if (to)
        Leave(entry);
    else
        mStack.erase(entry);
}

// ---- Records and copies. The clips' file is loaded between the two halves.

void CharDriver::SyncRecord(Record& record) {
    const int revision = SyncSettings(record);
    SyncTestClip(record, revision);
}

void CharDriver::Load(BinStream& stream) {
    PreLoad(stream);
    PostLoad(stream);
}

void CharDriver::PreLoad(BinStream& stream) {
    Record record(stream, Record::kLoad);
    PushRev(SyncSettings(record));
    HandleType(Message("change_clips"));
    if (mClips || sClipsPath.empty()) return;
    mLoadedClips.LoadFile(sClipsPath, true, true, kLoadFront);
    mLoadingClips = true;
}

void CharDriver::PostLoad(BinStream& stream) {
    const int revision = PopRev();
    TakeLoadedClips(true);
    SyncBones();
    Record record(stream, Record::kLoad);
    SyncTestClip(record, revision);
}

int CharDriver::SyncSettings(Record& record) {
    const int revision = record.Revision(7);
    Yrn::Object::SyncRecord(record);
    CharWeightable::SyncRecord(record);
    if (revision < 3) record.Skip<int>();
    record(mBones);
    FilePath file = ClipsFile();
    record(file);
    if (revision > 6 && file.empty()) record(mClips);
    if (record.Loading()) sClipsPath = file;
    if (revision > 1) record(mRealign);
    if (revision == 5) {
        bool adds = false;
        record(adds);
        mApply = adds ? kApplyAdd : kApplyBlend;
    }
    if (revision > 5) record(mApply);
    return revision;
}

void CharDriver::SyncTestClip(Record& record, int revision) {
    if (revision < 4) return;
    if (record.Saving())
        record(mTestClip);
    else
        mTestClip.Load(record.Stream(), true, mClips);
}

void CharDriver::Copy(const Yrn::Object* from, CopyType type) {
    Yrn::Object::Copy(from, type);
    CharWeightable::Copy(from, type);
    const auto* other = dynamic_cast<const CharDriver*>(from);
    if (!other || other == this) return;
    mBones = other->mBones;
    mLoadedClips = other->mLoadedClips;
    mClips = other->mClips;
    mRealign = other->mRealign;
    mBeatScale = other->mBeatScale;
    mTestClip = other->mTestClip;
    mApply = other->mApply;
    if (mBones && mClips) SyncBones();
}
