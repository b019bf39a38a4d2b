#include "beatmatch/DataEventList.h"

#include "beatmatch/TimeConversion.h"
#include "core/MemMgr.h"

#include <algorithm>

namespace {
constexpr int kFirstCapacity = 32;
constexpr float kNeverBeat = 1e30f;
} // namespace

void DataEventList::Compress(DataArray* templateMessage, int index) {
    mIsCompressed = true;
    mTemplate.SetMsg(templateMessage);
    mValueIndex = index;
}

void DataEventList::InsertEvent(float start, float end, const DataNode& value, int index) {
    MemDoTempAllocations temporary;
    if (!mIsCompressed) {
        if (mEvents.empty()) mEvents.reserve(kFirstCapacity);
        mEvents.insert(mEvents.begin() + index, DataEvent(start, end, value.LiteralArray()));
        return;
    }
    if (DataIsCounted(value.Type())) return;
    if (mCompressed.empty())
        mCompressed.reserve(kFirstCapacity);
    else if (mCompressed.front().mValue.Type() != value.Type())
        return;
    mCompressed.insert(mCompressed.begin() + index, CompressedEvent{start, end, value});
}

DataEvent* DataEventList::Event(int i) const {
    if (!mIsCompressed) return &mEvents[i];
    const CompressedEvent& event = mCompressed[i];
    mTemplate.mStart = event.mStart;
    mTemplate.mEnd = event.mEnd;
    mTemplate.Msg()->Node(mValueIndex) = event.mValue;
    return &mTemplate;
}

float DataEventList::Start(int i) const { return mIsCompressed ? mCompressed[i].mStart : mEvents[i].mStart; }
float DataEventList::End(int i) const { return mIsCompressed ? mCompressed[i].mEnd : mEvents[i].mEnd; }
float* DataEventList::EndPtr(int i) { return mIsCompressed ? &mCompressed[i].mEnd : &mEvents[i].mEnd; }

DataEvent* DataEventList::NextEvent(float beat) {
    return mCursor < Size() && Start(mCursor) <= beat ? Event(mCursor++) : nullptr;
}

float DataEventList::NextStart() const { return mCursor < Size() ? Start(mCursor) : kNeverBeat; }

void DataEventList::Reset(float beat) {
    const auto isBefore = [](const auto& event, float b) { return event.mStart < b; };
    mCursor =
        mIsCompressed
            ? std::lower_bound(mCompressed.begin(), mCompressed.end(), beat, isBefore) - mCompressed.begin()
            : std::lower_bound(mEvents.begin(), mEvents.end(), beat, isBefore) - mEvents.begin();
}

int DataEventList::FindStartFromBack(float beat) const {
    int i = Size() - 1;
    while (i >= 0 && Start(i) > beat) --i;
    return i;
}

template <class Change> void DataEventList::ForEachSpan(Change change) {
    for (DataEvent& event : mEvents) change(event.mStart, event.mEnd);
    for (CompressedEvent& event : mCompressed) change(event.mStart, event.mEnd);
}

void DataEventList::Invert(float firstStart) {
    ForEachSpan([previousEnd = firstStart](float& start, float& end) mutable {
        const float gapEnd = start;
        start = std::exchange(previousEnd, end);
        end = gapEnd;
    });
}

void DataEventList::SecOffset(float seconds) {
    const auto moved = [seconds](float beat) { return MsToBeat(BeatToMs(beat) + seconds * 1000); };
    ForEachSpan([moved](float& start, float& end) {
        start = moved(start);
        end = moved(end);
    });
}

void DataEventList::Compact() {
    mEvents = std::vector<DataEvent>(mEvents);
    mCompressed = std::vector<CompressedEvent>(mCompressed);
}

void DataEventList::Clear() {
    mCursor = 0;
    mEvents.clear();
    mCompressed.clear();
    Compact();
}
