// The script functions that calculate: arithmetic, bits, colours, interpolation and random numbers. An
// operation on two integers gives an integer, any float makes it a float, and integers wrap around at 32
// bits.
#include "core/DataFlex.h"
#include "core/DataFunc.h"
#include "core/DataOperand.h"
#include "core/Interp.h"
#include "core/Rand.h"

#include <algorithm>
#include <cmath>

namespace {

// Arithmetic

bool AnyFloat(Operand a, Operand b) { return a.IsFloat() || b.IsFloat(); }

DataNode Difference(Operand a, Operand b) {
    return AnyFloat(a, b) ? DataNode(a.Float() - b.Float()) : DataNode(a.Unsigned() - b.Unsigned());
}

DataNode Product(Operand a, Operand b) {
    return AnyFloat(a, b) ? DataNode(a.Float() * b.Float()) : DataNode(a.Unsigned() * b.Unsigned());
}

DataNode Quotient(Operand a, Operand b) { return a.Float() / b.Float(); }

DataNode Remainder(Operand a, Operand b) {
    if (AnyFloat(a, b)) return Mod(a.Float(), b.Float());
    if (b.Int() == 0 || b.Int() == -1) return 0; // -1 divides everything, and the processor traps at INT_MIN
    const int rest = a.Int() % b.Int();
    return rest < 0 ? unsigned(rest) + b.Unsigned() : unsigned(rest);
}

DataNode Smaller(Operand a, Operand b) {
    return AnyFloat(a, b) ? DataNode(std::min(a.Float(), b.Float())) : DataNode(std::min(a.Int(), b.Int()));
}

DataNode Larger(Operand a, Operand b) {
    return AnyFloat(a, b) ? DataNode(std::max(a.Float(), b.Float())) : DataNode(std::max(a.Int(), b.Int()));
}

constexpr DataFunc* DataMultiply = Operate<Product>;
constexpr DataFunc* DataDivide = Operate<Quotient, kSecondThenFirst>;
constexpr DataFunc* DataMod = Operate<Remainder>;
constexpr DataFunc* DataMin = Operate<Smaller>;
constexpr DataFunc* DataMax = Operate<Larger>;

// Integers are added as such up to the first argument that is none.
[[gnu::noinline]] DataNode SumOfAny(const DataArray* command) {
    unsigned sum = 0;
    for (int i = 1; i < command->Size(); ++i) {
        const Operand x(command, i);
        if (x.IsInt()) {
            sum += x.Unsigned();
            continue;
        }
        float total = float(int(sum)) + x.Float();
        for (++i; i < command->Size(); ++i) total += command->Float(i);
        return total;
    }
    return sum;
}

inline DataNode DataAdd(DataArray* command) {
    if (int a, b; TwoIntegers(command, a, b)) return unsigned(a) + unsigned(b);
    return SumOfAny(command);
}

DataNode DataSub(DataArray* command) {
    if (command->Size() != 2) return Operate<Difference>(command);
    const Operand x(command, 1);
    return x.IsFloat() ? DataNode(-x.Float()) : DataNode(0u - x.Unsigned());
}

DataNode DataAbs(DataArray* command) {
    Operand x(command, 1);
    float value = std::fabs(x.Float());
    return x.IsFloat() ? DataNode(value) : DataNode(Truncate(value));
}

DataNode DataClamp(DataArray* command) {
    Operand x(command, 1), lo(command, 2), hi(command, 3);
    if (x.IsFloat() || lo.IsFloat() || hi.IsFloat()) return Clamp(lo.Float(), hi.Float(), x.Float());
    return Clamp(lo.Int(), hi.Int(), x.Int());
}

DataNode DataMean(DataArray* command) {
    float sum = 0;
    for (int i = 1; i < command->Size(); ++i) sum += command->Float(i);
    return sum / float(command->Size() - 1);
}

// {dist x1 y1 z1 x2 y2 z2}
DataNode DataDist(DataArray* command) {
    float squares = 0;
    for (int i = 3; i >= 1; --i) {
        float to = command->Float(i + 3);
        float way = to - command->Float(i);
        squares += way * way;
    }
    return std::sqrt(squares);
}

DataNode DataFloor(DataArray* command) { return std::floor(command->Float(1)); }
DataNode DataCeil(DataArray* command) { return std::ceil(command->Float(1)); }

DataNode DataInt(DataArray* command) {
    const DataNode* x = command->Evaluate(1);
    if (x->Type() == kDataSymbol || x->Type() == kDataString)
        return int(std::strtol(x->LiteralStr(), nullptr, 10));
    return x->Type() == kDataFloat ? Truncate(x->LiteralFloat()) : x->LiteralInt();
}

DataNode DataFloat(DataArray* command) {
    const DataNode* x = command->Evaluate(1);
    if (x->Type() == kDataObject) return x->LiteralInt();
    if (x->Type() != kDataSymbol && x->Type() != kDataString) return *x;
    const char* text = x->LiteralStr();
    return ScriptFloat(text + std::strspn(text, " \t\n\v\f\r"));
}

// Operations that store their result in argument 1.

DataNode DataAddEq(DataArray* command) { return DataStore(command, DataAdd(command)); }
DataNode DataSubEq(DataArray* command) { return DataStore(command, DataSub(command)); }
DataNode DataMultiplyEq(DataArray* command) { return DataStore(command, DataMultiply(command)); }
DataNode DataDivideEq(DataArray* command) { return DataStore(command, DataDivide(command)); }
DataNode DataClampEq(DataArray* command) { return DataStore(command, DataClamp(command)); }

[[gnu::noinline]] DataNode StoreInt(const DataArray* command, unsigned value) {
    return DataStore(command, value);
}

// Changes the integer in argument 1; most often that is a counter in a variable.
template <class Change> DataNode ChangeInt(const DataArray* command, Change change) {
    DataNode* const variable = command->Var(1);
    if (!variable || variable->Type() != kDataInt)
        return StoreInt(command, change(unsigned(command->Int(1))));
    const DataNode changed = change(unsigned(variable->LiteralInt()));
    return *variable = changed;
}

DataNode DataInc(DataArray* command) {
    return ChangeInt(command, [](unsigned x) { return x + 1; });
}
DataNode DataDec(DataArray* command) {
    return ChangeInt(command, [](unsigned x) { return x - 1; });
}
DataNode DataAndEqual(DataArray* command) {
    return ChangeInt(command, [mask = command->Int(2)](unsigned x) { return x & mask; });
}
DataNode DataOrEqual(DataArray* command) {
    return ChangeInt(command, [mask = command->Int(2)](unsigned x) { return x | mask; });
}
DataNode DataMaskEqual(DataArray* command) {
    return ChangeInt(command, [mask = command->Int(2)](unsigned x) { return x & ~mask; });
}

// Bits

DataNode DataBitAnd(DataArray* command) {
    int bits = command->Int(1);
    for (int i = 2; i < command->Size(); ++i) bits &= command->Int(i);
    return bits;
}
DataNode DataBitOr(DataArray* command) {
    int bits = 0;
    for (int i = 1; i < command->Size(); ++i) bits |= command->Int(i);
    return bits;
}
DataNode DataBitXor(DataArray* command) {
    int b = command->Int(2);
    return command->Int(1) ^ b;
}
DataNode DataBitNot(DataArray* command) { return ~command->Int(1); }
DataNode DataLowestBit(DataArray* command) {
    unsigned x = unsigned(command->Int(1));
    return int(x & (0 - x));
}

// Colours: red in the lowest byte.

DataNode DataPackColor(DataArray* command) {
    int packed = 0;
    for (int i : {2, 3, 1}) packed |= (Truncate(command->Float(i) * 255) & 255) << 8 * (i - 1);
    return packed;
}

DataNode DataUnpackColor(DataArray* command) {
    int packed = command->Int(1);
    for (int i = 0; i < 3; ++i) DataStoreVar(command, 2 + i, float(packed >> (8 * i) & 255) / 255);
    return 0;
}

// Interpolation

DataNode DataInterp(DataArray* command) {
    float t = command->Float(3);
    float b = command->Float(2);
    float a = command->Float(1);
    return std::fma(t, b - a, a);
}

DataNode DataReverseInterp(DataArray* command) {
    float value = command->Float(3);
    float b = command->Float(2);
    float a = command->Float(1);
    return b == a ? 1.0f : Clamp(0.0f, 1.0f, (value - a) / (b - a));
}

// Random numbers

DataNode DataRandomInt(DataArray* command) {
    int end = command->Int(2);
    return RandomInt(command->Int(1), end);
}

DataNode DataRandomFloat(DataArray* command) {
    if (command->Size() < 2) return RandomFloat();
    float end = command->Float(2);
    return RandomFloat(command->Float(1), end);
}

DataNode DataRandomElem(DataArray* command) {
    const DataArray* array = command->Array(1);
    return array && array->Size() ? array->Node(RandomInt(0, array->Size())) : DataNode();
}

DataNode DataRandom(DataArray* command) { return *command->Evaluate(RandomInt(1, command->Size())); }

DataNode DataRandomSeed(DataArray* command) {
    SeedRand(command->Int(1));
    return 0;
}

} // namespace

void DataInitMathFuncs() {
    DataRegisterFuncs({
        {"+", DataAdd},
        {"+=", DataAddEq},
        {"-", DataSub},
        {"-=", DataSubEq},
        {"*", DataMultiply},
        {"*=", DataMultiplyEq},
        {"/", DataDivide},
        {"/=", DataDivideEq},
        {"mod", DataMod},
        {"abs", DataAbs},
        {"min", DataMin},
        {"max", DataMax},
        {"clamp", DataClamp},
        {"clamp_eq", DataClampEq},
        {"mean", DataMean},
        {"dist", DataDist},
        {"int", DataInt},
        {"float", DataFloat},
        {"floor", DataFloor},
        {"ceil", DataCeil},
        {"++", DataInc},
        {"--", DataDec},
        {"&", DataBitAnd},
        {"&=", DataAndEqual},
        {"mask_eq", DataMaskEqual},
        {"|", DataBitOr},
        {"|=", DataOrEqual},
        {"^", DataBitXor},
        {"~", DataBitNot},
        {"lowest_bit", DataLowestBit},
        {"pack_color", DataPackColor},
        {"unpack_color", DataUnpackColor},
        {"interp", DataInterp},
        {"reverse_interp", DataReverseInterp},
        {"random", DataRandom},
        {"random_int", DataRandomInt},
        {"random_float", DataRandomFloat},
        {"random_elem", DataRandomElem},
        {"random_seed", DataRandomSeed},
    });
}
