#include "core/DataUtl.h"

#include "core/Config.h"
#include "core/DataFunc.h"
#include "core/DataLoader.h"
#include "core/Dir.h"
#include "core/Loader.h"
#include "core/Object.h"
#include "core/Slip.h"
#include "core/TextFile.h"

#include <map>
#include <unordered_map>
#include <vector>

Yrn::Object* gDataThis = nullptr;
ObjectDir* gDataDir = nullptr;

namespace {

// None of this is ever destroyed: other globals may still run scripts while the program ends.
auto& sVariables = *new std::unordered_map<Symbol, DataNode>; // its nodes never move
auto& sMacros = *new std::map<Symbol, DataArray*>;            // in the order of their names' first use
DataNode* sThisVariable = nullptr;                            // "this"

struct SavedVariable {
    DataNode* variable;
    DataNode value;
};
auto& sSaved = *new std::vector<SavedVariable>;

// The results of the last commands evaluated.
constexpr unsigned kResultSlots = 8;
DataNode* const sResults = new DataNode[kResultSlots];
unsigned sNextResult = 0;

DataThisScope* sInnermostScope = nullptr;

// Gives the parameter variables of a handler their arguments, each evaluated after the parameters before it
// are set. A parameter without an argument keeps its value. Answers how many variables were saved.
int BindParameters(const DataArray* parameters, const DataArray* args, int argOffset) {
    int saved = 0;
    for (int i = 0; i < parameters->Size(); ++i) {
        DataNode* variable = parameters->Var(i);
        if (!variable) continue;
        const bool given = args && argOffset + i < args->Size();
        DataNode value = given ? args->Value(argOffset + i) : *variable;
        sSaved.push_back({variable, std::exchange(*variable, std::move(value))});
        ++saved;
    }
    return saved;
}

} // namespace

// Objects

Yrn::Object* DataFindObject(const char* name) {
    return *name && gDataDir ? gDataDir->FindObject(name, true) : nullptr;
}

const char* DataObjectName(const Yrn::Object* object) { return object ? object->Name() : ""; }

const DataNode* DataProperty(DataArray* path) {
    static const DataNode& missing = *new DataNode;
    const DataNode* value = gDataThis ? gDataThis->Property(path, true) : nullptr;
    return value ? value : &missing;
}

void DataSetProperty(DataArray* path, const DataNode& value) {
    if (gDataThis) gDataThis->SetProperty(path, value);
}

int DataPropertySize(DataArray* path) { return gDataThis ? gDataThis->PropertySize(path) : 0; }

Yrn::Object* DataSetThis(Yrn::Object* object) {
    if (object == gDataThis) return object;
    if (!sThisVariable) sThisVariable = &DataVariable("this");
    gDataDir = object ? object->DataDir() : ObjectDir::sMainDir;
    *sThisVariable = DataNode(object);
    return std::exchange(gDataThis, object);
}

DataThisScope::DataThisScope(Yrn::Object* object) : mOuter(std::exchange(sInnermostScope, this)) {
    mPrevious = DataSetThis(object);
}

DataThisScope::~DataThisScope() {
    DataSetThis(mPrevious);
    sInnermostScope = mOuter;
}

void DataForgetObject(Yrn::Object* object) {
    for (DataThisScope* scope = sInnermostScope; scope; scope = scope->mOuter) {
        if (scope->mPrevious == object) scope->mPrevious = nullptr;
    }
    if (object == gDataThis) DataSetThis(nullptr);
}

void DataForgetDir(ObjectDir* dir) {
    if (dir == gDataDir) gDataDir = dir == ObjectDir::sMainDir ? nullptr : ObjectDir::sMainDir;
}

// Variables

DataNode& DataVariable(Symbol name) { return sVariables[name]; }
bool DataVarExists(Symbol name) { return sVariables.contains(name); }

const char* DataVarName(const DataNode* variable) {
    for (const auto& [name, node] : sVariables) {
        if (&node == variable) return name.Str();
    }
    return "<null>";
}

void DataPushVar(DataNode* variable) { sSaved.push_back({variable, *variable}); }

void DataPopVar() {
    SavedVariable& last = sSaved.back();
    std::swap(*last.variable, last.value);
    sSaved.pop_back(); // with the value that the variable had meanwhile
}

// Macros

void DataSetMacro(Symbol name, DataArray* body) {
    DataArray*& macro = sMacros[name];
    if (body) body->AddRef();
    if (DataArray* old = std::exchange(macro, body)) old->Release();
}

DataArray* DataGetMacro(Symbol name) {
    auto found = sMacros.find(name);
    return found == sMacros.end() ? nullptr : found->second;
}

Symbol DataGetMacroByInt(int value, const char* prefix) {
    for (const auto& [name, body] : sMacros) {
        if (!body || body->Size() == 0 || body->Type(0) != kDataInt || body->LiteralInt(0) != value) continue;
        if (!std::strncmp(name.Str(), prefix, std::strlen(prefix))) return name;
    }
    return Symbol();
}

// Evaluation

const DataNode* DataNode::EvaluateActive() const {
    if (mType == kDataProperty) return DataProperty(LiteralArray());
    DataNode result = LiteralArray()->Execute();
    DataNode& slot = sResults[sNextResult];
    sNextResult = (sNextResult + 1) % kResultSlots;
    slot = std::move(result);
    return &slot;
}

// The command of an object, or one whose function is not known yet.
DataNode DataArray::Resolve() {
    if (mSize <= 0) return 0;
    const DataNode* target = mNodes[0].Evaluate();
    if (DataFunc* function = target->Func()) return function(this);
    Yrn::Object* object = target->LiteralObj();
    if (!object) object = DataFindObject(target->LiteralStr());
    if (object) return object->Handle(this, true);
    if (target->Type() != kDataSymbol) return 0;
    DataFunc* function = DataFindFunc(target->LiteralSym());
    if (!function) {
        ReportSlip("there is no object or command %s", target->LiteralStr());
        return 0;
    }
    // From now on the command, or the variable that holds its name, calls the function directly.
    *const_cast<DataNode*>(target) = DataNode(function);
    return function(this);
}

void DataArray::ExecuteNodes(int first, int last) {
    for (int i = first; i < last && i < Size(); ++i) {
        DataType type = mNodes[i].Type();
        if (type == kDataCommand || type == kDataArray || type == kDataProperty)
            mNodes[i].LiteralArray()->Execute();
    }
}

DataNode DataArray::ExecuteScript(int first, Yrn::Object* object, const DataArray* args, int argOffset) {
    DataRunning running(this);
    int saved = 0;
    if (first < Size() - 1 && Type(first) == kDataArray) {
        saved = BindParameters(LiteralArray(first), args, argOffset);
        ++first;
    }
    DataNode result;
    if (first < Size()) {
        DataThisScope scope(object);
        ExecuteNodes(first, Size() - 1);
        result = Value(Size() - 1);
    }
    for (; saved > 0; --saved) DataPopVar();
    return result;
}

// Start and end

void DataInit() {
    DataInitFuncs();
    TheLoadMgr.RegisterFactory("dta", DataFactory);
    Yrn::Object::RegisterFactory("File", TextFile::NewObject);
    OptionBool("no_macro_warn", true); // taken off the command line; nothing warns about macros
    ObjectDir::PreInit();
}

void DataTerminate() {
    for (auto& [name, body] : std::exchange(sMacros, {})) {
        if (body) body->Release();
    }
    gDataThis = nullptr;
    gDataDir = nullptr;
    DataTermFuncs();
}
