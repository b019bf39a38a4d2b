#pragma once
// The best results of every song that was ever finished, for each kind of score. New ones go to the online
// leaderboards, one at a time; what the service could not take waits for the next occasion.

#include "core/Object.h"
#include "game/ContentMgr.h"
#include "game/FixedSizeSaveable.h"
#include "game/TrackType.h"

#include <array>
#include <set>
#include <utility>

class LocalRovuUser;
class SongMgr;

// What was once achieved in a song, one bit each.
enum SongStatusFlagType : unsigned {
    kSongStatusTripleUnison = 0x1, // a unison phrase of drums, bass and guitar
    kSongStatusMultiplierSix = 0x2,
    kSongStatusGuitarSolo85 = 0x4, // percent, on expert
    kSongStatusAllDoubleHarmonies = 0x8,
    kSongStatusAllTripleHarmonies = 0x10,
    kSongStatusSangHarmony = 0x20,
    kSongStatusVocalsFiveStars = 0x40, // on hard or expert
    kSongStatusBassHardHopos = 0x80,   // all hammer-ons hit
    kSongStatusBassExpertHopos = 0x100,
    kSongStatusAllTambourine = 0x200,
    kSongStatusUnisonCompleted = 0x400,
    kSongStatusPerfectSolo = 0x800, // guitar or bass, on hard or expert
    kSongStatusNoUnisonMissed = 0x1000,
    kSongStatusCrowdNeverBad = 0x2000,
    kSongStatusExpertVocalsThreeStars = 0x4000,
    kSongStatusExpertBassThreeStars = 0x8000,
    kSongStatusBassThreeStars = 0x10000,
    kSongStatusStoryThreeStars = 0x20000,
    kSongStatusFinished = 0x40000,
    kSongStatusFourPlayers = 0x80000,
    kSongStatusHardFiveStars = 0x100000, // by everybody on hard or expert
};

struct SongStatus : FixedSizeSaveable {
    struct Result {
        int mScore = 0;
        Difficulty mDifficulty = kDifficultyEasy;
        int mNumPlayers = 0;
        bool mNeedsUpload = false;
        int mStars = 0;      // of the best score
        int mBestStars = 0;  // ever
        int mStoryScore = 0; // of the part, also in the story and in a band
    };

    int mSongID = 0;
    std::array<Result, kNumScoreTypes> mResults; // by the best score
    unsigned mFlags = 0;

    static constexpr int SaveSize(int version) { return version < 42 ? 92 : version < 57 ? 116 : 140; }
    void Save(BinStream& stream) const override;
    void Load(BinStream& stream, int version) override;
};

class SongStatusMgr : public Yrn::Object, public FixedSizeSaveable, public ContentMgr::Callback {
    OBJECT_MIXIN(SongStatusMgr, "SongStatusMgr");

public:
    using Songs = std::map<int, SongStatus>; // by the song's number

    SongStatusMgr(LocalRovuUser* user, const SongMgr& catalogue);
    ~SongStatusMgr() override;

    // Takes what is better than before; whether anything was.
    bool UpdateSong(int song, ScoreType type, int score, Difficulty difficulty, int numPlayers, int stars,
                    bool alreadyUploaded);
    bool UpdatePartScore(int song, ScoreType type, int score); // one player's share, for the career
    void Clear();

    // 0 for a song that nobody has finished
    bool HasSongStatus(int song) const { return mSongs.contains(song); }
    const SongStatus* GetSongStatus(int song) const;
    int GetScore(int song, ScoreType type) const { return Get(song, type).mScore; }
    Difficulty GetDifficulty(int song, ScoreType type) const { return Get(song, type).mDifficulty; }
    int GetNumPlayers(int song, ScoreType type) const { return Get(song, type).mNumPlayers; }
    int GetStars(int song, ScoreType type) const { return Get(song, type).mStars; }
    int GetBestStars(int song, ScoreType type) const { return Get(song, type).mBestStars; }
    // The best scores of all songs together; at most 2,000,000,000. A career also counts what somebody has
    // played on any of these parts in a band.
    int GetTotalScore(ScoreType type, bool includeDownloads) const;
    int GetCareerScore(std::initializer_list<ScoreType> types, bool includeDownloads) const;

    bool SetSongStatusFlag(Symbol song, SongStatusFlagType flag); // whether it is new
    bool GetSongStatusFlag(Symbol song, SongStatusFlagType flags) const;

    // The leaderboards
    void MarkForUpload(int song, ScoreType type);
    void UpdateLeaderboards(); // starts to upload, unless that is under way
    void ContentDone() override { UpdateLeaderboards(); }

    // The record. Reading adds to what is there, or takes its place.
    static constexpr int SaveSize(int version) { return 4 + kMaxSongs * EntrySize(version); }
    void Save(BinStream& stream) const override;
    void Load(BinStream& stream, int version) override { LoadSongs(stream, version, mSongs); }
    static void LoadSongs(BinStream& stream, int version, Songs& songs);
    void Assign(Songs songs);

private:
    static constexpr int kMaxSongs = 2000;
    static constexpr int EntrySize(int version) { return 4 + SongStatus::SaveSize(version); }

    const SongStatus::Result& Get(int song, ScoreType type) const;
    template <class Best> int SumUp(bool includeDownloads, Best best) const;
    bool FindNextUpload();
    void Upload();
    void CancelUpload();
    void OnUploaded(bool success);

    LocalRovuUser* mUser;
    const SongMgr& mCatalogue;
    Songs mSongs;

    int mUploadedSong = 0; // 0 while nothing is under way
    ScoreType mUploadedType = kScoreDrum;
    std::set<std::pair<int, int>> mRefused; // songs and types that failed since UpdateLeaderboards was called
    bool mUploading = false;                // inside Upload, which an answer may reach at once
};
