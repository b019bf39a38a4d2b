#pragma once
// The arguments of the script functions that calculate and compare. Scripts spend most of their time in
// these, so an operand is a plain value that fits a register, and two integers that stand in the command or
// in variables take a short way that calls nothing.

#include "core/DataUtl.h"

// The value of an argument as a number, taken at once: evaluating the next one may overwrite where it stood.
class Operand {
public:
    explicit Operand(int value) : mBits(value), mType(kDataInt) {}
    [[gnu::always_inline]] Operand(const DataArray* command, int i) {
        const DataNode& argument = command->Node(i);
        if (argument.Type() == kDataCommand)
            Take(argument.Command()->Execute());
        else
            Take(*argument.Evaluate());
    }

    bool IsInt() const { return mType == kDataInt; }
    bool IsFloat() const { return mType == kDataFloat; }
    int Int() const { return mBits; }
    unsigned Unsigned() const { return unsigned(mBits); } // for sums and products, which wrap around
    float Float() const { return IsInt() ? float(mBits) : std::bit_cast<float>(mBits); }

private:
    void Take(const DataNode& value) {
        mBits = value.LiteralInt();
        mType = value.Type();
    }

    int mBits;
    DataType mType;
};

// The short way: whether the command has two arguments, and both are integers without running anything.
[[gnu::always_inline]] inline bool TwoIntegers(const DataArray* command, int& a, int& b) {
    if (command->Size() != 3) return false;
    const DataNode *first = command->begin() + 1, *second = first + 1;
    if (first->Type() == kDataVar) first = first->Var();
    if (second->Type() == kDataVar) second = second->Var();
    a = first->LiteralInt();
    b = second->LiteralInt();
    return (first->Type() | second->Type()) == kDataInt;
}

using Operation = DataNode(Operand a, Operand b);
enum OperandOrder { kFirstThenSecond, kSecondThenFirst };

template <Operation operation, OperandOrder order>
[[gnu::noinline]] DataNode OperateOnAny(DataArray* command) {
    if constexpr (order == kFirstThenSecond) {
        const Operand a(command, 1);
        return operation(a, Operand(command, 2));
    } else {
        const Operand b(command, 2);
        return operation(Operand(command, 1), b);
    }
}

// The script function of an operation on two numbers, evaluated in the order that scripts rely on.
template <Operation operation, OperandOrder order = kFirstThenSecond> DataNode Operate(DataArray* command) {
    if (int a, b; TwoIntegers(command, a, b)) return operation(Operand(a), Operand(b));
    return OperateOnAny<operation, order>(command);
}

// For functions that write to argument 1 as it is written, a variable or a property of the current object, as
// in {set $x 1} and {+= [score] 10}. Answers the value.
[[gnu::always_inline]] inline DataNode DataStore(const DataArray* command, DataNode value) {
    const DataNode& target = command->Node(1);
    if (DataNode* variable = target.Var())
        *variable = value;
    else if (target.Type() == kDataProperty)
        DataSetProperty(target.LiteralArray(), value);
    return value;
}
