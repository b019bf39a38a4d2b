#pragma once
// The film clips that songs with a visualizer are cut from, as the block "clips" of the configuration lists
// them:
//
//     (rain_1 (type movie) (file "films/rain_1.ogv") (set street) (moods verse bridge) (frames_per_beat 8 1))

#include "core/Str.h"
#include "core/Symbol.h"

#include <map>
#include <memory>
#include <vector>

struct VizClip {
    Symbol mName, mSet;
    String mFile;
    std::vector<Symbol> mMoods;
    bool mIsMovie = false;
    // How fast it plays, as a fraction; 0 and 0 for the film's own rate
    int mRateNumerator = 0, mRateDenominator = 0;
    bool mPerBeat = false; // frames a beat, otherwise a second
    int mLength = 1920;    // ticks
};

class ClipDB {
public:
    void Init(); // once, at start-up
    const VizClip* GetClip(Symbol name) const;
    // Adds the clips of a set that fit a mood: one of their moods is a part of its name. The empty mood fits
    // all.
    void Select(std::vector<const VizClip*>& clips, Symbol set, Symbol mood) const;

private:
    std::map<Symbol, std::vector<std::unique_ptr<VizClip>>> mSets;
    std::map<Symbol, const VizClip*> mClips; // the latest of each name
};

extern ClipDB TheClipDB;
