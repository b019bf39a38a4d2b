#include "tools/song/Singer.h"

#include "tools/song/Glottis.h"
#include "tools/song/Syllables.h"

#include <algorithm>
#include <cmath>
#include <complex>

namespace song {

namespace {

constexpr size_t kFrame = 64; // samples between two looks at the vocal tract
constexpr int kResonances = 10;

const std::map<std::string, SingerSound> kSingers = {
    {"tenor", {1.03, 0.9, 0.32, 0.16}},
    {"baritone", {0.98, 0.8, 0.25, 0.2}},
    {"alto", {1.13, 0.75, 0.3, 0.3}},
    {"soprano", {1.18, 0.7, 0.34, 0.32}},
};

const Sound kSilence = {{500, 1500, 2500, 3500}, 0, 0, 0, 3000, 3000, 0, 0.02};
const Sound kBreathIn = {{620, 1500, 2550, 3500}, 0, 0.05, 0, 3000, 3000, 0.25, 0.05};

// ---- when each sound is made

struct Moment {
    double start;
    const Sound* sound;
    std::array<double, 4> formants;
    double level;
    std::array<double, 4> beside = formants; // the vowel it belongs to
};

using Sounds = std::vector<const Sound*>;

struct Utterance {
    double start, end;
    double level;
    Sounds before, after; // consonants on either side of the vowel
    const Phoneme* vowel;
};

Sounds SoundsOf(const std::vector<std::string>& phonemes) {
    Sounds sounds;
    for (const std::string& name : phonemes)
        for (const Sound& sound : FindPhoneme(name).sounds) sounds.push_back(&sound);
    return sounds;
}

double Length(const Sounds& sounds) {
    double seconds = 0;
    for (const Sound* sound : sounds) seconds += sound->seconds;
    // Neighbouring consonants overlap.
    return sounds.size() > 3 ? seconds * 0.8 : seconds;
}

class Diction {
public:
    Diction(const Arrangement& song, const Voice& voice, const Pronunciations& words) {
        for (const Syllable& each : Pronounce(song.clock, voice, words))
            mUtterances.push_back({each.start, each.end, each.spoken ? 1.2 : 1, SoundsOf(each.before),
                                   SoundsOf(each.after), &FindPhoneme(each.vowel)});
        for (size_t i = 0; i < mUtterances.size(); ++i) Place(i);
        FallSilent();
    }

    const std::vector<Moment>& Moments() const { return mMoments; }

private:
    void Say(const Sound& sound, double start, const std::array<double, 4>& formants, double level) {
        mMoments.push_back({start, &sound, formants, level});
    }

    // The mouth stays as it was while the sound dies away.
    void FallSilent() {
        Say(kSilence, mTime, mMoments.empty() ? kSilence.formants : mMoments.back().formants, 0);
    }

    // The vowel starts on the note; the consonants before it, and those after, take their time from the
    // vowels.
    void Place(size_t i) {
        const Utterance& now = mUtterances[i];
        const Utterance* next = i + 1 < mUtterances.size() ? &mUtterances[i + 1] : nullptr;
        const double onset = Length(now.before), coda = Length(now.after);
        const bool rested = i == 0 || now.start - onset > mTime + 0.09;
        if (rested) {
            FallSilent();
            const double breath = now.start - onset - 0.11 - kBreathIn.seconds;
            if (breath > mTime + 0.15) {
                Say(kBreathIn, breath, kBreathIn.formants, 1);
                mTime = breath + kBreathIn.seconds;
            }
            mTime = std::max(mTime, now.start - onset - 0.06);
            Say(kSilence, mTime, now.vowel->sounds[0].formants, 0);
            mTime = now.start - onset;
        }
        Spread(now.before, mTime, now.start, now);

        const double nextOnset = next ? Length(next->before) : 0;
        const bool joined = next && next->start - nextOnset - now.end < 0.09;
        double end = joined ? next->start - nextOnset : now.end + 0.5 * coda;
        const double room = (joined ? next->start : end) - now.start;
        const double vowel = std::max(0.045, std::min(0.5 * room, 0.16));
        double vowelEnd = end - coda;
        if (vowelEnd < now.start + vowel) {
            const double squeeze = std::max(room - vowel, 0.01) / (coda + (joined ? nextOnset : 0) + 1e-6);
            vowelEnd = now.start + vowel;
            end = vowelEnd + coda * std::min(squeeze, 1.0);
        }
        SayVowel(now, vowelEnd);
        Spread(now.after, vowelEnd, end, now);
        mTime = end;
    }

    void SayVowel(const Utterance& utterance, double end) {
        const std::vector<Sound>& sounds = utterance.vowel->sounds;
        Say(sounds[0], utterance.start, sounds[0].formants, utterance.level);
        if (sounds.size() < 2) return;
        const double length = end - utterance.start;
        Say(sounds[1], end - std::min(0.16, 0.42 * length), sounds[1].formants, utterance.level);
    }

    void Spread(const Sounds& sounds, double start, double end, const Utterance& utterance) {
        double total = 1e-9;
        for (const Sound* sound : sounds) total += sound->seconds;
        for (const Sound* sound : sounds) {
            const std::vector<Sound>& vowel = utterance.vowel->sounds;
            const std::array<double, 4>& beside =
                (start < utterance.start ? vowel.front() : vowel.back()).formants;
            Say(*sound, start, sound->formants[0] == 0 ? beside : sound->formants, utterance.level);
            mMoments.back().beside = beside;
            start += (end - start) * sound->seconds / total;
            total -= sound->seconds;
        }
    }

    std::vector<Utterance> mUtterances;
    std::vector<Moment> mMoments;
    double mTime = 0;
};

// ---- the melody

double Smooth(double x) {
    x = std::clamp(x, 0.0, 1.0);
    return x * x * (3 - 2 * x);
}

class Tune {
public:
    Tune(const Arrangement& song, const Voice& voice, const SingerSound& sound, Random& random)
        : mSound(sound), mPhase(random.Between(0, 6)), mSpeed(random.Between(5.1, 5.7)) {
        for (const SungNote& note : voice.notes)
            mNotes.push_back({song.clock.Seconds(note.tick), song.clock.Seconds(note.End()),
                              double(note.pitch), note.Slides(), note.spoken});
    }

    // Times must not go back.
    double At(double t) {
        constexpr double kEarly = 0.045, kLate = 0.025;
        while (mNow + 1 < mNotes.size() &&
               t >= mNotes[mNow + 1].start - (mNotes[mNow + 1].slides ? 0 : kEarly))
            ++mNow;
        const Step& now = mNotes[mNow];
        const Step* before = mNow > 0 ? &mNotes[mNow - 1] : nullptr;
        double pitch = now.pitch;
        if (mNow + 1 < mNotes.size() && mNotes[mNow + 1].slides && t > now.end) {
            const Step& next = mNotes[mNow + 1];
            pitch += (next.pitch - now.pitch) * (t - now.end) / (next.start - now.end);
        } else if (before && !now.slides && now.start - before->end < 0.25) {
            pitch += (before->pitch - now.pitch) * (1 - Smooth((t - now.start + kEarly) / (kEarly + kLate)));
        } else if (!now.slides) {
            pitch -= 0.7 * (1 - Smooth((t - now.start + 0.03) / 0.08));
        }
        if (now.spoken) return pitch - 2.5 * std::clamp((t - now.start) / 0.3, 0.0, 1.5);
        const double held = now.end - now.start;
        const double sway = held > 0.42 ? std::clamp((t - now.start - 0.24) / 0.35, 0.0, 1.0) : 0;
        const double drift =
            0.035 * std::sin(2 * kPi * 1.3 * t + mPhase) + 0.025 * std::sin(2 * kPi * 3.1 * t + 2 * mPhase);
        return pitch + drift + sway * mSound.vibrato * std::sin(2 * kPi * mSpeed * t + mPhase);
    }

private:
    struct Step {
        double start, end, pitch;
        bool slides, spoken;
    };
    const SingerSound& mSound;
    std::vector<Step> mNotes;
    double mPhase, mSpeed;
    size_t mNow = 0;
};

// ---- the vocal tract

struct Tract {
    std::array<double, 4> formants = kSilence.formants;
    double voice = 0, breath = 0, hiss = 0;
    double nasal = 0;

    std::array<double, kResonances> Resonances(double scale, double hertz) const {
        std::array<double, kResonances> all{};
        for (size_t i = 0; i < 4; ++i) all[i] = formants[i] * scale;
        for (size_t i = 4; i < kResonances; ++i) all[i] = (4300 + 1050 * (double(i) - 4)) * scale;
        all[0] = std::max(all[0], 1.04 * hertz); // singers open the mouth to keep it above the note
        return all;
    }
};

double Bandwidth(int resonance, double nasal) {
    constexpr std::array<double, kResonances> kWidths = {65, 85, 130, 190, 260, 380, 500, 650, 800, 1000};
    return kWidths[size_t(resonance)] * (1 + 1.6 * nasal);
}

// The tract's answer at one frequency: each resonance is a pair of poles.
std::complex<double> Response(const std::array<double, kResonances>& resonances, double nasal, double hertz) {
    double real = 1, imaginary = 0; // the product of all poles, to be divided by at the end
    for (int i = 0; i < kResonances; ++i) {
        const double f = resonances[size_t(i)], half = Bandwidth(i, nasal) / 2;
        const double centre = f * f + half * half;
        const double a = centre - hertz * hertz, b = 2 * half * hertz;
        const double turned = (real * a - imaginary * b) / centre;
        imaginary = (real * b + imaginary * a) / centre;
        real = turned;
    }
    const double gain = 1 / (real * real + imaginary * imaginary);
    return {gain * real, -gain * imaginary};
}

// A second-order resonator with unit gain at rest, for noise.
class Resonator {
public:
    void Set(double hertz, double width) {
        const double r = std::exp(-kPi * width / kRate);
        mC = -r * r;
        mB = 2 * r * std::cos(2 * kPi * hertz / kRate);
        mA = 1 - mB - mC;
    }
    double operator()(double x) {
        const double y = mA * x + mB * mY1 + mC * mY2;
        mY2 = mY1;
        mY1 = y;
        return y;
    }

private:
    double mA = 1, mB = 0, mC = 0, mY1 = 0, mY2 = 0;
};

class Throat {
public:
    Throat(const SingerSound& sound, Random& random) : mSound(sound), mRandom(random) {}

    void Frame(const std::vector<Moment>& moments, double t, double hertz, float* out) {
        Move(moments, t);
        if (IsSilent() && mHarmonicsBefore == 0) return;
        const std::array<double, kResonances> resonances = mTract.Resonances(mSound.tract, hertz);
        const size_t harmonics = std::min(size_t(10500 / hertz), size_t(kGlottalHarmonics));
        SetSpectrum(resonances, hertz, harmonics);
        for (size_t i = 0; i < 4; ++i) mBreathPath[i].Set(resonances[i], 1.4 * Bandwidth(int(i), 0));
        Voiced(hertz, out);
        Noisy(out);
    }

private:
    bool IsSilent() const { return std::max({mTract.voice, mTract.breath, mTract.hiss}) < 1e-4; }

    void Move(const std::vector<Moment>& moments, double t) {
        while (mNow + 1 < moments.size() && t >= moments[mNow + 1].start) ++mNow;
        const Moment& now = moments[mNow];
        const Moment* before = mNow > 0 ? &moments[mNow - 1] : nullptr;
        const Moment* next = mNow + 1 < moments.size() ? &moments[mNow + 1] : nullptr;
        mTract.formants = now.formants;
        if (before) Blend(*before, now, t, next ? next->start : t + 1);
        if (next) Blend(now, *next, t, mNow + 2 < moments.size() ? moments[mNow + 2].start : t + 1);

        const double frame = kFrame / kRate;
        const auto follow = [&](double& value, double target, double seconds) {
            value += (target - value) * (1 - std::exp(-frame / seconds));
        };
        const Sound& sound = *now.sound;
        const bool ends = sound.voice == 0 && sound.hiss == 0 && sound.breath == 0 && sound.seconds == 0;
        follow(mTract.voice, sound.voice * now.level, ends ? 0.018 : sound.voice < 0.3 ? 0.006 : 0.011);
        follow(mTract.breath, sound.breath * now.level, ends ? 0.04 : 0.012);
        follow(mTract.hiss, sound.hiss * now.level, sound.seconds < 0.02 ? 0.0015 : 0.014);
        follow(mTract.nasal, sound.nasal, 0.01);
        if (sound.hiss > 0 && mNow != mHissing) {
            const double hertz = sound.hissHertz > 0 ? sound.hissHertz : 1.15 * now.beside[1];
            mHissPath =
                Biquad::BandPass(hertz, hertz / (sound.hissWidth > 0 ? sound.hissWidth : 0.4 * hertz));
            mHissing = mNow;
        }
    }

    // Around the border between two sounds the tract is on its way from one to the other.
    void Blend(const Moment& from, const Moment& to, double t, double toEnd) {
        const double half =
            0.5 * std::min({to.sound->glide, 1.6 * (to.start - from.start), 1.6 * (toEnd - to.start)});
        if (std::fabs(t - to.start) >= half) return;
        const double x = Smooth((t - to.start + half) / (2 * half));
        for (size_t i = 0; i < 4; ++i)
            mTract.formants[i] = from.formants[i] * std::pow(to.formants[i] / from.formants[i], x);
    }

    void SetSpectrum(const std::array<double, kResonances>& resonances, double hertz, size_t harmonics) {
        const double shape = 1.6 - 1.2 * mSound.press + (1 - std::min(mTract.voice, 1.0)) * 0.8;
        const std::vector<std::complex<float>>& source = GlottalHarmonics(shape);
        mBefore.swap(mSpectrum);
        mBefore.resize(kGlottalHarmonics);
        mSpectrum.assign(kGlottalHarmonics, 0);
        if (mTract.voice < 1e-4) harmonics = 0;
        for (size_t k = 0; k < harmonics; ++k) {
            const double overtone = hertz * double(k + 1);
            mSpectrum[k] =
                source[k] * std::complex<float>(mTract.voice * Response(resonances, mTract.nasal, overtone));
        }
        mHarmonics = std::max(harmonics, mHarmonicsBefore);
        mHarmonicsBefore = harmonics;
    }

    void Voiced(double hertz, float* out) {
        const double step = 2 * kPi * hertz / kRate;
        for (size_t i = 0; i < kFrame; ++i) {
            mPhase += step;
            const std::complex<float> turn = std::polar(1.0f, float(mPhase));
            const float x = float(i + 1) / kFrame;
            std::complex<float> angle = turn;
            float sum = 0;
            for (size_t k = 0; k < mHarmonics; ++k) {
                const float real = mBefore[k].real() + x * (mSpectrum[k].real() - mBefore[k].real());
                const float imaginary = mBefore[k].imag() + x * (mSpectrum[k].imag() - mBefore[k].imag());
                sum += real * angle.real() - imaginary * angle.imag();
                angle = {angle.real() * turn.real() - angle.imag() * turn.imag(),
                         angle.real() * turn.imag() + angle.imag() * turn.real()};
            }
            out[i] += sum;
            mCycle[i] = turn.real();
        }
        mPhase = std::fmod(mPhase, 2 * kPi);
    }

    void Noisy(float* out) {
        const double breath = mTract.breath + mSound.breath * 0.10 * mTract.voice;
        for (size_t i = 0; i < kFrame; ++i) {
            const double noise = mRandom.Signed();
            // Air escapes while the cords are open.
            double x = noise * breath * (1 - 0.45 * std::min(mTract.voice, 1.0) * (1 + mCycle[i]));
            for (Resonator& resonator : mBreathPath) x = resonator(x);
            out[i] += float(2.2 * (x - mBreathBefore) + 0.25 * x);
            mBreathBefore = x;
            out[i] += float(1.1 * mTract.hiss) * mHissPath(float(noise));
        }
    }

    const SingerSound& mSound;
    Random& mRandom;
    Tract mTract;
    size_t mNow = 0, mHissing = ~size_t(0);
    double mPhase = 0, mBreathBefore = 0;
    size_t mHarmonics = 0, mHarmonicsBefore = 0;
    std::vector<std::complex<float>> mSpectrum, mBefore;
    std::array<Resonator, 4> mBreathPath;
    std::array<float, kFrame> mCycle{};
    Biquad mHissPath = Biquad::BandPass(3000, 1);
};

} // namespace

const SingerSound& FindSinger(const std::string& name) {
    const auto found = kSingers.find(name);
    if (found == kSingers.end()) throw ScoreError("no singer " + name);
    return found->second;
}

std::string SingerNames() { return KeysOf(kSingers); }

Buffer Sing(const Arrangement& song, const Voice& voice, const Pronunciations& words,
            const SingerSound& sound, int take, double detune, size_t frames) {
    Buffer out((frames + kFrame - 1) / kFrame * kFrame);
    if (voice.notes.empty()) return out;
    Random random("singer", uint64_t(take));
    const Diction diction(song, voice, words);
    Tune tune(song, voice, sound, random);
    Throat throat(sound, random);
    for (size_t at = 0; at < out.size(); at += kFrame) {
        const double t = double(at) / kRate;
        throat.Frame(diction.Moments(), t, PitchToHertz(tune.At(t) + detune / 100), &out[at]);
    }
    out.resize(frames);
    return out;
}

} // namespace song
