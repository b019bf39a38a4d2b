// Bands on screen, from the intro to the results.
#include "tests/flow/Session.h"

#include "core/Dir.h"
#include "game/Game.h"
#include "game/Player.h"
#include "synth/Faders.h"

#include <gtest/gtest.h>

TEST(Band, PlaysASongToItsResults) {
    Session session;
    session.Play("gaslight", {{"guitar"}, {"drum"}, {"bass"}, {"vocals"}});
    for (const int second : {10, 30, 50}) {
        session.UntilSongMs(1000.f * second);
        session.TakePicture("band_" + std::to_string(second));
    }
    session.UntilScreen("results_screen");
    session.Frames(240);
    session.TakePicture("band_results");
    ASSERT_EQ(TheGame->NumActivePlayers(), 4);
    for (const Player* player : TheGame->GetActivePlayers()) EXPECT_GT(player->GetNotesHitFraction(), 0.99f);
}

TEST(Band, HasTheAudienceSingAlongForAsLongAsItPlaysWell) {
    constexpr float kChorusMs = 33000, kSilent = -96;
    Session session;
    session.Play("gaslight", {{"guitar"}, {"bass"}, {"drum"}});
    const Fader& audience = *ObjectDir::sMainDir->Find<Fader>("CrowdFader");
    EXPECT_EQ(audience.GetVal(), kSilent);
    session.UntilSongMs(kChorusMs);
    EXPECT_EQ(audience.GetVal(), 0);
    for (Player* player : TheGame->GetActivePlayers()) player->SetAutoplay(false);
    session.Until("silence", [&] { return audience.GetVal() == kSilent; });
}
