// Four players who press anything: on the keyboard, on controllers and instruments that they plug and pull,
// while they look into other windows and sing. From each branch of the main menu there must be a way home
// after it, and what was saved must be there.
//
//     FALWEN_HANDS=1-300 build/test_flow --gtest_filter='Seeds/*'     a thousand presses for each seed
#include "tests/flow/Keys.h"
#include "tests/flow/MenuVisit.h"

#include "core/DataFunc.h"
#include "core/Debug.h"
#include "core/MemStream.h"
#include "core/Slip.h"
#include "game/SongMgr.h"
#include "meta/profile/MemcardMgr.h"
#include "meta/profile/ProfileMgr.h"
#include "meta/story/StoryProgress.h"
#include "platform/NAND.h"
#include "system/PlatformMgr.h"
#include "ui/UI.h"

#include <climits>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <fstream>
#include <iterator>
#include <random>

namespace {

constexpr const char* kBranches[] = {"begin",        "story",           "duel",    "training", "online",
                                     "leaderboards", "accomplishments", "options", "credits"};

constexpr SDL_Scancode kKeys[] = {
    SDL_SCANCODE_RETURN,    SDL_SCANCODE_RETURN, SDL_SCANCODE_RETURN,   SDL_SCANCODE_ESCAPE,
    SDL_SCANCODE_BACKSPACE, SDL_SCANCODE_UP,     SDL_SCANCODE_DOWN,     SDL_SCANCODE_DOWN,
    SDL_SCANCODE_LEFT,      SDL_SCANCODE_RIGHT,  SDL_SCANCODE_1,        SDL_SCANCODE_2,
    SDL_SCANCODE_3,         SDL_SCANCODE_4,      SDL_SCANCODE_5,        SDL_SCANCODE_TAB,
    SDL_SCANCODE_SPACE,     SDL_SCANCODE_D,      SDL_SCANCODE_F,        SDL_SCANCODE_RSHIFT,
    SDL_SCANCODE_Z,         SDL_SCANCODE_X,      SDL_SCANCODE_N,        SDL_SCANCODE_M,
    SDL_SCANCODE_COMMA,     SDL_SCANCODE_Q,      SDL_SCANCODE_W,        SDL_SCANCODE_Y,
    SDL_SCANCODE_U,         SDL_SCANCODE_O,      SDL_SCANCODE_KP_1,     SDL_SCANCODE_KP_2,
    SDL_SCANCODE_KP_7,      SDL_SCANCODE_KP_4,   SDL_SCANCODE_KP_ENTER, SDL_SCANCODE_F2,
    SDL_SCANCODE_F3,        SDL_SCANCODE_F4,
};

constexpr JoypadButton kButtons[] = {kPadSouth,  kPadSouth, kPadSouth, kPadSouth, kPadEast,  kPadNorth,
                                     kPadWest,   kPadL1,    kPadR1,    kPadL2,    kPadR2,    kPadUp,
                                     kPadDown,   kPadDown,  kPadLeft,  kPadRight, kPadStart, kPadStart,
                                     kPadSelect, kPadL3,    kPadR3};

// Who leaves the program has ended the visit, so the ways out lead back to the main menu, and whatever else
// ends it is a failure that must be seen.
DataNode LeaveNot(DataArray*) {
    if (TheUI->CurrentScreen() && !TheUI->InTransition()) Script("{ui goto_screen start_screen}");
    return 0;
}
bool sVisiting;
void RefuseToEnd() {
    if (!sVisiting) return;
    std::puts("The program ended in the midst of the visit");
    std::fflush(stdout);
    std::_Exit(EXIT_FAILURE);
}

class Hands {
public:
    Hands(MenuVisit& visit, unsigned seed) : mVisit(visit), mRandom(seed) {}

    void PressAnything(int presses) {
        for (int press = 0; press < presses; ++press) {
            TellScreen(press);
            Press();
            // Mostly in haste; now and then until a screen or a song has come.
            const int wait = OneIn(40) ? Any(600) : OneIn(8) ? Any(60) : Any(6);
            mVisit.Frames(wait);
            if (OneIn(10)) mVisit.DrawnFrames(2);
        }
        LetGo();
    }

    // Whoever plays, or else anybody, wants to leave: goes back, or tries what the screen offers.
    void GoHome() {
        constexpr int kPatience = 1500; // whoever chooses another lesson all the time needs it
        Plug();
        for (int tries = 0; mVisit.Screen() != "start_screen"; ++tries) {
            if (tries == kPatience) {
                mVisit.TakePicture("no_way_home");
                FAIL() << "no way home from " << mVisit.Screen();
            }
            const int pad = SomePad();
            if (Script("{event_dialog_panel is_up}").Int()) { // asks whether to leave, or the like
                mVisit.Taps(pad, {kPadUp, kPadSouth});
                mVisit.Frames(75);
                continue;
            }
            const bool wantsBack = OneIn(3);
            if (!wantsBack)
                for (int row = Any(4); row > 0; --row) mVisit.Tap(pad, kPadDown);
            mVisit.Tap(pad, wantsBack ? kPadEast : OneIn(2) ? kPadStart : kPadSouth);
            mVisit.Frames(75);
        }
        EXPECT_EQ(Script("{ui pushed_screens}").Int(), 0) << "something lies beneath the menus";
    }

private:
    // For whoever looks into a failure, a crash included.
    void TellScreen(int press) {
        const std::string screen = mVisit.Screen();
        if (screen.empty() || screen == mTold) return;
        std::printf("press %d: %s\n", press, screen.c_str());
        std::fflush(stdout);
        mTold = screen;
    }

    int Any(int count) { return std::uniform_int_distribution(0, count - 1)(mRandom); }
    bool OneIn(int count) { return Any(count) == 0; }

    // Not everybody's presses count everywhere.
    int SomePad() {
        std::vector<int> pads, players;
        for (int pad = 0; pad < kNumPads; ++pad) {
            if (PadsKind(pad) == PadKind::None) continue;
            pads.push_back(pad);
            const LocalRovuUser* const user =
                TheRovuUserMgr->GetLocalRovuUser(TheUserMgr->GetLocalUserFromPadNum(pad));
            if (user && user->IsParticipating()) players.push_back(pad);
        }
        const std::vector<int>& from = players.empty() || OneIn(3) ? pads : players;
        return from[Any(int(from.size()))];
    }

    void Press() {
        if (OneIn(150)) return SeeSystemMenu();
        if (OneIn(80)) return Plug();
        if (OneIn(80)) return Pull();
        if (OneIn(100)) return LookAway();
        if (OneIn(30)) return TypeText(OneIn(2) ? "Ada" : "%s <alt>\xC3\xB6");
        if (OneIn(30)) return PressKey(OneIn(2) ? SDLK_RETURN : SDLK_BACKSPACE);
        if (OneIn(20)) return PadsSetAxis(Any(kNumPads), JoypadAxis(Any(kPadNumAxes)), Any(21) / 10.f - 1);
        OneIn(2) ? ToggleKey(mEager && OneIn(2) ? kEnter : kKeys[Any(std::size(kKeys))]) : PressButton();
    }

    void ToggleKey(SDL_Scancode key) {
        SetKey(key, true);
        mVisit.Frames(1 + Any(4));
        SetKey(key, false);
    }

    void PressButton() {
        if (mDevices.empty()) return Plug();
        const int pad = mDevices[Any(int(mDevices.size()))];
        const JoypadButton button = mEager && OneIn(2) ? kPadSouth : kButtons[Any(std::size(kButtons))];
        const bool held = PadsHeld(pad) >> button & 1;
        if (!held) PadsSetButton(pad, button, true);
        mVisit.Frames(1 + Any(4));
        if (held || !OneIn(10)) PadsSetButton(pad, button, false); // some keep it held for a while
    }

    void Plug() {
        constexpr std::pair<PadKind, PadSource> kDevices[] = {{PadKind::Guitar, PadSource::Controller},
                                                              {PadKind::Guitar, PadSource::Instrument},
                                                              {PadKind::Drums, PadSource::Instrument}};
        const auto [kind, source] = kDevices[Any(std::size(kDevices))];
        const int pad = PadsConnect(kind, source);
        if (pad != kNoPad) mDevices.push_back(pad);
    }

    void Pull() {
        if (mDevices.empty()) return;
        const auto device = mDevices.begin() + Any(int(mDevices.size()));
        PadsDisconnect(*device);
        mDevices.erase(device);
    }

    void SeeSystemMenu() {
        do { // opens it, where it may, and closes it
            PadsPressHome();
            mVisit.DrawnFrames(1 + Any(30));
        } while (ThePlatformMgr.IsHomeMenuShown());
    }

    static void LookAway() {
        SDL_Event event = {};
        event.type = SDL_WINDOWEVENT;
        event.window.event = SDL_WINDOWEVENT_FOCUS_LOST;
        SDL_PushEvent(&event);
    }

    void LetGo() {
        for (const int pad : mDevices)
            for (int button = 0; button < kPadNumButtons; ++button)
                PadsSetButton(pad, JoypadButton(button), false);
    }

    MenuVisit& mVisit;
    std::mt19937 mRandom;
    const bool mEager = OneIn(2); // to get on, into a song
    std::vector<int> mDevices;
    std::string mTold;
};

class Seeds : public testing::TestWithParam<unsigned> {};

std::vector<unsigned> ChosenSeeds() {
    unsigned first = 1, last = std::size(kBranches);
    if (const char* const range = std::getenv("FALWEN_HANDS")) std::sscanf(range, "%u-%u", &first, &last);
    std::vector<unsigned> seeds;
    for (unsigned seed = first; seed <= last; ++seed) seeds.push_back(seed);
    return seeds;
}

void KeepPlaying(MenuVisit& visit) {
    DataRegisterFunc("exit", LeaveNot);
    TheDebug.AddExitCallback(RefuseToEnd);
    sVisiting = true;
    visit.UseKeyboard();
}

void TakeBranch(MenuVisit& visit, unsigned seed) {
    Script(std::string("{with start_panel {next.lst set_selected ") + kBranches[seed % std::size(kBranches)] +
           "}}");
    visit.Tap(0, kConfirm);
}

TEST_P(Seeds, OfRandomHandsLeadHomeAndKeepTheSave) {
    constexpr int kPresses = 1000;
    const TempFolder folder;
    MenuVisit visit({.mMicrophones = SilentMicrophone(folder)});
    KeepPlaying(visit);
    TakeBranch(visit, GetParam());
    Hands hands(visit, GetParam());
    hands.PressAnything(kPresses);
    hands.GoHome();
    sVisiting = false;
    if (HasFatalFailure()) return;

    // As the next start finds it
    TheProfileMgr.Terminate();
    TheProfileMgr.Init();
    Script("{use_save_screen 3}");
    visit.Frames(120);
    if (visit.Screen() == "save_screen") { // some options are not kept, where these hands turned saving off
        EXPECT_EQ(Script("{with save_panel {title.lbl get text_token}}").Sym(), "load_unsaved");
        visit.Tap(0, kConfirm);
        visit.Frames(120);
    }
    EXPECT_EQ(visit.Screen(), "start_screen");
}

INSTANTIATE_TEST_SUITE_P(Hands, Seeds, testing::ValuesIn(ChosenSeeds()));

// What the save file says behind its cipher, of a band that has been about.
std::string SavedRecords() {
    Profile& profile = *TheProfileMgr.GetProfile();
    for (const char* song : {"gaslight", "lanterns"})
        profile.UpdateScore(TheSongMgr->GetSongIDFromShortName(song), kScoreGuitar, kDifficultyEasy, 41000, 4,
                            1, false);
    profile.AddNewProgress(std::make_unique<StoryProgress>(), 0);
    profile.SetLessonComplete("guitar_frets");
    profile.SetBeatComplete("backbeat", 2);
    MemStream stream(kLittleEndian);
    TheProfileMgr.SaveGlobalOptions(stream);
    stream << profile;
    TheSongMgr->SaveCachedSongInfo(stream);
    return {stream.Buffer(), std::size_t(stream.Size())};
}

// Other numbers where some stand, which are counts, choices and scores, and anything anywhere.
void Damage(std::string& records, std::mt19937& random) {
    const auto any = [&](std::size_t count) {
        return std::uniform_int_distribution<std::size_t>(0, count - 1)(random);
    };
    constexpr int kNumbers[] = {-1, INT_MAX, INT_MIN, 5, 7, 200, 1000, 1 << 16, 1 << 24, 0x7FC00000};
    for (std::size_t damage = 1 + any(10); damage > 0; --damage) {
        std::size_t place = any(records.size() - 4);
        if (any(4) != 0)
            while (place > 0 && records[place] == 0) --place;
        const int number = kNumbers[any(std::size(kNumbers))];
        if (any(4) != 0)
            std::memcpy(&records[place], &number, sizeof(number));
        else
            records[place] = static_cast<char>(any(256));
    }
}

void WriteSave(const std::string& records) {
    MemStream stream(kLittleEndian);
    stream << FixedSizeSaveable::kVersion;
    stream.EnableWriteEncryption();
    stream.Write(records.data(), int(records.size()));
    std::string file(stream.Buffer(), stream.Size());
    file.resize(MemcardMgr::kFileSize);
    std::ofstream(NANDFolder() + "/v6game.dat", std::ios::binary) << file;
}

//     FALWEN_HANDS=1-300 build/test_flow --gtest_filter='DamagedSaves*'     a hundred presses with each
TEST(DamagedSaves, AreRefusedOrPlayedOnWith) {
    constexpr int kPresses = 100;
    MenuVisit visit;
    visit.mExpectsNotices = true;
    SetSlipListener(nullptr); // names that are not on the disc find nothing
    KeepPlaying(visit);
    const std::string sound = SavedRecords();
    for (const unsigned seed : ChosenSeeds()) {
        SCOPED_TRACE(seed);
        std::mt19937 random(seed);
        std::string records = sound;
        Damage(records, random);
        WriteSave(records);
        Script("{use_save_screen 3}");
        visit.Frames(60);
        // Where the last hands turned saving off, it is asked first.
        if (Script("{save_screen can_back_out}").Int()) {
            Script("{save_screen answer TRUE}");
            visit.Frames(60);
        }
        std::printf("Seed %u: %s\n", seed, visit.Screen() == "save_screen" ? "refused" : "read");
        for (int answer = 0; answer < 5 && visit.Screen() != "start_screen"; ++answer) {
            visit.Tap(0, kConfirm);
            visit.Frames(60);
        }
        ASSERT_EQ(visit.Screen(), "start_screen");
        TakeBranch(visit, seed);
        Hands hands(visit, seed);
        hands.PressAnything(kPresses);
        hands.GoHome();
        if (HasFatalFailure()) break;
    }
    sVisiting = false;
}

} // namespace
