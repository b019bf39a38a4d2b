// The script functions that reach beyond values: objects and their messages, files, the debug output and the
// clock.
#include "core/DataFile.h"
#include "core/DataFunc.h"
#include "core/DataFuncObj.h"
#include "core/DataUtl.h"
#include "core/DateTime.h"
#include "core/Debug.h"
#include "core/Dir.h"
#include "core/File.h"
#include "core/FileUtil.h"
#include "core/Timer.h"
#include "core/Utl.h"

namespace {

ObjectDir* GetDir(const DataArray* command, int i) { return dynamic_cast<ObjectDir*>(command->GetObj(i)); }

// Objects

// {new Class name type}, or {new Class (handler ...) ...}, where the command itself defines the object's
// type.
DataNode DataNew(DataArray* command) {
    Yrn::Object* object = Yrn::Object::NewObject(command->Sym(1));
    if (!object) return object;
    if (command->Type(2) == kDataArray)
        object->SetTypeDef(command);
    else if (command->Size() > 2)
        object->SetName(command->Str(2), gDataDir);
    if (command->Type(3) == kDataArray)
        object->SetTypeDef(command);
    else if (command->Size() > 3)
        object->SetType(command->Sym(3));
    return object;
}

DataNode DataDelete(DataArray* command) {
    delete command->GetObj(1);
    return 0;
}

DataNode DataObject(DataArray* command) { return command->GetObj(1); }

DataNode DataExists(DataArray* command) {
    const Symbol name = command->ForceSym(1);
    return DataFindObject(name.Str()) || DataFindFunc(name);
}

// {find_obj dir dir... name}, from the main directory down.
DataNode DataFindObj(DataArray* command) {
    ObjectDir* dir = ObjectDir::sMainDir;
    const int last = command->Size() - 1;
    for (int i = 1; i < last && dir; ++i) {
        const DataNode step = command->Value(i);
        Yrn::Object* object =
            step.Type() == kDataObject ? step.LiteralObj() : dir->FindObject(step.LiteralStr());
        dir = dynamic_cast<ObjectDir*>(object);
    }
    return dir && last > 0 ? dir->FindObject(command->Str(last)) : nullptr;
}

// {object_list dir class with_empty}
DataNode DataObjectList(DataArray* command) {
    ObjectDir* dir = GetDir(command, 1);
    const Symbol className = command->Sym(2);
    const bool withEmpty = command->Size() <= 3 || command->Int(3) != 0;
    return dir ? ObjectList(dir, className, withEmpty) : DataNode(DataArrayPtr());
}

DataNode DataReplaceObject(DataArray* command) {
    Yrn::Object* to = command->GetObj(2);
    Yrn::Object* from = command->GetObj(1);
    if (from && to) ReplaceObject(from, to, true, true);
    return 0;
}

// {next_name base dir}
DataNode DataNextName(DataArray* command) {
    ObjectDir* dir = command->Size() > 2 ? GetDir(command, 2) : gDataDir;
    return dir ? NextName(command->Str(1), dir) : command->Str(1);
}

// Lets a script decide what becomes of each object of a merge: always the same, or what a function or the
// handler of an object answers to (from to).
class DataMergeFilter : public MergeFilter {
public:
    explicit DataMergeFilter(const DataNode& filter) : mFilter(filter) {
        if (filter.Type() != kDataSymbol) return;
        if (Yrn::Object* object = DataFindObject(filter.LiteralStr()))
            mFilter = object;
        else if (DataFunc* function = DataFindFunc(filter.LiteralSym()))
            mFilter = function;
    }

    Action Filter(Yrn::Object* from, Yrn::Object* to) override {
        if (mFilter.Type() == kDataInt) return Action(mFilter.LiteralInt());
        DataArrayPtr message(DataNode(0), from, to);
        if (DataFunc* function = mFilter.Func()) return Action(function(message).Int());
        Yrn::Object* object = mFilter.LiteralObj();
        return object ? Action(object->Send(message).Int()) : kMerge;
    }

private:
    DataNode mFilter;
};

// {merge_dirs from to filter}
DataNode DataMergeDirs(DataArray* command) {
    DataMergeFilter filter(command->Value(3));
    ObjectDir* to = GetDir(command, 2);
    ObjectDir* from = GetDir(command, 1);
    if (from && to) MergeDirs(from, to, filter, false);
    return 0;
}

// The object that "set_this" made current: what replaces it becomes current in its place.
class DataThisPtr : public ObjPtr<Yrn::Object> {
public:
    DataThisPtr() : ObjPtr(nullptr) {}
    using ObjPtr::operator=;

    void Replace(Yrn::Object* from, Yrn::Object* to) override {
        ObjPtr::Replace(from, to);
        if (gDataThis == from) DataSetThis(to);
    }
};
DataThisPtr& gDataThisPtr = *new DataThisPtr;

DataNode OnSetThis(DataArray* command) {
    gDataThisPtr = command->GetObj(1);
    DataSetThis(gDataThisPtr);
    return 0;
}

// Messages: arrays of a target, a name and arguments. A target that does not exist is skipped.

// Hands the message of argument i over to its target.
template <class Deliver> DataNode Send(const DataArray* command, int i, Deliver deliver) {
    const DataArrayPtr message = DataHeldArray(command, i);
    Yrn::Object* target = message->GetObj(0);
    return target ? deliver(target, message) : DataNode::Unhandled();
}

DataNode ToHandle(Yrn::Object* target, DataArray* message) { return target->Offer(message); }
DataNode ToType(Yrn::Object* target, DataArray* message) { return target->HandleType(message); }

DataNode DataHandle(DataArray* command) {
    for (int i = 1; i < command->Size(); ++i) Send(command, i, ToHandle);
    return 0;
}

DataNode DataHandleType(DataArray* command) {
    for (int i = 1; i < command->Size(); ++i) Send(command, i, ToType);
    return 0;
}

DataNode DataHandleRet(DataArray* command) { return Send(command, 1, ToHandle); }
DataNode DataHandleTypeRet(DataArray* command) { return Send(command, 1, ToType); }

// {export message type_first}
DataNode DataExport(DataArray* command) {
    const DataArrayPtr message = DataHeldArray(command, 1);
    const bool typeFirst = command->Int(2) != 0;
    if (Yrn::Object* target = message->GetObj(0)) target->Export(message, typeFirst);
    return 0;
}

// Files

DataNode DataRun(DataArray* command) {
    DataArray* read = DataReadFile(FileMakePath(FileExecRoot(), command->Str(1)));
    if (!read) return 0;
    DataArrayPtr script(read);
    return script->ExecuteScript(0, gDataThis, nullptr, 1);
}

DataNode OnReadFile(DataArray* command) {
    DataArray* read = DataReadFile(command->Str(1));
    return read ? DataNode::Adopt(read) : DataNode();
}

DataNode OnWriteFile(DataArray* command) {
    const DataArrayPtr array = DataHeldArray(command, 2);
    const String name = command->Str(1);
    if (!name.empty()) DataWriteFile(name.c_str(), array, 0);
    return 0;
}

DataNode OnFileExists(DataArray* command) {
    FileStat stat;
    return FileGetStat(command->Str(1), &stat) >= 0;
}

// Every file of the disc is.
DataNode OnFileReadOnly(DataArray*) { return 1; }

// Debug output, time and the end

DataNode DataPrint(DataArray* command) {
    for (int i = 1; i < command->Size(); ++i) command->Value(i).Print(TheDebug, true);
    return 0;
}

DataNode DataPrintf(DataArray* command) {
    TheDebug << DataFormat(command, 1).LiteralStr();
    return 0;
}

DataNode DataPrintArray(DataArray* command) {
    TheDebug << command->Array(1);
    return 0;
}

// {time label... commands...}: how many milliseconds the commands took.
DataNode DataTime(DataArray* command) {
    int i = 1;
    for (; i < command->Size() && command->Type(i) != kDataCommand; ++i)
        command->Value(i).Print(TheDebug, true);
    Timer timer;
    timer.Restart();
    command->ExecuteNodes(i);
    timer.Split();
    return timer.Ms();
}

// {get_date_time $year $month $day $hour $minute $second}
DataNode DataGetDateTime(DataArray* command) {
    DateTime now;
    GetDateAndTime(now);
    const int parts[] = {now.mYear + 1900, now.mMonth + 1, now.mDay, now.mHour, now.mMin, now.mSec};
    for (int i = 0; i < 6; ++i) DataStoreVar(command, i + 1, parts[i]);
    return now.ToCode();
}

// Left over from development builds.
DataNode DataNotify(DataArray*) { return 0; }
DataNode DataFail(DataArray*) { return 0; }

DataNode DataExit(DataArray*) {
    TheDebug.Exit(0, true);
    return 0;
}

} // namespace

void DataInitObjectFuncs() {
    DataRegisterFuncs({
        {"func", DataFuncObj::New},
        {"new", DataNew},
        {"delete", DataDelete},
        {"object", DataObject},
        {"exists", DataExists},
        {"find_obj", DataFindObj},
        {"handle", DataHandle},
        {"handle_ret", DataHandleRet},
        {"handle_type", DataHandleType},
        {"handle_type_ret", DataHandleTypeRet},
        {"export", DataExport},
        {"set_this", OnSetThis},
        {"object_list", DataObjectList},
        {"merge_dirs", DataMergeDirs},
        {"replace_object", DataReplaceObject},
        {"next_name", DataNextName},
        {"run", DataRun},
        {"read_file", OnReadFile},
        {"write_file", OnWriteFile},
        {"file_exists", OnFileExists},
        {"file_read_only", OnFileReadOnly},
        {"print", DataPrint},
        {"printf", DataPrintf},
        {"print_array", DataPrintArray},
        {"time", DataTime},
        {"get_date_time", DataGetDateTime},
        {"notify", DataNotify},
        {"fail", DataFail},
        {"exit", DataExit},
    });
}
