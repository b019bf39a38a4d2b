#include "core/Msg.h"

#include <algorithm>

// ---- Message

// Node 0 is the place of the target when the message is run as a command.
Message::Message(Symbol type, std::initializer_list<const DataNode*> arguments)
    : mData(new DataArray(2 + static_cast<int>(arguments.size()))) {
    SetType(type);
    int i = 0;
    for (const DataNode* argument : arguments) Arg(i++) = *argument;
}

Message& Message::operator=(const Message& other) {
    other.mData->AddRef();
    mData->Release();
    mData = other.mData;
    return *this;
}

// ---- MsgSource

const Messages<MsgSource> MsgSource::kMessages = {
    {"add_sink", &MsgSource::OnAddSink},
    {"remove_sink", &MsgSource::OnRemoveSink},
};
const Properties<MsgSource> MsgSource::kProperties = {};

MsgSource::~MsgSource() {
    const auto letGo = [this](Sinks& sinks) {
        for (Sink& sink : sinks) {
            if (sink.object) sink.object.Get()->Release(this);
        }
    };
    letGo(mSinks);
    for (EventSink& event : mEventSinks) letGo(event.sinks);
}

// {source add_sink listener [(message ... (message handler) ...) [mode]]}
DataNode MsgSource::OnAddSink(Args args) {
    Yrn::Object* const sink = args.Obj(0);
    if (!sink) return DataNode(0);
    DataArray* const events = args.Array(1);
    const auto mode = static_cast<SinkMode>(args.Int(2));
    if (!events || events->Size() == 0) {
        AddSink(sink, Symbol(), Symbol(), mode);
        return DataNode(0);
    }
    for (int i = 0; i < events->Size(); ++i) {
        const DataNode& event = *events->Evaluate(i);
        if (event.Type() == kDataArray)
            AddSink(sink, event.LiteralArray()->LiteralSym(0), event.LiteralArray()->LiteralSym(1), mode);
        else
            AddSink(sink, event.LiteralSym(), Symbol(), mode);
    }
    return DataNode(0);
}

DataNode MsgSource::OnRemoveSink(Args args) {
    Yrn::Object* const sink = args.Obj(0);
    if (args.Size() < 2) RemoveSink(sink);
    for (int i = 1; i < args.Size(); ++i) RemoveSink(sink, args.Sym(i));
    return DataNode(0);
}

void MsgSource::AddSink(Yrn::Object* sink, Symbol event, Symbol handler, SinkMode mode) {
    if (!sink) return;
    RemoveSink(sink, event);
    if (event.Null()) return Add(mSinks, sink, mode, handler);
    EventSink* found = FindEvent(event);
    if (!found) found = &mEventSinks.emplace_back(EventSink{event, {}});
    Add(found->sinks, sink, mode, handler.Null() ? event : handler);
}

// A message under way walks forward, so it does not reach a listener added at the front.
void MsgSource::Add(Sinks& sinks, Yrn::Object* object, SinkMode mode, Symbol handler) {
    object->AddRef(this);
    sinks.insert(mExporting ? sinks.begin() : sinks.end(), Sink{ObjectId(object), mode, handler});
}

void MsgSource::RemoveSink(Yrn::Object* sink, Symbol event) {
    if (!sink || Remove(mSinks, sink)) return;
    if (event.Null()) {
        for (EventSink& each : mEventSinks) Remove(each.sinks, sink);
    } else if (EventSink* const found = FindEvent(event)) {
        Remove(found->sinks, sink);
    }
}

bool MsgSource::Remove(Sinks& sinks, Yrn::Object* object) {
    const auto sink =
        std::find_if(sinks.begin(), sinks.end(), [=](const Sink& s) { return s.object.Get() == object; });
    if (sink == sinks.end()) return false;
    object->Release(this);
    if (mExporting)
        sink->object = ObjectId();
    else
        sinks.erase(sink);
    return true;
}

MsgSource::EventSink* MsgSource::FindEvent(Symbol event) {
    for (EventSink& each : mEventSinks) {
        if (each.event == event) return &each;
    }
    return nullptr;
}

void MsgSource::Replace(Yrn::Object* from, Yrn::Object*) { RemoveSink(from); }

void MsgSource::Export(DataArray* message, bool typeFirst) {
    const DataNesting nesting; // sources may listen to one another
    if (nesting.TooDeep()) return;
    const ObjectId alive(this); // a listener may delete this source, and the message with it
    const Message kept(message);
    if (typeFirst) HandleType(message);
    if (!alive) return;

    ++mExporting;
    const Symbol event = message->Sym(1);
    Deliver(mSinks, message, false);
    if (!alive) return;
    if (EventSink* const found = FindEvent(event)) {
        const DataNode name = message->Node(1);
        Deliver(found->sinks, message, true);
        message->Node(1) = name;
        if (!alive) return;
        if (found->sinks.empty())
            mEventSinks.remove_if([=](const EventSink& each) { return &each == found; });
    }
    --mExporting;
}

static void Tell(Yrn::Object* listener, SinkMode mode, DataArray* message) {
    if (mode == kSinkHandle)
        listener->Offer(message);
    else if (mode == kSinkType)
        listener->HandleType(message);
    else if (mode == kSinkExport || mode == kSinkExportType)
        listener->Export(message, mode == kSinkExportType);
}

void MsgSource::Deliver(Sinks& sinks, DataArray* message, bool rename) {
    const ObjectId alive(this);
    for (auto sink = sinks.begin(); sink != sinks.end();) {
        Yrn::Object* const listener = sink->object.Get();
        if (!listener) {
            sink = mExporting == 1 ? sinks.erase(sink) : std::next(sink);
            continue;
        }
        if (rename) message->Node(1) = DataNode(sink->handler);
        Tell(listener, sink->mode, message);
        if (!alive) return;
        ++sink;
    }
}

DataNode MsgSource::Unanswered(DataArray* message, bool warn) {
    const ObjectId alive(this);
    Export(message, false);
    return alive ? Yrn::Object::Unanswered(message, warn) : DataNode::Unhandled();
}

void MsgSource::ChainSource(MsgSource* source) {
    if (!mSinks.empty()) return source->AddSink(this);
    for (const EventSink& event : mEventSinks) source->AddSink(this, event.event);
}

void MsgSource::MergeSinks(MsgSource* other) {
    for (const Sink& sink : other->mSinks) {
        if (sink.object) AddSink(sink.object.Get(), Symbol(), Symbol(), sink.mode);
    }
    for (const EventSink& event : other->mEventSinks) {
        for (const Sink& sink : event.sinks) {
            if (sink.object) AddSink(sink.object.Get(), event.event, sink.handler, sink.mode);
        }
    }
}
