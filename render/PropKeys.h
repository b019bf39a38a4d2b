#pragma once
// One track of a property animation: keys for one property of one object. Each frame the value is worked out
// and written into the property. Some paths have a meaning of their own: the rotation, scale and position of
// an object go straight into its transform, and the triggers of a directory's "event" are fired by the
// animation (render/PropAnim.h).

#include "core/Color.h"
#include "core/DataArray.h"
#include "core/Rot.h"
#include "render/RefKeys.h"

#include <memory>

class Record;
class RndTransformable;

using ObjectStage = ObjPtr<Yrn::Object>;
using ObjKeys = RefKeys<Yrn::Object>;

class PropKeys {
public:
    // What a track's keys are, as files have it.
    enum AnimKeysType : int { kFloat, kColor, kObject, kBool, kQuat, kVector3, kSymbol, kNumTypes };
    // Between the keys, as files have it. Objects, booleans and symbols always step; with another kind than
    // that they are written every frame.
    enum Interpolation : int { kStep, kLinear, kSpline, kSlerp, kEase };
    // Where the value goes, as files have it.
    enum Exception : int {
        kNoException, // into the property
        kTransQuat,   // an object's rotation
        kTransScale,
        kTransPos,
        kDirEvent,     // triggers that the animation fires
        kHandleInterp, // to the interpolation handler
        kMacro,        // into the property, as the number that the symbol is a macro for
    };

    // The animation owns the track, and hears when the target goes. Null for a type that is none.
    static std::unique_ptr<PropKeys> New(AnimKeysType type, Yrn::Object* animation, Yrn::Object* target);
    virtual ~PropKeys() = default;
    PropKeys(const PropKeys&) = delete;
    PropKeys& operator=(const PropKeys&) = delete;

    // What it animates. With a target that lacks the property, the track loses its path.
    AnimKeysType Type() const { return mType; }
    Yrn::Object* Target() const { return mTarget; }
    DataArray* Prop() const { return mProp->Size() > 0 ? mProp.Get() : nullptr; }
    void SetTarget(Yrn::Object* target);
    void SetProp(const DataArray* path);

    // How. An interpolation handler is a message that the target gets each frame in place of a new value:
    // with the value before, the one after and the fraction between them. For objects and symbols.
    Interpolation GetInterpolation() const { return mInterpolation; }
    void SetInterpolation(Interpolation interpolation) { mInterpolation = interpolation; }
    Symbol InterpHandler() const { return mInterpHandler; }
    void SetInterpHandler(Symbol handler);
    Exception PropExceptionID() const { return mException; }
    static Exception PropExceptionID(Yrn::Object* target, const DataArray* path);

    // Playing. What steps is written when another key comes into force, and after StartAnim.
    virtual void SetFrame(float frame, float blend) = 0;
    void StartAnim() { mLastKeyIndex = -1; }

    // Keys
    virtual int NumKeys() const = 0;
    virtual float EndFrame() const = 0;
    virtual bool FrameFromIndex(int index, float& frame) const = 0; // false when there is no such key
    virtual int SetKey(float frame) = 0; // keeps the target's value; answers where, or -1 without a target
    virtual void SetToCurrentVal(int index) = 0;
    virtual void CloneKey(int index) = 0;
    virtual int RemoveKey(int index) = 0; // answers how many are left
    virtual Keys<float, float>* AsFloatKeys() { return nullptr; }
    virtual Keys<Yrn::Color, Yrn::Color>* AsColorKeys() { return nullptr; }
    virtual ObjKeys* AsObjectKeys() { return nullptr; }
    virtual Keys<bool, bool>* AsBoolKeys() { return nullptr; }
    virtual Keys<Yrn::Quat, Yrn::Quat>* AsQuatKeys() { return nullptr; }
    virtual Keys<Vector3, Vector3>* AsVector3Keys() { return nullptr; }
    virtual Keys<Symbol, Symbol>* AsSymbolKeys() { return nullptr; }

    // The value at a frame, which a track answers for its own type. `index` becomes that of the key at the
    // frame or after it; who passes the last answer in mostly saves the search.
    virtual float FloatAt(float, int& /*index*/) const { return 0; }
    virtual Yrn::Color ColorAt(float, int& /*index*/) const { return {0, 0, 0}; }
    virtual Yrn::Object* ObjectAt(float, int& /*index*/) const { return nullptr; }
    virtual bool BoolAt(float, int& /*index*/) const { return false; }
    virtual Yrn::Quat QuatAt(float, int& /*index*/) const { return {0, 0, 0, 1}; }
    virtual Vector3 Vector3At(float, int& /*index*/) const { return {}; }
    virtual Symbol SymbolAt(float, int& /*index*/) const { return {}; }

    // Values as scripts have them: colours packed, vectors and quaternions as arrays.
    virtual DataNode KeyVal(int index) const = 0;
    virtual void SetKeyVal(float frame, const DataNode& value) = 0;
    virtual void ReplaceKeyVal(int index, const DataNode& value) = 0; // nothing for vectors and quaternions

    virtual void Copy(const PropKeys* from); // all but the target and the property
    // Both with the revision of the animation's record.
    void SyncRecord(Record& record, int revision);
    virtual void SyncKeys(Record& record, int revision) = 0;
    static DataArrayPtr ReadPath(BinStream& stream);
    // A path is made of names and numbers. A track with anything else must not be kept: the path is looked at
    // each frame, and would run it.
    static bool IsPath(const DataArray* path);
    void Print() const;

protected:
    PropKeys(AnimKeysType type, Yrn::Object* animation, Yrn::Object* target);

    virtual void PrintKey(int index) const = 0;
    void SetPropExceptionID();
    bool Ready() const { return mTarget && mProp->Size() > 0; }
    void Write(const DataNode& value) { mTarget->SetProperty(mProp.Get(), value); }
    void CallInterpHandler(const DataNode& prev, const DataNode& next, float fraction);

    ObjOwnerPtr<Yrn::Object> mTarget;
    DataArrayPtr mProp;                 // empty for none
    RndTransformable* mTrans = nullptr; // the target, if it has a place
    Exception mException = kNoException;
    Interpolation mInterpolation;
    int mLastKeyIndex = -1;

private:
    AnimKeysType mType;
    Symbol mInterpHandler;
    bool mDownloaded = false;
};

// The curve between the two middle ones of four values, at 0 to 1.
float CalcSpline(float t, const float* p);
