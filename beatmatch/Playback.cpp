#include "beatmatch/Playback.h"

#include "beatmatch/BeatMatchControllerSink.h"
#include "core/DataFile.h"
#include "core/FileStream.h"

#include <algorithm>
#include <cmath>
#include <cstdarg>
#include <cstdio>

// Never destroyed: the heaps are gone before the program's last destructors run.
Playback& TheBeatMatchPlayback = *new Playback;
LogFile& TheBeatMatchOutput = *new LogFile("beatmatch-%05d.rec");

void RecordBeatMatch(int number, float time, const char* format, ...) {
    if (!TheBeatMatchOutput.mEnabled) return;
    char event[64], line[128];
    va_list args;
    va_start(args, format);
    vsnprintf(event, sizeof event, format, args);
    va_end(args);
    snprintf(line, sizeof line, "(%2d%10.1f %s)\n", number, time, event);
    TheBeatMatchOutput.Print(line);
}

bool Playback::LoadFile(const String& path) {
    mRecord = DataNode(0);
    mCursor = 0;
    FileStream stream(path.c_str(), FileStream::kRead, kBigEndian);
    if (stream.Fail()) return false;
    DataArray* record = DataReadStream(&stream, ScriptTrust::kOutside);
    if (!record) return false;
    mRecord = DataNode::Adopt(record);
    return true;
}

void Playback::AddSink(BeatMatchControllerSink* sink) {
    std::replace(mSinks.begin(), mSinks.end(), sink, static_cast<BeatMatchControllerSink*>(nullptr));
    mSinks[mNextSlot] = sink;
    mNextSlot = (mNextSlot + 1) % kMaxSinks;
}

void Playback::RemoveSink(BeatMatchControllerSink* sink) {
    std::replace(mSinks.begin(), mSinks.end(), sink, static_cast<BeatMatchControllerSink*>(nullptr));
    if (std::count(mSinks.begin(), mSinks.end(), nullptr) == kMaxSinks) mNextSlot = 0;
}

int Playback::GetPlaybackNum(const BeatMatchControllerSink* sink) const {
    const auto found = std::find(mSinks.begin(), mSinks.end(), sink);
    return found == mSinks.end() ? -1 : static_cast<int>(found - mSinks.begin());
}

// An entry is played at the first poll that is nearer to it than the next one will be.
void Playback::Poll(float now) {
    const DataArray* record = mRecord.LiteralArray();
    if (!record) return;
    float time = 0;
    for (; mCursor < record->Size(); ++mCursor) {
        const DataArray* entry = record->LiteralArray(mCursor);
        if (entry && entry->Type(1) == kDataFloat) time = entry->LiteralFloat(1);
        const bool inFirstHalf = mLastTime < now && std::abs(time - mLastTime) < std::abs(time - now);
        if (time > mLastTime && !inFirstHalf) break;
        if (entry) DoCommand(entry);
    }
    mLastTime = now;
}

void Playback::Jump(float time) {
    mCursor = 0;
    mLastTime = time;
    const DataArray* record = mRecord.LiteralArray();
    if (!record) return;
    for (int i = 0; i < record->Size(); ++i) {
        const DataArray* entry = record->LiteralArray(i);
        if (!entry || entry->LiteralFloat(1) <= time) continue;
        mCursor = std::max(i - 1, 0);
        return;
    }
}

void Playback::DoCommand(const DataArray* entry) {
    using Sink = BeatMatchControllerSink;
    using Entry = const DataArray&;
    static const struct {
        Symbol mEvent;
        void (*mPlay)(Sink&, Entry);
    } kEvents[] = {
        {"SWING",
         [](Sink& sink, Entry e) { sink.Swing(e.LiteralInt(3), e.LiteralInt(4) != 0, true, false); }},
        {"UP", [](Sink& sink, Entry e) { sink.FretButtonUp(e.LiteralInt(3)); }},
        {"DOWN", [](Sink& sink, Entry e) { sink.FretButtonDown(e.LiteralInt(3)); }},
        {"TRACK", [](Sink& sink, Entry e) { sink.SetTrack(e.LiteralInt(3)); }},
        {"HOPO", [](Sink& sink, Entry e) { sink.NonStrumSwing(e.LiteralInt(3), e.LiteralInt(4) != 0); }},
        {"FLIP", [](Sink& sink, Entry e) { sink.MercurySwitch(e.LiteralFloat(3)); }},
        {"FFLIP", [](Sink& sink, Entry e) { sink.ForceMercurySwitch(e.LiteralInt(3) != 0); }},
    };
    constexpr int kShortest = 4;
    const int number = entry->LiteralInt(0);
    if (entry->Size() < kShortest || number < 0 || number >= kMaxSinks || !mSinks[number]) return;
    for (const auto& event : kEvents)
        if (event.mEvent == entry->LiteralSym(2)) return event.mPlay(*mSinks[number], *entry);
}
