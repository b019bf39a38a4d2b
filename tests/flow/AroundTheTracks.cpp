// What stands around the tracks: the crowd, the score, what a band plays for together, and duels.
#include "tests/flow/Hud.h"
#include "tests/flow/Session.h"

#include "core/MakeString.h"
#include "game/Game.h"
#include "game/Player.h"
#include "game/RovuPerformer.h"
#include "game/RovuUser.h"
#include "hud/GemTrackDir.h"
#include "hud/VocalTrackDir.h"
#include "render/Cam.h"
#include "render/MultiMesh.h"
#include "render/Part.h"
#include "synth/WiiFX.h"

#include <gtest/gtest.h>

#include <algorithm>

namespace {

int ShownScore(const char* board) { return OnHud<RndDir>({board, "digits"}).Property("score")->Int(); }
bool IsRed(const Yrn::Color& color) { return color.r > 0.9f && color.g < 0.4f; }
bool IsMint(const Yrn::Color& color) { return color.r < 0.4f && color.g > 0.8f; }

// In dots from the middle of the screen, upwards.
struct Area {
    std::string mName;
    float mLeft, mRight, mBottom, mTop;

    bool Overlaps(const Area& other) const {
        return mLeft < other.mRight && other.mLeft < mRight && mBottom < other.mTop && other.mBottom < mTop;
    }
};

Area Around(const char* name, const Vector3& middle, float width, float height) {
    const float x = kDotsAUnit * middle.x, z = kDotsAUnit * middle.z;
    return {name, x - width / 2, x + width / 2, z - height / 2, z + height / 2};
}

Area Card(const char* scene, const char* mesh, float width) {
    return Around(scene, OnHud<RndTransformable>({scene, mesh}).WorldXfm().v, width, 58);
}

Area Singing(const char* name) {
    VocalTrackDir& track = OnHud<VocalTrackDir>({name});
    const float z = track.WorldXfm().v.z;
    return {name, kDotsAUnit * track.mTrackLeft, kDotsAUnit * track.mTrackRight,
            kDotsAUnit * (z + track.mTrackBottom), kDotsAUnit * (z + track.mTrackTop)};
}

// Of a place in lanes from the middle of the now line.
Vector2 OnRoad(const char* name, float screenWidth, float x, float y) {
    const Vector3 now = OnHud<RndTransformable>({name, "travel.trans"}).WorldXfm().v;
    Vector2 place;
    OnHud<RndCam>({name, "game.cam"}).WorldToScreen({now.x + x, now.y + y, now.z}, place);
    return {(place.x - 0.5f) * screenWidth, (0.5f - place.y) * 480};
}

float DialBottom(const char* road) {
    Vector3 rim;
    Multiply(Vector3(0, 0, -0.59f), OnHud<RndMesh>({road, "streak_meter", "rim.mesh"}).WorldXfm(), rim);
    Vector2 place;
    OnHud<RndCam>({road, "game.cam"}).WorldToScreen(rim, place);
    return (0.5f - place.y) * 480;
}

// As wide as its five lanes and rails are at the now line, from its meters to where notes appear.
Area Road(const char* name, float screenWidth) {
    const auto onScreen = [&](float x, float y) { return OnRoad(name, screenWidth, x, y); };
    const float length = OnHud<GemTrackDir>({name}).Property("top_y")->Float();
    return {name, onScreen(-3.05f, 0).x, onScreen(3.05f, 0).x, onScreen(0, -1.6f).y, onScreen(0, length).y};
}

void ExpectApart(const std::vector<Area>& areas, float width) {
    for (const Area& area : areas) {
        EXPECT_LE(std::max(-area.mLeft, area.mRight), width / 2 + 1.5f) << area.mName;
        EXPECT_LE(std::max(-area.mBottom, area.mTop), 230) << area.mName;
        for (const Area* other = areas.data(); other != &area; ++other)
            EXPECT_FALSE(area.Overlaps(*other)) << area.mName << " and " << other->mName;
    }
}

// Particles show the whole of a texture, whatever part of it their material is for.
void ExpectNoSheetsOfPictures(ObjectDir& scene) {
    for (ObjDirItr<RndParticleSys> sparks(&scene, true); sparks; ++sparks) {
        std::list<RndMat*> mats;
        sparks->Mats(mats, false);
        for (const RndMat* mat : mats)
            EXPECT_EQ(mat->mTexGen, RndMat::kTexGenNone) << scene.Name() << ", " << sparks->Name();
    }
    for (ObjDirItr<ObjectDir> inner(&scene, true); inner; ++inner)
        if (inner != &scene) ExpectNoSheetsOfPictures(*inner);
}

} // namespace

// ---- Layouts

struct LineUp {
    const char* mName;
    std::vector<const char*> mParts;
};
class Layout : public testing::TestWithParam<std::tuple<LineUp, bool>> {};

TEST_P(Layout, HasEverythingOnTheScreenAndNothingOverAnother) {
    const auto& [lineUp, wide] = GetParam();
    std::vector<Session::Member> band;
    for (const char* part : lineUp.mParts)
        band.push_back({part, kDifficultyExpert, true,
                        [](RovuUser& user) { user.SetPreferredScoreType(kScoreHarmony); }});
    Session session({.mWidescreen = wide});
    session.Play("lanterns", band);
    session.UntilSongMs(12000);
    const VIPicture picture =
        session.TakePicture(std::string("layout_") + lineUp.mName + (wide ? "_wide" : ""));

    const float width = static_cast<float>(picture.mWidth);
    std::vector<Area> areas = {Card("crowd_meter", "card.mesh", 216), Card("scoreboard", "card.mesh", 150),
                               Card("star_meter_multiplier", "plate.mesh", 46)};
    std::vector<Area> roads;
    for (const char* part : lineUp.mParts)
        if (part == std::string("vocals"))
            areas.push_back(Singing(part));
        else
            roads.push_back(Road(part, width));
    if (roads.size() == 1) // far away it is narrow, and passes between the cards
        roads[0].mTop -= 56;
    else
        areas.push_back(Card("ending_bonus", "card.mesh", 146));
    areas.insert(areas.end(), roads.begin(), roads.end());
    ExpectApart(areas, width);

    std::vector<Area> pins;
    for (const char* part : lineUp.mParts) {
        const Vector3 middle = OnHud<RndDir>({"crowd_meter", part}).WorldXfm().v;
        pins.push_back(Around(part, middle, 20, 20));
    }
    ExpectApart(pins, width);

    if (roads.size() < 2) return;
    std::vector<Area> signs;
    for (int slot = 1; slot <= static_cast<int>(roads.size()); ++slot) {
        const std::string sign = "player_feedback_0" + std::to_string(slot),
                          hint = "popup_help_0" + std::to_string(slot);
        const Transform& place = OnHud<RndDir>({sign.c_str()}).WorldXfm();
        const float scale = kDotsAUnit * place.m.x.x;
        signs.push_back(Around(sign.c_str(), place.v, 106 * scale, 70 * scale));
        const Area card = Around(hint.c_str(), OnHud<RndDir>({hint.c_str()}).WorldXfm().v, 206, 23);
        EXPECT_LT(card.mTop, DialBottom(roads[0].mName.c_str())) << hint << " hides the dial";
        EXPECT_GE(card.mBottom, -240) << hint;
    }
    ExpectApart(signs, width);
}

INSTANTIATE_TEST_SUITE_P(
    Hud, Layout,
    testing::Combine(testing::Values(LineUp{"singer", {"vocals"}}, LineUp{"one", {"guitar"}},
                                     LineUp{"one_sung", {"drum", "vocals"}},
                                     LineUp{"two", {"guitar", "drum"}},
                                     LineUp{"two_sung", {"guitar", "bass", "vocals"}},
                                     LineUp{"three", {"guitar", "drum", "bass"}},
                                     LineUp{"band", {"guitar", "drum", "bass", "vocals"}}),
                     testing::Bool()),
    [](const auto& info) {
        return std::string(std::get<0>(info.param).mName) + (std::get<1>(info.param) ? "_wide" : "");
    });

TEST(Hud, SparksAreOfOnePictureEach) {
    Session session;
    session.Play("gaslight", {{"guitar"}, {"vocals"}});
    ExpectNoSheetsOfPictures(*GetTrackPanel()->LoadedDir());
}

// ---- A band

TEST(Hud, TheCrowdMeterWarnsOfAPlayerAndShowsTheRescue) {
    Session session;
    session.Play("gaslight", {{"guitar"}, {"vocals", kDifficultyExpert, false}});
    Player &guitarist = *TheGame->GetActivePlayers()[0], &singer = *TheGame->GetActivePlayers()[1];
    const RndMat& pin = OnHud<RndMat>({"crowd_meter", "vocals", "pin.mat"});
    const RndMesh& alarm = OnHud<RndMesh>({"crowd_meter", "out.mesh"});
    const auto place = [](const char* icon) {
        return kDotsAUnit * OnHud<RndDir>({"crowd_meter", icon}).WorldXfm().v.x;
    };

    session.Until("the warning", [&] { return IsRed(pin.GetColor()); });
    session.TakePicture("crowd_warns");
    EXPECT_EQ(singer.GetEnabledState(), kPlayerEnabled);
    EXPECT_LT(place("vocals"), place("guitar") - 40);
    EXPECT_FALSE(alarm.Showing());

    session.Until("the failure", [&] { return singer.GetEnabledState() == kPlayerFailed; });
    session.Frames(70);
    session.TakePicture("crowd_singer_out");
    EXPECT_TRUE(alarm.Showing());

    const auto deploy = [&] {
        guitarist.Send(Message("fill_rovu_energy"));
        guitarist.Send(Message("deploy_if_possible"));
        session.Frames(20);
    };
    deploy();
    session.TakePicture("crowd_singer_saved");
    EXPECT_FALSE(alarm.Showing());
    session.Until("the singer's return", [&] { return singer.GetEnabledState() == kPlayerEnabled; });
    session.Frames(2);
    EXPECT_FALSE(IsRed(pin.GetColor()));

    deploy(); // with nobody to save, it multiplies the band's score
    session.TakePicture("crowd_energy");
    EXPECT_TRUE(OnHud<RndMesh>({"crowd_meter", "guitar", "glow.mesh"}).Showing());
    EXPECT_TRUE(OnHud<RndDir>({"star_meter_multiplier"}).Showing());
}

TEST(Hud, NamesTheEffectThatAGuitarSoundsThrough) {
    Session session;
    const auto named = [&] {
        for (int i = 0; i < 5; ++i) {
            const auto& label = OnHud<UILabel>({"guitar_effects", MakeString("guitar_fx_%d.lbl", i)});
            if (label.GetState() == UIComponent::kFocused) return std::string(label.DisplayText());
        }
        return std::string();
    };
    session.Play("gaslight", {{"guitar"}});
    session.UntilSongMs(1000);
    constexpr std::pair<const char*, WiiFX::FX> kEffects[] = {
        {"Chorus", WiiFX::kChorus}, {"Flanger", WiiFX::kFlanger}, {"Echo", WiiFX::kEcho},
        {"Wah", WiiFX::kReverb},    {"Clean", WiiFX::kNone},      {"Chorus", WiiFX::kChorus}};
    for (const auto& [name, effect] : kEffects) {
        session.Tap(0, kPadRight);
        session.Frames(2);
        EXPECT_EQ(named(), name);
        EXPECT_EQ(TheWiiFX.GetFX(kFXCore1), effect) << name;
    }
    session.GotoScreen("start_screen");
    session.UntilScreen("start_screen");
    session.Play("gaslight", {{"drum"}, {"guitar"}});
    session.UntilSongMs(1000);
    EXPECT_EQ(TheWiiFX.GetFX(kFXCore1), WiiFX::kNone) << "for another guitarist, who has touched nothing";
}

TEST(Hud, TheBigEndingCountsUpAndIsWon) {
    Session session({.mWidescreen = false});
    session.Play("gaslight", {{"guitar"}, {"drum"}, {"bass"}, {"vocals"}});
    const RndGroup& card = OnHud<RndGroup>({"ending_bonus", "card.grp"});
    const RndMat& glow = OnHud<RndMat>({"ending_bonus", "glow.mat"});
    session.Until("a phrase for all", [&] { return card.Showing(); });
    session.Until("its success", [&] { return IsMint(glow.GetColor()); });
    session.TakePicture("unison_won");
    session.Until("its card to go", [&] { return !card.Showing(); });

    session.Until("the singer's cue", [] { return OnHud<UILabel>({"vocals", "shout.lbl"}).Showing(); });
    session.Frames(15);
    session.TakePicture("ending_begins");
    EXPECT_TRUE(card.Showing());
    EXPECT_FALSE(IsMint(glow.GetColor()));
    const int before = ShownScore("scoreboard");
    session.Until("the last note", [&] { return IsMint(glow.GetColor()); });
    session.Frames(4);
    session.TakePicture("ending_won");
    const int bonus = OnHud<RndDir>({"ending_bonus"}).Property("score")->Int();
    EXPECT_GT(bonus, 0);
    EXPECT_GE(ShownScore("scoreboard"), before + bonus);
    EXPECT_FALSE(OnHud<UILabel>({"vocals", "shout.lbl"}).Showing());
}

// There the words stand still, and have the only line.
TEST(Hud, HasRoomForWhatASingerAtAnotherMachineDoes) {
    Session session({.mWidescreen = false});
    session.Play("gaslight", {{"vocals"}, {"guitar"}});
    VocalTrackDir& track = OnHud<VocalTrackDir>({"vocals"});
    track.SetProperty("simulated_net", DataNode(1));
    track.UpdateConfiguration();
    EXPECT_FALSE(OnHud<RndMultiMesh>({"vocals", "tambourine_gems.mm"}).Showing()) << "they would cross them";
    auto& shout = OnHud<UILabel>({"vocals", "shout.lbl"});
    session.Until("the singer's cue", [&] { return shout.Showing(); });
    session.Frames(20);
    session.TakePicture("ending_begins_elsewhere");
    ExpectApart({Around("shout", shout.WorldXfm().v, 170, 50), Card("vocals", "card.mesh", 216)}, 640);
}

TEST(Hud, WhatALostSongMovedIsBackForTheNextTry) {
    Session session;
    session.Play("gaslight", {{"guitar", kDifficultyExpert, false}});
    RndDir& crowd = OnHud<RndDir>({"crowd_meter"});
    session.Frames(30);
    const Transform place = crowd.WorldXfm();
    session.Until("the end", [] { return ThePlayScreen->IsGameOver(); });
    session.Frames(40);
    session.TakePicture("song_lost");
    EXPECT_NEAR(crowd.WorldXfm().v.x, 0, 0.01f);

    session.UntilScreen("results_screen");
    ObjectDir::sMainDir->FindObject("results_screen")->Send(Message("play_again"));
    session.UntilScreen("play_screen");
    session.Frames(30);
    session.TakePicture("song_again");
    EXPECT_NEAR(crowd.WorldXfm().v.x, place.v.x, 0.01f);
    EXPECT_NEAR(crowd.WorldXfm().v.z, place.v.z, 0.01f);
    EXPECT_FLOAT_EQ(crowd.WorldXfm().m.x.x, place.m.x.x);
    EXPECT_TRUE(OnHud<RndGroup>({"scoreboard.grp"}).Showing());
    EXPECT_FALSE(OnHud<RndMesh>({"crowd_meter", "out.mesh"}).Showing());

    // And whoever plays now is heard.
    Player& player = *TheGame->GetActivePlayer(0);
    const float liked = player.GetCrowd().GetValue();
    player.SetAutoplay(true);
    session.UntilSongMs(20000);
    EXPECT_EQ(player.GetCurrentStreak(), player.GetTotalHits());
    EXPECT_GT(player.GetCurrentStreak(), 10);
    EXPECT_GT(player.GetCrowd().GetValue(), liked);
}

// ---- Duels

class Duel : public testing::TestWithParam<const char*> {};

TEST_P(Duel, ShowsBothScoresAndWhoLeadsAndWins) {
    const bool sung = GetParam() == std::string("vocals");
    Session session({.mWidescreen = sung});
    session.Play("gaslight", {{GetParam(), kDifficultyExpert, false}, {GetParam()}}, "h2h_score_duel_local");
    const char* const meter = sung ? "head2head_meter_vox" : "head2head_meter";
    RndMesh& needle = OnHud<RndMesh>({meter, "gauge", "needle.mesh"});
    EXPECT_EQ(needle.LocalXfm().v.x, 0);

    session.UntilSongMs(25000);
    session.TakePicture(std::string("duel_") + GetParam());
    EXPECT_GT(needle.LocalXfm().v.x, 20);
    EXPECT_TRUE(OnHud<RndMesh>({meter, "gauge", "crown_2.mesh"}).Showing());
    EXPECT_TRUE(OnHud<RndMesh>({"icon_02", "glow.mesh"}).Showing());
    EXPECT_FALSE(OnHud<RndMesh>({"icon_01", "glow.mesh"}).Showing());
    if (sung) {
        EXPECT_FALSE(Singing("track_0_vox").Overlaps(Card("scoreboard_p01", "card.mesh", 150)));
        EXPECT_FALSE(Singing("track_1_vox").Overlaps(Card("scoreboard_p02", "card.mesh", 150)));
    }

    session.Until("the end", [] { return ThePlayScreen->IsGameOver(); });
    session.Frames(20);
    session.TakePicture(std::string("duel_won_") + GetParam());
    EXPECT_EQ(ShownScore("scoreboard_p01"), 0);
    EXPECT_EQ(ShownScore("scoreboard_p02"), TheGame->GetContestScore(1));
    EXPECT_TRUE(OnHud<RndGroup>({"verdict.grp"}).Showing());
    EXPECT_EQ(OnHud<UILabel>({"verdict.lbl"}).Property("color_override")->GetObj(),
              &OnHud<Yrn::Object>({"second.color"}));
}

INSTANTIATE_TEST_SUITE_P(Hud, Duel, testing::Values("guitar", "vocals"),
                         [](const auto& info) { return std::string(info.param); });
