// The band: its members, where they stand, and the shots that stage them.
#include "tests/world/WorldScene.h"

#include "char/Char.h"
#include "char/CharBones.h"
#include "char/CharClipGroup.h"
#include "char/CharClipSamples.h"
#include "char/CharDriver.h"
#include "char/OutfitCoordinator.h"
#include "core/MakeString.h"
#include "stage/RovuCamShot.h"
#include "stage/V6Character.h"
#include "stage/V6TransDraw.h"
#include "stage/V6WaypointConfiguration.h"

namespace {

class Members : public WorldScene {
protected:
    void SetUp() override {
        WorldScene::SetUp();
        CharRegister();
        member = AddTo<V6Character>("pomberl");
    }
    void TearDown() override {
        world.reset();
        CharTerminate();
        delete std::exchange(TheOutfitCoordinator, nullptr);
        WorldScene::TearDown();
    }
    void Tell(Yrn::Object* object, const char* message, const DataNode& value) {
        object->Send(Message(message, value));
    }
    // A record, read into another object of the same directory.
    template <class T> T* Reread(T& written, const char* name) {
        MemStream stream(kBigEndian);
        written.Save(stream);
        return Read<T>(stream, name);
    }
    template <class T> T* Read(MemStream& stream, const char* name) {
        stream.Seek(0, BinStream::kSeekBegin);
        T* const read = AddTo<T>(name);
        read->Load(stream);
        EXPECT_FALSE(stream.Fail());
        EXPECT_TRUE(stream.Eof());
        return read;
    }
    V6Character* member = nullptr;
};

TEST_F(Members, FlagsAreSpelled) {
    EXPECT_EQ(V6Character::FlagString(0x10100), "P|S");
    EXPECT_EQ(V6Character::FlagString(0x80000), "0x80000");
    EXPECT_EQ(V6Character::FlagString(0), "0x0");
}

TEST_F(Members, StatesReplaceOnlyTheirOwnFlags) {
    Tell(member, "set_play", 0x10000);
    Tell(member, "set_leanin", 1);
    EXPECT_EQ(member->GetPlayFlags(), 0x10100);
    Tell(member, "set_play", 0x2000);
    EXPECT_EQ(member->GetPlayFlags(), 0x2100);
    Tell(member, "set_leanin", 0);
    EXPECT_EQ(member->GetPlayFlags(), 0x2200);
}

TEST_F(Members, WithoutAGroupTheyStandOrSit) {
    Tell(member, "override_group", "");
    EXPECT_EQ(member->GroupName(), "stand");
    member->SetStand(false);
    Tell(member, "override_group", "");
    EXPECT_EQ(member->GroupName(), "sit");
    member->SetSongGroup("song_soft");
    Tell(member, "override_group", "");
    EXPECT_EQ(member->GroupName(), "song_soft");
}

TEST_F(Members, HoldTheInstrumentThatThereIs) {
    auto* const drums = new Character;
    drums->SetName("instrument2", member);
    Tell(member, "loaded_instrument", static_cast<Yrn::Object*>(drums));
    member->Send(Message("inst3"));
    EXPECT_EQ(member->Instrument(), drums) << "there are three slots";
    member->Send(Message("inst_mic"));
    EXPECT_EQ(member->Instrument(), nullptr);
}

TEST_F(Members, StepBackFromTheirPlace) {
    auto* const own = new Waypoint;
    own->SetName("body.way", member);
    member->SetProperty("waypoint", DataNode(static_cast<Yrn::Object*>(own)));
    auto* const place = AddTo<Waypoint>("place.way");
    place->SetLocalPos({10, 50, 0});
    member->Teleport(place);
    EXPECT_EQ(member->LocalXfm().v, Vector3(10, 50, 0));
    member->Send(Message("step_out"));
    member->Poll();
    EXPECT_EQ(own->LocalXfm().v, Vector3(10, 8, 0));
    member->Send(Message("step_in"));
    member->Poll();
    EXPECT_EQ(own->LocalXfm().v, Vector3(10, 50, 0));
}

// A cut of the camera ends the clip of a step; while it only cuts, steps need none.
TEST_F(Members, StepWithClipsBetweenCuts) {
    auto* const clips = AddTo<CharClipSet>("clips");
    for (const char* const name : {"stand", "step_in2", "step_out2"}) {
        auto* const group = new CharClipGroup;
        group->SetName(name, clips);
        auto* const clip = new CharClipSamples;
        clip->SetName(MakeString("%s.clip", name), clips);
        clip->SetEnd(8);
        group->AddClip(clip);
    }
    auto* const driver = new CharDriver;
    driver->SetName("main.drv", member);
    driver->SetClips(clips);
    driver->SetBones(AddTo<CharBonesAlloc>("bones"));
    member->SyncObjects();
    member->Enter();
    const auto playing = [&](const char* message, int on) {
        Tell(member, message, on);
        member->Poll();
        const CharClip* const clip = driver->FirstClip();
        return std::string(clip ? clip->Name() : "");
    };
    EXPECT_EQ(playing("step_out", 1), "step_out2.clip");
    EXPECT_EQ(playing("cam_teleport", 1), "stand.clip");
    EXPECT_EQ(playing("step_in", 1), "step_in2.clip");
    EXPECT_EQ(playing("cam_teleport", 0), "stand.clip");
    EXPECT_EQ(playing("step_out", 1), "stand.clip");
    EXPECT_EQ(playing("clear_group", 1), "");
}

TEST_F(Members, StandWhereTheConfigurationSays) {
    auto* const places = AddTo<V6WaypointConfiguration>("V6WaypointConfiguration");
    const auto store = [&](int mask, float x) {
        places->SetConfiguration(mask);
        member->SetLocalPos({x, 0, 0});
        places->StoreConfiguration();
    };
    store(1, 5);
    store(4, 70);
    const auto view = [&](V6WaypointConfiguration& of, int mask) {
        of.SetConfiguration(mask);
        of.ViewConfiguration();
        return member->LocalXfm().v.x;
    };
    EXPECT_EQ(view(*places, 1), 5);
    EXPECT_EQ(view(*places, 12), 70);
    view(*places, 1 << 20); // a key's slip

    V6WaypointConfiguration& read = *Reread(*places, "read");
    EXPECT_EQ(read.Configuration(), 1 << 11);
    EXPECT_EQ(view(read, 4), 70);
    EXPECT_EQ(view(read, 1), 5);
}

TEST_F(Members, ConfigurationsFireTheirTriggerOnce) {
    auto* const places = AddTo<V6WaypointConfiguration>("V6WaypointConfiguration");
    auto* const trigger = AddTo<EventTrigger>("lift.trig");
    places->SetConfiguration(2);
    places->SetProperty("trigger", DataNode(static_cast<Yrn::Object*>(trigger)));
    places->StoreConfiguration();
    places->ViewConfiguration();
    EXPECT_EQ(places->Property("trigger")->GetObj(), trigger);
    places->SetConfiguration(1);
    places->ViewConfiguration();
    EXPECT_EQ(places->Property("trigger")->GetObj(), nullptr);
}

// Revision 3 had five configurations; later ones counted them.
TEST_F(Members, ConfigurationsOfEveryRevisionAreRead) {
    auto* const lift = AddTo<EventTrigger>("lift.trig");
    const auto placeAt = [](int x) { return Transform({}, {static_cast<float>(x), 0, 0}); };
    for (int revision = 0; revision <= 12; ++revision) {
        for (const int count : {5, 12, 14}) {
            if (revision < 4 && count != 5) continue;
            SCOPED_TRACE(MakeString("%d with %d", revision, count));
            MemStream stream(kBigEndian);
            stream << revision;
            WriteObjectRecord(stream);
            if (revision > 3) stream << 4096 << count;
            const bool hasPlaces = revision == 3 || revision == 4;
            for (int i = 0; hasPlaces && i < count; ++i)
                for (int object = 0; object < 4; ++object) stream << placeAt(object == 2 ? 100 + i : 0);
            if (revision == 2 || revision == 3) stream << "way";
            if (revision > 4) stream << 4;
            for (int object = 0; revision > 4 && object < 4; ++object) {
                if (revision > 5) stream << (object == 2 ? "pomberl" : object == 3 ? "gone" : "");
                for (int i = 0; i < count; ++i) {
                    stream << placeAt(object == 2 ? 100 + i : 0);
                    if (revision > 6 && (revision < 11 || i >= 12)) stream << (i == 1 ? "sit" : "way_stand");
                    if (revision > 10 && i < 12) stream << (i != 1);
                    if (revision > 11 && i < 12) stream << 7.0f + i << 0.5f;
                }
            }
            for (int i = 0; revision > 8 && i < count; ++i) stream << (i == 1 ? "lift.trig" : "");

            auto* const places = Read<V6WaypointConfiguration>(stream, "places");
            EXPECT_EQ(places->Configuration(), revision > 3 ? 2048 : 1);
            EXPECT_EQ(places->PropertySize(DataArrayPtr(Symbol("objects"))), 3) << "who is gone has no place";
            for (const int i : {0, 1, 4, 11}) {
                places->SetConfiguration(1 << i);
                places->ViewConfiguration();
                EXPECT_EQ(member->LocalXfm().v.x, revision < 3 ? 0 : 100 + (i < count ? i : 0)) << i;
                EXPECT_EQ(places->Property("pomberl_stand")->Int(), i != 1 || revision < 7) << i;
                EXPECT_EQ(places->Property("pomberl_radius")->Float(),
                          revision > 11 && i < count ? 7 + i : 0);
                EXPECT_EQ(places->Property("trigger")->GetObj(), i == 1 && revision > 8 ? lift : nullptr);
            }
            delete places;
        }
    }
}

// ---- What is translucent

TEST_F(Members, ATransparentListTakesOverAPart) {
    auto* const list = AddTo<V6TransDraw>("band.draw");
    list->InsertProperty(DataArrayPtr(Symbol("chars"), 0), DataNode(static_cast<Yrn::Object*>(member)));
    V6TransDraw* const read = Reread(*list, "read");
    EXPECT_EQ(member->GetDrawMode(), Character::kCharDrawOpaque);
    delete read;
    EXPECT_EQ(member->GetDrawMode(), Character::kCharDrawAll);
}

TEST_F(Members, ATransparentListDrawsWhatIsGlassInItsOwnLight) {
    struct Part : RndDrawable {
        explicit Part(std::string& seen) : mSeen(seen) {}
        void DrawShowing() override {
            mSeen += std::string(Name()) + "/" + RndEnviron::sCurrent->Name() + " ";
        }
        std::string& mSeen;
    };
    std::string seen;
    const auto path = [](const char* part) { return DataArrayPtr(Symbol("lods"), 0, Symbol(part)); };
    const auto object = [](Yrn::Object* named) { return DataNode(named); };
    auto* const list = AddTo<V6TransDraw>("band.draw");
    const auto add = [&](Yrn::Object* figure) {
        list->InsertProperty(DataArrayPtr(Symbol("chars"), 0), object(figure));
    };
    for (const char* const name : {"singer", "hidden"}) {
        auto* const figure = AddTo<Character>(name);
        figure->InsertProperty(DataArrayPtr(Symbol("lods"), 0), 0);
        for (const auto& [part, kind] : {std::pair("group", "solid"), {"trans_group", "glass"}}) {
            auto* const group = new RndGroup;
            auto* const piece = new Part(seen);
            piece->SetName(kind, figure);
            group->SetName(part, figure);
            group->AddObject(piece);
            figure->SetProperty(path(part), object(group));
        }
        figure->SetProperty("force_lod", 0);
        figure->SetEnviron(AddTo<RndEnviron>(MakeString("%s.env", name)));
        figure->SetShowing(name == std::string("singer"));
        add(figure);
    }
    add(nullptr);
    auto* const room = AddTo<RndEnviron>("room.env");
    cam->Select();
    room->Select(nullptr);
    V6TransDraw* const read = Reread(*list, "read");
    for (const char* const name : {"singer", "hidden"}) world->Find<Character>(name)->Draw();
    EXPECT_EQ(seen, "solid/singer.env ");
    seen.clear();
    read->DrawShowing();
    EXPECT_EQ(seen, "glass/singer.env ");
    EXPECT_EQ(RndEnviron::sCurrent, room);
    EXPECT_EQ(world->Find<Character>("singer")->GetDrawMode(), Character::kCharDrawOpaque);
}

// ---- Shots

class BandShots : public Members {
protected:
    RovuCamShot* AddShot(const char* name, float frames) {
        auto* const shot = AddTo<RovuCamShot>(name);
        shot->Keyframes().push_back();
        shot->Keyframes().back().mDuration = frames;
        shot->CacheFrames();
        return shot;
    }
    void Chain(RovuCamShot* shot, RovuCamShot* next) {
        const int count = shot->PropertySize(DataArrayPtr{DataNode(Symbol("next_shots"))});
        shot->InsertProperty(DataArrayPtr(Symbol("next_shots"), count),
                             DataNode(static_cast<Yrn::Object*>(next)));
    }
};

TEST_F(BandShots, AChainLooksLikeOneShot) {
    RovuCamShot *const first = AddShot("first", 100), *const a = AddShot("a", 50),
                       *const b = AddShot("b", 40);
    Chain(first, a);
    Chain(first, b);
    EXPECT_EQ(first->GetTotalDuration(), 190);
    EXPECT_EQ(first->GetNumShots(), 3);
    EXPECT_EQ(b->InitialShot(), first);

    first->StartAnim();
    const auto at = [&](float frame) {
        first->SetPreFrame(frame, 1);
        first->SetFrame(frame, 1);
        return CamShot::sCurrent;
    };
    EXPECT_EQ(at(99), first);
    EXPECT_EQ(at(100), a);
    EXPECT_EQ(a->GetFrame(), 0);
    EXPECT_EQ(at(155), b);
    EXPECT_EQ(b->GetFrame(), 5);
    EXPECT_EQ(at(500), b) << "the last one goes on";
    first->EndAnim();
}

TEST_F(BandShots, CirclesAreCut) {
    RovuCamShot *const a = AddShot("a", 50), *const b = AddShot("b", 40);
    Chain(a, b);
    Chain(b, a);
    EXPECT_EQ(b->GetTotalDuration(), 90);
    EXPECT_EQ(a->GetTotalDuration(), 50) << "its link closed the circle when the other one's was made";
}

TEST_F(BandShots, PlaceAFigureAndBringItBack) {
    RovuCamShot* const shot = AddShot("a", 50);
    member->SetLocalPos({1, 2, 3});
    Tell(shot, "add_target", static_cast<Yrn::Object*>(member));
    member->SetLocalPos({7, 7, 7});
    RovuCamShot* const read = Reread(*shot, "read");
    read->StartAnim();
    EXPECT_EQ(member->LocalXfm().v, Vector3(1, 2, 3));
    read->EndAnim();
    EXPECT_EQ(member->LocalXfm().v, Vector3(7, 7, 7));
}

TEST_F(BandShots, AreStagedByHand) {
    RovuCamShot* const shot = AddShot("a", 50);
    Tell(shot, "add_target", static_cast<Yrn::Object*>(member));
    shot->SetProperty(DataArrayPtr(Symbol("targets"), 0, Symbol("teleport")), 1);
    member->SetLocalPos({9, 8, 7});
    shot->Send(Message("store"));
    member->SetLocalPos({});
    shot->Send(Message("view"));
    EXPECT_EQ(member->LocalXfm().v, Vector3(9, 8, 7));
    EXPECT_FALSE(member->Frozen());
    shot->Send(Message("view_freeze"));
    EXPECT_TRUE(member->Frozen()) << "a still picture";
    Tell(shot, "remove_target", "pomberl");
    EXPECT_EQ(shot->PropertySize(DataArrayPtr(Symbol("targets"))), 0);

    // A hand that holds a drink here is to hold it there.
    Yrn::Object* parts[3];
    for (const auto& [i, name, x] : {std::tuple(0, "hand", 1), {1, "drink", 3}, {2, "table", 10}}) {
        auto* const part = AddTo<RndTransformable>(name);
        part->SetLocalPos({static_cast<float>(x), 0, 0});
        parts[i] = part;
    }
    shot->Send(Message("adjust_ik", parts[0], parts[1], parts[2]));
    EXPECT_EQ(world->Find<RndTransformable>("hand")->WorldXfm().v, Vector3(8, 0, 0));
    shot->EndAnim();
}

// An editor offers what may follow a shot without leading back to it.
TEST_F(BandShots, OfferWhatMayFollow) {
    RovuCamShot *const a = AddShot("a", 10), *const b = AddShot("b", 20), *const c = AddShot("c", 30),
                       *const d = AddShot("d", 40);
    Chain(a, b);
    Chain(b, c);
    const auto names = [](RovuCamShot* shot, const char* message) {
        const DataNode answer = shot->Send(Message(message));
        std::string names;
        for (const DataNode& each : *answer.Array()) names += each.LiteralObj()->Name();
        return names;
    };
    EXPECT_EQ(names(a, "allowable_next_shots"), "cd");
    EXPECT_EQ(names(b, "allowable_next_shots"), "d");
    EXPECT_EQ(names(c, "allowable_next_shots"), "d");
    EXPECT_EQ(names(d, "allowable_next_shots"), "abc");
    EXPECT_FLOAT_EQ(a->Send(Message("duration_seconds")).Float(), 2) << "60 frames";
    DataVariable("tolv_prop_path") = DataNode(DataArrayPtr(Symbol("next_shots"), 0)); // the one it changes
    EXPECT_EQ(names(a, "allowable_next_shots"), "cdb");
    DataVariable("tolv_prop_path") = DataNode(0);
}

// For as long as it runs, a figure stands in the light of the shot.
TEST_F(BandShots, LendFiguresTheirLight) {
    auto *const own = AddTo<RndEnviron>("own.env"), *const red = AddTo<RndEnviron>("red.env");
    member->SetEnviron(own);
    RovuCamShot* const shot = AddShot("a", 50);
    Tell(shot, "add_target", static_cast<Yrn::Object*>(member));
    shot->SetProperty(DataArrayPtr(Symbol("targets"), 0, Symbol("env_override")),
                      static_cast<Yrn::Object*>(red));
    shot->StartAnim();
    EXPECT_EQ(member->Environ(), red);
    shot->EndAnim();
    EXPECT_EQ(member->Environ(), own);
}

TEST_F(BandShots, SuitAWaitingTime) {
    RovuCamShot* const shot = AddShot("a", 50);
    const auto suits = [&](float delta) { return shot->Send(Message("test_delta", delta)).Int(); };
    EXPECT_EQ(suits(1000), 1);
    shot->SetProperty("min_time", 4);
    shot->SetProperty("max_time", 8);
    EXPECT_EQ(suits(4), 1);
    EXPECT_EQ(suits(8), 1);
    EXPECT_EQ(suits(3.9f), 0);
    EXPECT_EQ(suits(8.1f), 0);
}

} // namespace
