#pragma once
// The state in which scripts run: the current object ("this") and the directory that names are looked up in,
// the global variables, and the macros that script files expand. One thread runs scripts.

#include "core/DataArray.h"

class ObjectDir;

// The script system's start and end; the symbol table stands before and after.
void DataInit();
void DataTerminate();

// The current object: property nodes such as [volume] read it, and its directory resolves names.
extern Yrn::Object* gDataThis;
extern ObjectDir* gDataDir;
Yrn::Object* DataSetThis(Yrn::Object* object); // answers the previous one
inline Yrn::Object* DataThis() { return gDataThis; }
// Makes an object the current one for a while. The one before may die meanwhile.
class DataThisScope {
public:
    explicit DataThisScope(Yrn::Object* object);
    ~DataThisScope();
    DataThisScope(const DataThisScope&) = delete;
    DataThisScope& operator=(const DataThisScope&) = delete;

private:
    ObjectId mPrevious;
};
// The object of that name as scripts see it from here; null when there is none.
Yrn::Object* DataFindObject(const char* name);
const char* DataObjectName(const Yrn::Object* object); // an empty text for none
// The current object's properties, by path. A property that is missing reads as 0.
const DataNode* DataProperty(DataArray* path);
void DataSetProperty(DataArray* path, const DataNode& value);
int DataPropertySize(DataArray* path);
// A directory's destructor says goodbye here, so that no script looks names up in it any more.
void DataForgetDir(ObjectDir* dir);

// Global variables, named without the "$" of the script text. A variable is created, holding 0, when its name
// is first looked up, and stays where it is.
DataNode& DataVariable(Symbol name);
bool DataVarExists(Symbol name);
const char* DataVarName(const DataNode* variable); // "<null>" when it is none

// Saves a variable's value, and gives the last one saved back.
void DataPushVar(DataNode* variable);
void DataPopVar();

// Macros: names that the readers of script files replace by the nodes of the body. A null body removes one.
void DataSetMacro(Symbol name, DataArray* body);
DataArray* DataGetMacro(Symbol name);
// The first macro with that integer as its value and a name that begins so; the empty symbol when there is
// none.
Symbol DataGetMacroByInt(int value, const char* prefix);
// The bits that an element of a property's path means: a number, or "BIT_" and the name of a macro that is
// one. 0 for any other name.
int DataBitMask(const DataNode& element);
