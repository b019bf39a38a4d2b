// The binary form of arrays. The record of an array is its count of nodes, its line, its spare word and the
// node records; a node is its tag and what the tag asks for. Compiled scripts also hold directives and the
// names of macros, which loading carries out.
#include "core/BinStream.h"
#include "core/DataFile.h"
#include "core/DataFunc.h"
#include "core/DataUtl.h"
#include "core/Str.h"

#include <algorithm>
#include <vector>

namespace {

constexpr int kMaxCount = 32767;  // of an array's nodes and a glob's bytes, as 16 bits hold it
constexpr int kMaxText = 1 << 24; // where the stream does not know how much is left

bool IsDirective(DataType type) {
    return (type >= kDataIfdef && type <= kDataEndif) || (type >= kDataDefine && type <= kDataUndef);
}

bool IsPlain(DataType type) {
    return type == kDataInt || type == kDataFloat || type == kDataSymbol || type == kDataUnhandled ||
           type == kDataArray || type == kDataString || type == kDataGlob;
}

bool IsConditional(DataType type) {
    return type == kDataIfdef || type == kDataIfndef || type == kDataElse || type == kDataEndif;
}

} // namespace

// One read of one record with all its nested arrays.
class ScriptRecordReader {
public:
    ScriptRecordReader(BinStream& stream, ScriptTrust trust, Symbol file)
        : mStream(stream), mRules(RulesOf(trust)), mFile(file) {}

    DataArray* Read() {
        DataArray* array = ReadArray();
        if (!mFault && mStream.Fail()) mFault = "the data ends too early";
        if (!mFault) return array;
        DataReportFault(mFile, array->Line(), mFault);
        array->Release();
        mStream.SetFail();
        return nullptr;
    }

private:
    DataArray* ReadArray();
    bool Allowed(DataType type) const;
    DataNode ReadNode();
    DataNode ReadBytes(DataType type);
    void Add(DataArray* array, DataNode node, int& left);
    void CarryOut(DataArray* array, const DataNode& directive, int& left);
    DataNode ReadOperand(int& left);

    bool Good() const { return !mFault && !mStream.Fail(); }
    bool Active() const { return std::find(mSections.begin(), mSections.end(), false) == mSections.end(); }
    DataNode Fault(const char* fault) {
        if (!mFault) mFault = fault;
        return DataNode();
    }
    Symbol ReadName() {
        Symbol name;
        mStream >> name;
        return name;
    }

    BinStream& mStream;
    const ScriptRules& mRules;
    const Symbol mFile;
    std::vector<bool> mSections; // the open conditional sections: whether each is active
    int mDepth = 0;
    const char* mFault = nullptr;
};

DataArray* ScriptRecordReader::ReadArray() {
    auto* array = new DataArray(0);
    int16_t count = 0, line = 0, spare = 0;
    mStream >> count >> line >> spare;
    array->SetFileLine(mFile, line);
    if (count < 0) Fault("an array has a negative size");
    if (++mDepth > mRules.maxDepth) Fault("arrays are nested too deeply");
    for (int left = count; left > 0 && Good();) {
        --left;
        Add(array, ReadNode(), left);
    }
    --mDepth;
    array->mSpare = spare;
    return array;
}

void ScriptRecordReader::Add(DataArray* array, DataNode node, int& left) {
    if (!Active() && !IsConditional(node.Type())) return;
    if (IsDirective(node.Type())) return CarryOut(array, node, left);
    const DataArray* macro = nullptr;
    if (node.Type() == kDataSymbol && mRules.directives) macro = DataGetMacro(node.LiteralSym());
    if (macro)
        array->InsertNodes(array->Size(), macro);
    else
        array->Append(std::move(node));
}

// The array behind a #define or #autorun.
DataNode ScriptRecordReader::ReadOperand(int& left) {
    if (left-- <= 0) return Fault("a directive lacks its array");
    DataNode operand = ReadNode();
    return operand.LiteralArray() ? operand : Fault("a directive lacks its array");
}

void ScriptRecordReader::CarryOut(DataArray* array, const DataNode& directive, int& left) {
    const Symbol name = directive.Payload() ? std::bit_cast<Symbol>(directive.Payload()) : Symbol();
    switch (directive.Type()) {
    case kDataIfdef:
        mSections.push_back(DataGetMacro(name) != nullptr);
        break;
    case kDataIfndef:
        mSections.push_back(DataGetMacro(name) == nullptr);
        break;
    case kDataElse:
        if (!mSections.empty()) mSections.back() = !mSections.back();
        break;
    case kDataEndif:
        if (!mSections.empty()) mSections.pop_back();
        break;
    case kDataUndef:
        DataSetMacro(name, nullptr);
        break;
    case kDataDefine: {
        DataNode body = ReadOperand(left);
        if (Good()) DataSetMacro(name, body.LiteralArray());
        break;
    }
    case kDataAutorun: {
        DataNode body = ReadOperand(left);
        if (Good()) body.LiteralArray()->Execute();
        break;
    }
    case kDataInclude:
        array->InsertNodes(array->Size(), DataArrayPtr(DataReadEmbedded(mFile, name)));
        break;
    default:
        DataMergeTags(array, DataArrayPtr(DataReadEmbedded(mFile, name)));
        break;
    }
}

bool ScriptRecordReader::Allowed(DataType type) const {
    if (type == kDataObject) return mRules.objects;
    return IsDirective(type) ? mRules.directives : IsPlain(type) || mRules.code;
}

DataNode ScriptRecordReader::ReadNode() {
    int32_t tag = 0;
    mStream >> tag;
    const DataType type = DataType(tag);
    if (!Good()) return DataNode();
    if (!Allowed(type)) return Fault("code is not allowed here");
    switch (type) {
    case kDataInt: {
        int32_t value = 0;
        mStream >> value;
        return value;
    }
    case kDataFloat: {
        float value = 0;
        mStream >> value;
        return value;
    }
    case kDataUnhandled:
        mStream.Skip(4);
        return DataNode::Unhandled();
    case kDataElse:
    case kDataEndif:
    case kDataAutorun:
        mStream.Skip(4);
        return DataNode::Directive(type);
    case kDataIfdef:
    case kDataIfndef:
    case kDataDefine:
    case kDataUndef:
    case kDataInclude:
    case kDataMerge:
        return DataNode::Directive(type, ReadName());
    case kDataSymbol:
        return ReadName();
    case kDataVar:
        return &DataVariable(ReadName());
    case kDataFunc:
        return DataFindFunc(ReadName());
    case kDataObject:
        return DataFindObject(ReadName().Str());
    case kDataArray:
    case kDataCommand:
    case kDataProperty:
        return DataNode::Adopt(ReadArray(), type);
    case kDataString:
    case kDataGlob:
        return ReadBytes(type);
    default:
        return Fault("a value is of no known kind");
    }
}

// A string: its length without the closing zero. A glob: minus its length.
DataNode ScriptRecordReader::ReadBytes(DataType type) {
    int size = 0;
    if (type == kDataString) {
        mStream >> size;
    } else {
        int16_t negative = 0;
        mStream >> negative;
        size = -negative;
    }
    if (size < 0 || size > std::min(mStream.Remaining(), kMaxText))
        return Fault("a text has an impossible length");
    std::vector<char> bytes(size + 1);
    mStream.Read(bytes.data(), size);
    int stored = type == kDataString ? size + 1 : size;
    return DataNode::Adopt(new DataArray(bytes.data(), stored), type);
}

void DataNode::Save(BinStream& stream) const {
    stream << int32_t(mType);
    switch (mType) {
    case kDataInt:
    case kDataFloat:
        stream << LiteralInt();
        break;
    case kDataUnhandled:
    case kDataElse:
    case kDataEndif:
    case kDataAutorun:
        stream << 0;
        break;
    case kDataVar:
        stream << DataVarName(Var());
        break;
    case kDataFunc:
        stream << DataFuncName(Func());
        break;
    case kDataObject:
        stream << DataObjectName(LiteralObj());
        break;
    case kDataArray:
    case kDataCommand:
    case kDataProperty:
        LiteralArray()->Save(stream);
        break;
    case kDataString: {
        int size = LiteralArray()->ByteCount() - 1;
        stream << size;
        stream.Write(LiteralStr(), size);
        break;
    }
    case kDataGlob: {
        int size = std::min(LiteralArray()->ByteCount(), kMaxCount);
        if (size < LiteralArray()->ByteCount()) stream.SetFail();
        stream << int16_t(-size);
        stream.Write(LiteralArray()->Bytes(), size);
        break;
    }
    default:
        stream << std::bit_cast<Symbol>(mValue);
        break; // symbols and directives with a name
    }
}

// The record cannot count more nodes: writing that many fails the stream.
void DataArray::Save(BinStream& stream) const {
    int count = std::min(Size(), kMaxCount);
    if (count < Size()) stream.SetFail();
    stream << int16_t(count) << int16_t(std::min(mLine, kMaxCount)) << mSpare;
    for (int i = 0; i < count; ++i) mNodes[i].Save(stream);
}

BinStream& operator<<(BinStream& stream, const DataArray* array) {
    stream << (array != nullptr);
    if (array) array->Save(stream);
    return stream;
}

DataArray* DataReadRecord(BinStream& stream, ScriptTrust trust, Symbol file) {
    bool present = false;
    stream >> present;
    if (!present || stream.Fail()) return nullptr;
    return ScriptRecordReader(stream, trust, file.Null() ? Symbol(stream.Name()) : file).Read();
}

BinStream& operator>>(BinStream& stream, DataArray*& array) {
    array = DataReadRecord(stream, ScriptTrust::kOutside);
    return stream;
}

void DataWriteCompiled(BinStream& stream, const DataArray* source) {
    stream.EnableWriteEncryption();
    stream << source;
    stream.DisableEncryption();
}

DataArray* DataReadCompiled(BinStream& stream, ScriptTrust trust, Symbol file) {
    stream.EnableReadEncryption();
    DataArray* array = DataReadRecord(stream, trust, file);
    stream.DisableEncryption();
    return array;
}
