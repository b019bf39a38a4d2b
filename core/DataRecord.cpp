// The binary form of arrays. The record of an array is its count of nodes, its line, its spare word and the
// node records; a node is its tag and what the tag asks for. Compiled scripts also hold directives and the
// names of macros, which loading carries out.
#include "core/BinStream.h"
#include "core/DataDirectives.h"
#include "core/DataFile.h"
#include "core/DataFunc.h"
#include "core/DataUtl.h"
#include "core/PoolAlloc.h"

#include <algorithm>

namespace {

constexpr int kMaxCount = 32767;  // of an array's nodes and a glob's bytes, as 16 bits hold it
constexpr int kMaxText = 1 << 24; // where the stream does not know how much is left

bool IsPlain(DataType type) {
    return type == kDataInt || type == kDataFloat || type == kDataSymbol || type == kDataUnhandled ||
           type == kDataArray || type == kDataString || type == kDataGlob;
}

} // namespace

// ---- Reading

// One read of one record with all its nested arrays.
class ScriptRecordReader {
public:
    ScriptRecordReader(BinStream& stream, ScriptTrust trust, Symbol file)
        : mStream(stream), mRules(RulesOf(trust)), mFile(file.Null() ? Symbol(stream.Name()) : file),
          mDirectives(mFile) {}

    void ReadArray(DataArray* array);
    DataNode ReadNode();
    // Whether all that was read is sound. If not, that is reported and the stream fails.
    bool Finish(int line);

private:
    bool Allowed(DataType type) const;
    void ReadInto(DataArray* array, int& left);
    DataNode ReadCounted(DataType type);

    bool Good() const { return !mFault && !mStream.Fail(); }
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
    DataDirectives mDirectives;
    int mDepth = 0;
    const char* mFault = nullptr;
};

bool ScriptRecordReader::Finish(int line) {
    if (Good()) return true;
    DataReportFault(mFile, line, mFault ? mFault : "the data ends too early");
    mStream.SetFail();
    return false;
}

void ScriptRecordReader::ReadArray(DataArray* array) {
    int16_t count = 0, line = 0, spare = 0;
    mStream >> count >> line >> spare;
    array->SetFileLine(mFile, line);
    if (count < 0) Fault("an array has a negative size");
    if (++mDepth > mRules.maxDepth) Fault("arrays are nested too deeply");
    for (int left = count; left > 0 && Good();) ReadInto(array, left);
    --mDepth;
    array->mSpare = spare;
}

// One of the records that are left of an array; two for a directive with a body.
void ScriptRecordReader::ReadInto(DataArray* array, int& left) {
    --left;
    DataNode node = ReadNode();
    const DataType type = node.Type();
    if (!mRules.directives) return array->Append(std::move(node));
    if (!mDirectives.Active() && !DataDirectives::IsConditional(type)) return;
    if (!DataDirectives::IsDirective(type)) return mDirectives.Append(array, std::move(node));

    DataNode body;
    if (DataDirectives::TakesBody(type)) {
        if (left-- > 0) body = ReadNode();
        if (!body.LiteralArray()) Fault("a directive lacks its array");
    }
    if (Good()) mDirectives.CarryOut(array, node, body.LiteralArray());
}

bool ScriptRecordReader::Allowed(DataType type) const {
    if (type == kDataObject) return mRules.objects;
    return DataDirectives::IsDirective(type) ? mRules.directives : IsPlain(type) || mRules.code;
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
    case kDataString:
    case kDataGlob:
        return ReadCounted(type);
    default:
        return Fault("a value is of no known kind");
    }
}

DataNode ScriptRecordReader::ReadCounted(DataType type) {
    DataNode node = DataNode::Adopt(new DataArray(0), type);
    if (type != kDataString && type != kDataGlob)
        ReadArray(node.LiteralArray());
    else if (!node.LiteralArray()->LoadGlob(mStream, type == kDataString))
        return Fault("a text has an impossible length");
    return node;
}

// A string's length comes without its closing zero; a glob's is negative.
bool DataArray::LoadGlob(BinStream& stream, bool isString) {
    int length = 0;
    if (isString) {
        stream >> length;
    } else {
        int16_t negative = 0;
        stream >> negative;
        length = -negative;
    }
    if (mSize != 0 || length < 0 || length > std::min(stream.Remaining(), kMaxText)) return false;
    mSize = -(isString ? length + 1 : length);
    mBytes = static_cast<char*>(MemOrPoolAlloc(-mSize));
    stream.Read(mBytes, length);
    if (isString) mBytes[length] = 0;
    return true;
}

void DataNode::Load(BinStream& stream, ScriptTrust trust) {
    ScriptRecordReader reader(stream, trust, Symbol());
    *this = reader.ReadNode();
    if (!reader.Finish(0)) *this = 0;
}

void DataArray::Load(BinStream& stream, ScriptTrust trust, Symbol file) {
    ScriptRecordReader reader(stream, trust, file);
    Resize(0);
    reader.ReadArray(this);
    if (!reader.Finish(mLine)) Resize(0);
}

DataArray* DataReadRecord(BinStream& stream, ScriptTrust trust, Symbol file) {
    bool present = false;
    stream >> present;
    if (!present || stream.Fail()) return nullptr;
    auto* array = new DataArray(0);
    array->Load(stream, trust, file);
    if (!stream.Fail()) return array;
    array->Release();
    return nullptr;
}

BinStream& operator>>(BinStream& stream, DataArray*& array) {
    array = DataReadRecord(stream, ScriptTrust::kOutside);
    return stream;
}

DataArray* DataReadCompiled(BinStream& stream, ScriptTrust trust, Symbol file) {
    stream.EnableReadEncryption();
    DataArray* array = DataReadRecord(stream, trust, file);
    stream.DisableEncryption();
    return array;
}

// ---- Writing. What the record cannot hold fails the stream.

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
    case kDataString:
    case kDataGlob:
        LiteralArray()->SaveGlob(stream, mType == kDataString);
        break;
    case kDataSymbol:
        stream << LiteralSym();
        break;
    default:
        stream << DirectiveName();
        break;
    }
}

void DataArray::SaveGlob(BinStream& stream, bool isString) const {
    const int length = isString ? ByteCount() - 1 : ByteCount();
    if (length > (isString ? kMaxText : kMaxCount)) return stream.SetFail();
    if (isString)
        stream << length;
    else
        stream << int16_t(-length);
    stream.Write(Bytes(), length);
}

void DataArray::Save(BinStream& stream) const {
    const DataNesting nesting;
    if (Size() > kMaxCount || nesting.TooDeep()) return stream.SetFail();
    stream << int16_t(Size()) << int16_t(std::min(mLine, kMaxCount)) << mSpare;
    for (const DataNode& node : *this) node.Save(stream);
}

BinStream& operator<<(BinStream& stream, const DataArray* array) {
    stream << (array != nullptr);
    if (array) array->Save(stream);
    return stream;
}

void DataWriteCompiled(BinStream& stream, const DataArray* source) {
    stream.EnableWriteEncryption();
    stream << source;
    stream.DisableEncryption();
}
