#include "core/DataNode.h"

#include "core/DataArray.h"
#include "core/DataFlex.h"
#include "core/DataFunc.h"
#include "core/DataUtl.h"
#include "core/Slip.h"
#include "core/Str.h"
#include "core/TextStream.h"

namespace {

bool IsText(DataType type) { return type == kDataSymbol || type == kDataString; }

void PrintQuoted(TextStream& stream, const char* text) {
    stream << "\"";
    for (const char* quote; (quote = std::strchr(text, '"')); text = quote + 1) {
        stream << String(text).substr(0, unsigned(quote - text)).c_str() << "\\q";
    }
    stream << text << "\"";
}

void PrintDirective(TextStream& stream, const DataNode& node) {
    const char* const text = DirectiveText(node.Type());
    if (!text) return;
    stream << "\n" << text;
    if (!node.DirectiveName().Null()) stream << " " << node.DirectiveName();
    stream << "\n";
}

} // namespace

DataNode::DataNode(const char* text)
    : DataNode(Adopt(new DataArray(text, int(std::strlen(text)) + 1), kDataString)) {}
DataNode::DataNode(const String& text) : DataNode(text.c_str()) {}
DataNode::DataNode(const DataArrayPtr& array) : DataNode(array.Get(), kDataArray) {}

DataNode::DataNode(DataArray* array, DataType type) : DataNode(type, array) { AddRef(); }

DataNode DataNode::Directive(DataType type, Symbol name) {
    DataNode node;
    node.mType = type;
    bool named = type != kDataElse && type != kDataEndif && type != kDataAutorun;
    if (named) node.mValue = std::bit_cast<uint64_t>(name);
    return node;
}

Symbol DataNode::DirectiveName() const { return mValue ? std::bit_cast<Symbol>(mValue) : Symbol(); }

Yrn::Object* DataNode::LiteralObj() const {
    return mType == kDataObject ? std::bit_cast<ObjectId>(mValue).Get() : nullptr;
}

Symbol DataNode::ForceSym() const {
    const DataNode* value = Evaluate();
    return value->mType == kDataSymbol ? value->LiteralSym() : Symbol(value->LiteralStr());
}

Yrn::Object* DataNode::GetObj() const {
    const DataNode* value = Evaluate();
    if (value->mType == kDataObject) return value->LiteralObj();
    const char* const name = value->LiteralStr();
    Yrn::Object* const object = DataFindObject(name);
    if (!object && *name) ReportSlip("there is no object %s", name);
    return object;
}

bool DataNode::IsTrue() const {
    if (mType == kDataSymbol || mType == kDataString) return *LiteralStr() != 0;
    if (mType == kDataGlob) return LiteralArray()->ByteCount() > 0;
    return mType == kDataObject ? LiteralObj() != nullptr : mValue != 0;
}

bool DataNode::IsEqual(const DataNode& other) const {
    if (mType == other.mType) {
        if (mType == kDataString) return !std::strcmp(LiteralStr(), other.LiteralStr());
        return mType == kDataObject ? LiteralObj() == other.LiteralObj() : mValue == other.mValue;
    }
    if (mType == kDataObject || other.mType == kDataObject) {
        const DataNode& object = mType == kDataObject ? *this : other;
        const DataNode& text = mType == kDataObject ? other : *this;
        return IsText(text.mType) && !std::strcmp(DataObjectName(object.LiteralObj()), text.LiteralStr());
    }
    if (mType == kDataString || other.mType == kDataString) {
        return IsText(mType) && IsText(other.mType) && !std::strcmp(LiteralStr(), other.LiteralStr());
    }
    if (mType == kDataFloat || other.mType == kDataFloat) return LiteralFloat() == other.LiteralFloat();
    return false;
}

void DataNode::Print(TextStream& stream, bool compact) const {
    switch (mType) {
    case kDataInt:
        stream << LiteralInt();
        break;
    case kDataFloat:
        stream << LiteralFloat();
        break;
    case kDataVar:
        stream << "$" << DataVarName(Var());
        break;
    case kDataFunc:
        stream << DataFuncName(Func());
        break;
    case kDataObject:
        stream << (LiteralObj() ? DataObjectName(LiteralObj()) : "<null>");
        break;
    case kDataUnhandled:
        stream << "invalid";
        break;
    case kDataSymbol:
        if (compact)
            stream << LiteralStr();
        else
            stream << "'" << LiteralStr() << "'";
        break;
    case kDataString:
        if (compact)
            stream << LiteralStr();
        else
            PrintQuoted(stream, LiteralStr());
        break;
    case kDataGlob:
        stream << "<glob " << LiteralArray()->ByteCount() << ">";
        break;
    case kDataArray:
    case kDataCommand:
    case kDataProperty:
        LiteralArray()->Print(stream, mType, compact);
        break;
    default:
        PrintDirective(stream, *this);
        break;
    }
}
