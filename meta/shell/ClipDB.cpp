#include "meta/shell/ClipDB.h"

#include "core/Config.h"
#include "core/DataArray.h"

#include <algorithm>
#include <cstring>

ClipDB TheClipDB;

static std::unique_ptr<VizClip> ReadClip(const DataArray& entry) {
    auto clip = std::make_unique<VizClip>();
    clip->mName = entry.ForceSym(0);
    clip->mIsMovie = entry.FindArray("type") && entry.FindSym("type") == "movie";
    entry.FindData("file", clip->mFile);
    entry.FindData("set", clip->mSet);
    if (const DataArray* const moods = entry.FindArray("moods"))
        for (int i = 1; i < moods->Size(); ++i) clip->mMoods.push_back(moods->ForceSym(i));
    const DataArray* const perSecond = entry.FindArray("frames_per_second");
    const DataArray* const perBeat = entry.FindArray("frames_per_beat");
    if (const DataArray* const rate = perSecond ? perSecond : perBeat) {
        clip->mRateNumerator = rate->Int(1);
        clip->mRateDenominator = rate->Int(2);
        clip->mPerBeat = !perSecond;
    }
    return clip;
}

void ClipDB::Init() {
    const DataArray* const clips = SystemConfig("clips");
    for (int i = 1; clips && i < clips->Size(); ++i) {
        if (!clips->Array(i)) continue;
        std::unique_ptr<VizClip> clip = ReadClip(*clips->Array(i));
        mClips[clip->mName] = clip.get();
        mSets[clip->mSet].push_back(std::move(clip));
    }
}

const VizClip* ClipDB::GetClip(Symbol name) const {
    const auto found = mClips.find(name);
    return found != mClips.end() ? found->second : nullptr;
}

void ClipDB::Select(std::vector<const VizClip*>& clips, Symbol set, Symbol mood) const {
    const auto found = mSets.find(set);
    if (found == mSets.end()) return;
    for (const auto& clip : found->second) {
        const bool fits = std::ranges::any_of(
            clip->mMoods, [=](Symbol each) { return std::strstr(mood.Str(), each.Str()) != nullptr; });
        if (mood.Null() || fits) clips.push_back(clip.get());
    }
}
