#include "stage/V6DirectorMembers.h"

#include "char/CharClipGroup.h"
#include "char/CharDriverMidi.h"
#include "char/CollideablePercussion.h"
#include "core/DataUtl.h"
#include "core/MakeString.h"
#include "core/Msg.h"
#include "game/SongDB.h"
#include "render/Part.h"
#include "stage/ChartLips.h"
#include "stage/V6Character.h"
#include "stage/V6Director.h"

#include <algorithm>
#include <cstring>
#include <unordered_map>

namespace {

using Slot = CharLipSyncDriver::OverrideClipSlot;
using Pair = CharLipSyncDriver::OverrideClipPair;

CharLipSyncDriver* Lips(V6Director& self, int member) {
    V6Character* const figure = self.GetCharacter(member);
    return figure ? figure->GetLipSyncDriver() : nullptr;
}

// ---- Properties

struct Family {
    const char *prefix, *suffix; // around the name of the member or the piece
    DataNode (*get)(V6Director& self, int which);
    void (*set)(V6Director& self, int which, const DataNode& value);
    bool singerToo = true;
};

template <Slot At, Pair Which> Family FaceClip(const char* prefix) {
    return {prefix, "",
            [](V6Director& self, int i) {
                const CharLipSyncDriver* const driver = Lips(self, i);
                const CharClip* const clip = driver ? driver->GetOverrideClip(At, Which) : nullptr;
                if (!clip) return DataNode(Symbol());
                const bool adds = driver->GetApplyOverrideAdditively(At, Which);
                return DataNode(Symbol(MakeString(adds ? "ADD_%s" : "BLEND_%s", clip->Name())));
            },
            [](V6Director& self, int i, const DataNode& value) {
                V6Character* const figure = self.GetCharacter(i);
                String clip;
                bool additive;
                CharLipSyncDriver::ParseOverrideClipString(value.ForceSym(), clip, additive);
                if (figure) figure->SetFaceOverrideClip(At, Which, Symbol(clip.c_str()), additive);
            }};
}

template <Slot At> Family FaceWeight(const char* prefix) {
    return {prefix, "",
            [](V6Director& self, int i) {
                const CharLipSyncDriver* const driver = Lips(self, i);
                return DataNode(driver ? driver->GetOverrideClipWeight(At) : 0.0f);
            },
            [](V6Director& self, int i, const DataNode& value) {
                if (CharLipSyncDriver* const driver = Lips(self, i))
                    driver->SetOverrideClipWeight(At, value.Float());
            }};
}

template <Slot At> Family FaceBalance(const char* prefix) {
    return {prefix, "",
            [](V6Director& self, int i) {
                const CharLipSyncDriver* const driver = Lips(self, i);
                return DataNode(driver ? driver->GetOverrideClipBalance(At) : 0.0f);
            },
            [](V6Director& self, int i, const DataNode& value) {
                if (CharLipSyncDriver* const driver = Lips(self, i))
                    driver->SetOverrideClipBalance(At, value.Float());
            }};
}

const Family kMemberFamilies[] = {
    {"hist_clip_", "", [](V6Director&, int) { return DataNode(Symbol()); },
     [](V6Director& self, int i, const DataNode& value) {
         if (V6Character* const figure = self.GetCharacter(i)) figure->SetSongGroup(value.ForceSym().Str());
     }},
    {"body_", "", [](V6Director& self, int i) { return DataNode(self.BodyState(i)); },
     [](V6Director& self, int i, const DataNode& value) { self.SetBodyState(i, value.ForceSym()); }},
    {"attention_", "", [](V6Director& self, int i) { return DataNode(self.Attention(i)); },
     [](V6Director& self, int i, const DataNode& value) { self.SetForceAttention(i, value.ForceSym()); }},
    {"lookat_", "",
     [](V6Director& self, int i) {
         const V6Character* const figure = self.GetCharacter(i);
         return DataNode(figure ? figure->GetHeadLookAtWeight() : 0.0f);
     },
     [](V6Director& self, int i, const DataNode& value) {
         if (V6Character* const figure = self.GetCharacter(i)) figure->SetHeadLookatWeight(value.Float());
     }},
    {"vox_clone_", "_enabled",
     [](V6Director& self, int i) {
         const V6Character* const figure = self.GetCharacter(i);
         return DataNode(figure && figure->CloningLeadVox());
     },
     [](V6Director& self, int i, const DataNode& value) {
         if (V6Character* const figure = self.GetCharacter(i)) figure->SetCloningLeadVox(value.Int() != 0);
     },
     false},
    {"procedural_blink_", "_enabled",
     [](V6Director& self, int i) {
         const CharLipSyncDriver* const driver = Lips(self, i);
         return DataNode(driver && driver->ProceduralBlinkEnabled());
     },
     [](V6Director& self, int i, const DataNode& value) {
         if (CharLipSyncDriver* const driver = Lips(self, i))
             driver->SetProceduralBlinkEnabled(value.Int() != 0);
     }},
    FaceClip<Slot::kOverrideFace, Pair::kOverrideClipA>("face_clip_"),
    FaceClip<Slot::kOverrideFace, Pair::kOverrideClipB>("face_clip_b_"),
    FaceClip<Slot::kOverrideBrow, Pair::kOverrideClipA>("brow_clip_"),
    FaceClip<Slot::kOverrideBrow, Pair::kOverrideClipB>("brow_clip_b_"),
    FaceClip<Slot::kOverrideLid, Pair::kOverrideClipA>("lid_clip_"),
    FaceClip<Slot::kOverrideLid, Pair::kOverrideClipB>("lid_clip_b_"),
    FaceClip<Slot::kOverrideAddFace, Pair::kOverrideClipA>("add_face_clip_"),
    FaceWeight<Slot::kOverrideFace>("face_weight_"),
    FaceWeight<Slot::kOverrideBrow>("brow_weight_"),
    FaceWeight<Slot::kOverrideLid>("lid_weight_"),
    FaceWeight<Slot::kOverrideAddFace>("add_face_weight_"),
    FaceBalance<Slot::kOverrideFace>("face_clip_balance_"),
    FaceBalance<Slot::kOverrideBrow>("brow_clip_balance_"),
    FaceBalance<Slot::kOverrideLid>("lid_clip_balance_"),
};

constexpr const char* kPieces[] = {"crash",         "floortom",  "hihat",    "kick", "left_crash",
                                   "left_floortom", "left_foot", "left_tom", "ride", "right_crash",
                                   "right_foot",    "right_tom", "snare"};

CharDriverMidi* KitDriver(V6Director& self, const char* name) {
    V6Character* const drummer = self.GetCharacter(CharIndex(sCharDrummer));
    return drummer ? drummer->TryFind<CharDriverMidi>(name) : nullptr;
}
CharDriverMidi* KitDriver(V6Director& self, int piece) {
    return KitDriver(self, MakeString("%s.dmidi", kPieces[piece]));
}

const Family kKitFamilies[] = {
    {"", "_weight",
     [](V6Director& self, int i) {
         const CharDriverMidi* const driver = KitDriver(self, i);
         return DataNode(driver ? driver->Weight() : 0.0f);
     },
     [](V6Director& self, int i, const DataNode& value) {
         if (CharDriverMidi* const driver = KitDriver(self, i)) driver->SetWeight(value.Float());
     }},
    {"", "_clip",
     [](V6Director& self, int i) {
         const CharDriverMidi* const driver = KitDriver(self, i);
         const CharClip* const clip = driver ? driver->FirstClip() : nullptr;
         return DataNode(clip ? Symbol(clip->Name()) : Symbol());
     },
     [](V6Director& self, int i, const DataNode& value) {
         CharDriverMidi* const driver = KitDriver(self, i);
         if (driver && !value.ForceSym().Null()) driver->TriggerClip(DataNode(value.ForceSym()), 0, true);
     }},
    {"", "_ignore_triggers",
     [](V6Director& self, int i) {
         const CharDriverMidi* const driver = KitDriver(self, i);
         return DataNode(driver && driver->IgnoresTriggers());
     },
     [](V6Director& self, int i, const DataNode& value) {
         if (CharDriverMidi* const driver = KitDriver(self, i)) driver->IgnoreTriggers(value.Int() != 0);
     }},
};

struct Line {
    const Family* family;
    int which;
};

const std::unordered_map<std::string, Line>& Lines() {
    static const auto sLines = [] {
        std::unordered_map<std::string, Line> lines;
        const auto add = [&](const Family& family, const char* name, int which) {
            lines[std::string(family.prefix) + name + family.suffix] = {&family, which};
        };
        for (const Family& family : kMemberFamilies)
            for (int i = 0; i < kNumBandMembers; ++i)
                if (family.singerToo || i != CharIndex(sCharSinger)) add(family, sCharNames[i], i);
        for (const Family& family : kKitFamilies)
            for (int i = 0; i < std::ssize(kPieces); ++i) add(family, kPieces[i], i);
        return lines;
    }();
    return sLines;
}

// ---- Messages: what an editor offers for them

DataNode ArrayOf(const std::vector<Symbol>& symbols) {
    const DataArrayPtr array;
    for (const Symbol symbol : symbols) array->Append(DataNode(symbol));
    return DataNode(array);
}

const Messages<V6Director> kMemberMessages = {
    {"get_face_overrides",
     [](V6Director& self, Args args) {
         const CharLipSyncDriver* const driver = Lips(self, args.Int(0));
         return driver ? driver->OnGetFaceClipOptions(args.Message(), true) : DataNode(0);
     }},
    {"get_kit_clips",
     [](V6Director& self, Args args) {
         CharDriverMidi* const driver = KitDriver(self, args.Str(0));
         std::vector<Symbol> names;
         for (ObjDirItr<CharClip> clip(driver ? driver->GetClips() : nullptr, false); clip; ++clip)
             names.emplace_back(clip->Name());
         if (names.empty()) names.emplace_back();
         return ArrayOf(names);
     }},
    {"get_song_clips",
     [](V6Director& self, Args args) {
         const V6Character* const figure = self.GetCharacter(args.Int(0));
         CharClipSet* const clips = figure && figure->Driver() ? figure->Driver()->GetClips() : nullptr;
         std::vector<Symbol> names{Symbol()};
         for (ObjDirItr<CharClipGroup> group(clips, false); group; ++group)
             if (std::strncmp(group->Name(), "song_", 5) == 0) names.emplace_back(group->Name());
         std::sort(names.begin() + 1, names.end());
         return ArrayOf(names);
     }},
    {"get_interest_targets",
     [](V6Director& self, Args args) {
         std::vector<Symbol> names{Symbol()};
         if (self.GetCharacter(args.Int(0))) {
             for (const CharInterest* const interest : self.Interests())
                 names.emplace_back(MakeString("FOCUS_%s", interest->Name()));
             for (const auto& [alias, bits] : V6Director::InterestCategories())
                 names.emplace_back(MakeString("FILTER_%s", alias));
             std::sort(names.begin() + 1, names.end());
         }
         names.emplace_back("FILTER_NO_AUTHORED_INTERESTS");
         return ArrayOf(names);
     }},
    {"set_kit_weight",
     [](V6Director& self, Args args) {
         if (CharDriverMidi* const driver = KitDriver(self, args.Str(1))) driver->SetWeight(args.Float(0));
     }},
    {"kill_particles",
     [](V6Director& self) {
         for (ObjDirItr<RndDir> dir(self.CurrentWorld(), false); dir; ++dir) {
             for (ObjDirItr<RndParticleSys> particles(dir, false); particles; ++particles) {
                 particles->mEmitRate = {0, 0};
                 particles->FreeAllParticles();
             }
         }
     }},
};

} // namespace

bool V6DirectorMembers::ScriptFace::Answer(V6Director& self, Args args, Symbol name, DataNode& result) {
    return kMemberMessages.Answer(self, args, name, result);
}

bool V6DirectorMembers::ScriptFace::Sync(V6Director& self, DataNode& value, DataArray* path, int index,
                                         PropOp op) {
    if (index >= path->Size()) return false;
    const auto line = Lines().find(path->ForceSym(index).Str());
    if (line == Lines().end()) return false;
    const auto [family, which] = line->second;
    if (op == kPropGet) value = family->get(self, which);
    if (op == kPropSet) family->set(self, which, value);
    return true;
}

// ---- The members themselves

void V6Director::IterateChars(Args args) {
    std::vector<ObjectId> figures;
    for (int i = 0; i < kNumBandMembers; ++i)
        if (V6Character* const figure = GetCharacter(i)) figures.emplace_back(figure);
    args.ExecuteForEach(0, figures);
}

// The value comes from a song's keys, which may be a download's: it reaches the figure's own handlers, and of
// the figure itself only what is harmless.
void V6Director::SetBodyState(int member, Symbol state) {
    V6Character* const figure = GetCharacter(member);
    if (!figure) return;
    mBodyStates[member] = state;
    constexpr const char* kOrders[] = {"step_in", "step_out", "inst0",   "inst1",   "inst2",
                                       "inst3",   "inst_mic", "hide_on", "hide_off"};
    const bool order = std::any_of(std::begin(kOrders), std::end(kOrders),
                                   [=](const char* known) { return state == known; });
    order ? figure->Offer(Message(state)) : figure->HandleType(Message(state));
}

// ---- What they look at

std::vector<CharInterest*> V6Director::Interests() const {
    std::vector<CharInterest*> interests;
    for (ObjDirItr<CharInterest> interest(mCurWorld, true); interest; ++interest)
        interests.push_back(interest);
    for (int i = 0; i < kNumBandMembers; ++i)
        for (ObjDirItr<CharInterest> interest(GetCharacter(i), true); interest; ++interest)
            interests.push_back(interest);
    return interests;
}

// The macro lists (BIT_name (text alias)) for each macro "name".
std::vector<std::pair<Symbol, int>> V6Director::InterestCategories() {
    std::vector<std::pair<Symbol, int>> categories;
    const DataArray* const macro = DataGetMacro("INTEREST_CATEGORY_BITFIELD");
    for (int i = 0; macro && i < macro->Size(); ++i) {
        if (macro->Node(i).Type() != kDataArray) continue;
        const DataArray* const entry = macro->Node(i).LiteralArray();
        const DataArray* const text = entry->FindArray("text");
        if (text) categories.emplace_back(text->ForceSym(1), DataBitMask(entry->Node(0)));
    }
    return categories;
}

void V6Director::GiveInterests() {
    for (int i = 0; i < kNumBandMembers; ++i) {
        V6Character* const figure = GetCharacter(i);
        if (!figure) continue;
        ObjPtrList<CharInterest> interests(nullptr);
        for (CharInterest* const interest : Interests()) interests.push_back(interest);
        figure->SetInterestObjects(interests, mCurWorld);
    }
}

// Where a song's show has no lips, they come from its chart. Who has nothing to sing is silent, and can still
// make faces.
void V6Director::GiveLips() {
    constexpr const char* kVoices[kNumBandMembers] = {"high.lipsync", "lead.lipsync", "low.lipsync"};
    constexpr int kParts[kNumBandMembers] = {1, 0, 2}; // of the chart
    const bool hasLips = mSongAnim && std::ranges::any_of(kVoices, [&](const char* voice) {
                             return mSongAnim->Dir()->TryFind<CharLipSync>(voice);
                         });
    for (int i = 0; i < kNumBandMembers; ++i) {
        V6Character* const figure = GetCharacter(i);
        CharLipSyncDriver* const driver = figure ? figure->GetLipSyncDriver() : nullptr;
        if (!driver) continue;
        auto* track = hasLips ? mSongAnim->Dir()->TryFind<CharLipSync>(kVoices[i]) : nullptr;
        const VocalNoteList* const sung =
            !hasLips && TheSongDB ? TheSongDB->GetVocalNoteList(kParts[i]) : nullptr;
        if (sung && !sung->Notes().empty()) {
            track = &mChartLips[i];
            SpellLips(sung->Notes(), *track);
        }
        if (!track) track = figure->TryFind<CharLipSync>("silent.lipsync");
        driver->SetLipSync(track);
    }
}

// The drummer's sticks meet the pieces of the kit that she has been given.
void V6Director::ConnectDrumKit() {
    V6Character* const drummer = GetCharacter(CharIndex(sCharDrummer));
    Character* const kit = drummer ? drummer->Instrument() : nullptr;
    auto* const sticks = drummer ? drummer->TryFind<CollideablePercussion>("drum_kit.colper") : nullptr;
    auto* const pieces = kit ? kit->TryFind<CollideableSet>("drum_kit.colset") : nullptr;
    if (!sticks || !pieces || sticks->Instruments() == pieces) return;
    sticks->SetInstruments(pieces);
    for (CollideableSet::CollisionEntry& piece : pieces->Entries()) piece.FixupBone();
    drummer->SortPolls();
}

// The band stays when the song that held a piece back is over.
void V6Director::FreeDrumKit() {
    for (int piece = 0; piece < std::ssize(kPieces); ++piece) {
        CharDriverMidi* const driver = KitDriver(*this, piece);
        if (!driver) continue;
        driver->SetWeight(1);
        driver->IgnoreTriggers(false);
    }
}

void V6Director::SetForceAttention(int member, Symbol value) {
    if (mVenue == "blank") return;
    mAttention[member] = value;
    V6Character* const figure = GetCharacter(member);
    if (!figure) return;
    constexpr int kPriority = 2;
    const std::string text = value.Str();
    if (text.empty()) {
        figure->SetFocusInterest(nullptr, kPriority);
        figure->ClearInterestFilterFlags();
    } else if (text == "FILTER_NO_AUTHORED_INTERESTS") {
        figure->SetInterestFilterFlags(0);
    } else if (text.starts_with("FILTER_")) {
        for (const auto& [alias, bits] : InterestCategories())
            if (text.substr(7) == alias.Str() && bits > 0)
                figure->SetInterestFilterFlags(bits | sCharInterestFilter[member]);
    } else {
        const std::string name = text.starts_with("FOCUS_") ? text.substr(6) : text;
        const std::vector<CharInterest*> interests = Interests();
        const auto found =
            std::find_if(interests.begin(), interests.end(),
                         [&](const CharInterest* interest) { return name == interest->Name(); });
        if (found != interests.end()) figure->SetFocusInterest(*found, kPriority);
    }
}
