// A whole song with a full band on screen and the stage behind it, every frame polled and drawn to its last
// pixel. It must hold 60 frames a second, with no frame over 33 milliseconds; else the program fails.
//
//     bench_Band [SONG]
//
// The driver keeps compiled shaders between runs. MESA_SHADER_CACHE_DISABLE=true shows a player's first song.
#include "tests/flow/Session.h"

#include "game/Game.h"
#include "platform/GX.h"
#include "render/console/Stats.h"

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <numeric>

namespace {

constexpr double kFrameMs = 1000.0 / 60, kLongestMs = 33;

struct Frame {
    double mMs;
    float mSongMs;
    int mFaces, mMeshes;
};

template <class F> double Milliseconds(F work) {
    const auto start = std::chrono::steady_clock::now();
    work();
    return std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start).count();
}

std::vector<Frame> PlaySong(Session& session) {
    std::vector<Frame> frames;
    while (session.Screen() == "play_screen") {
        const double ms = Milliseconds([&] {
            session.DrawnFrames();
            GXDrawDone();
        });
        const NgStats& stats = gNgStats[0];
        frames.push_back({ms, TheGame->GetSongMs(), stats.mFaces,
                          stats.mRegularMeshes + stats.mMutableMeshes + stats.mMultiMeshes});
    }
    frames.pop_back(); // which loads the results
    return frames;
}

bool Report(std::vector<Frame> frames) {
    const auto mean = [&](auto field) {
        const auto add = [=](double sum, const Frame& frame) { return sum + frame.*field; };
        return std::accumulate(frames.begin(), frames.end(), 0.0, add) / double(frames.size());
    };
    std::ranges::sort(frames, std::greater(), &Frame::mMs);
    std::printf("%zu frames of %.0f meshes and %.0f triangles: mean %.1f ms, 99 in 100 within %.1f ms\n",
                frames.size(), mean(&Frame::mMeshes), mean(&Frame::mFaces), mean(&Frame::mMs),
                frames[frames.size() / 100].mMs);
    for (size_t i = 0; i == 0 || (i < frames.size() && frames[i].mMs > kLongestMs); ++i)
        std::printf("%.1f ms at %.2f s of the song\n", frames[i].mMs, frames[i].mSongMs / 1000);
    return mean(&Frame::mMs) <= kFrameMs && frames[0].mMs <= kLongestMs;
}

} // namespace

int main(int argc, char** argv) {
    Session session;
    const double loading = Milliseconds([&] {
        session.Play(argc > 1 ? argv[1] : "gaslight", {{"guitar"}, {"drum"}, {"bass"}, {"vocals"}});
        session.DrawnFrames();
        GXDrawDone();
    });
    std::printf("%.0f ms to the first frame\n", loading);
    return Report(PlaySong(session)) ? EXIT_SUCCESS : EXIT_FAILURE;
}
