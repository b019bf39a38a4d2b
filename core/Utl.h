#pragma once
// What objects and directories need beyond themselves: the class tree that the configuration declares,
// copying, cloning, replacing and merging objects, and the property lists of classes.

#include "core/Object.h"

#include <vector>

class ObjectDir;

// ---- Classes, as `objects` in the configuration declares them

// Whether `child` is `parent` or lists it among its superclasses, however far up. Everything is an "Object".
bool IsASubclass(Symbol child, Symbol parent);
bool RecurseSuperClassesSearch(Symbol className, Symbol target);
// Every ancestor once, each before its own ancestors.
void RecurseSuperClasses(Symbol className, std::vector<Symbol>& out);
// Runs the class's `init` commands for a new object.
void InitObject(Yrn::Object* object);

// The names of a class's properties, of its type first and of its superclasses after it; array properties go
// to `arrays` when that is given.
void ListProperties(std::vector<Symbol>& values, Symbol className, Symbol type,
                    std::vector<Symbol>* arrays = nullptr);
void WalkProps(const DataArray* editor, std::vector<Symbol>& values, std::vector<Symbol>* arrays = nullptr);

// ---- Copies

// With `copyProxy`, a directory takes the source's proxy file; without it, typed properties that both classes
// know are copied even between classes.
Yrn::Object* CopyObject(Yrn::Object* from, Yrn::Object* to, Yrn::Object::CopyType type, bool copyProxy);
Yrn::Object* CloneObject(Yrn::Object* object, bool shared); // unnamed
void CopyTypeProperties(Yrn::Object* from, Yrn::Object* to);
// Puts `to` in the place of `from`: its name, its settings and every reference to it. A directory that
// only ObjDirPtrs kept loaded is deleted in the end, here and after a merge, since they have all left it.
void ReplaceObject(Yrn::Object* from, Yrn::Object* to, bool deleteFrom, bool copyProxy);

// ---- Merging one directory into another

class MergeFilter {
public:
    enum Action : int {
        kMerge = 0,   // the object that is there takes the incoming one's settings
        kReplace = 1, // it becomes a full copy
        kKeep = 2,    // it stays as it is, and an incoming object without a counterpart stays out
    };
    virtual ~MergeFilter() = default;
    // `to` is null when there is no counterpart.
    virtual Action Filter(Yrn::Object* from, Yrn::Object* to) = 0;
};

void MergeObjects(Yrn::Object* from, ObjectDir* fromDir, Yrn::Object* to, ObjectDir* toDir,
                  MergeFilter& filter, bool subDirs);
void MergeDirs(ObjectDir* from, ObjectDir* to, MergeFilter& filter, bool subDirs);
// Room in `to` for the names of `from` and some more.
void ReserveToFit(ObjectDir* from, ObjectDir* to, int extraObjects);

// ---- Names and paths

// The name itself, or the first free one with its trailing number raised ("crowd07" gives "crowd08").
const char* NextName(const char* name, ObjectDir* dir);
// The sorted names of a directory's objects of a class.
DataNode ObjectList(ObjectDir* dir, Symbol className, bool withEmpty);

// Whether the path's numbers lie within the object's arrays.
bool IsPropPathValid(Yrn::Object* object, DataArray* path);
const DataNode* GetPropertyVal(Yrn::Object* object, DataArray* path); // null when it is missing
bool PathCompare(const DataArray* a, const DataArray* b);
