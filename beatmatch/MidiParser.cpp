#include "beatmatch/MidiParser.h"

#include "beatmatch/BeatMatchUtl.h"
#include "beatmatch/GameGemList.h"
#include "beatmatch/TimeConversion.h"
#include "core/DataUtl.h"
#include "core/Dir.h"
#include "core/Interp.h"
#include "core/MemMgr.h"
#include "core/Task.h"

#include <algorithm>
#include <bit>

namespace {

constexpr float kAlways = 1e30f; // further than any song goes

// What the handlers read; all times are beats.
struct Variables {
    DataNode& mStart = DataVariable("mp.start");
    DataNode& mEnd = DataVariable("mp.end");
    DataNode& mLength = DataVariable("mp.length");
    DataNode& mPrevStart = DataVariable("mp.prev_start"); // distance from the start of the element before
    DataNode& mPrevEnd = DataVariable("mp.prev_end");     // and from its end
    DataNode& mData = DataVariable("mp.data");
    DataNode& mVal = DataVariable("mp.val");
    DataNode& mSingleBit = DataVariable("mp.single_bit");
    DataNode& mLowestBit = DataVariable("mp.lowest_bit");
    DataNode& mOutOfBounds = DataVariable("mp.out_of_bounds");
    DataNode& mBeforeDeltaSec = DataVariable("mp.before_delta_sec");
    DataNode& mAfterDeltaSec = DataVariable("mp.after_delta_sec");
    DataNode& mParser = DataVariable("mp.parser");
};
Variables& Mp() {
    static Variables sVariables;
    return sVariables;
}

float OffsetBeat(float beat, float seconds) { return MsToBeat(BeatToMs(beat) + seconds * 1000); }

int LowestBit(int lanes) {
    constexpr int kLanes = 6;
    return 1 << std::min(std::countr_zero(static_cast<unsigned>(lanes)), kLanes);
}

} // namespace

std::vector<MidiParser*> MidiParser::sParsers;

const Messages<MidiParser> MidiParser::kMessages = {
    {"add_message", &MidiParser::OnAddMessage},
    {"add_message_se", &MidiParser::OnAddMessageSE},
    {"get_start", &MidiParser::GetStart},
    {"get_end", &MidiParser::GetEnd},
    {"next_start_delta", [](MidiParser& parser) { return parser.mEvents.NextStart() - parser.mSentStart; }},
    {"debug_draw", &MidiParser::DebugDraw},
    {"num_events", [](MidiParser& parser) { return parser.mEvents.Size(); }},
    {"insert_idle", &MidiParser::InsertIdle},
    {"beat_to_sec_length", &MidiParser::PreviewEnd},
    {"sec_offset_all", [](MidiParser& parser, Args args) { parser.mEvents.SecOffset(args.Float(0)); }},
    {"sec_offset", [](MidiParser&, Args args) { return OffsetBeat(args.Float(0), args.Float(1)); }},
    {"prev_val",
     [](MidiParser& parser) {
         return parser.GetIndex() == 0 ? DataNode(0) : parser.ValueAt(parser.GetIndex() - 1);
     }},
    {"next_val", [](MidiParser& parser) { return parser.ValueAt(parser.GetIndex() + 1); }},
    {"delta",
     [](MidiParser& parser) { return parser.GetStart(parser.GetIndex() + 1) - Mp().mStart.Float(); }},
    {"has_space", &MidiParser::HasSpace},
    {"rt_compute_space", &MidiParser::ComputeSpace},
};

const Properties<MidiParser> MidiParser::kProperties = {
    {"zero_length", &MidiParser::mZeroLength},
    {"start_offset", &MidiParser::mStartOffset},
    {"end_offset", &MidiParser::mEndOffset},
    {"min_length", &MidiParser::mMinLength},
    {"max_length", &MidiParser::mMaxLength},
    {"min_gap", &MidiParser::mMinGap},
    {"max_gap", &MidiParser::mMaxGap},
    {"use_realtime_gaps", &MidiParser::mUseRealtimeGaps},
    {"variable_blend_pct", &MidiParser::mVariableBlendPct},
    {"index", &MidiParser::GetIndex, &MidiParser::SetIndex},
};

void BeatMatchInit() {
    TimeConversionInit();
    MidiParser::Init();
}

void MidiParser::Init() {
    Register<MidiParser>();
    Mp();
}

MidiParser::MidiParser() { sParsers.push_back(this); }
MidiParser::~MidiParser() { std::erase(sParsers, this); }

void MidiParser::ClearManagedParsers() {
    const std::vector<MidiParser*> parsers = sParsers;
    for (MidiParser* parser : parsers) {
        if (parser->Dir() == ObjectDir::sMainDir)
            delete parser;
        else
            parser->mEvents.Clear();
    }
}

void MidiParser::SetTypeDef(DataArray* def) {
    Yrn::Object::SetTypeDef(def);
    const DataArrayPtr nothing;
    if (!def) def = nothing; // a parser without a type has no handlers
    def->FindData("track_name", mTrackName);
    def->FindData("message_type", mMessageType);
    def->FindData("inverted", mInverted);
    def->FindData("append_length", mAppendLength);
    def->FindData("use_variable_blending", mUseVariableBlending);
    def->FindData("message_self", mMessageSelf);
    def->FindData("compress", mCompress);
    def->FindData("heard", mHeard);
    mGemHandler = def->FindArray("gem");
    mMidiHandler = def->FindArray("midi");
    mTextHandler = def->FindArray("text");
    mLyricHandler = def->FindArray("lyric");
    mIdleHandler = def->FindArray("idle");
    mAllowedNotes = def->FindArray("allowed_notes");
    mLasting = def->FindArray("lasting");
    if (!mCompress) return;
    const DataArrayPtr place(DataNode(0));
    mEvents.Compress(BuildMessage(place, 0), mMessageType.Null() ? 1 : 2);
}

void MidiParser::RunScript(DataArray* script) {
    if (script) script->ExecuteScript(1, this, nullptr, 0);
}

// ---- Parsing

void MidiParser::ParseNote(int startTick, int endTick, int note) {
    constexpr int kFirstCapacity = 4393;
    if (!mMidiHandler || (mAllowedNotes && !IsNumberAnywhereInArray(mAllowedNotes, note))) return;
    MemDoTempAllocations temporary;
    if (mNotes.empty()) mNotes.reserve(kFirstCapacity);
    auto after = mNotes.end();
    while (after != mNotes.begin() && (after - 1)->mStartTick > startTick) --after;
    mNotes.insert(after, {note, startTick, endTick});
}

int MidiParser::ParseAll(const GameGemList* gems, const std::vector<VocalEvent>& texts) {
    mPrevStart = mPrevEnd = -kAlways;
    Mp().mStart = Mp().mEnd = DataNode(-kAlways);
    std::fill(std::begin(mCursors), std::end(mCursors), 0);
    mGems = mGemHandler ? gems : nullptr;
    mTexts = mTextHandler || mLyricHandler ? &texts : nullptr;
    if (TypeDef()) RunScript(TypeDef()->FindArray("init"));

    Source source;
    while (FindNextSource(source)) HandleNext(source);

    if (mEvents.Size() > 0) RunIdle(kAlways, mEvents.Size() - 1);
    if (TypeDef()) RunScript(TypeDef()->FindArray("term"));
    if (mInverted) mEvents.Invert(mLeadInEnd);

    const int notes = static_cast<int>(mNotes.size());
    mNotes = std::vector<Note>(); // gives the memory back
    mGems = nullptr;
    mTexts = nullptr;
    mEvents.Compact();
    return notes;
}

int MidiParser::SourceSize(Source source) const {
    if (source == kTexts) return mTexts ? static_cast<int>(mTexts->size()) : 0;
    if (source == kNotes) return static_cast<int>(mNotes.size());
    return mGems ? mGems->NumGems() : 0;
}

int MidiParser::TickAt(Source source, int index) const {
    if (source == kTexts) return (*mTexts)[index].mTick;
    return source == kNotes ? mNotes[index].mStartTick : mGems->GetGem(index).mTick;
}

MidiParser::Element MidiParser::ElementAt(Source source, int index) const {
    const int tick = TickAt(source, index);
    if (source == kTexts) return {tick, tick, (*mTexts)[index].mValue};
    if (source == kNotes) return {tick, mNotes[index].mEndTick, mNotes[index].mNote};
    const GameGem& gem = mGems->GetGem(index);
    return {tick, tick + gem.mDurationTicks, gem.mSlots};
}

bool MidiParser::FindNextSource(Source& source) const {
    int tick = 0;
    bool found = false;
    for (Source candidate : {kTexts, kNotes, kGems}) {
        if (mCursors[candidate] >= SourceSize(candidate)) continue;
        const int next = TickAt(candidate, mCursors[candidate]);
        if (found && next >= tick) continue;
        tick = next;
        source = candidate;
        found = true;
    }
    return found;
}

DataArray* MidiParser::HandlerFor(Source source, const DataNode& value) const {
    if (source == kTexts) return value.Type() == kDataArray ? mTextHandler : mLyricHandler;
    return source == kNotes ? mMidiHandler : mGemHandler;
}

void MidiParser::HandleNext(Source source) {
    const Element element = ElementAt(source, mCursors[source]);
    if (DataArray* handler = HandlerFor(source, element.mValue)) {
        mSource = source;
        SetVariables(source, element);
        RunScript(handler);
        Mp().mData = 0;
    }
    ++mCursors[source];
}

void MidiParser::SetVariables(Source source, const Element& element) {
    Variables& mp = Mp();
    const float start = TickToBeat(element.mStartTick), end = TickToBeat(element.mEndTick);
    mp.mOutOfBounds = 0;
    mp.mStart = start;
    mp.mEnd = end;
    mp.mLength = end - start;
    mp.mPrevStart = start - mPrevStart;
    mp.mPrevEnd = start - mPrevEnd;
    mp.mData = element.mValue;
    if (element.mValue.Type() != kDataArray)
        mp.mVal = element.mValue;
    else if (element.mValue.LiteralArray()->Type(0) == kDataSymbol)
        mp.mVal = element.mValue.LiteralArray()->Node(0);
    if (source == kGems) {
        const int lanes = element.mValue.LiteralInt();
        mp.mSingleBit = std::has_single_bit(static_cast<unsigned>(lanes));
        mp.mLowestBit = LowestBit(lanes);
    }
    mPrevStart = start;
    mPrevEnd = end;
}

void MidiParser::SetIndex(int index) {
    if (index < 0 || index >= SourceSize(mSource)) {
        Mp().mOutOfBounds = 1;
        return;
    }
    mCursors[mSource] = index;
    SetVariables(mSource, ElementAt(mSource, index));
}

// Looks at another element and comes back, which leaves the distances to it in the variables.
DataNode MidiParser::ValueAt(int index) {
    const int current = GetIndex();
    SetIndex(index);
    const DataNode value = Mp().mVal;
    SetIndex(current);
    return value;
}

float MidiParser::GetStart(int index) const {
    if (index < 0) return -kAlways;
    if (mSource == kTexts || index >= SourceSize(mSource)) return kAlways;
    return TickToBeat(TickAt(mSource, index));
}

float MidiParser::GetEnd(int index) const {
    if (index < 0) return -kAlways;
    if (mSource == kTexts || index >= SourceSize(mSource)) return kAlways;
    return TickToBeat(ElementAt(mSource, index).mEndTick);
}

bool MidiParser::HasSpace(float before, float after) const {
    return Mp().mPrevStart.Float() > before && GetStart(GetIndex() + 1) - Mp().mStart.Float() > after;
}

void MidiParser::ComputeSpace() {
    Variables& mp = Mp();
    mp.mBeforeDeltaSec = BeatToSeconds(mp.mStart.Float() - GetEnd(GetIndex() - 1));
    mp.mAfterDeltaSec = BeatToSeconds(GetStart(GetIndex() + 1) - mp.mEnd.Float());
}

// ---- Adding events

DataNode MidiParser::OnAddMessage(Args args) {
    return AddMessage(Mp().mStart.Float(), Mp().mEnd.Float(), args.Message(), 2);
}

DataNode MidiParser::OnAddMessageSE(Args args) {
    const float start = args.Float(0), end = args.Float(1);
    return AddMessage(start, end, args.Message(), 4);
}

// The data are the arguments from `first` on, or the elements of the array that the first of them stands for:
// bracketed text comes that way. Chart text is read as plain data, so evaluating it again runs nothing.
bool MidiParser::AddMessage(float start, float end, const DataArray* args, int first) {
    if (first >= args->Size()) return false;
    const DataNode value = *args->Evaluate(first);
    if (value.Type() == kDataUnhandled) return false;
    if (mCompress) {
        AddEvent(start, end, value);
        return true;
    }
    if (value.Type() == kDataArray) {
        args = value.LiteralArray();
        first = 0;
        if (args->Size() == 0 || args->Evaluate(0)->Type() == kDataUnhandled) return false;
    }
    AddEvent(start, end, DataNode(BuildMessage(args, first)));
    return true;
}

// An empty head, as in every message; the type; the data; and room for the length where it is wanted.
DataArrayPtr MidiParser::BuildMessage(const DataArray* data, int first) const {
    const int head = mMessageType.Null() ? 1 : 2;
    DataArrayPtr message(new DataArray(head + data->Size() - first + mAppendLength));
    if (!mMessageType.Null()) message->Node(1) = mMessageType;
    for (int i = first; i < data->Size(); ++i) message->Node(head + i - first) = *data->Evaluate(i);
    if (mAppendLength) message->Node(message->Size() - 1) = 0.0f;
    return message;
}

void MidiParser::AddEvent(float start, float end, const DataNode& value) {
    start += mStartOffset;
    end = (mZeroLength ? start : end) + mEndOffset;
    const int previous = mEvents.FindStartFromBack(start);
    if (!RunIdle(start, previous)) ApplyGapRule(previous, start);
    end = start + Clamp(mMinLength, mMaxLength, end - start);
    mEvents.InsertEvent(start, end, value, mIdleIndex + 1);
}

// Lets the script fill the space before an event; true when it did.
bool MidiParser::RunIdle(float time, int previous) {
    mIdleTime = time;
    mIdleIndex = previous;
    return mIdleHandler && mIdleHandler->ExecuteScript(1, this, nullptr, 0).Int() != 0;
}

bool MidiParser::InsertIdle(Symbol message, float minLength, float before, float after) {
    float* previousEnd = EndBefore(mIdleIndex);
    const float start = *previousEnd + before, end = mIdleTime - after;
    if (end - start < minLength) {
        ApplyGapRule(mIdleIndex, mIdleTime);
        return false;
    }
    *previousEnd = mUseVariableBlending ? start - mVariableBlendPct * (start - StartBefore(mIdleIndex))
                                        : start - GapBefore(start, before);
    ++mIdleIndex;
    const DataArrayPtr data((DataNode(message)));
    mEvents.InsertEvent(start, end, mCompress ? DataNode(message) : DataNode(BuildMessage(data, 0)),
                        mIdleIndex);
    return true;
}

float* MidiParser::EndBefore(int index) { return index < 0 ? &mLeadInEnd : mEvents.EndPtr(index); }
float MidiParser::StartBefore(int index) const { return index < 0 ? -kAlways : mEvents.Start(index); }

// The gap that is allowed in front of an event.
float MidiParser::GapBefore(float start, float gap) const {
    if (!mUseRealtimeGaps) return Clamp(mMinGap, mMaxGap, gap);
    const auto beats = [start](float seconds) {
        return SecondsToBeat(BeatToSeconds(start) + seconds) - start;
    };
    return Clamp(beats(mMinGap), beats(mMaxGap), gap);
}

// Moves the end of the event before to where the next one's start wants it.
void MidiParser::ApplyGapRule(int previous, float start) {
    float* end = EndBefore(previous);
    *end = mUseVariableBlending ? start - mVariableBlendPct * (start - StartBefore(previous))
                                : start - GapBefore(start, start - *end);
}

// ---- Playing

void MidiParser::Reset(float beat) {
    mEvents.Reset(beat);
    mMissed.clear();
    for (int name = 1; mLasting && name < mLasting->Size(); ++name) {
        int event = mEvents.FindStartFromBack(beat);
        while (event >= 0 && mEvents.Event(event)->Msg()->Sym(1) != mLasting->Sym(name)) --event;
        if (event >= 0 && mEvents.Start(event) < beat) mMissed.push_back(event);
    }
    std::ranges::sort(mMissed);
}

float MidiParser::Now() const { return mHeard ? TheTaskMgr.HeardBeat() : TheTaskMgr.Beat(); }

void MidiParser::Poll() {
    Mp().mParser = static_cast<Yrn::Object*>(this);
    for (const int event : std::exchange(mMissed, {}))
        if (event < mEvents.Size()) SendEvent(*mEvents.Event(event));
    while (const DataEvent* next = mEvents.NextEvent(Now())) SendEvent(*next);
}

// It is a copy, because a listener may clear the list.
void MidiParser::SendEvent(DataEvent event) {
    Variables& mp = Mp();
    const float length = std::max(0.0f, event.mEnd - Now());
    mSentStart = event.mStart;
    mp.mStart = event.mStart;
    mp.mEnd = event.mEnd;
    mp.mLength = length;
    if (mAppendLength) event.Msg()->Node(event.Msg()->Size() - 1) = length;
    if (mMessageSelf)
        HandleType(event.Msg());
    else
        Export(event.Msg(), false);
    mp.mData = 0;
}

float MidiParser::PreviewEnd(float beats) const {
    return BeatToSeconds(TheTaskMgr.Beat() + beats) - TheTaskMgr.Seconds(TaskMgr::kSet);
}
