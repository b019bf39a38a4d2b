#include "meta/profile/SongStatusMgr.h"

#include "game/RovuUser.h"
#include "game/SongMgr.h"
#include "meta/story/Story.h"
#include "online/Vessary.h"

#include <algorithm>

const Messages<SongStatusMgr> SongStatusMgr::kMessages = {
    {"vessary_op_complete_msg", [](SongStatusMgr& self, Args args) { self.OnUploaded(args.Int(0) != 0); }},
};
const Properties<SongStatusMgr> SongStatusMgr::kProperties;

// ---- One song's record

void SongStatus::Save(BinStream& stream) const {
    stream << mSongID;
    for (const Result& result : mResults)
        stream << result.mScore << static_cast<unsigned char>(result.mDifficulty) << result.mNumPlayers
               << result.mNeedsUpload << result.mStars << result.mBestStars << result.mStoryScore;
    stream << mFlags;
}

// What the best scores tell of a song that was finished before there were flags for it.
static unsigned FlagsOf(const SongStatus::Result& result) {
    if (result.mScore <= 0) return 0;
    unsigned flags = kSongStatusFinished;
    if (result.mNumPlayers >= 4) flags |= kSongStatusFourPlayers;
    if (result.mBestStars >= 5 && result.mDifficulty >= kDifficultyHard) flags |= kSongStatusHardFiveStars;
    return flags;
}

void SongStatus::Load(BinStream& stream, int version) {
    *this = SongStatus();
    stream >> mSongID;
    for (Result& result : mResults) {
        unsigned char difficulty;
        stream >> result.mScore >> difficulty >> result.mNumPlayers >> result.mNeedsUpload >> result.mStars;
        result.mDifficulty = static_cast<Difficulty>(std::min<int>(difficulty, kDifficultyExpert));
        result.mStars = std::max(result.mStars, 0);
        if (version >= 42) stream >> result.mBestStars;
        result.mBestStars = std::max(result.mBestStars, result.mStars);
        if (version >= 57) stream >> result.mStoryScore;
    }
    stream >> mFlags;
    if (!(mFlags & kSongStatusFinished))
        for (const Result& result : mResults) mFlags |= FlagsOf(result);
}

// ---- Results

SongStatusMgr::SongStatusMgr(LocalRovuUser* user, const SongMgr& catalogue)
    : mUser(user), mCatalogue(catalogue) {
    if (TheContentMgr) TheContentMgr->RegisterCallback(this);
}

SongStatusMgr::~SongStatusMgr() {
    CancelUpload();
    if (TheContentMgr) TheContentMgr->UnregisterCallback(this);
}

const SongStatus* SongStatusMgr::GetSongStatus(int song) const {
    const auto found = mSongs.find(song);
    return found == mSongs.end() ? nullptr : &found->second;
}

const SongStatus::Result& SongStatusMgr::Get(int song, ScoreType type) const {
    static const SongStatus::Result kNone;
    const SongStatus* status = GetSongStatus(song);
    return status ? status->mResults[type] : kNone;
}

bool SongStatusMgr::UpdateSong(int song, ScoreType type, int score, Difficulty difficulty, int numPlayers,
                               int stars, bool alreadyUploaded) {
    if (song == 0) return false; // an unknown one
    const auto [entry, isNew] = mSongs.try_emplace(song);
    entry->second.mSongID = song;
    SongStatus::Result& result = entry->second.mResults[type];
    const bool moreStars = stars > result.mBestStars;
    const bool higherScore = isNew || score > result.mScore;
    if (moreStars) result.mBestStars = stars;
    if (higherScore) {
        if (mUploadedSong == song && mUploadedType == type) CancelUpload();
        result.mScore = score;
        result.mDifficulty = difficulty;
        result.mNumPlayers = numPlayers;
        result.mStars = stars;
        result.mNeedsUpload = !alreadyUploaded;
    }
    const bool inStory = TheStory && TheStory->GetProgress();
    if (inStory) result.mStoryScore = std::max(result.mStoryScore, score);
    return moreStars || higherScore;
}

bool SongStatusMgr::UpdatePartScore(int song, ScoreType type, int score) {
    if (score <= Get(song, type).mStoryScore || song == 0) return false;
    mSongs[song].mSongID = song;
    mSongs[song].mResults[type].mStoryScore = score;
    return true;
}

void SongStatusMgr::Clear() {
    CancelUpload();
    mSongs.clear();
}

void SongStatusMgr::Assign(Songs songs) {
    CancelUpload();
    mSongs = std::move(songs);
}

template <class Best> int SongStatusMgr::SumUp(bool includeDownloads, Best best) const {
    constexpr long long kMost = 2'000'000'000;
    long long total = 0;
    for (const auto& [id, status] : mSongs) {
        const Symbol song = mCatalogue.TryGetShortNameFromSongID(id);
        if (mCatalogue.HasSong(song) && (includeDownloads || !mCatalogue.IsDownload(song)))
            total += best(status);
    }
    return static_cast<int>(std::min(total, kMost));
}

int SongStatusMgr::GetTotalScore(ScoreType type, bool includeDownloads) const {
    return SumUp(includeDownloads, [type](const SongStatus& song) { return song.mResults[type].mScore; });
}

int SongStatusMgr::GetCareerScore(std::initializer_list<ScoreType> types, bool includeDownloads) const {
    return SumUp(includeDownloads, [types](const SongStatus& song) {
        int best = 0;
        for (ScoreType type : types)
            best = std::max({best, song.mResults[type].mScore, song.mResults[type].mStoryScore});
        return best;
    });
}

bool SongStatusMgr::SetSongStatusFlag(Symbol song, SongStatusFlagType flag) {
    const int id = mCatalogue.TryGetSongIDFromShortName(song);
    if (id == 0) return false;
    SongStatus& status = mSongs[id];
    status.mSongID = id;
    const unsigned before = status.mFlags;
    status.mFlags |= flag;
    return status.mFlags != before;
}

bool SongStatusMgr::GetSongStatusFlag(Symbol song, SongStatusFlagType flags) const {
    const SongStatus* status = GetSongStatus(mCatalogue.TryGetSongIDFromShortName(song));
    return status && (status->mFlags & flags);
}

// ---- The leaderboards

static bool IsServiceThere() { return Vessary.State() == VessaryGateway::kLoggedIn; }

void SongStatusMgr::MarkForUpload(int song, ScoreType type) {
    const auto found = mSongs.find(song);
    if (found != mSongs.end()) found->second.mResults[type].mNeedsUpload = true;
}

bool SongStatusMgr::FindNextUpload() {
    for (auto& [id, status] : mSongs) {
        for (int type = 0; type < kNumScoreTypes; ++type) {
            SongStatus::Result& result = status.mResults[type];
            if (!result.mNeedsUpload || mRefused.contains({id, type})) continue;
            if (mCatalogue.TryGetShortNameFromSongID(id).Null()) {
                result.mNeedsUpload = false; // no leaderboard knows the song
                continue;
            }
            mUploadedSong = id;
            mUploadedType = static_cast<ScoreType>(type);
            return true;
        }
    }
    return false;
}

void SongStatusMgr::UpdateLeaderboards() {
    if (mUploading || mUploadedSong != 0) return;
    mRefused.clear();
    Upload();
}

// An answer may come while the call is made, so the next upload starts here and not where one ends.
void SongStatusMgr::Upload() {
    if (mUploading || (TheContentMgr && !TheContentMgr->RefreshDone())) return;
    mUploading = true;
    do {
        if (!FindNextUpload()) break;
        const SongStatus::Result result = Get(mUploadedSong, mUploadedType);
        Vessary.SubmitPlayerScore(mCatalogue.TryGetShortNameFromSongID(mUploadedSong), mUploadedType,
                                  result.mDifficulty, result.mScore, GetTotalScore(mUploadedType, false),
                                  {mUser ? mUser->GetPad() : 0}, result.mNumPlayers, this, false, nullptr);
    } while (mUploadedSong == 0 && IsServiceThere());
    mUploading = false;
}

// What the service refuses is offered again on the next occasion, and holds up no other score.
void SongStatusMgr::OnUploaded(bool success) {
    const auto found = mSongs.find(mUploadedSong);
    if (found != mSongs.end()) found->second.mResults[mUploadedType].mNeedsUpload = !success;
    if (!success) mRefused.insert({mUploadedSong, mUploadedType});
    mUploadedSong = 0;
    if (success || IsServiceThere()) Upload();
}

void SongStatusMgr::CancelUpload() {
    if (mUploadedSong != 0) Vessary.CancelOutstandingCalls(this);
    mUploadedSong = 0;
}

// ---- The record

void SongStatusMgr::Save(BinStream& stream) const {
    SaveEntries(stream, mSongs, kMaxSongs, EntrySize(kVersion),
                [&](const auto& song) { stream << song.first << song.second; });
}

void SongStatusMgr::LoadSongs(BinStream& stream, int version, Songs& songs) {
    LoadEntries(stream, kMaxSongs, EntrySize(version), [&] {
        int id;
        SongStatus status;
        stream >> id;
        status.Load(stream, version);
        if (!stream.Fail()) songs[id] = status;
    });
}
