#include "core/DataFile.h"

#include "core/Debug.h"
#include "core/FileStream.h"
#include "core/FileUtil.h"
#include "core/MakeString.h"
#include "core/StreamChecksum.h"

#include <algorithm>
#include <map>
#include <string>

namespace {

// The files of the open batch by their path: the array, or 0 for one that is being read or could not be.
auto& gReadFiles = *new std::map<std::string, DataNode>;
bool gReadingFile = false;

// A read outside a batch is one of its own, so that files which include one another are found out.
class ReadBatch {
public:
    ReadBatch() : mOwn(!gReadingFile) {
        if (mOwn) BeginDataRead();
    }
    ~ReadBatch() {
        if (mOwn) FinishDataRead();
    }
    ReadBatch(const ReadBatch&) = delete;

private:
    bool mOwn;
};

DataArray* ReadCompiledFile(const char* file, const char* source) {
    FileStream stream(file, FileStream::kRead, kLittleEndian);
    if (stream.Fail()) return nullptr;
    const bool checked = HasFileChecksumData();
    if (checked) stream.StartChecksum();
    DataArray* array = DataReadCompiled(stream, DataTrustOf(source), source);
    if (checked) stream.ValidateChecksum();
    return array;
}

} // namespace

void BeginDataRead() { gReadingFile = true; }

void FinishDataRead() {
    gReadingFile = false;
    gReadFiles.clear();
}

const char* CachedDataFile(const char* path, bool& binary) {
    binary = true;
    return std::strstr(path, ".dtb") ? path
                                     : MakeString("%s/gen/%s.dtb", FileGetPath(path), FileGetBase(path));
}

ScriptTrust DataTrustOf(const char* path) {
    return FileIsDownloaded(FileMakePath("", path)) ? ScriptTrust::kOutside : ScriptTrust::kDisc;
}

DataArray* DataReadFile(const char* path) {
    const std::string source = path;
    bool binary;
    const std::string file = CachedDataFile(source.c_str(), binary);

    ReadBatch batch;
    auto [known, isNew] = gReadFiles.try_emplace(file);
    if (!isNew) {
        DataArray* array = known->second.LiteralArray();
        if (array) array->AddRef();
        return array;
    }
    DataArray* array = ReadCompiledFile(file.c_str(), source.c_str());
    if (array) gReadFiles[file] = DataNode(array, kDataArray); // what it ran may have closed the batch
    return array;
}

void DataReportFault(Symbol file, int line, const char* fault) {
    TheDebug.Notify(MakeString("%s, line %d: %s\n", file, line, fault));
}

void DataWriteFile(const char* path, const DataArray* array, int first) {
    auto write = [&](TextStream& stream) {
        for (int i = std::max(first, 0); i < array->Size(); ++i) {
            array->Node(i).Print(stream, false);
            stream << "\n";
        }
    };
    if (!path) return write(TheDebug);
    TextFileStream stream(path, false);
    write(stream);
    stream.Flush();
    if (stream.Fail()) TheDebug.Notify(MakeString("%s: could not be written\n", path));
}

// Merging

// Only tags that dest lacks are added; whatever else src holds is left alone.
void DataMergeTags(DataArray* dest, DataArray* src) {
    if (!src || src == dest) return;
    for (const DataNode& node : *src) {
        if (node.Type() != kDataArray || !node.LiteralArray()->Size()) continue;
        DataArray* child = node.LiteralArray();
        if (DataArray* known = dest->FindTagged(child->Node(0)))
            DataMergeTags(known, child);
        else
            dest->Append(node);
    }
}

void DataReplaceTags(DataArray* dest, DataArray* src) {
    if (dest == src) return;
    for (DataNode& node : *dest) {
        if (node.Type() != kDataArray || !node.LiteralArray()->Size()) continue;
        DataArray* child = node.LiteralArray();
        DataArray* shared = src->FindTagged(child->Node(0));
        if (!shared || shared == child) continue;
        DataReplaceTags(child, shared);
        shared->Resize(child->Size());
        std::copy(child->begin(), child->end(), shared->begin());
        shared->SetFileLine(child->File(), child->Line());
        node = DataNode(shared, kDataArray);
    }
}
