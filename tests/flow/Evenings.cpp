// Two or three who play together and press anything. All must hear the same moment of a song. After each
// stretch, those who are still one band must be on one screen, with one song, and nobody may wait for ever; in
// the end there must be a way home for everybody.
//
//     FALWEN_HANDS=1-100 build/test_flow --gtest_filter='Evenings/*'
#include "tests/flow/Machines.h"
#include "tests/flow/Meeting.h"
#include "tests/flow/MenuVisit.h"

#include "core/DataFunc.h"
#include "core/MakeString.h"
#include "game/Game.h"
#include "game/RovuUserMgr.h"
#include "meta/shell/EventDialogPanel.h"
#include "meta/shell/RovuUI.h"
#include "meta/shell/UIEventMgr.h"
#include "meta/songselect/MetaPerformer.h"
#include "net/NetSession.h"
#include "net/SessionMgr.h"
#include "platform/PadSources.h"
#include "tests/Script.h"
#include "ui/UI.h"
#include "ui/UIScreen.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <random>
#include <stdexcept>

namespace {

constexpr int kMostMachines = 3;

// What the machines know of one another
struct Evening {
    struct Place {
        int mStretch;  // that has begun here
        int mBand;     // how many play together
        float mSongMs; // what is heard of the song; 0 without one
        char mScreen[64], mSong[64];
    };
    Place mPlaces[kMostMachines];
    bool mHasFailed;
};

constexpr JoypadButton kButtons[] = {kPadSouth, kPadSouth, kPadSouth, kPadSouth, kPadSouth,
                                     kPadEast,  kPadUp,    kPadDown,  kPadDown,  kPadLeft,
                                     kPadRight, kPadStart, kPadNorth, kPadWest};
constexpr const char* kNames[kMostMachines] = {"Robin", "Alex", "Sam"};

// What somebody looks at alone, over what the band sees
bool IsOwnScreen(const std::string& screen) {
    constexpr const char* kOwn[] = {"pause_screen", "players_screen", "hint_screen"};
    return std::ranges::find(kOwn, screen) != std::end(kOwn);
}

// A song, or a lesson
bool IsPlayed(const std::string& screen) {
    constexpr const char* kPlayed[] = {"play_screen", "practice_screen", "tutorial_screen", "trainer_screen"};
    return std::ranges::find(kPlayed, screen) != std::end(kPlayed);
}

class Friend {
public:
    Friend(Evening& evening, int machines, int self, unsigned seed)
        : mEvening(evening), mMachines(machines), mSelf(self), mRandom(seed * kMostMachines + self),
          mMode(seed % 4 == 1                    ? "story_online"
                : seed % 4 == 2 && machines == 2 ? "h2h_score_duel_online"
                                                 : "qp_online"),
          mGame({.mAddress = AddressOf(self + 2)}) {
        DataRegisterFunc("exit", [](DataArray*) { return DataNode(0); });
        SignIn(mGame, kNames[self], mInstrument);
    }

    void SpendTheEvening() {
        constexpr int kStretches = 3;
        for (int stretch = 1; stretch <= kStretches; ++stretch) {
            if (!IsInBand()) FindFriends();
            BeginWithTheOthers(stretch);
            for (int press = 60 + Any(60); press > 0; --press) Press();
            AgreeWithTheOthers(stretch);
        }
        GoHome();
    }

private:
    int Any(int count) { return std::uniform_int_distribution(0, count - 1)(mRandom); }
    bool OneIn(int count) { return Any(count) == 0; }
    static bool IsInBand() { return TheNetSession->NumUsers() > 1; }

    // ---- What happens

    void Frames(int count) {
        for (; count > 0; --count, ++mFrame) {
            mGame.Frames();
            Tell();
        }
    }
    void Tap(JoypadButton button) {
        mGame.Tap(0, button);
        Frames(1);
    }

    void Tell() {
        Evening::Place& here = mEvening.mPlaces[mSelf];
        std::string screen = mGame.Screen();
        TellReader(screen);
        if (Shown("passive_messages_panel", {"message.lbl"}).starts_with(' '))
            Fail("somebody without a name");
        if (IsOwnScreen(screen)) screen = TheUI->BottomScreen()->Name();
        const Symbol song = MetaPerformer::Current() ? MetaPerformer::Current()->Song() : Symbol();
        here.mBand = TheNetSession->NumUsers();
        here.mSongMs = IsPlayed(screen) && TheGame ? std::max(TheGame->GetSongMs(), 0.0f) : 0;
        ListenToTheOthers();
        std::snprintf(here.mScreen, sizeof here.mScreen, "%s", screen.c_str());
        std::snprintf(here.mSong, sizeof here.mSong, "%s", song.Str());
    }

    // A song begins for all at the same moment, also the next time.
    void ListenToTheOthers() {
        constexpr float kMostApart = 500;
        constexpr int kPatience = 60;
        const Evening::Place& here = mEvening.mPlaces[mSelf];
        const bool isApart =
            std::any_of(mEvening.mPlaces, mEvening.mPlaces + mMachines, [&](const auto& other) {
                return here.mBand > 1 && other.mBand == here.mBand && here.mSongMs > 0 && other.mSongMs > 0 &&
                       std::abs(other.mSongMs - here.mSongMs) > kMostApart;
            });
        mApart = isApart ? mApart + 1 : 0;
        if (mApart == kPatience) Fail("they hear different moments of the song");
    }

    // For whoever looks into a failure
    void TellReader(const std::string& screen) {
        const std::string now = screen + (IsLeaderLocal() ? " leads " : " of ") +
                                std::to_string(TheNetSession->NumUsers()) + " " +
                                TheUIEventMgr->CurrentEvent().Str();
        if (screen.empty() || now == mTold) return;
        std::printf("%6d %s: %s\n", mFrame, kNames[mSelf], now.c_str());
        std::fflush(stdout);
        mTold = now;
    }

    [[noreturn]] void Fail(const char* what) {
        std::string all = what;
        if (mEvening.mHasFailed) all = "another has failed";
        mEvening.mHasFailed = true;
        for (int i = 0; i < mMachines; ++i) {
            const Evening::Place& place = mEvening.mPlaces[i];
            all += MakeString("; %s of %d at %s with %s at %f ms", kNames[i], place.mBand, place.mScreen,
                              place.mSong, place.mSongMs);
        }
        throw std::runtime_error(all);
    }

    void Press() {
        TheRovuUserMgr->GetRovuUsers()[0]->SetAutoplay(true);
        Tap(kButtons[Any(std::size(kButtons))]);
        Frames(OneIn(10) ? Any(300) : Any(30));
    }

    // From wherever the stretch before has led
    void FindFriends() {
        GoHome();
        PadsSetKind(0, mInstrument); // up and down have changed it on the way
        mGame.Frames(2);
        if (!std::strcmp(mMode, "story_online"))
            ShareStory();
        else
            EnterLobby(mGame, mMode);
        if (TheNetSession->GetState() == NetSession::kInSession)
            Script("{matchmaker find_players FALSE FALSE}");
        // Two always meet, however long the other takes to come home. A third may find the others' band
        // closed.
        const int patience = mMachines == 2 ? 180 : 40;
        for (int waited = 0; waited < patience && !IsInBand(); ++waited) Frames(60);
        if (mMachines == 2 && !IsInBand()) Fail("they don't meet");
    }

    // Robin leads the way through a story, and the others look for it.
    void ShareStory() {
        Script("{gamemode set_mode story_online}");
        mGame.GotoScreen("rovu_select_screen");
        mGame.UntilScreen("rovu_select_screen");
        Frames(20);
        if (mSelf != 0) return Tap(kPadSouth);
        Script("{with rovu_select_panel {rovu.lst set_selected 2}}"); // a band of its own
        for (int tries = 0; tries < 30 && TheNetSession->GetState() != NetSession::kInSession; ++tries) {
            Tap(kPadSouth);
            Frames(60);
        }
    }

    // ---- The others

    // For as long as it takes to load a song, to play it and to see what it has brought
    void UntilEverybody(const char* what, bool (*is)(const Evening::Place&, const Evening::Place&)) {
        constexpr int kPatience = 4 * 60 * 60;
        const Evening::Place& here = mEvening.mPlaces[mSelf];
        const auto isSo = [&](const Evening::Place& place) { return is(place, here); };
        for (int waited = 0; !std::all_of(mEvening.mPlaces, mEvening.mPlaces + mMachines, isSo); ++waited) {
            if (waited == kPatience || mEvening.mHasFailed) Fail(what);
            Frames(1);
        }
    }

    void BeginWithTheOthers(int stretch) {
        mEvening.mPlaces[mSelf].mStretch = 2 * stretch;
        UntilEverybody("the others never begin", [](const Evening::Place& other, const Evening::Place& here) {
            return other.mStretch >= here.mStretch;
        });
    }

    void AgreeWithTheOthers(int stretch) {
        mEvening.mPlaces[mSelf].mStretch = 2 * stretch + 1;
        UntilEverybody("they don't agree", [](const Evening::Place& other, const Evening::Place& here) {
            if (other.mStretch > here.mStretch) return true; // they have agreed, and gone on
            const bool isElsewhere = here.mBand < 2 || other.mBand < 2;
            return other.mStretch == here.mStretch && *other.mScreen &&
                   (isElsewhere || (other.mBand == here.mBand && !std::strcmp(other.mScreen, here.mScreen) &&
                                    !std::strcmp(other.mSong, here.mSong)));
        });
        Frames(30);
    }

    // As whoever reads what the screens say: back, and where that leads nowhere, on.
    void GoHome() {
        constexpr int kPatience = 60;
        const auto isAsked = [] { return TheRovuUI->GetEventDialog()->GetState() == UIPanel::kUp; };
        for (int tries = 0; mGame.Screen() != "start_screen" || isAsked(); ++tries) {
            if (tries == kPatience || mEvening.mHasFailed) Fail("no way home");
            if (isAsked())
                Answer();
            else if (const char* const panel = RowsOf(mGame.Screen()))
                ChooseToLeave(panel);
            else if (IsPlayed(mGame.Screen()))
                Tap(kPadStart);
            else
                Tap(tries % 4 == 3 ? kPadSouth : kPadEast);
            Frames(60);
        }
    }

    // Yes, or else what there is
    void Answer() {
        Tap(kPadUp);
        Tap(kPadSouth);
    }

    static const char* RowsOf(const std::string& screen) {
        if (screen == "pause_screen") return "pause_panel";
        if (screen == "results_screen") return "results_panel";
        return screen == "duel_results_screen" ? "duel_results_panel" : nullptr;
    }

    // The others may lead away from there at any time.
    void ChooseToLeave(const char* panel) {
        const char* const kRow = "{with %s {next.lst selected_sym}}";
        const auto isThere = [&] { return Script(MakeString("{%s is_up}", panel)).Int() != 0; };
        const auto leaves = [&] {
            return !std::strncmp(Script(MakeString(kRow, panel)).ForceSym().Str(), "leave", 5);
        };
        for (int row = 0; row < 4 && isThere() && !leaves(); ++row) Tap(kPadDown);
        if (isThere()) Tap(kPadSouth);
    }

    Evening& mEvening;
    const int mMachines, mSelf;
    std::mt19937 mRandom;
    const char* const mMode;
    const bool mInDuel = !std::strncmp(mMode, "h2h", 3); // on one part
    const PadKind mInstrument = mSelf == 1 && !mInDuel ? PadKind::Drums : PadKind::Guitar;
    Session mGame;
    int mFrame = 0;
    int mApart = 0;
    std::string mTold;
};

class Evenings : public testing::TestWithParam<unsigned> {};

std::vector<unsigned> ChosenSeeds() {
    const char* const range = std::getenv("FALWEN_HANDS");
    if (!range) return {5, 22, 135}; // a story, a duel, and a band of three
    unsigned first = 1, last = 1;
    std::sscanf(range, "%u-%u", &first, &last);
    std::vector<unsigned> seeds;
    for (unsigned seed = first; seed <= last; ++seed) seeds.push_back(seed);
    return seeds;
}

TEST_P(Evenings, OfRandomHandsKeepBandsTogetherAndLeadHome) {
    constexpr int kFramesInATurn = 4;
    const int machines = GetParam() % 3 ? 2 : 3;
    auto& evening = MakeShared<Evening>();
    std::vector<std::function<void()>> friends;
    for (int self = 0; self < machines; ++self)
        friends.push_back([&, self] { Friend(evening, machines, self, GetParam()).SpendTheEvening(); });
    EXPECT_TRUE(PlayInTurns(friends, kFramesInATurn));
}

INSTANTIATE_TEST_SUITE_P(Evenings, Evenings, testing::ValuesIn(ChosenSeeds()));

} // namespace
