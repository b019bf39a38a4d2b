#include "render/PropKeys.h"

#include "core/Contains.h"
#include "core/DataFile.h"
#include "core/DataUtl.h"
#include "core/Debug.h"
#include "core/Dir.h"
#include "core/FilePath.h"
#include "core/FileUtil.h"
#include "core/Msg.h"
#include "core/Record.h"
#include "core/Utl.h"
#include "render/TransAnim.h"
#include "render/Visit.h"

#include <algorithm>
#include <cmath>

namespace {

using Yrn::Color;
using Yrn::Quat;

// ---- Values as scripts have them

DataNode ToNode(const Color& color) { return color.Pack(); }
DataNode ToNode(const Vector3& v) { return DataNode(DataArrayPtr(v.x, v.y, v.z)); }
DataNode ToNode(const Quat& q) { return DataNode(DataArrayPtr(q.x, q.y, q.z, q.w)); }
template <class T> DataNode ToNode(const T& value) { return DataNode(value); }

void FromNode(const DataNode& node, float& value) { value = node.Float(); }
void FromNode(const DataNode& node, Color& value) { value.Unpack(node.Int()); }
void FromNode(const DataNode& node, Yrn::Object*& value) { value = node.GetObj(); }
void FromNode(const DataNode& node, bool& value) { value = node.Int() != 0; }
void FromNode(const DataNode& node, Symbol& value) { value = node.ForceSym(); }
void FromNode(const DataNode& node, Vector3& value) {
    if (const DataArray* parts = node.Array()) value = {parts->Float(0), parts->Float(1), parts->Float(2)};
}
void FromNode(const DataNode& node, Quat& value) {
    if (const DataArray* parts = node.Array())
        value = {parts->Float(0), parts->Float(1), parts->Float(2), parts->Float(3)};
}

template <class T> T NewValue() { return T{}; }
template <> Color NewValue() { return {0, 0, 0, 1}; }

constexpr float Ease(float t) { return t * t * (3 - 2 * t); }

// ---- What all tracks do in the same way

template <class List, class T> class TypedKeys : public PropKeys {
public:
    TypedKeys(AnimKeysType type, Yrn::Object* animation, Yrn::Object* target)
        : PropKeys(type, animation, target), mKeys(MakeList(animation)) {}

    int NumKeys() const override { return static_cast<int>(mKeys.size()); }
    float EndFrame() const override { return mKeys.LastFrame(); }
    bool FrameFromIndex(int index, float& frame) const override {
        if (!HasKey(index)) return false;
        frame = mKeys[index].frame;
        return true;
    }

    int SetKey(float frame) override {
        if (!Ready()) return -1;
        const auto same = std::find_if(mKeys.begin(), mKeys.end(), [frame](const auto& key) {
            return std::fabs(key.frame - frame) < 0.0001f;
        });
        const int index = same != mKeys.end() ? static_cast<int>(same - mKeys.begin())
                                              : mKeys.Add(NewValue<T>(), frame, false);
        SetToCurrentVal(index);
        return index;
    }
    void SetToCurrentVal(int index) override {
        const DataNode* const current = mTarget->Property(mProp.Get());
        if (!current) return;
        T value = NewValue<T>();
        FromNode(*current, value);
        mKeys[index].value = value;
    }
    void CloneKey(int index) override {
        if (!Ready() || !HasKey(index)) return;
        const T value = mKeys[index].value;
        mKeys.Add(value, mKeys[index].frame, false);
    }
    int RemoveKey(int index) override {
        mKeys.Remove(index);
        return NumKeys();
    }

    DataNode KeyVal(int index) const override { return ToNode(static_cast<T>(mKeys[index].value)); }
    void SetKeyVal(float frame, const DataNode& node) override {
        T value = NewValue<T>();
        FromNode(node, value);
        mKeys.Add(value, frame, true);
    }
    void ReplaceKeyVal(int index, const DataNode& node) override {
        if constexpr (!std::is_same_v<T, Vector3> && !std::is_same_v<T, Quat>) {
            T value = mKeys[index].value;
            FromNode(node, value);
            mKeys[index].value = value;
        }
    }

    void Copy(const PropKeys* from) override {
        PropKeys::Copy(from);
        if (from->Type() == Type())
            mKeys = static_cast<const TypedKeys*>(from)->mKeys;
        else
            mKeys.clear();
    }
    void SyncKeys(Record& record, int) override { record(mKeys); }

protected:
    static List MakeList(Yrn::Object* animation) {
        if constexpr (std::is_constructible_v<List, Yrn::Object*>)
            return List(animation);
        else
            return List();
    }
    void PrintKey(int index) const override {
        TheDebug << mKeys[index].frame << " -> " << mKeys[index].value;
    }
    bool HasKey(int index) const { return index >= 0 && index < NumKeys(); }

    // The value of the last key that was reached.
    T HeldAt(float frame, int& index) const {
        const decltype(List::value_type::value)*prev, *next;
        float fraction = 0;
        index = mKeys.AtFrame(frame, prev, next, fraction, index);
        return prev ? static_cast<T>(*prev) : T{};
    }

    // For what steps. A play that ends on a key has reached it, like one that runs beyond.
    template <class Stored>
    int StepAt(float frame, const Stored*& prev, const Stored*& next, float& fraction) const {
        const int index = mKeys.AtFrame(frame, prev, next, fraction, mLastKeyIndex);
        return index > 0 && index < NumKeys() && frame == mKeys[index].frame ? index + 1 : index;
    }

    List mKeys;
};

// ---- One class for each kind of value

class FloatKeys final : public TypedKeys<Keys<float, float>, float> {
public:
    using TypedKeys::TypedKeys;
    Keys<float, float>* AsFloatKeys() override { return &mKeys; }

    void SetFrame(float frame, float) override {
        if (Ready()) Write(FloatAt(frame, mLastKeyIndex));
    }

    float FloatAt(float frame, int& index) const override {
        const float *prev, *next;
        float t = 0;
        index = mKeys.AtFrame(frame, prev, next, t, index);
        if (!prev) return 0;
        switch (mInterpolation) {
        case kStep:
            return *prev;
        case kLinear:
            return Interp(*prev, *next, t);
        case kSpline:
            return prev == next || NumKeys() < 3 ? Interp(*prev, *next, t) : Curve(index, t);
        case kEase:
            return Interp(*prev, *next, Ease(t));
        default:
            return 0;
        }
    }

private:
    float Curve(int next, float t) const {
        const float values[] = {mKeys[std::max(next - 2, 0)].value, mKeys[next - 1].value, mKeys[next].value,
                                mKeys[std::min(next + 1, NumKeys() - 1)].value};
        return CalcSpline(t, values);
    }
};

class ColorKeys final : public TypedKeys<Keys<Color, Color>, Color> {
public:
    using TypedKeys::TypedKeys;
    Keys<Color, Color>* AsColorKeys() override { return &mKeys; }

    void SetFrame(float frame, float) override {
        if (Ready()) Write(ColorAt(frame, mLastKeyIndex).Pack());
    }

    Color ColorAt(float frame, int& index) const override {
        const Color *prev, *next;
        float t = 0;
        index = mKeys.AtFrame(frame, prev, next, t, index);
        Color color(0, 0, 0);
        if (prev && mInterpolation == kStep) return *prev;
        if (prev && mInterpolation == kLinear) Interp(*prev, *next, t, color);
        return color;
    }
};

class ObjectKeys final : public TypedKeys<ObjKeys, Yrn::Object*> {
public:
    using TypedKeys::TypedKeys;
    ObjKeys* AsObjectKeys() override { return &mKeys; }
    Yrn::Object* ObjectAt(float frame, int& index) const override { return HeldAt(frame, index); }

    void SetFrame(float frame, float) override {
        if (!Ready() || mException == kDirEvent) return;
        const ObjectStage *prev, *next;
        float t = 0;
        const int index = StepAt(frame, prev, next, t);
        if (mException == kHandleInterp) {
            if (prev) CallInterpHandler(prev->Ptr(), next->Ptr(), t);
            return;
        }
        const bool changed = std::exchange(mLastKeyIndex, index) != index;
        if (changed || mInterpolation != kStep) Write(prev ? prev->Ptr() : nullptr);
    }
    void SetToCurrentVal(int index) override {
        if (mException != kDirEvent) TypedKeys::SetToCurrentVal(index);
    }

    // The object's directory and its name: it may live in a subdirectory.
    void SyncKeys(Record& record, int revision) override {
        if (revision < 9) return record(mKeys);
        BinStream& stream = record.Stream();
        if (record.Saving()) {
            stream << NumKeys();
            for (const auto& key : mKeys) {
                WriteObjectName(stream, key.value ? key.value->Dir() : nullptr);
                stream << key;
            }
            return;
        }
        mKeys.clear();
        for (int count = stream.ReadCount(); count > 0 && !stream.Fail(); --count) {
            bool found;
            auto* const dir = dynamic_cast<ObjectDir*>(ReadObjectName(stream, mKeys.Owner(), nullptr, found));
            mKeys.Append(ReadObjectName(stream, mKeys.Owner(), dir, found), 0);
            stream >> mKeys.back().frame;
        }
    }
};

class BoolKeys final : public TypedKeys<Keys<bool, bool>, bool> {
public:
    using TypedKeys::TypedKeys;
    Keys<bool, bool>* AsBoolKeys() override { return &mKeys; }
    bool BoolAt(float frame, int& index) const override { return HeldAt(frame, index); }

    void SetFrame(float frame, float) override {
        if (!Ready() || mException != kNoException) return;
        const bool *prev, *next;
        float t = 0;
        const int index = StepAt(frame, prev, next, t);
        const bool changed = std::exchange(mLastKeyIndex, index) != index;
        if (changed || mInterpolation != kStep) Write(int(prev && *prev));
    }
};

class QuatKeys final : public TypedKeys<Keys<Quat, Quat>, Quat> {
public:
    using TypedKeys::TypedKeys;
    Keys<Quat, Quat>* AsQuatKeys() override { return &mKeys; }

    // The scale stays. A quaternion is never quite of length 1, which would add up over an evening.
    void SetFrame(float frame, float) override {
        if (!Ready() || mException != kTransQuat || mKeys.empty()) return;
        Vector3 scale;
        MakeScale(mTrans->LocalXfm().m, scale);
        Yrn::Matrix3 m;
        MakeRotMatrix(QuatAt(frame, mLastKeyIndex), m);
        Normalize(m, m);
        ScaleRotation(scale, m);
        mTrans->SetLocalRot(m);
    }
    void SetToCurrentVal(int index) override {
        if (mException != kTransQuat) return;
        Yrn::Matrix3 rotation;
        Normalize(mTrans->LocalXfm().m, rotation);
        mKeys[index].value.Set(rotation);
    }

    Quat QuatAt(float frame, int& index) const override {
        const Quat *prev, *next;
        float t = 0;
        index = mKeys.AtFrame(frame, prev, next, t, index);
        if (!prev) return PropKeys::QuatAt(frame, index);
        Quat rotation = *prev;
        if (mInterpolation == kSpline)
            QuatSpline(mKeys, frame, rotation);
        else if (mInterpolation != kStep)
            Interp(*prev, *next, mInterpolation == kEase ? Ease(t) : t, rotation);
        return rotation;
    }
};

class Vector3Keys final : public TypedKeys<Keys<Vector3, Vector3>, Vector3> {
public:
    using TypedKeys::TypedKeys;
    Keys<Vector3, Vector3>* AsVector3Keys() override { return &mKeys; }

    void SetFrame(float frame, float) override {
        if (!Ready()) return;
        if (mException == kTransPos) mTrans->SetLocalPos(Vector3At(frame, mLastKeyIndex));
        if (mException != kTransScale) return;
        Yrn::Matrix3 rotation;
        Normalize(mTrans->LocalXfm().m, rotation);
        ScaleRotation(Vector3At(frame, mLastKeyIndex), rotation);
        mTrans->SetLocalRot(rotation);
    }
    void SetToCurrentVal(int index) override {
        if (mException == kTransScale) MakeScale(mTrans->LocalXfm().m, mKeys[index].value);
        if (mException == kTransPos) mKeys[index].value = mTrans->LocalXfm().v;
    }

    Vector3 Vector3At(float frame, int& index) const override {
        const Vector3 *prev, *next;
        float t = 0;
        index = mKeys.AtFrame(frame, prev, next, t, index);
        Vector3 v;
        if (!prev) return v;
        switch (mInterpolation) {
        case kStep:
            return *prev;
        case kLinear:
            Interp(*prev, *next, t, v);
            break;
        case kSpline:
            InterpVector(mKeys, true, frame, v, nullptr);
            break;
        case kEase:
            Interp(*prev, *next, Ease(t), v);
            break;
        default:
            break;
        }
        return v;
    }
};

class SymbolKeys final : public TypedKeys<Keys<Symbol, Symbol>, Symbol> {
public:
    using TypedKeys::TypedKeys;
    Keys<Symbol, Symbol>* AsSymbolKeys() override { return &mKeys; }
    Symbol SymbolAt(float frame, int& index) const override { return HeldAt(frame, index); }

    void SetFrame(float frame, float) override {
        if (!Ready()) return;
        const Symbol *prev, *next;
        float t = 0;
        const int index = StepAt(frame, prev, next, t);
        if (mException == kHandleInterp) {
            if (prev) CallInterpHandler(*prev, *next, t);
            return;
        }
        const Symbol value = prev ? *prev : Symbol();
        const int last = std::exchange(mLastKeyIndex, index);
        if (mException == kMacro) {
            if (index != last || mInterpolation != kStep) WriteMacro(value);
        } else if (mInterpolation == kLinear) {
            Write(value);
        } else if (mInterpolation == kStep && index != last) {
            WritePassed(last, index);
            if (Ready()) Write(value);
        }
    }
    // A macro's number does not tell its name.
    void SetToCurrentVal(int index) override {
        if (mException != kMacro)
            TypedKeys::SetToCurrentVal(index);
        else if (index > 0)
            mKeys[index].value = mKeys[index - 1].value;
    }

private:
    // Every symbol is heard, however fast the frames go by. Any of them may change the track.
    void WritePassed(int last, int index) {
        for (int i = std::max(last, 0); i < index - 1 && HasKey(i) && Ready(); ++i) {
            Visit::Spend(1);
            Write(Symbol(mKeys[i].value));
        }
    }
    void WriteMacro(Symbol name) {
        if (const DataArray* const body = DataGetMacro(name)) Write(body->Int(0));
    }
};

template <class T>
std::unique_ptr<PropKeys> Make(PropKeys::AnimKeysType type, Yrn::Object* animation, Yrn::Object* target) {
    return std::make_unique<T>(type, animation, target);
}

constexpr bool StepsAlways(PropKeys::AnimKeysType type) {
    return type == PropKeys::kObject || type == PropKeys::kBool || type == PropKeys::kSymbol;
}

} // namespace

float CalcSpline(float t, const float* p) {
    return 0.5f * (2 * p[1] + (p[2] - p[0]) * t + (2 * p[0] - 5 * p[1] + 4 * p[2] - p[3]) * t * t +
                   (3 * p[1] - p[0] - 3 * p[2] + p[3]) * t * t * t);
}

// ---- The track

std::unique_ptr<PropKeys> PropKeys::New(AnimKeysType type, Yrn::Object* animation, Yrn::Object* target) {
    constexpr decltype(&Make<FloatKeys>) kMakers[kNumTypes] = {
        Make<FloatKeys>, Make<ColorKeys>,   Make<ObjectKeys>, Make<BoolKeys>,
        Make<QuatKeys>,  Make<Vector3Keys>, Make<SymbolKeys>};
    return type >= 0 && type < kNumTypes ? kMakers[type](type, animation, target) : nullptr;
}

PropKeys::PropKeys(AnimKeysType type, Yrn::Object* animation, Yrn::Object* target)
    : mTarget(animation, target), mInterpolation(StepsAlways(type) ? kStep : kLinear), mType(type) {}

PropKeys::Exception PropKeys::PropExceptionID(Yrn::Object* target, const DataArray* path) {
    static const Symbol kRotation("rotation"), kScale("scale"), kPosition("position"), kEvent("event");
    if (!target || !path || path->Size() != 1) return kNoException;
    const Symbol name = path->Node(0).LiteralSym();
    if (dynamic_cast<RndTransformable*>(target)) {
        if (name == kRotation) return kTransQuat;
        if (name == kScale) return kTransScale;
        if (name == kPosition) return kTransPos;
    }
    return name == kEvent && dynamic_cast<ObjectDir*>(target) ? kDirEvent : kNoException;
}

void PropKeys::SetPropExceptionID() {
    if (!mInterpHandler.Null())
        mException = kHandleInterp;
    else if (mException != kMacro)
        mException = PropExceptionID(mTarget, Prop());
    mTrans = dynamic_cast<RndTransformable*>(mTarget.Ptr());
}

void PropKeys::SetTarget(Yrn::Object* target) {
    if (target == mTarget) return;
    const bool ownPath = mException >= kTransQuat && mException <= kDirEvent;
    const bool keep = target && Prop() && (ownPath || GetPropertyVal(target, Prop()));
    if (!keep) mProp = DataArrayPtr();
    mTarget = target;
    SetPropExceptionID();
}

void PropKeys::SetProp(const DataArray* path) {
    if (path) mProp = DataArrayPtr(path->Clone(true, false));
    SetPropExceptionID();
}

void PropKeys::SetInterpHandler(Symbol handler) {
    mInterpHandler = handler;
    SetPropExceptionID();
}

// What a download names may only be a handler that the target's type has in the configuration, or one of
// those that blend between two objects: any other message could make the target do anything.
void PropKeys::CallInterpHandler(const DataNode& prev, const DataNode& next, float fraction) {
    static const Symbol kBlending[] = {"postproc_interp", "hist_lightpreset_interp"};
    const Message message(mInterpHandler, prev, next, fraction);
    if (!mDownloaded || Contains(kBlending, mInterpHandler))
        mTarget->Send(message);
    else
        mTarget->HandleType(message);
}

// ---- Records and copies

void PropKeys::Copy(const PropKeys* from) {
    mInterpolation = from->mInterpolation;
    mInterpHandler = from->mInterpHandler;
    mException = from->mException;
    mDownloaded = from->mDownloaded;
    SetPropExceptionID();
}

void PropKeys::SyncRecord(Record& record, int revision) {
    int type = mType;
    record(type, mTarget);
    if (record.Saving())
        record.Stream() << static_cast<const DataArray*>(Prop());
    else
        mProp = ReadPath(record.Stream());
    if (revision > 7) record(mInterpolation);
    if (revision < 11 && mInterpolation == kEase) {
        mInterpolation = kStep;
        mException = kMacro;
    }
    if (revision > 9) record(mInterpHandler);
    if (revision > 10) record(mException);
    if (record.Loading()) {
        mDownloaded = FileIsDownloaded(FilePath::sRoot.c_str());
        SetPropExceptionID();
    }
    SyncKeys(record, revision);
}

DataArrayPtr PropKeys::ReadPath(BinStream& stream) {
    return DataArrayPtr(DataReadRecord(stream, ScriptTrust::kObjectRecord));
}

bool PropKeys::IsPath(const DataArray* path) {
    return !path || std::all_of(path->begin(), path->end(), [](const DataNode& node) {
        return node.Type() == kDataSymbol || node.Type() == kDataInt;
    });
}

void PropKeys::Print() const {
    TheDebug << "      target: " << SafeName(mTarget) << "\n      property: " << Prop()
             << "\n      interpolation: " << int(mInterpolation) << "\n";
    for (int i = 0; i < NumKeys(); ++i) {
        TheDebug << "      ";
        PrintKey(i);
        TheDebug << "\n";
    }
}
