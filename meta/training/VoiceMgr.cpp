#include "meta/training/VoiceMgr.h"

#include "core/DataArray.h"
#include "core/MakeString.h"
#include "synth/Stream.h"
#include "synth/Synth.h"

#include <algorithm>

VoiceMgr::VoiceMgr(const DataArray* config) {
    const DataArray* const lines = config ? config->FindArray("streaming_vo") : nullptr;
    if (!lines) return;
    lines->FindData("volume", mVolume);
    lines->FindData("dir", mFolder);
    if (const DataArray* const events = lines->FindArray("events")) AddEvents(*events);
}

// An event without a file would be waited for: it is left out, as if it were not configured.
void VoiceMgr::AddEvents(const DataArray& events) {
    for (int i = 1; i < events.Size(); ++i) {
        const DataArray* const line = events.Array(i);
        if (!line || line->Size() < 2) continue;
        EventData event{line->ForceSym(0), {}};
        for (int file = 1; file < line->Size(); ++file) event.mFiles.emplace_back(line->Str(file));
        mEvents.push_back(std::move(event));
    }
}

VoiceMgr::EventData* VoiceMgr::FindEvent(Symbol name) {
    const auto found = std::ranges::find(mEvents, name, &EventData::mName);
    return found == mEvents.end() ? nullptr : &*found;
}

bool VoiceMgr::HasEvent(Symbol name) const {
    return std::ranges::find(mEvents, name, &EventData::mName) != mEvents.end();
}

// The first take is heard last.
String VoiceMgr::NextFile(EventData& event) const {
    event.mLast = (event.mLast + 1) % event.mFiles.size();
    return MakeString("%s/%s", mFolder.c_str(), event.mFiles[event.mLast].c_str());
}

void VoiceMgr::Play(Symbol name) {
    if (mPlayer.IsPlaying()) return;
    EventData* const event = FindEvent(name);
    if (event) mPlayer.PlayFile(NextFile(*event).c_str(), mVolume, false);
}

float VoiceMgr::GetDuration(Symbol name) {
    EventData* const event = FindEvent(name);
    if (!event) return 0;
    const std::unique_ptr<Stream> stream(TheSynth->NewStream(NextFile(*event).c_str(), 0, 0, false, false));
    return stream ? static_cast<float>(stream->GetFileLength()) / 1000 : 0;
}
