// One of two machines says anything to the other, all through an evening: what nobody would say, in nobody's
// order, and damaged. The other one plays on.
//
//     FALWEN_LIES=1-20 build/test_flow --gtest_filter='Mischief*'     an evening for each seed
#include "meta/songselect/MetaPerformer.h"
#include "meta/songselect/SongSortMgr.h"
#include "net/GameMessages.h"
#include "net/LockStepMgr.h"
#include "net/MetaMessages.h"
#include "net/NetLink.h"
#include "net/NetSession.h"
#include "net/SessionMessages.h"
#include "net/SessionMgr.h"
#include "net/SyncGameStartPanel.h"
#include "net/SyncMessages.h"
#include "net/UISyncMessages.h"
#include "platform/Clock.h"
#include "tests/Script.h"
#include "tests/flow/Machines.h"
#include "tests/flow/Meeting.h"
#include "tests/flow/Session.h"
#include "ui/PanelDir.h"
#include "ui/UI.h"
#include "ui/UIScreen.h"

#include "core/MemStream.h"
#include "game/Game.h"
#include "game/Player.h"
#include "game/RovuUserMgr.h"

#include <gtest/gtest.h>

#include <cstdio>
#include <cstdlib>
#include <iterator>
#include <memory>
#include <random>

namespace {

class Liar {
public:
    Liar(unsigned seed, RovuUser& self, RovuUser& other) : mRandom(seed), mSelf(self), mOther(other) {}

    void Speak() {
        const std::string packet = Damaged(PacketOf(*Anything()));
        TheNetLink->Deliver(mOther.StationID(), packet.data(), int(packet.size()), kPacketReliable, false);
    }

private:
    using Message = std::unique_ptr<NetMessage>;

    int Any(int count) { return std::uniform_int_distribution(0, count - 1)(mRandom); }
    bool OneIn(int count) { return Any(count) == 0; }
    int AnyNumber() {
        constexpr int kOdd[] = {-1, 0, 1, 2, 3, 7, 100, 9999, 10000, 1 << 20, 0x7FFFFFFF, int(0x80000000)};
        return OneIn(3) ? int(mRandom()) : kOdd[Any(std::size(kOdd))];
    }
    Symbol AnyName() {
        constexpr const char* kNames[] = {"",     "guitar", "drum",     "vocals", "bass",
                                          "easy", "expert", "gaslight", "%s"};
        return kNames[Any(std::size(kNames))];
    }
    // Who has not chosen a part keeps the others waiting: that is no lie.
    RovuUser& Anybody() { return OneIn(4) || IsChoosing() ? mOther : mSelf; }
    static bool IsChoosing() {
        const UIScreen* const screen = TheUI->CurrentScreen();
        return screen && std::string_view(screen->Name()) == "part_screen";
    }

    template <class M> Message OfComponent() {
        UIPanel* const panel = TheUI->FocusPanel();
        std::vector<UIComponent*> components;
        if (panel && panel->LoadedDir())
            for (ObjDirItr<UIComponent> component(panel->LoadedDir(), true); component; ++component)
                components.push_back(component);
        if (components.empty()) return std::make_unique<TriggerBackSoundMsg>();
        UIComponent* const component = components[Any(int(components.size()))];
        if constexpr (std::is_same_v<M, ComponentSelectNetMsg>)
            return std::make_unique<M>(&Anybody(), component, OneIn(2));
        else
            return std::make_unique<M>(&Anybody(), component);
    }
    template <class M> Message Lock(std::unique_ptr<M> message) {
        message->SetLockInfo(&Anybody(), "ui_lock_step");
        return message;
    }
    Message Mirrored() {
        constexpr const char* kTags[] = {"gamecfg", "sessionsettings", "quickplay_performer",
                                         "story_performer"};
        const Synchronizable* const object = TheSyncStore.GetSyncObj(kTags[Any(std::size(kTags))]);
        if (!object) return std::make_unique<SyncAllMsg>();
        return std::make_unique<SyncObjMsg>(*object, OneIn(2) ? ~0u : mRandom());
    }
    Message Command() {
        const DataArrayPtr array(DataNode(Symbol("song_select_panel")),
                                 DataNode(Symbol(OneIn(2) ? "move_on_quickplay" : "move_back_quickplay")));
        return std::make_unique<DataArrayMsg>(array);
    }

    // Whom nobody saves for long enough ends the song, so for a while no failure is told.
    Message News() {
        constexpr int kFailure = 7;
        const int what = mNews++ % 30; // each of them soon, so also while the song loads
        const bool endsTheSong = what == kFailure && (!TheGame || TheGame->GetSongMs() < 30000);
        return std::make_unique<PlayerGameplayMsg>(endsTheSong ? &mOther : &Anybody(), what, AnyNumber(),
                                                   AnyNumber(), AnyNumber());
    }

    template <class M, class... A> static Message Make(A&&... arguments) {
        return std::make_unique<M>(std::forward<A>(arguments)...);
    }
    Message Anything() {
        if (OneIn(2)) return News();
        const UIScreen* const screen = TheUI->BottomScreen();
        const std::function<Message()> kinds[] = {
            [&] { return Make<PlayerStatsMsg>(&Anybody(), AnyNumber(), Stats()); },
            [&] { return Make<UpdateUserDataMsg>(&Anybody(), OneIn(2) ? ~0u : mRandom()); },
            [&] { return Make<AddUserRequestMsg>(&Anybody()); },
            [&] { return Make<SetUserTrackTypeMsg>(&Anybody(), AnyName()); },
            [&] { return Make<SetUserDifficultyMsg>(&Anybody(), AnyName()); },
            [&] { return Make<ReassignUserTrackTypeMsg>(&Anybody(), AnyNumber()); },
            [&] { return Make<H2HSetTrackTypesMsg>(); },
            [&] { return Make<SetUpMicsMsg>(OneIn(2), OneIn(2), OneIn(2)); },
            [&] { return Make<LocalSongsMsg>(std::vector{mSelf.GetUserGuid()}, std::vector{AnyName()}); },
            [&] { return Make<SharedSongsMsg>(std::vector{AnyName()}); },
            [&] { return Make<SyncSortMsg>(); },
            [&] { return Make<SyncSetlistModeMsg>(); },
            [&] { return Make<StartGameReadyMsg>(std::vector<RovuUser*>{&mSelf}); },
            [&] { return Make<StartGameOnTimeMsg>(mRandom()); },
            [&] { return Make<RestartGameMsg>(); },
            [&] { return Make<EndGameMsg>(AnyNumber(), OneIn(2)); },
            [&] { return Make<FinishedArbitrationMsg>(mSelf.StationID()); },
            [&] { return Make<EndLockMsg>("ui_lock_step"); },
            [&] { return Lock(std::make_unique<BasicStartLockMsg>()); },
            [&] { return Lock(std::make_unique<NetGotoScreenMsg>(screen, OneIn(2), OneIn(2))); },
            [&] { return Lock(std::make_unique<NetPushScreenMsg>(screen)); },
            [&] { return Lock(std::make_unique<NetPopScreenMsg>(screen)); },
            [&] { return OfComponent<ComponentFocusNetMsg>(); },
            [&] { return OfComponent<ComponentSelectNetMsg>(); },
            [&] { return OfComponent<ComponentScrollNetMsg>(); },
            [&] { return Mirrored(); },
            [&] { return Command(); },
        };
        return kinds[Any(std::size(kinds))]();
    }

    static std::string PacketOf(const NetMessage& message) {
        MemStream stream;
        stream << message.ByteCode();
        message.Save(stream);
        return {stream.Buffer(), size_t(stream.Size())};
    }

    // It stays the same kind of message, and mostly from the same speaker.
    std::string Damaged(std::string packet) {
        constexpr int kContent = 22; // behind the message's code, the speaker, and what the news is about
        const int size = int(packet.size());
        if (size <= kContent || OneIn(2)) return packet;
        const bool isSpeaker = OneIn(8);
        for (int damage = 1 + Any(4); damage > 0; --damage) {
            const int place = isSpeaker ? 1 + Any(kContent - 2) : kContent + Any(size - kContent);
            packet[place] = char(OneIn(2) ? mRandom() : AnyNumber());
        }
        if (OneIn(8)) packet.resize(1 + Any(size));
        return packet;
    }

    std::mt19937 mRandom;
    int mNews = 0;
    RovuUser &mSelf, &mOther;
};

// Four times a frame, as long as somebody listens.
void LieFromNowOn(unsigned seed) {
    static std::optional<Liar> liar;
    const std::vector<RovuUser*> users = TheRovuUserMgr->GetRovuUsersInSession();
    const bool isFirst = users[0]->IsLocal();
    liar.emplace(seed, *users[!isFirst], *users[isFirst]);
    ClockAddFrameCallback([] {
        for (int message = 0; message < 4 && TheNetSession && TheNetSession->NumUsers() > 1; ++message)
            liar->Speak();
    });
}

// The liar's own lies may hurry it past the list of songs.
void ComeAlong(Session& game) {
    game.Until("the parts", [&] {
        if (game.Screen() == "song_select_screen" && ChoosesHere()) {
            Script("{with song_select_panel {song.lst set_selected_simulate_scroll gaslight}}");
            game.Tap(0, kPadSouth);
            game.Frames(90);
        }
        return game.Screen() == "part_screen";
    });
    TakeParts(game);
}

// The liar is a guest. Its leader gets through the song that it chose, and keeps the band.
void PlayWithALiar(unsigned seed) {
    const auto play = [&](bool leads) {
        Session game({.mAddress = AddressOf(leads ? 2 : 3)});
        game.mExpectsNotices = true;
        Meet(game, leads);
        if (!leads) LieFromNowOn(seed);
        leads ? StartSong(game) : ComeAlong(game);
        EXPECT_EQ(MetaPerformer::Current()->Song(), "gaslight");
        game.UntilScreen("results_screen");
        game.Frames(300);
        EXPECT_EQ(TheNetSession->NumUsers(), 2);
        if (leads) LeadOn(game);
    };
    EXPECT_TRUE(PlayInTurns({[&] { play(true); }, [&] { play(false); }}));
}

// The liar leads, and so may do much. Its guest finds the way home.
void FollowALiar(unsigned seed) {
    const auto play = [&](bool leads) {
        Session game({.mAddress = AddressOf(leads ? 2 : 3)});
        game.mExpectsNotices = true;
        Meet(game, leads);
        if (leads) {
            LieFromNowOn(seed);
            for (int second = 0; second < 60; ++second) {
                game.Tap(0, kPadSouth);
                game.Frames(60);
            }
            return;
        }
        game.Frames(60 * 60);
        for (int tries = 0; game.Screen() != "start_screen"; ++tries) {
            ASSERT_LT(tries, 100) << "no way home from " << game.Screen();
            for (const JoypadButton button : {kPadEast, kPadEast, kPadSouth}) { // more back than on
                game.Tap(0, button);
                game.Frames(60);
            }
        }
    };
    EXPECT_TRUE(PlayInTurns({[&] { play(true); }, [&] { play(false); }}));
}

// The guest hears of no lock and so never says that it is ready; otherwise its line is fine.
void WaitForASilentGuest() {
    const auto play = [](bool leads) {
        Session game({.mAddress = AddressOf(leads ? 2 : 3)});
        game.mExpectsNotices = true;
        Meet(game, leads);
        if (!leads) {
            ObjectDir::sMainDir->Find<LockStepMgr>("ui_lock_step")->SetName("deaf", ObjectDir::sMainDir);
            game.Until("the leader's verdict", [] { return TheNetSession->NumUsers() < 2; });
            return;
        }
        LeadOn(game);
        game.UntilScreen("song_select_screen");
        EXPECT_EQ(TheNetSession->NumUsers(), 1);
    };
    EXPECT_TRUE(PlayInTurns({[&] { play(true); }, [&] { play(false); }}));
}

void ForEachSeed(void (*play)(unsigned seed)) {
    unsigned first = 1, last = 1;
    if (const char* const range = std::getenv("FALWEN_LIES")) std::sscanf(range, "%u-%u", &first, &last);
    for (unsigned seed = first; seed <= last; ++seed) {
        std::printf("Seed %u\n", seed);
        std::fflush(stdout);
        play(seed);
    }
}

} // namespace

TEST(Mischief, OfAGuestChangesNothingForItsLeader) { ForEachSeed(PlayWithALiar); }
TEST(Mischief, OfALeaderEndsNoGuestsGame) { ForEachSeed(FollowALiar); }
TEST(Mischief, OfAGuestWhoNeverAnswersEndsWithinAMinute) { WaitForASilentGuest(); }
