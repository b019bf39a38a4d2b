// Every song on the disc, played by the whole game: perfectly, by nobody, and with a fixed pattern of
// mistakes.
#include "Hands.h"
#include "Stage.h"
#include "Voice.h"

#include "beatmatch/MasterAudio.h"
#include "beatmatch/TimeConversion.h"
#include "core/Config.h"
#include "core/Debug.h"
#include "game/RovuPerformer.h"
#include "game/Scoring.h"
#include "game/SongMgr.h"

#include <gtest/gtest.h>

#include <limits>
#include <list>
#include <map>
#include <optional>

namespace {

constexpr const char* kSongs[] = {"gaslight", "lanterns", "oddsocks", "teacup",
                                  "wireless", "saltrope", "barometer"};

using Case = std::tuple<const char*, Difficulty>;

std::string NameOf(const testing::TestParamInfo<Case>& info) {
    static constexpr const char* kDifficulties[] = {"Easy", "Medium", "Hard", "Expert"};
    return std::string(std::get<0>(info.param)) + kDifficulties[std::get<1>(info.param)];
}

class DiscSong : public testing::TestWithParam<Case> {
protected:
    const char* const mSong = std::get<0>(GetParam());
    const Difficulty mDifficulty = std::get<1>(GetParam());
};
INSTANTIATE_TEST_SUITE_P(Songs, DiscSong,
                         testing::Combine(testing::ValuesIn(kSongs),
                                          testing::Values(kDifficultyEasy, kDifficultyMedium, kDifficultyHard,
                                                          kDifficultyExpert)),
                         NameOf);

// What mashing one lane throughout the free part of the ending pays; a drum kit has one lane for all five.
int CodaPoints(const Player& player) {
    Extent coda;
    if (!player.GetCodaFreestyleExtents(coda)) return 0;
    const float seconds = (TickToMs(coda.end) - TickToMs(coda.start)) / 1000;
    return static_cast<int>(200 * seconds) * (player.GetTrackType() == kTrackDrum ? 5 : 1);
}

// What a perfect performance pays, ending aside. A singer also beats the tambourine, for which the song
// database counts only the bonus.
int Worth(const Player& player) {
    if (player.GetTrackType() != kTrackVocals)
        return player.GetBaseMaxStreakPoints() + player.GetBaseBonusPoints();
    int phrases = 0;
    const VocalNoteList& notes = *TheSongDB->GetVocalNoteList(0);
    for (const VocalPhrase& phrase : notes.Phrases()) phrases += phrase.mSinging;
    const int value = static_cast<int>(VocalValue("phrase_value", player.GetUser()->GetDifficulty()));
    const int tambourine = static_cast<int>(notes.TambourineGems().size()) * 50;
    return value * (1 + 2 + 3 + 4 * (phrases - 3)) + tambourine + player.GetBaseBonusPoints();
}

std::vector<Stage::Part> PartsOf(Symbol song, bool autoplay) {
    StartGame();
    std::vector<Stage::Part> parts;
    for (const char* part : {"guitar", "bass", "drum", "vocals"})
        if (TheSongMgr->SongPartRank(song, part) > 0) parts.push_back({part, autoplay});
    return parts;
}

// Whichever of them play: all stars for what they made of the song, and three for all its notes without a
// single streak.
void ExpectFairStars(const std::vector<Player*>& perfectBand, int allStars) {
    for (unsigned chosen = 1; chosen < 1u << perfectBand.size(); ++chosen) {
        int lineUp = 0, score = 0, base = 0, bonus = 0;
        for (size_t i = 0; i < perfectBand.size(); ++i) {
            if (!(chosen >> i & 1)) continue;
            const Player& player = *perfectBand[i];
            lineUp |= 1 << player.GetTrackType();
            score += player.GetScore();
            base += player.GetBaseMaxPoints();
            bonus += player.GetBaseBonusPoints();
        }
        EXPECT_EQ(TheScoring->GetNumStars(score, lineUp, base, bonus), allStars) << lineUp;
        EXPECT_EQ(TheScoring->GetNumStars(base, lineUp, base, bonus), 3) << lineUp;
    }
}

TEST_P(DiscSong, PaysAPerfectBandWhatTheChartIsWorth) {
    const std::vector<Stage::Part> band = PartsOf(mSong, true);
    String complaints;
    TextStream* const log = TheDebug.SetLog(&complaints);
    Stage stage(mSong, mDifficulty, band);
    stage.Play();
    TheDebug.SetLog(log);
    EXPECT_STREQ(complaints.c_str(), "");
    EXPECT_FALSE(stage.GetGame().GetMainPerformer()->IsLost());
    for (Player* player : stage.GetGame().GetActivePlayers()) {
        SCOPED_TRACE(player->GetUser()->GetTrackSym().Str());
        EXPECT_EQ(player->GetNotesHitFraction(), 1);
        EXPECT_EQ(player->GetCurrentStreak(), player->GetTotalHits());
        constexpr int kLongestWay = 50; // to the highest multiplier; a slow song may be too short on easy
        if (player->GetTotalHits() >= kLongestWay) {
            EXPECT_EQ(player->GetIndividualMultiplier(), player->GetMaxIndividualMultipler());
        }
        const int coda = CodaPoints(*player);
        EXPECT_NEAR(player->GetScore(), Worth(*player) + coda, coda / 5);
    }
    if (mDifficulty >= kDifficultyHard) { // an easy part may be too short for the highest multipliers
        ExpectFairStars(stage.GetGame().GetActivePlayers(), mDifficulty == kDifficultyExpert ? 6 : 5);
    }
}

// When a gem counts as missed: after a moment, but never past halfway to the next one.
float MissedMs(int track, int gem) {
    constexpr float kSlopMs = 100;
    const float ms = TheSongDB->GetGem(track, gem).mMs;
    if (gem + 1 == TheSongDB->GetTotalGems(track)) return ms + kSlopMs;
    return std::min(ms + kSlopMs, (ms + TheSongDB->GetGem(track, gem + 1).mMs) / 2);
}

// When the crowd gives up on a guitar that never sounds. Each gem let pass takes its share of what is left,
// and the song's beginning costs no more than a warning.
float GivesUpMs(const Player& player) {
    const DataArray& rules = TheScoring->GetCrowdConfig(player.GetUser()->GetDifficulty(), player.GetUser());
    const float low = rules.FindArray("range")->Float(1), high = rules.FindArray("range")->Float(2);
    const float lose = rules.FindFloat("lose_level");
    float value = lose + (1 - lose) * rules.FindFloat("initial_display_level");
    for (int i = 0; i < TheSongDB->GetTotalGems(player.GetTrackNum()); ++i) {
        const float ms = MissedMs(player.GetTrackNum(), i);
        const float weight = rules.FindFloat("note_weight") *
                             (TheSongDB->IsInPhrase(kEnergyPhrase, player.GetTrackNum(), i) ? 1.5f : 1);
        value = ((low + (high - low) * value) * (1 - weight) - low) / (high - low);
        if (ms < rules.FindFloat("free_ride") * TheSongDB->GetSongDurationMs())
            value = std::max(value, rules.FindFloat("warning_level"));
        if (value < lose) return ms;
    }
    return -1;
}

TEST_P(DiscSong, IsLostWhenNobodyPlays) {
    if (mDifficulty == kDifficultyEasy) { // where nobody can lose
        Stage stage(mSong, mDifficulty, PartsOf(mSong, false));
        stage.Play();
        EXPECT_FALSE(stage.GetGame().GetMainPerformer()->IsLost());
        EXPECT_EQ(stage.GetGame().GetMainPerformer()->GetScore(), 0);
        return;
    }
    for (const Stage::Part& part : PartsOf(mSong, false)) {
        SCOPED_TRACE(part.mTrack);
        Stage stage(mSong, mDifficulty, {part});
        stage.Play();
        const RovuPerformer& band = *stage.GetGame().GetMainPerformer();
        EXPECT_TRUE(band.IsLost());
        EXPECT_FALSE(stage.GetGame().GetAudio()->GetStream()->IsPlaying());
        EXPECT_EQ(band.GetScore(), 0);
        EXPECT_LT(band.GetPercentComplete(), 60);
        constexpr float kFrameMs = 17;
        const Player& player = *stage.GetGame().GetActivePlayer(0);
        const TrackType type = player.GetTrackType();
        if (type == kTrackGuitar || type == kTrackBass) {
            EXPECT_NEAR(band.PollMs(), GivesUpMs(player), 2 * kFrameMs);
        }
    }
}

// Late, early, missing and extra presses, and an unsure voice, for the first half minute.
std::vector<float> PlayWithMistakes(const char* song, Difficulty difficulty) {
    Stage stage(song, difficulty, PartsOf(song, false));
    stage.mEnergy = true;
    std::list<Hands> band;
    for (const Player* player : stage.GetGame().GetActivePlayers())
        if (player->GetTrackType() != kTrackVocals) band.emplace_back(*player, Skill{130, 0.15f});
    stage.Screen().StartGame();
    stage.PlayTo(0);
    std::optional<Voices> singer;
    if (TheSongDB->GetVocalNoteListCount())
        singer.emplace(
            std::vector<Voices::Voice>{{*TheSongDB->GetVocalNoteList(0), {.mUnsure = 2, .mNoise = 0.1f}}});
    stage.PlayTo(30000, [&] {
        for (Hands& hands : band) hands.Frame(stage.GetGame().GetSongMs());
    });
    std::vector<float> results;
    for (const Player* player : stage.GetGame().GetActivePlayers()) {
        EXPECT_GT(player->GetScore(), 0);
        results.insert(results.end(), {float(player->GetScore()), float(player->GetLongestStreak()),
                                       player->GetCrowdRating(), player->GetEnergy()});
    }
    return results;
}

TEST_P(DiscSong, ChargesTheSameForTheSameMistakes) {
    EXPECT_EQ(PlayWithMistakes(mSong, mDifficulty), PlayWithMistakes(mSong, mDifficulty));
}

// ---- What can be earned with them

// The most that a perfect band brings of each counter that the accomplishments ask for.
using Reach = std::map<std::string, double>;

void Raise(Reach& most, const std::string& counter, double value) {
    most[counter] = std::max(most[counter], value);
}

// What counts in some songs alone: all solos, kicks or notes hit, a streak, and being played by one alone.
void AddOwnCounters(Reach& most, const char* song, const Player& player) {
    const int track = player.GetTrackNum(), type = player.GetTrackType();
    const int gems = type == kTrackVocals ? 0 : TheSongDB->GetTotalGems(track);
    bool solo = false;
    for (int gem = 0; gem < gems; ++gem) solo |= TheSongDB->IsInPhrase(kSoloPhrase, track, gem);
    const std::string part = player.GetUser()->GetTrackSym().Str();
    const std::map<std::string, double> kOwn = {
        {"acc_perfectsolo_easy", type == kTrackGuitar && solo ? 100 : 0},
        {"acc_perfectsolo_hard", type == kTrackGuitar && solo ? 100 : 0},
        {"acc_streak_easy", type == kTrackGuitar ? gems : 0},
        {"acc_kicknotes", type == kTrackDrum ? 100 : 0},
        {"acc_drums_perfect", type == kTrackDrum ? 100 : 0},
        {"acc_bass_perfect", type == kTrackBass ? 100 : 0},
    };
    const DataArray& rules = *SystemConfig("accomplishment_songs");
    for (int i = 1; i < rules.Size(); ++i) {
        if (!rules.Array(i)->Contains(Symbol(song))) continue;
        const std::string rule = rules.Array(i)->Sym(0).Str();
        if (kOwn.contains(rule))
            Raise(most, rule, kOwn.at(rule));
        else
            Raise(most, rule + "_" + part, 1);
    }
}

void AddFills(Reach& most, const Player& drummer) {
    constexpr int kStrokes = 8; // a second
    for (const FillExtent& fill : TheSongDB->GetFillInfo(drummer.GetTrackNum(), 0)->Fills())
        Raise(most, "max_drum_fill", kStrokes * (TickToMs(fill.mEnd) - TickToMs(fill.mStart)) / 1000);
}

// One after the other they make their energy last.
void AddEnergy(Reach& most, int players) {
    const float beats = SystemConfig("scoring", "rovu_energy")->FindFloat("deploy_beats");
    Raise(most, "max_zembric_seconds", BeatToMs(players * beats) / 1000);
    Raise(most, "max_zembric_multiplier",
          SystemConfig("scoring", "bonuses", "multiplier")->Array(1)->Int(players));
    Raise(most, "vocal_career_overdrives", std::numeric_limits<int>::max()); // evening after evening
}

// Two play, one of them nothing at all: even in a slow song the other has the energy to help before all is
// lost.
TEST(DiscSongs, BringEnergyInTimeToSaveABandMate) {
    for (const char* const part : {"guitar", "bass", "drum"}) {
        const char* const silent = part == std::string("guitar") ? "drum" : "guitar";
        Stage stage("lanterns", kDifficultyExpert, {{silent, false}, {part}});
        stage.mEnergy = true;
        stage.Screen().StartGame();
        const Player &failing = *stage.GetGame().GetActivePlayer(0),
                     &helping = *stage.GetGame().GetActivePlayer(1);
        while (!stage.Screen().IsGameOver() && !(failing.Saveable() && helping.CanDeployStarPower()))
            stage.Frame();
        EXPECT_FALSE(stage.Screen().IsGameOver()) << part;
    }
}

TEST(DiscSongs, AreWorthWhatAccomplishmentsAskFor) {
    StartGame();
    Reach most;
    for (const char* song : kSongs) {
        Stage stage(song, kDifficultyExpert, PartsOf(song, true));
        const std::vector<Player*>& band = stage.GetGame().GetActivePlayers();
        int together = 0;
        for (const Player* player : band) {
            const int worth = Worth(*player);
            together += worth;
            Raise(most, "acc_solo_points", worth);
            const bool sings = player->GetTrackType() == kTrackVocals;
            most[std::string(sings ? "vocal" : player->GetUser()->GetTrackSym().Str()) + "_career_score"] +=
                worth;
            AddOwnCounters(most, song, *player);
            if (player->GetTrackType() == kTrackDrum) AddFills(most, *player);
        }
        Raise(most, "max_song_score", together);
        AddEnergy(most, int(band.size()));
    }
    const DataArray& all = *SystemConfig("accomplishments");
    for (int i = 1; i < all.Size(); ++i) {
        const DataArray& each = *all.Array(i);
        constexpr int kCounters = 2;
        if (each.FindInt("accomplishment_type") != kCounters) continue;
        const DataArray& conditions = *each.FindArray("conditions");
        for (int j = 1; j < conditions.Size(); ++j) {
            const DataArray& condition = *conditions.Array(j);
            const int asked = condition.Size() > 1 ? condition.Int(1) : 1;
            EXPECT_GE(most[condition.Sym(0).Str()], asked)
                << each.Sym(0).Str() << ": " << condition.Sym(0).Str();
        }
    }
}

} // namespace
