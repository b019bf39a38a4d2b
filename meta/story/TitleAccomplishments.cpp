#include "meta/story/TitleAccomplishments.h"

#include "core/Config.h"
#include "core/DataArray.h"
#include "core/MakeString.h"
#include "game/GameMode.h"
#include "game/Player.h"
#include "game/RovuPerformer.h"
#include "game/RovuUser.h"
#include "game/Ruza.h"
#include "game/SongMgr.h"
#include "meta/profile/ProfileMgr.h"
#include "meta/songselect/MetaPerformer.h"
#include "meta/story/AccomplishmentManager.h"
#include "meta/story/Story.h"
#include "meta/story/StoryProgress.h"

#include <algorithm>
#include <chrono>

namespace {

// ---- What a part in a song was worth

int BestSolo(const Player& player) { return player.GetStats().mSoloPercentage; }
int LongestStreak(const Player& player) { return player.GetLongestStreakInCurrentSong(); }
int KickPercentage(const Player& player) { return player.GetKickPercentage(); }
int HitPercentage(const Player& player) {
    return static_cast<int>(player.GetStats().mNotesHitFraction * 100);
}

// Counters that keep the best value of one song, or of several.
constexpr struct {
    const char* mCounter;
    TrackType mTrack;
    Difficulty mLowest;
    int (*mValue)(const Player&);
} kSongRules[] = {
    {"acc_perfectsolo_easy", kTrackGuitar, kDifficultyHard, BestSolo},
    {"acc_perfectsolo_hard", kTrackGuitar, kDifficultyExpert, BestSolo},
    {"acc_streak_easy", kTrackGuitar, kDifficultyEasy, LongestStreak},
    {"acc_kicknotes", kTrackDrum, kDifficultyExpert, KickPercentage},
    {"acc_bass_perfect", kTrackBass, kDifficultyMedium, HitPercentage},
    {"acc_drums_perfect", kTrackDrum, kDifficultyEasy, HitPercentage},
};

// For songs to be played alone on every instrument: each has a counter, "acc_alone_easy_guitar" and so on.
constexpr const char* kAloneRules[] = {"acc_alone_easy", "acc_alone_hard"};

bool IsAbout(const char* rule, Symbol song) {
    const DataArray* const songs = SystemConfig("accomplishment_songs", rule);
    return songs && songs->Contains(song);
}

} // namespace

void TitleAccomplishments::UpdateAccomplishmentProgress(Symbol song, LocalRovuUser* user) {
    Profile* const profile = TheProfileMgr.GetSaveData(user, true);
    const Player* const player = user->GetPlayer();
    if (!profile || !player) return;
    AccomplishmentProgress& progress = profile->AccessAccomplishmentProgress();
    const TrackType track = user->GetTrackType();
    const bool alone = player->GetRovu()->GetActivePlayers().size() == 1;

    if (alone) progress.ImproveProgress("acc_solo_points", player->GetScore());
    if (track == kTrackDrum) progress.ImproveProgress("max_drum_fill", player->GetStats().mBestFillHitCount);
    // The last song of a challenge has been counted by itself.
    if (track == kTrackVocals && !TheStory->FindChapter(song))
        progress.AddProgress("vocal_career_overdrives", player->GetStats().mDeployCount);

    // Who takes turns has played half of the notes, and all of a streak.
    const auto counts = [](int (*value)(const Player&)) {
        return value == LongestStreak || !TheGameMode->Has("separate_parts");
    };
    for (const auto& rule : kSongRules)
        if (track == rule.mTrack && user->GetDifficulty() >= rule.mLowest && counts(rule.mValue) &&
            IsAbout(rule.mCounter, song))
            progress.ImproveProgress(rule.mCounter, rule.mValue(*player));
    for (const char* rule : kAloneRules)
        if (alone && player->GetNumStars() >= 3 && IsAbout(rule, song))
            progress.ImproveProgress(MakeString("%s_%s", rule, TrackTypeToSym(track)), 1);
}

// ---- Earned at once

static bool EndsSet(const MetaPerformer& set) { return set.IsSetComplete() || set.IsLastSong(); }

static bool VisitsAllTowns(const MetaPerformer& set) {
    constexpr const char* kTowns[] = {"brackwane", "ellisport", "saltmarrowfen"};
    return std::all_of(std::begin(kTowns), std::end(kTowns), [&set](const char* town) {
        for (int i = 0; i < set.NumSongs(); ++i)
            if (TheSongMgr->Venue(set.GetSong(i)) == town) return true;
        return false;
    });
}

void TitleAccomplishments::CheckForUniqueAccomplishments(Symbol, LocalRovuUser* user) {
    const Player* const player = user->GetPlayer();
    if (!player || !TheProfileMgr.GetSaveData(user, true)) return;
    const TrackType track = user->GetTrackType();
    const RovuPerformer* const band = player->GetRovu()->MainPerformer();
    const int stars = band ? band->GetNumStars() : player->GetNumStars();
    const MetaPerformer& set = *MetaPerformer::Current();
    constexpr int kLongSet = 20;

    const std::pair<const char*, bool> kEarned[] = {
        {"acc_leftdrums", track != kTrackVocals && player->GetStats().mNotesHitFraction >= 0.5f &&
                              !player->HitNoteWhileRighty()},
        {"acc_anythingexpert", user->GetDifficulty() == kDifficultyExpert && stars >= 3},
        {"acc_eyesbleed", EndsSet(set) && set.NumSongs() >= kLongSet && set.IsPossibleToFail()},
        {"acc_setlistvenues", EndsSet(set) && VisitsAllTowns(set)},
        {"acc_doubleharmony", track == kTrackVocals && player->GetHitAllDoubleHarmonies()},
        {"acc_tripleharmony", track == kTrackVocals && player->GetHitAllTripleHarmonies()},
    };
    for (const auto& [name, earned] : kEarned)
        if (earned) TheAccomplishmentMgr.EarnAccomplishment(user, name);
}

// ---- The story

void TitleAccomplishments::UpdateChapterAccomplishmentProgress(Symbol chapter, LocalRovuUser* user) {
    if (Profile* const profile = TheProfileMgr.GetSaveData(user, true))
        profile->AccessAccomplishmentProgress().ImproveProgress(chapter, 1);
}

static std::chrono::sys_seconds TimeOf(const DateTime& date) {
    using namespace std::chrono;
    const year_month_day day(year(date.Year()), month(date.mMonth + 1u), std::chrono::day(date.mDay));
    return sys_days(day) + hours(date.mHour) + minutes(date.mMin) + seconds(date.mSec);
}

bool TitleAccomplishments::IsWithinHalfADay(const DateTime& from, const DateTime& to) {
    const auto elapsed = TimeOf(to) - TimeOf(from);
    return elapsed >= std::chrono::seconds(0) && elapsed <= std::chrono::hours(12);
}

void TitleAccomplishments::CheckForStoryCompletedAccomplishments(StoryProgress& progress) {
    DateTime now;
    GetDateAndTime(now);
    if (IsWithinHalfADay(progress.GetCreationDate(), now) && progress.StoryHasEnoughPlayers(4, false))
        progress.EarnStoryAccomplishment(kHalfDay);
}
