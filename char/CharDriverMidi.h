#pragma once
// A driver whose clips the song starts: parsers of its chart say which, and how long before the note. So a
// clip that strikes at its beat 0 strikes with the music.

#include "char/CharDriver.h"
#include "core/Msg.h"

class CharDriverMidi : public CharDriver {
    OBJECT_CLASS(CharDriverMidi, "CharDriverMidi", CharDriver);
    OBJECT_COPIES_FIELDS(CharDriverMidi, kRevision, CharDriver);

public:
    // Starts a clip so many beats before its beat 0. With `force`, also while triggers are ignored. Before
    // the first Enter the inactive clip takes the place of any that is named.
    void TriggerClip(CharClip* clip, float leadIn, bool force);
    void TriggerClip(const DataNode& what, float leadIn, bool force);
    // Whether only forced triggers count, and whether what the parser sends does.
    bool IgnoresTriggers() const { return mIgnoreTriggers; }
    void IgnoreTriggers(bool ignore) { mIgnoreTriggers = ignore; }
    void IgnoreParser(bool ignore) { mIgnoreParser = ignore; }

    Symbol Parser() const { return mParser; }
    void SetParser(Symbol name);

    void Poll() override;
    void Enter() override;
    void Exit() override;

    void SyncRecord(Record& record) override;
    void PreLoad(BinStream& stream) override;
    void PostLoad(BinStream& stream) override;

private:
    static constexpr int kRevision = 6;

    CharClip* InactiveClip() const { return mEntered ? nullptr : mInactiveClip.Ptr(); }
    void Start(CharClip* clip, float leadIn);
    void TriggerGroup(const char* name, float leadIn);
    bool SetInactiveClip(Args args);
    MsgSource* FindParser(Symbol name);
    void Listen(Symbol parser);
    void SyncFields(Record& record, int revision); // files and copies

    ObjPtr<CharClip> mInactiveClip{this}; // played while nothing else is
    Symbol mParser, mFlagParser;          // the one that names clips, and the one that sets the group's flags
    int mGroupFlags = 0;                  // that a clip from a group must have
    float mBlendOverridePct = 1;          // over how much of the lead-in a clip fades in
    float mMinimumBlendWidth = 0;         // the shortest lead-in, in beats
    float mLastWeight = 0;
    bool mEntered = false;
    bool mIgnoreParser = false;
    bool mIgnoreTriggers = false;
};
