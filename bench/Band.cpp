// A whole song with a full band on screen and the stage behind it, every frame polled and drawn to its last
// pixel. It must hold 60 frames a second, with no frame over 33 milliseconds; else the program fails.
//
//     bench_Band [SONG [FROM TO]]     the seconds of the song, for a part of it
//
// The driver keeps compiled shaders between runs. MESA_SHADER_CACHE_DISABLE=true shows a player's first song.
#include "tests/flow/Session.h"

#include "game/Game.h"
#include "platform/GXState.h"
#include "render/console/Stats.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <ctime>
#include <numeric>

namespace {

constexpr double kFrameMs = 1000.0 / 60, kLongestMs = 33;

struct Frame {
    double mMs;              // by the clock
    double mBusyMs, mWorkMs; // of the main thread, and of all: a slow frame without work was kept waiting
    float mSongMs;
    int mFaces, mMeshes, mNewShaders;
};

double Ms(clockid_t clock) {
    timespec now;
    clock_gettime(clock, &now);
    return double(now.tv_sec) * 1e3 + double(now.tv_nsec) / 1e6;
}

Frame DrawFrame(Session& session) {
    const double start = Ms(CLOCK_MONOTONIC), busy = Ms(CLOCK_THREAD_CPUTIME_ID);
    const double work = Ms(CLOCK_PROCESS_CPUTIME_ID);
    const int shaders = gx::ProgramCount();
    session.DrawnFrames();
    GXDrawDone();
    const NgStats& stats = gNgStats[0];
    return {Ms(CLOCK_MONOTONIC) - start,
            Ms(CLOCK_THREAD_CPUTIME_ID) - busy,
            Ms(CLOCK_PROCESS_CPUTIME_ID) - work,
            TheGame->GetSongMs(),
            stats.mFaces,
            stats.mRegularMeshes + stats.mMutableMeshes + stats.mMultiMeshes,
            gx::ProgramCount() - shaders};
}

std::vector<Frame> PlaySong(Session& session, float untilMs) {
    std::vector<Frame> frames;
    while (session.Screen() == "play_screen" && TheGame->GetSongMs() < untilMs)
        frames.push_back(DrawFrame(session));
    return frames;
}

bool Report(std::vector<Frame> frames) {
    const auto mean = [&](auto field) {
        const auto add = [=](double sum, const Frame& frame) { return sum + frame.*field; };
        return std::accumulate(frames.begin(), frames.end(), 0.0, add) / double(frames.size());
    };
    std::ranges::sort(frames, std::greater(), &Frame::mMs);
    std::printf("%zu frames of %.0f meshes and %.0f triangles\n", frames.size(), mean(&Frame::mMeshes),
                mean(&Frame::mFaces));
    std::printf("mean %.1f ms (main thread %.1f, all %.1f), 99 in 100 within %.1f ms\n", mean(&Frame::mMs),
                mean(&Frame::mBusyMs), mean(&Frame::mWorkMs), frames[frames.size() / 100].mMs);
    for (const Frame& frame : frames)
        if (&frame == &frames[0] || frame.mMs > kLongestMs || frame.mNewShaders > 0)
            std::printf("%.1f ms (main thread %.1f, all %.1f) at %.2f s of the song, with %d new shaders\n",
                        frame.mMs, frame.mBusyMs, frame.mWorkMs, frame.mSongMs / 1000, frame.mNewShaders);
    return mean(&Frame::mMs) <= kFrameMs && frames[0].mMs <= kLongestMs;
}

} // namespace

int main(int argc, char** argv) {
    Session session;
    const double start = Ms(CLOCK_MONOTONIC);
    session.Play(argc > 1 ? argv[1] : "gaslight", {{"guitar"}, {"drum"}, {"bass"}, {"vocals"}});
    const double loading = Ms(CLOCK_MONOTONIC) - start;
    std::printf("loaded in %.0f ms, the first frame took %.0f\n", loading, DrawFrame(session).mMs);
    if (argc > 3) session.UntilSongMs(1000 * std::stof(argv[2]));
    return Report(PlaySong(session, argc > 3 ? 1000 * std::stof(argv[3]) : INFINITY)) ? EXIT_SUCCESS
                                                                                      : EXIT_FAILURE;
}
