#include "meta/shell/ContextChecker.h"

#include "core/DataFunc.h"
#include "core/Dir.h"
#include "core/MakeString.h"
#include "core/Rand.h"
#include "game/Game.h"
#include "game/GameConfig.h"
#include "game/GameMode.h"
#include "game/RovuPerformer.h"
#include "game/RovuUserMgr.h"
#include "game/SongMgr.h"
#include "meta/shell/KeyNames.h"
#include "meta/songselect/MetaPerformer.h"

#include <algorithm>
#include <cstdio>
#include <set>
#include <string>
#include <vector>

namespace {

constexpr int kUsualWeight = 10;

std::set<Symbol> gUsedContexts; // whatever was picked or shown, as long as the program runs
Rand gContextRand(0);
int gContextWeight = kUsualWeight; // of the entry that is looked at

// ---- Conditions: a tag and its arguments

Symbol CurrentSong() {
    const MetaPerformer& set = *MetaPerformer::Current();
    return set.IsSetComplete() ? set.GetCompletedSong() : set.Song();
}

// Whether the test holds for one of the symbols behind the tag.
template <class Test> bool AnyListed(const DataArray& condition, Test test) {
    for (int i = 1; i < condition.Size(); ++i)
        if (test(condition.ForceSym(i))) return true;
    return false;
}

bool IsListed(const DataArray& condition, Symbol value) {
    return AnyListed(condition, [=](Symbol each) { return each == value; });
}

template <class Test> bool TestRestarts(Test test) {
    const RovuPerformer* const performer = TheGame ? TheGame->GetMainPerformer() : nullptr;
    return performer && test(performer->GetNumRestarts());
}

bool Holds(const DataArray* condition);

bool AllHold(const DataArray& conditions, int first) {
    for (int i = first; i < conditions.Size(); ++i)
        if (!Holds(conditions.Array(i))) return false;
    return true;
}

bool AnyHolds(const DataArray& conditions) {
    for (int i = 1; i < conditions.Size(); ++i)
        if (Holds(conditions.Array(i))) return true;
    return false;
}

bool HasModeProperty(const DataArray& condition) {
    const DataNode* const value = TheGameMode->TryProperty(condition.ForceSym(1));
    return value && *value == condition.Value(2);
}

// Whoever plays strings on a controller without a strum bar strikes them by the frets alone.
bool SomebodyStrums() {
    const auto* const names = ObjectDir::sMainDir->TryFind<KeyNames>("key_names");
    return names && std::ranges::any_of(TheRovuUserMgr->GetLocalParticipants(), [=](LocalRovuUser* user) {
               const bool strings =
                   user->GetTrackType() == kTrackGuitar || user->GetTrackType() == kTrackBass;
               return strings && names->Keys(user, "strum")->Size() > 0;
           });
}

struct Condition {
    const char* mTag;
    bool (*mHolds)(const DataArray&);
};
// "city" and "unlocked" are not among them: an entry that asks for those is never picked.
constexpr Condition kConditions[] = {
    {"and", [](const DataArray& c) { return AllHold(c, 1); }},
    {"or", AnyHolds},
    {"not", [](const DataArray& c) { return !Holds(c.Array(1)); }},
    {"mode_property", HasModeProperty},
    {"diff",
     [](const DataArray& c) {
         return AnyListed(
             c, [](Symbol each) { return SymToDifficulty(each) == TheGameConfig->GetAverageDifficulty(); });
     }},
    {"instrument",
     [](const DataArray& c) {
         return AnyListed(c, [](Symbol each) { return TheGameConfig->IsInstrumentUsed(each); });
     }},
    {"strums", [](const DataArray& c) { return (c.Int(1) != 0) == SomebodyStrums(); }},
    {"song", [](const DataArray& c) { return IsListed(c, CurrentSong()); }},
    {"last_song",
     [](const DataArray& c) { return IsListed(c, MetaPerformer::Current()->GetCompletedSong()); }},
    {"venue", [](const DataArray& c) { return IsListed(c, MetaPerformer::Current()->GetVenue()); }},
    {"weight",
     [](const DataArray& c) {
         gContextWeight = c.Int(1);
         return true;
     }},
    {"song_specific", [](const DataArray&) { return true; }},
    {"num_restarts",
     [](const DataArray& c) { return TestRestarts([&](int count) { return count == c.Int(1); }); }},
    {"num_restarts_greater",
     [](const DataArray& c) { return TestRestarts([&](int count) { return count > c.Int(1); }); }},
    {"num_restarts_not",
     [](const DataArray& c) { return TestRestarts([&](int count) { return count != c.Int(1); }); }},
    {"singer",
     [](const DataArray& c) {
         return AnyListed(c, [](Symbol each) { return TheSongMgr->IsSinger(CurrentSong(), each); });
     }},
    {"songtype",
     [](const DataArray& c) {
         return AnyListed(c, [](Symbol each) { return TheSongMgr->IsSongType(CurrentSong(), each); });
     }},
    {"new_qm_console",
     [](const DataArray& c) {
         return (c.Int(1) != 0) == TheSongMgr->UsesNewQuillmereConsole(CurrentSong());
     }},
};

bool Holds(const DataArray* condition) {
    if (!condition) return false;
    const Symbol tag = condition->ForceSym(0);
    const auto found =
        std::ranges::find_if(kConditions, [=](const Condition& each) { return tag == each.mTag; });
    return found != std::end(kConditions) && found->mHolds(*condition);
}

// ---- Candidates

struct WeightedEntry {
    int mWeight; // of this one and all before it
    Symbol mItem;
};

class Candidates {
public:
    explicit Candidates(bool skipUsed) : mSkipUsed(skipUsed) {}

    void Add(Symbol item, int weight) {
        if (!mSkipUsed || !gUsedContexts.contains(item)) mEntries.push_back({Total() + weight, item});
    }
    int Total() const { return mEntries.empty() ? 0 : mEntries.back().mWeight; }
    int Count() const { return static_cast<int>(mEntries.size()); }
    Symbol Pick() const {
        if (mEntries.empty()) return {};
        return std::ranges::upper_bound(mEntries, gContextRand.Int(0, Total()), {}, &WeightedEntry::mWeight)
            ->mItem;
    }

private:
    bool mSkipUsed;
    std::vector<WeightedEntry> mEntries;
};

// The recordings that an entry stands for; none for an ordinary entry, whose own name counts.
const DataArray* SongSpecific(const DataArray& entry) { return entry.FindArray("song_specific"); }

void AddSongSpecific(const DataArray& recordings, int weight, Candidates& candidates) {
    const Symbol category = recordings.ForceSym(1);
    const MetaPerformer& set = *MetaPerformer::Current();
    const Symbol song = recordings.ForceSym(2) == "last_song" ? set.GetCompletedSong() : set.Song();
    const int count = TheSongMgr->GetNumSoundCategoryEntries(song, category);
    for (int i = 0; i < count; ++i)
        candidates.Add(GenerateSymbolForSongSpecificEntry(song, category, i), std::max(weight / count, 1));
}

Candidates InqMatchedEntries(const DataArray* context, bool skipUsed) {
    Candidates candidates(skipUsed);
    for (int i = 1; context && i < context->Size(); ++i) {
        const DataArray* const entry = context->Array(i);
        gContextWeight = kUsualWeight;
        if (!entry || !AllHold(*entry, 1) || gContextWeight < 1) continue;
        if (const DataArray* const recordings = SongSpecific(*entry))
            AddSongSpecific(*recordings, gContextWeight, candidates);
        else
            candidates.Add(entry->ForceSym(0), gContextWeight);
    }
    return candidates;
}

} // namespace

// ---- Picking

Symbol RandomContextSensitiveItem(const DataArray* context) {
    Symbol item = InqMatchedEntries(context, true).Pick();
    if (item.Null()) item = InqMatchedEntries(context, false).Pick();
    if (!item.Null()) HandleContextUsed(item);
    return item;
}

int GetNumRandomContextSensitiveItemChoices(const DataArray* context) {
    return InqMatchedEntries(context, false).Count();
}

Symbol ContextSensitiveItem(const DataArray* context, int index) {
    const DataArray* const entry = context ? context->Array(index + 1) : nullptr;
    return entry && !SongSpecific(*entry) ? entry->ForceSym(0) : Symbol();
}

void HandleContextUsed(Symbol item) { gUsedContexts.insert(item); }

// ---- A song's own recordings

Symbol GenerateSymbolForSongSpecificEntry(Symbol song, Symbol category, int index) {
    return MakeString("ctx|%s|%s|%i", song.Str(), category.Str(), index);
}

std::optional<SongSpecificEntry> GetSongSpecificEntry(Symbol item) {
    std::vector<std::string> parts{""};
    for (const char* c = item.Str(); *c; ++c) {
        if (*c == '|')
            parts.emplace_back();
        else
            parts.back() += *c;
    }
    if (parts.size() != 4) return {};
    return SongSpecificEntry{parts[1].c_str(), parts[2].c_str(), std::atoi(parts[3].c_str())};
}

// ---- For scripts

static DataNode PickFor(DataArray* command) {
    return DataNode(RandomContextSensitiveItem(command->Array(1)));
}

void ContextCheckerInit() {
    gContextRand.Seed(RandomInt());
    DataRegisterFunc("random_context", PickFor);
    DataRegisterFunc("random_context_allow_failure", PickFor);
    DataRegisterFunc("random_context_count", [](DataArray* command) {
        const DataArray* const context = command->Array(1);
        return DataNode(context ? std::max(context->Size() - 1, 0) : 0);
    });
    DataRegisterFunc("seed_random_context", [](DataArray* command) {
        gContextRand.Seed(command->Int(1));
        return DataNode(1);
    });
    DataRegisterFunc("handle_context_used", [](DataArray* command) {
        HandleContextUsed(command->ForceSym(1));
        return DataNode(1);
    });
}
