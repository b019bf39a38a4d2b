// Every song on the disc, played by the whole game: perfectly, by nobody, and with a fixed pattern of
// mistakes.
#include "Hands.h"
#include "Stage.h"
#include "Voice.h"

#include "beatmatch/MasterAudio.h"
#include "beatmatch/TimeConversion.h"
#include "core/Debug.h"
#include "game/RovuPerformer.h"
#include "game/Scoring.h"
#include "game/SongMgr.h"

#include <gtest/gtest.h>

#include <list>
#include <optional>

namespace {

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
                         testing::Combine(testing::Values("gaslight", "lanterns", "oddsocks", "teacup",
                                                          "wireless", "saltrope", "barometer"),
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

} // namespace
