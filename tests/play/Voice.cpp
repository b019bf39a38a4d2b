#include "Voice.h"

#include "beatmatch/TimeConversion.h"
#include "game/SongDB.h"
#include "platform/Clock.h"
#include "platform/Mic.h"
#include "platform/SoundFile.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>
#include <random>

namespace {

constexpr double kTurn = 2 * std::numbers::pi;
constexpr float kSampleMs = 1000.0f / kMicSampleRate;

class Resonance {
public:
    void Tune(double hertz) {
        constexpr double kRadius = 0.975; // some 130 Hz wide
        mA = 2 * kRadius * std::cos(kTurn * hertz / kMicSampleRate);
        mB = -kRadius * kRadius;
    }
    double operator()(double x) {
        const double y = (1 - mA - mB) * x + mA * mLast + mB * mBefore;
        mBefore = std::exchange(mLast, y);
        return y;
    }

private:
    double mA = 0, mB = 0, mLast = 0, mBefore = 0;
};

// Pulses of air through three resonances. The voice glides from note to note, and each syllable has a
// consonant, which is noise, and a vowel of its own.
class Throat {
public:
    explicit Throat(const Manner& manner) : mManner(manner) {}

    void Sing(float ms, float pitch, bool newSyllable, float loudness, std::vector<float>& out) {
        constexpr float kConsonantMs = 40, kGlide = kSampleMs / 25, kSwell = kSampleMs / 10,
                        kWobbleHertz = 5.3f;
        if (newSyllable) BeginSyllable(ms);
        if (pitch != 0) mPitch += (mLoudness < 0.01f ? 1 : kGlide) * (pitch + mOff - mPitch);
        const bool consonant = ms - mSyllableMs < kConsonantMs;
        mLoudness += kSwell * ((pitch != 0 && !consonant ? loudness : 0) - mLoudness);
        const double wobble = mManner.mWobble * std::sin(kTurn * kWobbleHertz * ms / 1000);
        mPhase += 440 * std::exp2((mPitch + mManner.mTranspose + wobble - 69) / 12) / kMicSampleRate;
        mPhase -= std::floor(mPhase);
        const double vowel = Vowel();
        mPower += (vowel * vowel - mPower) * kSampleMs / 30;
        const double voice = mLoudness * vowel / std::sqrt(mPower + 1e-9);
        out.push_back(float(voice + Random() * (mManner.mNoise + (consonant ? 0.3f : 0))));
    }

private:
    float Random() { return float(mRandom() % 2001) / 1000 - 1; }

    void BeginSyllable(float ms) {
        constexpr double kVowels[][3] = {
            {730, 1090, 2440}, {270, 2290, 3010}, {300, 870, 2240}, {530, 1840, 2480}, {570, 840, 2410}};
        const auto& vowel = kVowels[mRandom() % std::size(kVowels)];
        for (size_t i = 0; i < mTract.size(); ++i) mTract[i].Tune(vowel[i]);
        mSyllableMs = ms;
        mOff = mManner.mUnsure * Random();
    }

    // The cords open slowly and snap shut; the lips radiate the change of the flow.
    double Vowel() {
        constexpr double kOpen = 0.6;
        const double t = mPhase / kOpen;
        const double flow = t < 1 ? t * t * (1 - t) : 0;
        double sound = flow - std::exchange(mFlow, flow);
        for (Resonance& resonance : mTract) sound = resonance(sound);
        return sound;
    }

    const Manner mManner;
    std::mt19937 mRandom;
    std::array<Resonance, 3> mTract;
    float mSyllableMs = -1000, mOff = 0, mPitch = 0, mLoudness = 0;
    double mPhase = 0, mFlow = 0, mPower = 0;
};

// Between phrases the singer shouts for a second, which deploys band energy and ends a coda.
bool IsShouting(const VocalNoteList& part, float ms) {
    const float coda = TickToMs(float(TheSongDB->GetCodaStartTick()));
    const auto within = [ms](float start) { return start > 0 && ms > start + 300 && ms < start + 1300; };
    return within(coda) ||
           std::ranges::any_of(part.FreestyleSections(), [&](auto& s) { return within(s.first); });
}

void AddTaps(const VocalNoteList& part, float lateMs, std::vector<float>& sound) {
    constexpr float kHertz = 150, kDecayMs = 12;
    for (int tick : part.TambourineGems()) {
        const size_t start = size_t((TickToMs(float(tick)) + lateMs) / kSampleMs);
        for (size_t i = 0; i < size_t(5 * kDecayMs / kSampleMs) && start + i < sound.size(); ++i)
            sound[start + i] += float(6 * std::sin(kTurn * kHertz * double(i) / kMicSampleRate) *
                                      std::exp(-double(i) * kSampleMs / kDecayMs));
    }
}

std::vector<float> Perform(const VocalNoteList& part, const Manner& manner) {
    constexpr float kShoutPitch = 62, kShout = 2; // twice as loud
    Throat throat(manner);
    std::vector<float> sound;
    const VocalNote* sung = nullptr;
    for (size_t i = 0; float(i) * kSampleMs < TheSongDB->GetSongDurationMs(); ++i) {
        const float ms = float(i) * kSampleMs - manner.mLateMs;
        const VocalNote* note = part.NoteAt(ms);
        const bool newSyllable = note && note != sung && !note->mContinuation;
        sung = note;
        if (!note && IsShouting(part, ms))
            throat.Sing(ms, kShoutPitch, false, kShout, sound);
        else
            throat.Sing(ms, part.PitchAt(ms), newSyllable, 1, sound);
    }
    AddTaps(part, manner.mLateMs, sound);
    const float gain = std::pow(10.0f, manner.mLevel / 20);
    for (float& sample : sound) sample *= gain;
    return sound;
}

} // namespace

Voices::Voices(const std::vector<Voice>& voices) {
    std::string setting;
    for (const Voice& voice : voices) {
        const std::string path = mFolder.Path() / (std::to_string(setting.size()) + ".wav");
        SoundFileWriter(path, 1, kMicSampleRate).Write(Perform(voice.mPart, voice.mManner));
        setting += std::to_string(ClockFrame()) + ":" + path + ",";
    }
    setenv("FALWEN_MIC", setting.c_str(), 1);
    MicInit();
}

Voices::~Voices() {
    MicTerminate();
    unsetenv("FALWEN_MIC");
}
