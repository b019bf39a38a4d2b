#pragma once
// The base of every engine object: a name inside a directory, an optional type that adds properties and
// message handlers from the configuration, script messages, properties by path, a binary record, and the list
// of references that point at it.
//
// How to write a class of objects:
//
//     class RndCam : public RndTransformable {
//         OBJECT_CLASS(RndCam, "Cam", RndTransformable);
//
//     public:
//         void SetFrustum(float near, float far, float yFov);
//         void SyncRecord(Record& record) override;
//         void Copy(const Yrn::Object* from, CopyType type) override;
//         ...
//
// OBJECT_CLASS gives its name in files and scripts, then the bases that answer what it does not, in order.
// Its source defines `RndCam::kMessages` and `RndCam::kProperties` (core/Face.h), and its unit's start-up
// calls `Yrn::Object::Register<RndCam>()`. A class that cannot be created by name uses OBJECT_MIXIN instead.
//
// Most classes keep nothing but their bases' records and fields of their own. OBJECT_RECORD names the current
// revision and those bases; the source then describes the fields once, for files and for copies:
//
//     OBJECT_RECORD(RndCam, 12, RndTransformable);
//
//     void RndCam::SyncFields(Record& record, int revision) {
//         record(mNearPlane, mFarPlane, mYFov);
//         if (revision > 1) record(mScreenRect);
//         if (record.Loading()) UpdateLocal(); // after a copy as well
//     }
//
// A directory's record is read in two halves: it uses DIR_RECORD (core/Dir.h) in the same way.

#include "core/Face.h"
#include "core/ObjRef.h"
#include "core/Record.h"
#include "core/TypeProps.h"

#include <vector>

class ObjectDir;

#define OBJECT_MIXIN(Class, className, ...)                                                                  \
public:                                                                                                      \
    using ScriptFace = FaceOf<Class __VA_OPT__(, ) __VA_ARGS__>;                                             \
    static const Messages<Class> kMessages;                                                                  \
    static const Properties<Class> kProperties;                                                              \
    static Symbol StaticClassName() {                                                                        \
        static const Symbol sName(className);                                                                \
        return sName;                                                                                        \
    }                                                                                                        \
    Symbol ClassName() const override { return StaticClassName(); }                                          \
                                                                                                             \
protected:                                                                                                   \
    bool AnswerMessage(Args args, Symbol name, DataNode& result) override {                                  \
        return ScriptFace::Answer(*this, args, name, result);                                                \
    }                                                                                                        \
    bool AnswerProperty(DataNode& value, DataArray* path, int index, PropOp op) override {                   \
        return ScriptFace::Sync(*this, value, path, index, op);                                              \
    }                                                                                                        \
                                                                                                             \
private:                                                                                                     \
    static_assert(true)

#define OBJECT_CLASS(Class, className, ...)                                                                  \
public:                                                                                                      \
    static Yrn::Object* NewObject() { return new Class; }                                                    \
    OBJECT_MIXIN(Class, className, __VA_ARGS__)

#define OBJECT_RECORD(Class, revision, ...)                                                                  \
public:                                                                                                      \
    void SyncFields(Record& record, int stored);                                                             \
    void SyncRecord(Record& record) override {                                                               \
        const int stored = record.Revision(revision);                                                        \
        EachBase<Class, __VA_ARGS__>::SyncRecord(*this, record);                                             \
        Class::SyncFields(record, stored);                                                                   \
    }                                                                                                        \
    OBJECT_COPIES_FIELDS(Class, revision, __VA_ARGS__)

#define OBJECT_COPIES_FIELDS(Class, revision, ...)                                                           \
    void Copy(const Yrn::Object* from, CopyType type) override {                                             \
        EachBase<Class, __VA_ARGS__>::Copy(*this, from, type);                                               \
        const auto* other = dynamic_cast<const Class*>(from);                                                \
        if (!other || other == this) return;                                                                 \
        Record::CopyFields(*other, *this,                                                                    \
                           [](Class& each, Record& record) { each.Class::SyncFields(record, revision); });   \
    }                                                                                                        \
                                                                                                             \
private:                                                                                                     \
    static_assert(true)

// The bases of a class, in order, for what each of them does to its part of an object.
template <class T, class... Bases> struct EachBase {
    static void SyncRecord(T& self, Record& record) { (self.Bases::SyncRecord(record), ...); }
    template <class From, class Type> static void Copy(T& self, const From* from, Type type) {
        (self.Bases::Copy(from, type), ...);
    }
};

namespace Yrn {

class Object : public ObjRef {
public:
    // How much Copy takes.
    enum CopyType : int {
        kCopyFull = 0,    // everything
        kCopyShared = 1,  // as full, but bulky content may be shared with the source
        kCopyPartial = 2, // the settings only: no type, and not what an object's own files supply
    };
    using Factory = Object* (*)();

    Object() : mTypeProps(this) {}
    ~Object() override;
    Object(const Object&) = delete;
    Object& operator=(const Object&) = delete;

    // Creation by class name. A later registration replaces an earlier one, so a back end can put its own
    // class under a general name.
    static void RegisterFactory(Symbol name, Factory factory);
    static bool RegisteredFactory(Symbol name);
    static std::vector<Symbol> RegisteredClasses();
    static Object* NewObject(Symbol name); // null, with a notice, for an unknown name
    template <class T> static T* New() {
        Object* object = NewObject(T::StaticClassName());
        T* typed = dynamic_cast<T*>(object);
        if (!typed) delete object;
        return typed;
    }
    template <class T> static void Register() { RegisterFactory(T::StaticClassName(), &T::NewObject); }
    static Symbol StaticClassName();
    static Object* NewObject() { return new Object; }
    virtual Symbol ClassName() const { return StaticClassName(); }

    // Its name and its place. A name belongs to one object of a directory: the latest takes it over.
    const char* Name() const { return mName; }
    ObjectDir* Dir() const { return mDir; }
    virtual void SetName(const char* name, ObjectDir* dir);
    void RemoveFromDir();
    virtual ObjectDir* DataDir();       // where names in its scripts are looked up
    virtual const char* FindPathName(); // a name for notices, with the file it comes from

    // Its type, chosen by name from the class's types in the configuration. Another type starts with no
    // property values.
    virtual void SetType(Symbol type);
    virtual void SetTypeDef(DataArray* def);
    Symbol Type() const;
    DataArray* TypeDef() const { return mTypeDef; }

    // Messages. The class and its bases answer first, then the built-in messages, then the type's handlers;
    // an answer of DataNode::Unhandled() means that nobody did. Send is for messages that the object must
    // know: a notice says when it doesn't. Offer is for those that it may ignore.
    DataNode Send(DataArray* message) { return Handle(message, true); }
    DataNode Offer(DataArray* message) { return Handle(message, false); }
    virtual DataNode Handle(DataArray* message, bool warn);            // what both do
    DataNode HandleType(DataArray* message);                           // the type's handlers alone
    virtual void Export(DataArray* /*message*/, bool /*typeFirst*/) {} // to its listeners: core/Msg.h

    // Properties by path: (name), (name index), (name index field) and so on. What no class table answers is
    // kept as a typed property. The node that Property returns is good until the next property is read;
    // one that is missing gives null, after a notice. TryProperty asks for one that need not be there.
    const DataNode* Property(DataArray* path);
    const DataNode* Property(Symbol name);
    const DataNode* TryProperty(DataArray* path);
    const DataNode* TryProperty(Symbol name);
    void SetProperty(DataArray* path, const DataNode& value);
    void SetProperty(Symbol name, const DataNode& value);
    int PropertySize(DataArray* path);
    void InsertProperty(DataArray* path, const DataNode& value);
    void RemoveProperty(DataArray* path);
    DataNode HandleProperty(DataArray* path, DataArray* message);
    virtual bool SyncProperty(DataNode& value, DataArray* path, int index, PropOp op);
    TypeProps& Props() { return mTypeProps; }

    // Its binary record. A class describes its record once, in SyncRecord, for reading and writing alike
    // (core/Record.h); PreLoad and PostLoad are for classes that read further files in between.
    virtual void SyncRecord(Record& record);
    virtual void Save(BinStream& stream);
    virtual void Load(BinStream& stream);
    virtual void PreLoad(BinStream& stream) { Load(stream); }
    virtual void PostLoad(BinStream& /*stream*/) {}
    virtual void Copy(const Object* from, CopyType type);
    virtual void Print() {}

    // For records that put fields between the object's type and its typed properties; the revision waits on a
    // stack, so that such records nest.
    void SaveType(BinStream& stream);
    void SaveRest(BinStream& stream);
    void LoadType(BinStream& stream);
    void LoadRest(BinStream& stream);
    static void PushRev(int revision);
    static int PopRev();
    // A load that is given up takes its waiting revisions along.
    static std::size_t RevDepth();
    static void CutRevs(std::size_t depth);

    // The references registered with this object, one entry a registration.
    void AddRef(ObjRef* ref);
    void Release(ObjRef* ref);
    const std::vector<ObjRef*>& Refs() const { return mRefs; } // the newest last
    // Gives every reference to `to`, which may be null.
    void ReplaceRefs(Object* to);

    Object* RefOwner() override { return this; }
    void Replace(Object* /*from*/, Object* /*to*/) override {}

protected:
    // The tables of the most derived class and its bases; written by OBJECT_CLASS.
    virtual bool AnswerMessage(Args /*args*/, Symbol /*name*/, DataNode& /*result*/) { return false; }
    virtual bool AnswerProperty(DataNode& /*value*/, DataArray* /*path*/, int /*index*/, PropOp /*op*/) {
        return false;
    }
    // What happens to a message that nobody answered.
    virtual DataNode Unanswered(DataArray* message, bool warn);

private:
    friend class ::ObjectDir;
    friend class ::ObjectId;

    TypeProps mTypeProps;
    DataArray* mTypeDef = nullptr;
    const char* mName = gNullStr;
    ObjectDir* mDir = nullptr;
    std::vector<ObjRef*> mRefs;
    ObjectId mId;
};

} // namespace Yrn

// For notices: the object's path name, or what stands for no object.
const char* PathName(const Yrn::Object* object);
const char* SafeName(const Yrn::Object* object);
