#include "tests/flow/Survey.h"

#include "beatmatch/MasterAudio.h"
#include "core/DirLoader.h"
#include "core/MemMgr.h"
#include "core/Msg.h"
#include "core/PropNames.h"
#include "game/Game.h"
#include "game/Player.h"
#include "game/RovuPerformer.h"
#include "game/RovuUser.h"
#include "game/Ruza.h"
#include "render/Anim.h"
#include "render/Draw.h"
#include "render/Mat.h"
#include "synth/Stream.h"
#include "tests/flow/Values.h"
#include "ui/UI.h"
#include "ui/UIScreen.h"
#include "world/Spotlight.h"

#include <gtest/gtest.h>

#include <fnmatch.h>

#include <algorithm>
#include <cmath>
#include <sstream>
#include <unordered_map>
#include <unordered_set>

namespace {

// Texts with a number each
class Texts {
public:
    int NumberOf(const std::string& text) {
        const auto [found, added] = mNumbers.try_emplace(text, static_cast<int>(mTexts.size()));
        if (added) mTexts.push_back(&found->first);
        return found->second;
    }
    const std::string& operator[](std::size_t number) const { return *mTexts[number]; }
    std::size_t Count() const { return mTexts.size(); }

private:
    std::unordered_map<std::string, int> mNumbers;
    std::vector<const std::string*> mTexts;
};
Texts sProperties, sTexts;

// What is drawn has this property, too; there are no others of what is hidden.
constexpr char kSeen[] = ".seen";

// Not what has to be run first.
bool IsValue(const DataNode& node) {
    return node.Type() == kDataInt || node.Type() == kDataFloat || node.Type() == kDataSymbol ||
           node.Type() == kDataString || node.Type() == kDataArray;
}

} // namespace

// ---- Taking one

class Surveyor {
public:
    Survey Take() {
        for (ObjDirItr<UIPanel> panel(ObjectDir::sMainDir, true); panel; ++panel)
            if (panel->GetState() == UIPanel::kUp && panel->Showing() && panel->LoadedDir())
                See(*panel->LoadedDir());
        VisitInside(*ObjectDir::sMainDir, "");
        if (TheGame) NoteGame();
        return std::move(mSurvey);
    }

private:
    // ---- What is seen

    void See(RndDrawable& drawable) {
        const auto* const lamp = dynamic_cast<Spotlight*>(&drawable);
        if (!drawable.Showing() || (lamp && lamp->GetIntensity() == 0)) return;
        if (!mSeen.insert(&drawable).second) return;
        std::list<RndDrawable*> children;
        drawable.ListDrawChildren(children);
        for (RndDrawable* const child : children)
            if (child) See(*child);
        if (!children.empty()) return; // whose materials theirs are
        std::list<RndMat*> mats;
        drawable.Mats(mats, false);
        mSeen.insert(mats.begin(), mats.end());
    }

    bool IsHidden(const Yrn::Object& object) const {
        const bool isForTheEye =
            dynamic_cast<const RndDrawable*>(&object) || dynamic_cast<const RndMat*>(&object);
        return isForTheEye && !mSeen.contains(&object);
    }

    // ---- Objects

    // Other screens and their panels begin anew when they are entered.
    static bool IsDown(Yrn::Object& object) {
        const auto* const panel = dynamic_cast<UIPanel*>(&object);
        return (panel && panel->GetState() != UIPanel::kUp) ||
               (dynamic_cast<UIScreen*>(&object) && &object != TheUI->CurrentScreen());
    }

    void Visit(Yrn::Object& object, const std::string& name) {
        if (!mVisited.insert(&object).second || IsDown(object)) return;
        const bool isHidden = IsHidden(object);
        if (dynamic_cast<RndDrawable*>(&object)) Set(name + kSeen, isHidden ? 0 : 1);
        if (!isHidden) Note(object, DataArrayPtr(), name);
        NoteTypeProperties(object, name);
        if (auto* const dir = dynamic_cast<ObjectDir*>(&object)) VisitInside(*dir, name + "/");
        if (auto* const panel = dynamic_cast<UIPanel*>(&object); panel && panel->LoadedDir())
            Visit(*panel->LoadedDir(), name + ":");
    }

    void VisitInside(ObjectDir& dir, const std::string& prefix) {
        for (const ObjectId& id : dir.ObjectIds(true))
            if (Yrn::Object* const object = id.Get()) Visit(*object, prefix + object->Name());
    }

    // ---- Properties

    void Note(Yrn::Object& object, const DataArrayPtr& path, const std::string& name) {
        constexpr int kDeepest = 6;  // for trees, whose nodes hold nodes
        constexpr int kLongest = 64; // longer lists are the curves of films and animations
        if (path->Size() > kDeepest) return;
        const std::vector<Symbol> parts = PropertyNames(object, *path);
        for (const Symbol part : parts)
            if (part != "frame" || !dynamic_cast<RndAnimatable*>(&object))
                Note(object, Longer(*path, part), name + "." + part.Str());
        if (!parts.empty() || path->Size() == 0) return;
        const int size = object.PropertySize(path);
        for (int i = 0; i < std::min(size, kLongest); ++i)
            Note(object, Longer(*path, i), name + "." + std::to_string(i));
        const DataNode* const found = object.TryProperty(path);
        if (!found) return;
        const DataNode value = *found;
        Set(name, value);
        Yrn::Object* const other = value.Type() == kDataObject ? value.LiteralObj() : nullptr;
        const auto* const dir = dynamic_cast<ObjectDir*>(other);
        if (other && (!other->Dir() || (dir && dir->TopLevel()))) Visit(*other, name + ":");
    }

    // Those that the object's type declares: entries with a value, where others have a script.
    void NoteTypeProperties(Yrn::Object& object, const std::string& name) {
        const DataArray* const type = object.TypeDef();
        for (int i = 1; type && i < type->Size(); ++i) {
            const DataArray* const entry = type->Type(i) == kDataArray ? type->LiteralArray(i) : nullptr;
            if (!entry || entry->Size() != 2 || entry->Type(0) != kDataSymbol || !IsValue(entry->Node(1)))
                continue;
            if (const DataNode* const value = object.TryProperty(entry->LiteralSym(0)))
                Set(name + "." + entry->LiteralStr(0), *value);
        }
    }

    // Players and mixer answer messages in place of properties.
    void NoteGame() {
        Ask(*TheGame, "game");
        for (int band = 0; band < TheGame->NumBands(); ++band) {
            Ruza& ruza = *TheGame->GetRovu(band);
            const std::string name = "band " + std::to_string(band);
            Ask(ruza, name);
            Ask(*ruza.MainPerformer(), name + " performer");
            for (Player* const player : ruza.GetActivePlayers())
                Ask(*player, name + " " + player->GetUser()->GetTrackSym().Str());
        }
        for (const char* const effects : {"guitar", "bass", "mic"}) {
            const std::string file = std::string("sfx/") + effects + "_fx.tolv";
            auto* const loader =
                dynamic_cast<DirLoader*>(TheLoadMgr.GetLoader(FilePath(file.c_str()), false));
            if (loader && loader->GetDir()) Visit(*loader->GetDir(), file);
        }
        Stream* const stream = TheGame->GetAudio()->GetStream();
        for (int i = 0; stream && i < stream->GetNumChanParams(); ++i) {
            const std::string name = "channel " + std::to_string(i);
            Set(name + ".volume", stream->ChannelFaders(i).GetVal());
            Set(name + ".offset", stream->GetSlipOffset(i));
        }
    }

    // Each answers what concerns it.
    void Ask(Yrn::Object& object, const std::string& name) {
        std::istringstream questions(R"(
            is_paused music_speed contest_score get_multiplier_active multiplier max_multiplier
            longest_multiplier_ms longest_streak percent_complete progress_ms score accumulated_score
            total_stars num_stars notes_hit current_notes_hit_fraction notes_hit_fraction current_streak
            longest_song_streak notes_per_streak crowd_rating_active crowd_rating display_crowd_rating
            was_never_bad stats_finalized failed_deploy deploy_count saved_count fill_hit_count
            strummed_down strummed_up solo_percentage perfect_solo_with_solo_buttons
            get_double_harmony_hit get_double_harmony_total get_triple_harmony_hit
            get_triple_harmony_total rovu_energy can_deploy is_deploying has_won_coda enabled_state
            enable_time disconnected_at_start get_times_failed in_freestyle_section auto_play
            are_fills_forced percent_hit get_hit_percentage get_vocal_part_bias)");
        for (std::string question; questions >> question;) {
            const DataNode answer = object.Offer(Message(question.c_str()));
            if (answer.Type() != kDataUnhandled) Set(name + "." + question, answer);
        }
    }

    void Set(const std::string& property, const DataNode& value) {
        const std::size_t number = sProperties.NumberOf(property);
        if (number >= mSurvey.mValues.size()) mSurvey.mValues.resize(number + 1);
        Survey::Value& kept = mSurvey.mValues[number];
        if (value.Type() == kDataInt || value.Type() == kDataFloat) {
            kept.mKind = Survey::Value::kNumber;
            kept.mNumber = value.LiteralFloat();
            kept.mIsWhole = value.Type() == kDataInt;
        } else {
            kept.mKind = Survey::Value::kText;
            kept.mText = sTexts.NumberOf(TextOf(value));
        }
    }

    Survey mSurvey;
    std::unordered_set<const Yrn::Object*> mVisited, mSeen;
};

Survey Survey::Take() {
    constexpr int kOutsideOfTheGame = -1;
    const MemHeapScope memory(kOutsideOfTheGame);
    return Surveyor().Take();
}

// ---- Comparing

std::string Survey::Value::Text() const {
    if (mKind == kNothing) return "nothing";
    return mKind == kText ? sTexts[mText] : std::to_string(mNumber);
}

// What is computed anew from other numbers may differ a little.
bool Survey::IsAmong(const Value& value, const std::vector<Value>& others) {
    float least = 1e30f, most = -1e30f;
    for (const Value& other : others) {
        if (other.mKind != value.mKind) continue;
        if (value.mKind == Value::kNothing || (value.mKind == Value::kText && value.mText == other.mText))
            return true;
        if (value.mKind == Value::kText) continue;
        least = std::min(least, other.mNumber);
        most = std::max(most, other.mNumber);
    }
    if (value.mKind != Value::kNumber) return false;
    const float tolerance = value.mIsWhole ? 0 : 5e-3f * (1 + std::abs(value.mNumber));
    return value.mNumber >= least - tolerance && value.mNumber <= most + tolerance;
}

std::vector<Survey::Difference> Survey::DifferencesFrom(const std::vector<Survey>& first) const {
    std::vector<Difference> differences;
    std::vector<Value> before(first.size());
    for (std::size_t i = 0; i < sProperties.Count(); ++i) {
        std::ranges::transform(first, before.begin(), [=](const Survey& survey) { return survey.Get(i); });
        const bool isHidden = Get(i).mKind == Value::kNothing || before.back().mKind == Value::kNothing;
        if (!IsAmong(Get(i), before) && (!isHidden || sProperties[i].ends_with(kSeen)))
            differences.push_back({sProperties[i], before[before.size() / 2].Text(), Get(i).Text()});
    }
    return differences;
}

// ---- What may differ

// As patterns of "object.property": in the whole song, or until a moment of it.
constexpr struct {
    const char *mPattern, *mReason;
    float mUntilMs = 2 * Comparison::kNoSong;
} kMayDiffer[] = {
    {"*.stats_finalized", "it counts for players of other machines alone, and once the song has ended"},
    {"*/sparks.part.*_color_*", "each burst sets them"},
    {"*/sparks.ml.trans", "each burst sets it"},
    {"*_?-eye.mesh.*", "eyes wander by chance, from where they have looked"},
    {"*_?-*lid.mesh.*", "lids follow the eyes"},
    {"*.retract_trig", "it is looked up when it is first needed"},
    {"*/crash_halo.mat.alpha", "it pulses from the first fill on, and is seen in fills alone"},
    {"*/crowd_meter/out.mat.alpha", "the alarm flashes by the clock, also while the song pauses"},
    {"*CrowdFader.level", "it falls silent before the song begins", 0},
    {"channel *.volume", "as the crowd's fader", 0},
    {"sfx/*_fx.tolv/*", "as the crowd's fader", 0},
    {"main/synth.guide_pitch_fader:.level", "whoever gives a singer the notes sets it for the song"},
    {"*_panel.row", "a menu keeps its row"},
    {"training_panel:/note.lbl.text_token", "it is about the selected row"},
    {"*.turn_ends", "a time"},
    {"loading_screen.until", "a time"},
    {"*/tip.lbl.text_token", "there is another tip each time"},
    {"main/background_panel:*", "the town goes on living"},
    {"*.auto_play", "who plays by himself begins with the song", 0},
    {"*/scroller.trans.*", "nothing hangs on it before the song", 0},
    {"*/rails.mat.alpha", "the beat pulses on from the song before; the first time it begins with the notes",
     0},
    {"*/energy_halo.mat.alpha", "as the rails", 0},
    {"*/now_bar.mat.alpha", "as the rails", 0},
    {"*/crowd.mesh.local_xfm.z", "as the rails", 0},
    {"*/venue.cam.local_xfm.*", "a hand holds it; which shot it is must be the same", 0},
    {"*.spot.sphere.*", "bounds that are fitted again may be a little wider"},
};

static bool MayDiffer(const std::string& property, float songMs) {
    return std::ranges::any_of(kMayDiffer, [&](const auto& each) {
        return songMs < each.mUntilMs && fnmatch(each.mPattern, property.c_str(), 0) == 0;
    });
}

void Comparison::ExpectAsNew(const std::vector<Survey>& first, const std::string& when, float songMs) {
    for (const auto& [property, before, now] : Survey::Take().DifferencesFrom(first))
        if (!MayDiffer(property, songMs) && mReported.insert(property).second)
            ADD_FAILURE() << when << ", " << property << " is " << now << ", the first time " << before;
}
