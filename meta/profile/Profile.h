#pragma once
// What the players of this console keep from one game to the next: the bands' story saves, the best results
// of every song, what is unlocked, learnt and earned. There is one profile, for everybody who plays here;
// ProfileMgr owns it, and MemcardMgr saves and loads it.

#include "core/Msg.h"
#include "game/GameplayOptions.h"
#include "meta/profile/SongStatusMgr.h"
#include "meta/story/AccomplishmentProgress.h"
#include "meta/story/StoryRecord.h"

#include <memory>

class LocalRovuUser;
class StoryProgress;

// A profile as it was read from the save file. All of it is read before any of it counts.
struct ProfileRecord {
    std::map<int, StoryRecord> mStories; // by slot
    std::vector<Symbol> mLessons;
    std::vector<Symbol> mUnlockedSongs;
    SongStatusMgr::Songs mSongStatus;
    std::map<Symbol, int> mBeats; // of the drum trainer, with the highest level finished
    AccomplishmentRecord mAccomplishments;
    int mHardcoreIconLevel = 0;
    int mUploadFriendsToken = 0;
    GameplayOptions mOptions;
    std::set<Symbol> mBonusOutfits;

    void Load(BinStream& stream, int version);
};

class Profile : public FixedSizeSaveable, public virtual Yrn::Object {
    OBJECT_MIXIN(Profile, "Profile");

public:
    Profile();
    ~Profile() override;
    void Init(int pad);

    // Who it is, and what became of the last save or load
    bool IsValid() const { return mPad >= 0; }
    int GetPadNum() const { return mPad; }
    const char* GetName() const; // the first player's
    std::vector<LocalRovuUser*> GetAssociatedUsers(bool participantsOnly) const;
    LocalRovuUser* GetFirstUser() const; // who stands for it; null while there are no users
    bool HasValidSaveData() const {
        return mSaveState == kSaveStateAutosave || mSaveState == kSaveStateNoAutosave;
    }
    ProfileSaveState GetSaveState() const { return mSaveState; }
    void SetSaveState(ProfileSaveState state);
    void SaveLoadComplete(ProfileSaveState state); // also tells the listeners of ProfileMgr
    bool IsUnsaved() const;
    void MakeDirty() { mDirty = true; }
    bool HasSomethingToUpload() const { return false; } // results go up by themselves

    // The bands' story saves, each in a slot
    static constexpr int MaxProgressSaves() { return 5; }
    int NumProgressSaves() const { return static_cast<int>(mStories.size()); }
    StoryProgress* GetProgress(int slot) const; // null for an empty one
    bool OwnsProgress(const StoryProgress* progress) const;
    void AddNewProgress(std::unique_ptr<StoryProgress> progress, int slot);
    void DeleteProgress(const StoryProgress* progress);

    // Unlocked, learnt, earned
    bool IsSongUnlocked(Symbol song) const;
    void UnlockSong(Symbol song);
    bool IsBonusOutfitUnlocked(Symbol venue) const { return mBonusOutfits.contains(venue); }
    void UnlockBonusOutfit(Symbol venue);
    bool IsLessonComplete(Symbol lesson) const;
    void SetLessonComplete(Symbol lesson);
    bool IsBeatComplete(Symbol beat, int level) const;
    void SetBeatComplete(Symbol beat, int level);
    void EarnAccomplishment(Symbol name);
    bool HasAccomplishment(Symbol name) const { return mAccomplishments.HasAccomplishment(name); }
    const AccomplishmentProgress& GetAccomplishmentProgress() const { return mAccomplishments; }
    AccomplishmentProgress& AccessAccomplishmentProgress() { return mAccomplishments; }
    void CheckForFinishedAccomplishments();
    int GetHardcoreIconLevel() const { return mHardcoreIconLevel; }
    void SetHardcoreIconLevel(int level);
    int GetUploadFriendsToken() const { return mUploadFriendsToken; }
    void SetUploadFriendsToken(int token) { mUploadFriendsToken = token; }

    // Results of songs
    void UpdateScore(int song, ScoreType type, Difficulty difficulty, int score, int stars, int numPlayers,
                     bool alreadyUploaded);
    int GetSongHighScore(int song, ScoreType type) const { return mSongStatus->GetScore(song, type); }
    SongStatusMgr& GetSongStatusMgr() const { return *mSongStatus; }
    void SetSongStatusFlag(Symbol song, SongStatusFlagType flag);
    void UpdateLeaderboards() { mSongStatus->UpdateLeaderboards(); }

    GameplayOptions& GetGameplayOptions() { return mOptions; }

    // The record. What was read takes the place of everything but the bonus outfits, which it joins.
    static int SaveSize(int version);
    void Save(BinStream& stream) const override;
    void Load(BinStream& stream, int version) override; // a damaged record changes nothing
    void Assign(const ProfileRecord& record);
    void DeleteAll(bool storiesToo);

protected:
    DataNode Unanswered(DataArray* message, bool warn) override; // goes to the gameplay options

private:
    void AssignStories(const std::map<int, StoryRecord>& records);

    ProfileSaveState mSaveState = kSaveStateNone;
    mutable bool mDirty = false;
    int mPad = -1;

    std::map<int, std::unique_ptr<StoryProgress>> mStories;
    std::vector<Symbol> mLessons;
    std::vector<Symbol> mUnlockedSongs;
    std::unique_ptr<SongStatusMgr> mSongStatus;
    std::map<Symbol, int> mBeats;
    AccomplishmentProgress mAccomplishments;
    int mHardcoreIconLevel = 0;
    int mUploadFriendsToken = 0;
    GameplayOptions mOptions;
    std::set<Symbol> mBonusOutfits;
};

struct ProfileChangedMsg : Message {
    explicit ProfileChangedMsg(Profile* profile)
        : Message(Type(), DataNode(static_cast<Yrn::Object*>(profile))) {}
    static Symbol Type() { return "profile_changed_msg"; }
};
