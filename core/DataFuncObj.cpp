#include "core/DataFuncObj.h"

#include "core/DataUtl.h"
#include "core/Dir.h"

DataFuncObj::DataFuncObj(DataArray* definition) : mDefinition(definition) { mDefinition->AddRef(); }
DataFuncObj::~DataFuncObj() { mDefinition->Release(); }

DataNode DataFuncObj::New(DataArray* command) {
    const String name = command->Str(1);
    Yrn::Object* old = ObjectDir::sMainDir->FindObject(name.c_str());
    if (old != ObjectDir::sMainDir) delete old; // whatever its class
    auto* function = new DataFuncObj(command);
    function->SetName(name.c_str(), ObjectDir::sMainDir);
    return function;
}

DataNode DataFuncObj::Handle(DataArray* message, bool) {
    return mDefinition->ExecuteScript(2, gDataThis, message, 1);
}
