// What moving a figure costs: two clips of a whole skeleton, sampled between their samples and blended,
// beside a plain loop that interpolates as many rotations and places. It may take twice as long.
#include "char/CharClipSamples.h"
#include "core/MakeString.h"

#include <benchmark/benchmark.h>

namespace {

constexpr int kQuats = 20, kAngles = 10, kPlaces = 4, kSamples = 33;
constexpr float kBeats = 8;

std::vector<CharBones::Bone> Skeleton() {
    std::vector<CharBones::Bone> bones;
    for (int i = 0; i < kQuats; ++i) bones.push_back({MakeString("bone_%02d.quat", i)});
    for (int i = 0; i < kAngles; ++i) bones.push_back({MakeString("bone_%02d.rotz", i)});
    for (int i = 0; i < kPlaces; ++i) bones.push_back({MakeString("bone_%02d.pos", i)});
    return bones;
}

float Wave(int channel, int sample) {
    return std::sin(0.3f * static_cast<float>(sample) + static_cast<float>(channel));
}

void Fill(CharClipSamples& clip, CharBones::CompressionType compression) {
    clip.SetEnd(kBeats);
    clip.Full().Set(Skeleton(), kSamples, compression);
    for (int sample = 0; sample < kSamples; ++sample) {
        for (int i = 0; i < clip.Full().NumBones(); ++i) {
            const float value = Wave(i, sample);
            Yrn::Quat quat(value * 0.1f, value * 0.2f, 0, 1);
            Normalize(quat, quat); // its first values serve as a place or an angle too
            clip.Full().SetChannel(&quat, clip.Full().FindOffset(clip.Full().Bones()[i].name), sample);
        }
    }
}

void BlendClips(benchmark::State& state) {
    CharClipSamples walk, wave;
    const auto compression = static_cast<CharBones::CompressionType>(state.range(0));
    Fill(walk, compression);
    Fill(wave, compression);
    CharBonesAlloc bones;
    bones.AddBones(Skeleton());
    float beat = 0;
    for (auto _ : state) {
        beat = beat < kBeats - 1 ? beat + 0.033f : 0;
        walk.ScaleDown(bones, 0);
        walk.ScaleAdd(bones, 0.3f, beat, 0.033f);
        wave.ScaleAdd(bones, 0.7f, beat, 0.033f);
        benchmark::ClobberMemory();
    }
}
BENCHMARK(BlendClips)->Arg(CharBones::kCompressionOff)->Arg(CharBones::kCompressionRotations);

// The same numbers in arrays.
void PlainLoop(benchmark::State& state) {
    struct Pose {
        Yrn::Quat quats[kQuats];
        float angles[kAngles];
        Vector3 places[kPlaces];
    };
    std::vector<Pose> walk(kSamples), wave(kSamples);
    for (int sample = 0; sample < kSamples; ++sample) {
        for (int i = 0; i < kQuats; ++i)
            walk[sample].quats[i] = wave[sample].quats[i] = {Wave(i, sample) * 0.1f, 0, 0, 1};
    }
    Pose pose{};
    float beat = 0;
    for (auto _ : state) {
        beat = beat < kBeats - 1 ? beat + 0.033f : 0;
        const float place = beat / kBeats * (kSamples - 1);
        const int sample = static_cast<int>(place);
        const float t = place - static_cast<float>(sample);
        const auto blend = [&](auto part, int count, auto interpolate) {
            for (int i = 0; i < count; ++i) {
                auto a = (walk[sample].*part)[i], b = (wave[sample].*part)[i];
                interpolate(a, (walk[sample + 1].*part)[i], t, a);
                interpolate(b, (wave[sample + 1].*part)[i], t, b);
                interpolate(a, b, 0.7f, (pose.*part)[i]);
            }
        };
        blend(&Pose::quats, kQuats, [](auto& a, auto& b, float f, auto& out) { Interp(a, b, f, out); });
        blend(&Pose::angles, kAngles, [](auto& a, auto& b, float f, auto& out) { Interp(a, b, f, out); });
        blend(&Pose::places, kPlaces, [](auto& a, auto& b, float f, auto& out) { Interp(a, b, f, out); });
        benchmark::DoNotOptimize(pose);
        benchmark::ClobberMemory();
    }
}
BENCHMARK(PlainLoop);

} // namespace
