#pragma once
// One value of the script language: a 64-bit payload beside its type tag. Everything a script reads, passes
// or returns is a DataNode. Numbers, symbols, objects, variables and functions are plain values; strings,
// arrays, commands and property paths are counted references to a DataArray. A node never points at a dead
// object: it holds the object's id, and reads as no object from then on.

#include "core/ObjectId.h"
#include "core/ScriptTrust.h"
#include "core/Symbol.h"

#include <bit>
#include <cstdint>
#include <type_traits>
#include <utility>

class BinStream;
class DataArray;
class DataArrayPtr;
class DataNode;
class String;
class TextStream;

// The numbers are stored in script files and answered by the script function "type".
enum DataType : int32_t {
    kDataInt = 0,
    kDataFloat = 1,
    kDataVar = 2,
    kDataFunc = 3,
    kDataObject = 4,
    kDataSymbol = 5,
    kDataUnhandled = 6, // a message handler's answer that it did not handle the message

    // Counted kinds: the payload is a DataArray to which the node holds one reference.
    kDataArray = 16,
    kDataCommand = 17,
    kDataString = 18,
    kDataProperty = 19,
    kDataGlob = 20,

    // Directives: only in script files that are still to be loaded, never in a loaded array.
    kDataIfdef = 7,
    kDataElse = 8,
    kDataEndif = 9,
    kDataDefine = 32,
    kDataInclude = 33,
    kDataMerge = 34,
    kDataIfndef = 35,
    kDataAutorun = 36,
    kDataUndef = 37,
};

constexpr bool DataIsCounted(DataType type) { return (type & 16) != 0; }

// A function that scripts can call. It gets the whole command, its own name included as node 0, and evaluates
// the arguments it wants.
using DataFunc = DataNode(DataArray* command);

class DataNode {
public:
    // Building. The default value is the integer 0.
    constexpr DataNode() = default;
    template <typename T>
    requires(std::is_integral_v<T> || std::is_enum_v<T>) DataNode(T value)
        : mValue(uint32_t(value)), mType(kDataInt) {}
    DataNode(DataType) = delete;   // a tag is no value: see Unhandled
    DataNode(DataArray*) = delete; // say whether it is shared (with a type) or handed over (Adopt)
    DataNode(float value) : mValue(std::bit_cast<uint32_t>(value)), mType(kDataFloat) {}
    DataNode(double value) : DataNode(float(value)) {}
    DataNode(Symbol value) : mValue(std::bit_cast<uint64_t>(value)), mType(kDataSymbol) {}
    DataNode(Yrn::Object* value) : DataNode(ObjectId(value)) {}
    explicit DataNode(ObjectId value) : mValue(std::bit_cast<uint64_t>(value)), mType(kDataObject) {}
    DataNode(DataNode* variable) : DataNode(kDataVar, variable) {}
    DataNode(DataFunc* value) : mValue(reinterpret_cast<uint64_t>(value)), mType(kDataFunc) {}
    DataNode(const char* text);
    DataNode(const String& text);
    DataNode(const DataArrayPtr& array);
    DataNode(DataArray* array, DataType type); // shares the array; type is one of the counted kinds

    static DataNode Unhandled() { return DataNode(kDataUnhandled, nullptr); }
    static DataNode Directive(DataType type, Symbol name = Symbol());
    // Takes over the caller's reference to the array.
    static DataNode Adopt(DataArray* array, DataType type = kDataArray) { return DataNode(type, array); }

    DataNode(const DataNode& other) : mValue(other.mValue), mType(other.mType) {
        if (DataIsCounted(mType)) AddRef();
    }
    DataNode(DataNode&& other) noexcept : mValue(other.mValue), mType(other.mType) {
        other.mValue = 0;
        other.mType = kDataInt;
    }
    DataNode& operator=(const DataNode& other) {
        if (!DataIsCounted(DataType(mType | other.mType))) {
            mValue = other.mValue;
            mType = other.mType;
            return *this;
        }
        // The source may live inside an array that only this node holds, so the old value goes last.
        return *this = DataNode(other);
    }
    DataNode& operator=(DataNode&& other) noexcept {
        Swap(other);
        return *this;
    }
    void Swap(DataNode& other) noexcept {
        std::swap(mValue, other.mValue);
        std::swap(mType, other.mType);
    }
    constexpr ~DataNode() {
        if (DataIsCounted(mType)) Release();
    }

    DataType Type() const { return mType; }
    uint64_t Payload() const { return mValue; } // integers and floats are extended with zeros

    // The value a node stands for: what a command returns, a variable holds or a property reads, else the
    // node itself. The result of a command stays valid until eight more commands have been evaluated.
    const DataNode* Evaluate() const {
        if (mType == kDataVar) return Var();
        if (mType == kDataCommand || mType == kDataProperty) return EvaluateActive();
        return this;
    }

    // The same as a value of its own, for who wants to keep it while evaluating more.
    DataNode Value() const;

    // Reading the value a node stands for. Numbers read whatever payload there is; a value of another kind
    // than asked for reads as an empty text, the empty symbol or null.
    int Int() const { return Evaluate()->LiteralInt(); }
    float Float() const { return Evaluate()->LiteralFloat(); }
    Symbol Sym() const { return Evaluate()->LiteralSym(); }
    const char* Str() const { return Evaluate()->LiteralStr(); }
    Symbol ForceSym() const; // a string is turned into a symbol
    DataArray* Array() const { return Evaluate()->LiteralArray(); }
    Yrn::Object* GetObj() const; // a text names an object of the script directory
    bool NotNull() const;        // truth: neither zero nor an empty text

    // Reading the node as it was written.
    int LiteralInt() const { return int(uint32_t(mValue)); }
    float LiteralFloat() const {
        return mType == kDataInt ? float(LiteralInt()) : std::bit_cast<float>(uint32_t(mValue));
    }
    bool LiteralNotNull() const { return mType == kDataInt ? mValue != 0 : IsTrue(); }
    Symbol LiteralSym() const { return mType == kDataSymbol ? std::bit_cast<Symbol>(mValue) : Symbol(); }
    const char* LiteralStr() const;
    DataArray* LiteralArray() const { return DataIsCounted(mType) ? Pointer<DataArray>() : nullptr; }
    Yrn::Object* LiteralObj() const;
    Symbol DirectiveName() const; // the empty symbol for the directives that have none
    DataArray* Command() const { return LiteralArray(); }
    DataNode* Var() const { return mType == kDataVar ? Pointer<DataNode>() : nullptr; }
    DataFunc* Func() const { return mType == kDataFunc ? reinterpret_cast<DataFunc*>(mValue) : nullptr; }

    // Equal values: 2 equals 2.0, and a string or an object's name equals the symbol of the same text.
    bool operator==(const DataNode& other) const {
        if (mType == kDataInt && other.mType == kDataInt) return mValue == other.mValue;
        return IsEqual(other);
    }

    // Compact text leaves out the quotes of strings and symbols.
    void Print(TextStream& stream, bool compact) const;

    // The binary record (DataFile.h). One that is broken, or that holds what its source is not trusted with,
    // fails the stream and leaves the integer 0.
    void Save(BinStream& stream) const;
    void Load(BinStream& stream, ScriptTrust trust = ScriptTrust::kOutside);

private:
    DataNode(DataType type, void* pointer) : mValue(reinterpret_cast<uint64_t>(pointer)), mType(type) {}

    template <typename T> T* Pointer() const { return reinterpret_cast<T*>(mValue); }
    const DataNode* EvaluateActive() const;
    bool IsTrue() const;
    bool IsEqual(const DataNode& other) const;
    void AddRef() const;
    void Release() const;

    uint64_t mValue = 0;
    DataType mType = kDataInt;
};

static_assert(sizeof(DataNode) == 16);
