#include "tools/song/MidiFile.h"

#include <algorithm>

namespace song {

namespace {

void Append(std::vector<uint8_t>& bytes, std::string_view text) {
    bytes.insert(bytes.end(), text.begin(), text.end());
}

void AppendBig(std::vector<uint8_t>& bytes, uint32_t value, int size) {
    for (int shift = 8 * (size - 1); shift >= 0; shift -= 8) bytes.push_back(uint8_t(value >> shift));
}

void AppendVariable(std::vector<uint8_t>& bytes, uint32_t value) {
    int shift = 28;
    while (shift > 0 && value >> shift == 0) shift -= 7;
    for (; shift > 0; shift -= 7) bytes.push_back(uint8_t(0x80 | (value >> shift & 0x7F)));
    bytes.push_back(uint8_t(value & 0x7F));
}

} // namespace

void MidiTrack::Note(int tick, int ticks, int pitch, int velocity) {
    mEvents.push_back({tick, 2, {0x90, uint8_t(pitch), uint8_t(velocity)}});
    mEvents.push_back({tick + std::max(ticks, 1), 1, {0x80, uint8_t(pitch), 0}});
}

void MidiTrack::Text(int tick, std::string_view text, int kind) { Meta(tick, kind, text); }

void MidiTrack::Tempo(int tick, int microseconds) {
    const char data[] = {char(microseconds >> 16), char(microseconds >> 8), char(microseconds)};
    Meta(tick, 0x51, {data, sizeof data});
}

void MidiTrack::TimeSignature(int tick, int numerator, int denominator) {
    char power = 0;
    while (1 << power < denominator) ++power;
    const char data[] = {char(numerator), power, 24, 8};
    Meta(tick, 0x58, {data, sizeof data});
}

void MidiTrack::Meta(int tick, int type, std::string_view data) {
    std::vector<uint8_t> bytes = {0xFF, uint8_t(type)};
    AppendVariable(bytes, uint32_t(data.size()));
    Append(bytes, data);
    mEvents.push_back({tick, 0, std::move(bytes)});
}

std::vector<uint8_t> MidiTrack::Chunk() const {
    std::vector<Event> events = mEvents;
    std::stable_sort(events.begin(), events.end(), [](const Event& a, const Event& b) {
        return a.tick != b.tick ? a.tick < b.tick : a.order < b.order;
    });
    std::vector<uint8_t> body = {0x00, 0xFF, 0x03};
    AppendVariable(body, uint32_t(mName.size()));
    Append(body, mName);
    int tick = 0;
    for (const Event& event : events) {
        AppendVariable(body, uint32_t(event.tick - tick));
        body.insert(body.end(), event.bytes.begin(), event.bytes.end());
        tick = event.tick;
    }
    Append(body, std::string_view("\x00\xFF\x2F\x00", 4));

    std::vector<uint8_t> chunk;
    Append(chunk, "MTrk");
    AppendBig(chunk, uint32_t(body.size()), 4);
    chunk.insert(chunk.end(), body.begin(), body.end());
    return chunk;
}

std::vector<uint8_t> MidiFile(const std::vector<MidiTrack>& tracks) {
    std::vector<uint8_t> file;
    Append(file, "MThd");
    AppendBig(file, 6, 4);
    AppendBig(file, 1, 2);
    AppendBig(file, uint32_t(tracks.size()), 2);
    AppendBig(file, 480, 2);
    for (const MidiTrack& track : tracks) {
        const std::vector<uint8_t> chunk = track.Chunk();
        file.insert(file.end(), chunk.begin(), chunk.end());
    }
    return file;
}

} // namespace song
