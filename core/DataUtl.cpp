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
auto& gDataVars = *new std::unordered_map<Symbol, DataNode>; // its nodes never move
auto& gMacroTable = *new std::map<Symbol, DataArray*>;       // in the order of their names' first use
DataNode* sThisVariable = nullptr;                           // "this"
ObjectId sThisId;                                            // of gDataThis

struct SavedVariable {
    DataNode* variable;
    DataNode value;
};
auto& gVarStack = *new std::vector<SavedVariable>;

// The results of the last commands evaluated.
constexpr unsigned kResultSlots = 8;
DataNode* const gEvalNode = new DataNode[kResultSlots];
unsigned gEvalIndex = 0;

// The object that a command's first value is, or names.
Yrn::Object* Receiver(const DataNode& target) {
    return target.Type() == kDataObject ? target.LiteralObj() : DataFindObject(target.LiteralStr());
}

// Gives the parameter variables of a handler their arguments, each evaluated after the parameters before it
// are set. A parameter without an argument keeps its value. Answers how many variables were saved.
int BindParameters(const DataArray* parameters, const DataArray* args, int argOffset) {
    int saved = 0;
    for (int i = 0; i < parameters->Size(); ++i) {
        DataNode* variable = parameters->Var(i);
        if (!variable) continue;
        const bool given = args && argOffset + i < args->Size();
        gVarStack.emplace_back(variable, given ? args->Value(argOffset + i) : *variable)
            .value.Swap(*variable);
        ++saved;
    }
    return saved;
}

// Commands, then the node whose value is the result.
DataNode RunBody(DataArray& body, int first, Yrn::Object* object) {
    const DataThisScope scope(object);
    body.ExecuteNodes(first, 1);
    return body.Value(body.Size() - 1);
}

} // namespace

// Objects

Yrn::Object* DataFindObject(const char* name) {
    return *name && gDataDir ? gDataDir->FindObjectUpwards(name) : nullptr;
}

const char* DataObjectName(const Yrn::Object* object) { return object ? object->Name() : ""; }

const DataNode* DataProperty(DataArray* path) {
    static const DataNode& missing = *new DataNode;
    const DataNesting nesting; // a property's default may read properties
    const DataNode* value = gDataThis && !nesting.TooDeep() ? gDataThis->Property(path) : nullptr;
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
    sThisId = ObjectId(object);
    *sThisVariable = DataNode(sThisId);
    return std::exchange(gDataThis, object);
}

DataThisScope::DataThisScope(Yrn::Object* object) : mPrevious(sThisId) {
    if (object != gDataThis) DataSetThis(object);
}

DataThisScope::~DataThisScope() {
    if (sThisId != mPrevious) DataSetThis(mPrevious.Get());
}

void DataForgetDir(ObjectDir* dir) {
    if (dir == gDataDir) gDataDir = dir == ObjectDir::sMainDir ? nullptr : ObjectDir::sMainDir;
}

// Variables

DataNode& DataVariable(Symbol name) { return gDataVars[name]; }
bool DataVarExists(Symbol name) { return gDataVars.contains(name); }

const char* DataVarName(const DataNode* variable) {
    for (const auto& [name, node] : gDataVars) {
        if (&node == variable) return name.Str();
    }
    return "<null>";
}

void DataPushVar(DataNode* variable) { gVarStack.push_back({variable, *variable}); }

void DataPopVar() {
    SavedVariable& last = gVarStack.back();
    last.variable->Swap(last.value);
    gVarStack.pop_back(); // with the value that the variable had meanwhile
}

// Macros

void DataSetMacro(Symbol name, DataArray* body) {
    DataArray*& macro = gMacroTable[name];
    if (body) body->AddRef();
    if (DataArray* old = std::exchange(macro, body)) old->Release();
}

DataArray* DataGetMacro(Symbol name) {
    auto found = gMacroTable.find(name);
    return found == gMacroTable.end() ? nullptr : found->second;
}

Symbol DataGetMacroByInt(int value, const char* prefix) {
    for (const auto& [name, body] : gMacroTable) {
        if (!body || body->Size() == 0 || body->Type(0) != kDataInt || body->LiteralInt(0) != value) continue;
        if (!std::strncmp(name.Str(), prefix, std::strlen(prefix))) return name;
    }
    return Symbol();
}

int DataBitMask(const DataNode& element) {
    if (element.Type() != kDataSymbol) return element.Int();
    constexpr size_t kPrefix = 4;
    const char* const name = element.LiteralSym().Str();
    const DataArray* const macro = std::strlen(name) > kPrefix ? DataGetMacro(name + kPrefix) : nullptr;
    return macro ? macro->Int(0) : 0;
}

// Evaluation

const DataNode* DataNode::EvaluateActive() const {
    if (mType == kDataProperty) return DataProperty(LiteralArray());
    DataNode result = LiteralArray()->Execute();
    DataNode& slot = gEvalNode[gEvalIndex];
    gEvalIndex = (gEvalIndex + 1) % kResultSlots;
    slot = std::move(result);
    return &slot;
}

// The outermost command, the command of an object, or one whose function is not known yet.
DataNode DataArray::Resolve() {
    const DataNesting nesting;
    if (mSize <= 0 || nesting.TooDeep()) return 0;
    mHasRun = true;
    const DataNode* target = mNodes->Evaluate();
    DataFunc* function = target->Func();
    if (!function) {
        if (Yrn::Object* object = Receiver(*target)) return object->Send(this);
        function = DataFindFunc(target->LiteralSym());
        if (!function) {
            if (target->Type() == kDataSymbol)
                ReportSlip("there is no object or command %s", target->LiteralStr());
            return 0;
        }
        // From now on the command, or the variable that holds its name, has the function itself.
        *const_cast<DataNode*>(target) = DataNode(function);
    }
    if (target == mNodes) mFunction = function;
    return function(this);
}

// Every handler comes through here, so its helpers are all inlined.
[[gnu::flatten]] DataNode DataArray::ExecuteScript(int first, Yrn::Object* object, const DataArray* args,
                                                   int argOffset) {
    const DataNesting nesting;
    if (nesting.TooDeep()) return 0;
    mHasRun = true;
    int saved = 0;
    if (first < mSize - 1 && Type(first) == kDataArray)
        saved = BindParameters(LiteralArray(first++), args, argOffset);
    DataNode result = first < mSize ? RunBody(*this, first, object) : DataNode();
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
    for (auto& [name, body] : std::exchange(gMacroTable, {})) {
        if (body) body->Release();
    }
    DataSetThis(nullptr);
    gDataDir = nullptr;
    DataTermFuncs();
}
