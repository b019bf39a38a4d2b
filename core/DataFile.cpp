#include "core/DataFile.h"

#include "core/Debug.h"
#include "core/Str.h"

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

void DataReportFault(Symbol file, int line, const char* fault) {
    String text;
    text << file << ", line " << line << ": " << fault << "\n";
    TheDebug.Notify(text.c_str());
}

DataArray* DataReadEmbedded(Symbol, Symbol) { return nullptr; }
