// Objects of the program's own: who gets them, what they tell, and what can be asked of them.

#include "middleware/duplication/DDLDeclarations.h"
#include "middleware/duplication/DuplicationSpace.h"
#include "middleware/duplication/MessageBundle.h"
#include "middleware/duplication/MigrationContext.h"
#include "tests/middleware/Member.h"

using namespace Nimbrel;

namespace {

struct Place {
    int32_t mRoom = 0;

    static constexpr std::array kNames = {"m_iRoom"};
};

// Whoever looks into a room sees the lamps there.
class Rooms : public DuplicationSpace {
public:
    Rooms() : DuplicationSpace(7) { NoCellRequired(); }
    bool PSMatch(DuplicatedObject& publisher, DuplicatedObject& subscriber, bool judging) override;
    bool UsesDefaultCells() const override { return true; }
};
Rooms gRooms;

class InRoom : public RootDO {
public:
    static const DOFace kFace;
    Place mPlace;
};
const DOFace InRoom::kFace = {
    .mName = "InRoom", .mParent = &RootDO::kFace, .mDataSets = {DataSet<&InRoom::mPlace>("Place")}};

struct Light {
    uint32_t mWatts = 60;
};

class Lamp : public InRoom {
public:
    static const DOFace kFace;
    uint32_t Dim(uint32_t watts) {
        mLight.mWatts -= watts;
        Update(mLight);
        return mLight.mWatts;
    }
    Light mLight;
};
const DOFace Lamp::kFace = {.mName = "Lamp",
                            .mParent = &InRoom::kFace,
                            .mCreate = DOFace::New<Lamp>,
                            .mTraits = DOFace::kUserObject,
                            .mDataSets = {DataSet<&Lamp::mLight>("Light")},
                            .mMethods = {Remote<&Lamp::Dim>("Dim", {.mOn = kOnMaster})},
                            .mSpaceRoles = {{&gRooms, DuplicationSpace::kPublisher}}};

class Eye : public InRoom {
public:
    static const DOFace kFace;
};
const DOFace Eye::kFace = {.mName = "Eye",
                           .mParent = &InRoom::kFace,
                           .mCreate = DOFace::New<Eye>,
                           .mTraits = DOFace::kGlobal | DOFace::kUserObject,
                           .mSpaceRoles = {{&gRooms, DuplicationSpace::kSubscriber}}};

bool Rooms::PSMatch(DuplicatedObject& publisher, DuplicatedObject& subscriber, bool) {
    return static_cast<InRoom&>(publisher).mPlace.mRoom == static_cast<InRoom&>(subscriber).mPlace.mRoom;
}

// Whoever is in a hall sees the others there. The station that has the hall brings them together.
class Halls : public DuplicationSpace {
public:
    Halls() : DuplicationSpace(8) {}
    bool PSMatch(DuplicatedObject& one, DuplicatedObject& other, bool) override {
        return static_cast<InRoom&>(one).mPlace.mRoom == static_cast<InRoom&>(other).mPlace.mRoom;
    }
    bool CellMatch(DuplicatedObject& guest, DuplicatedObject& hall, bool judging) override {
        return PSMatch(guest, hall, judging);
    }
};
Halls gHalls;

class Hall : public InRoom {
public:
    static const DOFace kFace;
};
const DOFace Hall::kFace = {.mName = "Hall",
                            .mParent = &InRoom::kFace,
                            .mCreate = DOFace::New<Hall>,
                            .mTraits = DOFace::kGlobal | DOFace::kUserObject,
                            .mSpaceRoles = {{&gHalls, DuplicationSpace::kCell}}};

class Guest : public InRoom {
public:
    static const DOFace kFace;
};
const DOFace Guest::kFace = {.mName = "Guest",
                             .mParent = &InRoom::kFace,
                             .mCreate = DOFace::New<Guest>,
                             .mTraits = DOFace::kUserObject,
                             .mSpaceRoles = {{&gHalls, DuplicationSpace::kMember}}};

// Three stations, each with an eye on the room of its number.
class Spaces : public testing::Test {
protected:
    Spaces() {
        mClasses.Register();
        for (int i = 0; i < 3; i++) mMembers[size_t(i)].emplace(mStations);
        EXPECT_TRUE(mMembers[0]->Create());
        for (int i = 1; i < 3; i++) EXPECT_TRUE(mMembers[size_t(i)]->Join(*mMembers[0]));
        for (int i = 0; i < 3; i++) Put<Eye>(i, i + 1);
        mStations.Run(1000);
    }

    template <class T> DOHandle Put(int station, int32_t room) {
        return mMembers[size_t(station)]->At([&] {
            T* object = DuplicatedObject::Create<T>();
            object->mPlace.mRoom = room;
            EXPECT_TRUE(object->Publish());
            return object->GetHandle();
        });
    }
    template <class T = Lamp, class Work> auto With(int station, DOHandle object, Work work) {
        return mMembers[size_t(station)]->At([&] { return work(DuplicatedObject::Find<T>(object)); });
    }
    // "13": the stations that have it.
    std::string Where(DOHandle object) {
        std::string where;
        for (int i = 0; i < 3; i++)
            if (With<InRoom>(i, object, [](InRoom* here) { return here && here->HoldsMainReference(); }))
                where += std::to_string(i + 1);
        return where;
    }
    void Move(DOHandle object, int32_t room, int master = 0) {
        With<InRoom>(master, object, [&](InRoom* here) {
            here->mPlace.mRoom = room;
            here->Update(here->mPlace);
        });
        mStations.Run(2000);
    }

    DDLDeclarations mClasses{
        false,
        5,
        {{0, &InRoom::kFace}, {1, &Lamp::kFace}, {2, &Eye::kFace}, {3, &Hall::kFace}, {4, &Guest::kFace}}};
    Stations mStations;
    std::optional<Member> mMembers[3];
};

TEST_F(Spaces, GiveObjectsToThoseWhomTheyConcern) {
    const DOHandle lamp = Put<Lamp>(0, 2);
    mStations.Run(2000);
    EXPECT_EQ(Where(lamp), "12");
    Move(lamp, 3);
    EXPECT_EQ(Where(lamp), "13");
    Move(lamp, 4); // where nobody looks
    EXPECT_EQ(Where(lamp), "1");
}

TEST_F(Spaces, CellsBringTheirGuestsTogether) {
    Put<Hall>(0, 5);
    const DOHandle one = Put<Guest>(1, 5), other = Put<Guest>(2, 5), outside = Put<Guest>(2, 6);
    mStations.Run(4000);
    EXPECT_EQ(Where(one), "123");
    EXPECT_EQ(Where(other), "123");
    EXPECT_EQ(Where(outside), "3");
    Move(other, 6, 2);
    mStations.Run(2000);
    EXPECT_EQ(Where(other), "3");
    EXPECT_EQ(Where(one), "12");
}

TEST_F(Spaces, AMasterHandsItsObjectOver) {
    const DOHandle lamp = Put<Lamp>(0, 2);
    mStations.Run(2000);
    const auto migrate = [&](int from, DOHandle object, uint32_t to) {
        const auto call = mMembers[size_t(from)]->At([] { return MakeRef<MigrationContext>(); });
        const bool begun = mMembers[size_t(from)]->At(
            [&] { return call->MigrateObject(object, DOHandle::Of(StationHandle::kClassID, to)); });
        mStations.RunUntil([&] { return call->CallIsComplete(); }, 5000);
        EXPECT_EQ(call->GetState() == CallContext::CallSuccess, begun);
        return begun;
    };
    EXPECT_FALSE(migrate(0, lamp, 1)) << "to itself";
    EXPECT_FALSE(migrate(0, lamp, 9)) << "to nobody";
    EXPECT_FALSE(migrate(1, lamp, 3)) << "who only has a duplica";
    EXPECT_FALSE(migrate(0, DOHandle{lamp.mValue + 1}, 2)) << "what there is not";
    EXPECT_TRUE(migrate(0, lamp, 2));
    mStations.Run(500);
    for (const int station : {0, 1})
        EXPECT_EQ(With(station, lamp, [](Lamp* here) { return here ? here->GetMasterID() : 2; }), 2u);
}

TEST_F(Spaces, AnObjectMadeBeforeTheSessionIsPublishedInIt) {
    Member dave(mStations);
    Ref<Lamp> lamp = dave.At([] { return Ref<Lamp>(DuplicatedObject::Create<Lamp>()); });
    lamp->mPlace.mRoom = 2;
    const auto publish = [&] { return dave.At([&] { return lamp->Publish(); }); };
    EXPECT_FALSE(publish());
    ASSERT_TRUE(dave.Join(*mMembers[0]));
    EXPECT_TRUE(publish());
    EXPECT_FALSE(publish()) << "once is enough";
    mStations.Run(2000);
    EXPECT_EQ(Where(lamp->GetHandle()), "2");
    dave.At([&] { lamp = nullptr; });
}

TEST_F(Spaces, ADuplicaThatSomebodyStillHoldsCanBeBroughtBack) {
    const DOHandle lamp = Put<Lamp>(0, 2);
    mStations.Run(2000);
    With(1, lamp, [](Lamp* here) {
        const Ref<Lamp> held = here;
        EXPECT_FALSE(held->UndeleteMainRef()) << "it is there";
        EXPECT_TRUE(held->DeleteDuplicaMainRef());
        EXPECT_FALSE(held->HoldsMainReference());
        EXPECT_TRUE(held->UndeleteMainRef());
        EXPECT_TRUE(held->HoldsMainReference());
    });
}

TEST_F(Spaces, AStationLeavesThoughSomebodyHoldsItsObjects) {
    const DOHandle lamp = Put<Lamp>(0, 4);
    Ref<Lamp> held = With(0, lamp, [](Lamp* here) { return Ref<Lamp>(here); });
    CallContext departure;
    mMembers[0]->At([&] { mMembers[0]->mFacade->Terminate(departure); });
    EXPECT_TRUE(mStations.RunUntil([&] { return departure.CallIsComplete(); }, 10000));
    mMembers[0]->At([&] { held = nullptr; });
    mStations.Run(2000);
    EXPECT_EQ(mMembers[1]->Others(), "2 3");
}

TEST_F(Spaces, AMasterAnswersForItsObject) {
    const DOHandle lamp = Put<Lamp>(0, 2);
    mStations.Run(2000);
    uint32_t watts = 0;
    const auto call = mMembers[1]->At([] { return MakeRef<RMCContext>(); });
    call->SetFlag(DOCallContext::kToMaster);
    With(1, lamp, [&](Lamp* here) { here->Call<&Lamp::Dim>(*call, &watts, 20u); });
    mStations.RunUntil([&] { return call->CallIsComplete(); }, 5000);
    EXPECT_EQ(call->GetState(), CallContext::CallSuccess);
    EXPECT_EQ(watts, 40u);
    mStations.Run(500);
    EXPECT_EQ(With(1, lamp, [](Lamp* here) { return here->mLight.mWatts; }), 40u);
}

TEST_F(Spaces, BundledUpdatesArriveInOrder) {
    const DOHandle lamp = Put<Lamp>(0, 2);
    mStations.Run(2000);
    mMembers[0]->At([] { BundlingPolicy::GetInstance()->Enable(75); });
    With(0, lamp, [](Lamp* here) {
        for (int i = 0; i < 20; i++) here->Dim(1);
    });
    mStations.Run(500);
    EXPECT_EQ(With(1, lamp, [](Lamp* here) { return here->mLight.mWatts; }), 40u);
    mMembers[0]->At([] { BundlingPolicy::GetInstance()->Disable(); });
}

} // namespace
