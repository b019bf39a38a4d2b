// The lessons as somebody takes them who has never played.
#include "game/Game.h"
#include "game/Player.h"
#include "game/SongDB.h"
#include "meta/training/TutorialPanel.h"
#include "platform/PadSources.h"
#include "tests/flow/Session.h"

#include <gtest/gtest.h>

#include <set>

namespace {

// Somebody who plays every note of the first player's part, on time.
class Hands {
public:
    explicit Hands(std::vector<JoypadButton> lanes) : mLanes(std::move(lanes)) {}

    void Frame() {
        Strum(false);
        const float now = TheGame->GetSongMs();
        const int track = TheGame->GetActivePlayer(0)->GetTrackNum();
        const GameGemList& gems = TheSongDB->GetGemList(track);
        if (now < mLast) mNext = 0; // the song has jumped back
        mLast = now;
        while (mNext < gems.NumGems() && gems.GetGem(mNext).mMs < now - 30) ++mNext;
        if (mNext < gems.NumGems() && gems.GetGem(mNext).mMs <= now + 10) {
            const GameGem& gem = gems.GetGem(mNext++);
            Hold(gem.mSlots);
            Strum(true);
            mHeldUntil = gem.mMs + (gem.mIgnoreDuration ? 60 : gem.mDurationMs);
        } else if (now > mHeldUntil) {
            Hold(0);
        }
    }
    void Hold(int lanes) {
        for (size_t lane = 0; lane < mLanes.size(); ++lane) Set(mLanes[lane], lanes >> lane & 1);
    }
    void Strum(bool down) { Set(kPadUp, down); }

private:
    // Each change is an event of its own, and the game takes only so many in a frame.
    void Set(JoypadButton button, bool down) {
        if (down == mDown.contains(button)) return;
        PadsSetButton(0, button, down);
        down ? void(mDown.insert(button)) : void(mDown.erase(button));
    }

    std::set<JoypadButton> mDown;
    const std::vector<JoypadButton> mLanes;
    int mNext = 0;
    float mLast = 0, mHeldUntil = 0;
};

class Lessons : public testing::Test {
protected:
    void Begin(const char* instrument, int level = 0) {
        StartKeyboardPads();
        mSession.Frames(2);
        mSession.StartBand({{instrument, kDifficultyEasy, false}});
        mSession.GotoScreen("lesson_screen");
        mSession.UntilScreen("lesson_screen");
        mSession.TakePicture("lesson_list");
        for (int i = 0; i < level; ++i) mSession.Tap(0, kPadDown);
        mSession.Tap(0, kPadSouth);
        mSession.UntilScreen("tutorial_screen");
    }
    std::string State() const {
        return TheTutorialPanel ? TutorialPanel::GetTutorialStateString(TheTutorialPanel->GetTutorialState()) : "";
    }

    static bool Ask(const char* question) { return TheTutorialPanel->Handle(Message(question), false).Int() == 1; }

    Session mSession;
};

TEST_F(Lessons, Look) {
    const char* const level = std::getenv("LEVEL");
    const std::string what = std::getenv("WHAT");
    Begin(what.c_str(), level ? std::atoi(level) : 0);
    Hands hands(what == "drum" ? std::vector<JoypadButton>{kPadL1, kPadEast, kPadNorth, kPadWest, kPadSouth} : std::vector<JoypadButton>{kPadSouth, kPadEast, kPadNorth, kPadWest, kPadL1});
    std::string last;
    int next = 0;
    for (int frame = 0; frame < 60 * 250 && mSession.Screen() != "save_screen"; ++frame) {
        const std::string state = State();
        if (state == "challenge") {
            if (Ask("is_tuning")) {
                hands.Hold(1 << frame / 60 % 5);
                hands.Strum(frame % 20 < 10);
            } else if (Ask("is_hopo_training")) {
                const int at = frame % 60;
                hands.Hold(at < 12 ? 1 : at < 24 ? 3 : at < 36 ? 7 : 0);
                hands.Strum(at > 3 && at < 10);
            } else if (what == "drum" && TheTutorialPanel->Property("touched")->Array()->Size() < 5 && TheGame->IsPaused()) {
                hands.Hold(frame % 20 < 10 ? 1 << frame / 20 % 5 : 0);
            } else if (what != "vocals") {
                hands.Frame();
                if (what != "drum" && TheGame->GetActivePlayer(0)->GetEnergy() > 0.49f) PadsSetButton(0, kPadSelect, frame % 20 < 10);
            }
        }
        mSession.Frames();
        if (state != last || frame % 180 == 0) {
            mSession.TakePicture("p_" + std::to_string(100 + next++) + "_" + state);
            printf("%d %s %s %.0f\n", frame, state.c_str(), mSession.Screen().c_str(), TheGame ? TheGame->GetSongMs() : 0);
        }
        last = state;
    }
}

} // namespace
