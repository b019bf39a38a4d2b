// The band plays what the chart says: measured over a whole song.
#include "tests/flow/Visit.h"

#include "char/CollideablePercussion.h"
#include "char/Contact.h"
#include "core/MakeString.h"
#include "game/Game.h"
#include "game/SongDB.h"
#include "stage/V6Character.h"
#include "stage/V6Director.h"

#include <algorithm>
#include <bit>
#include <cmath>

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

} // namespace

TEST(Musicians, PlayTheNotesOfAWholeSong) {
    Session session;
    session.Play("gaslight", {{"guitar"}});
    session.UntilSongMs(0);
    Neck guitar("kestovane", "PART GUITAR"), bass("rudhallex", "PART BASS");
    const GameGemList& drums = Chart("PART DRUMS");
    V6Character& drummer = Member("pomberl");
    std::vector<std::pair<float, int>> touches;
    float shaken = 0;
    const Vector3 snare = drummer.Find<RndTransformable>("bone_snare.mesh")->LocalXfm().v;
    for (float now = 0; now < drums.TimeAt(drums.NumGems() - 1) + 100; now = TheGame->GetSongMs()) {
        guitar.CheckUntil(now);
        bass.CheckUntil(now);
        touches.emplace_back(now, TouchedPieces(drummer));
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
}
