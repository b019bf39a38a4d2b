#include "core/DataFunc.h"

#include "core/Contains.h"
#include "core/DataOperand.h"
#include "core/DataUtl.h"

#include <map>

namespace {

// Never destroyed: other globals may still run scripts while the program ends.
auto& gDataFuncs = *new std::map<Symbol, DataFunc*>;

// The script result of a clause or a default branch.
DataNode RunFrom(DataArray* array, int first) { return array->ExecuteScript(first, gDataThis, nullptr, 1); }

// Control flow

DataNode DataIf(DataArray* command) {
    if (command->NotNull(1)) command->ExecuteNodes(2);
    return 0;
}

DataNode DataUnless(DataArray* command) {
    if (!command->NotNull(1)) command->ExecuteNodes(2);
    return 0;
}

[[gnu::flatten]] DataNode DataIfElse(DataArray* command) {
    return command->Value(command->NotNull(1) ? 2 : 3);
}

DataNode DataWhile(DataArray* command) {
    const DataNesting nesting; // commands that no longer run would never end the loop
    while (!nesting.TooDeep() && command->NotNull(1)) command->ExecuteNodes(2);
    return 0;
}

// {do ($a 1) ($b {+ $a 1}) commands... result}
DataNode DataDo(DataArray* command) {
    int i = 1;
    int saved = 0;
    for (; command->Type(i) == kDataArray; ++i) {
        const DataArray* binding = command->LiteralArray(i);
        DataNode* variable = binding->Var(0);
        if (!variable) continue;
        DataPushVar(variable);
        ++saved;
        if (binding->Size() == 2) *variable = binding->Value(1);
    }
    DataNode result;
    if (i < command->Size()) {
        command->ExecuteNodes(i, 1);
        result = command->Value(command->Size() - 1);
    }
    for (; saved > 0; --saved) DataPopVar();
    return result;
}

// {foreach $var array commands...}
DataNode DataForEach(DataArray* command) {
    const DataArrayPtr array = DataHeldArray(command, 2);
    DataNode* variable = command->Var(1);
    if (!variable) return 0;
    DataNode before = *variable;
    for (int i = 0; i < array->Size(); ++i) { // the commands may change the array
        *variable = array->Value(i);
        command->ExecuteNodes(3);
    }
    *variable = std::move(before);
    return 0;
}

// {foreach_int $var from to commands...}
DataNode DataForEachInt(DataArray* command) {
    DataNode* variable = command->Var(1);
    int i = command->Int(2);
    int end = command->Int(3);
    if (!variable) return 0;
    DataNode before = *variable;
    while (i < end) {
        *variable = i;
        command->ExecuteNodes(4);
        if (variable->LiteralInt() >= end) break; // the commands may steer the loop
        i = variable->LiteralInt() + 1;
    }
    *variable = std::move(before);
    return 0;
}

bool LabelMatches(const DataNode& label, const DataNode& value) {
    if (label.Type() != kDataArray) return label == value;
    const DataArray* labels = label.LiteralArray();
    return Contains(*labels, value);
}

// {switch value (label commands...) ((label label) commands...) default...}
DataNode DataSwitch(DataArray* command) {
    const DataNode value = command->Value(1);
    for (int i = 2; i < command->Size(); ++i) {
        if (command->Type(i) != kDataArray) return RunFrom(command, i);
        DataArray* clause = command->LiteralArray(i);
        if (clause->Size() && LabelMatches(clause->Node(0), value)) return RunFrom(clause, 1);
    }
    return 0;
}

// {cond (test commands...) (test commands...) default...}
DataNode DataCond(DataArray* command) {
    for (int i = 1; i < command->Size(); ++i) {
        if (command->Type(i) != kDataArray) return RunFrom(command, i);
        DataArray* clause = command->LiteralArray(i);
        if (clause->NotNull(0)) return RunFrom(clause, 1);
    }
    return 0;
}

DataNode DataWith(DataArray* command) { return command->ExecuteScript(2, command->GetObj(1), nullptr, 1); }

DataNode DataEval(DataArray* command) {
    const DataNode value = command->Value(1);
    return value.Value();
}

// Variables

DataNode DataVar(DataArray* command) { return &DataVariable(command->ForceSym(1)); }
DataNode DataVarExists(DataArray* command) { return ::DataVarExists(command->ForceSym(1)); }
DataNode DataSet(DataArray* command) { return DataStore(command, command->Value(2)); }
DataNode DataGetType(DataArray* command) { return int(command->Evaluate(1)->Type()); }

// Quoting

DataNode DataQuote(DataArray* command) { return std::as_const(*command).Node(1); }
DataNode DataUnquote(DataArray* command) { return command->Value(1); }

DataNode Quasiquote(const DataNode& node) {
    if (node.Type() != kDataArray && node.Type() != kDataCommand) return node;
    const DataNesting nesting;
    if (nesting.TooDeep()) return 0;
    const DataArray* array = node.LiteralArray();
    if (node.Type() == kDataCommand) {
        const DataNode& name = array->Node(0);
        bool unquotes = name == DataNode(Symbol("unquote")) || name == DataNode(Symbol(","));
        if (unquotes || name.Func() == DataUnquote) return array->Value(1);
    }
    auto* copy = new DataArray(array->Size());
    for (int i = 0; i < copy->Size(); ++i) copy->Node(i) = Quasiquote(array->Node(i));
    return DataNode::Adopt(copy, node.Type());
}

DataNode DataQuasiquote(DataArray* command) { return Quasiquote(std::as_const(*command).Node(1)); }

// Comparison and logic

bool Equal(const DataArray* command) {
    const DataNode a = command->Value(1);
    return a == *command->Evaluate(2);
}

[[gnu::flatten]] DataNode DataEq(DataArray* command) { return Equal(command); }
[[gnu::flatten]] DataNode DataNe(DataArray* command) { return !Equal(command); }

DataNode Less(Operand a, Operand b) { return a.Float() < b.Float(); }
DataNode LessOrEqual(Operand a, Operand b) { return a.Float() <= b.Float(); }
DataNode Greater(Operand a, Operand b) { return a.Float() > b.Float(); }
DataNode GreaterOrEqual(Operand a, Operand b) { return a.Float() >= b.Float(); }

constexpr DataFunc* DataLt = Operate<Less, kSecondThenFirst>;
constexpr DataFunc* DataLe = Operate<LessOrEqual, kSecondThenFirst>;
constexpr DataFunc* DataGt = Operate<Greater, kSecondThenFirst>;
constexpr DataFunc* DataGe = Operate<GreaterOrEqual, kSecondThenFirst>;

DataNode DataNot(DataArray* command) { return !command->NotNull(1); }

DataNode DataAnd(DataArray* command) {
    for (int i = 1; i < command->Size(); ++i) {
        if (!command->NotNull(i)) return 0;
    }
    return 1;
}

DataNode DataOr(DataArray* command) {
    for (int i = 1; i < command->Size(); ++i) {
        if (command->NotNull(i)) return 1;
    }
    return 0;
}

DataNode DataXor(DataArray* command) {
    bool b = command->NotNull(2);
    return command->NotNull(1) != b;
}

} // namespace

void DataRegisterFunc(Symbol name, DataFunc* function) { gDataFuncs[name] = function; }

void DataRegisterFuncs(std::initializer_list<DataNamedFunc> functions) {
    for (const DataNamedFunc& f : functions) DataRegisterFunc(f.name, f.function);
}

DataFunc* DataFindFunc(Symbol name) {
    auto found = gDataFuncs.find(name);
    return found == gDataFuncs.end() ? nullptr : found->second;
}

Symbol DataFuncName(DataFunc* function) {
    for (const auto& [name, registered] : gDataFuncs) {
        if (registered == function) return name;
    }
    return Symbol();
}

DataArrayPtr DataHeldArray(const DataArray* command, int i) {
    DataArray* array = command->Array(i);
    if (array) array->AddRef();
    return DataArrayPtr(array);
}

void DataStoreVar(const DataArray* command, int i, const DataNode& value) {
    if (DataNode* variable = command->Var(i)) *variable = value;
}

void DataInitFuncs() {
    DataRegisterFuncs({
        {"if", DataIf},
        {"if_else", DataIfElse},
        {"unless", DataUnless},
        {"while", DataWhile},
        {"do", DataDo},
        {"foreach", DataForEach},
        {"foreach_int", DataForEachInt},
        {"switch", DataSwitch},
        {"cond", DataCond},
        {"with", DataWith},
        {"eval", DataEval},
        {"quote", DataQuote},
        {"'", DataQuote},
        {"quasiquote", DataQuasiquote},
        {"`", DataQuasiquote},
        {"unquote", DataUnquote},
        {",", DataUnquote},
        {"var", DataVar},
        {"var_exists", DataVarExists},
        {"set", DataSet},
        {"type", DataGetType},
        {"==", DataEq},
        {"!=", DataNe},
        {"<", DataLt},
        {"<=", DataLe},
        {">", DataGt},
        {">=", DataGe},
        {"!", DataNot},
        {"&&", DataAnd},
        {"||", DataOr},
        {"^^", DataXor},
    });
    DataInitMathFuncs();
    DataInitTextFuncs();
    DataInitArrayFuncs();
    DataInitObjectFuncs();

    // Second names for the most frequent functions.
    const struct {
        const char *shortName, *name;
    } kAliases[] = {
        {"O64", "while"}, {"O65", "size"}, {"O66", "switch"}, {"O67", "elem"},
        {"O68", "do"},    {"O69", "set"},  {"O70", "++"},
    };
    for (const auto& alias : kAliases) DataRegisterFunc(alias.shortName, DataFindFunc(alias.name));
}

void DataTermFuncs() { gDataFuncs.clear(); }
