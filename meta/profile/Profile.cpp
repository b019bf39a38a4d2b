#include "meta/profile/Profile.h"

#include "core/Contains.h"
#include "game/RovuUserMgr.h"
#include "game/SongMgr.h"
#include "meta/profile/ProfileMgr.h"
#include "meta/story/AccomplishmentManager.h"
#include "meta/story/Story.h"
#include "meta/story/StoryProgress.h"
#include "meta/story/TitleManager.h"

#include <algorithm>

const Messages<Profile> Profile::kMessages = {
    {"get_pad_num", &Profile::GetPadNum},
    {"num_progress_saves", &Profile::NumProgressSaves},
    {"get_progress", &Profile::GetProgress},
    {"is_lesson_complete", &Profile::IsLessonComplete},
    {"set_lesson_complete", &Profile::SetLessonComplete},
    {"is_beat_complete", &Profile::IsBeatComplete},
    {"set_beat_complete", &Profile::SetBeatComplete},
    {"get_accomplishment_progress", [](Profile& self) { return &self.AccessAccomplishmentProgress(); }},
    {"get_hardcore_icon_level", &Profile::GetHardcoreIconLevel},
    {"set_hardcore_icon_level", &Profile::SetHardcoreIconLevel},
};
const Properties<Profile> Profile::kProperties;

DataNode Profile::Unanswered(DataArray* message, bool warn) {
    const DataNode answer = mOptions.Offer(message);
    return answer.Type() != kDataUnhandled ? answer : Yrn::Object::Unanswered(message, warn);
}

// ---- Who it is

Profile::Profile() : mAccomplishments(*this) {}
Profile::~Profile() = default;

void Profile::Init(int pad) {
    mPad = pad;
    mSongStatus = std::make_unique<SongStatusMgr>(GetFirstUser(), *TheSongMgr);
}

const char* Profile::GetName() const {
    const LocalRovuUser* const user = GetFirstUser();
    return user ? user->UserName() : "";
}

std::vector<LocalRovuUser*> Profile::GetAssociatedUsers(bool participantsOnly) const {
    if (!TheRovuUserMgr) return {};
    return participantsOnly ? TheRovuUserMgr->GetLocalParticipants() : TheRovuUserMgr->GetLocalRovuUsers();
}

LocalRovuUser* Profile::GetFirstUser() const {
    const std::vector<LocalRovuUser*> users = GetAssociatedUsers(false);
    return users.empty() ? nullptr : users.front();
}

// ---- Saving and loading

void Profile::SetSaveState(ProfileSaveState state) {
    if (state != kSaveStateKeep) mSaveState = state;
}

void Profile::SaveLoadComplete(ProfileSaveState state) {
    SetSaveState(state);
    TheProfileMgr.Export(ProfileChangedMsg(this), false);
}

bool Profile::IsUnsaved() const {
    if (TheProfileMgr.AreAllSongsUnlocked()) return false;
    return mDirty || mOptions.IsDirty() ||
           std::any_of(mStories.begin(), mStories.end(),
                       [](const auto& story) { return story.second->IsDirtySave(); });
}

// ---- Stories

StoryProgress* Profile::GetProgress(int slot) const {
    const auto found = mStories.find(slot);
    return found == mStories.end() ? nullptr : found->second.get();
}

bool Profile::OwnsProgress(const StoryProgress* progress) const {
    return std::any_of(mStories.begin(), mStories.end(),
                       [&](const auto& story) { return story.second.get() == progress; });
}

// Whoever plays on a save that goes stops playing.
static void LeaveStory(const StoryProgress* progress) {
    if (TheStory && TheStory->GetProgress() == progress) TheStory->ClearPerformer();
}

void Profile::AddNewProgress(std::unique_ptr<StoryProgress> progress, int slot) {
    LeaveStory(GetProgress(slot));
    mStories[slot] = std::move(progress);
    MakeDirty();
}

void Profile::DeleteProgress(const StoryProgress* progress) {
    LeaveStory(progress);
    std::erase_if(mStories, [&](const auto& story) { return story.second.get() == progress; });
    MakeDirty();
}

// ---- Unlocked, learnt, earned

bool Profile::IsSongUnlocked(Symbol song) const { return Contains(mUnlockedSongs, song); }

void Profile::UnlockSong(Symbol song) {
    if (IsSongUnlocked(song)) return;
    mUnlockedSongs.push_back(song);
    MakeDirty();
}

void Profile::UnlockBonusOutfit(Symbol venue) {
    if (mBonusOutfits.insert(venue).second) MakeDirty();
}

bool Profile::IsLessonComplete(Symbol lesson) const { return Contains(mLessons, lesson); }

void Profile::SetLessonComplete(Symbol lesson) {
    if (IsLessonComplete(lesson)) return;
    mLessons.push_back(lesson);
    MakeDirty();
    CheckForFinishedAccomplishments();
}

bool Profile::IsBeatComplete(Symbol beat, int level) const {
    const auto found = mBeats.find(beat);
    return found != mBeats.end() && found->second >= level;
}

void Profile::SetBeatComplete(Symbol beat, int level) {
    if (IsBeatComplete(beat, level)) return;
    mBeats[beat] = level;
    MakeDirty();
    CheckForFinishedAccomplishments();
}

void Profile::EarnAccomplishment(Symbol name) {
    if (mAccomplishments.AddAccomplishment(name)) MakeDirty();
}

void Profile::CheckForFinishedAccomplishments() {
    LocalRovuUser* const user = GetFirstUser();
    if (HasValidSaveData() && user) TheAccomplishmentMgr.CheckForFinishedAccomplishmentsForUser(user);
}

void Profile::SetHardcoreIconLevel(int level) {
    mHardcoreIconLevel = level;
    MakeDirty();
}

// ---- Results of songs

// Who plays alone is the whole band as well.
void Profile::UpdateScore(int song, ScoreType type, Difficulty difficulty, int score, int stars,
                          int numPlayers, bool alreadyUploaded) {
    bool changed = mSongStatus->UpdateSong(song, type, score, difficulty, numPlayers, stars, alreadyUploaded);
    if (numPlayers == 1) {
        changed |= mSongStatus->UpdateSong(song, kScoreRovu, score, difficulty, 1, stars, false);
        alreadyUploaded = false;
    }
    if (!changed) return;
    MakeDirty();
    if (!alreadyUploaded) UpdateLeaderboards();
}

void Profile::SetSongStatusFlag(Symbol song, SongStatusFlagType flag) {
    if (mSongStatus->SetSongStatusFlag(song, flag)) MakeDirty();
}

void Profile::DeleteAll(bool storiesToo) {
    if (storiesToo) {
        for (const auto& [slot, story] : mStories) LeaveStory(story.get());
        mStories.clear();
    }
    mAccomplishments.Clear();
    mUnlockedSongs.clear();
    mLessons.clear();
    mBeats.clear();
    mSongStatus->Clear();
    mHardcoreIconLevel = 0;
    MakeDirty();
}

// ---- The record

static constexpr int kMaxLessons = 24;
static constexpr int kMaxUnlockedSongs = 30;
static constexpr int kMaxBonusOutfits = 10;
static constexpr int MaxStories(int version) { return version < 45 ? 3 : Profile::MaxProgressSaves(); }
static constexpr int MaxBeats(int version) { return version < 44 ? 125 : 150; }

int Profile::SaveSize(int version) {
    const auto names = [](int max) { return 4 + max * kSymbolSize; };
    return 4 + MaxStories(version) * (4 + StoryRecord::SaveSize(version)) + names(kMaxLessons) +
           names(kMaxUnlockedSongs) + SongStatusMgr::SaveSize(version) + 4 +
           MaxBeats(version) * kSymbolValueSize + AccomplishmentRecord::SaveSize(version) +
           (version < 46 ? 0 : 4) + 4 + GameplayOptions::SaveSize(version) + names(kMaxBonusOutfits);
}

void Profile::Save(BinStream& stream) const {
    SaveEntries(stream, mStories, MaxStories(kVersion), 4 + StoryRecord::SaveSize(kVersion),
                [&](const auto& story) { stream << story.first << story.second->GetRecord(); });
    for (const auto& [slot, story] : mStories) story->SetDirty(false, StoryProgress::kDirtySave);
    SaveStd(stream, mLessons, kMaxLessons);
    SaveStd(stream, mUnlockedSongs, kMaxUnlockedSongs);
    stream << *mSongStatus;
    SaveStd(stream, mBeats, MaxBeats(kVersion));
    stream << mAccomplishments.GetRecord() << mHardcoreIconLevel << mUploadFriendsToken << mOptions;
    SaveStd(stream, mBonusOutfits, kMaxBonusOutfits);
    mDirty = false;
}

void ProfileRecord::Load(BinStream& stream, int version) {
    using Saveable = FixedSizeSaveable;
    const int storySize = 4 + StoryRecord::SaveSize(version);
    Saveable::LoadEntries(stream, MaxStories(version), storySize, [&] {
        int slot;
        stream >> slot;
        mStories[slot].Load(stream, version);
    });
    Saveable::LoadStd(stream, mLessons, kMaxLessons);
    Saveable::LoadStd(stream, mUnlockedSongs, kMaxUnlockedSongs);
    SongStatusMgr::LoadSongs(stream, version, mSongStatus);
    Saveable::LoadStd(stream, mBeats, MaxBeats(version));
    mAccomplishments.Load(stream, version);
    if (version >= 46) stream >> mHardcoreIconLevel;
    stream >> mUploadFriendsToken;
    mOptions.Load(stream, version);
    Saveable::LoadStd(stream, mBonusOutfits, kMaxBonusOutfits);
    mHardcoreIconLevel = std::clamp(mHardcoreIconLevel, 0, AccomplishmentManager::kNumHardCoreStatus - 1);
}

void Profile::Load(BinStream& stream, int version) {
    ProfileRecord record;
    record.Load(stream, version);
    if (!stream.Fail()) Assign(record);
}

void Profile::Assign(const ProfileRecord& record) {
    AssignStories(record.mStories);
    mLessons = record.mLessons;
    mUnlockedSongs = record.mUnlockedSongs;
    mSongStatus->Assign(record.mSongStatus);
    mBeats = record.mBeats;
    mAccomplishments.Assign(record.mAccomplishments);
    mHardcoreIconLevel = record.mHardcoreIconLevel;
    mUploadFriendsToken = record.mUploadFriendsToken;
    mOptions = record.mOptions;
    mOptions.SetDirty(false);
    mBonusOutfits.insert(record.mBonusOutfits.begin(), record.mBonusOutfits.end());
    mDirty = false;
}

// A save that is there already takes over what was read, as its band may be playing on it.
void Profile::AssignStories(const std::map<int, StoryRecord>& records) {
    std::erase_if(mStories, [&](const auto& story) {
        if (records.contains(story.first)) return false;
        LeaveStory(story.second.get());
        return true;
    });
    for (const auto& [slot, record] : records) {
        if (StoryProgress* const progress = GetProgress(slot))
            progress->Assign(record);
        else
            mStories[slot] = TheTitleManager.CreateStoryProgress(record);
    }
}
