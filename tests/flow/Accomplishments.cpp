// What players earn: the list when all is new, after a song, and at the end of it all.
#include "tests/flow/MenuVisit.h"

#include "core/File.h"
#include "core/Locale.h"
#include "core/MakeString.h"
#include "game/SongMgr.h"
#include "meta/profile/ProfileMgr.h"
#include "meta/story/AccomplishmentManager.h"
#include "meta/story/SetlistStatKeeper.h"

namespace {

class Deeds : public MenuVisit {
public:
    explicit Deeds(const Machine& machine = {}) : MenuVisit(machine) {
        Plug(PadKind::Guitar, PadSource::Instrument);
    }

    void Open(const std::string& picture) {
        UntilScreen("start_screen");
        Script("{with start_panel {next.lst set_selected_simulate_scroll accomplishments}}");
        Frames(15);
        Tap(0, kConfirm);
        UntilScreen("accomplishments_screen");
        Look(picture);
    }
    void Select(const std::string& accomplishment, const std::string& picture) {
        Script("{with accomplishments_panel {accomplishments.lst set_selected_simulate_scroll " +
               accomplishment + "}}");
        Frames(60);
        EXPECT_EQ(Script("{accomplishments_panel selected_name}").Sym(), accomplishment.c_str());
        Look(picture);
    }
    void Leave() {
        Tap(0, kCancel);
        UntilScreen("start_screen");
    }
    void Look(const std::string& name) {
        DrawnFrames(15); // what moves as it is drawn comes to rest
        TakePicture(name);
    }
};

bool HasPicture(Symbol icon) {
    return FileGetStat(MakeString("ui/accomplishments/accomplishment_art/gen/%s_keep.png_wii", icon),
                       nullptr) >= 0;
}

void ShowThem(bool widescreen) {
    Deeds deeds({.mWidescreen = widescreen});
    Profile& profile = *TheProfileMgr.GetProfile();
    const auto all = std::to_string(TheAccomplishmentMgr.GetAccomplishments().size());
    deeds.Open("accomplishments_new");
    EXPECT_EQ(Shown("accomplishments_panel", {"progress.lbl"}), "0 of " + all);
    deeds.Select("acc_careers", "accomplishments_careers");

    PadsDisconnect(0);
    deeds.Frames(30);
    deeds.Plug(PadKind::Guitar, PadSource::Instrument);
    EXPECT_EQ(deeds.Screen(), "accomplishments_screen") << "whose controller is lost has not left";

    // More lessons than there is room for: confirm leads to them, and back leads out again.
    deeds.Select("acc_lessons", "accomplishments_lessons");
    const auto isAmongEntries = [] {
        return Script("{accomplishments_panel is_navigating_list}").Int() != 0;
    };
    deeds.Tap(0, kConfirm);
    deeds.Frames(20);
    EXPECT_TRUE(isAmongEntries());
    for (int i = 0; i < 6; ++i) deeds.Tap(0, kPadDown), deeds.Frames(15);
    deeds.Look("accomplishments_entries");
    EXPECT_EQ(Script("{accomplishments_panel selected_name}").Sym(), "acc_lessons");
    EXPECT_EQ(Script("{with accomplishments_panel {entries.lst selected_pos}}").Int(), 6);
    deeds.Tap(0, kCancel);
    deeds.Frames(20);
    EXPECT_FALSE(isAmongEntries());
    deeds.Leave();

    deeds.Play("gaslight", {{"guitar"}});
    deeds.UntilSongMs(100);
    UserAt(0).SetAutoplay(false); // as far as the profile knows
    deeds.UntilScreen("results_screen");
    deeds.Look("accomplishments_earned");
    for (const char* earned : {"acc_anythingexpert", "acc_perfectsolo_easy"})
        EXPECT_TRUE(profile.HasAccomplishment(earned)) << earned;
    for (const SongStatusFlagType flag : {kSongStatusFinished, kSongStatusHardFiveStars})
        EXPECT_TRUE(profile.GetSongStatusMgr().GetSongStatusFlag("gaslight", flag));
    SetlistStatKeeper stats;
    stats.AddSongStats("gaslight");
    EXPECT_EQ(stats.GetSongStats("gaslight")->mStars, 5) << "golden ones are no more";

    deeds.GotoScreen("start_screen");
    deeds.Open("accomplishments_some");
    deeds.Select("acc_every_song", "accomplishments_every_song");
    deeds.Select("acc_anythingexpert", "accomplishments_last");
    deeds.Leave();

    for (const auto& accomplishment : TheAccomplishmentMgr.GetAccomplishments())
        profile.EarnAccomplishment(accomplishment->GetName());
    deeds.Open("accomplishments_all");
    EXPECT_EQ(Shown("accomplishments_panel", {"progress.lbl"}), all + " of " + all);
    deeds.Select("acc_solo_points", "accomplishments_best");
}

TEST(Accomplishments, GrowWithWhatPlayersDo) { ShowThem(true); }
TEST(Accomplishments, FitOnANarrowScreen) { ShowThem(false); }

TEST(Accomplishments, HaveTheirWordsAndPictures) {
    Session session;
    EXPECT_TRUE(HasPicture("acc_secret"));
    for (const auto& each : TheAccomplishmentMgr.GetAccomplishments()) {
        const Symbol name = each->GetName();
        EXPECT_TRUE(HasPicture(name) && HasPicture(MakeString("%s_gray", name))) << name.Str();
        for (const Symbol text : {name, each->GetDescription(), each->GetHowToDescription()})
            EXPECT_STRNE(Localize(text), text.Str());
        for (const Symbol entry : each->GetIncrementalSymbols(TheProfileMgr.GetProfile()))
            EXPECT_TRUE(TheSongMgr->HasSong(entry) || Localize(entry) != std::string(entry.Str()))
                << name.Str();
    }
}

} // namespace
