#pragma once
// Which film clip a song with a visualizer shows when, and which post-processing goes with it. Both are read
// from the song's chart: a clip begins with each section ("[section chorus_1]"), one that fits its name, and
// a look with each mark "[postproc NAME]" of the track "VENUE".

#include "meta/shell/ClipDB.h"

#include <map>

class ClipTimeline {
public:
    void Build(Symbol song, const std::vector<Symbol>& sets);

    // Those in force at a tick: of the last mark up to there, or else the first one.
    const VizClip* GetClip(int tick) const;
    Symbol GetPostProc(int tick) const;
    // Behind the first tick and up to the second one
    bool ClipChangedInRange(int from, int to) const;
    bool PostProcChangedInRange(int from, int to) const;
    void GetClipsInRange(std::vector<const VizClip*>& clips, int from, int to) const;

    int MicrosecondsPerBeat() const { return mMicrosecondsPerBeat; } // at the song's beginning

private:
    class Reader;
    void AddClip(int tick, Symbol section, const std::vector<Symbol>& sets);

    std::map<int, const VizClip*> mClips; // by tick
    std::map<int, Symbol> mPostProcs;
    int mMicrosecondsPerBeat = 500000;
};
