#pragma once
// Messages between objects. A Message is the small holder that code uses to build one; a MsgSource is an
// object that others can listen to. A message that a source's class does not answer goes to its listeners, so
// whoever wants to tell them something calls Export, or sends the source a message that only they know.

#include "core/Object.h"

#include <list>

class Message {
public:
    explicit Message(Symbol type) : Message(type, {}) {}
    Message(Symbol type, const DataNode& a) : Message(type, {&a}) {}
    Message(Symbol type, const DataNode& a, const DataNode& b) : Message(type, {&a, &b}) {}
    Message(Symbol type, const DataNode& a, const DataNode& b, const DataNode& c)
        : Message(type, {&a, &b, &c}) {}
    Message(Symbol type, const DataNode& a, const DataNode& b, const DataNode& c, const DataNode& d)
        : Message(type, {&a, &b, &c, &d}) {}
    explicit Message(DataArray* array) : mData(array) { array->AddRef(); }
    Message(const Message& other) : Message(other.mData) {}
    Message& operator=(const Message& other);
    virtual ~Message() { mData->Release(); }

    Symbol Type() const { return mData->Sym(1); }
    void SetType(Symbol type) { mData->Node(1) = DataNode(type); }
    // The arguments, from 0.
    DataNode& Arg(int i) { return mData->Node(i + 2); }

    operator DataArray*() const { return mData; }
    DataArray* operator->() const { return mData; }

private:
    Message(Symbol type, std::initializer_list<const DataNode*> arguments);

    DataArray* mData;
};

// How a message reaches one listener.
enum SinkMode : int {
    kSinkHandle = 0,     // its Handle
    kSinkExport = 1,     // its Export: a source passes the message on
    kSinkType = 2,       // the handlers of its type alone
    kSinkExportType = 3, // the handlers of its type, then its Export
};

class MsgSource : public virtual Yrn::Object {
    OBJECT_CLASS(MsgSource, "MsgSource");

public:
    ~MsgSource() override;

    // A listener hears everything (an empty `event`) or single messages, by another name if it likes.
    void AddSink(Yrn::Object* sink, Symbol event = Symbol(), Symbol handler = Symbol(),
                 SinkMode mode = kSinkHandle);
    void RemoveSink(Yrn::Object* sink, Symbol event = Symbol());
    void MergeSinks(MsgSource* other);
    // Listens to another source for whatever this one's own listeners want.
    void ChainSource(MsgSource* source);

    // Delivers to the general listeners, then to those of the message, each in the order they came. Listeners
    // may come and go meanwhile; a new one hears the next message first.
    void Export(DataArray* message, bool typeFirst) override;

    void Replace(Yrn::Object* from, Yrn::Object* to) override;

protected:
    DataNode Unanswered(DataArray* message, bool warn) override;

private:
    struct Sink {
        ObjectId object; // nobody once removed while messages are under way
        SinkMode mode;
        Symbol handler;
    };
    using Sinks = std::list<Sink>;
    struct EventSink {
        Symbol event;
        Sinks sinks;
    };

    DataNode OnAddSink(Args args);
    DataNode OnRemoveSink(Args args);
    void Add(Sinks& sinks, Yrn::Object* object, SinkMode mode, Symbol handler);
    bool Remove(Sinks& sinks, Yrn::Object* object);
    void Deliver(Sinks& sinks, DataArray* message, bool rename);
    EventSink* FindEvent(Symbol event);

    Sinks mSinks;
    std::list<EventSink> mEventSinks;
    int mExporting = 0;
};
