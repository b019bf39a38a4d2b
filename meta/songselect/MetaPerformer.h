#pragma once
// The set that the band plays: its songs, the stars earned on those played already, the venue and the rules
// it is played by. Quick play has its own; the story has another one while it is played. Whoever needs the
// set asks for the one in force with MetaPerformer::Current, as scripts do with the object "meta_performer".
//
// On the consoles of a session each has a copy, and the one that leads the choice of songs changes it.
// Listeners hear "update_no_fail" and "poltiva_done".

#include "core/Msg.h"
#include "game/GameHost.h"
#include "game/TrackType.h"
#include "net/Synchronizable.h"
#include "online/Poltiva.h"

#include <memory>
#include <optional>

class LocalRovuUser;
class Player;
class RovuUser;
class SongMgr;

class MetaPerformer : public Synchronizable, public MsgSource, public SetlistHost {
    OBJECT_MIXIN(MetaPerformer, "MetaPerformer", MsgSource);

public:
    static void Init(); // with the interface
    static void Terminate();
    static MetaPerformer* Current(); // null before Init

    MetaPerformer(const SongMgr& catalogue, const char* tag);
    ~MetaPerformer() override;

    // ---- The songs. A slot may also hold "any", to be chosen yet, or "random".

    static constexpr int kMaxSongs = 100;

    const std::vector<Symbol>& GetSongs() const { return mSongs; }
    int NumSongs() const { return static_cast<int>(mSongs.size()); }
    int NumCompleted() const { return static_cast<int>(mCompleted.size()); }
    Symbol GetSong(int i) const { return i >= 0 && i < NumSongs() ? mSongs[i] : Symbol(); }
    Symbol Song() const override { return GetSong(NumCompleted()); } // the present one
    Symbol GetCompletedSong() const { return GetSong(NumCompleted() - 1); }
    bool IsFirstSong() const { return mCompleted.empty(); }
    bool IsLastSong() const { return NumCompleted() == NumSongs() - 1; }
    bool IsSetComplete() const { return NumCompleted() == NumSongs(); }
    bool SongInSet(Symbol song) const;
    int NextAnyIndex() const;                                // -1 when everything is chosen
    virtual int PreviousSongSelection() const { return -1; } // the last slot that was chosen

    virtual void SelectSong(int index, Symbol song) = 0; // at the end of the set it is added
    void SetAnySong(Symbol song) { SelectSong(NextAnyIndex(), song); }
    virtual void RevertSongSelection() {}
    virtual void OnFinalizeSetlist() {} // nothing more will be chosen
    virtual void ResetSongs();
    virtual void Clear();

    // ---- The venue, and what goes with it

    Symbol GetVenue() const { return mVenue; }
    virtual void SetVenue(Symbol venue);
    virtual void ClearVenue();
    void ChooseVenueForNextSong();
    bool IsNextSongInDifferentVenue(bool current) const;

    // ---- Who can play it

    bool PartPlaysInSong(Symbol part) const;
    bool PartPlaysInSet(Symbol part) const;
    bool IsSetPlayableWithParts(bool drum, bool vocals, bool guitar, bool bass) const;
    bool DisbandIfBadConfiguration() const; // whether the band could not play the set
    bool SetHasVocalHarmony() const;
    bool IsNowUsingVocalHarmony() const override;

    // ---- Rules

    bool GetNoCrowdMeter() const override;
    bool IsNoFailActive() const override;
    void SetUseNoFail(bool noFail);
    bool IsPossibleToFail() const;
    bool SongEndsWithEndgameSequence() const override { return IsWinning() && IsLastSong(); }
    virtual bool IsWinning() const { return false; } // the story, with this set
    virtual int MinDifficultySelect() const { return 0; }

    // ---- Playing it

    virtual void AdvanceSong(int stars);
    int GetTotalStarsCapped() const; // at most 5 a song
    void TriggerSongCompletion();    // saves and uploads what the band has achieved
    virtual void CompleteSong(const std::vector<RovuUser*>& band, int stars, int score, int accumulatedScore,
                              int longestStreak, float totalStars, bool skipLeaderboards);
    void ForgetPoltiva() { mPoltiva.reset(); }
    const Poltiva* GetPoltiva() const { return mPoltiva ? &*mPoltiva : nullptr; } // of the last score sent

    // ---- Whose turn it is to choose

    virtual RovuUser* SongSelectUser() const { return nullptr; }
    virtual void AdvanceSongSelectUser() {}
    virtual void SetSongSelectSync(bool) {}

    // ---- Its copies

    void SyncSave(BinStream& stream, unsigned mask) const override;
    void SyncLoad(BinStream& stream, unsigned mask) override;
    void OnSynchronized(unsigned mask) override;

protected:
    struct State {
        Symbol mVenue;
        std::vector<Symbol> mSongs;
        std::vector<int> mCompleted; // the stars of each song that was played
        bool mNoFail = false;
        bool mUseBonusOutfit = false;
    };
    static bool LoadState(BinStream& stream, State& state);
    void Assign(State state);
    void MakeDirty() { SetSyncDirty(0xF); } // the set; the story has more to tell

    // What happens after a song, for the story too
    bool CanUpdateScoreLeaderboards(bool allowPersistent);
    void PotentiallyUpdateLeaderboards(const std::vector<RovuUser*>& band, bool skip, Symbol song, int score,
                                       int stars, bool allowPersistent);
    void UpdateAccomplishmentProgressForSong(Symbol song, const std::vector<RovuUser*>& band);

    const SongMgr& mCatalogue;
    Symbol mVenue;
    std::vector<Symbol> mSongs;
    std::vector<int> mCompleted;

private:
    // A score on its way to the online service
    struct ScoreData {
        std::vector<LocalRovuUser*> mUsers;
        int mSongID = 0;
        ScoreType mScoreType = kScoreGuitar;
        int mScore = 0;
        bool mAmongFriends = true;
        String mRank; // as the service says it
    };

    static bool ShouldUseBonusOutfit(Symbol venue);
    ScoreType ScoreTypeOf(const std::vector<RovuUser*>& band) const;
    void SaveAndUploadScores(const std::vector<LocalRovuUser*>& users, Symbol song, Difficulty difficulty,
                             int score, int stars, int numPlayers, ScoreType type);
    void OnScoreSent(bool success);
    void OnModeChanged();

    bool mNoFail = false;
    bool mWantsNoFail = false; // whoever leads at this console
    bool mUseBonusOutfit = false;
    bool mHarmonyOverride = false;
    std::optional<Poltiva> mPoltiva;
    std::vector<std::unique_ptr<ScoreData>> mScoresSent; // oldest first, as they are answered
};

// Quick play, with others or against them.
class QuickplayPerformer : public MetaPerformer {
    OBJECT_MIXIN(QuickplayPerformer, "QuickplayPerformer", MetaPerformer);

public:
    explicit QuickplayPerformer(const SongMgr& catalogue) : MetaPerformer(catalogue, "quickplay_performer") {}

    void SetSongs(const std::vector<Symbol>& songs);
    void SelectSong(int index, Symbol song) override;
    int PreviousSongSelection() const override;
    void RevertSongSelection() override;
    void OnFinalizeSetlist() override;
    void ResetSongs() override;
    void Clear() override;
    void SetVenue(Symbol venue) override; // stays for later sets
    void AdvanceSong(int stars) override;
    void Restart();

    RovuUser* SongSelectUser() const override;
    void AdvanceSongSelectUser() override;
    void SetSongSelectSync(bool sync) override { mSongSelectSync = sync; }

    bool HasSyncPermission() const override;
    bool IsSyncAllowedFrom(unsigned station) const override;
    void SyncSave(BinStream& stream, unsigned mask) const override;
    void SyncLoad(BinStream& stream, unsigned mask) override;

private:
    enum VenueSelectType { kVenueOfFirstSong = 0, kVenueChosen = 1 };
    void ChooseVenue();

    int mSongSelectSlot = 0;      // who chooses next is looked for from here
    bool mSongSelectSync = false; // that user's console changes the set, not the leader's
    int mVenueSelectType = kVenueOfFirstSong;
};
