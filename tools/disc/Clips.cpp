// Clips: figures in motion, written as curves.
//
//     (CharClipSamples nod (type body) (blend_width 1.0) (beat_align kBeatAlign2)
//        {sample 0 8.5 (per_beat 8) (compression 1)
//           (move pelvis (every 1) (0 0 0 -1.5) (0.5 0 0 0))    ; beat, then inches from the bone's rest
//           (turn head (every 1) (0 0 0 22) (0.5 0 0 0))        ; degrees about the bone's own axes
//           (bend R-elbow (0 80))                               ; a knee or an elbow
//           (reach R-ankle (0 6 1 3))                           ; a place in the figure's space
//           (put R-goal (0 8 26 35))                            ; the same for what no limb carries
//           (hold R-ankle (0 0 0 -15))                          ; degrees about the figure's axes
//           (scale exo_belly (0 1.2 1.2 1))                     ; along the bone's own axes
//           (facing (0 0 0 0) (8.5 0 42 0))                     ; where the figure went: x, y, heading
//           (event 4 stomp)})
//
// A clip runs from the first beat to the second. It has every channel that its type's skeleton has for the
// type's context, at rest where nothing is said; (only) leaves those. Between two keys a curve eases;
// (linear) goes straight and (step) jumps. (every 2) plays the keys again every two beats. Curves for the
// same bone add up, and what they say of a left bone is mirrored: equal numbers make a symmetric pose.
//
// `reach` bends the two bones above so that a hand or foot gets to its place. A fifth number swings the elbow
// or the knee outwards, in degrees. (on pelvis) lets the place go with a bone; it is given as if that were at
// rest. `hold` keeps a bone turned in the same way whatever those above it do, or with (on chest) all but
// that one.
//
// {eye_tuning (upper_lid 1 1) (lower_lid 0.25) (height 2) (side 0.1)} sets how a CharEyes moves the lids with
// the eyes, up and down, and how much higher and less to the side it looks at faces. {jitter yaw pitch} lets
// a CharLookAt tremble.
//
// {visemes 5400 (jaw_open (310 0) (312 1)) ...} makes the track of a singer's mouth, frame by frame, with
// keys for each shape: see char/CharLipSync.h.
#include "tools/disc/Disc.h"

#include "char/CharBoneDir.h"
#include "char/CharClipSamples.h"
#include "char/CharEyes.h"
#include "char/CharLipSync.h"
#include "core/DataFunc.h"
#include "core/MakeString.h"
#include "core/Rot.h"
#include "core/Trig.h"
#include "tools/disc/Faults.h"
#include "tools/disc/Figures.h"
#include "tools/disc/Settings.h"

#include <algorithm>
#include <array>
#include <cstring>

namespace {

// ---- Curves

struct Curve {
    enum Way { kEase, kLinear, kStep };
    struct CurveKey {
        float beat;
        std::array<float, 4> values{};
    };

    std::string mWord, mBone, mOn; // "turn", "R-hand", and the bone that it goes with
    Way mWay = kEase;
    float mEvery = 0; // beats; 0: once
    std::vector<CurveKey> mKeys;

    std::array<float, 4> At(float beat) const {
        const CurveKey first = mKeys.front(), last = mKeys.back();
        if (mEvery > 0) beat = first.beat + Mod(beat - first.beat, mEvery);
        auto next = std::ranges::upper_bound(mKeys, beat, {}, &CurveKey::beat);
        if (next == mKeys.begin()) return first.values;
        const CurveKey& from = *std::prev(next);
        CurveKey to = next == mKeys.end() ? last : *next;
        if (next == mKeys.end() && mEvery > 0) to = {first.beat + mEvery, first.values};
        const float length = to.beat - from.beat;
        float t = length > 0 ? (beat - from.beat) / length : 0;
        if (mWay == kEase) t = t * t * (3 - 2 * t);
        if (mWay == kStep) t = 0;
        std::array<float, 4> values;
        for (std::size_t i = 0; i < values.size(); ++i) values[i] = Interp(from.values[i], to.values[i], t);
        return values;
    }
    Vector3 VectorAt(float beat) const {
        const std::array<float, 4> values = At(beat);
        return {values[0], values[1], values[2]};
    }
};

bool ReadCurve(const DataArray& text, Curve& curve) {
    curve.mWord = text.Str(0);
    int at = 1;
    if (curve.mWord != "facing") curve.mBone = text.Str(at++);
    for (; at < text.Size(); ++at) {
        const DataArray* const part = text.Type(at) == kDataArray ? text.Array(at) : nullptr;
        if (!part || part->Size() == 0) return false;
        if (part->Type(0) != kDataSymbol) {
            Curve::CurveKey& key = curve.mKeys.emplace_back(part->Float(0));
            for (int i = 1; i < std::min(part->Size(), 5); ++i) key.values[i - 1] = part->Float(i);
            continue;
        }
        const Symbol word = part->Sym(0);
        if (word == "every")
            curve.mEvery = part->Float(1);
        else if (word == "on")
            curve.mOn = part->Str(1);
        else if (word == "linear" || word == "step")
            curve.mWay = word == "linear" ? Curve::kLinear : Curve::kStep;
        else
            return false;
    }
    return !curve.mKeys.empty() && std::ranges::is_sorted(curve.mKeys, {}, &Curve::CurveKey::beat);
}

// ---- A skeleton in a pose

class Poser {
public:
    explicit Poser(CharBoneDir& skeleton) {
        for (ObjDirItr<CharBone> bone(&skeleton, false); bone; ++bone)
            mBones.push_back({bone, -1, {}, {}, {}});
        // Parents come before what hangs on them.
        std::ranges::stable_sort(mBones, {}, [](const Bone& bone) { return Depth(bone.bone); });
        for (Bone& bone : mBones) {
            bone.parent = Find(bone.bone->TransParent());
            bone.rest = bone.local = bone.bone->LocalXfm();
        }
        Place();
        for (Bone& bone : mBones) bone.restWorld = bone.world;
    }

    int Find(const RndTransformable* bone) const {
        const auto found = std::ranges::find(mBones, bone, [](const Bone& b) { return b.bone; });
        return bone && found != mBones.end() ? static_cast<int>(found - mBones.begin()) : -1;
    }
    int Find(const std::string& name) const { return FindObject(BoneName(name.c_str())); }
    int FindObject(const std::string& name) const {
        const auto named = [&](const Bone& bone) { return name == bone.bone->Name(); };
        const auto found = std::ranges::find_if(mBones, named);
        return found == mBones.end() ? -1 : static_cast<int>(found - mBones.begin());
    }

    const Transform& Local(int bone) const { return mBones[bone].local; }
    const Transform& World(int bone) const { return mBones[bone].world; }
    const Transform& RestWorld(int bone) const { return mBones[bone].restWorld; }

    void Pose(const std::vector<Curve>& curves, float beat) {
        for (Bone& bone : mBones) bone.local = bone.rest;
        ForEach(curves, "put", [&](int bone, const Curve& curve) { Put(bone, curve.VectorAt(beat)); });
        ForEach(curves, "move", [&](int bone, const Curve& curve) { Move(bone, curve.VectorAt(beat)); });
        ForEach(curves, "turn", [&](int bone, const Curve& curve) { Turn(bone, curve.VectorAt(beat)); });
        ForEach(curves, "bend", [&](int bone, const Curve& curve) {
            Turn(bone, {0, 0, -curve.At(beat)[0]});
        });
        Place();
        ForEach(curves, "reach", [&](int bone, const Curve& curve) {
            const std::array<float, 4> goal = curve.At(beat);
            Reach(bone, CarriedBy(curve.mOn, {goal[0], goal[1], goal[2]}), goal[3]);
        });
        ForEach(curves, "hold",
                [&](int bone, const Curve& curve) { Hold(bone, curve.mOn, curve.VectorAt(beat)); });
        ForEach(curves, "scale", [&](int bone, const Curve& curve) {
            Yrn::Matrix3& axes = mBones[bone].local.m;
            Scale(curve.VectorAt(beat), axes, axes);
        });
    }

private:
    struct Bone {
        CharBone* bone;
        int parent; // -1: the figure
        Transform rest, local, world;
        Transform restWorld{};
    };

    static int Depth(const RndTransformable* bone) {
        int depth = 0;
        while ((bone = bone->TransParent())) ++depth;
        return depth;
    }

    template <class F> void ForEach(const std::vector<Curve>& curves, const char* word, F pose) {
        for (const Curve& curve : curves)
            if (curve.mWord == word) pose(Find(curve.mBone), curve);
    }

    bool IsLeft(int bone) const { return std::strncmp(mBones[bone].bone->Name(), "bone_L-", 7) == 0; }

    void Place() {
        for (Bone& bone : mBones) {
            bone.world = bone.local;
            if (bone.parent >= 0) Multiply(bone.local, mBones[std::size_t(bone.parent)].world, bone.world);
        }
    }

    // What it hangs on is at rest.
    void Put(int index, const Vector3& place) {
        Bone& bone = mBones[index];
        bone.local.v = place;
        if (bone.parent >= 0) Multiply(mBones[std::size_t(bone.parent)].restWorld, place, bone.local.v);
    }

    void Move(int index, Vector3 way) {
        Bone& bone = mBones[index];
        if (IsLeft(index)) way.x = -way.x;
        if (bone.parent >= 0) {
            Yrn::Matrix3 toParent;
            Transpose(mBones[std::size_t(bone.parent)].restWorld.m, toParent);
            Multiply(way, toParent, way);
        }
        bone.local.v += way;
    }

    // The left side's frames are mirror images: there two of the axes turn the other way.
    void Turn(int index, Vector3 degrees) {
        if (IsLeft(index)) degrees = {-degrees.x, -degrees.y, degrees.z};
        degrees *= kRadiansPerDegree;
        Yrn::Matrix3 turn;
        MakeRotMatrix(degrees, turn, false);
        Yrn::Matrix3& axes = mBones[index].local.m;
        Multiply(turn, axes, axes);
    }

    // What stands still in the figure's space while the bone is at rest, and moves along with it.
    Vector3 CarriedBy(const std::string& on, const Vector3& place) const {
        const int carrier = Find(on);
        if (carrier < 0) return place;
        Vector3 local;
        Multiply(RestWorld(carrier), place, local);
        Multiply(local, World(carrier), local);
        return local;
    }

    // As the figure's own solver of limbs does it (char/CharIKHand.h).
    void Reach(int index, const Vector3& goal, float swing) {
        const int middle = mBones[index].parent;
        const int top = middle < 0 ? -1 : mBones[middle].parent;
        if (top < 0) return;
        Bone &end = mBones[index], &elbow = mBones[middle], &shoulder = mBones[top];
        const float lower = Length(end.local.v), upper = Length(elbow.local.v);
        const float distance =
            Clamp(std::abs(upper - lower), (upper + lower) * 0.999f, Distance(shoulder.world.v, goal));
        const float cosine = (distance * distance - lower * lower - upper * upper) / (2 * lower * upper);
        const float sine = -std::sqrt(std::max(1 - cosine * cosine, 0.0f));
        elbow.local.m = {cosine, sine, 0, -sine, cosine, 0, 0, 0, 1};
        Place();

        Vector3 from, to;
        Multiply(shoulder.world, end.world.v, from);
        Multiply(shoulder.world, goal, to);
        Yrn::Quat turn;
        MakeRotQuat(from, to, turn);
        Apply(turn, shoulder);
        from = Normalized(from);
        turn.Set(from, (IsLeft(index) ? -swing : swing) *
                           kRadiansPerDegree); // before that, about the way to the hand
        Apply(turn, shoulder);
        Place();
    }
    static void Apply(const Yrn::Quat& turn, Bone& bone) {
        Yrn::Matrix3 axes;
        MakeRotMatrix(turn, axes);
        Multiply(axes, bone.local.m, bone.local.m);
    }

    void Hold(int index, const std::string& on, Vector3 degrees) {
        Bone& bone = mBones[index];
        if (IsLeft(index)) degrees = {degrees.x, -degrees.y, -degrees.z};
        degrees *= kRadiansPerDegree;
        Yrn::Matrix3 turn, toParent;
        MakeRotMatrix(degrees, turn, false);
        Multiply(bone.restWorld.m, turn, turn);
        if (const int carrier = Find(on); carrier >= 0) {
            Transpose(RestWorld(carrier).m, toParent);
            Multiply(turn, toParent, turn);
            Multiply(turn, World(carrier).m, turn);
        }
        if (bone.parent >= 0) {
            Transpose(mBones[std::size_t(bone.parent)].world.m, toParent);
            Multiply(turn, toParent, turn);
        }
        bone.local.m = turn;
        Place();
    }

    std::vector<Bone> mBones;
};

// ---- Channels

// The values of a channel in all samples, in the form of an uncompressed buffer.
struct Track {
    struct Value { // the one that the channel's kind has
        Vector3 vector;
        Yrn::Quat quat;
        float angle = 0;
    };
    CharBones::Bone mChannel;
    CharBones::Type mType;
    std::vector<Value> mValues;

    const void* In(int sample) const {
        const Value& value = mValues[sample];
        if (mType == CharBones::kChannelQuat) return &value.quat;
        return mType < CharBones::kChannelQuat ? static_cast<const void*>(&value.vector) : &value.angle;
    }

    bool Moves() const {
        const auto differs = [&](const Value& value) {
            const Value& first = mValues.front();
            if (mType == CharBones::kChannelQuat) return std::abs(value.quat * first.quat) < 1 - 1e-6f;
            if (mType < CharBones::kChannelQuat) return DistanceSquared(value.vector, first.vector) > 1e-4f;
            return std::abs(value.angle - first.angle) > 1e-3f;
        };
        return std::ranges::any_of(mValues, differs);
    }

    void Add(const Transform& local) {
        Value value;
        if (mType == CharBones::kChannelPos) value.vector = local.v;
        if (mType == CharBones::kChannelScale) MakeScale(local.m, value.vector);
        if (mType == CharBones::kChannelQuat) {
            value.quat = Yrn::Quat(local.m);
            // Samples are blended as they are: neighbours must lie on the same side.
            if (!mValues.empty()) NormalizeTo(mValues.back().quat, value.quat);
        }
        if (mType == CharBones::kChannelRotX) value.angle = GetXAngle(local.m);
        if (mType == CharBones::kChannelRotY) value.angle = GetYAngle(local.m);
        if (mType == CharBones::kChannelRotZ) value.angle = GetZAngle(local.m);
        mValues.push_back(value);
    }
};

void FillSet(CharBonesSamples& set, const std::vector<const Track*>& tracks, int samples, int compression) {
    std::vector<CharBones::Bone> channels;
    for (const Track* track : tracks) channels.push_back(track->mChannel);
    set.Set(channels, tracks.empty() ? 0 : samples, CharBones::CompressionType(compression));
    for (const Track* track : tracks)
        for (int i = 0; i < samples; ++i)
            set.SetChannel(track->In(i), set.FindOffset(track->mChannel.name), i);
}

// ---- The command

class ClipMaker {
public:
    ClipMaker(CharClipSamples& clip, const DataArray& command) : mClip(clip), mCommand(command) {}

    const char* Run() { // answers what is wrong
        if (!CharBoneDir::FindResource("skeleton")) CharBoneDir::LoadResources();
        CharBoneDir* const skeleton = mClip.GetResource();
        if (!skeleton) return "the clip's type names no skeleton that is there";
        Poser poser(*skeleton);
        if (const char* fault = ReadCurves(poser)) return fault;

        const float start = mCommand.Float(1), end = mCommand.Float(2);
        const int samples = std::max(Round((end - start) * Setting("per_beat", 8)), 0) + 1;
        mClip.SetStart(start);
        mClip.SetEnd(end);
        ListTracks(*skeleton);
        for (int i = 0; i < samples; ++i) {
            const float beat = samples > 1 ? start + (end - start) * i / (samples - 1) : start;
            poser.Pose(mCurves, beat);
            for (Track& track : mTracks) AddSample(track, poser, beat);
        }
        Store(samples, int(Setting("compression", 1)));
        return nullptr;
    }

private:
    float Setting(const char* name, float usual) const {
        mCommand.FindData(name, usual);
        return usual;
    }

    const char* ReadCurves(const Poser& poser) {
        constexpr const char* kWords[] = {"put", "move", "turn", "bend", "reach", "hold", "scale", "facing"};
        for (int i = 3; i < mCommand.Size(); ++i) {
            const DataArray* const text = mCommand.Type(i) == kDataArray ? mCommand.Array(i) : nullptr;
            if (!text) return "a clip is made of (word ...)";
            const Symbol word = text->Sym(0);
            if (word == "per_beat" || word == "compression" || word == "only") continue;
            if (word == "event") {
                mClip.AddEvent({text->Sym(2), text->Float(1)});
                continue;
            }
            const bool known = std::ranges::any_of(kWords, [&](const char* name) { return word == name; });
            Curve& curve = mCurves.emplace_back();
            if (!known || !ReadCurve(*text, curve))
                return MakeString("%s is no curve, or its keys have no order", word);
            for (const std::string& bone : {curve.mBone, curve.mOn})
                if (!bone.empty() && poser.Find(bone) < 0)
                    return MakeString("there is no bone %s", bone.c_str());
        }
        return nullptr;
    }

    void ListTracks(CharBoneDir& skeleton) {
        std::list<CharBones::Bone> channels;
        skeleton.ListBones(channels, mClip.GetContext(), false);
        const bool only = mCommand.FindArray("only");
        for (const CharBones::Bone& channel : channels)
            if (!only || IsNamed(channel.name))
                mTracks.push_back({channel, CharBones::TypeOf(channel.name), {}});
    }
    bool IsNamed(Symbol channel) const {
        return std::ranges::any_of(mCurves, [&](const Curve& curve) {
            const std::string bone = BoneName(curve.mBone.empty() ? "facing" : curve.mBone.c_str());
            return std::string_view(channel.Str()).starts_with(bone.substr(0, bone.rfind('.') + 1));
        });
    }

    void AddSample(Track& track, const Poser& poser, float beat) {
        const std::string_view name = track.mChannel.name.Str();
        if (name.starts_with("bone_facing.")) return AddFacing(track, beat);
        if (name.starts_with("bone_contact.")) return track.Add(Contact(poser));
        track.Add(poser.Local(poser.FindObject(std::string(name.substr(0, name.find('.'))) + ".mesh")));
    }

    void AddFacing(Track& track, float beat) const {
        Vector3 way; // x, y and the heading in degrees
        for (const Curve& curve : mCurves)
            if (curve.mWord == "facing") way += curve.VectorAt(beat);
        Track::Value value;
        if (track.mType == CharBones::kChannelPos)
            value.vector = {way.x, way.y, 0};
        else
            value.angle = way.z * kRadiansPerDegree;
        track.mValues.push_back(value);
    }

    // Which feet stand: as high as at rest.
    static Transform Contact(const Poser& poser) {
        const auto stands = [&](const char* name) {
            const int ankle = poser.Find(std::string(name));
            return ankle >= 0 && poser.World(ankle).v.z > poser.RestWorld(ankle).v.z + 0.6f ? -1.0f : 1.0f;
        };
        return {{}, {stands("L-ankle"), stands("R-ankle"), 0}};
    }

    // What doesn't move needs one sample only. The way of the root is always looked for among the others.
    void Store(int samples, int compression) {
        std::vector<const Track*> moving, still;
        for (const Track& track : mTracks) {
            const bool facing = std::string_view(track.mChannel.name.Str()).starts_with("bone_facing.");
            (facing || (samples > 1 && track.Moves()) ? moving : still).push_back(&track);
        }
        FillSet(mClip.Full(), moving, samples, compression);
        FillSet(mClip.One(), still, 1, compression);
        mClip.SyncFacing();
    }

    CharClipSamples& mClip;
    const DataArray& mCommand;
    std::vector<Curve> mCurves;
    std::vector<Track> mTracks;
};

DataNode OnSample(DataArray* command) {
    CharClipSamples* const clip = CommandTarget<CharClipSamples>(command);
    const char* const fault = clip ? ClipMaker(*clip, *command).Run() : nullptr;
    return fault ? Fault(command, fault) : DataNode(1);
}

// ---- Mouths

DataNode OnVisemes(DataArray* command) {
    CharLipSync* const track = CommandTarget<CharLipSync>(command);
    if (!track) return 0;
    std::vector<String> names;
    std::vector<Curve> curves;
    for (int i = 2; i < command->Size(); ++i) {
        const DataArray& text = *command->Array(i);
        Curve& curve = curves.emplace_back();
        curve.mWay = Curve::kLinear;
        for (int key = 1; key < text.Size(); ++key)
            curve.mKeys.push_back({text.Array(key)->Float(0), {text.Array(key)->Float(1)}});
        if (curve.mKeys.empty()) return Fault(command, "a viseme has keys: (frame weight)");
        names.emplace_back(text.Str(0));
    }
    if (names.size() > CharLipSync::kMaxKeys) return Fault(command, "there are too many visemes");
    track->Clear(names);
    // Players blend from one key to the next, and leave a viseme alone in frames that don't list it. So each
    // change is followed by a frame that says the same again.
    std::vector<int> weights(names.size()), stated(names.size());
    for (int frame = 0; frame < command->Int(1); ++frame) {
        std::vector<CharLipSync::Key> keys;
        for (std::size_t i = 0; frame > 0 && i < names.size(); ++i) {
            const int weight = Round(255 * Clamp(0, 1, curves[i].At(float(frame))[0]));
            if (weight != weights[i]) stated[i] = 2;
            weights[i] = weight;
            if (stated[i] == 0) continue;
            --stated[i];
            keys.push_back({static_cast<uint8_t>(i), static_cast<uint8_t>(weight)});
        }
        track->AddFrame(keys);
    }
    return 0;
}

// ---- Eyes

DataNode OnEyeTuning(DataArray* command) {
    CharEyes* const eyes = CommandTarget<CharEyes>(command);
    if (!eyes) return 0;
    for (int i = 1; i < command->Size(); ++i) {
        const DataArray& setting = *command->Array(i);
        const Symbol word = setting.Sym(0);
        const float up = setting.Float(1), down = setting.Size() > 2 ? setting.Float(2) : up;
        CharEyes::EyeTuning& tuning = eyes->mTuning;
        if (word == "upper_lid") {
            tuning.upperLidGainPos = up;
            tuning.upperLidGainNeg = down;
        } else if (word == "lower_lid") {
            tuning.lowerLidGainPosX = up;
            tuning.lowerLidGainNegX = down;
        } else if (word == "height") {
            tuning.interestHeightOffset = up;
        } else if (word == "side") {
            tuning.interestSideCorrection = up;
        } else {
            return Fault(command, MakeString("eyes have no %s", word));
        }
    }
    return 0;
}

DataNode OnJitter(DataArray* command) {
    if (CharLookAt* const look = CommandTarget<CharLookAt>(command))
        look->SetJitter(command->Float(1), command->Float(2));
    return 0;
}

} // namespace

void AddClips() {
    DataRegisterFuncs({
        {"sample", OnSample},
        {"visemes", OnVisemes},
        {"eye_tuning", OnEyeTuning},
        {"jitter", OnJitter},
    });
}
