#include "core/DataDirectives.h"

#include "core/Contains.h"
#include "core/DataFile.h"
#include "core/DataUtl.h"
#include "core/FileUtil.h"
#include "core/Slip.h"

bool DataDirectives::IsDirective(DataType type) {
    return (type >= kDataIfdef && type <= kDataEndif) || (type >= kDataDefine && type <= kDataUndef);
}

bool DataDirectives::IsConditional(DataType type) {
    return type == kDataIfdef || type == kDataIfndef || type == kDataElse || type == kDataEndif;
}

bool DataDirectives::Active() const { return !Contains(mConditional, false); }

void DataDirectives::Append(DataArray* array, DataNode node) const {
    if (const DataArray* macro = node.Type() == kDataSymbol ? DataGetMacro(node.LiteralSym()) : nullptr)
        array->InsertNodes(array->Size(), macro);
    else
        array->Append(std::move(node));
}

void DataDirectives::CarryOut(DataArray* array, const DataNode& directive, DataArray* body) {
    const Symbol name = directive.DirectiveName();
    switch (directive.Type()) {
    case kDataIfdef:
        return mConditional.push_back(DataGetMacro(name) != nullptr);
    case kDataIfndef:
        return mConditional.push_back(DataGetMacro(name) == nullptr);
    case kDataElse:
        if (!mConditional.empty()) mConditional.back().flip();
        return;
    case kDataEndif:
        if (!mConditional.empty()) mConditional.pop_back();
        return;
    case kDataDefine:
        return DataSetMacro(name, body);
    case kDataUndef:
        return DataSetMacro(name, nullptr);
    case kDataInclude:
        return array->InsertNodes(array->Size(), DataArrayPtr(ReadEmbeddedFile(name.Str())));
    case kDataMerge:
        return DataMergeTags(array, DataArrayPtr(ReadEmbeddedFile(name.Str())));
    case kDataAutorun:
        body->Execute();
        return;
    default:
        return;
    }
}

DataArray* DataDirectives::ReadEmbeddedFile(const char* name) const {
    DataArray* const array = DataReadFile(FileMakePath(FileGetPath(mFile.Str()), name));
    if (!array) ReportSlip("there is no file %s to include", name);
    return array;
}
