#include "stage/ChartLips.h"

#include <algorithm>
#include <array>
#include <cctype>
#include <cmath>
#include <string>
#include <string_view>

namespace {

// How much of each pose, 0 to 1. They stand in data/char/shared/face.scene.
constexpr std::array kPoses = {"jaw_open", "lips_wide", "lips_round", "lips_shut", "lip_bite", "tongue_up"};
using Mouth = std::array<float, kPoses.size()>;
constexpr Mouth kRest{}, kOpen{0.6f};

struct Shape {
    std::string_view letters;
    Mouth mouth;
};
constexpr Shape kVowels[] = {
    {"a", {0.9f}}, {"e", {0.5f, 0.6f}}, {"iy", {0.25f, 1}}, {"o", {0.6f, 0, 0.6f}}, {"u", {0.2f, 0, 1}}};
constexpr Shape kConsonants[] = {
    {"bmp", {0, 0, 0, 1}},  {"fv", {0.1f, 0, 0, 0, 1}}, {"dlnt", {0.2f, 0, 0, 0, 0, 1}},
    {"csxz", {0.1f, 0.5f}}, {"w", {0.2f, 0, 1}},        {"ghjkqr", {0.3f}}};

template <std::size_t Size> const Mouth* Find(const Shape (&shapes)[Size], char letter) {
    const auto shape = std::ranges::find_if(
        shapes, [=](const Shape& each) { return each.letters.find(letter) != std::string_view::npos; });
    return shape == std::end(shapes) ? nullptr : &shape->mouth;
}

// From when on the mouth heads for a shape.
struct Moment {
    float seconds;
    Mouth mouth;
};

std::string Letters(const String& lyric) {
    std::string letters;
    for (const char each : std::string_view(lyric.c_str()))
        if (std::isalpha(static_cast<unsigned char>(each)))
            letters += static_cast<char>(std::tolower(static_cast<unsigned char>(each)));
    return letters;
}

// A syllable's vowel starts on its note, and holds through the notes that only go on with it. A script whose
// letters say nothing here opens the mouth.
std::vector<Moment> Spell(const std::vector<VocalNote>& notes) {
    constexpr float kConsonant = 0.08f; // seconds
    std::vector<Moment> moments;
    const auto head = [&](float seconds, const Mouth& mouth) {
        moments.push_back({moments.empty() ? seconds : std::max(seconds, moments.back().seconds), mouth});
    };
    const Mouth* vowel = &kOpen;
    for (const VocalNote& note : notes) {
        const std::string letters = Letters(note.mLyric);
        const float start = note.mMs / 1000, end = note.EndMs() / 1000;
        if (!note.mContinuation) {
            vowel = &kOpen;
            for (const char letter : letters)
                if (const Mouth* const found = Find(kVowels, letter)) {
                    vowel = found;
                    break;
                }
            const Mouth* const first = letters.empty() ? nullptr : Find(kConsonants, letters.front());
            if (first) head(start - kConsonant, *first);
        }
        head(start, *vowel);
        const Mouth* const last = letters.empty() ? nullptr : Find(kConsonants, letters.back());
        if (last) head(std::max(end - kConsonant, (start + end) / 2), *last);
        head(end, kRest);
    }
    return moments;
}

} // namespace

void SpellLips(const std::vector<VocalNote>& notes, CharLipSync& track) {
    track.Clear({kPoses.begin(), kPoses.end()});
    const std::vector<Moment> moments = Spell(notes);
    if (moments.empty()) return;
    constexpr float kAfter = 0.5f, kNearer = 0.45f; // seconds to close; the part of the way in a frame
    const int frames = static_cast<int>((moments.back().seconds + kAfter) * CharLipSync::kFramesPerSecond);
    auto next = moments.begin();
    Mouth goal = kRest, mouth = kRest;
    std::array<uint8_t, kPoses.size()> shown{};
    for (int frame = 0; frame < frames; ++frame) {
        // A frame ahead of the sound, as eyes expect it
        const float seconds = float(frame + 1) / CharLipSync::kFramesPerSecond;
        for (; next != moments.end() && next->seconds <= seconds; ++next) goal = next->mouth;
        std::vector<CharLipSync::Key> keys;
        for (std::size_t i = 0; i < kPoses.size(); ++i) {
            mouth[i] += kNearer * (goal[i] - mouth[i]);
            const auto weight = static_cast<uint8_t>(std::lround(255 * mouth[i]));
            if (weight != shown[i]) keys.push_back({static_cast<uint8_t>(i), weight});
            shown[i] = weight;
        }
        track.AddFrame(keys);
    }
}
