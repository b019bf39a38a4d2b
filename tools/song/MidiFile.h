#pragma once
// Writes standard MIDI files: format 1, 480 ticks a quarter note, one named track after another.

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace song {

class MidiTrack {
public:
    explicit MidiTrack(std::string name) : mName(std::move(name)) {}

    void Note(int tick, int ticks, int pitch, int velocity = 100);
    void Text(int tick, std::string_view text, int kind = kText);
    void Tempo(int tick, int microseconds);
    void TimeSignature(int tick, int numerator, int denominator);

    static constexpr int kText = 1, kLyric = 5;

    const std::string& Name() const { return mName; }
    std::vector<uint8_t> Chunk() const;

private:
    struct Event {
        int tick;
        int order; // at one tick: texts, then notes that end, then notes that begin
        std::vector<uint8_t> bytes;
    };

    void Meta(int tick, int type, std::string_view data);

    std::string mName;
    std::vector<Event> mEvents;
};

std::vector<uint8_t> MidiFile(const std::vector<MidiTrack>& tracks);

} // namespace song
