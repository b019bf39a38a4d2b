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

// Its row is named as it is set now, and choosing it sets the other.
struct Style {
    const char *mOff, *mOn;
    bool (*mIsOffered)(const RovuUser&);
    bool (*mIsOn)(const RovuUser&);
    void (*mSet)(RovuUser&, bool on);

    Symbol NameFor(const RovuUser& user) const { return mIsOn(user) ? mOn : mOff; }
};

bool Sings(const RovuUser& user) { return user.GetTrackType() == kTrackVocals; }

constexpr Style kStyles[] = {
    {"right_hand", "left_hand", [](const RovuUser& user) { return !Sings(user); },
     [](const RovuUser& user) { return user.GetGameplayOptions()->GetLefty(); },
     [](RovuUser& user, bool on) { user.GetGameplayOptions()->SetLefty(on); }},
    {"moving_words", "still_words", Sings,
     [](const RovuUser& user) { return user.GetGameplayOptions()->GetVocalStyle() == kVocalStatic; },
     [](RovuUser& user, bool on) {
         user.GetGameplayOptions()->SetVocalStyle(on ? kVocalStatic : kVocalScrolling);
     }},
    {"one_voice", "harmonies",
     [](const RovuUser& user) { return Sings(user) && TheSongMgr->HasVocalHarmony(TheSetlist->Song()); },
     [](const RovuUser& user) { return user.GetPreferredScoreType() == kScoreHarmony; },
     [](RovuUser& user, bool on) { user.SetPreferredScoreType(on ? kScoreHarmony : kScoreVocals); }},
    {"voice_aloud", "voice_silent", Sings, // over the speakers, which a microphone nearby may hear again
     [](const RovuUser& user) { return user.GetGameplayOptions()->GetVocalVolume() == 0; },
     [](RovuUser& user, bool on) {
         user.GetGameplayOptions()->SetVocalVolume(on ? 0 : TheProfiles->GetSliderStepCount() - 1);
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
        style.mSet(*user, !style.mIsOn(*user));
        return style.NameFor(*user);
    }
    return row;
}
