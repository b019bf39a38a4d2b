#include "tools/lips/Lips.h"

#include "tools/song/Syllables.h"

#include <algorithm>
#include <cmath>
#include <sstream>

namespace song {

namespace {

constexpr const char* kShapeNames[kMouthShapes] = {"jaw_open",  "lips_wide", "lips_round",
                                                   "lips_shut", "lip_bite",  "tongue_up"};
constexpr Mouth kRest{};
constexpr Mouth kBreathIn{0.12};

//                              jaw   wide  round shut  bite  tongue
constexpr Mouth kSpread = {0.25, 1}, kRounded = {0.2, 0, 1};
constexpr Mouth kTongue = {0.2, 0, 0, 0, 0, 1}, kHiss = {0.1, 0.5}, kHush = {0.1, 0, 0.6};
constexpr Mouth kClosed = {0, 0, 0, 1}, kBite = {0.1, 0, 0, 0, 1}, kThroat = {0.3};

struct Shaped {
    Mouth mouth, end; // a diphthong ends in another shape
    Shaped(const Mouth& mouth) : mouth(mouth), end(mouth) {}
    Shaped(const Mouth& mouth, const Mouth& end) : mouth(mouth), end(end) {}
};
const std::map<std::string, Shaped> kShapes = {
    {"AA", Mouth{1}},
    {"AE", Mouth{0.8, 0.5}},
    {"AH", Mouth{0.6}},
    {"AX", Mouth{0.6}},
    {"EH", Mouth{0.5, 0.6}},
    {"IH", kSpread},
    {"IY", kSpread},
    {"AO", Mouth{0.6, 0, 0.6}},
    {"UH", kRounded},
    {"UW", kRounded},
    {"ER", Mouth{0.25, 0, 0.4}},
    {"AY", {Mouth{1}, kSpread}},
    {"AW", {Mouth{1}, kRounded}},
    {"OY", {Mouth{0.6, 0, 0.6}, kSpread}},
    {"EY", {Mouth{0.5, 0.6}, kSpread}},
    {"OW", {Mouth{0.6, 0, 0.6}, kRounded}},
    {"W", kRounded},
    {"Y", kSpread},
    {"R", Mouth{0.25, 0, 0.4}},
    {"P", kClosed},
    {"B", kClosed},
    {"M", kClosed},
    {"F", kBite},
    {"V", kBite},
    {"T", kTongue},
    {"D", kTongue},
    {"N", kTongue},
    {"L", kTongue},
    {"TH", kTongue},
    {"DH", kTongue},
    {"S", kHiss},
    {"Z", kHiss},
    {"SH", kHush},
    {"ZH", kHush},
    {"CH", kHush},
    {"JH", kHush},
    {"K", kThroat},
    {"G", kThroat},
    {"NG", kThroat},
};

struct Consonant {
    double seconds;
    const Shaped* shape; // null for a breath, which takes the vowel's
};

struct Utterance {
    double start, end; // of its notes
    const Shaped& vowel;
    std::vector<Consonant> before, after;
};

double Length(const std::vector<Consonant>& consonants) {
    double seconds = 0;
    for (const Consonant& consonant : consonants) seconds += consonant.seconds;
    return seconds;
}

std::vector<Consonant> ReadConsonants(const std::vector<std::string>& phonemes) {
    std::vector<Consonant> consonants;
    for (const std::string& name : phonemes) {
        const auto shape = kShapes.find(name);
        double seconds = 0;
        for (const Sound& sound : FindPhoneme(name).sounds) seconds += sound.seconds;
        consonants.push_back({seconds, shape == kShapes.end() ? nullptr : &shape->second});
    }
    return consonants;
}

void Say(std::vector<MouthMoment>& moments, const std::vector<Consonant>& consonants, double start,
         double end, const Mouth& vowel) {
    const double stretch = (end - start) / std::max(Length(consonants), 1e-6);
    for (const Consonant& consonant : consonants) {
        moments.push_back({start, consonant.shape ? consonant.shape->mouth : vowel});
        start += consonant.seconds * stretch;
    }
}

// A diphthong moves on late in the vowel.
void Sing(std::vector<MouthMoment>& moments, const Shaped& vowel, double start, double end) {
    constexpr double kGlide = 0.16, kGlidePart = 0.42; // seconds, but no more than so much of the vowel
    moments.push_back({start, vowel.mouth});
    if (vowel.end != vowel.mouth)
        moments.push_back({end - std::min(kGlide, kGlidePart * (end - start)), vowel.end});
}

constexpr double kRested = 0.09; // a gap that closes the mouth

// Between two syllables. In a longer gap the mouth opens for a breath.
void Pause(std::vector<MouthMoment>& moments, double from, double to) {
    constexpr double kShut = 0.15, kBreath = 0.36;
    if (to <= from + kRested) return;
    moments.push_back({from, kRest});
    if (to - kBreath > from + kShut) moments.push_back({to - kBreath, kBreathIn});
}

double OnsetOf(const Utterance& utterance) { return utterance.start - Length(utterance.before); }

// When the mouth has done with a syllable. Where the next one is near, that follows at once.
double EndOf(const Utterance& now, const Utterance* next) {
    constexpr double kShortest = 0.06;
    double end = now.end + Length(now.after) / 2;
    if (next && OnsetOf(*next) < end + kRested) end = OnsetOf(*next);
    end = std::max(end, now.start + kShortest);
    return next ? std::min(end, next->start) : end;
}

// The part of [from, to] for which the mouth heads for each shape, as a mean, and the most of it at any time.
struct Window {
    Mouth mean{}, most{};
};

Window Look(const std::vector<MouthMoment>& moments, double from, double to) {
    Window window;
    const auto later = [](double t, const MouthMoment& moment) { return t < moment.seconds; };
    auto now = std::upper_bound(moments.begin(), moments.end(), from, later);
    if (now != moments.begin()) --now;
    for (; now != moments.end() && now->seconds < to; ++now) {
        const double start = std::max(from, now->seconds);
        const double end = now + 1 == moments.end() ? to : std::min(to, (now + 1)->seconds);
        if (end <= start) continue;
        for (size_t i = 0; i < kMouthShapes; ++i) {
            window.mean[i] += now->mouth[i] * (end - start) / (to - from);
            window.most[i] = std::max(window.most[i], now->mouth[i]);
        }
    }
    return window;
}

// Frames between which a curve is straight, to within what nobody sees.
std::vector<int> FindBends(const std::vector<Mouth>& mouths, size_t shape) {
    constexpr double kUnseen = 0.03;
    std::vector<int> bends = {0};
    const int last = int(mouths.size()) - 1;
    const auto at = [&](int frame) { return mouths[size_t(frame)][shape]; };
    const auto straight = [&](int from, int to) {
        for (int i = from + 1; i < to; ++i)
            if (std::fabs(at(from) + (at(to) - at(from)) * (i - from) / (to - from) - at(i)) > kUnseen)
                return false;
        return true;
    };
    for (int i = 1; i < last; ++i) {
        // A long rest is known to be straight without looking at all of it again.
        const bool resting = at(i) == at(bends.back()) && at(i + 1) == at(i);
        if (!resting && !straight(bends.back(), i + 1)) bends.push_back(i);
    }
    bends.push_back(last);
    return bends;
}

} // namespace

// A vowel starts on its note. The consonants take their time from the vowels beside them, as in the singing.
std::vector<MouthMoment> MoveMouth(const Clock& clock, const Voice& voice, const Pronunciations& words) {
    std::vector<Utterance> utterances;
    for (const Syllable& each : Pronounce(clock, voice, words))
        utterances.push_back({each.start, each.end, kShapes.at(each.vowel), ReadConsonants(each.before),
                              ReadConsonants(each.after)});
    std::vector<MouthMoment> moments = {{-1e6, kRest}};
    double silentFrom = -1e6;
    for (size_t i = 0; i < utterances.size(); ++i) {
        const Utterance& now = utterances[i];
        const double end = EndOf(now, i + 1 < utterances.size() ? &utterances[i + 1] : nullptr);
        const double vowelEnd = std::max(end - Length(now.after), (now.start + end) / 2);
        Pause(moments, silentFrom, OnsetOf(now));
        Say(moments, now.before, std::max(OnsetOf(now), silentFrom), now.start, now.vowel.mouth);
        Sing(moments, now.vowel, now.start, vowelEnd);
        Say(moments, now.after, vowelEnd, end, now.vowel.end);
        silentFrom = end;
    }
    moments.push_back({silentFrom, kRest});
    return moments;
}

int CountLipFrames(const Arrangement& song) {
    return int(std::ceil((song.clock.Seconds(song.end) + 0.5) * kLipFramesASecond)) + 1;
}

std::vector<Mouth> SampleMouth(const std::vector<MouthMoment>& moments, int frames) {
    constexpr double kFrame = 1.0 / kLipFramesASecond, kGlide = 0.045;
    std::vector<Mouth> mouths;
    for (int frame = 0; frame < frames; ++frame) {
        const double t = (frame + 1) * kFrame;
        Mouth mouth = Look(moments, t - kGlide, t + kGlide).mean;
        // A closure is shorter than a glide, and must be seen all the same.
        const Mouth most = Look(moments, t - kFrame / 2, t + kFrame / 2).most;
        for (const int closure : {kLipsShut, kLipBite}) {
            const double closed = mouth[size_t(closure)] = most[size_t(closure)];
            for (const int open : {kJawOpen, kLipsWide, kLipsRound}) mouth[size_t(open)] *= 1 - 0.9 * closed;
        }
        mouths.push_back(mouth);
    }
    return mouths;
}

std::string WriteLips(const Arrangement& song, const Pronunciations& words) {
    const int frames = CountLipFrames(song);
    std::ostringstream text;
    text << "; The singers' mouths, 30 frames a second. Each shape has its keys: frame and weight.\n";
    text << std::fixed;
    text.precision(2);
    for (const auto& [name, voice] : song.voices) {
        const std::vector<Mouth> mouths = SampleMouth(MoveMouth(song.clock, voice, words), frames);
        text << "(CharLipSync " << name << ".lipsync {visemes " << frames;
        for (size_t shape = 0; shape < kMouthShapes; ++shape) {
            text << "\n   (" << kShapeNames[shape];
            for (const int frame : FindBends(mouths, shape))
                text << " (" << frame << ' ' << mouths[size_t(frame)][shape] << ')';
            text << ')';
        }
        text << "})\n";
    }
    return text.str();
}

} // namespace song
