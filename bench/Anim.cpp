// What keyframes cost: a property animation of 1,000 tracks a frame, beside the bare arithmetic of the same
// keys, and a transform animation of one object.
#include "core/Dir.h"
#include "render/Lit.h"
#include "render/PropAnim.h"
#include "render/TransAnim.h"

#include <benchmark/benchmark.h>

#include <memory>

namespace {

constexpr int kTracks = 1000, kKeys = 60;

float KeyFrame(int key) { return key * 30.0f; }
constexpr float kEnd = kKeys * 30.0f;

// A show at 60 pictures a second, with 30 frames a second.
class Playback {
public:
    float Next() { return mFrame = mFrame < kEnd ? mFrame + 0.5f : 0; }

private:
    float mFrame = 0;
};

struct Show {
    explicit Show(PropKeys::AnimKeysType type, const char* property) {
        const DataArrayPtr path{DataNode(Symbol(property))};
        for (int i = 0; i < kTracks; ++i) {
            lights.push_back(std::make_unique<RndLight>());
            PropKeys* const track = anim.AddKeys(lights.back().get(), path, type);
            for (int key = 0; key < kKeys; ++key) {
                const float value = static_cast<float>(key * i % 17);
                const DataNode node = type == PropKeys::kVector3 ? DataNode(DataArrayPtr(value, value, value))
                                                                 : DataNode(value);
                track->SetKeyVal(KeyFrame(key), node);
            }
        }
    }
    std::vector<std::unique_ptr<RndLight>> lights;
    RndPropAnim anim;
};

void PlayTracks(benchmark::State& state, PropKeys::AnimKeysType type, const char* property) {
    Show show(type, property);
    Playback playback;
    for (auto _ : state) show.anim.SetFrame(playback.Next(), 1);
    state.SetItemsProcessed(state.iterations() * kTracks);
}
BENCHMARK_CAPTURE(PlayTracks, floats, PropKeys::kFloat, "range")->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(PlayTracks, colors, PropKeys::kColor, "color")->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(PlayTracks, switches, PropKeys::kBool, "showing")->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(PlayTracks, positions, PropKeys::kVector3, "position")->Unit(benchmark::kMicrosecond);

// The keys alone, written into an array.
void BareKeys(benchmark::State& state) {
    std::vector<Keys<float, float>> tracks(kTracks);
    for (int i = 0; i < kTracks; ++i)
        for (int key = 0; key < kKeys; ++key)
            tracks[i].Add(static_cast<float>(key * i % 17), KeyFrame(key), true);
    std::vector<float> values(kTracks);
    Playback playback;
    for (auto _ : state) {
        const float frame = playback.Next();
        for (int i = 0; i < kTracks; ++i) tracks[i].AtFrame(frame, values[i]);
        benchmark::DoNotOptimize(values.data());
        benchmark::ClobberMemory();
    }
    state.SetItemsProcessed(state.iterations() * kTracks);
}
BENCHMARK(BareKeys)->Unit(benchmark::kMicrosecond);

void MoveObjects(benchmark::State& state) {
    std::vector<std::unique_ptr<RndTransformable>> objects;
    std::vector<std::unique_ptr<RndTransAnim>> anims;
    for (int i = 0; i < kTracks; ++i) {
        objects.push_back(std::make_unique<RndTransformable>());
        anims.push_back(std::make_unique<RndTransAnim>());
        anims[i]->SetTarget(objects[i].get());
        for (int key = 0; key < kKeys; ++key) {
            Yrn::Quat turn;
            turn.Set(Vector3(0, 0, static_cast<float>(key)));
            anims[i]->TransKeys().Add({static_cast<float>(key), 0, 0}, KeyFrame(key), true);
            anims[i]->RotKeys().Add(turn, KeyFrame(key), true);
        }
    }
    Playback playback;
    for (auto _ : state) {
        const float frame = playback.Next();
        for (const auto& anim : anims) anim->SetFrame(frame, 1);
    }
    state.SetItemsProcessed(state.iterations() * kTracks);
}
BENCHMARK(MoveObjects)->Unit(benchmark::kMicrosecond);

} // namespace
