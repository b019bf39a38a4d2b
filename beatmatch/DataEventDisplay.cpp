// The parsers' time lines on the screen, for whoever writes their scripts.
#include "beatmatch/MidiParser.h"
#include "core/Color.h"
#include "core/Str.h"
#include "render/Rnd.h"

#include <algorithm>

namespace {
constexpr float kPixelsPerBeat = 200;
constexpr float kMargin = 5;
constexpr float kRowHeight = 12;
const Yrn::Color kBar(0.3f, 0.3f, 0.6f);
const Yrn::Color kWhite(1, 1, 1);
} // namespace

float DisplayEvents(DataEventList* events, float y, float beat) {
    const float lastBeat = beat + static_cast<float>(TheRnd->Width()) / kPixelsPerBeat;
    for (int i = 0; i < events->Size() && events->Start(i) < lastBeat; ++i) {
        if (events->End(i) < beat) continue;
        const DataEvent* event = events->Event(i);
        const float left = kMargin + (std::max(event->mStart, beat) - beat) * kPixelsPerBeat;
        const float right = kMargin + (std::min(event->mEnd, lastBeat) - beat) * kPixelsPerBeat;
        TheRnd->DrawRect(Yrn::Rect(left, y, right - left, kRowHeight - 2), kBar, nullptr, nullptr, nullptr);
        String text;
        text << event->mStart << ": " << event->Msg();
        TheRnd->DrawString(text.c_str(), Vector2(left, y), kWhite, true);
        y += kRowHeight;
    }
    return y;
}

float MidiParser::DebugDraw(float y, float beat) {
    TheRnd->DrawString(Name(), Vector2(0, y), kWhite, true);
    return DisplayEvents(&mEvents, y + kRowHeight, beat);
}
