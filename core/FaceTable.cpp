#include "core/FaceTable.h"

#include "core/PropNames.h"

namespace Face {

template <class Line> Table<Line>::Table() = default;
template <class Line> Table<Line>::~Table() = default;

template <class Line> void Table<Line>::Add(const Line& line) { mLines.push_back(line); }

// Symbols are told apart by their address, and a multiplication spreads its bits.
template <class Line> inline typename Table<Line>::Slot& Table<Line>::SlotOf(Symbol name) const {
    const std::size_t mask = mIndex.size() - 1;
    std::size_t at = (std::bit_cast<uint64_t>(name) * 0x9E3779B97F4A7C15u >> 40) & mask;
    while (mIndex[at].line && mIndex[at].name != name) at = (at + 1) & mask;
    return mIndex[at];
}

template <class Line> void Table<Line>::BuildIndex() const {
    mIndex.resize(std::bit_ceil(2 * mLines.size() + 1));
    for (const Line& line : mLines) {
        if (Slot& slot = SlotOf(line.name); !slot.line) slot = {line.name, &line};
    }
}

template <class Line> inline const Line* Table<Line>::Find(Symbol name) const {
    if (mIndex.empty()) BuildIndex();
    if (name.Null())
        for (const Line& line : mLines) OfferName(line.name);
    return SlotOf(name).line;
}

template class Table<MessageLine>;
template class Table<PropertyLine>;

} // namespace Face

bool MessageTable::Answer(void* object, Args args, Symbol name, DataNode& result) const {
    const MessageLine* const line = Find(name);
    if (!line) return false;
    DataNode answer = line->call(object, *line, args);
    if (answer.Type() == kDataUnhandled) return false;
    result = std::move(answer);
    return true;
}

bool PropertyTable::Sync(void* object, DataNode& value, DataArray* path, int index, PropOp op) const {
    if (index == path->Size()) return true;
    const PropertyLine* const line = Find(path->LiteralSym(index));
    PropAccess rest = {value, path, index + 1, op};
    return line && line->sync(object, *line, rest);
}
