// From the host's keys and controllers to the judged note.
#include "game/Game.h"
#include "game/Player.h"
#include "game/SongDB.h"
#include "platform/PadSources.h"
#include "tests/flow/Session.h"

#include <gtest/gtest.h>

namespace {

// Plays the first gems as they come; answers how many were hit in the frame of their press.
int PlayGems(Session& session, int count, const std::vector<JoypadButton>& lanes) {
    const Player& player = *TheGame->GetActivePlayer(0);
    int hitAtOnce = 0;
    for (int i = 0; i < count;) {
        const float ms = TheSongDB->GetGem(player.GetTrackNum(), i).mMs;
        session.UntilSongMs(ms - 10);
        unsigned slots = 0;
        for (; TheSongDB->GetGem(player.GetTrackNum(), i).mMs == ms; ++i)
            slots |= TheSongDB->GetGem(player.GetTrackNum(), i).mSlots;
        const int before = player.GetTotalHits();
        for (const bool down : {true, false}) {
            for (size_t lane = 0; lane < lanes.size(); ++lane)
                if (slots >> lane & 1) PadsSetButton(0, lanes[lane], down);
            session.Frames();
            if (down) hitAtOnce += player.GetTotalHits() - before;
        }
    }
    return hitAtOnce;
}

void ExpectAGamepadPlays(const char* part, const std::vector<JoypadButton>& lanes) {
    constexpr int kGems = 60;
    Session session;
    ASSERT_EQ(PadsConnect(PadKind::Guitar, PadSource::Controller), 0);
    session.Play("gaslight", {{.mPart = part, .mAutoplay = false}});
    const int hit = PlayGems(session, kGems, lanes);
    EXPECT_GE(hit, kGems);
    EXPECT_EQ(TheGame->GetActivePlayer(0)->GetCurrentStreak(), hit);
    session.TakePicture(std::string("gamepad_") + part);
}

TEST(Gamepad, PlaysGuitarWithoutStrumming) {
    ExpectAGamepadPlays("guitar", {kPadL2, kPadL1, kPadR1, kPadR2, kPadSouth});
}

TEST(Gamepad, PlaysDrums) { ExpectAGamepadPlays("drum", {kPadSouth, kPadL2, kPadL1, kPadR1, kPadR2}); }

} // namespace
