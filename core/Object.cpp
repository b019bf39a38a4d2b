#include "core/Object.h"

#include "core/Config.h"
#include "core/DataUtl.h"
#include "core/Debug.h"
#include "core/Dir.h"
#include "core/DirLoader.h"
#include "core/FileUtil.h"
#include "core/MakeString.h"
#include "core/MemTrack.h"
#include "core/Record.h"
#include "core/Slip.h"
#include "core/Utl.h"

#include <algorithm>
#include <map>

namespace {

constexpr int kObjectRevision = 2; // 0: no note; below 2: typed properties in their old form

// None of this is ever destroyed: objects come and go until the very end.
auto& sFactories = *new std::map<Symbol, Yrn::Object::Factory>;
auto& sRevs = *new std::vector<int>;
DataNode& sKeptValue = *new DataNode; // of the property that a class answered last

// A path of one name. Reading a property may read another one by name, so every level has an array of its
// own; they are kept for the next time.
class NamePath {
public:
    explicit NamePath(Symbol name) {
        if (sDepth == sArrays.size()) sArrays.push_back(new DataArray(1));
        mArray = sArrays[sDepth++];
        mArray->Node(0) = DataNode(name);
    }
    ~NamePath() { --sDepth; }
    operator DataArray*() const { return mArray; }

private:
    static inline auto& sArrays = *new std::vector<DataArray*>;
    static inline std::size_t sDepth = 0;
    DataArray* mArray;
};

DataArrayPtr ElementPath(Symbol name, int index) { return DataArrayPtr(DataNode(name), DataNode(index)); }

// Messages name a property by a symbol or by a path.
const DataNode* PropertyOf(Yrn::Object& object, const DataNode& property) {
    return property.Type() == kDataSymbol ? object.Property(property.LiteralSym())
                                          : object.Property(property.LiteralArray());
}
const DataNode* TryPropertyOf(Yrn::Object& object, const DataNode& property) {
    return property.Type() == kDataSymbol ? object.TryProperty(property.LiteralSym())
                                          : object.TryProperty(property.LiteralArray());
}

DataNode OnGet(Yrn::Object& object, Args args) {
    const DataNode property = args.Value(0);
    const DataNode* const value =
        args.Has(1) ? TryPropertyOf(object, property) : PropertyOf(object, property);
    if (value) return *value;
    return args.Has(1) ? args.Literal(1) : DataNode(0);
}

DataNode OnGetArray(Yrn::Object& object, Args args) {
    const Symbol name = args.Sym(0);
    const int size = object.PropertySize(NamePath(name));
    DataArrayPtr values(new DataArray(size));
    for (int i = 0; i < size; ++i) {
        if (const DataNode* value = object.Property(ElementPath(name, i))) values->Node(i) = *value;
    }
    return DataNode(values);
}

void OnSet(Yrn::Object& object, Args args) {
    for (int i = 0; i + 1 < args.Size(); i += 2) {
        const DataNode property = args.Value(i);
        const DataNode value = args.Value(i + 1);
        if (property.Type() == kDataSymbol)
            object.SetProperty(property.LiteralSym(), value);
        else
            object.SetProperty(property.LiteralArray(), value);
    }
}

// The commands may drop any of the references, so they are run over the owners that there were.
void OnIterateRefs(Yrn::Object& object, Args args) {
    std::vector<ObjectId> owners;
    for (auto ref = object.Refs().rbegin(); ref != object.Refs().rend(); ++ref)
        owners.emplace_back((*ref)->RefOwner());
    args.ExecuteForEach(0, owners);
}

void OnSetName(Yrn::Object& object, Args args) {
    object.SetName(args.Str(0), args.Has(1) ? args.Obj<ObjectDir>(1) : object.Dir());
}

const Messages<Yrn::Object> kBuiltInMessages = {
    {"get", OnGet},
    {"get_array", OnGetArray},
    {"size", &Yrn::Object::PropertySize},
    {"set", OnSet},
    {"insert", [](Yrn::Object& object, Args args) { object.InsertProperty(args.Array(0), args.Value(1)); }},
    {"remove", &Yrn::Object::RemoveProperty},
    {"has", [](Yrn::Object& object, Args args) { return TryPropertyOf(object, args.Value(0)) != nullptr; }},
    {"prop_handle",
     [](Yrn::Object& object, Args args) { return object.HandleProperty(args.Array(0), args.Message()); }},
    {"copy", &Yrn::Object::Copy},
    {"replace", &Yrn::Object::Replace},
    {"class_name", &Yrn::Object::ClassName},
    {"name", &Yrn::Object::Name},
    {"note", [](Yrn::Object&) { return ""; }},
    {"set_note", [](Yrn::Object&, Args args) { args.Value(0); }},
    {"iterate_refs", OnIterateRefs},
    {"dir", [](Yrn::Object& object) { return static_cast<Yrn::Object*>(object.Dir()); }},
    {"set_name", OnSetName},
    {"set_type", &Yrn::Object::SetType},
    {"is_a", [](Yrn::Object& object, Args args) { return IsASubclass(object.ClassName(), args.Sym(0)); }},
    {"get_type", &Yrn::Object::Type},
};

} // namespace

const char* PathName(const Yrn::Object* object) {
    return object ? const_cast<Yrn::Object*>(object)->FindPathName() : "NULL Object";
}

const char* SafeName(const Yrn::Object* object) { return object ? object->Name() : "NULL"; }

namespace Yrn {

// ---- Creation and end

Symbol Object::StaticClassName() {
    static const Symbol sName("Object");
    return sName;
}

void Object::RegisterFactory(Symbol name, Factory factory) { sFactories[name] = factory; }

bool Object::RegisteredFactory(Symbol name) { return sFactories.contains(name); }

std::vector<Symbol> Object::RegisteredClasses() {
    std::vector<Symbol> names;
    for (const auto& [name, factory] : sFactories) names.push_back(name);
    return names;
}

Object* Object::NewObject(Symbol name) {
    const auto factory = sFactories.find(name);
    if (factory != sFactories.end()) {
        Object* const object = factory->second();
        MemTrackObject(object);
        return object;
    }
    TheDebug.Notify(MakeString("Can't make an object of the unknown class %s", name));
    return nullptr;
}

Object::~Object() {
    if (mTypeDef) std::exchange(mTypeDef, nullptr)->Release();
    RemoveFromDir();
    ReplaceRefs(nullptr);
    if (gDataThis == this) DataSetThis(nullptr);
    mTypeProps.ClearAll();
    mId.Retire();
}

// ---- References

void Object::AddRef(ObjRef* ref) {
    if (ref->RefOwner() != this) mRefs.push_back(ref);
}

void Object::Release(ObjRef* ref) {
    if (ref->RefOwner() == this) return;
    const auto newest = std::find(mRefs.rbegin(), mRefs.rend(), ref);
    if (newest != mRefs.rend()) mRefs.erase(std::next(newest).base());
}

// A reference may hold several entries and let go of all of them at once, or destroy others. So the newest is
// looked up again each time, and one that did not let go is struck out, lest this never ends.
void Object::ReplaceRefs(Object* to) {
    while (!mRefs.empty()) {
        ObjRef* const ref = mRefs.back();
        const std::size_t before = mRefs.size();
        ref->Replace(this, to);
        if (mRefs.size() < before) continue;
        const auto kept = std::find(mRefs.rbegin(), mRefs.rend(), ref);
        if (kept != mRefs.rend()) mRefs.erase(std::next(kept).base());
    }
}

// ---- Name and place

void Object::SetName(const char* name, ObjectDir* dir) {
    RemoveFromDir();
    mName = gNullStr;
    mDir = nullptr;
    if (!name || !*name || !dir) return;
    ObjectDir::Entry* const entry = dir->FindEntry(name, true);
    if (entry->object) dir->Displace(entry->object);
    entry->object = this;
    mName = entry->name;
    mDir = dir;
    dir->AddedObject(this);
}

void Object::RemoveFromDir() {
    if (!mDir) return;
    mDir->RemovingObject(this);
    mDir->Forget(this);
}

ObjectDir* Object::DataDir() { return mDir ? mDir : ObjectDir::sMainDir; }

const char* Object::FindPathName() {
    const char* const name = *mName ? mName : ClassName().Str();
    ObjectDir* const dir = DataDir();
    if (!dir) return name;
    const char* file = "";
    if (dir->GetLoader())
        file = dir->GetLoader()->File().c_str();
    else if (!dir->ProxyFile().empty())
        file = dir->ProxyFile().c_str();
    else
        file = dir->PathName();
    if (*file) return MakeString("%s (%s)", name, FileLocalize(file, nullptr));
    if (dir != this && *dir->Name()) return MakeString("%s/%s", dir->Name(), name);
    if (mDir && *mDir->PathName())
        return MakeString("%s (%s)", name, FileLocalize(mDir->PathName(), nullptr));
    return name;
}

// ---- Type

void Object::SetType(Symbol type) {
    if (type.Null()) return SetTypeDef(nullptr);
    static const Symbol kObjects("objects"), kTypes("types");
    DataArray* const def = SystemConfig(kObjects, ClassName(), kTypes, type);
    if (!def)
        TheDebug.Notify(MakeString("%s: the class %s has no type %s", PathName(this), ClassName(), type));
    SetTypeDef(def);
}

void Object::SetTypeDef(DataArray* def) {
    if (def == mTypeDef) return;
    mTypeProps.ClearAll();
    if (def) def->AddRef();
    if (mTypeDef) mTypeDef->Release();
    mTypeDef = def;
}

Symbol Object::Type() const { return mTypeDef ? mTypeDef->Node(0).LiteralSym() : Symbol(); }

// ---- Messages

DataNode Object::Handle(DataArray* message, bool warn) {
    const Args args(message);
    const Symbol name = args.Name();
    DataNode result;
    if (AnswerMessage(args, name, result) || kBuiltInMessages.Answer(*this, args, name, result))
        return result;
    const ObjectId self(this); // its handler may delete it
    result = HandleType(message);
    return result.Type() == kDataUnhandled && self ? Unanswered(message, warn) : result;
}

DataNode Object::HandleType(DataArray* message) {
    DataArray* const handler = mTypeDef ? mTypeDef->FindArray(message->Sym(1)) : nullptr;
    return handler ? handler->ExecuteScript(1, this, message, 2) : DataNode::Unhandled();
}

DataNode Object::Unanswered(DataArray* message, bool warn) {
    if (warn) TheDebug.Notify(MakeString("%s doesn't handle %s", PathName(this), message->Sym(1)));
    return DataNode::Unhandled();
}

// ---- Properties

bool Object::SyncProperty(DataNode& value, DataArray* path, int index, PropOp op) {
    return index == path->Size() || AnswerProperty(value, path, index, op);
}

const DataNode* Object::TryProperty(DataArray* path) {
    if (path && path->Size() > 0) {
        sKeptValue = DataNode(0);
        if (SyncProperty(sKeptValue, path, 0, kPropGet)) return &sKeptValue;

        const Symbol key = path->Sym(0);
        const DataNode* value = mTypeProps.KeyValue(key);
        if (!value && mTypeDef) {
            const DataArray* const def = mTypeDef->FindArray(key);
            if (def && def->Size() > 1) value = def->Evaluate(1);
        }
        if (value && path->Size() == 1) return value;
        if (value && path->Size() == 2 && value->Type() == kDataArray) {
            const DataArray* const elements = value->LiteralArray();
            const int i = path->Int(1);
            if (i >= 0 && i < elements->Size()) return &elements->Node(i);
        }
    }
    return nullptr;
}

const DataNode* Object::Property(DataArray* path) {
    const DataNode* const value = TryProperty(path);
    if (!value)
        TheDebug.Notify(
            MakeString("%s: property %s not found", PathName(this), path ? path->Sym(0) : Symbol("<none>")));
    return value;
}

const DataNode* Object::Property(Symbol name) { return Property(NamePath(name)); }
const DataNode* Object::TryProperty(Symbol name) { return TryProperty(NamePath(name)); }

void Object::SetProperty(DataArray* path, const DataNode& value) {
    if (!path || path->Size() == 0) return;
    DataNode given(value);
    if (SyncProperty(given, path, 0, kPropSet)) return;
    if (!mTypeDef || !mTypeDef->FindArray(path->Sym(0)))
        ReportSlip(path->Size() == 1 ? "%s has no property %s" : "%s has no such part of %s", mName,
                   path->Str(0));
    if (path->Size() == 1)
        mTypeProps.SetKeyValue(path->Sym(0), value);
    else
        mTypeProps.SetArrayValue(path->Sym(0), path->Int(1), value, mTypeDef);
}

void Object::SetProperty(Symbol name, const DataNode& value) { SetProperty(NamePath(name), value); }

int Object::PropertySize(DataArray* path) {
    if (!path || path->Size() == 0) return 0;
    DataNode size;
    if (SyncProperty(size, path, 0, kPropSize)) return size.LiteralInt();
    const DataNode* const value = Property(path);
    const DataArray* const elements = value && value->Type() == kDataArray ? value->LiteralArray() : nullptr;
    return elements ? elements->Size() : 0;
}

void Object::InsertProperty(DataArray* path, const DataNode& value) {
    if (!path || path->Size() == 0) return;
    DataNode given(value);
    if (!SyncProperty(given, path, 0, kPropInsert) && path->Size() > 1)
        mTypeProps.InsertArrayValue(path->Sym(0), path->Int(1), value, mTypeDef);
}

void Object::RemoveProperty(DataArray* path) {
    if (!path || path->Size() == 0) return;
    DataNode unused;
    if (!SyncProperty(unused, path, 0, kPropRemove) && path->Size() > 1)
        mTypeProps.RemoveArrayValue(path->Sym(0), path->Int(1), mTypeDef);
}

DataNode Object::HandleProperty(DataArray* path, DataArray* message) {
    DataNode value(message, kDataArray);
    if (path && path->Size() > 0 && SyncProperty(value, path, 0, kPropHandle)) return value;
    TheDebug.Notify(MakeString("%s: property %s handles nothing", PathName(this),
                               path && path->Size() > 0 ? path->Sym(0) : Symbol("<none>")));
    return DataNode(0);
}

// ---- Record

void Object::Save(BinStream& stream) {
    Record record(stream, Record::kSave);
    SyncRecord(record);
}

void Object::Load(BinStream& stream) {
    Record record(stream, Record::kLoad);
    SyncRecord(record);
}

void Object::SyncRecord(Record& record) {
    if (record.Saving()) {
        SaveType(record.Stream());
        SaveRest(record.Stream());
    } else {
        LoadType(record.Stream());
        LoadRest(record.Stream());
    }
}

void Object::SaveType(BinStream& stream) { stream << kObjectRevision << Type(); }

void Object::SaveRest(BinStream& stream) {
    mTypeProps.Save(stream);
    stream << ""; // the note, which nobody keeps
}

void Object::LoadType(BinStream& stream) {
    Record record(stream, Record::kLoad);
    const int revision = record.Revision(kObjectRevision);
    Symbol type;
    record(type);
    SetType(type);
    PushRev(revision);
}

void Object::LoadRest(BinStream& stream) {
    const int revision = PopRev();
    mTypeProps.Load(stream, revision < 2);
    String note;
    if (revision > 0) stream >> note;
}

void Object::PushRev(int revision) { sRevs.push_back(revision); }

int Object::PopRev() {
    if (sRevs.empty()) return 0;
    const int revision = sRevs.back();
    sRevs.pop_back();
    return revision;
}

std::size_t Object::RevDepth() { return sRevs.size(); }

void Object::CutRevs(std::size_t depth) {
    if (depth < sRevs.size()) sRevs.resize(depth);
}

void Object::Copy(const Object* from, CopyType type) {
    if (type == kCopyPartial || !from || from == this) return;
    if (from->ClassName() == ClassName()) {
        SetTypeDef(from->mTypeDef);
        mTypeProps = from->mTypeProps;
    } else if (mTypeDef || from->mTypeDef) {
        TheDebug.Notify(MakeString("Can't copy the type of %s to %s", PathName(from), PathName(this)));
    }
}

} // namespace Yrn
