// What scenes say about a venue's shots, lights and crowds.
//
//     (CamShot far1.shot (category far) (near_plane 10)
//        {view (at 0 -600 120) (look singer bone_head) (field_of_view 40) (duration 60) (blend 90)}
//        {view (at 80 -560 90) (look singer) (screen_offset 0.3 0)}
//        {show_crowd crowd.crd (rotate 1) (solid (0 3) (1 7))})
//     (LightPreset chorus.pst (category chorus) (looping 1) (rate 1)
//        {look (hold 480) (fade 240)
//           (warm1.spot (color "FF9E42") (intensity 0.8) (target singer))
//           ((cool1.spot cool2.spot) (color "4C80FF") (intensity 1) (turn -100 0 20) (flare 0))
//           (venue.env (ambient_color "303050"))})
//     (LightHue cold.hue {hues (0 0.5 0.8 0.5) (1 0.7 1 0.5)})
//     (WorldCrowd crowd.crd {fill characters ((character fan1) (height 70)) ((character fan2) (height 66))}
//        {seat (from -300 -200 0) (to 300 -500 0) (step 26 34) (seed 5)})
//     (V6WaypointConfiguration V6WaypointConfiguration
//        {places 0 (kestovane (at -60 0 35) (turn 0 0 180)) (pomberl (at 0 90 55) sits)})
//
// A view is a keyframe; what is not in the example is one of its properties. "ride" makes the camera move
// with an object, "focus" is what it is focused on. In a look every spotlight that is not named is off, and
// all else is as the scene has it. A hue's (old hue, new hue, saturation, lightness) lie between 0 and 1, and
// half the lightness keeps a colour's. A crowd's spectators are seated in rows, of each kind as many as of
// any other. The places are those of one configuration.
#include "tools/disc/Disc.h"

#include "core/DataFunc.h"
#include "core/MakeString.h"
#include "core/Rand.h"
#include "core/Trig.h"
#include "stage/V6WaypointConfiguration.h"
#include "tools/disc/Faults.h"
#include "tools/disc/Settings.h"
#include "world/CameraShot.h"
#include "world/LightHue.h"
#include "world/LightPreset.h"

#include <algorithm>

namespace {

Yrn::Matrix3 ReadTurn(const DataArray& setting) {
    Vector3 angles = ReadPoint(setting, 1);
    angles *= kRadiansPerDegree;
    Yrn::Matrix3 rotation;
    MakeRotMatrix(angles, rotation, false);
    return rotation;
}

template <class T> T* ReadObject(const DataArray& setting, int index) {
    T* const object = dynamic_cast<T*>(setting.GetObj(index));
    if (!object) Fault(&setting, MakeString("a %s is wanted here", T::StaticClassName()));
    return object;
}

// ---- Shots

// (look OBJECT PART)
void ReadTarget(const DataArray& setting, ShotTarget& target) {
    target.Set(ReadObject<RndTransformable>(setting, 1), setting.Size() > 2 ? setting.ForceSym(2) : Symbol());
}

DataNode View(DataArray* command) {
    auto* const shot = CommandTarget<CamShot>(command);
    if (!shot) return 0;
    const int index = static_cast<int>(shot->Keyframes().size());
    shot->Keyframes().push_back();
    CamShotFrame& frame = shot->Keyframes().back();
    for (int i = 1; i < command->Size(); ++i) {
        const DataArray& setting = *command->Array(i);
        const Symbol word = setting.Sym(0);
        if (word == "at") {
            frame.mWorldOffset.v = ReadPoint(setting, 1);
        } else if (word == "turn") {
            frame.mWorldOffset.m = ReadTurn(setting);
        } else if (word == "look") {
            frame.mTargets.push_back();
            ReadTarget(setting, frame.mTargets.back());
        } else if (word == "ride") {
            ReadTarget(setting, frame.mParent);
        } else if (word == "focus") {
            ReadTarget(setting, frame.mFocalTarget);
        } else {
            const DataArrayPtr property(setting.Clone(true, false));
            property->Node(0) = DataNode(DataArrayPtr(Symbol("keyframes"), index, word));
            ApplySetting(*shot, *property);
        }
    }
    shot->CacheFrames();
    return 0;
}

DataNode ShowCrowd(DataArray* command) {
    auto* const shot = CommandTarget<CamShot>(command);
    if (!shot) return 0;
    CamShotCrowd crowd(shot);
    crowd.mCrowd = ReadObject<WorldCrowd>(*command, 1);
    for (int i = 2; i < command->Size(); ++i) {
        const DataArray& setting = *command->Array(i);
        if (setting.Sym(0) == "rotate") crowd.mRotate = WorldCrowd::Rotation(setting.Int(1));
        if (setting.Sym(0) != "solid") continue;
        for (int place = 1; place < setting.Size(); ++place)
            crowd.mPlaces.emplace_back(setting.Array(place)->Int(0), setting.Array(place)->Int(1));
    }
    shot->Crowds().push_back(crowd);
    return 0;
}

// ---- Lights

void Apply(SpotlightEntry& entry, Symbol word, const DataArray& setting) {
    if (word == "color") {
        entry.SetColor(ReadColor(setting.Str(1)));
    } else if (word == "intensity") {
        entry.SetIntensity(setting.Float(1));
    } else if (word == "flare") {
        entry.mFlareEnabled = setting.Int(1) != 0;
    } else if (word == "turn") {
        entry.mTarget = nullptr;
        entry.mRotation.Set(Yrn::Quat(ReadTurn(setting)));
    } else if (word == "target") {
        entry.mTarget = ReadObject<RndTransformable>(setting, 1);
        entry.mSubpart = setting.Size() > 2 ? setting.ForceSym(2) : Symbol();
        entry.mRotation = ByteQuat();
    } else {
        Fault(&setting, "a spotlight has color, intensity, flare, turn and target");
    }
}

void Apply(EnvironmentEntry& entry, Symbol word, const DataArray& setting) {
    if (word == "ambient_color") {
        entry.mAmbientColor = ReadColor(setting.Str(1));
    } else if (word == "fog") { // its colour, and where it begins and ends
        entry.mFogEnable = true;
        entry.mFogColor = ReadColor(setting.Str(1));
        entry.mFogStart = setting.Float(2);
        entry.mFogEnd = setting.Float(3);
    } else {
        Fault(&setting, "an environment has ambient_color and fog");
    }
}

void Apply(EnvLightEntry& entry, Symbol word, const DataArray& setting) {
    if (word == "color")
        entry.mColor = ReadColor(setting.Str(1));
    else if (word == "range")
        entry.mRange = setting.Float(1);
    else if (word == "at")
        entry.mPosition = ReadPoint(setting, 1);
    else if (word == "turn")
        entry.mRotation.Set(ReadTurn(setting));
    else
        Fault(&setting, "a light has color, range, at and turn");
}

void Apply(SpotlightDrawerEntry&, Symbol, const DataArray& setting) {
    Fault(&setting, "a drawer has no look");
}

void ApplyToObject(LightPreset& preset, LightPreset::Keyframe& look, Yrn::Object* object,
                   const DataArray& words) {
    bool known = false;
    LightPreset::ForKinds([&]<class Entry>() {
        const int index = preset.IndexOf<Entry>(dynamic_cast<typename Entry::Target*>(object));
        if (index < 0) return;
        known = true;
        for (int i = 1; i < words.Size(); ++i)
            Apply(look.Entries<Entry>()[index], words.Array(i)->Sym(0), *words.Array(i));
    });
    if (!known) Fault(&words, "this is no light of the scene");
}

DataNode MakeLook(DataArray* command) {
    auto* const preset = CommandTarget<LightPreset>(command);
    if (!preset) return 0;
    preset->SyncKeyframeTargets();
    LightPreset::Keyframe& look = preset->AddKeyframe();
    for (SpotlightEntry& spot : look.Entries<SpotlightEntry>()) spot.mIntensity = 0;
    for (int i = 1; i < command->Size(); ++i) {
        const DataArray& words = *command->Array(i);
        const bool named = words.Type(0) == kDataSymbol;
        if (named && words.Sym(0) == "hold") {
            look.mDuration = words.Float(1);
        } else if (named && words.Sym(0) == "fade") {
            look.mFadeOut = words.Float(1);
        } else if (words.Type(0) == kDataArray) {
            const DataArray& objects = *words.Array(0);
            for (int o = 0; o < objects.Size(); ++o) ApplyToObject(*preset, look, objects.GetObj(o), words);
        } else {
            ApplyToObject(*preset, look, words.GetObj(0), words);
        }
    }
    preset->CacheFrames();
    return 0;
}

DataNode Hues(DataArray* command) {
    auto* const hue = CommandTarget<LightHue>(command);
    if (!hue) return 0;
    LightHue::Map map;
    for (int i = 1; i < command->Size(); ++i) {
        const DataArray& entry = *command->Array(i);
        map.Add({entry.Float(1), entry.Float(2), entry.Float(3)}, entry.Float(0), false);
    }
    hue->SetMap(map);
    return 0;
}

// ---- Crowds

struct Seats {
    Vector3 from, to; // the first row's left end, the last row's right end
    float across = 26, back = 34;
    int seed = 0;
};

void Seat(WorldCrowd& crowd, const Seats& seats) {
    std::vector<WorldCrowd::CharData*> kinds;
    for (WorldCrowd::CharData& data : crowd.Characters())
        if (data.mMulti) kinds.push_back(&data);
    if (kinds.empty()) return;
    Rand random(seats.seed);
    const int rows = static_cast<int>(std::abs(seats.to.y - seats.from.y) / seats.back) + 1;
    const int columns = static_cast<int>(std::abs(seats.to.x - seats.from.x) / seats.across) + 1;
    int count = 0;
    for (int row = 0; row < rows; ++row) {
        for (int column = 0; column < columns; ++column, ++count) {
            const float part = rows > 1 ? float(row) / (rows - 1) : 0;
            WorldCrowd::CharData& kind = *kinds[random.Int(0, static_cast<int>(kinds.size()))];
            Vector3 place(seats.from.x + (column + 0.5f * (row % 2)) * seats.across,
                          Interp(seats.from.y, seats.to.y, part), Interp(seats.from.z, seats.to.z, part));
            place += {random.Float(-0.25f, 0.25f) * seats.across, random.Float(-0.25f, 0.25f) * seats.back,
                      0.5f * kind.mHeight}; // the middle of the picture
            kind.mMulti->Instances().emplace_back(Transform({}, place));
        }
    }
    crowd.SetStamp(crowd.Stamp() + count + seats.seed);
    crowd.UpdateSphere();
}

DataNode SeatCrowd(DataArray* command) {
    auto* const crowd = CommandTarget<WorldCrowd>(command);
    if (!crowd) return 0;
    if (crowd->Stamp() == 0) crowd->Create();
    Seats seats;
    for (int i = 1; i < command->Size(); ++i) {
        const DataArray& setting = *command->Array(i);
        const Symbol word = setting.Sym(0);
        if (word == "from") {
            seats.from = ReadPoint(setting, 1);
        } else if (word == "to") {
            seats.to = ReadPoint(setting, 1);
        } else if (word == "step") {
            seats.across = setting.Float(1);
            seats.back = setting.Float(2);
        } else if (word == "seed") {
            seats.seed = setting.Int(1);
        } else {
            Fault(&setting, "seats have from, to, step and seed");
        }
    }
    Seat(*crowd, seats);
    return 0;
}

// ---- Where the band stands

DataNode Places(DataArray* command) {
    auto* const places = CommandTarget<V6WaypointConfiguration>(command);
    if (!places) return 0;
    for (int i = 2; i < command->Size(); ++i) {
        const DataArray& who = *command->Array(i);
        auto* const object = ReadObject<RndTransformable>(who, 0);
        for (int word = 1; object && word < who.Size(); ++word) {
            if (who.Type(word) == kDataArray)
                ApplySetting(*object, *who.Array(word));
            else if (who.Sym(word) == "sits")
                places->SetProperty(MakeString("%s_stand", object->Name()), false);
            else
                Fault(&who, "a place has at, turn and sits");
        }
    }
    places->SetConfiguration(1 << command->Int(1));
    places->StoreConfiguration();
    return 0;
}

} // namespace

void AddStaging() {
    DataRegisterFunc("places", Places);
    DataRegisterFunc("view", View);
    DataRegisterFunc("show_crowd", ShowCrowd);
    DataRegisterFunc("look", MakeLook);
    DataRegisterFunc("hues", Hues);
    DataRegisterFunc("seat", SeatCrowd);
}
