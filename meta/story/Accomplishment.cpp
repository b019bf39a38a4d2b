#include "meta/story/Accomplishment.h"

#include "core/DataArray.h"
#include "core/Debug.h"
#include "core/MakeString.h"
#include "game/SongMgr.h"
#include "meta/profile/Profile.h"
#include "meta/shell/V6Label.h"
#include "meta/story/Story.h"

#include <algorithm>
#include <climits>

// ---- What all have

Accomplishment::Accomplishment(const DataArray* definition, int index)
    : mName(definition->Sym(0)), mDisplayOverride(ReadSymbols(definition, "display_override")),
      mIndex(index) {
    definition->FindData("reveal_prereq", mRevealPrereq);
    definition->FindData("show_best_after_earn", mShowBestAfterEarn);
}

std::vector<Accomplishment::Condition> Accomplishment::ReadConditions(const DataArray* definition,
                                                                      const char* key, int absentValue) {
    std::vector<Condition> conditions;
    const DataArray* const list = definition->FindArray(Symbol(key));
    for (int i = 1; list && i < list->Size(); ++i) {
        const DataArray* const pair = list->Array(i);
        conditions.push_back({pair->Sym(0), pair->Size() > 1 ? pair->Int(1) : absentValue});
    }
    return conditions;
}

std::vector<Symbol> Accomplishment::ReadSymbols(const DataArray* definition, const char* key) {
    std::vector<Symbol> symbols;
    const DataArray* const list = definition->FindArray(Symbol(key));
    for (int i = 1; list && i < list->Size(); ++i) symbols.push_back(list->Sym(i));
    return symbols;
}

Symbol Accomplishment::GetDescription() const { return MakeString("%s_desc", mName); }
Symbol Accomplishment::GetHowToDescription() const { return MakeString("%s_howto", mName); }

std::vector<Symbol> Accomplishment::GetIncrementalSymbols(const Profile* profile) const {
    return profile && !profile->HasAccomplishment(mName) ? mDisplayOverride : std::vector<Symbol>();
}

// Songs by their titles, anything else by its text
void Accomplishment::UpdateIncrementalEntryName(UILabel* label, Symbol entry) const {
    auto* const named = dynamic_cast<V6Label*>(label);
    if (named && TheSongMgr->HasSong(entry))
        named->SetSongName(entry);
    else
        label->SetTextToken(entry);
}

namespace {

// ---- Those that go through a list, every entry of which must be done, or any

class AccomplishmentList : public Accomplishment {
public:
    using Accomplishment::Accomplishment;

    bool IsFulfilled(const Profile& profile) const override {
        const int done = CountDone(profile);
        return mAnyWillDo ? done > 0 : done == std::ssize(mEntries);
    }
    bool InqProgressValues(const Profile* profile, int& current, int& total) const override {
        total = mAnyWillDo ? 1 : static_cast<int>(mEntries.size());
        current = profile && total > 1 ? CountDone(*profile) : 0;
        return total > 1;
    }
    std::vector<Symbol> GetIncrementalSymbols(const Profile*) const override { return mEntries; }
    bool IsSymbolEntryFulfilled(const Profile* profile, Symbol entry) const override {
        return profile && IsDone(*profile, entry);
    }

protected:
    virtual bool IsDone(const Profile& profile, Symbol entry) const = 0;

    std::vector<Symbol> mEntries;
    bool mAnyWillDo = false;

private:
    int CountDone(const Profile& profile) const {
        return static_cast<int>(std::count_if(mEntries.begin(), mEntries.end(),
                                              [&](Symbol entry) { return IsDone(profile, entry); }));
    }
};

// (chapters all_challenges) (conditions (complete)): with "complete_any" one chapter is enough.
class AccomplishmentChapterListConditional : public AccomplishmentList {
public:
    AccomplishmentChapterListConditional(const DataArray* definition, int index)
        : AccomplishmentList(definition, index) {
        for (const Condition& condition : ReadConditions(definition, "conditions", 0)) {
            mAnyWillDo |= condition.mKey == "complete_any";
            mCountsCompleted |= condition.mKey == "complete_any" || condition.mKey == "complete";
        }
        for (Symbol chapter : ReadSymbols(definition, "chapters")) AddChapters(chapter);
    }

private:
    void AddChapters(Symbol name) {
        const bool challenges = name == "all_challenges";
        if (!challenges && name != "all_chapters") return mEntries.push_back(name);
        for (const auto& chapter : TheStory->GetChapterData())
            if (chapter->IsChallenge() == challenges) mEntries.push_back(chapter->ChapterName());
    }
    // The profile counts the chapters that any of its bands has completed.
    bool IsDone(const Profile& profile, Symbol chapter) const override {
        return mCountsCompleted && profile.GetAccomplishmentProgress().GetProgress(chapter) > 0;
    }

    bool mCountsCompleted = false;
};

// (songs gaslight) (conditions_all (stars 5) (difficulty 3)): with "conditions" any of them will do. All must
// hold for the same kind of score.
class AccomplishmentSongListConditional : public AccomplishmentList {
public:
    AccomplishmentSongListConditional(const DataArray* definition, int index)
        : AccomplishmentList(definition, index), mNeedsAll(!definition->FindArray("conditions")),
          mConditions(ReadConditions(definition, mNeedsAll ? "conditions_all" : "conditions", 0)) {
        mEntries = ReadSymbols(definition, "songs");
    }

private:
    bool IsDone(const Profile& profile, Symbol song) const override {
        for (int type = 0; type < kNumScoreTypes; ++type)
            if (CheckConditionsForSong(profile.GetSongStatusMgr(), song, static_cast<ScoreType>(type)))
                return true;
        return false;
    }
    bool CheckConditionsForSong(const SongStatusMgr& results, Symbol song, ScoreType type) const {
        const auto holds = [&](const Condition& condition) { return Holds(condition, results, song, type); };
        return mNeedsAll ? std::all_of(mConditions.begin(), mConditions.end(), holds)
                         : std::any_of(mConditions.begin(), mConditions.end(), holds);
    }
    static bool Holds(const Condition& condition, const SongStatusMgr& results, Symbol song, ScoreType type) {
        const auto [key, value] = condition;
        const int id = TheSongMgr->TryGetSongIDFromShortName(song);
        if (key == "flag") return results.GetSongStatusFlag(song, static_cast<SongStatusFlagType>(value));
        if (key == "stars") { // a challenge has those of all its songs
            const int songs = TheStory->GetNumSongsInChapterChallenge(song);
            return results.GetBestStars(id, type) >= value * std::max(songs, 1);
        }
        if (key == "complete_song") return results.GetScore(id, type) > 0;
        if (key == "difficulty") return results.GetDifficulty(id, type) >= value;
        if (key == "players") return results.GetNumPlayers(id, type) >= value;
        return key == "instrument" && type == value;
    }

    bool mNeedsAll;
    std::vector<Condition> mConditions;
};

// (entries lesson_energy) (conditions (complete_lesson)), or beats with (complete_beat 3): the level
class AccomplishmentTrainerListConditional : public AccomplishmentList {
public:
    AccomplishmentTrainerListConditional(const DataArray* definition, int index)
        : AccomplishmentList(definition, index), mConditions(ReadConditions(definition, "conditions", 0)) {
        mEntries = ReadSymbols(definition, "entries");
    }

private:
    bool IsDone(const Profile& profile, Symbol entry) const override {
        return std::any_of(mConditions.begin(), mConditions.end(), [&](const Condition& condition) {
            return (condition.mKey == "complete_lesson" && profile.IsLessonComplete(entry)) ||
                   (condition.mKey == "complete_beat" && profile.IsBeatComplete(entry, condition.mValue));
        });
    }

    std::vector<Condition> mConditions;
};

// ---- (conditions (max_song_score 200000)): counters that must add up

class AccomplishmentPlayerConditional : public Accomplishment {
public:
    AccomplishmentPlayerConditional(const DataArray* definition, int index)
        : Accomplishment(definition, index), mConditions(ReadConditions(definition, "conditions", 1)) {}

    bool IsFulfilled(const Profile& profile) const override {
        int current, total;
        InqProgressValues(&profile, current, total);
        return current >= total;
    }
    bool InqProgressValues(const Profile* profile, int& current, int& total) const override {
        long long reached = 0, needed = 0;
        for (const auto& [key, value] : mConditions) {
            needed += value;
            if (profile) reached += GetConditionProgress(*profile, key);
        }
        current = static_cast<int>(std::min<long long>(reached, INT_MAX));
        total = static_cast<int>(std::min<long long>(needed, INT_MAX));
        return true;
    }
    std::vector<Symbol> GetIncrementalSymbols(const Profile* profile) const override {
        std::vector<Symbol> symbols = Accomplishment::GetIncrementalSymbols(profile);
        if (symbols.empty())
            for (const Condition& condition : mConditions) symbols.push_back(condition.mKey);
        return symbols;
    }
    bool IsSymbolEntryFulfilled(const Profile* profile, Symbol entry) const override {
        return profile &&
               std::any_of(mConditions.begin(), mConditions.end(), [&](const Condition& condition) {
                   return condition.mKey == entry &&
                          GetConditionProgress(*profile, entry) >= condition.mValue;
               });
    }

private:
    static int GetConditionProgress(const Profile& profile, Symbol key) {
        static constexpr std::pair<const char*, ScoreType> kCareers[] = {
            {"drum_career_score", kScoreDrum},
            {"bass_career_score", kScoreBass},
            {"guitar_career_score", kScoreGuitar}};
        const SongStatusMgr& results = profile.GetSongStatusMgr();
        for (const auto& [name, type] : kCareers)
            if (key == name) return results.GetCareerScore({type}, true);
        if (key == "vocal_career_score") return results.GetCareerScore({kScoreVocals, kScoreHarmony}, true);
        return profile.GetAccomplishmentProgress().GetProgress(key);
    }

    std::vector<Condition> mConditions;
};

template <class Kind> std::unique_ptr<Accomplishment> Make(const DataArray* definition, int index) {
    return std::make_unique<Kind>(definition, index);
}

} // namespace

// Kinds 0 and 3 are awarded by rules of their own (meta/story/TitleAccomplishments.h), and by the story.
std::unique_ptr<Accomplishment> Accomplishment::Create(const DataArray* definition, int index) {
    static constexpr std::unique_ptr<Accomplishment> (*kKinds[])(const DataArray*, int) = {
        Make<Accomplishment>,
        Make<AccomplishmentSongListConditional>,
        Make<AccomplishmentPlayerConditional>,
        Make<Accomplishment>,
        Make<AccomplishmentTrainerListConditional>,
        Make<AccomplishmentChapterListConditional>,
    };
    int kind = -1;
    definition->FindData("accomplishment_type", kind);
    if (kind >= 0 && kind < std::ssize(kKinds)) return kKinds[kind](definition, index);
    TheDebug.Notify(MakeString("The accomplishment \"%s\" is of no kind", definition->Sym(0)));
    return nullptr;
}
