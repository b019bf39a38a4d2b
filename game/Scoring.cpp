#include "game/Scoring.h"

#include "core/Config.h"
#include "core/Debug.h"
#include "core/MakeString.h"
#include "core/TempoMap.h"
#include "game/GameConfig.h"
#include "game/RovuUserMgr.h"
#include "game/SongDB.h"

#include <algorithm>
#include <bit>
#include <cmath>

Scoring* TheScoring = nullptr;

const DataArray& ScoringBlock(Symbol a, Symbol b, Symbol c) {
    static const DataArrayPtr sNone;
    const DataArray* block = SystemConfig("scoring", a);
    if (block && !b.Null()) block = block->FindArray(b);
    if (block && !c.Null()) block = block->FindArray(c);
    if (block) return *block;
    TheDebug.Notify(MakeString("The configuration lacks scoring %s %s %s", a, b, c));
    return *sNone;
}

float VocalValue(Symbol key, int difficulty) { return ScoringBlock("vocals", key).Float(difficulty + 1); }

StarPowerConfig::StarPowerConfig(const DataArray& config)
    : mRechargeRate(config.FindFloat("recharge_rate")), mStarPhrase(config.FindFloat("star_phrase")),
      mCommonPhrase(config.FindFloat("common_phrase")), mFillBoost(config.FindFloat("fill_boost")),
      mWhammyRate(config.FindFloat("whammy_rate")), mReadyLevel(config.FindFloat("ready_level")),
      mMultiplier(config.FindInt("multiplier")), mCrowdBoost(config.FindFloat("crowd_boost")) {}

Scoring::Scoring() : mStarPower(ScoringBlock("star_power")) {
    const DataArray& errors = ScoringBlock("error_class");
    mGoodMs = errors.FindInt("good");
    mPerfectMs = errors.FindInt("perfect");
    mMultipliers = ReadStreaks(ScoringBlock("streaks", "multipliers"));
    const DataArray& unison = ScoringBlock("unison_phrase");
    mUnisonReward = unison.FindFloat("reward");
    mUnisonPenalty = unison.FindFloat("penalty");
    const DataArray& points = ScoringBlock("points");
    for (int i = 1; i < points.Size(); ++i) {
        const DataArray* entry = points.Array(i);
        const TrackType track = entry ? SymToTrackType(entry->Sym(0)) : kTrackNone;
        if (track < kNumPlayedTracks) mPoints[track] = {entry->FindInt("head"), entry->FindInt("tail")};
    }
    TheScoring = this;
}

Scoring::~Scoring() { TheScoring = nullptr; }

std::vector<Scoring::StreakList> Scoring::ReadStreaks(const DataArray& config) {
    std::vector<StreakList> lists;
    for (int i = 1; i < config.Size(); ++i) {
        const DataArray* entry = config.Array(i);
        if (!entry) continue;
        StreakList& list = lists.emplace_back(StreakList{entry->Sym(0), {}});
        for (int j = 1; j < entry->Size(); ++j)
            if (const DataArray* item = entry->Array(j))
                list.mItems.push_back({item->Int(0), item->Float(1)});
    }
    return lists;
}

// ---- Gems

Scoring::HitType Scoring::ClassifyHit(float errorMs) const {
    if (errorMs <= static_cast<float>(mPerfectMs)) return kPerfect;
    return errorMs <= static_cast<float>(mGoodMs) ? kGood : kPoor;
}

int Scoring::GetHeadPoints(TrackType track) const {
    return track < kNumPlayedTracks ? mPoints[track].mHead : 0;
}

int Scoring::GetTailPoints(TrackType track, int ticks) const {
    if (track >= kNumPlayedTracks) return 0;
    const float beats = static_cast<float>(ticks) / kTicksPerBeat;
    return static_cast<int>(std::round(beats * static_cast<float>(mPoints[track].mTail)));
}

// ---- Streaks

const Scoring::StreakList& Scoring::GetStreakList(Symbol type) const {
    static const StreakList sNone{Symbol(), {}};
    static const Symbol sDefault("default");
    const StreakList* fallback = &sNone;
    for (const StreakList& list : mMultipliers) {
        if (list.mName == type) return list;
        if (list.mName == sDefault) fallback = &list;
    }
    return *fallback;
}

float Scoring::GetStreakData(int streak, Symbol type) const {
    float value = 0;
    for (const StreakItem& item : GetStreakList(type).mItems) {
        if (item.mNotes > streak) break;
        value = item.mValue;
    }
    return value;
}

float Scoring::GetPartialStreakFraction(int streak, Symbol type) const {
    int from = 0;
    for (const StreakItem& item : GetStreakList(type).mItems) {
        if (item.mNotes > streak)
            return static_cast<float>(streak - from) / static_cast<float>(item.mNotes - from);
        from = item.mNotes;
    }
    return 1;
}

int Scoring::GetNotesPerMultiplier(Symbol type) const {
    const auto& items = GetStreakList(type).mItems;
    return items.size() > 1 ? items[1].mNotes : 0;
}

// ---- The crowd

const DataArray& Scoring::GetCrowdConfig(int difficulty, const RovuUser* user) const {
    static const Symbol sDefault("default");
    const DataArray* levels = ScoringBlock("crowd").FindArray(difficulty);
    const DataArray* config = levels ? levels->FindArray(user ? user->GetTrackSym() : sDefault) : nullptr;
    if (levels && !config) config = levels->FindArray(sDefault);
    if (config) return *config;
    static const DataArrayPtr sNone;
    TheDebug.Notify(MakeString("The configuration lacks the crowd of difficulty %d", difficulty));
    return *sNone;
}

float Scoring::GetSoloGemReward() const { return ScoringBlock("solo", "guitar").FindFloat("reward"); }
float Scoring::GetSoloGemPenalty() const { return ScoringBlock("solo", "guitar").FindFloat("penalty"); }

// ---- Stars

int NumInstrsInBitfield(int instruments) {
    return std::popcount(static_cast<unsigned>(instruments) & 0xFFFF);
}

bool MatchInstruments(int instruments, const DataArray* list) {
    if (list->Size() != NumInstrsInBitfield(instruments)) return false;
    return std::all_of(list->begin(), list->end(), [instruments](const DataNode& node) {
        return instruments >> SymToTrackType(node.Sym()) & 1;
    });
}

// Entries are ((drum bass) m1 m2 ...), so a star's multiplier stands at the star's number.
const DataArray* Scoring::GetMultiplierThresholds(int instruments) const {
    const DataArray& thresholds = ScoringBlock("star_ratings", "rovu_thresholds");
    for (int i = 1; i < thresholds.Size(); ++i) {
        const DataArray* entry = thresholds.Array(i);
        if (entry && entry->Array(0) && MatchInstruments(instruments, entry->Array(0))) return entry;
    }
    return nullptr;
}

void Scoring::GetNumStarsFloatStore(int instruments, StarCache& cache) const {
    cache = {};
    cache.mAverageDifficulty = TheGameConfig->GetAverageDifficulty();
    const DataArray* multipliers = GetMultiplierThresholds(instruments);
    if (!multipliers) return;
    const DataArray& bonuses = ScoringBlock("star_ratings", "bonus_thresholds");
    const DataArray* difficulties = ScoringBlock("star_ratings", "difficulty_thresholds").Array(1);
    cache.mCount = std::min(multipliers->Size() - 1, StarCache::kMaxStars);
    for (int star = 1; star <= cache.mCount; ++star) {
        cache.mMultipliers[star] = multipliers->Float(star);
        cache.mBonuses[star] = bonuses.Float(star);
        cache.mDifficulties[star] = difficulties ? difficulties->Int(star - 1) : 0;
    }
}

// From the highest star down. A star that the band's difficulty rules out doesn't exist: it neither counts
// nor bounds the way to it.
float Scoring::GetNumStarsFloatFast(int score, int base, int bonus, bool gated, const StarCache& cache) {
    if (base <= 0 && bonus <= 0) return 0; // there was nothing to play
    float above = 0;
    for (int star = cache.mCount; star > 0; --star) {
        if (gated && cache.mAverageDifficulty < cache.mDifficulties[star]) continue;
        const float threshold = static_cast<float>(base) * cache.mMultipliers[star] +
                                static_cast<float>(bonus) * cache.mBonuses[star];
        const float over = static_cast<float>(score) - threshold;
        if (over >= 0) {
            const float way = above - threshold;
            return static_cast<float>(star) + (above != 0 && way > 0 ? over / way : 0);
        }
        above = threshold;
    }
    return above > 0 ? static_cast<float>(score) / above : 0;
}

float Scoring::GetNumStarsFloat(int score, int instruments, int base, int bonus, bool gated) const {
    StarCache cache;
    GetNumStarsFloatStore(instruments, cache);
    return GetNumStarsFloatFast(score, base, bonus, gated, cache);
}

int Scoring::GetNumStars(int score, int instruments, int base, int bonus) const {
    return static_cast<int>(GetNumStarsFloat(score, instruments, base, bonus, true));
}

int Scoring::GetScoreForStars(int stars, int instruments, int base) const {
    const DataArray* multipliers = GetMultiplierThresholds(instruments);
    if (!multipliers || stars <= 0 || stars >= multipliers->Size()) return 0;
    return static_cast<int>(static_cast<float>(base) * multipliers->Float(stars)) + 1;
}

Symbol Scoring::GetStarRating(int stars) const {
    const DataArray* symbols = ScoringBlock("star_ratings", "symbols").Array(1);
    return symbols && stars > 0 ? symbols->Sym(stars - 1) : Symbol();
}

int GetStarsForScore(int score, const UserGuid& user) {
    const RovuUser* player = TheRovuUserMgr->GetRovuUser(user);
    if (!player) return 0;
    return TheScoring->GetNumStars(score, 1 << player->GetTrackType(), TheSongDB->GetBaseMaxPoints(user),
                                   TheSongDB->GetBaseBonusPoints(user));
}

// ---- Solos

void Scoring::GetSoloAward(int percent, Symbol instrument, int& pointsPerGem, Symbol& award) const {
    const DataArray& awards = ScoringBlock("solo", instrument, "awards");
    for (int i = awards.Size() - 1; i > 0; --i) {
        const DataArray* row = awards.Array(i);
        if (!row || row->Int(0) > percent) continue;
        pointsPerGem = row->Int(1);
        award = row->Sym(2);
        return;
    }
}
