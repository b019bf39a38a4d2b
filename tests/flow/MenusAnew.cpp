// A screen that is entered again shows and asks the same as the first time, wherever the players have been.
#include "tests/flow/MenuVisit.h"
#include "tests/flow/Survey.h"

#include "core/Rand.h"

#include <map>
#include <ranges>

namespace {

// From the main menu: each word is a row that is chosen, "+" takes what is selected, and with "friend" the
// second player does.
const std::vector<std::vector<std::string>> kWays = {
    {"begin", "+", "friend", "+", "+", "+", "friend", "friend"},
    {"story", "+", "+", "+", "+", "+", "+"},
    {"duel", "play_it_all", "+", "friend", "+", "+", "+", "friend"},
    {"duel", "take_turns", "+", "friend", "+", "+", "+", "friend"},
    {"training", "lessons", "+", "+"},
    {"training", "practice", "+", "+", "+", "+"},
    {"training", "drum_trainer"},
    {"training", "freestyle"},
    {"training", "calibration", "+"},
    {"accomplishments", "+"},
    {"leaderboards"},
    {"options", "audio_screen"},
    {"options", "gameplay_screen"},
    {"options", "data_screen"},
    {"online"},
    {"credits"},
};

class MenusAnew : public testing::Test {
protected:
    void SetUp() override {
        mVisit.Plug(PadKind::Guitar, PadSource::Instrument);
        mVisit.Plug(PadKind::Guitar, PadSource::Instrument);
    }

    void Rest() {
        for (int frame = 0; frame < 90; ++frame) {
            SeedRand(frame);
            mVisit.Frames();
        }
    }

    void Take(const std::string& choice) {
        if (choice != "+" && choice != "friend")
            Script("{with {ui focus_panel} {next.lst set_selected " + choice + "}}");
        mVisit.Frames(2);
        mVisit.Tap(choice == "friend" ? 1 : 0, kConfirm);
        Rest();
    }

    void GoHome() {
        for (int tries = 0; tries < 24 && mVisit.Screen() != "start_screen"; ++tries) {
            mVisit.Tap(tries % 2, kCancel);
            mVisit.Frames(60);
        }
        if (mVisit.Screen() != "start_screen") { // somebody holds the band there
            Script("{ui goto_screen start_screen}");
            mVisit.UntilScreen("start_screen");
        }
        Script("{start_panel list_ways}");
    }

    template <class Look> void Go(const std::vector<std::string>& way, Look look) {
        GoHome();
        std::string name;
        for (const std::string& choice : way) {
            Take(choice);
            name += " " + choice;
            look(name);
        }
    }

    void Watch() {
        for (const auto& way : kWays)
            Go(way, [&](const std::string& name) {
                if (!mFirst.contains(name)) mFirst[name] = {mVisit.Screen(), {Survey::Take()}};
            });
    }

    void ExpectAsNew(const std::string& when) {
        for (const auto& way : kWays | std::views::reverse)
            Go(way, [&](const std::string& name) {
                const auto& [screen, surveys] = mFirst[name];
                if (mVisit.Screen() != screen) {
                    ADD_FAILURE() << when << ", " << name << " leads to " << mVisit.Screen()
                                  << ", the first time to " << screen;
                    return;
                }
                mComparison.ExpectAsNew(surveys, when + ", at" + name);
            });
    }

    void PlaySongs() {
        GoHome();
        for (const char* const mode : {"qp_coop", "h2h_turns_local"}) {
            mVisit.Play("gaslight", {{"guitar"}, {"guitar"}}, mode);
            mVisit.UntilSongMs(3000);
            LeaveSong(mVisit);
        }
    }

    MenuVisit mVisit;

private:
    std::map<std::string, std::pair<std::string, std::vector<Survey>>> mFirst;
    Comparison mComparison;
};

TEST_F(MenusAnew, AreTheSameOnEachVisit) {
    Go({"story", "+", "+", "+", "+", "+", "+"},
       [](const std::string&) {}); // now there is a band, whose first film has been seen
    Watch();
    ExpectAsNew("backwards");
    PlaySongs();
    ExpectAsNew("after songs");
}

} // namespace
