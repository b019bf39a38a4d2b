// Two or three who look for a band at the same time, each at a machine of their own, always find one another:
// however shortly after each other they press, and whatever the line is like.
//
//     FALWEN_SEARCHES=1-200 build/test_flow --gtest_filter='Searches*'     a search for each seed
#include "tests/flow/Machines.h"
#include "tests/flow/Meeting.h"
#include "tests/flow/Session.h"

#include "core/MakeString.h"
#include "middleware/runtime/Platform.h"
#include "net/NetSession.h"
#include "platform/PadSources.h"
#include "tests/Script.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <random>
#include <span>

namespace {

constexpr int kMostMachines = 3;
constexpr int kFramesASecond = 60;

// What the machines know of one another
struct Searches {
    struct Place {
        int mStep;    // how far this machine is
        int mPlayers; // whom it plays with, its own among them
        int mFound;   // the frame, counted from the beginning of the search, in which everybody was there
    };
    Place mPlaces[kMostMachines];
};

// What happens to be so at one search
struct Chance {
    explicit Chance(unsigned seed) {
        std::mt19937 random(seed);
        const auto any = [&](int from, int to) { return std::uniform_int_distribution(from, to)(random); };
        mLatency = any(0, 300);
        mLoss = any(0, 10);
        // Half of them at nearly the same time
        for (int& press : mPresses) press = any(0, seed % 2 ? 6 : 3 * kFramesASecond);
    }
    int mLatency;                // of one way, in milliseconds
    int mLoss;                   // packets in a hundred
    int mPresses[kMostMachines]; // frames
};

class Seeker {
public:
    Seeker(Searches& searches, int machines, int self)
        : mSearches(searches), mMachines(machines), mSelf(self), mGame({.mAddress = AddressOf(self + 2)}) {
        constexpr std::pair<const char*, PadKind> kPlayers[kMostMachines] = {
            {"Robin", PadKind::Guitar}, {"Alex", PadKind::Drums}, {"Sam", PadKind::Guitar}};
        const auto& [name, instrument] = kPlayers[self];
        SignIn(mGame, name, instrument);
    }

    void Search(unsigned seed) {
        constexpr int kPatience = 60 * kFramesASecond;
        const Chance chance(seed);
        Script(MakeString("{do {emulator set_latency 0 %d} {emulator set_dropprob 0 %d}}", chance.mLatency,
                          chance.mLoss));
        Nimbrel::Platform::SetRandomNumberSeed(seed * kMostMachines + mSelf);
        EnterLobby(mGame);
        mGame.Frames(kFramesASecond);
        Await();
        Searches::Place& here = mSearches.mPlaces[mSelf];
        here.mFound = 0;
        mGame.Frames(chance.mPresses[mSelf]);
        mGame.Tap(0, kPadNorth);
        for (int frame = chance.mPresses[mSelf] + 2; frame < kPatience && !EverybodyIsThere(); ++frame) {
            mGame.Frames();
            here.mPlayers = TheNetSession->NumUsers();
            if (!here.mFound && here.mPlayers == mMachines) here.mFound = frame;
        }
        Await();
        if (mSelf == 0) Report(seed, chance);
        Await();
        Script("{do {matchmaker cancel_find} {session clear}}");
        mGame.GotoScreen("online_screen");
        mGame.UntilScreen("online_screen");
        here.mPlayers = 0;
    }

private:
    std::span<const Searches::Place> Places() const { return {mSearches.mPlaces, size_t(mMachines)}; }
    bool EverybodyIsThere() const {
        return std::ranges::all_of(Places(), [&](const auto& place) { return place.mPlayers == mMachines; });
    }
    void Await() {
        const int step = ++mSearches.mPlaces[mSelf].mStep;
        mGame.Until("the others", [&] {
            return std::ranges::all_of(Places(), [step](const auto& place) { return place.mStep >= step; });
        });
    }

    void Report(unsigned seed, const Chance& chance) const {
        constexpr int kSeconds = 20;
        const int begin = *std::max_element(chance.mPresses, chance.mPresses + mMachines);
        const int end = std::ranges::max(Places(), {}, &Searches::Place::mFound).mFound;
        const auto seconds = [](int frames) { return double(frames) / kFramesASecond; };
        const bool haveMet = EverybodyIsThere();
        std::printf("Search %u of %d, %d ms, %d%% lost, within %.1f s: %.1f s%s\n", seed, mMachines,
                    chance.mLatency, chance.mLoss,
                    seconds(begin - *std::min_element(chance.mPresses, chance.mPresses + mMachines)),
                    seconds(end - begin), haveMet ? "" : " NOT MET");
        std::fflush(stdout);
        EXPECT_TRUE(haveMet) << "search " << seed;
        EXPECT_LT(seconds(end - begin), kSeconds) << "search " << seed;
    }

    Searches& mSearches;
    const int mMachines, mSelf;
    Session mGame;
};

void SearchTogether(int machines) {
    unsigned first = 1, last = 4;
    if (const char* const range = std::getenv("FALWEN_SEARCHES")) std::sscanf(range, "%u-%u", &first, &last);
    auto& searches = MakeShared<Searches>();
    std::vector<std::function<void()>> players;
    for (int self = 0; self < machines; ++self)
        players.push_back([&, self] {
            Seeker seeker(searches, machines, self);
            for (unsigned seed = first; seed <= last; ++seed) seeker.Search(seed);
        });
    EXPECT_TRUE(PlayInTurns(players));
}

TEST(Searches, OfTwoAtTheSameTimeEndTogether) { SearchTogether(2); }
TEST(Searches, OfThreeAtTheSameTimeEndTogether) { SearchTogether(3); }

// The second press of the key, while the way into the other's band has begun.
TEST(Searches, EndWithOnePressAlsoOnTheWay) {
    const auto play = [](bool isFound) {
        Session game({.mAddress = AddressOf(isFound ? 2 : 3)});
        SignIn(game, isFound);
        EnterLobby(game);
        game.Frames(kFramesASecond);
        if (isFound) {
            Script("{matchmaker find_players TRUE FALSE}");
            game.Frames(20 * kFramesASecond);
        } else {
            game.Frames(kFramesASecond);
            game.Tap(0, kPadNorth);
            game.Until("the way", [] { return TheNetSession->GetState() == NetSession::kConnecting; });
            game.Tap(0, kPadNorth);
            game.Frames(15 * kFramesASecond);
            EXPECT_EQ(TheNetSession->GetState(), NetSession::kInSession);
            EXPECT_EQ(Script("{matchmaker is_finding}").Int(), 0);
        }
        EXPECT_EQ(TheNetSession->NumUsers(), 1);
    };
    EXPECT_TRUE(PlayInTurns({[&] { play(true); }, [&] { play(false); }}));
}

} // namespace
