// The band plays what the chart says: measured over a whole song.
#include "tests/flow/MenuVisit.h"

#include "char/CharDriverMidi.h"
#include "char/CharEyes.h"
#include "char/CollideablePercussion.h"
#include "char/Contact.h"
#include "core/MakeString.h"
#include "core/TempoMap.h"
#include "core/Trig.h"
#include "game/Game.h"
#include "game/SongDB.h"
#include "render/PropAnim.h"
#include "stage/V6Character.h"
#include "stage/V6Director.h"

#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <bit>
#include <cmath>
#include <map>
#include <set>

namespace {

const GameGemList& Chart(const char* track) {
    const SongData& song = TheSongDB->GetData();
    return *song.GetGemListByDiff(song.GetNumDifficulties() - 1, song.TrackNamed(track));
}

V6Character& Member(const char* name) { return *TheV6Director->CurrentWorld()->Find<V6Character>(name); }

const Vector3& PlaceOf(V6Character& member, const char* part) {
    return member.Find<RndTransformable>(part)->WorldXfm().v;
}

// Follows a guitarist's left hand.
struct Neck {
    Neck(const char* player, const char* track) : player(Member(player)), gems(Chart(track)) {}

    void CheckUntil(float ms) {
        for (; next < gems.NumGems() && gems.TimeAt(next) <= ms; ++next) {
            const unsigned lanes = gems.GetGem(next).mSlots;
            const char* const spot = MakeString("spot_fret%d.mesh", std::countr_zero(lanes) + 1);
            EXPECT_LT(Distance(PlaceOf(player, spot), PlaceOf(player, "bone_L-hand.mesh")), 1)
                << player.Name() << " at " << gems.TimeAt(next) << " ms";
        }
    }

    V6Character& player;
    const GameGemList& gems;
    int next = 0;
};

// Which pieces the drummer's sticks touch now: a bit each, in the order of the kit's collision set.
int TouchedPieces(V6Character& drummer) {
    const auto& kit = *drummer.Instrument()->Find<CollideableSet>("drum_kit.colset");
    const auto& sticks = *drummer.Find<CollideableSet>("sticks.colset");
    int touched = 0;
    for (int piece = 0; piece < kit.GetSize(); ++piece)
        for (int stick = 0; stick < sticks.GetSize(); ++stick)
            if (FindContact({*kit.GetCollider(piece), kit.GetTransform(piece)},
                            {*sticks.GetCollider(stick), sticks.GetTransform(stick)}))
                touched |= 1 << piece;
    return touched;
}

constexpr const char* kBand[] = {"kestovane", "rudhallex", "pomberl"};

// Where all bones of the band are, in the order of their names.
std::map<std::string, Vector3> Pose() {
    std::map<std::string, Vector3> pose;
    for (const char* const name : kBand)
        for (ObjDirItr<RndTransformable> bone(&Member(name), false); bone; ++bone)
            if (std::string_view(bone->Name()).starts_with("bone_"))
                pose[std::string(name) + " " + bone->Name()] = bone->WorldXfm().v;
    return pose;
}

// Half a minute of a song, two poses a second.
std::vector<Vector3> PosesOfASong() {
    Session session;
    session.Play("gaslight", {{"guitar"}});
    std::vector<Vector3> poses;
    for (float ms = -2000; ms < 30'000; ms += 500) {
        session.UntilSongMs(ms);
        for (const auto& [bone, place] : Pose()) poses.push_back(place);
    }
    return poses;
}

} // namespace

// The program starts once in a process.
TEST(Musicians, PlayASongTwiceInTheSameWay) {
    int report[2];
    ASSERT_EQ(pipe(report), 0);
    const pid_t other = fork();
    const std::vector<Vector3> here = PosesOfASong();
    const std::size_t size = here.size() * sizeof(Vector3);
    if (other == 0) {
        const auto* const bytes = reinterpret_cast<const char*>(here.data());
        std::size_t sent = 0;
        for (ssize_t n = 1; n > 0 && sent < size; sent += std::size_t(n))
            n = write(report[1], bytes + sent, size - sent);
        _exit(sent != size || testing::Test::HasFailure());
    }
    close(report[1]);
    std::vector<Vector3> there(here.size());
    std::size_t got = 0;
    for (ssize_t n = 1; n > 0 && got < size; got += std::size_t(n))
        n = read(report[0], reinterpret_cast<char*>(there.data()) + got, size - got);
    int status = 0;
    waitpid(other, &status, 0);
    EXPECT_EQ(status, 0);
    ASSERT_EQ(got, size);
    for (std::size_t i = 0; i < here.size(); ++i) ASSERT_LT(Distance(here[i], there[i]), 1e-3f) << i;
}

// However the song goes, the band gets from one pose into the next. Sticks fly, and hands after them.
TEST(Musicians, NeverJump) {
    Session session;
    session.Play("oddsocks", {{"guitar"}});
    std::map<std::string, Vector3> before;
    const auto pass = [&](int frames, float farthest) { // inches in a frame
        for (; frames > 0; --frames) {
            session.Frames();
            std::map<std::string, Vector3> now = Pose();
            for (const char* const part :
                 {"pelvis", "chest", "head", "R-knee", "L-knee", "R-ankle", "L-ankle"})
                for (const char* const name : kBand) {
                    const std::string bone = MakeString("%s bone_%s.mesh", name, part);
                    EXPECT_LE(Distance(now[bone], before[bone]), farthest)
                        << bone << " at " << TheGame->GetSongMs() << " ms";
                }
            before = std::move(now);
        }
    };
    const auto settle = [&] { // a cut may take this long
        session.Frames(2);
        before = Pose();
    };
    constexpr float kFastest = 3;
    constexpr int kSecond = 60;
    settle();
    pass(10 * kSecond, kFastest);

    session.Tap(0, kPadStart);
    session.UntilScreen("pause_screen");
    before = Pose();
    pass(kSecond, 0);
    session.Tap(0, kPadEast);
    pass(5 * kSecond, kFastest);

    const float change = TheTempoMap->TickToTime(float(TheTempoMap->GetTempoChangePoint(1)));
    TheGame->Jump(change - 3000, true);
    settle();
    pass(8 * kSecond, kFastest);

    Script("{game_panel restart_song}");
    settle();
    pass(5 * kSecond, kFastest);
}

TEST(Musicians, PlayTheNotesOfAWholeSong) {
    Session session;
    session.Play("gaslight", {{"guitar"}});
    session.UntilSongMs(0);
    Neck guitar("kestovane", "PART GUITAR"), bass("rudhallex", "PART BASS");
    const GameGemList& drums = Chart("PART DRUMS");
    V6Character& drummer = Member("pomberl");
    std::vector<std::pair<float, int>> touches;
    std::map<float, float> heel; // how high the right one is
    float shaken = 0;
    const Vector3 snare = drummer.Find<RndTransformable>("bone_snare.mesh")->LocalXfm().v;
    for (float now = 0; now < drums.TimeAt(drums.NumGems() - 1) + 100; now = TheGame->GetSongMs()) {
        guitar.CheckUntil(now);
        bass.CheckUntil(now);
        touches.emplace_back(now, TouchedPieces(drummer));
        heel[now] = PlaceOf(drummer, "bone_R-ankle.mesh").z;
        const Vector3 place = drummer.Find<RndTransformable>("bone_snare.mesh")->LocalXfm().v;
        shaken = std::max(shaken, Distance(snare, place));
        session.Frames();
    }
    EXPECT_GT(guitar.next, 300);
    EXPECT_GT(bass.next, 300);
    EXPECT_GT(shaken, 0.1f) << "a drum answers its stroke";

    constexpr float kTwoFrames = 2 * 1000.0f / 60;
    constexpr int kPieces[] = {0, 1, 2 | 16, 4 | 64,
                               8 | 32}; // of each lane but the pedal's: a tom or a cymbal
    for (int i = 0; i < drums.NumGems(); ++i) {
        const int lane = std::countr_zero(unsigned(drums.GetGem(i).mSlots));
        const auto strikes = [&](const std::pair<float, int>& touch) {
            return std::abs(touch.first - drums.TimeAt(i)) <= kTwoFrames && touch.second & kPieces[lane];
        };
        EXPECT_TRUE(lane == 0 || std::ranges::any_of(touches, strikes))
            << "lane " << lane << " at " << drums.TimeAt(i) << " ms";
    }

    constexpr float kLift = 150; // ms
    float lastKick = -1000;
    for (int i = 0; i < drums.NumGems(); ++i) {
        if (!(drums.GetGem(i).mSlots & 1)) continue;
        const float kick = drums.TimeAt(i), pause = kick - std::exchange(lastKick, kick);
        if (pause < 2 * kLift) continue;
        float highest = 0;
        for (auto at = heel.lower_bound(kick - kLift); at->first < kick; ++at)
            highest = std::max(highest, at->second);
        EXPECT_GT(highest - heel.lower_bound(kick + kTwoFrames)->second, 0.5f)
            << "the pedal at " << kick << " ms";
    }
}

// How far her head is turned away from somebody, in degrees to either side.
static float TurnedFrom(const char* looker, const char* whom) {
    const Transform& head = Member(looker).Find<RndTransformable>("bone_head.mesh")->WorldXfm();
    const Vector3 way = PlaceOf(Member(whom), "bone_head.mesh") - head.v;
    return std::abs(LimitAng(std::atan2(way.y, way.x) - std::atan2(head.m.y.y, head.m.y.x))) *
           kDegreesPerRadian;
}

TEST(Musicians, MakeRoomForASoloistAndTurnToHer) {
    Session session;
    session.Play("gaslight", {{"guitar"}});
    std::map<std::string, std::set<std::string>> looks;
    std::map<std::string, float> blank; // seconds without an expression
    const auto watch = [&](int seconds) {
        for (int frame = 0; frame < 60 * seconds; ++frame) {
            session.Frames();
            for (const char* const name : kBand) {
                V6Character& member = Member(name);
                if (const CharInterest* const at =
                        member.Find<CharEyes>("CharEyes.eyes")->GetCurrentInterest())
                    looks[name].insert(at->Name());
                const char* const weight = MakeString("add_face_weight_%s", name);
                if (TheV6Director->Property(Symbol(weight))->Float() < 0.05f) blank[name] += 1 / 60.0f;
            }
        }
    };
    watch(30);
    for (const char* const name : kBand) {
        EXPECT_GT(looks[name].size(), 1u) << name << " looks at the audience, the camera or the others";
        EXPECT_LT(blank[name], 1) << name;
    }

    const Vector3 microphone = PlaceOf(Member("kestovane"), "bone_pelvis.mesh");
    session.UntilSongMs(68'000);
    const float before[] = {TurnedFrom("rudhallex", "kestovane"), TurnedFrom("pomberl", "kestovane")};
    session.UntilSongMs(73'000);
    EXPECT_LT(TurnedFrom("rudhallex", "kestovane"), before[0] - 20);
    EXPECT_LT(TurnedFrom("pomberl", "kestovane"), before[1] - 10);
    EXPECT_GT(Distance(PlaceOf(Member("kestovane"), "bone_pelvis.mesh"), microphone), 30);
    session.UntilSongMs(86'000);
    EXPECT_LT(Distance(PlaceOf(Member("kestovane"), "bone_pelvis.mesh"), microphone), 10);
}

// What a song's keys write to a member is what she does from then on, and what editors read.
TEST(Musicians, DoAsTheKeysOfASongSay) {
    Session session;
    session.Play("gaslight", {{"guitar"}});
    V6Director& director = *TheV6Director;
    const auto names = [&](const std::string& message) {
        std::vector<std::string> list;
        const DataNode answer = Script("{$v6director " + message + "}");
        for (const DataNode& name : *answer.LiteralArray()) list.emplace_back(name.ForceSym().Str());
        return list;
    };
    const std::vector<std::string> faces = names("get_face_overrides 2");
    ASSERT_GT(faces.size(), 2u);
    EXPECT_EQ(faces[1].substr(6), faces[2].substr(4)) << "BLEND_smile, then ADD_smile";
    const std::vector<std::string> strokes = names("get_kit_clips kick.dmidi");
    ASSERT_FALSE(strokes.front().empty());
    const std::pair<const char*, DataNode> keys[] = {
        {"face_clip_pomberl", Symbol(faces[1].c_str())},
        {"brow_clip_b_pomberl", Symbol(faces[2].c_str())},
        {"lid_weight_pomberl", 0.25f},
        {"face_clip_balance_pomberl", 0.75f},
        {"lookat_pomberl", 0.5f},
        {"vox_clone_pomberl_enabled", 1},
        {"procedural_blink_pomberl_enabled", 0},
        {"kick_weight", 0.5f},
        {"kick_clip", Symbol(strokes.back().c_str())},
        {"kick_ignore_triggers", 1},
    };
    for (const auto& [property, value] : keys) director.SetProperty(property, value);
    for (const auto& [property, value] : keys) EXPECT_EQ(*director.Property(property), value) << property;
    V6Character& drummer = Member("pomberl");
    EXPECT_EQ(drummer.Property("face_clip")->ForceSym(), faces[1].c_str() + 6);
    EXPECT_EQ(drummer.Find<CharDriverMidi>("kick.dmidi")->Weight(), 0.5f);
    director.SetProperty("face_clip_pomberl", Symbol());
    EXPECT_TRUE(director.Property("face_clip_pomberl")->Sym().Null());

    const std::vector<std::string> clips = names("get_song_clips 2"),
                                   targets = names("get_interest_targets 2");
    EXPECT_TRUE(std::ranges::count(clips, "song_solo"));
    EXPECT_EQ(targets.back(), "FILTER_NO_AUTHORED_INTERESTS");
    for (const std::string& target : targets)
        director.SetProperty("attention_pomberl", Symbol(target.c_str()));
}

// The singer's mouth tells when she is to lean to her microphone, much as the song's staging has it.
TEST(Musicians, LipsTellWhenTheySing) {
    Session session;
    session.Play("gaslight", {{"guitar"}});
    RndPropAnim* staging = nullptr;
    for (ObjRef* const ref : TheV6Director->Refs())
        if (auto* const anim = dynamic_cast<RndPropAnim*>(ref->RefOwner())) staging = anim;
    ASSERT_TRUE(staging);
    PropKeys* const track = staging->GetKeys(TheV6Director, DataArrayPtr(Symbol("sing_kestovane")));
    ASSERT_TRUE(track);
    const Keys<float, float> staged = *track->AsFloatKeys();
    track->AsFloatKeys()->clear();
    Script("{$v6director detect_singing 1}");
    const Keys<float, float>& detected = *track->AsFloatKeys();
    ASSERT_GT(detected.size(), 4u);
    int agree = 0, frames = 0;
    for (float frame = 0; frame < staging->EndFrame(); ++frame, ++frames) {
        float one = 0, other = 0;
        staged.AtFrame(frame, one);
        detected.AtFrame(frame, other);
        agree += std::abs(one - other) < 0.5f;
    }
    EXPECT_GT(agree, 0.8f * frames);
}
