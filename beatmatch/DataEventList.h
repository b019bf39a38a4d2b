#pragma once
// A time line of script messages, in beats. A MIDI event parser fills it while the chart loads and plays it
// back while the song runs. A list whose messages differ in one value only can be compressed: it keeps that
// value for each event and puts it into one shared message when the event is read.

#include "core/DataArray.h"

#include <vector>

struct DataEvent {
    DataEvent() = default;
    DataEvent(float start, float end, DataArray* msg) : mStart(start), mEnd(end) { SetMsg(msg); }

    DataArray* Msg() const { return mMsg.LiteralArray(); } // null for none
    void SetMsg(DataArray* msg) { mMsg = msg ? DataNode(msg, kDataArray) : DataNode(0); }

    float mStart = 0;
    float mEnd = 0;

private:
    DataNode mMsg;
};

class DataEventList {
public:
    // Before the first event: the message that all events share, and the index in it of what differs. Only
    // plain values may differ, not strings or arrays.
    void Compress(DataArray* templateMessage, int index);

    // Filling. An event is a message, or in a compressed list a value of the same type as the first one.
    void InsertEvent(float start, float end, const DataNode& value, int index);
    float* EndPtr(int i);
    void Invert(float firstStart); // the events become the gaps before them
    void SecOffset(float seconds); // moves every event
    void Compact();
    void Clear();

    // Reading. In a compressed list the answer holds until the next one is asked for.
    int Size() const {
        return mIsCompressed ? static_cast<int>(mCompressed.size()) : static_cast<int>(mEvents.size());
    }
    DataEvent* Event(int i) const;
    int FindStartFromBack(float beat) const; // the last event that starts by then, or -1
    float Start(int i) const;
    float End(int i) const;

    // Playing: every event whose start has come, once, in order.
    DataEvent* NextEvent(float beat); // null when nothing is due
    float NextStart() const;          // of the event to come, a long time off when there is none
    void Reset(float beat);

private:
    struct CompressedEvent {
        float mStart;
        float mEnd;
        DataNode mValue;
    };
    template <class Change> void ForEachSpan(Change change);

    int mCursor = 0;
    mutable std::vector<DataEvent> mEvents;
    std::vector<CompressedEvent> mCompressed;
    bool mIsCompressed = false;
    int mValueIndex = 0;
    mutable DataEvent mTemplate;
};

// Draws the events from a beat on as bars, for debugging; answers the height below them.
float DisplayEvents(DataEventList* events, float y, float beat);
