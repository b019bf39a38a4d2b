#pragma once
// Lists of things whose records depend on the revision of what holds them.

#include "core/ObjPtrList.h"
#include "core/Record.h"

// A count, and then each by a function of its own. What is read grows with the data, not with the count.
template <class Items, class Sync> void SyncEach(Record& record, Items& items, Sync sync) {
    if (record.Copying()) return record.CopyWhole(items);
    BinStream& stream = record.Stream();
    if (record.Saving()) {
        stream << static_cast<int>(items.size());
        for (auto& item : items) sync(item);
        return;
    }
    items.clear();
    for (int count = stream.ReadCount(); count > 0 && !stream.Fail(); --count) {
        items.push_back();
        sync(items.back());
    }
}

template <class Items, class... Args> void SyncElements(Record& record, Items& items, const Args&... args) {
    SyncEach(record, items, [&](auto& item) { item.SyncRecord(record, args...); });
}
