#include "meta/shell/ClipTimeline.h"

#include "beatmatch/MidiReader.h"
#include "core/FileStream.h"
#include "core/Rand.h"
#include "game/SongMgr.h"

#include <algorithm>
#include <string_view>

// Picks the marks out of the chart's texts.
class ClipTimeline::Reader : public MidiReceiver {
public:
    Reader(ClipTimeline& timeline, const std::vector<Symbol>& sets) : mTimeline(timeline), mSets(sets) {}

    void OnNewTrack(unsigned char) override {}
    void OnEndOfTrack() override {}
    void OnAllTracksRead() override {}
    void OnMidiMessage(int, unsigned char, unsigned char, unsigned char) override {}
    void OnTempo(int tick, int microseconds) override {
        if (tick == 0) mTimeline.mMicrosecondsPerBeat = std::max(microseconds, 1);
    }
    void OnText(int tick, const char* text, unsigned char type) override {
        const std::string_view mark(text);
        const auto name = [&](std::string_view kind) {
            const bool fits = type == kMidiText && mark.starts_with(kind) && mark.ends_with("]");
            return fits ? std::string(mark.substr(kind.size(), mark.size() - kind.size() - 1))
                        : std::string();
        };
        if (const std::string section = name("[section "); !section.empty())
            mTimeline.AddClip(tick, section.c_str(), mSets);
        if (const std::string look = name("[postproc "); !look.empty())
            mTimeline.mPostProcs[tick] = look.c_str();
    }

private:
    ClipTimeline& mTimeline;
    const std::vector<Symbol>& mSets;
};

// Not the one before again, where there is a choice
void ClipTimeline::AddClip(int tick, Symbol section, const std::vector<Symbol>& sets) {
    std::vector<const VizClip*> clips;
    for (const Symbol set : sets) TheClipDB.Select(clips, set, section);
    for (const Symbol set : sets)
        if (clips.empty()) TheClipDB.Select(clips, set, Symbol());
    const VizClip* const before = mClips.empty() ? nullptr : GetClip(tick);
    if (clips.size() > 1) std::erase(clips, before);
    if (!clips.empty()) mClips[tick] = clips[RandomInt(0, static_cast<int>(clips.size()))];
}

void ClipTimeline::Build(Symbol song, const std::vector<Symbol>& sets) {
    *this = ClipTimeline();
    const String file = TheSongMgr->MidiFile(song);
    FileStream chart(file.c_str(), FileStream::kRead, kBigEndian);
    Reader marks(*this, sets);
    if (!chart.Fail()) MidiReader(chart, marks, file.c_str()).ReadAllTracks();
    if (mClips.empty()) AddClip(0, Symbol(), sets);
}

// ---- Questions

template <class T> static T InForce(const std::map<int, T>& marks, int tick) {
    if (marks.empty()) return {};
    const auto next = marks.upper_bound(tick);
    return next == marks.begin() ? next->second : std::prev(next)->second;
}

template <class T> static bool ChangedInRange(const std::map<int, T>& marks, int from, int to) {
    return to > from && marks.upper_bound(from) != marks.upper_bound(to);
}

const VizClip* ClipTimeline::GetClip(int tick) const { return InForce(mClips, tick); }
Symbol ClipTimeline::GetPostProc(int tick) const { return InForce(mPostProcs, tick); }
bool ClipTimeline::ClipChangedInRange(int from, int to) const { return ChangedInRange(mClips, from, to); }
bool ClipTimeline::PostProcChangedInRange(int from, int to) const {
    return ChangedInRange(mPostProcs, from, to);
}

void ClipTimeline::GetClipsInRange(std::vector<const VizClip*>& clips, int from, int to) const {
    if (to <= from) return;
    const auto last = mClips.upper_bound(to);
    for (auto clip = mClips.upper_bound(from); clip != last; ++clip) clips.push_back(clip->second);
}
