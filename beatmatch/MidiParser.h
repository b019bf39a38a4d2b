#pragma once
// Turns one track of a song's chart into a time line of script messages. What the notes and texts mean is
// script data: the parser's type runs a handler for each note, text, lyric and gem in the order of time, and
// the handlers add messages with a start and an end. While the song runs, each message goes to the parser's
// listeners when its beat comes. Rules for gaps may stretch, shorten or fill the spaces between messages.

#include "beatmatch/DataEventList.h"
#include "core/Msg.h"

#include <vector>

class GameGemList;

// The subsystem's start-up.
void BeatMatchInit();

class MidiParser : public MsgSource {
    OBJECT_CLASS(MidiParser, "MidiParser", MsgSource);

public:
    // A text event of the chart: words in brackets are an array, everything else is a string.
    struct VocalEvent {
        DataNode mValue;
        int mTick;
    };

    static void Init();
    MidiParser();
    ~MidiParser() override;

    // Every parser there is. The song's own parsers go with it; others only lose their events.
    static const std::vector<MidiParser*>& Parsers() { return sParsers; }
    static void ClearManagedParsers();

    void SetTypeDef(DataArray* def) override;
    Symbol TrackName() const { return mTrackName; }
    DataEventList* Events() { return &mEvents; }

    // Loading: the track's notes one by one, then everything else at the track's end. ParseAll answers how
    // many notes there were.
    void ParseNote(int startTick, int endTick, int note);
    int ParseAll(const GameGemList* gems, const std::vector<VocalEvent>& texts);

    // Playing
    void Poll();
    void Reset(float beat); // after a jump: what was said last, and lasts, comes again

private:
    struct Note {
        int mNote;
        int mStartTick;
        int mEndTick;
    };
    // What handlers are run for. At one tick, texts come before notes and notes before gems.
    enum Source { kTexts, kNotes, kGems, kNumSources };
    struct Element {
        int mStartTick;
        int mEndTick;
        DataNode mValue;
    };

    // The elements of the track
    int SourceSize(Source source) const;
    int TickAt(Source source, int index) const;
    Element ElementAt(Source source, int index) const;
    bool FindNextSource(Source& source) const;
    void HandleNext(Source source);
    DataArray* HandlerFor(Source source, const DataNode& value) const;
    void SetVariables(Source source, const Element& element);
    int GetIndex() const { return mCursors[mSource]; }
    void SetIndex(int index);
    float GetStart(int index) const;
    float GetEnd(int index) const;
    DataNode ValueAt(int index);
    void RunScript(DataArray* script);

    // Adding events
    bool AddMessage(float start, float end, const DataArray* args, int first);
    DataArrayPtr BuildMessage(const DataArray* data, int first) const;
    void AddEvent(float start, float end, const DataNode& value);
    bool RunIdle(float time, int previous);
    bool InsertIdle(Symbol message, float minLength, float before, float after);
    float* EndBefore(int index);
    float StartBefore(int index) const;
    float GapBefore(float start, float gap) const;
    void ApplyGapRule(int previous, float start);

    float Now() const; // the beat that the messages go by
    void SendEvent(DataEvent event);

    // Script messages that take more than a call
    DataNode OnAddMessage(Args args);
    DataNode OnAddMessageSE(Args args);
    bool HasSpace(float before, float after) const;
    void ComputeSpace();
    float PreviewEnd(float beats) const;
    float DebugDraw(float y, float beat);

    static std::vector<MidiParser*> sParsers;

    DataEventList mEvents;

    // From the type definition
    Symbol mTrackName;
    Symbol mMessageType; // the first word of every message
    DataArray* mGemHandler = nullptr;
    DataArray* mMidiHandler = nullptr;
    DataArray* mTextHandler = nullptr;
    DataArray* mLyricHandler = nullptr;
    DataArray* mIdleHandler = nullptr;
    DataArray* mAllowedNotes = nullptr;
    DataArray* mLasting = nullptr; // the messages that hold until the next of their name
    bool mInverted = false;
    bool mAppendLength = false;
    bool mUseVariableBlending = false;
    bool mMessageSelf = false;
    bool mCompress = false;
    bool mHeard = false; // the messages begin sounds, and are sent in time for them

    // Rules for the events, in beats, set by scripts
    bool mZeroLength = false;
    float mStartOffset = 0;
    float mEndOffset = 0;
    float mMinLength = 0;
    float mMaxLength = 1e30f;
    float mMinGap = -1e30f; // below 0, events may overlap
    float mMaxGap = 1e30f;
    bool mUseRealtimeGaps = false; // gaps are in seconds
    float mVariableBlendPct = 0;

    // While a track is parsed
    const std::vector<VocalEvent>* mTexts = nullptr;
    std::vector<Note> mNotes; // by start
    const GameGemList* mGems = nullptr;
    int mCursors[kNumSources] = {};
    Source mSource = kGems; // whose handler is running
    float mPrevStart = -1e30f;
    float mPrevEnd = -1e30f;
    float mLeadInEnd = -1e30f; // stands for the end of an event before the first
    float mIdleTime = 0;       // the start of the event being added
    int mIdleIndex = -1;       // the event before it

    float mSentStart = 0;     // of the event being sent
    std::vector<int> mMissed; // lasting events that a jump has passed, to be sent with the next poll
};
