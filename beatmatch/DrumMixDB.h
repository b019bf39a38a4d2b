#pragma once
// The mix changes that a chart makes during the song, by track, at one difficulty. The conductor hands them
// to the mixer at their ticks. A track that was copied for a further player shares its source's.

#include "beatmatch/TickedInfo.h"
#include "core/Str.h"

#include <memory>
#include <vector>

class DrumMixDB {
public:
    using MixList = TickedInfoCollection<String>;

    void AddTrack(int) { mMixes.push_back(std::make_shared<MixList>()); }
    void CopyTrack(int track) { mMixes.push_back(std::shared_ptr(mMixes[track])); }
    bool AddMix(int track, int tick, const char* mix) { return mMixes[track]->AddInfo(tick, mix); }
    MixList* GetMixList(int track) const { return mMixes[track].get(); }

private:
    std::vector<std::shared_ptr<MixList>> mMixes; // by track
};
