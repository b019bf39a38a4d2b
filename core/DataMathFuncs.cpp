// The script functions that calculate: arithmetic, bits, colours, interpolation and random numbers. An
// operation on two integers gives an integer, any float makes it a float, and integers wrap around at 32
// bits.
#include "core/DataFunc.h"
#include "core/Interp.h"
#include "core/Rand.h"

#include <charconv>
#include <cmath>

namespace {

// The value of an argument, taken at once: evaluating the next argument may overwrite where it stood.
class Operand {
public:
    Operand(const DataArray* command, int i) {
        const DataNode& argument = command->Node(i);
        if (argument.Type() == kDataCommand)
            Take(argument.LiteralArray()->Execute());
        else
            Take(*argument.Evaluate());
    }

    bool IsInt() const { return mType == kDataInt; }
    bool IsFloat() const { return mType == kDataFloat; }
    int Int() const { return mInt; }
    float Float() const { return IsInt() ? float(mInt) : std::bit_cast<float>(mInt); }

private:
    void Take(const DataNode& value) {
        mInt = value.LiteralInt();
        mType = value.Type();
    }

    int mInt;
    DataType mType;
};

// Arithmetic. Sums and products of integers are formed unsigned, where wrapping around is defined.

DataNode DataAdd(DataArray* command) {
    unsigned sum = 0;
    for (int i = 1; i < command->Size(); ++i) {
        Operand x(command, i);
        if (x.IsInt()) {
            sum += unsigned(x.Int());
            continue;
        }
        float total = float(int(sum)) + x.Float();
        for (++i; i < command->Size(); ++i) total += command->Float(i);
        return total;
    }
    return int(sum);
}

DataNode DataSub(DataArray* command) {
    Operand a(command, 1);
    if (command->Size() == 2)
        return a.IsFloat() ? DataNode(-a.Float()) : DataNode(int(0u - unsigned(a.Int())));
    Operand b(command, 2);
    if (a.IsFloat() || b.IsFloat()) return a.Float() - b.Float();
    return int(unsigned(a.Int()) - unsigned(b.Int()));
}

DataNode DataMultiply(DataArray* command) {
    Operand a(command, 1), b(command, 2);
    if (a.IsFloat() || b.IsFloat()) return a.Float() * b.Float();
    return int(unsigned(a.Int()) * unsigned(b.Int()));
}

DataNode DataDivide(DataArray* command) {
    float b = command->Float(2);
    return command->Float(1) / b;
}

DataNode DataMod(DataArray* command) {
    Operand a(command, 1), b(command, 2);
    if (a.IsFloat() || b.IsFloat()) {
        if (b.Float() == 0) return 0.0f;
        float rest = std::fmod(a.Float(), b.Float());
        return rest < 0 ? rest + b.Float() : rest;
    }
    if (b.Int() == 0 || b.Int() == -1) return 0; // -1 divides everything, and the processor traps at INT_MIN
    int rest = a.Int() % b.Int();
    return rest < 0 ? int(unsigned(rest) + unsigned(b.Int())) : rest;
}

DataNode DataAbs(DataArray* command) {
    Operand x(command, 1);
    float value = std::fabs(x.Float());
    return x.IsFloat() ? DataNode(value) : DataNode(Truncate(value));
}

DataNode DataMin(DataArray* command) {
    Operand a(command, 1), b(command, 2);
    if (a.IsFloat() || b.IsFloat()) return b.Float() < a.Float() ? b.Float() : a.Float();
    return b.Int() < a.Int() ? b.Int() : a.Int();
}

DataNode DataMax(DataArray* command) {
    Operand a(command, 1), b(command, 2);
    if (a.IsFloat() || b.IsFloat()) return b.Float() > a.Float() ? b.Float() : a.Float();
    return b.Int() > a.Int() ? b.Int() : a.Int();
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
    if (x->Type() != kDataSymbol && x->Type() != kDataString) return *x;
    const char* text = x->LiteralStr();
    while (*text == ' ' || (*text >= '\t' && *text <= '\r')) ++text;
    if (*text == '+' && text[1] != '-') ++text;
    float value = 0; // not strtod, which reads 2,5 in half of the world
    std::from_chars(text, text + std::strlen(text), value);
    return value;
}

// Operations that store their result in argument 1.

DataNode DataAddEq(DataArray* command) { return DataStore(command, DataAdd(command)); }
DataNode DataSubEq(DataArray* command) { return DataStore(command, DataSub(command)); }
DataNode DataMultiplyEq(DataArray* command) { return DataStore(command, DataMultiply(command)); }
DataNode DataDivideEq(DataArray* command) { return DataStore(command, DataDivide(command)); }
DataNode DataClampEq(DataArray* command) { return DataStore(command, DataClamp(command)); }

unsigned TargetInt(const DataArray* command) {
    const DataNode* target = DataTarget(command);
    return target ? unsigned(target->LiteralInt()) : 0;
}

DataNode DataInc(DataArray* command) { return DataStore(command, int(TargetInt(command) + 1)); }
DataNode DataDec(DataArray* command) { return DataStore(command, int(TargetInt(command) - 1)); }

DataNode DataAndEqual(DataArray* command) {
    unsigned mask = unsigned(command->Int(2));
    return DataStore(command, int(TargetInt(command) & mask));
}
DataNode DataOrEqual(DataArray* command) {
    unsigned mask = unsigned(command->Int(2));
    return DataStore(command, int(TargetInt(command) | mask));
}
DataNode DataMaskEqual(DataArray* command) {
    unsigned mask = unsigned(command->Int(2));
    return DataStore(command, int(TargetInt(command) & ~mask));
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
    for (int i = 3; i >= 1; --i) packed = packed << 8 | (Truncate(command->Float(i) * 255) & 255);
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
