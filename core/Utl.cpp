#include "core/Utl.h"

#include "core/Config.h"
#include "core/Contains.h"
#include "core/Dir.h"
#include "core/FileUtil.h"
#include "core/MakeString.h"

#include <algorithm>
#include <cctype>

namespace {

const DataArray* ClassEntry(Symbol className, const char* tag) {
    return SystemConfig("objects", className, tag);
}

const DataArray* TypeEntry(Symbol className, Symbol type, const char* tag) {
    return SystemConfig("objects", className, "types", type, tag);
}

DataArrayPtr PathTo(Symbol name) { return DataArrayPtr(DataNode(name)); }
DataArrayPtr PathTo(Symbol name, int index) { return DataArrayPtr(DataNode(name), DataNode(index)); }

void CopyValueProperty(Yrn::Object* from, Yrn::Object* to, Symbol name) {
    const DataNode* const read = from->Property(name);
    if (!read) return;
    const DataNode value(*read); // the next read overwrites it
    const DataNode* const other = to->Property(name);
    if (!other) return;
    if (value.Type() == other->Type()) {
        to->SetProperty(name, value);
    } else if (value.Type() == kDataSymbol && other->Type() == kDataObject && from->Dir()) {
        if (Yrn::Object* const named = from->Dir()->FindObject(value.LiteralStr()))
            to->SetProperty(name, DataNode(named));
    }
}

void CopyArrayProperty(Yrn::Object* from, Yrn::Object* to, Symbol name) {
    for (int left = to->PropertySize(PathTo(name)); left > 0; --left) to->RemoveProperty(PathTo(name, 0));
    const int size = from->PropertySize(PathTo(name));
    for (int i = 0; i < size; ++i) {
        if (const DataNode* const value = from->Property(PathTo(name, i)))
            to->InsertProperty(PathTo(name, i), DataNode(*value));
    }
}

int SubDirHashUsed(ObjectDir* dir) {
    if (!dir) return 0;
    int used = dir->HashUsed();
    for (const auto& sub : dir->SubDirs()) used += SubDirHashUsed(sub);
    return used;
}

int SubDirStringUsed(ObjectDir* dir) {
    if (!dir) return 0;
    int used = dir->StringUsed();
    for (const auto& sub : dir->SubDirs()) used += SubDirStringUsed(sub);
    return used;
}

bool KeptLoaded(const Yrn::Object* object) {
    const auto* const dir = dynamic_cast<const ObjectDir*>(object);
    return dir && dir->HasDirPtrs();
}

// What a subdirectory's own objects hold of it goes to the directory that they are about to move into.
void RedirectOwnRefs(ObjectDir* sub, ObjectDir* to) {
    const std::vector<ObjRef*> refs = sub->Refs();
    for (auto ref = refs.rbegin(); ref != refs.rend(); ++ref) {
        if (!Contains(sub->Refs(), *ref)) continue;
        const Yrn::Object* const owner = (*ref)->RefOwner();
        if (owner && owner->Dir() == sub) (*ref)->Replace(sub, to);
    }
}

} // namespace

// ---- Classes

bool IsASubclass(Symbol child, Symbol parent) {
    return parent == "Object" || parent == child || RecurseSuperClassesSearch(child, parent);
}

bool RecurseSuperClassesSearch(Symbol className, Symbol target) {
    const DataArray* const supers = ClassEntry(className, "superclasses");
    for (int i = 1; supers && i < supers->Size(); ++i) {
        if (supers->Sym(i) == target || RecurseSuperClassesSearch(supers->Sym(i), target)) return true;
    }
    return false;
}

void RecurseSuperClasses(Symbol className, std::vector<Symbol>& out) {
    const DataArray* const supers = ClassEntry(className, "superclasses");
    for (int i = 1; supers && i < supers->Size(); ++i) {
        if (!Contains(out, supers->Sym(i))) out.push_back(supers->Sym(i));
        RecurseSuperClasses(supers->Sym(i), out);
    }
}

void InitObject(Yrn::Object* object) {
    DataArray* const init = SystemConfig("objects", object->ClassName(), "init");
    if (init) init->ExecuteScript(1, object, nullptr, 0);
}

// An entry is (name kind ...): a kind that is a symbol makes a value, unless it is a script; (indent entries
// ...) groups entries; a kind that is (array ...) makes an array property.
void WalkProps(const DataArray* editor, std::vector<Symbol>& values, std::vector<Symbol>* arrays) {
    for (int i = 1; editor && i < editor->Size(); ++i) {
        if (editor->Type(i) != kDataArray) continue;
        const DataArray* const entry = editor->LiteralArray(i);
        const DataNode& kind = entry->Node(1);
        if (kind.Type() == kDataSymbol) {
            if (kind.LiteralSym() != "script") values.push_back(entry->LiteralSym(0));
        } else if (kind.Type() == kDataArray) {
            const Symbol word = kind.LiteralArray()->LiteralSym(0);
            if (word == "indent")
                WalkProps(kind.LiteralArray(), values, arrays);
            else if (word == "array" && arrays)
                arrays->push_back(entry->LiteralSym(0));
        }
    }
}

void ListProperties(std::vector<Symbol>& values, Symbol className, Symbol type, std::vector<Symbol>* arrays) {
    if (!type.Null()) WalkProps(TypeEntry(className, type, "editor"), values, arrays);
    std::vector<Symbol> classes = {className};
    RecurseSuperClasses(className, classes);
    if (!Contains(classes, "Object")) classes.push_back("Object");
    for (const Symbol each : classes) WalkProps(ClassEntry(each, "editor"), values, arrays);
}

// ---- Copies

Yrn::Object* CopyObject(Yrn::Object* from, Yrn::Object* to, Yrn::Object::CopyType type, bool copyProxy) {
    to->Copy(from, type);
    if (!copyProxy) {
        CopyTypeProperties(from, to);
        return to;
    }
    ObjectDir* const source = dynamic_cast<ObjectDir*>(from);
    ObjectDir* const target = dynamic_cast<ObjectDir*>(to);
    if (source && target) target->SetProxyFile(source->ProxyFile(), false);
    return to;
}

Yrn::Object* CloneObject(Yrn::Object* object, bool shared) {
    Yrn::Object* const clone = Yrn::Object::NewObject(object->ClassName());
    return clone ? CopyObject(object, clone, shared ? Yrn::Object::kCopyShared : Yrn::Object::kCopyFull, true)
                 : nullptr;
}

void CopyTypeProperties(Yrn::Object* from, Yrn::Object* to) {
    const DataArray* const typeDef = from->TypeDef();
    if (!typeDef || from->ClassName() == to->ClassName()) return;
    std::vector<Symbol> fromValues, fromArrays, toValues, toArrays;
    WalkProps(typeDef->FindArray(Symbol("editor")), fromValues, &fromArrays);
    ListProperties(toValues, to->ClassName(), to->Type(), &toArrays);
    std::sort(fromValues.begin(), fromValues.end());
    std::sort(fromArrays.begin(), fromArrays.end());
    for (const Symbol name : fromValues) {
        if (Contains(toValues, name) && typeDef->FindArray(name)) CopyValueProperty(from, to, name);
    }
    for (const Symbol name : fromArrays) {
        if (Contains(toArrays, name) && typeDef->FindArray(name)) CopyArrayProperty(from, to, name);
    }
}

void ReplaceObject(Yrn::Object* from, Yrn::Object* to, bool deleteFrom, bool copyProxy) {
    if (from == to) return;
    const bool keptLoaded = KeptLoaded(from); // by references that are about to leave it
    const String name(from->Name());
    ObjectDir* const dir = from->Dir();
    const bool inItself = static_cast<Yrn::Object*>(dir) == from;
    from->SetName(nullptr, nullptr);
    to->SetName(name.c_str(), inItself ? dynamic_cast<ObjectDir*>(to) : dir);
    CopyObject(from, to, Yrn::Object::kCopyFull, copyProxy);
    from->ReplaceRefs(to);
    if (deleteFrom || keptLoaded) delete from;
}

// ---- Merging

void MergeObjects(Yrn::Object* from, ObjectDir* fromDir, Yrn::Object* to, ObjectDir* toDir,
                  MergeFilter& filter, bool subDirs) {
    if (from == to) return;
    if (to) from->ReplaceRefs(to);
    if (!subDirs && from->Dir() != fromDir) return;
    const MergeFilter::Action action = filter.Filter(from, to);
    if (action == MergeFilter::kKeep) return;
    if (!to)
        from->SetName(String(from->Name()).c_str(), toDir);
    else
        to->Copy(from, action == MergeFilter::kMerge ? Yrn::Object::kCopyPartial : Yrn::Object::kCopyFull);
}

void MergeDirs(ObjectDir* from, ObjectDir* to, MergeFilter& filter, bool subDirs) {
    if (from == to) return;
    const bool keptLoaded = KeptLoaded(from); // by references that are about to leave it
    const std::vector<ObjectId> objects = from->ObjectIds(subDirs);
    MergeObjects(from, from, to, to, filter, false);
    CopyTypeProperties(from, to);
    for (const auto& sub : from->SubDirs()) {
        if (subDirs && sub) RedirectOwnRefs(sub, to);
    }
    for (const ObjectId id : objects) {
        Yrn::Object* const object = id.Get();
        if (object && object != from)
            MergeObjects(object, from, to->FindObject(object->Name()), to, filter, subDirs);
    }
    if (keptLoaded) delete from;
}

void ReserveToFit(ObjectDir* from, ObjectDir* to, int extraObjects) {
    extraObjects = std::max(0, extraObjects);
    to->Reserve(2 * (to->HashUsed() + SubDirHashUsed(from) + extraObjects),
                to->StringUsed() + SubDirStringUsed(from) + 10 * extraObjects);
}

// ---- Names and paths

const char* NextName(const char* name, ObjectDir* dir) {
    if (!dir->FindObject(name)) return name;
    const String extension(FileGetExt(name));
    String base(FileGetBase(name));
    int digits = 0;
    while (digits < static_cast<int>(base.length()) &&
           std::isdigit(static_cast<unsigned char>(base.rindex(-1 - digits))))
        ++digits;
    const unsigned stem = base.length() - digits;
    // Nine digits are as far as a number can be trusted to count on.
    int number = digits <= 9 ? std::atoi(base.c_str() + stem) : 0;
    base.erase(stem);
    const char* next;
    do {
        next = extension.empty() ? MakeString("%s%02d", base, ++number)
                                 : MakeString("%s%02d.%s", base, ++number, extension);
    } while (dir->FindObject(next));
    return next;
}

DataNode ObjectList(ObjectDir* dir, Symbol className, bool withEmpty) {
    DataArrayPtr names;
    if (withEmpty) names->Append("");
    if (!dir) return DataNode(names);
    for (ObjDirItr<Yrn::Object> object(dir, true); object; ++object) {
        if (IsASubclass(object->ClassName(), className)) names->Append(object->Name());
    }
    names->SortNodes();
    return DataNode(names);
}

bool IsPropPathValid(Yrn::Object* object, DataArray* path) {
    for (int i = 1; i < path->Size(); ++i) {
        if (path->Type(i) != kDataInt) continue;
        DataArrayPtr prefix(path->Clone(false, false));
        prefix->Resize(i);
        if (path->Int(i) < 0 || path->Int(i) >= object->PropertySize(prefix)) return false;
    }
    return true;
}

const DataNode* GetPropertyVal(Yrn::Object* object, DataArray* path) {
    return IsPropPathValid(object, path) ? object->TryProperty(path) : nullptr;
}

bool PathCompare(const DataArray* a, const DataArray* b) {
    if (a == b) return true;
    if (!a || !b || a->Size() != b->Size()) return false;
    for (int i = 0; i < a->Size(); ++i) {
        if (a->Type(i) != b->Type(i)) return false;
        const DataType type = a->Type(i);
        if ((type == kDataInt || type == kDataSymbol || type == kDataString) && !(a->Node(i) == b->Node(i)))
            return false;
    }
    return true;
}
