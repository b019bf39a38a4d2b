#include "net/screens/PartChoices.h"

#include "game/GameHost.h"
#include "game/GameMode.h"
#include "game/RovuUserMgr.h"
#include "game/SongMgr.h"
#include "synth/Synth.h"

#include <algorithm>

const Messages<PartChoices> PartChoices::kMessages = {
    {"parts", &PartChoices::Parts},
    {"difficulties", &PartChoices::Difficulties},
    {"styles", &PartChoices::Styles},
    {"switch_style", &PartChoices::SwitchStyle},
    {"lacks_microphone", &PartChoices::LacksMicrophone},
};
const Properties<PartChoices> PartChoices::kProperties;

static DataNode ToArray(const std::vector<Symbol>& names) {
    const DataArrayPtr array;
    for (const Symbol name : names) array->Append(DataNode(name));
    return DataNode(array);
}

static std::vector<RovuUser*> OthersOf(const RovuUser* user) {
    std::vector<RovuUser*> others = TheRovuUserMgr->GetParticipatingRovuUsers();
    std::erase(others, user);
    return others;
}

// ---- Parts

static bool MayPlay(const RovuUser& user, TrackType part) {
    if (TrackTypeToControllerType(part) != user.GetControllerType()) return false;
    if (!TheSongMgr->PartPlaysInSong(TheSetlist->Song(), TrackTypeToSym(part))) return false;
    const bool duel = TheGameMode->InMode("h2h");
    return std::ranges::all_of(OthersOf(&user), [duel, part](const RovuUser* other) {
        const TrackType theirs = other->GetTrackType();
        return duel ? theirs == part || theirs == kTrackNone : theirs != part;
    });
}

DataNode PartChoices::Parts(RovuUser* user) const {
    std::vector<Symbol> parts;
    for (const TrackType part : {kTrackGuitar, kTrackBass, kTrackDrum, kTrackVocals})
        if (user && MayPlay(*user, part)) parts.push_back(TrackTypeToSym(part));
    return ToArray(parts);
}

DataNode PartChoices::Difficulties(RovuUser*) const {
    std::vector<Symbol> difficulties;
    for (int i = 0; i < kNumDifficulties; ++i)
        difficulties.push_back(DifficultyToSym(static_cast<Difficulty>(i)));
    return ToArray(difficulties);
}

bool PartChoices::LacksMicrophone(RovuUser* user) const {
    if (!user || !user->IsLocal() || user->GetTrackType() != kTrackVocals) return false;
    return TheSynth->NumConnectedMics() <= TheRovuUserMgr->CountLocalSingers(user->GetSlot());
}

// ---- Ways to play

namespace {

constexpr int kSoftVoice = 6; // of the steps of the volume: half as loud

// Its row is named as it is set now, and choosing it sets the next.
struct Style {
    std::vector<const char*> mNames;
    bool (*mIsOffered)(const RovuUser&);
    int (*mGet)(const RovuUser&); // the name's index
    void (*mSet)(RovuUser&, int index);

    Symbol NameFor(const RovuUser& user) const { return mNames[size_t(mGet(user))]; }
};

bool Sings(const RovuUser& user) { return user.GetTrackType() == kTrackVocals; }

const Style kStyles[] = {
    {{"right_hand", "left_hand"},
     [](const RovuUser& user) { return !Sings(user); },
     [](const RovuUser& user) { return int(user.GetGameplayOptions()->GetLefty()); },
     [](RovuUser& user, int lefty) { user.GetGameplayOptions()->SetLefty(lefty != 0); }},
    {{"moving_words", "still_words"},
     Sings,
     [](const RovuUser& user) { return int(user.GetGameplayOptions()->GetVocalStyle() == kVocalStatic); },
     [](RovuUser& user, int still) {
         user.GetGameplayOptions()->SetVocalStyle(still ? kVocalStatic : kVocalScrolling);
     }},
    {{"one_voice", "harmonies"},
     [](const RovuUser& user) {
         return Sings(user) && TheGameMode->Has("allow_vocal_harmony") &&
                TheSongMgr->HasVocalHarmony(TheSetlist->Song());
     },
     [](const RovuUser& user) { return int(user.GetPreferredScoreType() == kScoreHarmony); },
     [](RovuUser& user, int harmony) { user.SetPreferredScoreType(harmony ? kScoreHarmony : kScoreVocals); }},
    {{"voice_aloud", "voice_soft", "voice_silent"}, // over the speakers, which a microphone may hear again
     Sings,
     [](const RovuUser& user) {
         const int volume = user.GetGameplayOptions()->GetVocalVolume();
         return volume > kSoftVoice ? 0 : volume > 0 ? 1 : 2;
     },
     [](RovuUser& user, int index) {
         const int volumes[] = {TheProfiles->GetSliderStepCount() - 1, kSoftVoice, 0};
         user.GetGameplayOptions()->SetVocalVolume(volumes[index]);
     }},
};

} // namespace

DataNode PartChoices::Styles(RovuUser* user) const {
    std::vector<Symbol> rows = {"style_done"};
    for (const Style& style : kStyles)
        if (user && style.mIsOffered(*user)) rows.push_back(style.NameFor(*user));
    return ToArray(rows);
}

Symbol PartChoices::SwitchStyle(RovuUser* user, Symbol row) const {
    for (const Style& style : kStyles) {
        if (!user || style.NameFor(*user) != row) continue;
        style.mSet(*user, (style.mGet(*user) + 1) % int(style.mNames.size()));
        return style.NameFor(*user);
    }
    return row;
}
