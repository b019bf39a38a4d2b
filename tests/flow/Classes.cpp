// Every class that scenes and scripts can make: what its properties are told is what they answer, what its
// record holds and what a copy takes.
#include "char/CharPollable.h"
#include "core/Dir.h"
#include "core/MemStream.h"
#include "core/Msg.h"
#include "core/PropNames.h"
#include "core/Slip.h"
#include "core/Str.h"
#include "render/Anim.h"
#include "render/Draw.h"
#include "render/Env.h"
#include "render/Poll.h"
#include "render/Rnd.h"
#include "tests/flow/Session.h"
#include "tests/flow/Values.h"

#include <gtest/gtest.h>

#include <fnmatch.h>

#include <algorithm>
#include <cmath>
#include <map>
#include <sstream>

namespace {

// ---- Exceptions, as patterns of "Class.property"

using Patterns = std::map<std::string, bool>; // and whether anything matched

Patterns AllOf(const char* text) {
    std::istringstream words(text);
    Patterns patterns;
    for (std::string word; words >> word;) patterns[word] = false;
    return patterns;
}

// Follows from something else, or takes only what is really there: a file, an object of a name, an outfit.
Patterns kFixed = AllOf(R"(
    *.path_name *.proxy_file *.subdirs.0 *.inline_proxy *.inline_subdir
    Tex.bpp Tex.height Tex.num_mips Tex.type Tex.width Mesh.exclude_from_self_shadow Mesh.num_faces
    MeshDeform.num_verts SynthSample.loop* SynthSample.sample_rate MidiParser.index UITrigger.anims.0.rate
    CharBoneDir.merge_character CharClipGroup.clips CharDriver*.clips Char*Servo*.meshes
    CharClipSamples.beat_align CharClipSamples.*compression CharClipSamples.default_loop CharClipSamples.dirty
    CharClipSamples.full.* CharClipSamples.one.* CharClipSamples.num_frames CharClipSamples.*size
    CharClipSamples.sync_to_song_time
    CharIKMidi.cur_spot CharLipSync.duration CharLipSync.frames CharLipSync.visemes
    *Character.driver CompositeCharacter.skin_color_index OutfitLoader.categories.0.*
    *CamShot.duration *CamShot.keyframe*.subpart_name *CamShot.draw_with_full_depth_pass RovuCamShot.next_shots
    LightPreset.keyframes.0.*_entries V6Character.face_* V6WaypointConfiguration.objects.0.trans
    V6Director.cur_shot V6Director.postproc V6Director.jumbotron_shot V6Director.lighting_preset*
    *TrackDir.parent *TrackDir.slots.0 *TrackPanelDir.showing H2HTrackPanelDir.track_*_net *Label.icon *Button.icon
)");

// What an object is just doing, or shows while somebody works on it: neither stored nor copied.
Patterns kOfTheMoment = AllOf(R"(
    *.polls.0 BackgroundDir.*view* BackgroundDir.shot_to_snap *CamShot.path_frame *CamShot.enabled
    CalibrationPanel.* HelpBarPanel.overflow_active *Panel.line MoviePanel.show_menu PreloadPanel.preload_ok
    Char*.bones.0.* CharServoBone.move_self CharServoBone.regulate CharLookAt.show_range
    CharBoneDir.bake_out_facing CharBoneDir.filter_* CharIK*.sweet_spot* *Character.force_*
    V6Character.cloning_lead_vox V6Character.*group* V6Character.hide_instrument V6CrowdAudio.*
    V6Director.* V6WaypointConfiguration.*_* V6WaypointConfiguration.trigger
    LightPreset.hue OutfitLoader.merge_back_obj Spotlight.sphere.* VideoScreen.override_tex
    LoadingPanelDir.echo_msgs WorldDir.echo_msgs WorldCrowd.lod MidiInstrument.fine_tune MidiParser.*
    EndingBonusDir.score GemTrackDir.kick_pass_counter GemTrackDir.track_pitch RovuCrowdMeterDir.*
    RovuStarMeterDir.using_star_power StreakMeterDir.show_rovu_mult TrackWidget*.max_meshes
    *TrackPanelDir.configuration *TrackPanelDir.test_* H2HTrackPanelDir.instrument H2HTrackPanelDir.vocal_game
    VocalTrackDir.feedback_* VocalTrackDir.hidden_part_alpha VocalTrackDir.pitch_display_margin
)");

// Set anew by who uses the object, or looked up by name elsewhere than beside it.
Patterns kNotStored = AllOf(R"(
    FxSendWah.beat_frac FxSendWah.frequency CharDriver*.beat_scale CharDriverMidi.minimum_blend_width
    CharLipSyncDriver.loop CharLipSyncDriver.song_* CharHair.strands.0.show_* CharHair.strands.0.points.0.collides.0
    *TrackDir.disabled GemTrackDir.gem_track_index GemTrackDir.num_tracks GemTrackDir.surface_texture
    VocalTrackDir.is_top V6SongPref.media_dir UIProxy.sphere.* WorldCrowd.sphere.* LoadingPanelDir.edit_char
    Char*.*_clip CharFaceServo.blink_clip_* LoadingPanelDir.clip_set CollideableMidiOverride.*.char_clip
    EventAnim.*.event *Trigger.proxy_calls.0.event
    CharClipSamples.*.frames.0
)");

// A copy owns what its original borrows, and leaves to the original what stands in its files.
Patterns kNotCopied = AllOf(R"(
    Spotlight.color_owner Mesh.geom_owner Mesh.mutable TransAnim.keys_owner Char*.weight Char*.weight_owner
    *Character.bounding.* *CamShot.keyframe*.parent_first_frame LayerDir.layers.0.* GemTrackDir.rotater
    UILabelDir.*_font UILabelDir.*_anim UILabelDir.text_obj UIPicture.tex_file WorldInstance.instance_file
)");

// These stop reading where a record doesn't fit what is there.
Patterns kHalfRead = AllOf(R"(
    CharClipSamples OutfitLoader
)");

bool Matches(Patterns& patterns, const std::string& name) {
    bool any = false;
    for (auto& [pattern, used] : patterns) {
        if (fnmatch(pattern.c_str(), name.c_str(), 0) != 0) continue;
        used = any = true;
    }
    return any;
}

void ExpectAllUsed(const Patterns& patterns) {
    for (const auto& [pattern, used] : patterns) EXPECT_TRUE(used) << pattern << " needs no exception";
}

// ---- Values

// Angles go through matrices, so numbers come back a little changed.
bool IsSame(const DataNode& a, const DataNode& b) {
    if (a.Type() != kDataFloat || b.Type() != kDataFloat) return TextOf(a) == TextOf(b);
    return std::abs(a.LiteralFloat() - b.LiteralFloat()) <= 1e-3f * (1 + std::abs(a.LiteralFloat()));
}

// Several, for what takes a certain range alone.
std::vector<DataNode> OthersThan(const DataNode& value) {
    const int number = value.LiteralInt();
    const float size = value.LiteralFloat();
    switch (value.Type()) {
    case kDataInt:
        return number == 0 ? std::vector<DataNode>{1, 2} : std::vector<DataNode>{number - 1, 0, number + 1};
    case kDataFloat:
        return {size + 0.25f, size / 2};
    case kDataSymbol:
        return {Symbol("another")};
    case kDataString:
        return {"another"};
    default:
        return {};
    }
}

// ---- Properties

DataNode Read(Yrn::Object& object, DataArray* path) {
    const DataNode* const value = object.TryProperty(path);
    return value ? *value : DataNode("nothing");
}

// Changes all properties of an object, and whatever its structures and lists hold.
class Changer {
public:
    // `others` are what properties that name an object may name.
    Changer(Yrn::Object& object, std::vector<Yrn::Object*>& others) : mObject(object), mOthers(others) {
        Change(DataArrayPtr());
    }
    const std::vector<DataArrayPtr>& Changed() const { return mChanged; }

    std::string NameOf(const DataArray& path) const {
        std::string name = mObject.ClassName().Str();
        for (const DataNode& node : path) name += "." + TextOf(node);
        return name;
    }

private:
    void Change(const DataArrayPtr& path) {
        constexpr int kDeepest = 6; // for trees, whose nodes hold nodes
        if (path->Size() > kDeepest) return;
        const std::vector<Symbol> parts = PropertyNames(mObject, *path);
        for (Symbol part : parts) Change(Longer(*path, part));
        if (!parts.empty() || path->Size() == 0 || Read(mObject, path).Type() == kDataArray) return;
        mObject.InsertProperty(Longer(*path, 0), 0); // which does nothing to what is no list
        if (mObject.PropertySize(path) > 0) return Change(Longer(*path, 0));
        if (TakesAnother(path))
            mChanged.push_back(path);
        else
            EXPECT_TRUE(Matches(kFixed, NameOf(*path)))
                << NameOf(*path) << " stays " << TextOf(Read(mObject, path));
    }

    bool TakesAnother(const DataArrayPtr& path) {
        const auto takes = [&](const DataNode& value) {
            mObject.SetProperty(path, value);
            return IsSame(Read(mObject, path), value);
        };
        const DataNode before = Read(mObject, path);
        if (before.Type() != kDataObject) {
            const std::vector<DataNode> values = OthersThan(before);
            return std::any_of(values.begin(), values.end(), takes);
        }
        const auto taken = std::find_if(mOthers.begin(), mOthers.end(), takes);
        if (taken == mOthers.end()) return false;
        std::rotate(mOthers.begin(), taken, taken + 1); // the next one will often want the same
        return true;
    }

    Yrn::Object& mObject;
    std::vector<Yrn::Object*>& mOthers;
    std::vector<DataArrayPtr> mChanged;
};

// A directory stands by itself, as in its own file; anything else stands in the scene.
Yrn::Object* Make(Symbol className, const char* name, ObjectDir& scene) {
    Yrn::Object* const object = Yrn::Object::NewObject(className);
    auto* const dir = dynamic_cast<ObjectDir*>(object);
    object->SetName(name, dir ? dir : &scene);
    return object;
}

// What a directory's record names is looked up in itself.
void AddNamesakes(ObjectDir& dir, Yrn::Object& like, const std::vector<DataArrayPtr>& paths) {
    for (const DataArrayPtr& path : paths) {
        const DataNode value = Read(like, path);
        Yrn::Object* const named = value.Type() == kDataObject ? value.LiteralObj() : nullptr;
        if (named && named != &like && !dir.FindObject(named->Name()))
            Yrn::Object::NewObject(named->ClassName())->SetName(named->Name(), &dir);
    }
}

// Puts an entry that names nothing into every list, and into the lists that it holds itself.
void AddEmptyEntries(Yrn::Object& object, const DataArrayPtr& path) {
    constexpr int kDeepest = 6;
    if (path->Size() > kDeepest) return;
    const std::vector<Symbol> parts = PropertyNames(object, *path);
    for (Symbol part : parts) AddEmptyEntries(object, Longer(*path, part));
    if (!parts.empty() || path->Size() == 0) return;
    object.InsertProperty(Longer(*path, 0), 0);
    if (object.PropertySize(path) > 0) AddEmptyEntries(object, Longer(*path, 0));
}

void Play(RndAnimatable& anim) {
    std::list<RndAnimatable*> children;
    anim.ListAnimChildren(children);
    anim.StartAnim();
    anim.SetFrame(anim.StartFrame(), 1);
    anim.SetFrame(anim.EndFrame() + 1, 0.5f);
    anim.SetKey(1);
    anim.EndAnim();
}

void Draw(RndDrawable& draw) {
    std::list<RndDrawable*> children;
    std::list<RndMat*> mats;
    Sphere sphere;
    draw.ListDrawChildren(children);
    draw.Mats(mats, false);
    draw.UpdateSphere();
    draw.MakeWorldSphere(sphere, true);
    TheRnd->BeginDrawing();
    draw.DrawShowing();
    draw.DrawShowingBudget(10);
    draw.Highlight();
    TheRnd->EndDrawing();
}

void Touch(RndDrawable& draw) {
    const Segment ray{{0, -100, 0}, {0, 100, 0}};
    const Plane floor({0, 0, 0}, {0, 0, 1});
    std::list<RndCollision> hits;
    draw.CollideList(ray, hits);
    draw.CollidePlane(floor);
}

void UseInEveryWay(Yrn::Object& object) {
    auto* const poll = dynamic_cast<RndPollable*>(&object);
    if (poll) {
        std::list<RndPollable*> children;
        poll->ListPollChildren(children);
        poll->Enter();
        poll->Poll();
    }
    if (auto* const part = dynamic_cast<CharPollable*>(&object)) {
        std::list<Yrn::Object*> changedBy, change;
        part->PollDeps(changedBy, change);
    }
    if (auto* const anim = dynamic_cast<RndAnimatable*>(&object)) Play(*anim);
    if (auto* const draw = dynamic_cast<RndDrawable*>(&object)) Draw(*draw), Touch(*draw);
    if (auto* const environ = dynamic_cast<RndEnviron*>(&object)) environ->Select(nullptr);
    for (const char* const message : {"trigger", "play", "stop", "reset"}) object.Offer(Message(message));
    if (poll) poll->Exit();
}

} // namespace

// Scripts and editors put empty entries into lists, and what an entry named may be gone.
TEST(Classes, PassOverEntriesThatNameNothing) {
    Session session;
    session.mExpectsNotices = true; // of what else is missing
    SetSlipListener(nullptr);
    ObjectDir scene;
    scene.SetName("scene", &scene);
    for (Symbol name : Yrn::Object::RegisteredClasses()) {
        SCOPED_TRACE(name.Str());
        Yrn::Object* const object = Make(name, "object", scene);
        AddEmptyEntries(*object, DataArrayPtr());
        UseInEveryWay(*object);
        delete object;
    }
}

TEST(Classes, KeepAndStoreAndCopyTheirProperties) {
    Session session;
    session.mExpectsNotices = true; // of files that the changed properties name
    SetSlipListener(nullptr);
    ObjectDir scene;
    scene.SetName("scene", &scene);
    const std::vector<Symbol> classes = Yrn::Object::RegisteredClasses();
    std::vector<Yrn::Object*> others;
    for (Symbol name : classes) {
        others.push_back(Yrn::Object::NewObject(name));
        others.back()->SetName((std::string("some ") + name.Str()).c_str(), &scene);
    }

    for (Symbol name : classes) {
        SCOPED_TRACE(name.Str());
        Yrn::Object* const object = Make(name, "object", scene);
        const Changer changer(*object, others);
        const auto compare = [&](Yrn::Object& other, Patterns& exceptions, const char* what) {
            for (const DataArrayPtr& path : changer.Changed()) {
                const DataNode expected = Read(*object, path), value = Read(other, path);
                const std::string property = changer.NameOf(*path);
                if (IsSame(expected, value) || Matches(kOfTheMoment, property) ||
                    Matches(exceptions, property))
                    continue;
                ADD_FAILURE() << what << ' ' << property << ": " << TextOf(value) << " for "
                              << TextOf(expected);
            }
        };

        MemStream record;
        object->Save(record);
        record.Seek(0, BinStream::kSeekBegin);
        Yrn::Object* const loaded = Make(name, "loaded", scene);
        if (auto* const dir = dynamic_cast<ObjectDir*>(loaded))
            AddNamesakes(*dir, *object, changer.Changed());
        loaded->Load(record);
        EXPECT_TRUE((!record.Fail() && record.Eof()) || Matches(kHalfRead, name.Str()));
        compare(*loaded, kNotStored, "loaded");

        Yrn::Object* const copy = Make(name, "copy", scene);
        copy->Copy(object, Yrn::Object::kCopyFull);
        compare(*copy, kNotCopied, "copied");
        for (Yrn::Object* const each : {copy, loaded, object}) delete each;
    }
    scene.DeleteObjects();
    for (const Patterns* patterns : {&kFixed, &kOfTheMoment, &kNotStored, &kNotCopied, &kHalfRead})
        ExpectAllUsed(*patterns);
}
